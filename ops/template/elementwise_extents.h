// The scalar arguments by which kernels of the elementwise template walk over their operands.
#pragma once

#include <string_view>

#include "framework/argument.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

// Whether rows lie too unevenly for the kernel that steps over each operand with one stride. Behind
// so many inputs, a tile has constants that the operator added.
bool IsPadded(const TileJob_V2_0& job, size_t inputs);

// Whether the kernels find the output's elements in each input, when nothing broadcasts. An ERROR
// line in the operator's name says if not.
bool FollowOutput(const TileJob_V2_0& job, size_t inputs, std::string_view name);

void AddRowExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args);
void AddPaddedExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args);
void AddBroadcastExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args);

}  // namespace brivon::zelk::ops
