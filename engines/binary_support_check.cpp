#include "engines/binary_support_check.h"

#include <algorithm>
#include <cmath>

#include "engines/halide_common.h"
#include "engines/rescaling.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kSeveralValues[] = "Not support per channel quant";

// False where both scales are 0, or one is no number itself.
bool CanMeet(const RealMultipliers& real) {
  return !std::isnan(real.input1) && !std::isnan(real.input2);
}

// Missing zero points are 0, and several that are equal count as one.
bool HaveSameZeroPoints(const Tensor_V2_0& a, const Tensor_V2_0& b) {
  const std::vector<int32_t>&first = a.quant_params.zero_point, &second = b.quant_params.zero_point;
  return first == second ||
         (AreAlike(first) && AreAlike(second) && FirstZeroPoint(a) == FirstZeroPoint(b));
}

// Whether it is true of every 8-bit operand.
template <class Rule>
bool HoldsForBytes(const ZelkOpInfo_V2_0& info, const Rule& rule) {
  const auto holds = [&](const Tensor_V2_0& operand) {
    return !kQuantised8Bit.Has(operand.type) || rule(operand);
  };
  return std::all_of(info.inputs.begin(), info.inputs.end(), holds) &&
         std::all_of(info.outputs.begin(), info.outputs.end(), holds);
}

bool Fits(uint32_t a, uint32_t b) {
  return a == b || a == kDynamicDimension || b == kDynamicDimension;
}

}  // namespace

bool BinarySupportCheck::Shapes() {
  return HalideCommon::IsBroadcast(info()) || (SameShape(0, 0) && SameShape(1, 0));
}

bool BinarySupportCheck::ShapesMeet() {
  const auto input1 = FourEntries(info().inputs[0].shape);
  const auto input2 = FourEntries(info().inputs[1].shape);
  const auto output = FourEntries(info().outputs[0].shape);
  for (size_t d = 0; d < 4; ++d) {
    // A single element repeats as often as the other input needs it.
    const uint32_t size1 = input1[d] == 1 ? input2[d] : input1[d];
    const uint32_t size2 = input2[d] == 1 ? input1[d] : input2[d];
    if (!Require(Fits(size1, size2), "Input shape does not follow the rule of brroadcast!") ||
        !Require(Fits(size1, output[d]) && Fits(size2, output[d]),
                 "Output shape does not follow the rule of brroadcast!")) {
      return false;
    }
  }
  return true;
}

bool BinarySupportCheck::InputScales() {
  return EightBitOperandsAreQuantised() &&
         Require(CanMeet(RealMultipliers(info())), "Input scales can't be brought together") &&
         NoScaleIsNegative() && InputZeroPointsFitNegated();
}

bool BinarySupportCheck::IsWithoutQuantisation() const {
  return HoldsForBytes(info(), HasNoQuantisation);
}

bool BinarySupportCheck::SingleQuantisation() {
  const Tensor_V2_0& first = info().inputs[0];
  const auto shares_them = [&](const Tensor_V2_0& operand) {
    return operand.quant_params.scale == first.quant_params.scale &&
           HaveSameZeroPoints(operand, first);
  };
  return Require(HoldsForBytes(info(), HasOneQuantisation) || HoldsForBytes(info(), shares_them),
                 kSeveralValues);
}

bool BinarySupportCheck::SingleQuantisationOfTerms() {
  const Tensor_V2_0& first = info().inputs[0];
  return SingleQuantisation() &&
         Require(!kQuantised8Bit.Has(first.type) || AreAlike(first.quant_params.zero_point),
                 kSeveralValues);
}

bool BinarySupportCheck::SingleQuantisationOfFactors() {
  return Require(HoldsForBytes(info(), HasOneQuantisation), kSeveralValues);
}

bool BinarySupportCheck::FitMultipliers(const char* reason, bool is_strict) {
  if (!kQuantised8Bit.Has(info().outputs[0].type)) return true;
  if (!EightBitOperandsAreQuantised()) return false;
  const RealMultipliers real(info());
  if (is_strict && !RequireQuietly(!(real.input1 >= 1 || real.input2 >= 1), "")) return false;
  return RequireQuietly(real.output > 0 && real.output < 1 && CanMeet(real), reason) &&
         NoScaleIsNegative() && InputZeroPointsFitNegated() && OutputZeroPointFitsByte(0);
}

}  // namespace brivon::zelk::ops
