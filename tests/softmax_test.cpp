/*
 * Tests the softmax operator from the support check to the launched kernel, on a Host that records
 * launches, memory requests and events. An operator is created, internal memory is requested for
 * the planned shapes, and then tiles are generated. Quantised types need that request first,
 * because their kernel works with a buffer of numerators; floating point types run without it. The
 * program follows from the type and from where input and output lie. Failures while generating are
 * expected as "refused" with an error in the log, and the process goes on.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;

// The scale 0.25 returns in the arguments that the tests expect. The zero point 3 doesn't, as
// shifting all inputs by the same amount leaves a softmax unchanged.
Tensor_V2_0 Input(TensorDataType type, Dims dims) { return MakeTensor(type, dims, 0.25f, 3); }

// An output as the kernels fill it.
Tensor_V2_0 Output(TensorDataType type, Dims dims) {
  // Steps of 1/256 cover the results from 0 up to 1: as Int8, -128 means 0 and 127 means 255/256;
  // as UInt8 the same range starts at 0.
  if (type == Float16 || type == Float32) return MakeTensor(type, dims);
  return MakeTensor(type, dims, 1.0f / 256, type == Int8 ? -128 : 0);
}

// The descriptions made here point to options_, so a test sets beta or the axis first and
// describes afterwards. Left alone, beta is 1 and the axis is the last one.
class SoftMaxTest : public testing::Test {
 protected:
  ZelkOpInfo_V2_0 Describe(TensorDataType type, const Dims& dims) {
    return test::Describe(SOFTMAX, {Input(type, dims)}, {Output(type, dims)}, &options_);
  }
  std::string Refusal(const Tensor_V2_0& input, const Tensor_V2_0& output) {
    return Host::Refusal(test::Describe(SOFTMAX, {input}, {output}, &options_));
  }

  SoftmaxOptions options_;
};

TEST_F(SoftMaxTest, ReasonsOfTheSupportCheck) {
  const std::string own = "[VLX NN] Softmax::IsSupported: ";
  const std::string int8_reason =
      own +
      "data type of tensor is int8, the zero point of output should be as -128, and the scale of "
      "output should be as 1.f/256.";
  const std::string uint8_reason =
      own +
      "data type of tensor is uint8, the zero point of output should be as 0, and the scale of "
      "output should be as 1.f/256.";
  // The last dimension of quantised tensors may be 65535 at most, because their kernel takes it as
  // a u16. The limit doesn't hold for the other dimensions, so 70000x65535 passes, nor for a
  // Float32 row of 131072. An Int8 row of 65536 whose output lacks the required scale is reported
  // for the scale, which shows the order of the checks.
  const struct {
    Tensor_V2_0 input, output;
    std::string reason;
  } cases[] = {
      {Input(Int8, {2, 3, 100}), Output(Int8, {2, 3, 100}), ""},
      {Input(UInt8, {7}), Output(UInt8, {7}), ""},
      {MakeTensor(Float16, {1, 9}), MakeTensor(Float16, {1, 9}), ""},
      {MakeTensor(Float32, {1, 131072}), MakeTensor(Float32, {1, 131072}), ""},
      {Input(Int8, {70000, 65535}), Output(Int8, {70000, 65535}), ""},
      {Input(Int8, {2, kDynamicDimension}), Output(Int8, {2, kDynamicDimension}), ""},
      {Input(Int8, {}), Output(Int8, {1}), "Input shape dimension(0) is not supported!"},
      {Input(Int8, {1}), Output(Int8, {1, 1, 1, 1, 1}),
       "Output shape dimension(5) is not supported!"},
      {Input(Int16, {1}), Output(Int8, {1}), "Input data type(Int16) is not supported!"},
      {Input(Int8, {1}), Output(Bool, {1}), "Output data type(bool) is not supported!"},
      {Input(Int8, {1}), Output(UInt8, {1}), "Input data type is not equal to output data type"},
      {Input(Int8, {1, 0}), Output(Int8, {1, 1}),
       "Dim 1 of Input 0(0) is not between 1 and 131072"},
      {Input(Int8, {1, 1}), Output(Int8, {131073, 1}),
       "Dim 0 of Output 0(131073) is not between 1 and 131072"},
      {Input(Int8, {1, 2}), Output(Int8, {2, 1}),
       "Input shape0(1x2) is not equal to output shape0(2x1)"},
      {Input(UInt8, {1, 65536}), Output(UInt8, {1, 65536}),
       "Dim 1 of Input 0(65536) is not between 1 and 65535"},
      {Input(Int8, {4}), MakeTensor(Int8, {4}, 1.0f / 128, -128), int8_reason},
      {Input(Int8, {4}), MakeTensor(Int8, {4}), int8_reason},
      {Input(Int8, {65536}), MakeTensor(Int8, {65536}), int8_reason},
      {Input(UInt8, {4}), MakeTensor(UInt8, {4}, 1.0f / 256, 128), uint8_reason},
      {MakeTensor(UInt8, {4}), Output(UInt8, {4}), own + "the input has no scale"},
      {MakeTensor(UInt8, {4}, 0, 0), Output(UInt8, {4}), own + "the input has no scale"},
  };
  for (const auto& c : cases) EXPECT_EQ(Refusal(c.input, c.output), c.reason);

  const Tensor_V2_0 tensor = MakeTensor(Float32, {1, 2, 3, 4});
  EXPECT_EQ(Host::Refusal(test::Describe(SOFTMAX, {tensor, tensor}, {tensor}, &options_)),
            "Input number(2) is not supported!");
  EXPECT_EQ(Host::Refusal(test::Describe(SOFTMAX, {tensor}, {}, &options_)),
            "Output number(0) is not supported!");
  EXPECT_EQ(Host::Refusal(test::Describe(SOFTMAX, {tensor}, {tensor})),
            own + "Softmax option not exist.");
  EXPECT_EQ(Host::Refusal(test::Describe(SOFTMAX, {Input(Int8, {65536})}, {Output(Int8, {65536})})),
            own + "Softmax option not exist.");  // before what a kernel can't take
  options_.mBeta = 0;
  EXPECT_EQ(Refusal(tensor, tensor), own + "beta should be greater than 0");
  // Back to a valid value, or beta would be reported instead of the axis.
  options_.mBeta = 0.5f;
  // The tensor has rank 4, so -1 and 3 name its last dimension and -2 and 2 the one before. The
  // option is unsigned, hence the cast, but negative axes still count from the end.
  for (int axis : {-1, 3, -2, 2}) {
    options_.mAxis = static_cast<uint32_t>(axis);
    EXPECT_EQ(Refusal(tensor, tensor),
              axis == -1 || axis == 3
                  ? ""
                  : own + "the axis is not assigned as final axis(only support axis = channel)");
  }
}

// A row along the last dimension stays whole, since its values are divided by a common sum. The
// basic tile is therefore 1 everywhere else, and the axis to tile is the rank minus 2: 1 for
// 2x3x100, 0 for 4x10, and -1 for a single row, where nothing is left to divide.
TEST_F(SoftMaxTest, TilesKeepWholeRows) {
  const struct {
    Dims shape, basic_tile;
    int32_t axis;
  } cases[] = {{{2, 3, 100}, {1, 1, 100}, 1}, {{4, 10}, {1, 10}, 0}, {{7}, {7}, -1}};
  for (const auto& c : cases) {
    Host host;
    host.Create(Describe(Int8, c.shape));
    EXPECT_EQ(host.GetFusionInfo().type, 0);
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, 1);
    EXPECT_EQ(info.data_format, 1);
    EXPECT_EQ(info.tile_axis, c.axis);
    ASSERT_EQ(info.basic_tile_shape.size(), 1u);
    EXPECT_EQ(info.basic_tile_shape[0].dims, c.basic_tile);
  }
}

TEST_F(SoftMaxTest, NumeratorsOfOneRowAreKeptInBlocks) {
  Host host;
  host.Create(Describe(Int8, {1, 2, 300}));
  std::vector<uint32_t> layers = {1, 8};
  ASSERT_TRUE(OpApiV2_setLayerList(host.context(), 0, &layers));
  // A numerator takes 4 bytes and lengths are rounded up to blocks of 128: 1 and 128 give 512
  // bytes, 129 gives 256 * 4 = 1024, 300 gives 384 * 4 = 1536 and 1000 gives 1024 * 4 = 4096. The
  // two rows of the shape don't count, and the length comes from the plan, not from the 300 of the
  // description.
  for (uint32_t length : {1, 128, 129, 300, 1000}) {
    EXPECT_TRUE(host.RequestInternalMemory({{{{1, 2, length}}}}));
  }
  EXPECT_EQ(host.requests,
            "request_numerator_buffer 1 512\n"
            "request_numerator_buffer 1 512\n"
            "request_numerator_buffer 1 1024\n"
            "request_numerator_buffer 1 1536\n"
            "request_numerator_buffer 1 4096\n");
  EXPECT_EQ(host.requested_layers, std::pair(1, 8));
}

TEST_F(SoftMaxTest, AnAxisThatTheShapeLacksRequestsNothing) {
  // For rank 2 the valid axes run from -2 to 1, so these are the nearest ones outside.
  for (int axis : {-3, 2}) {
    Host host;
    options_.mAxis = static_cast<uint32_t>(axis);
    host.Create(Describe(Int8, {2, 3}));
    EXPECT_FALSE(host.RequestInternalMemory({{{{2, 3}}}}));
    EXPECT_FALSE(host.RequestInternalMemory({}));
    EXPECT_EQ(host.requests, "");
  }
}

TEST_F(SoftMaxTest, AnAxisWithoutASizeRequestsNothing) {
  Host host;
  host.Create(Describe(Int8, {2, 3}));
  KeptLog log(4);
  EXPECT_FALSE(host.RequestInternalMemory({}));
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Softmax::RequestInternalMemory(), wrong rank or axis, (rank + axis) < "
            "0\n");
  // 0x80000001 is the tricky length: rounded up it is 0x80000080, and 4 times that would wrap
  // around to 512 in 32 bits, which looks like a fair request.
  for (uint32_t length : {kDynamicDimension, 0x80000001u, 0x7fffffffu}) {
    EXPECT_FALSE(host.RequestInternalMemory({{{{2, length}}}}));
  }
  EXPECT_EQ(host.requests, "");
}

TEST_F(SoftMaxTest, TypeAndPlacementChooseTheProgram) {
  options_.mBeta = 0.5f;
  // The scale times log2(e) times beta.
  const std::string quantised_input = "u32 6, u16 100, " + Word(0.25f * 1.442695f * 0.5f);
  const std::string l1 = "buffer in0.fast+0, buffer out0.fast+0",
                    dram = "buffer in0+0, buffer out0+0";
  const std::string numerator = ", buffer request_numerator_buffer.fast+0\n";
  // The floating point kernel takes beta and the sizes first, then the buffers, and gets no
  // numerators.
  const std::string scalars = "  " + Word(0.5f) + ", u32 6, u32 100, ";
  // There are programs for both tensors in L1 and for both outside it. If just one is in L1, the
  // empty kernel is launched without arguments, and the tile still yields its one event.
  const struct {
    TensorDataType type;
    MemoryType input, output;
    std::string launch, arguments;
  } cases[] = {
      {Int8, kL1, kL1, "softmax_asym8_i8_l1_bin:softmax_asym8",
       "  " + l1 + ", " + quantised_input + numerator},
      {Int8, kDram, kL2, "softmax_asym8_i8_dram_bin:softmax_asym8",
       "  " + dram + ", " + quantised_input + numerator},
      {UInt8, kL1, kL1, "softmax_asym8_u8_l1_bin:softmax_asym8",
       "  " + l1 + ", " + quantised_input + numerator},
      {UInt8, kDram, kDram, "softmax_asym8_u8_dram_bin:softmax_asym8",
       "  " + dram + ", " + quantised_input + numerator},
      {Float16, kL1, kL1, "softmax_fp_fp16_l1_bin:softmax_fp", scalars + l1 + "\n"},
      {Float16, kL2, kDram, "softmax_fp_fp16_dram_bin:softmax_fp", scalars + dram + "\n"},
      {Float32, kL1, kL1, "softmax_fp_fp32_l1_bin:softmax_fp", scalars + l1 + "\n"},
      {Float32, kL2, kL2, "softmax_fp_fp32_dram_bin:softmax_fp", scalars + dram + "\n"},
      {UInt8, kL1, kDram, "empty_test_bin:empty", ""},
      {Float32, kDram, kL1, "empty_test_bin:empty", ""},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Describe(c.type, {2, 3, 100}));
    EXPECT_TRUE(host.RequestInternalMemory({{{{2, 3, 100}}}}));
    // Tile {1, 2} of {2, 3} is number 1 * 3 + 2 = 5, the Q5 of the name. The job is named after
    // the softmax kernel even when the empty one runs.
    const std::string job =
        c.type == Int8 || c.type == UInt8 ? "\"softmax_asym8_L3_Q5\"" : "\"softmax_fp_L3_Q5\"";
    EXPECT_EQ(host.Generate({.inputs = {{c.input, {2, 3, 100}}},
                             .outputs = {{c.output, {2, 3, 100}}},
                             .id = {1, 2},
                             .count = {2, 3}}),
              "launch " + c.launch + " 64/64 " + job + " after 0\n" + c.arguments);
    EXPECT_EQ(host.events.size(), 1u);
  }
}

TEST_F(SoftMaxTest, NoRowIsLongerThanItsTensorsOrThanTheMemoryForNumerators) {
  Host host;
  host.Create(Describe(UInt8, {12, 300}));
  ASSERT_TRUE(host.RequestInternalMemory({{{{12, 128}}}}));
  // The memory has room for 128 numerators. 300 fits the tensor's row but not that memory. 3600 is
  // 12 * 300 taken as a single row: as many elements as the tensor has, but longer than its rows.
  const struct {
    Dims rows;
    bool is_computed;
  } cases[] = {{{12, 128}, true}, {{12, 300}, false}, {{3600}, false}};
  for (const auto& c : cases) {
    EXPECT_EQ(host.Generate({{{kL1, c.rows}}, {{kL1, c.rows}}}) != "refused", c.is_computed);
  }
  // A request that fails leaves the memory that is there.
  EXPECT_FALSE(host.RequestInternalMemory({{{{12, kDynamicDimension}}}}));
  EXPECT_EQ(host.Generate({{{kL1, {12, 300}}}, {{kL1, {12, 300}}}}), "refused");
  ASSERT_TRUE(host.RequestInternalMemory({{{{12, 300}}}}));
  EXPECT_NE(host.Generate({{{kL1, {12, 300}}}, {{kL1, {12, 300}}}}), "refused");

  // A size that is only known when the network runs has another in its place.
  ZelkOpInfo_V2_0 dynamic = Describe(Float32, {12, 1});
  // The described length is 1, and a row of 300 would fail against it; the unknown length here
  // lifts that limit. With Float32 no numerators are involved.
  dynamic.inputs[0].original_shape.dims = {12, kDynamicDimension};
  const uint32_t op = host.Create(dynamic);
  EXPECT_NE(host.Generate({{{kL1, {12, 300}}}, {{kL1, {12, 300}}}}, op), "refused");
}

TEST_F(SoftMaxTest, EachPlacementFindsItsOwnKernelAgain) {
  Host host;
  host.Create(Describe(Int8, {1, 8}));
  ASSERT_TRUE(host.RequestInternalMemory({{{{1, 8}}}}));
  const auto launched = [&](MemoryType input, MemoryType output) {
    const std::string text =
        host.Generate({.inputs = {{input, {1, 8}}}, .outputs = {{output, {1, 8}}}});
    return text.substr(0, text.find(':'));
  };
  // The second round meets kernels that already exist; if the lookup ignored one of the two
  // placements, a tile would get the program of another.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(launched(kL1, kL1), "launch softmax_asym8_i8_l1_bin");
    EXPECT_EQ(launched(kDram, kL1), "launch empty_test_bin");
    EXPECT_EQ(launched(kDram, kDram), "launch softmax_asym8_i8_dram_bin");
    EXPECT_EQ(launched(kL1, kDram), "launch empty_test_bin");
  }
}

TEST_F(SoftMaxTest, WhatTheRuntimeRefusesIsReportedAndNotLaunched) {
  const Tile tile = {.inputs = {{kL1, {1, 8}}}, .outputs = {{kL1, {1, 8}}}};
  const std::string prefix = "ERROR: [VLX NN] Softmax::GenKernels: ";
  Host host;
  host.Create(Describe(Int8, {1, 8}));
  ASSERT_TRUE(host.RequestInternalMemory({{{{1, 8}}}}));
  host.Generate(tile);
  KeptLog log(4);

  // Index 3 is the row length, after the two buffers and the number of rows; the message calls it
  // channel.
  zelk_platform::RefuseNext("clSetKernelArg", -50, 3);
  EXPECT_EQ(host.Generate(tile), "refused");
  EXPECT_THAT(log.TakeLines(), testing::ElementsAre(prefix + "setArg(channel) fail, err: -50"));
  zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", -5);
  EXPECT_EQ(host.Generate(tile), "refused");
  EXPECT_THAT(log.TakeLines(),
              testing::ElementsAre(prefix + "failed to addNDRangeKernelVLX, err_code=-5"));
  EXPECT_TRUE(host.events.empty());
  // An input without memory isn't in L1, nor is the output, so the DRAM program applies and
  // binding its first argument is what fails.
  EXPECT_EQ(host.Generate({.inputs = {{kNoMemory, {1, 8}}}, .outputs = {{kDram, {1, 8}}}}),
            "refused");
  EXPECT_THAT(log.TakeLines(), testing::ElementsAre(prefix + "setArg(inputMemObj) fail, err: -38"));
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {1, 65536}}}, .outputs = {{kL1, {1, 65536}}}}),
            "refused");
  EXPECT_THAT(log.TakeLines(),
              testing::ElementsAre(prefix + "a row of 65536 is longer than the tensor's of 8"));
  // 65536 * 65536 rows are 2^32, one more than a uint32_t can hold. The row length of 8 is valid,
  // so the count is what fails.
  TileJob_V2_0 job = host.MakeJob(tile);
  job.inputs[0].shape.dims = job.outputs[0].shape.dims = {65536, 65536, 8};
  EXPECT_EQ(host.Generate(job), "refused");
  EXPECT_THAT(log.TakeLines(),
              testing::ElementsAre(prefix + "outer_size is greater than maximum of uint32_t"));
  job.inputs.clear();
  EXPECT_EQ(host.Generate(job), "refused");
}

TEST_F(SoftMaxTest, WhatTheDescriptionLacksIsReportedAndNothingIsLaunched) {
  const Tile tile = {.inputs = {{kL1, {1, 8}}}, .outputs = {{kL1, {1, 8}}}};
  // In turn: no options, an input without a scale, an input type without a kernel, and no tensors
  // at all. Create goes through for these, so the later steps have to cope with what is missing.
  const ZelkOpInfo_V2_0 cases[] = {
      test::Describe(SOFTMAX, {Input(Int8, {1, 8})}, {Output(Int8, {1, 8})}),
      test::Describe(SOFTMAX, {MakeTensor(Int8, {1, 8})}, {Output(Int8, {1, 8})}, &options_),
      test::Describe(SOFTMAX, {Input(Int16, {1, 8})}, {Output(Int8, {1, 8})}, &options_),
      test::Describe(SOFTMAX, {}, {}, &options_),
  };
  for (const ZelkOpInfo_V2_0& info : cases) {
    Host host;
    host.Create(info);
    host.GetTileInfo();
    EXPECT_FALSE(host.RequestInternalMemory({{{{1, 8}}}}));
    KeptLog log(4);
    EXPECT_EQ(host.Generate(tile), "refused");
    EXPECT_THAT(log.Take(),
                testing::StartsWith("ERROR: [VLX NN] Softmax: no kernel serves the operator: "));
  }
}

// Buffers of the quantised kernel can't be bound then; the other one only lacks its length.
TEST_F(SoftMaxTest, WithoutPlanningTheAxisIsStillCountedFromTheEnd) {
  // Operators are numbered in the order of creation: 0 is the quantised one and 1 the floating
  // point one.
  Host host;
  host.Create(Describe(Int8, {2, 8}));
  host.Create(Describe(Float32, {2, 8}));
  const Tile tile = {.inputs = {{kL1, {2, 8}}}, .outputs = {{kL1, {2, 8}}}};
  EXPECT_EQ(host.Generate(tile, 0), "refused");
  const std::string rows = "  " + Word(1.0f) + ", u32 2, u32 8, buffer in0.fast+0";
  EXPECT_THAT(host.Generate(tile, 1), testing::HasSubstr(rows));
  ASSERT_TRUE(host.RequestInternalMemory({{{{2, 16}}}}, 1));
  EXPECT_THAT(host.Generate(tile, 1), testing::HasSubstr(rows));  // not those that were planned
}

TEST_F(SoftMaxTest, DebugLinesTellWhatATileFollowsFrom) {
  Host host;
  host.Create(Describe(Int8, {1, 4, 1000}));
  ASSERT_TRUE(host.RequestInternalMemory({{{{1, 4, 1000}}}}));
  KeptLog log(1);
  host.Generate({.inputs = {{kL1, {1, 4, 1000}}}, .outputs = {{kL1, {1, 4, 1000}}}});
  const std::vector<std::string> lines = log.TakeLines();
  for (const char* line :
       {"[VLX NN] Softmax::GenKernels: [0/1]", "[VLX NN] Softmax::GenKernels: Init: channel=1000",
        "clFlags =  -DASYM_I8=1 -DFAST_GLOBAL_SRC=1 -DFAST_GLOBAL_DST=1 "
        "-DFAST_GLOBAL_NUMERATOR=1 ",
        "[VLX NN] Softmax::set_arg: arg_index=5 err=0", "arg name:beta_pl"}) {
    EXPECT_THAT(lines, testing::Contains("DEBUG: " + std::string(line)));
  }
  const auto value = std::find(lines.begin(), lines.end(),
                               "DEBUG: [VLX NN] Softmax::GenKernels: Init: input_scale=0.25");
  // If the line isn't found, value is the end and the difference is 0; stopping here keeps
  // value[1] inside the list.
  ASSERT_GT(lines.end() - value, 1);
  EXPECT_EQ(value[1], "DEBUG: [VLX NN] Softmax::GenKernels: Init: beta=1");
}

TEST_F(SoftMaxTest, TheLogNamesNoArgumentsOfTheEmptyKernel) {
  Host host;
  host.Create(Describe(Float16, {1, 8}));
  KeptLog log(1);
  host.Generate({.inputs = {{kL1, {1, 8}}}, .outputs = {{kL1, {1, 8}}}});
  EXPECT_THAT(log.Take(),
              testing::HasSubstr("set args of fp32\nDEBUG: [VLX NN] Softmax::set_arg: "));
  host.Generate({.inputs = {{kL1, {1, 8}}}, .outputs = {{kDram, {1, 8}}}});
  // The dot matches set_arg as well as "set arg". The earlier Take emptied the log, so lines of
  // the first launch don't count.
  EXPECT_THAT(log.Take(), testing::Not(testing::ContainsRegex("set.arg")));
}

}  // namespace
}  // namespace brivon::zelk::ops::test
