// Extents as kernels take them: four, innermost dimension first. They have a type of their own, so
// that none is taken for those of the records.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "zelk/records.h"

namespace brivon::zelk::ops {

struct KernelExtents {
  std::array<uint32_t, 4> entries;

  uint32_t operator[](size_t dimension) const { return entries[dimension]; }
  bool operator==(const KernelExtents&) const = default;
};
KernelExtents InnermostFirst(const Shape_V2_0& shape);
KernelExtents InnermostFirst(const Offset_V2_0& offset);
// The distance in elements between neighbours along each dimension.
KernelExtents Strides(const Shape_V2_0& pitch);
// The same without the innermost dimension, whose neighbours touch, and with the outermost pitch
// behind it: the order of some kernels' records.
std::array<uint32_t, 4> OuterStrides(const Shape_V2_0& pitch);

}  // namespace brivon::zelk::ops
