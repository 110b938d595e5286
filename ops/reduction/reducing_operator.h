// What the operators here have in common: they make one smaller tensor of input 0, and only of
// those that their support check admits.
#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "framework/served_operator.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {

// Whether no two neighbours of input 0 or output 0 lie farther apart than the stride. An ERROR line
// in the operator's name says if not, as with the next function.
bool IsReached(const TileJob_V2_0& job, uint64_t largest_stride, const char* name);
// Whether the host named a tile of input 0.
bool HasInputTile(const std::vector<ShapeOffset>& inputs, const char* name);

class ReducingOperator : public ServedOperator {
 protected:
  using ServedOperator::ServedOperator;

  using ServedOperator::IsServed;
  // The same for a tile. No two neighbours of an operand may lie farther apart than the stride.
  bool IsServed(const TileJob_V2_0& job,
                uint64_t largest_stride = std::numeric_limits<uint32_t>::max()) const;
  bool HasInputTile(const std::vector<ShapeOffset>& inputs) const {
    return ops::HasInputTile(inputs, name_);
  }
  // L1 memory for results to which several tiles contribute: it lasts as long as other layers may
  // come between them. False, after an ERROR line, for a size beyond 31 bits.
  bool RequestResultMemory(uint64_t size, const char* memory_name, uint64_t& handle);
};

}  // namespace brivon::zelk::ops
