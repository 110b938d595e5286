// Inputs that broadcast against each other.
#pragma once

#include <vector>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// The four-dimensional shape that the inputs broadcast to.
Shape_V2_0 BroadcastShape(const std::vector<Tensor_V2_0>& inputs);

// Whether some input repeats along a dimension of another.
bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info);

}  // namespace brivon::zelk::ops
