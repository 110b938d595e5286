#include "framework/tile_geometry.h"

#include <algorithm>

namespace brivon::zelk::ops {

uint32_t TileIndex(const TileJob_V2_0& job) {
  uint32_t index = 0;
  for (size_t i = 0; i < job.vec_tile_id.size(); ++i) {
    uint32_t weight = job.vec_tile_id[i];
    for (size_t j = i + 1; j < std::min(job.vec_tile_id.size(), job.vec_tile_cnt.size()); ++j) {
      weight *= job.vec_tile_cnt[j];
    }
    index += weight;
  }
  return index;
}

uint32_t TileCount(const TileJob_V2_0& job) {
  uint32_t count = 1;
  for (uint32_t n : job.vec_tile_cnt) count *= n;
  return count;
}

Shape_V2_0 FourDimensional(Shape_V2_0 shape) {
  shape.NormalizeTo4D();
  return shape;
}

Offset_V2_0 FourDimensional(Offset_V2_0 offset) {
  offset.NormalizeTo4D();
  return offset;
}

Shape_V2_0 BroadcastShape(const std::vector<Tensor_V2_0>& inputs) {
  Shape_V2_0 largest = FourDimensional(Shape_V2_0{});
  for (const Tensor_V2_0& input : inputs) {
    const Shape_V2_0 shape = FourDimensional(input.shape);
    for (size_t i = 0; i < 4; ++i) {
      if (static_cast<int32_t>(shape.dims[i]) > static_cast<int32_t>(largest.dims[i])) {
        largest.dims[i] = shape.dims[i];
      }
    }
  }
  return largest;
}

bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info) {
  const Shape_V2_0 largest = BroadcastShape(info.inputs);
  return std::any_of(info.inputs.begin(), info.inputs.end(), [&](const Tensor_V2_0& input) {
    const Shape_V2_0 shape = FourDimensional(input.shape);
    for (size_t i = 0; i < 4; ++i) {
      const bool differs = shape.dims[i] != largest.dims[i];
      if (differs && (shape.dims[i] == 1 || largest.dims[i] == 1)) return true;
    }
    return false;
  });
}

}  // namespace brivon::zelk::ops
