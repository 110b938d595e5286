#include "framework/broadcast.h"

#include <algorithm>

#include "framework/extents.h"

namespace brivon::zelk::ops {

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
