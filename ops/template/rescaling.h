// How 8-bit operands of different scales come together.
#pragma once

#include "framework/required_args.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

// Whether inputs 0 and 1 and output 0 store their real values. So does a tensor without
// quantisation.
bool HasIdentityQuantisation(const ZelkOpInfo_V2_0& info);

struct RescalingNames {
  const char* offset;
  const char* multiplier;
  const char* shift;
};

// The offset is added to a stored value before the multiplication.
void AddRescaling(const RescalingNames& names, int32_t offset, double multiplier,
                  RequiredArgs& args);

// Brings inputs 0 and 1 to the scale at which they meet.
void AddInputRescaling(const ZelkOpInfo_V2_0& info, RequiredArgs& args);

}  // namespace brivon::zelk::ops
