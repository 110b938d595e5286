// Inputs that broadcast against each other.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// The four-dimensional shape that the inputs broadcast to.
Shape_V2_0 BroadcastShape(const std::vector<Tensor_V2_0>& inputs);

// Whether some input repeats along a dimension of another.
bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info);

// For inputs that broadcast, of which a tile may hold more than the output tile is made of: whether
// it holds all of that. An ERROR line in the operator's name says if not.
bool HoldOutput(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, std::string_view name);
// The element of such an input tile with which the output tile starts.
uint32_t FirstElement(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, size_t input);

}  // namespace brivon::zelk::ops
