// What the logical operators share.
#pragma once

#include <algorithm>

#include "engines/binary_operator.h"

namespace brivon::zelk::ops {

inline constexpr TypeSet kTruthValues{TensorDataType::Bool};

inline constexpr OutputBlocks kLogicalBlocks{
    .dimension = 2, .counts_unfinished = true, .names = {"_t14", "_t15__0", "_t23__0", "_t21"}};
inline constexpr OutputBlocks kLogicalRuns{
    .block_bits = 10, .parts = 4, .names = {"_t44__0", "_t38", "_t39", "_t41", "_t42", "_t43"}};

// Input 0 has no outer dimensions that the four of a kernel couldn't hold. One with more than four
// dimensions is refused in any case; this only says so first.
inline bool HasSingleOuterDimensions(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const std::vector<uint32_t>& dims = info.inputs[0].shape.dims;
  const auto is_larger = [](uint32_t size) { return static_cast<int32_t>(size) > 1; };
  return check.RequireQuietly(
      dims.size() <= 4 || std::none_of(dims.begin(), dims.end() - 4, is_larger),
      "Input 0 can't be computed using this Op");
}

// What LogicalAnd and LogicalOr support, and all about them but their kernels.
inline bool HasTruthValues(const SupportCheck& rules) {
  BinarySupportCheck check(rules);
  return check.OperandCounts() && HasSingleOuterDimensions(check, check.info()) && check.Ranks() &&
         check.Types(kTruthValues, kTruthValues) && check.Dimensions() && check.Shapes() &&
         check.ShapesMeet();
}

constexpr BinaryTable LogicalTable(std::span<const BinaryVariant> variants) {
  return Checked({.input_types = kTruthValues,
                  .variants = variants,
                  .tile = {.axis = 3, .largest = {1, 16, 16, 1}, .aligns_to_first = true},
                  .fuses = false});
}

}  // namespace brivon::zelk::ops
