#include "ops/normalization/affine_norm.h"

#include <algorithm>
#include <string>

#include "framework/log.h"
#include "framework/option_text.h"
#include "framework/required_args.h"
#include "framework/tile_geometry.h"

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

const char* PlaceWord(const MappedMemory& memory) {
  if (memory.InL1()) return "l1";
  return memory.InDram() ? "dram" : "elsewhere";
}

void AffineNorm::Initialize() { ZELK_LOG(DEBUG) << name_ << "::Initialize: opinfo=" << op_info; }

FusionInfo_V2_0& AffineNorm::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  return fusion_info;
}

void AffineNorm::ProposeTiles(Shape_V2_0 basic_tile, int32_t axis) {
  ZELK_LOG(DEBUG) << name_ << "::GetTileInfo: Basic Shape of input is " << basic_tile;
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  tile_info.tile_axis = axis;
  tile_info.basic_tile_shape.push_back(std::move(basic_tile));
  for (size_t i = 1; i < op_info.inputs.size(); ++i) {
    tile_info.basic_tile_shape.push_back(op_info.inputs[i].shape);
  }
}

bool AffineNorm::IsServed(const TileJob_V2_0& job) const {
  if (!IsServed() || !HasOperandCount(job, op_info.inputs.size(), 1, name_)) return false;
  const TileTensorInfo_V2_0 &input = job.inputs[0], &output = job.outputs[0];
  if (!HasExtents(input, name_) || !HasExtents(output, name_)) return false;
  if (input.shape.dims.size() == op_info.inputs[0].shape.dims.size() &&
      input.shape.dims == output.shape.dims && HasDenseRows(input) && HasDenseRows(output)) {
    return true;
  }
  ZELK_LOG(ERROR) << name_ << "::GenKernels: no kernel normalises a tile of "
                  << input.shape.DebugStr() << " in " << input.pitch.DebugStr() << " into one of "
                  << output.shape.DebugStr() << " in " << output.pitch.DebugStr();
  return false;
}

bool AffineNorm::Launch(const NormKernel& kernel, const DeviceProgram& program,
                        const NormTile& tile, const LaunchTarget& target, const TileJob_V2_0& job) {
  if (!FitArguments(tile.sizes, name_)) return false;
  ZELK_LOG(DEBUG) << "clFlags = " << BuildCLFlags(kernel, op_info.inputs[0].type, tile);
  TileLaunch launch(kernel.operator_name, target, kernels_, program, kernel.name,
                    Placement(tile.input, tile.output, tile.gamma, tile.beta));
  ZELK_LOG(DEBUG) << name_
                  << (launch.is_new() ? "::binary build" : "::GenKernels: kernel created before");

  RequiredArgs args(launch.args, op_info.custom_opname, "GenKernels");
  args.AddBuffer("tilejob.inputs.at(0)", tile.input);
  args.AddBuffer("tilejob.outputs.at(0)", tile.output);
  args.AddBuffer(kernel.gamma, tile.gamma);
  args.AddBuffer(kernel.beta, tile.beta);
  args.Add("mEpsilon", tile.epsilon);
  args.Add(tile.sizes);
  return ReportLaunch(
      launch.TryAppend(OneWorkGroup(target.clinfo.device), GetJobName(kernel.name, job)), name_);
}

}  // namespace brivon::zelk::ops
