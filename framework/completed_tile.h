// Tiles that leave out what goes without saying.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// The tile as operators read it. Nothing when it is like that already, as most are:
//
// - The shape stands for a missing pitch, or one of zeros or of ones alone, zeros stand for missing
//   offsets, and the tensor's shape for that of a constant or of a single element, unless that may
//   be dynamic. Where tiles may lack sizes, it stands for any missing shape, unless the pitch only
//   has room for a part: then that does.
// - Shape, pitch and offsets have one rank. A dimension that only the shape lacks is 1 there; an
//   outer one of 1 goes, unless the tensor has it or the kernels know so many.
// - There are no inputs beyond the known ones, and no outputs beyond those of the description.
std::optional<TileJob_V2_0> CompleteTile(const TileJob_V2_0& job, const ZelkOpInfo_V2_0& info,
                                         size_t known_inputs, size_t known_rank,
                                         bool may_be_dynamic, bool may_lack_sizes);

// The same for a tile that a host asks about while it plans: it gets an offset for each dimension.
// Hosts may add outer dimensions of 1 to those of a tensor: they go.
ShapeOffset CompleteTile(ShapeOffset tile, size_t rank = std::numeric_limits<size_t>::max());
void DropAddedOnes(std::vector<uint32_t>& shape, size_t rank);
std::span<const uint32_t> WithoutAddedOnes(std::span<const uint32_t> shape, size_t rank);

}  // namespace brivon::zelk::ops
