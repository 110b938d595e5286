#include "engines/generated_arguments.h"

namespace brivon::zelk::ops {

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
    element -= static_cast<uint32_t>(origin[k]) * static_cast<uint32_t>(strides[k]);
    origin[k] = 0;
  }
  return element;
}

void GeneratedArguments::AddBlocks(const OutputBlocks& blocks, const FourValues& output_extents) {
  if (blocks.names[0] == nullptr) return;
  const int64_t extent = output_extents[static_cast<size_t>(blocks.dimension)];
  const int64_t within_block = (1 << blocks.block_bits) - 1;
  const int64_t full_blocks = extent >> blocks.block_bits;
  const char* const* name = blocks.names.data();
  if (blocks.counts_unfinished) {
    Add(*name++, static_cast<int32_t>((extent + within_block) & within_block));
    Add(*name++, static_cast<int32_t>((extent + within_block) >> blocks.block_bits));
  }
  Add(*name++, static_cast<int32_t>(full_blocks));
  Add(*name++, static_cast<uint8_t>((extent & within_block) != 0));
  const int64_t parts = 1 << (blocks.block_bits - blocks.part_bits);
  for (int64_t part = 0; parts > 1 && part < parts; ++part) {
    const bool is_reached = full_blocks * parts + part <= (extent - 1) >> blocks.part_bits;
    Add(*name++, static_cast<uint8_t>(is_reached));
  }
}

}  // namespace brivon::zelk::ops
