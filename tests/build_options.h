// The build-option text of a tile, as the DEBUG log shows it.
#pragma once

#include <string>

#include "tests/host.h"

namespace brivon::zelk::ops::test {

std::string BuildOptions(Host& host, const Tile& tile, uint32_t op = 0);
// What the operator adds behind the options of its operands.
std::string OwnBuildOptions(Host& host, const Tile& tile, uint32_t op = 0);

}  // namespace brivon::zelk::ops::test
