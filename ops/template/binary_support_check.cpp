#include "ops/template/binary_support_check.h"

#include <cmath>

#include "ops/template/halide_common.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {

bool BinarySupportCheck::Shapes() {
  if (HalideCommon::IsBroadcast(info_)) return true;
  const Shape_V2_0& output = info_.outputs[0].shape;
  for (size_t i = 0; i < 2; ++i) {
    const Shape_V2_0& input = info_.inputs[i].shape;
    if (!Require(input.dims == output.dims, "Input shape", i, "(", input.DebugStr(),
                 ") is not equal to ", "output shape", 0, "(", output.DebugStr(), ")")) {
      return false;
    }
  }
  return true;
}

bool BinarySupportCheck::FitMultipliers(const char* reason, bool is_strict) {
  if (!kQuantised8Bit.Has(info_.outputs[0].type)) return true;
  if (!EightBitOperandsAreQuantised()) return false;
  const RealMultipliers real(info_);
  if (is_strict && !RequireQuietly(!(real.input1 >= 1 || real.input2 >= 1), "")) return false;
  return RequireQuietly(
      real.output > 0 && real.output < 1 && !std::isnan(real.input1) && !std::isnan(real.input2),
      reason);
}

}  // namespace brivon::zelk::ops
