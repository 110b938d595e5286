// Tiles in as few dimensions as their storage allows.
#pragma once

#include <cstdint>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// A tile with every dimension that is dense on both sides folded into its outer neighbour. Operands
// of different shape are one row when neither has a gap; otherwise they meet at their innermost
// dimension.
struct MergedTile {
  Shape_V2_0 source_shape;
  Shape_V2_0 source_pitch;
  Shape_V2_0 destination_shape;
  Shape_V2_0 destination_pitch;
  uint8_t rank = 0;
};
MergedTile MergeTileShapes(const TileTensorInfo_V2_0& source,
                           const TileTensorInfo_V2_0& destination);

}  // namespace brivon::zelk::ops
