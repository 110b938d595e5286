/*
 * Turns the shape, pitch and offset of a tile's operands into the numbers that generated kernels
 * take. Tile extents come outermost first and are turned round on construction, so that index 0 is
 * the innermost dimension from there on. Broadcast strides follow from a pair of such geometries,
 * and a stride of 0 then decides which origins are folded into a starting element.
 */
#include "engines/generated_arguments.h"

#include <utility>
#include <vector>

#include "engines/halide_common.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {

// A stride is the product of the pitches further in: pitches of 1, 2, 8, 16, outermost first, give
// strides of 1, 16, 128, 256.
OperandGeometry::OperandGeometry(const TileExtents& tile) {
  uint32_t stride = 1;
  for (size_t k = 0; k < 4; ++k) {
    origin[k] = static_cast<int32_t>(0u - tile.offset[3 - k]);  // wraps
    extents[k] = static_cast<int32_t>(tile.shape[3 - k]);
    strides[k] = static_cast<int32_t>(stride);
    pitch[k] = static_cast<int32_t>(tile.pitch[3 - k]);
    stride *= tile.pitch[3 - k];
  }
}

FourValues OperandGeometry::BroadcastStrides(const OperandGeometry& other) const {
  FourValues result = strides;
  for (size_t k = 0; k < 4; ++k) {
    if (extents[k] == 1 && other.extents[k] != 1) result[k] = 0;
  }
  return result;
}

uint32_t OperandGeometry::LeaveOutRepeated(const FourValues& broadcast_strides,
                                           const std::array<bool, 4>& repeats) {
  uint32_t element = 0;
  for (size_t k = 0; k < 4; ++k) {
    if (repeats[k] && pitch[k] == 1) origin[k] = 0;
    if (broadcast_strides[k] != 0) continue;
    // The origin is negated, so subtracting adds: an offset of 3 at stride 16 gives element 48.
    element -= static_cast<uint32_t>(origin[k]) * static_cast<uint32_t>(strides[k]);
    origin[k] = 0;
  }
  return element;
}

std::optional<UnaryOperands> UnaryOperands::Describe(const Tile& tile, bool takes_rows) {
  if (!InputsFillOutput(tile, false)) return std::nullopt;
  MappedMemory input_memory = tile.Map(tile.job.inputs[0]);
  MappedMemory output_memory = tile.Map(tile.job.outputs[0]);
  const std::vector<TileExtents> flattened =
      HalideCommon::FlattenTile(tile.job, tile.log, takes_rows);
  const OperandGeometry input(flattened[0]), output(flattened[1]);
  if (input.extents != output.extents && !HaveEqualExtents(tile)) return std::nullopt;
  return UnaryOperands{std::move(input_memory), std::move(output_memory), input, output};
}

// The names are used up in the order of the values. An extent of 130 in blocks of 64 gives last
// place 1, 3 blocks, 2 full ones and an unfinished one of 2 elements, which reaches only the first
// of four parts.
void GeneratedArguments::AddBlocks(const OutputBlocks& blocks, const FourValues& output_extents) {
  if (blocks.names[0] == nullptr) return;
  const int64_t extent = output_extents[blocks.dimension];
  const int64_t block = 1 << blocks.block_bits;
  const int64_t unfinished = extent & (block - 1);
  const char* const* name = blocks.names.data();
  if (blocks.counts_unfinished) {
    Add(*name++, static_cast<int32_t>((extent - 1) & (block - 1)));
    Add(*name++, static_cast<int32_t>((extent + block - 1) >> blocks.block_bits));
  }
  Add(*name++, static_cast<int32_t>(extent >> blocks.block_bits));
  Add(*name++, static_cast<uint8_t>(unfinished != 0));
  for (int64_t part = 0; part < blocks.parts; ++part) {
    const int64_t start = part * block / blocks.parts;
    Add(*name++, static_cast<uint8_t>(start < unfinished));
  }
}

}  // namespace brivon::zelk::ops
