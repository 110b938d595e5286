/*
 * Turns the records' extents, outermost first, into the kernels' reversed order and derives
 * strides from a pitch.
 */
#include "framework/kernel_extents.h"

#include "framework/record_extents.h"

namespace brivon::zelk::ops {
namespace {

KernelExtents Reversed(const RecordExtents& extents) {
  return {extents[3], extents[2], extents[1], extents[0]};
}

}  // namespace

KernelExtents InnermostFirst(const Shape_V2_0& shape) { return Reversed(FourEntries(shape)); }

KernelExtents InnermostFirst(const Offset_V2_0& offset) { return Reversed(FourEntries(offset)); }

KernelExtents Strides(const Shape_V2_0& pitch) {
  const KernelExtents p = InnermostFirst(pitch);
  // Four entries {2, 3, 4, 5} reverse to {5, 4, 3, 2} and give {1, 5, 20, 60}; OuterStrides makes
  // {5, 20, 60, 2} of them.
  return {1, p[0], p[0] * p[1], p[0] * p[1] * p[2]};
}

std::array<uint32_t, 4> OuterStrides(const Shape_V2_0& pitch) {
  const KernelExtents strides = Strides(pitch);
  return {strides[1], strides[2], strides[3], InnermostFirst(pitch)[3]};
}

}  // namespace brivon::zelk::ops
