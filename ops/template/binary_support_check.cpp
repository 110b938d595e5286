#include "ops/template/binary_support_check.h"

#include <cmath>

#include "framework/quantisation.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {

RealMultipliers::RealMultipliers(const ZelkOpInfo_V2_0& info) {
  const float scale1 = FirstScale(info.inputs[0]), scale2 = FirstScale(info.inputs[1]);
  const float larger = scale1 < scale2 ? scale2 : scale1;
  const double common = larger + larger;
  input1 = scale1 / common;
  input2 = scale2 / common;
  output = common / (FirstScale(info.outputs[0]) * 1048576.0f);
}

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
