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

TEST(KernelCacheTest, AProgramIsLoadedOnceForEachOfItsKernels) {
  const OpenCLInfo_V2_0 clinfo = test::OpenDevice();
  const DeviceProgram program = ZELK_PROGRAM(vlxapi_tile_exp_f32f32_l1_bin);
  KernelCache cache;
  std::string name = "vlxapi_tile_exp";
  const FoundKernel first = cache.FindOrCreate(program, name, Placement(), clinfo);
  EXPECT_TRUE(first.is_new);
  name += "_4d";  // the same text object holds another kernel's name now
  const FoundKernel second = cache.FindOrCreate(program, name, Placement(), clinfo);
  EXPECT_TRUE(second.is_new);
  EXPECT_NE(second.kernel.kernel(), first.kernel.kernel());

  MappedMemory elsewhere(MemoryObject{.memory_type = 3});
  EXPECT_FALSE(cache.FindOrCreate(program, name, Placement(elsewhere), clinfo).is_new);
  EXPECT_TRUE(cache.FindOrCreate({}, name, Placement(elsewhere), clinfo).is_new);
  EXPECT_TRUE(cache.FindOrCreate({}, name, Placement(), clinfo).is_new) << "to be reported too";
}

TEST(KernelCacheTest, ExecutableProgramsGiveKernelsToo) {
  const OpenCLInfo_V2_0 clinfo = test::OpenDevice();
  const OperatorKernel kernel =
      CreateKernelFrom(ZELK_PROGRAM(slice4D_8bit_bin), clinfo, "kernel_entry");
  EXPECT_NE(kernel.kernel(), nullptr);
  EXPECT_FALSE(kernel.empty);
}

}  // namespace
}  // namespace brivon::zelk::ops
