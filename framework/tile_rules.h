// What kernels need of a tile. Where a rule doesn't hold, the tile is refused.
#pragma once

#include <cstddef>

#include "framework/merged_tile.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

// Answers false: a kernel that isn't told the whole pitch of this operand doesn't reach all of it.
bool RefusePitch(const Tile& tile, const TileTensorInfo_V2_0& operand);
// For kernels that know neither tiles nor pitches: whether the job has every tensor of the
// description, whole and without gaps.
bool HasWholeOperands(const Tile& tile);

// Whether an input has an element for each of output 0.
bool HaveEqualSize(const Tile& tile, size_t input = 0);
// The same for kernels that follow the output's dimensions in the input.
bool HaveEqualExtents(const Tile& tile, size_t input = 0);
bool FitsFourDimensions(const Tile& tile);
// Whether kernels compute all of a tile made from input 0, in the four dimensions that they know.
bool MergedTileFillsOutput(const Tile& tile, const MergedTile& merged);
// The same for kernels that take every operand as it is. Inputs that broadcast may have a single
// element where another has more, if their tensor has no others there. Constants that the operator
// added may have any size.
bool InputsFillOutput(const Tile& tile, bool broadcasts);

}  // namespace brivon::zelk::ops
