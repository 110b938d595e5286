// The extents of tensors and tiles, as the records order them: outermost dimension first.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// A dynamic dimension counts -1.
uint64_t ElementCount(const Shape_V2_0& shape);
// Nothing for a count beyond 32 bits, as that of a dynamic dimension always is.
std::optional<uint32_t> BoundedElementCount(std::span<const uint32_t> extents);

// Four entries, whatever the rank.
using RecordExtents = std::array<uint32_t, 4>;
// The filler stands for missing outer entries.
RecordExtents FourEntries(const std::vector<uint32_t>& values, uint32_t filler);
// The same for a shape that stays a record, as logs show it.
Shape_V2_0 FourDimensional(Shape_V2_0 shape);

// One tile operand in four dimensions.
struct TileExtents {
  RecordExtents shape;
  RecordExtents pitch;
  RecordExtents offset;

  explicit TileExtents(const TileTensorInfo_V2_0& operand);
};

}  // namespace brivon::zelk::ops
