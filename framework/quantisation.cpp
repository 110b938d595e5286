/*
 * Turns quantisation parameters into the integers that kernels take. The range constructor starts
 * from all values of the type and narrows them for the activation. The two fixed-point helpers
 * stand alone, and nothing here keeps state.
 */
#include "framework/quantisation.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace brivon::zelk::ops {

template <class Real>
StoredRange::StoredRange(TensorDataType type, ActivationFunctionType activation, Real scale,
                         int32_t zero_point)
    : StoredRange(type) {
  const StoredRange all(type);
  // Clamps in double before the cast, so that a tiny scale can't overflow int32_t. UInt8 with
  // scale 0.05 and zero point 10 gives 10 to 130 for RELU6.
  const auto stored = [&](Real value) {
    const double result = double{std::round(value / scale)} + zero_point;
    return static_cast<int32_t>(std::fmin(std::fmax(result, all.lowest), all.highest));
  };
  switch (activation) {
    case ActivationFunctionType::RELU:
      lowest = stored(0);
      break;
    case ActivationFunctionType::RELU_N1_TO_1:
      lowest = stored(-1);
      highest = stored(1);
      break;
    case ActivationFunctionType::RELU6:
      lowest = stored(0);
      highest = stored(6);
      break;
    default:
      break;
  }
}
// The constructor's body is visible only here, so a scale of another type needs its own line.
template StoredRange::StoredRange(TensorDataType, ActivationFunctionType, float, int32_t);
template StoredRange::StoredRange(TensorDataType, ActivationFunctionType, double, int32_t);

int CalculateInputRadius(int integer_bits, int left_shift, int total_signed_bits) {
  // For 4 integer bits, a shift of 23 and 31 bits: 15 * 2^27 / 2^23 = 240.
  const double magnitude =
      std::ldexp(std::ldexp(1.0, integer_bits) - 1.0, total_signed_bits - integer_bits);
  const double radius = std::floor(std::ldexp(magnitude, -left_shift));
  return static_cast<int>(std::min<double>(radius, std::numeric_limits<int>::max()));
}

void DownScaleInt32ToInt16Multiplier(int32_t multiplier, int16_t* result) {
  constexpr int32_t kHalf = 1 << 15;
  // Near the top the sum below would overflow, so the result saturates at 32767. Otherwise 1 << 30
  // gives 16384.
  if (multiplier >= std::numeric_limits<int32_t>::max() - kHalf) {
    *result = std::numeric_limits<int16_t>::max();
  } else {
    *result = static_cast<int16_t>((multiplier + kHalf) >> 16);
  }
}

}  // namespace brivon::zelk::ops
