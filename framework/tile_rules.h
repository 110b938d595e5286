// What kernels need of a tile. Where a rule doesn't hold, an ERROR line in the operator's name says
// so.
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "framework/merged_tile.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

// Whether the host knows the size of each operand, up to so many. The frame sees to that, unless
// kernels read sizes themselves.
bool HaveSizes(const std::vector<TileTensorInfo_V2_0>& operands, size_t count,
               std::string_view name);
// Passes on whether a kernel reaches every element of an operand, though it isn't told the whole
// pitch. An ERROR line in the operator's name says if not.
bool IsReached(const TileTensorInfo_V2_0& operand, bool is_reached, std::string_view name);
// For kernels that know neither tiles nor pitches: whether the job has every tensor of the
// description, whole and without gaps. An ERROR line says if not.
bool HasWholeOperands(const TileJob_V2_0& job, const ZelkOpInfo_V2_0& info, std::string_view name);

// Whether an input tile has an element for each of the output's.
bool HaveEqualSize(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                   std::string_view name);
// The same for kernels that follow the output's dimensions in the input.
bool HaveEqualExtents(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                      std::string_view name);
bool FitsFourDimensions(const TileJob_V2_0& job, std::string_view name);
// Whether kernels compute all of a tile made from input 0, in the four dimensions that they know.
bool FitsKernel(const TileJob_V2_0& job, const MergedTile& tile, std::string_view name);
// The same for kernels that take every operand as it is. Inputs that broadcast may have a single
// element where another has more, and constants that the operator added stand last, of any size.
bool FitsKernel(const TileJob_V2_0& job, bool broadcasts, std::string_view name,
                size_t constants = 0);

}  // namespace brivon::zelk::ops
