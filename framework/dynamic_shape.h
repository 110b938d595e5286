// Whether shapes are only known when the network runs.
#pragma once

#include <algorithm>

#include "zelk/records.h"

namespace brivon::zelk::ops {

inline bool HasDynamicShape(const Tensor_V2_0& tensor) {
  const std::vector<uint32_t>& dims = tensor.original_shape.dims;
  return std::find(dims.begin(), dims.end(), kDynamicDimension) != dims.end();
}

// Whether any operand is dynamic in its shape or its pitch.
inline bool IsDynamic(const ZelkOpInfo_V2_0& info) {
  const auto is_dynamic = [](const Tensor_V2_0& tensor) {
    return HasDynamicShape(tensor) || tensor.dynamic_pitch;
  };
  return std::any_of(info.inputs.begin(), info.inputs.end(), is_dynamic) ||
         std::any_of(info.outputs.begin(), info.outputs.end(), is_dynamic);
}

}  // namespace brivon::zelk::ops
