// Slice4D and StridedSlice: their programs read where to slice from device memory and are told the
// shapes of the whole tensors, whatever the tile.
#pragma once

#include <array>
#include <initializer_list>

#include "framework/operator.h"

namespace brivon::zelk::ops {

class SliceOperator : public Operator {
 public:
  using Operator::Operator;

 protected:
  // Input 0 is the data. Each other input is a constant of that name, with one value for each
  // dimension of the data.
  static bool HasSliceTensors(SupportCheck& check, const char* name,
                              std::initializer_list<const char*> constants);

  // The programs, of which there is one for each size of elements, take two of the constants.
  bool LaunchSlice(const Tile& tile, const char* programs, const char* job_name,
                   const std::array<const char*, 2>& constants, const Arguments& shapes) const;

 private:
  size_t InputCount() const override { return 3; }  // the data and those two
};

}  // namespace brivon::zelk::ops
