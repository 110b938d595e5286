#include "ops/normalization/affine_norm.h"

#include <algorithm>
#include <string>

#include "framework/log.h"
#include "framework/option_text.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

std::string BuildCLFlags(const NormKernel& kernel, TensorDataType type, const NormTile& tile) {
  std::pair<std::string, MemoryType> operands[] = {{"SRC", tile.input.kind()},
                                                   {"DST", tile.output.kind()},
                                                   {"WEIGHT", tile.gamma.kind()},
                                                   {"BIAS", tile.beta.kind()}};
  if (kernel.names_output_last) std::rotate(operands + 1, operands + 2, std::end(operands));
  const std::string element = TensorTypeToCLDataType(type);
  std::string options = type == TensorDataType::Float32 ? "  -DFP32" : " ";
  options += " -DDATA_TYPE=" + element;
  for (const auto& [operand, kind] : operands) options += UniPointerOption(operand, kind, element);
  for (const auto& [operand, kind] : operands) options += AddressSpaceOption(operand, kind);
  return options;
}

}  // namespace

bool HasValueForEachChannel(SupportCheck& check, const ZelkOpInfo_V2_0& info, size_t input) {
  const uint32_t channels = info.inputs[0].shape.dims.back();
  const uint32_t values = info.inputs[input].shape.dims[0];  // the most when dynamic
  return check.Require(channels == kDynamicDimension || values >= channels, "Input ", input,
                       " has ", values, " values for ", channels, " channels");
}

void AffineNorm::ProposeNormTiles(Shape_V2_0 basic_tile, int32_t axis) {
  ZELK_LOG(DEBUG) << name() << "::GetTileInfo: Basic Shape of input is " << basic_tile;
  std::vector<Shape_V2_0> tiles = {std::move(basic_tile)};
  for (size_t i = 1; i < op_info.inputs.size(); ++i) tiles.push_back(op_info.inputs[i].shape);
  ProposeBasicTiles(std::move(tiles), axis);
}

bool AffineNorm::HasNormLayout(const TileJob_V2_0& job) const {
  const TileTensorInfo_V2_0 &input = job.inputs[0], &output = job.outputs[0];
  if (input.shape.dims.size() == op_info.inputs[0].shape.dims.size() &&
      input.shape.dims == output.shape.dims && HasDenseRows(input) && HasDenseRows(output)) {
    return true;
  }
  ZELK_LOG(ERROR) << name() << "::GenKernels: no kernel normalises a tile of "
                  << input.shape.DebugStr() << " in " << input.pitch.DebugStr() << " into one of "
                  << output.shape.DebugStr() << " in " << output.pitch.DebugStr();
  return false;
}

bool AffineNorm::Launch(const NormKernel& kernel, const JoinedText& program, const NormTile& norm,
                        const Tile& tile) {
  ZELK_LOG(DEBUG) << "clFlags = " << BuildCLFlags(kernel, op_info.inputs[0].type, norm);
  ArgumentList arguments = {{"tilejob.inputs.at(0)", norm.input.general()},
                            {"tilejob.outputs.at(0)", norm.output.general()},
                            {kernel.gamma, norm.gamma.general()},
                            {kernel.beta, norm.beta.general()},
                            {"mEpsilon", norm.epsilon}};
  for (const auto& [size_name, size] : norm.sizes) {
    arguments.Add(Argument::As<uint16_t>(size_name, size));
  }
  return tile.Launch({.program = program,
                      .kernel = kernel.name,
                      .arguments = arguments,
                      .work = OneWorkGroup(tile.target.clinfo.device),
                      .name = tile.JobName(kernel.name),
                      .words = &kernel.words});
}

}  // namespace brivon::zelk::ops
