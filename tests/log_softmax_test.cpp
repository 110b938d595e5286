// LOG_SOFTMAX and the custom operator "qzr_LogSoftmax".
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;

class LogSoftmaxTest : public testing::Test {
 protected:
  ZelkOpInfo_V2_0 Describe(const Tensor_V2_0& tensor) {
    // The description holds the address of options_, so a test sets the fields before it creates
    // the operator.
    return test::Describe(LOG_SOFTMAX, {tensor}, {tensor}, &options_);
  }
  // The custom operator gets no options, so changes to options_ don't reach it.
  static ZelkOpInfo_V2_0 DescribeCustom(const Tensor_V2_0& tensor) {
    return test::DescribeCustom("qzr_LogSoftmax", {tensor}, {tensor});
  }

  LogSoftmaxOptions options_;
};

TEST_F(LogSoftmaxTest, ReasonsOfTheSupportCheck) {
  const std::string own = "[VLX NN] LogSoftmax::IsSupported: ";
  // 131072 is accepted as the length of a row, and the kernel takes the length as u32.
  const Tensor_V2_0 rows = MakeTensor(Float32, {3, 131072});
  // Options of another class must be treated like missing ones and not be read as
  // LogSoftmaxOptions.
  SoftmaxOptions of_another_class;
  EXPECT_EQ(Host::Refusal(Describe(rows)), "");
  EXPECT_EQ(Host::Refusal(DescribeCustom(rows)), "");
  EXPECT_EQ(Host::Refusal(DescribeCustom(MakeTensor(Int8, {4}, 1, 0))),
            "Input data type(Int8) is not supported!");
  EXPECT_EQ(Host::Refusal(test::Describe(LOG_SOFTMAX, {rows}, {rows})),
            own + "LogSoftmax option not exist.");
  EXPECT_EQ(Host::Refusal(test::Describe(LOG_SOFTMAX, {rows}, {rows}, &of_another_class)),
            own + "LogSoftmax option not exist.");
  options_.mBeta = 0;
  EXPECT_EQ(Host::Refusal(Describe(rows)), own + "beta should be greater than 0");
  // Beta has to be valid again, or its message would hide the one about the axis.
  options_.mBeta = 1;
  options_.mAxis = 0;
  EXPECT_EQ(Host::Refusal(Describe(rows)),
            own + "the axis is not assigned as final axis(only support axis = channel)");
}

TEST_F(LogSoftmaxTest, TilesKeepWholeRowsAndNeedNoMemory) {
  Host host;
  host.Create(Describe(MakeTensor(Float16, {3, 500})));
  EXPECT_EQ(host.GetFusionInfo().type, 0);
  const TileInfo_V2_0 info = host.GetTileInfo();
  EXPECT_EQ(info.type, 1);
  EXPECT_EQ(info.tile_axis, 0);
  ASSERT_EQ(info.basic_tile_shape.size(), 1u);
  EXPECT_EQ(info.basic_tile_shape[0].DebugStr(), "1x500");
  // The request succeeds, and the empty list of requests shows that no memory was asked for.
  EXPECT_TRUE(host.RequestInternalMemory({{{{3, 500}}}}));
  EXPECT_EQ(host.requests, "");

  // In the unsigned field this is 4294967293; read as -3 it lies before the first of two
  // dimensions. It is no axis either way.
  options_.mAxis = static_cast<uint32_t>(-3);
  host.Create(Describe(MakeTensor(Float16, {3, 500})));
  // The 1 selects the operator created second; the first, with its valid axis, is still in the
  // host.
  EXPECT_FALSE(host.RequestInternalMemory({{{{3, 500}}}}, 1));
}

TEST_F(LogSoftmaxTest, TypeAndPlacementChooseTheProgram) {
  options_.mBeta = 2;
  const std::string l1 = "buffer in0.fast+0, buffer out0.fast+0\n";
  const std::string dram = "buffer in0+0, buffer out0+0\n";
  // Beta, then the number of rows, then their length. A beta of 2 can't be mistaken for the
  // default that the custom operator uses.
  const std::string scalars = "  " + Word(2.0f) + ", u32 2, u32 64, ";
  // The two buffers must be both in L1 or both outside it, where L2 and DRAM may be mixed. Just
  // the L1 programs take their buffers as fast ones. A pair split between L1 and DRAM runs the
  // empty kernel without arguments.
  const struct {
    TensorDataType type;
    MemoryType input, output;
    std::string program, arguments;
  } cases[] = {
      {Float16, kL1, kL1, "logSoftmaxFL_fp16_l1_bin:logSoftmaxFL", scalars + l1},
      {Float16, kDram, kDram, "logSoftmaxFL_fp16_dram_bin:logSoftmaxFL", scalars + dram},
      {Float32, kL1, kL1, "logSoftmaxFL_fp32_l1_bin:logSoftmaxFL", scalars + l1},
      {Float32, kL2, kDram, "logSoftmaxFL_fp32_dram_bin:logSoftmaxFL", scalars + dram},
      {Float32, kDram, kL1, "empty_test_bin:empty", ""},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Describe(MakeTensor(c.type, {2, 64})));
    ASSERT_TRUE(host.RequestInternalMemory({{{{2, 64}}}}));
    // The second round shows that the arguments are set again for a later launch.
    for (int round = 0; round < 2; ++round) {
      EXPECT_EQ(host.Generate({.inputs = {{c.input, {2, 64}}}, .outputs = {{c.output, {2, 64}}}}),
                "launch " + c.program + " 64/64 \"logSoftmaxFL_L3_Q0\" after 0\n" + c.arguments);
    }
  }
}

