// How the hand-written elementwise operators cut their tensors into tiles, and what their kernels
// know of a tile.
#pragma once

#include <cstdint>
#include <vector>

#include "framework/kernel_extents.h"
#include "framework/merged_tile.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {

struct TileBlock {
  KernelExtents extents;
  KernelExtents source_strides;
  KernelExtents destination_strides;
};
static_assert(sizeof(TileBlock) == 48);

inline TileBlock MakeTileBlock(const MergedTile& tile) {
  return {InnermostFirst(tile.source_shape), Strides(tile.source_pitch),
          Strides(tile.destination_pitch)};
}

// At most this many rows and columns along the two innermost dimensions, one along every other.
inline Shape_V2_0 BasicTile(const Shape_V2_0& shape, int32_t rows, int32_t columns) {
  const size_t rank = shape.dims.size();
  Shape_V2_0 tile;
  tile.dims.assign(rank, 1);
  tile.dims[rank - 1] = AtMost(columns, shape.dims[rank - 1]);
  if (rank > 1) tile.dims[rank - 2] = AtMost(rows, shape.dims[rank - 2]);
  return tile;
}

// Fusion pays off when a row of input 0 fills at least 80 % of the 64 lanes.
inline FusionType FusionTypeByRow(const ZelkOpInfo_V2_0& info) {
  return static_cast<int32_t>(info.inputs[0].shape.dims.back()) >= 52 ? kTileFusion : kNoFusion;
}

// Output 0 has the tile of input 0.
inline std::vector<ShapeOffset> FirstTile(const std::vector<ShapeOffset>& inputs) {
  return {inputs.begin(), inputs.begin() + (inputs.empty() ? 0 : 1)};
}

}  // namespace brivon::zelk::ops
