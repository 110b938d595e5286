// Slice4D and StridedSlice: their programs read where to slice from device memory and are told the
// shapes of the whole tensors, whatever the tile.
#pragma once

#include <initializer_list>

#include "framework/argument.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

class SliceOperator : public Operator {
 protected:
  using Operator::Operator;

  // Input 0 is the data. Each other input is a constant of that name, with one value for each
  // dimension of the data.
  static bool HasSliceTensors(SupportCheck& check, const char* name,
                              std::initializer_list<const char*> constants);

  // The plan stays as the host set it.
  void ProposeFusion() override {}
  void ProposeTiles() override {}
  size_t TileInputCount() const override { return 3; }  // all that any of the programs take
  bool ReadsSize(bool of_input, size_t i) const override { return !of_input || i == 0; }
  bool MayLackSizes() const override { return true; }

  // Has the program for the size of an element read the data and two constants.
  bool LaunchSlice(const Tile& tile, const char* programs, const char* job_name,
                   const char* const (&constants)[2], const ArgumentList& shapes);
};

}  // namespace brivon::zelk::ops
