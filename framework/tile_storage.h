// How a tile lies in its storage.
#pragma once

#include <cstdint>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Whether the elements of an operand follow each other without a gap.
bool IsDense(const TileTensorInfo_V2_0& operand);
// Whether its rows do: then the innermost pitch is the distance between any two neighbours.
bool HasDenseRows(const TileTensorInfo_V2_0& operand);
// The row-major index of an operand's offset, counted in the tile's own shape.
uint32_t LinearOffset(const TileTensorInfo_V2_0& operand);

}  // namespace brivon::zelk::ops
