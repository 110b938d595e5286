// Inputs that broadcast against each other.
#pragma once

#include <cstdint>
#include <vector>

#include "framework/record_extents.h"

namespace brivon::zelk::ops {

struct Tile;

// The shape that the inputs broadcast to.
RecordExtents BroadcastShape(const std::vector<Tensor_V2_0>& inputs);

// Whether some input repeats along a dimension of another. Of two inputs, HalideCommon::IsBroadcast
// tells which one and where.
bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info);

// A rule for inputs that broadcast: whether their tiles hold all that the output tile is made of.
// They may hold more.
bool InputsHoldOutput(const Tile& tile);
// The element of an input's tile with which the output tile starts.
uint32_t FirstElement(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, size_t input);

}  // namespace brivon::zelk::ops
