#include "framework/kernel_cache.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

namespace brivon::zelk::ops {
namespace {

TEST(KernelCacheTest, EveryProgramIsFoundByItsName) {
  std::ifstream list(ZELK_PROGRAM_LIST);
  int found = 0;
  for (std::string line; std::getline(list, line);) {
    const std::string name = line.substr(0, line.find(' '));
    if (name.find("::") != std::string::npos) continue;  // found by the compiler alone
    const DeviceProgram program = FindProgram(name);
    ASSERT_TRUE(program) << name;
    EXPECT_EQ(program.name, name);
    ++found;
  }
  EXPECT_EQ(found, 1472);
  EXPECT_FALSE(FindProgram("vlxapi_tile_mul_i64_l1_bin"));
  EXPECT_FALSE(FindProgram("~"));
}

}  // namespace
}  // namespace brivon::zelk::ops
