// What the operators on generated kernels share: broadcast flags, flattened tiles, fixed-point
// multipliers. Other operators use the multipliers too.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "framework/call_log.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {

// All of these are exported, also those that nothing here calls.
class HalideCommon {
 public:
  // Whether inputs 0 and 1 broadcast against each other, with flags for each dimension, innermost
  // first: an input broadcasts where its size is 1 and the other's isn't.
  static bool IsBroadcast(const ZelkOpInfo_V2_0& info, std::array<bool, 4>& input1Broadcast,
                          std::array<bool, 4>& input2Broadcast);
  static bool IsBroadcast(const ZelkOpInfo_V2_0& info);
  // Whether broadcasting operands need more than the L1 memory holds.
  static bool IsBroadcastAccessL2(const ZelkOpInfo_V2_0& info);

  // The operands in four dimensions, cut to their last inputGroups[k] or outputGroups[k].
  static TileJob_V2_0 LegalizeTileJob(const TileJob_V2_0& job,
                                      const std::vector<size_t>& inputGroups,
                                      const std::vector<size_t>& outputGroups);
  // The same, with a contiguous tile flattened first: to one dimension, or to rows as long as the
  // last entry of the first group list where that divides the tile.
  static TileJob_V2_0 ReshapeTileJob(const TileJob_V2_0& job,
                                     std::vector<std::vector<size_t>>& inputGroups,
                                     std::vector<std::vector<size_t>>& outputGroups);
  // ReshapeTileJob with lists of four ones, for callers that only read the extents: inputs, then
  // outputs. The log shows the job before and after. A kernel that only takes rows gets one even of
  // a tile with room behind it.
  static std::vector<TileExtents> FlattenTile(const TileJob_V2_0& job, const CallLog& log,
                                              bool takes_rows = false);

  // multiplier = quantizedMultiplier / 2^31 * 2^shift. Checks only write ERROR lines; a multiplier
  // that isn't finite gives 0 and 0.
  static void QuantizeMultiplier(double multiplier, int* quantizedMultiplier, int* shift);
  // For multipliers between 0 and 1, with the shift to the right.
  static void QuantizeMultiplierSmallerThanOneExp(double multiplier, int* quantizedMultiplier,
                                                  int* rightShift);
  static bool QuantizeMultiplierSmallerThanOne(double multiplier, int* quantizedMultiplier,
                                               int* rightShift);
};

}  // namespace brivon::zelk::ops
