// What the operators here need of a host. An ERROR line in the operator's name says if it isn't so.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

#include "framework/operator.h"

namespace brivon::zelk::ops {

// Whether no two neighbours of input 0 or output 0 lie farther apart than the stride.
bool HasShortStrides(const Tile& tile,
                     uint64_t largest_stride = std::numeric_limits<uint32_t>::max());
// Whether the host named a tile of input 0 with at least so many dimensions.
bool HasInputTile(const std::vector<ShapeOffset>& inputs, const char* name, size_t rank = 1);

}  // namespace brivon::zelk::ops
