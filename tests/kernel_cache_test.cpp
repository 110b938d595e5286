/*
 * Checks two things: that a program can be looked up by its name, and when a KernelCache makes a
 * kernel and when it hands out one it already holds. The lookup test is driven by the list at
 * ZELK_PROGRAM_LIST, and the cache tests open a device and ask for kernels by program name, kernel
 * name and device. The is_new flag of the result tells the two outcomes apart, so the order of the
 * requests within a test matters.
 */
#include "framework/kernel_cache.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "tests/open_device.h"

namespace brivon::zelk::ops {
namespace {

TEST(KernelCacheTest, EveryProgramIsFoundByItsName) {
  std::ifstream list(ZELK_PROGRAM_LIST);
  int found = 0;
  for (std::string line; std::getline(list, line);) {
    // The full name ends at the first space. Without a colon rfind gives npos, and npos + 1 wraps
    // to 0, which keeps the whole name.
    const std::string full_name = line.substr(0, line.find(' '));
    const std::string name = full_name.substr(full_name.rfind(':') + 1);
    const DeviceProgram program = FindProgram(name);
    ASSERT_TRUE(program) << name;
    EXPECT_EQ(program.name, name);
    ++found;
  }
  // A list that can't be opened would run the loop zero times and pass without this.
  EXPECT_GT(found, 0);
  EXPECT_FALSE(FindProgram("vlxapi_tile_mul_i64_l1_bin"));
  EXPECT_FALSE(FindProgram("~"));
}

TEST(KernelCacheTest, AKernelIsMadeOnceForEachNameOfAProgram) {
  const OpenCLInfo_V2_0 clinfo = test::OpenDevice();
  constexpr const char* kProgram = "vlxapi_tile_exp_f32f32_l1_bin";
  KernelCache cache;
  std::string name = "vlxapi_tile_exp";
  const auto first = cache.FindOrCreate(kProgram, name, clinfo);
  EXPECT_TRUE(first.is_new);
  // An entry that merely referred to this text would see its key change here.
  name += "_4d";  // the same text object holds another kernel's name now
  const auto second = cache.FindOrCreate(kProgram, name, clinfo);
  EXPECT_TRUE(second.is_new);
  EXPECT_NE(second.kernel.kernel(), first.kernel.kernel());
  EXPECT_FALSE(cache.FindOrCreate(kProgram, name, clinfo).is_new);

  // A failed lookup is cached too: the second request is not new, and its empty kernel still has a
  // handle that can be launched.
  EXPECT_TRUE(cache.FindOrCreate("no_program_bin", name, clinfo).is_new);
  const auto empty = cache.FindOrCreate("no_program_bin", name, clinfo);
  EXPECT_FALSE(empty.is_new);
  EXPECT_TRUE(empty.kernel.is_empty());
  EXPECT_NE(empty.kernel.kernel(), nullptr);
}

TEST(KernelCacheTest, KernelsAreMadeAnewForAnotherContext) {
  OpenCLInfo_V2_0 clinfo = test::OpenDevice();
  KernelCache cache;
  cache.FindOrCreate("fill_u8_l1_bin", "fill", clinfo);
  // Program, kernel name and the rest of clinfo stay, so the new context alone must cause the new
  // kernel.
  clinfo.context = test::OpenDevice().context;
  EXPECT_TRUE(cache.FindOrCreate("fill_u8_l1_bin", "fill", clinfo).is_new);
}

TEST(KernelCacheTest, AnExecutableGivesAKernelForEveryLaunch) {
  const OpenCLInfo_V2_0 clinfo = test::OpenDevice();
  KernelCache cache;
  // Two equal requests, and both must be new, unlike the repeated requests above.
  for (int launch = 0; launch < 2; ++launch) {
    const auto [kernel, is_new] = cache.FindOrCreate("slice4D_8bit_bin", "kernel_entry", clinfo);
    EXPECT_TRUE(is_new);
    EXPECT_NE(kernel.kernel(), nullptr);
    EXPECT_FALSE(kernel.is_empty());
  }
}

}  // namespace
}  // namespace brivon::zelk::ops
