// Which tile of an operator a job is.
#pragma once

#include <cstdint>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Row-major, among all tiles of the operator.
uint32_t TileIndex(const TileJob_V2_0& job);
uint32_t TileCount(const TileJob_V2_0& job);

}  // namespace brivon::zelk::ops
