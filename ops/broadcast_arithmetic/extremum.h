// What Maximum and Minimum share.
#pragma once

#include "engines/binary_operator.h"

namespace brivon::zelk::ops {

inline constexpr OutputBlocks kExtremumBlocks{
    .dimension = 2, .counts_unfinished = true, .names = {"_t110", "_t111__0", "_t119__0", "_t117"}};
inline constexpr OutputBlocks kExtremumRuns{
    .block_bits = 8, .parts = 2, .names = {"_t121__0", "_t117", "_t118", "_t120"}};

inline bool HasExtremum(const SupportCheck& rules) {
  BinarySupportCheck check(rules);
  return check.OperandCounts() && check.Ranks() && check.Types(kQuantised8Bit, kQuantised8Bit) &&
         check.OneType() && check.Dimensions() &&
         (check.IsWithoutQuantisation() ||
          check.StrictMultipliers("_real_output_multiplier  must be > 0.0 and < 1.0")) &&
         check.SingleQuantisation() && check.ShapesMeet();
}

}  // namespace brivon::zelk::ops
