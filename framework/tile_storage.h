// How a tile lies in its storage.
#pragma once

#include <cstdint>
#include <span>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Whether the elements of an operand follow each other without a gap. The outermost pitch makes
// none, nor does any behind dimensions of 1.
bool IsDense(std::span<const uint32_t> shape, std::span<const uint32_t> pitch);
inline bool IsDense(const TileTensorInfo_V2_0& operand) {
  return IsDense(operand.shape.dims, operand.pitch.dims);
}
// Whether its rows do: then the innermost pitch is the distance between any two neighbours.
bool HasDenseRows(const TileTensorInfo_V2_0& operand);
// How many elements lie before the operand in its storage. Wraps, since positions may be negative.
uint64_t StorageOffset(const TileTensorInfo_V2_0& operand);
// The row-major index of an operand's offset, counted in the tile's own shape.
uint32_t LinearOffset(const TileTensorInfo_V2_0& operand);

}  // namespace brivon::zelk::ops
