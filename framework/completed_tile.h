// Tiles that leave out what goes without saying.
#pragma once

#include <cstddef>
#include <optional>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// The tile with a pitch and offsets for each operand: the shape stands for a missing pitch or one
// of zeros, zeros for missing offsets, ones for dimensions of the tensor that only the pitch has.
// Without a size, a constant is there whole, as is a tensor of one element. Inputs beyond the known
// ones go, outputs beyond those of the description, and dimensions of 1 that the tensor lacks, but
// for as many as the kernels know. Nothing when the tile is like that already, as most are.
std::optional<TileJob_V2_0> CompleteTile(const TileJob_V2_0& job, const ZelkOpInfo_V2_0& info,
                                         size_t known_inputs, size_t known_rank);

}  // namespace brivon::zelk::ops
