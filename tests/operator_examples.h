// A description and a tile for every operator, for tests of what all of them owe a host.
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

#include "tests/host.h"

namespace brivon::zelk::ops::test {

struct OperatorExample {
  std::string name;  // of its class, and of the case where it has several
  ZelkOpInfo_V2_0 info;
  Tile tile;
  // The last arguments of its kernel that a program may do without.
  int optional_arguments = 0;
};

void PrintTo(const OperatorExample& example, std::ostream* out);

const std::vector<OperatorExample>& OperatorExamples();

}  // namespace brivon::zelk::ops::test
