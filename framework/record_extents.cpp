#include "framework/record_extents.h"

#include <algorithm>

namespace brivon::zelk::ops {

uint64_t ElementCount(const Shape_V2_0& shape) {
  uint64_t count = 1;
  for (uint32_t d : shape.dims) count *= static_cast<uint64_t>(int64_t{static_cast<int32_t>(d)});
  return count;
}

std::optional<uint32_t> BoundedElementCount(std::span<const uint32_t> extents) {
  uint64_t count = 1;
  for (uint32_t extent : extents) {
    count *= static_cast<uint64_t>(static_cast<int32_t>(extent));
    if (count > UINT32_MAX) return std::nullopt;
  }
  return static_cast<uint32_t>(count);
}

Shape_V2_0 FourDimensional(Shape_V2_0 shape) {
  shape.NormalizeTo4D();
  return shape;
}

RecordExtents FourEntries(const std::vector<uint32_t>& values, uint32_t filler) {
  RecordExtents result;
  result.fill(filler);
  const size_t count = std::min(values.size(), result.size());
  std::copy_n(values.begin(), count, result.end() - static_cast<std::ptrdiff_t>(count));
  return result;
}

TileExtents::TileExtents(const TileTensorInfo_V2_0& operand)
    : shape(FourEntries(operand.shape.dims, 1)),
      pitch(FourEntries(operand.pitch.dims, 1)),
      offset(FourEntries(operand.offset.offsets, 0)) {}

}  // namespace brivon::zelk::ops
