// What operators read from their description.
#pragma once

#include <algorithm>
#include <cstddef>

#include "zelk/builtin_options.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

// The builtin options; null when there are none, or those of another class.
template <class Options>
const Options* OptionsOf(const ZelkOpInfo_V2_0& info) {
  return info.option != nullptr && info.option->mOptionsType == Options::kOptionsType
             ? static_cast<const Options*>(info.option)
             : nullptr;
}

// The values of an operand that never changes; null when it isn't constant or holds fewer.
template <class T>
const T* ConstantValues(const Tensor_V2_0& tensor, size_t count) {
  const bool are_there = tensor.lifetime == kConstantLifetime && tensor.data != nullptr &&
                         tensor.data_size / sizeof(T) >= count;
  return are_there ? static_cast<const T*>(tensor.data) : nullptr;
}

// Whether the shape is only known when the network runs.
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
