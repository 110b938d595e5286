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
