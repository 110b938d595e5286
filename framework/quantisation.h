// Quantisation parameters with sound defaults, and fixed-point helpers of the kernels that take
// 16-bit multipliers or an input radius.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <vector>

#include "zelk/builtin_options.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

inline float FirstScale(const Tensor_V2_0& tensor) {
  return tensor.quant_params.scale.empty() ? 1.0f : tensor.quant_params.scale.front();
}

inline int32_t FirstZeroPoint(const Tensor_V2_0& tensor) {
  return tensor.quant_params.zero_point.empty() ? 0 : tensor.quant_params.zero_point.front();
}

// Kernels add it to stored values. The lowest of all has no negative, and stays.
inline int32_t NegatedZeroPoint(const Tensor_V2_0& tensor) {
  return static_cast<int32_t>(0u - static_cast<uint32_t>(FirstZeroPoint(tensor)));
}

inline bool HasQuantisation(const Tensor_V2_0& tensor) {
  return !tensor.quant_params.scale.empty() && !tensor.quant_params.zero_point.empty();
}

inline bool HasNoQuantisation(const Tensor_V2_0& tensor) {
  return tensor.quant_params.scale.empty() && tensor.quant_params.zero_point.empty();
}

inline bool HasOneScaleAndZeroPoint(const Tensor_V2_0& tensor) {
  return tensor.quant_params.scale.size() == 1 && tensor.quant_params.zero_point.size() == 1;
}

// Whether equal stored values stand for equal real ones, by the first scale and zero point of each.
inline bool StoreAlike(const Tensor_V2_0& a, const Tensor_V2_0& b) {
  return FirstScale(a) == FirstScale(b) && FirstZeroPoint(a) == FirstZeroPoint(b);
}

// Several scales or zero points that are equal count as one.
template <class Value>
bool AreAlike(const std::vector<Value>& values) {
  return std::adjacent_find(values.begin(), values.end(), std::not_equal_to<>()) == values.end();
}

inline bool HasOneQuantisation(const Tensor_V2_0& tensor) {
  return AreAlike(tensor.quant_params.scale) && AreAlike(tensor.quant_params.zero_point);
}

// The values that an 8-bit tensor stores.
struct StoredRange {
  int32_t lowest;
  int32_t highest;

  explicit StoredRange(TensorDataType type)
      : lowest(type == TensorDataType::UInt8 ? 0 : -128), highest(lowest + 255) {}
  // Those that a fused activation leaves. It divides in the precision of the scale: float or
  // double.
  template <class Real>
  StoredRange(TensorDataType type, ActivationFunctionType activation, Real scale,
              int32_t zero_point);
};

// The largest input magnitude that a fixed-point kernel accepts.
int CalculateInputRadius(int integer_bits, int left_shift, int total_signed_bits);

// Rounds a 32-bit fixed-point multiplier to 16 bits.
void DownScaleInt32ToInt16Multiplier(int32_t multiplier, int16_t* result);

}  // namespace brivon::zelk::ops
