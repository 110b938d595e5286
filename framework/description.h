// What operators read from their description.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <optional>
#include <vector>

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

inline bool HasOptionText(const ZelkOpInfo_V2_0& info) {
  return info.custom_option != nullptr && info.custom_option_size != 0;
}

// The values of an operand that never changes; nothing when it isn't constant or holds fewer. They
// are copies, since the host's data may lie anywhere.
template <class T>
std::optional<std::vector<T>> ConstantValues(const Tensor_V2_0& tensor, size_t count) {
  if (tensor.lifetime != kConstantLifetime || tensor.data == nullptr ||
      tensor.data_size / sizeof(T) < count) {
    return std::nullopt;
  }
  std::vector<T> values(count);
  if (count > 0) std::memcpy(values.data(), tensor.data, count * sizeof(T));
  return values;
}

// The same for a single one.
template <class T>
std::optional<T> ConstantValue(const Tensor_V2_0& tensor) {
  const std::optional<std::vector<T>> values = ConstantValues<T>(tensor, 1);
  return values ? std::optional(values->front()) : std::nullopt;
}

// Whether the shape is only known when the network runs.
inline bool HasDynamicShape(const Tensor_V2_0& tensor) {
  const std::vector<uint32_t>& dims = tensor.original_shape.dims;
  return std::find(dims.begin(), dims.end(), kDynamicDimension) != dims.end();
}

// The shape, or what is known of it before the network runs. Until then there may be none, or ones
// of another rank in its place. Only for operators that take dynamic shapes: for others the shape
// counts, whatever the model left open.
inline const Shape_V2_0& KnownShape(const Tensor_V2_0& tensor) {
  const std::vector<uint32_t>& dims = tensor.shape.dims;
  const auto says_nothing = [](uint32_t d) { return d == 1 || d == kDynamicDimension; };
  const bool stands_in = HasDynamicShape(tensor) &&
                         dims.size() != tensor.original_shape.dims.size() &&
                         std::all_of(dims.begin(), dims.end(), says_nothing);
  return dims.empty() || stands_in ? tensor.original_shape : tensor.shape;
}
// The size of a dimension that doesn't wait for the network to run. One that does may have a 1 in
// its place.
inline std::optional<uint32_t> KnownSize(const Tensor_V2_0& tensor, size_t dimension) {
  const uint32_t size = tensor.shape.dims[dimension];
  const bool stands_in = size == 1 && HasDynamicShape(tensor);
  return size == kDynamicDimension || stands_in ? std::nullopt : std::optional(size);
}
inline size_t RankOf(const Tensor_V2_0& tensor) { return KnownShape(tensor).dims.size(); }

// Whether any operand is dynamic in its shape or its pitch.
inline bool IsDynamic(const ZelkOpInfo_V2_0& info) {
  const auto is_dynamic = [](const Tensor_V2_0& tensor) {
    return HasDynamicShape(tensor) || tensor.dynamic_pitch;
  };
  return std::any_of(info.inputs.begin(), info.inputs.end(), is_dynamic) ||
         std::any_of(info.outputs.begin(), info.outputs.end(), is_dynamic);
}

}  // namespace brivon::zelk::ops
