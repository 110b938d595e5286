// Where a tile lies, and how its operands relate to each other.
#pragma once

#include <cstdint>
#include <vector>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Row-major, among all tiles of the operator.
uint32_t TileIndex(const TileJob_V2_0& job);
uint32_t TileCount(const TileJob_V2_0& job);

// Four entries, outermost first, whatever the rank.
Shape_V2_0 FourDimensional(Shape_V2_0 shape);
Offset_V2_0 FourDimensional(Offset_V2_0 offset);

// The four-dimensional shape that the inputs broadcast to.
Shape_V2_0 BroadcastShape(const std::vector<Tensor_V2_0>& inputs);

// Whether some input repeats along a dimension of another.
bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info);

}  // namespace brivon::zelk::ops