TEST_F(LogSoftmaxTest, NoRowIsLongerThanItsTensors) {
  const Tile tile = {{{kL1, {1, 128}}}, {{kL1, {1, 128}}}};
  // A tile row of 128 is refused for tensors with rows of 64, accepted for 128, and accepted for a
  // dynamic length, which sets no bound to compare with.
  for (const uint32_t length : {64u, 128u, kDynamicDimension}) {
    Host host;
    host.Create(Describe(MakeTensor(Float32, {2, length})));
    EXPECT_EQ(host.Generate(tile) == "refused", length == 64) << length;
  }
}

TEST_F(LogSoftmaxTest, TheCustomOperatorAlwaysTakesTheLastAxisAndABetaOfOne) {
  Host host;
  host.Create(DescribeCustom(MakeTensor(Float32, {2, 64})));
  // Without options beta is 1, and the rows run along the last dimension.
  EXPECT_THAT(host.Generate({.inputs = {{kL1, {2, 64}}}, .outputs = {{kL1, {2, 64}}}}),
              testing::HasSubstr("  " + Word(1.0f) + ", u32 2, u32 64, buffer in0.fast+0"));
}

TEST_F(LogSoftmaxTest, TheLogTellsOfEachArgumentOnce) {
  Host host;
  host.Create(Describe(MakeTensor(Float32, {2, 64})));
  KeptLog log(1);
  host.Generate({.inputs = {{kL1, {2, 64}}}, .outputs = {{kL1, {2, 64}}}});
  // The expected text is one unbroken stretch: after the name of the first argument the log must
  // go straight on to argument 1, so a repeated line would break the match.
  EXPECT_THAT(log.Take(), testing::HasSubstr("binary file=logSoftmaxFL_fp32_l1_bin\n"
                                             "DEBUG: [VLX NN] LogSoftmax::SetArg 0\n"
                                             "DEBUG:  success\t\n"
                                             "DEBUG: arg name:beta\n"
                                             "DEBUG: [VLX NN] LogSoftmax::SetArg 1\n"));
}

TEST_F(LogSoftmaxTest, AnotherAxisIsRefusedWhateverTheHostMakesOfIt) {
  // Of three dimensions -2 is a real axis, but not the last. The support check is skipped here, so
  // both later calls have to refuse on their own.
  options_.mAxis = static_cast<uint32_t>(-2);
  Host host;
  host.Create(Describe(MakeTensor(Float32, {2, 3, 64})));
  EXPECT_FALSE(host.RequestInternalMemory({{{{2, 3, 64}}}}));
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {2, 3, 64}}}, .outputs = {{kL1, {2, 3, 64}}}}),
            "refused");
}

TEST_F(LogSoftmaxTest, WhatTheRuntimeRefusesIsReportedAndNotLaunched) {
  const std::string prefix = "ERROR: [VLX NN] LogSoftmax::GenKernels: ";
  Host host;
  host.Create(Describe(MakeTensor(Float32, {2, 64})));
  const Tile tile = {.inputs = {{kL1, {2, 64}}}, .outputs = {{kL1, {2, 64}}}};
  // The level of 2 leaves out the debug lines, so that the exact list at the end holds errors
  // alone.
  KeptLog log(2);
  // Lets one argument pass, beta, and refuses the second, which is why outer_size is named below.
  zelk_platform::RefuseNext("clSetKernelArg", -50, 1);
  EXPECT_EQ(host.Generate(tile), "refused");
  // The refusal before was used up by one call, so this round sets its arguments and gets as far
  // as the launch. It counts as failed although the code given here is 0, and is reported as -58.
  zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", 0);
  EXPECT_EQ(host.Generate(tile), "refused");
  // Nothing is forced any more; the output without memory fails by itself. The input is outside L1
  // too, so the pair still has a program and the arguments are reached.
  EXPECT_EQ(host.Generate({.inputs = {{kDram, {2, 64}}}, .outputs = {{kNoMemory, {2, 64}}}}),
            "refused");
  EXPECT_THAT(log.TakeLines(),
              testing::ElementsAre(prefix + "setArg(outer_size) fail, err: -50",
                                   prefix + "failed to addNDRangeKernelVLX, err_code=-58",
                                   prefix + "setArg(outputMemObj) fail, err: -38"));
}

}  // namespace
}  // namespace brivon::zelk::ops::test
