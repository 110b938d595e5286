// The scalar arguments by which kernels of the elementwise template walk over their operands.
#pragma once

#include "framework/operator.h"

namespace brivon::zelk::ops {

// Whether a tile needs the kernel with four dimensions. The other takes dense inputs and steps over
// the output's rows with one stride.
bool IsPadded(const Tile& tile);

// A rule for tiles of which nothing broadcasts: whether the kernels find the output's elements in
// each input.
bool InputsFollowOutput(const Tile& tile, bool is_padded);

void AddRowExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args);
void AddPaddedExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args);
void AddBroadcastExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args);

}  // namespace brivon::zelk::ops
