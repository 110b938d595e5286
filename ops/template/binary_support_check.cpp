#include "ops/template/binary_support_check.h"

#include <cmath>

#include "ops/template/halide_common.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {

bool BinarySupportCheck::Shapes() {
  return HalideCommon::IsBroadcast(info_) || (SameShape(0, 0) && SameShape(1, 0));
}

bool BinarySupportCheck::FitMultipliers(const char* reason, bool is_strict) {
  if (!kQuantised8Bit.Has(info_.outputs[0].type)) return true;
  if (!EightBitOperandsAreQuantised()) return false;
  const RealMultipliers real(info_);
  if (is_strict && !RequireQuietly(!(real.input1 >= 1 || real.input2 >= 1), "")) return false;
  return RequireQuietly(real.output > 0 && real.output < 1 && !std::isnan(real.input1) &&
                            !std::isnan(real.input2),
                        reason) &&
         InputZeroPointsFitNegated(2) && OutputZeroPointFitsByte(0);
}

}  // namespace brivon::zelk::ops
