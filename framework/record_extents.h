// The extents of tensors and tiles, as the records order them: outermost dimension first.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// A dynamic dimension counts -1.
uint64_t ElementCount(const Shape_V2_0& shape);
// Nothing for a count beyond 32 bits, as that of a dynamic dimension always is.
std::optional<uint32_t> BoundedElementCount(std::span<const uint32_t> extents);

// The part of a dimension that a tile takes. One that is dynamic stays so.
uint32_t AtMost(int32_t largest, uint32_t dimension);

// The innermost four entries, whatever the rank. Missing outer ones are 1, those of an offset 0.
using RecordExtents = std::array<uint32_t, 4>;
RecordExtents FourEntries(const Shape_V2_0& shape);
RecordExtents FourEntries(const Offset_V2_0& offset);
// The same for a shape that stays a record.
Shape_V2_0 FourDimensional(Shape_V2_0 shape);

// One tile operand in four dimensions.
struct TileExtents {
  RecordExtents shape;
  RecordExtents pitch;
  RecordExtents offset;

  explicit TileExtents(const TileTensorInfo_V2_0& operand);
};

}  // namespace brivon::zelk::ops
