/*
 * Checks the shapes and layouts of normalisations and writes out their build options.
 * HasValueForEachChannel judges whole tensors before any tile exists, while HasNormLayout judges
 * one tile by its shapes and the spacing of its rows. Neither keeps any state.
 */
#include "ops/normalization/affine_norm.h"

#include "framework/option_text.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {

// Channels are the last dimension of input 0. With 8 channels, 8 values pass and 3 don't; a
// dynamic number of channels passes.
bool HasValueForEachChannel(SupportCheck& check, const ZelkOpInfo_V2_0& info, size_t input) {
  const uint32_t channels = info.inputs[0].shape.dims.back();
  const uint32_t values = info.inputs[input].shape.dims[0];  // the most when dynamic
  return check.Require(channels == kDynamicDimension || values >= channels, "Input ", input,
                       " has ", values, " values for ", channels, " channels");
}

// The rank is compared first, and the output must then match in every extent.
bool HasNormLayout(const Tile& tile, size_t rank) {
  const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
  if (input.shape.dims.size() == rank && input.shape.dims == output.shape.dims &&
      HasDenseRows(input) && HasDenseRows(output)) {
    return true;
  }
  return tile.Refuse("no kernel normalises a tile of ", input.shape.DebugStr(), " in ",
                     input.pitch.DebugStr(), " into one of ", output.shape.DebugStr(), " in ",
                     output.pitch.DebugStr());
}

std::string BuildCLFlags(TensorDataType type,
                         std::initializer_list<std::pair<const char*, MemoryType>> operands) {
  const std::string element = TensorTypeToCLDataType(type);
  std::string options = type == TensorDataType::Float32 ? "  -DFP32" : " ";
  options += " -DDATA_TYPE=" + element;
  // All pointer options come before the first address space option, each group in the order of the
  // operands.
  for (const auto& [operand, kind] : operands) options += UniPointerOption(operand, kind, element);
  for (const auto& [operand, kind] : operands) options += AddressSpaceOption(operand, kind);
  return options;
}

}  // namespace brivon::zelk::ops
