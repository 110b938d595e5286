/*
 * Counts elements and brings shapes and offsets of whatever rank to four entries. Dimensions are
 * stored unsigned but read as signed, so that a dynamic one acts as -1. TileExtents applies the
 * same alignment to shape, pitch and offset, which keeps their indices matched.
 */
#include "framework/record_extents.h"

#include <algorithm>
#include <vector>

namespace brivon::zelk::ops {
namespace {

RecordExtents Innermost(const std::vector<uint32_t>& values, uint32_t filler) {
  RecordExtents result;
  // Counts from the back, so {5, 7} with filler 1 becomes {1, 1, 5, 7}, and {2, 3, 4, 5, 6} loses
  // its 2.
  for (size_t back = 1; back <= result.size(); ++back) {
    result[result.size() - back] = back <= values.size() ? values[values.size() - back] : filler;
  }
  return result;
}

}  // namespace

uint64_t ElementCount(const Shape_V2_0& shape) {
  uint64_t count = 1;
  for (uint32_t d : shape.dims) count *= static_cast<uint64_t>(int64_t{static_cast<int32_t>(d)});
  return count;
}

std::optional<uint32_t> BoundedElementCount(std::span<const uint32_t> extents) {
  uint64_t count = 1;
  for (uint32_t extent : extents) {
    // Sign extension turns -1 into 2^64 - 1, which fails the bound. Checking after each factor
    // stops the product before it can wrap back into range.
    count *= static_cast<uint64_t>(static_cast<int32_t>(extent));
    if (count > UINT32_MAX) return std::nullopt;
  }
  return static_cast<uint32_t>(count);
}

uint32_t AtMost(int32_t largest, uint32_t dimension) {
  // The comparison has to be signed: -1 is below any positive limit and stays, where an unsigned
  // one would return the limit.
  return static_cast<uint32_t>(std::min(static_cast<int32_t>(dimension), largest));
}

Shape_V2_0 FourDimensional(Shape_V2_0 shape) {
  shape.NormalizeTo4D();
  return shape;
}

RecordExtents FourEntries(const Shape_V2_0& shape) { return Innermost(shape.dims, 1); }

RecordExtents FourEntries(const Offset_V2_0& offset) { return Innermost(offset.offsets, 0); }

TileExtents::TileExtents(const TileTensorInfo_V2_0& operand)
    : shape(FourEntries(operand.shape)),
      pitch(FourEntries(operand.pitch)),
      offset(FourEntries(operand.offset)) {}

}  // namespace brivon::zelk::ops
