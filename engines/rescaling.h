// How 8-bit operands of different scales come together.
#pragma once

#include "framework/argument.h"
#include "framework/support_check.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

// Whether inputs 0 and 1 and output 0 store their real values. So does a tensor without
// quantisation.
bool HasIdentityQuantisation(const ZelkOpInfo_V2_0& info);

// Two quantised inputs meet at twice the larger of their scales; their result is on its way to the
// output's scale while it stands 20 bits to the left.
struct RealMultipliers {
  double input1, input2, output;

  explicit RealMultipliers(const ZelkOpInfo_V2_0& info);
};

// What a kernel takes for one operand: the offset is added to a stored value before it is
// multiplied, or to the result before it is stored.
struct Rescaling {
  int32_t offset = 0;
  int multiplier = 0;
  int right_shift = 0;

  Rescaling() = default;
  Rescaling(int32_t offset, double real_multiplier);
};

// Brings input 0 or 1 to the scale at which both meet.
Rescaling RescaleInput(const ZelkOpInfo_V2_0& info, size_t input);
// Brings their result to the scale of output 0.
Rescaling RescaleOutput(const ZelkOpInfo_V2_0& info);

// From the scale of input 0 to that of output 0, for values that stand 20 bits to the left.
double ShiftedMultiplier(const ZelkOpInfo_V2_0& info);

// The same with both zero points, for kernels that take one record.
struct [[gnu::packed]] QuantParms {
  int16_t inputZeroPt;
  int16_t outputZeroPt;
  int32_t outputMultiplier;
  uint8_t outputShift;  // to the right
  int8_t left_shift = 20;

  explicit QuantParms(const ZelkOpInfo_V2_0& info);
};
static_assert(sizeof(QuantParms) == 10);

// What such kernels take. The launch refers to the record.
struct Requantisation {
  QuantParms parameters;
  float scale;  // that of input 0 divided by that of output 0

  explicit Requantisation(const ZelkOpInfo_V2_0& info);
  void Show(const CallLog& log) const;
};

// Whether such a kernel has anything to do: input 0 and output 0 are 8-bit and store the same
// values differently.
bool NeedsRequantisation(const ZelkOpInfo_V2_0& info);
// Whether the record holds what brings input 0 to output 0, if anything has to.
bool FitsQuantParms(SupportCheck& check, const ZelkOpInfo_V2_0& info);

// The arguments by which kernels on the elementwise template bring inputs 0 and 1 to one scale.
void AddInputRescalings(const ZelkOpInfo_V2_0& info, ArgumentList& args);

}  // namespace brivon::zelk::ops
