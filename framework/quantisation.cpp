#include "framework/quantisation.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace brivon::zelk::ops {

int CalculateInputRadius(int integer_bits, int left_shift, int total_signed_bits) {
  const double magnitude =
      std::ldexp(std::ldexp(1.0, integer_bits) - 1.0, total_signed_bits - integer_bits);
  const double radius = std::floor(std::ldexp(magnitude, -left_shift));
  return static_cast<int>(std::min<double>(radius, std::numeric_limits<int>::max()));
}

void DownScaleInt32ToInt16Multiplier(int32_t multiplier, int16_t* result) {
  constexpr int32_t kHalf = 1 << 15;
  if (multiplier >= std::numeric_limits<int32_t>::max() - kHalf) {
    *result = std::numeric_limits<int16_t>::max();
  } else {
    *result = static_cast<int16_t>((multiplier + kHalf) >> 16);
  }
}

}  // namespace brivon::zelk::ops
