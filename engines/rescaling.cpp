/*
 * Turns the scales and zero points of a description into the integers that kernels rescale with.
 * Real multipliers are worked out first, and HalideCommon then splits them into a fixed-point
 * multiplier and a shift. For two inputs, both are brought to a common scale and from there to the
 * output's; a requantisation goes from input to output scale with one multiplier.
 */
#include "engines/rescaling.h"

#include <cmath>

#include "engines/halide_common.h"
#include "framework/quantisation.h"

namespace brivon::zelk::ops {

bool HasIdentityQuantisation(const ZelkOpInfo_V2_0& info) {
  const auto is_identity = [](const Tensor_V2_0& tensor) {
    // A tensor with more than one scale or zero point isn't an identity, even if the first ones
    // are 1 and 0.
    return tensor.quant_params.scale.size() <= 1 && FirstScale(tensor) == 1.0f &&
           tensor.quant_params.zero_point.size() <= 1 && FirstZeroPoint(tensor) == 0;
  };
  return is_identity(info.inputs[0]) && is_identity(info.inputs[1]) && is_identity(info.outputs[0]);
}

RealMultipliers::RealMultipliers(const ZelkOpInfo_V2_0& info) {
  const float scale1 = FirstScale(info.inputs[0]), scale2 = FirstScale(info.inputs[1]);
  const float larger = scale1 < scale2 ? scale2 : scale1;
  // Twice the larger scale keeps the multipliers of positive input scales at 0.5 or less, inside
  // the range that Rescaling accepts. Scales of 0.5 and 0.25 have the common scale 1.0 and the
  // multipliers 0.5 and 0.25.
  const double common = larger + larger;
  input1 = scale1 / common;
  input2 = scale2 / common;
  output = common / (FirstScale(info.outputs[0]) * 1048576.0f);
}

Rescaling::Rescaling(int32_t offset, double real_multiplier) : offset(offset) {
  HalideCommon::QuantizeMultiplierSmallerThanOneExp(real_multiplier, &multiplier, &right_shift);
}

// Inputs carry their zero point negated and the output carries it as it is, so adding the offset
// takes it off before the rescaling and puts it back after.
Rescaling RescaleInput(const ZelkOpInfo_V2_0& info, size_t input) {
  const RealMultipliers real(info);
  return {NegatedZeroPoint(info.inputs[input]), input == 0 ? real.input1 : real.input2};
}

Rescaling RescaleOutput(const ZelkOpInfo_V2_0& info) {
  return {FirstZeroPoint(info.outputs[0]), RealMultipliers(info).output};
}

double ShiftedMultiplier(const ZelkOpInfo_V2_0& info) {
  return FirstScale(info.inputs[0]) / (double{FirstScale(info.outputs[0])} * 1048576);
}

QuantParms::QuantParms(const ZelkOpInfo_V2_0& info)
    : inputZeroPt(static_cast<int16_t>(FirstZeroPoint(info.inputs[0]))),
      outputZeroPt(static_cast<int16_t>(FirstZeroPoint(info.outputs[0]))) {
  int multiplier = 0, exponent = 0;
  HalideCommon::QuantizeMultiplier(ShiftedMultiplier(info), &multiplier, &exponent);
  outputMultiplier = multiplier;
  // Scales of 0.5 and 0.25 give 2^-19, or 0.5 * 2^-18: multiplier 2^30 and shift 18. The scale
  // ratio has to be below 2^20 for the exponent not to be positive, as the unsigned shift needs.
  outputShift = static_cast<uint8_t>(-exponent);
}

Requantisation::Requantisation(const ZelkOpInfo_V2_0& info)
    : parameters(info), scale(FirstScale(info.inputs[0]) / FirstScale(info.outputs[0])) {}

void Requantisation::Show(const CallLog& log) const {
  // The plus signs widen small integers to int, so that they can't be taken for characters.
  log({{"inputZeroPt = ", +parameters.inputZeroPt},
       {"outputZeroPt = ", +parameters.outputZeroPt},
       {"left_shift = ", +parameters.left_shift},
       {"outputShift = ", +parameters.outputShift},
       {"scale = ", scale}});
}

bool NeedsRequantisation(const ZelkOpInfo_V2_0& info) {
  return kQuantised8Bit.Has(info.inputs[0].type) && !StoreAlike(info.inputs[0], info.outputs[0]);
}

// An output scale of 0 makes the ratio infinite or NaN and is refused here. The zero points have
// to fit because QuantParms narrows them to 16 bits without a check.
bool FitsQuantParms(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (!NeedsRequantisation(info)) return true;
  const float input_scale = FirstScale(info.inputs[0]), output_scale = FirstScale(info.outputs[0]);
  return check.EightBitOperandsAreQuantised() &&
         check.Require(std::isfinite(input_scale / output_scale), "Input scale(", input_scale,
                       ") can't be brought to output scale(", output_scale, ")") &&
         check.InputZeroPointFits<int16_t>(0) && check.OutputZeroPointFits<int16_t>(0);
}

void AddInputRescalings(const ZelkOpInfo_V2_0& info, ArgumentList& args) {
  const Rescaling input1 = RescaleInput(info, 0), input2 = RescaleInput(info, 1);
  args.Add({{"src1_offset_32", input1.offset},
            {"src1_multiplier_32", input1.multiplier},
            {"(uint8_t)src1_shift_32", static_cast<uint8_t>(input1.right_shift)},
            {"src2_offset_32", input2.offset},
            {"src2_multiplier_32", input2.multiplier},
            {"(uint8_t)src2_shift_32", static_cast<uint8_t>(input2.right_shift)}});
}

}  // namespace brivon::zelk::ops
