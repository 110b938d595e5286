/*
 * Tests L2_NORMALIZATION from the support check through tiling to the launched kernel.
 * Descriptions come from shared helpers that give the input a scale of 0.5 and the output the
 * required 1/128, and a Host then creates operators from them and renders each launch as text.
 * What that text doesn't show, such as the named arguments and the errors, is read from a KeptLog,
 * which has to exist before the call it listens to. Many expectations rest on one convention:
 * shapes of fewer than four dimensions are treated as if leading dimensions were added, so the
 * same axis number means different things for different ranks.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

#include "tests/created_operator.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::HasSubstr;

Tensor_V2_0 Input(TensorDataType type, Dims dims, int32_t zero_point = 0) {
  return MakeTensor(type, std::move(dims), 0.5f, zero_point);
}
// The default scale is the one that the support check demands, so a test gets a refusal for it
// just by passing another.
Tensor_V2_0 Output(TensorDataType type, Dims dims, float scale = 1.0f / 128) {
  return MakeTensor(type, std::move(dims), scale, 0);
}

// The values live as long as the process.
Tensor_V2_0 Axis(int32_t axis, Dims dims = {1}) {
  // A deque that grows at its end leaves references to its elements valid, so earlier tensors keep
  // their own value. The arguments (1, axis) build a vector of one element that holds axis.
  static std::deque<std::vector<int32_t>> all;
  return MakeConstant(Int32, std::move(dims), all.emplace_back(1, axis));
}

// Input and output share type and dims, so the result is supported unless the axis or the zero
// point is at fault.
ZelkOpInfo_V2_0 Normalising(TensorDataType type, const Dims& dims, int32_t axis,
                            int32_t zero_point = 0) {
  return Describe(L2_NORMALIZATION, {Input(type, dims, zero_point), Axis(axis)},
                  {Output(type, dims)});
}

TEST(L2NormalizationTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 input = Input(UInt8, {2, 5, 7, 3}), output = Output(UInt8, {2, 5, 7, 3});
  const Tensor_V2_0 axis = Axis(3);
  Tensor_V2_0 short_axis = axis;
  // One byte less than an int32_t takes. The tensor still has data and the right shape, so the
  // size alone makes it unusable.
  short_axis.data_size = 3;
  // The comparison is strict: 1/128 is 0.0078125, and 0.00781 is refused below.
  const char* const kScale = "Output scale is not equal to 1/128";
  // The range is symmetric because the kernel receives the zero point negated in 16 bits, as
  // KernelsKnowWhereATileLies shows, and 32768 would not fit.
  const char* const kZeroPoint = " is not between -32767 and 32767";
  // Several rows break more than one rule, so the expected text also fixes the order of the
  // checks. The Int16 input of shape {1}, for example, differs from the output in shape as well,
  // yet its type is reported.
  const struct {
    Tensors inputs, outputs;
    std::string reason;
  } cases[] = {
      {{input, axis}, {output}, ""},
      {{input}, {output}, "Input number(1) is not supported!"},
      {{input, axis}, {}, "Output number(0) is not supported!"},
      {{Input(UInt8, {1, 1, 1, 1, 1}), axis},
       {output},
       "Input shape dimension(5) is not supported!"},
      {{input, Axis(3, {1, 1})}, {output}, "Input shape dimension(2) is not supported!"},
      {{input, axis}, {Output(UInt8, {})}, "Output shape dimension(0) is not supported!"},
      {{Input(Int16, {1}), axis}, {output}, "Input data type(Int16) is not supported!"},
      {{input, axis}, {Output(Float32, {1})}, "Output data type(Float32) is not supported!"},
      {{input, axis}, {Output(Int8, {1})}, "Input data type is not equal to output data type"},
      {{Input(UInt8, {0}), axis}, {output}, "Dim 0 of Input 0(0) is not between 1 and 131072"},
      {{input, axis}, {Output(UInt8, {1, 0})}, "Dim 1 of Output 0(0) is not between 1 and 131072"},
      {{input, axis},
       {Output(UInt8, {2, 5})},
       "Input shape0(2x5x7x3) is not equal to output shape0(2x5)"},
      {{input, axis}, {Output(UInt8, {2, 5, 7, 3}, 0.00781f)}, kScale},
      {{input, axis}, {MakeTensor(UInt8, {2, 5, 7, 3})}, kScale},
      {{input, short_axis}, {output}, "Input 1 is no constant axis"},
      {{input, MakeTensor(Int32, {1})}, {output}, "Input 1 is no constant axis"},
      {{MakeTensor(UInt8, {2, 5, 7, 3}), axis}, {output}, "Input 0 has no zero point"},
      {{Input(UInt8, {2, 5, 7, 3}, 32768), axis},
       {output},
       "Input 0 zero point(32768)" + std::string(kZeroPoint)},
      {{Input(UInt8, {2, 5, 7, 3}, -32768), axis},
       {output},
       "Input 0 zero point(-32768)" + std::string(kZeroPoint)},
  };
  for (const auto& [inputs, outputs, reason] : cases) {
    EXPECT_EQ(Host::Refusal(Describe(L2_NORMALIZATION, inputs, outputs)), reason);
  }

  // An axis of -4 reaches the batch dimension even for a shape of three, because it counts back
  // over four dimensions. In {5, 7, 3} axis 0 is the second of the four and is therefore fine.
  const char* const kBatch =
      "[VLX NN] L2Normalization::IsSupported: axis cannot be batch dimension";
  // INT32_MAX is here to see that an axis far out of range is reported with its own value and is
  // not wrapped into the range.
  const std::tuple<Dims, int32_t, const char*> axes[] = {
      {{2, 5, 7, 3}, 0, kBatch},
      {{2, 5, 7, 3}, -4, kBatch},
      {{5, 7, 3}, -4, kBatch},
      {{5, 7, 3}, 0, ""},
      {{5, 7, 3}, -3, ""},
      {{3}, 0, ""},
      {{2, 5, 7, 3}, 4, "axis(4) is not between -4 and 3"},
      {{5, 7, 3}, 3, "axis(3) is not between -3 and 2"},
      {{3}, -2, "axis(-2) is not between -1 and 0"},
      {{3}, INT32_MAX, "axis(2147483647) is not between -1 and 0"},
  };
  for (const auto& [dims, number, reason] : axes) {
    EXPECT_EQ(Host::Refusal(Normalising(Int8, dims, number)), reason) << number;
  }
}

TEST(L2NormalizationTest, TilesNeverCutTheNormalisedAxis) {
  // The second to last dimension is cut to 1 and the last to at most 64, unless it is the
  // normalised one; those before them stay whole. So {4, 100} becomes {4, 64} along axis 0 but {1,
  // 100} along axis 1, and {2, 5, 7, 3} keeps its 7 just for axis 2. A dynamic length along the
  // axis passes through unchanged.
  const std::tuple<Dims, int32_t, Dims> cases[] = {
      {{2, 5, 7, 3}, 3, {2, 5, 1, 3}},
      {{2, 5, 7, 3}, -1, {2, 5, 1, 3}},
      {{2, 5, 7, 3}, 1, {2, 5, 1, 3}},
      {{2, 5, 7, 3}, 2, {2, 5, 7, 3}},
      {{4, 100}, 0, {4, 64}},
      {{4, 100}, 1, {1, 100}},
      {{6, 9, 2}, 1, {6, 9, 2}},
      {{200}, 0, {200}},
      {{4, kDynamicDimension}, 1, {1, kDynamicDimension}},
  };
  Host host;
  for (const auto& [dims, axis, tile] : cases) {
    const uint32_t op = host.Create(Normalising(UInt8, dims, axis));
    EXPECT_EQ(host.GetFusionInfo(op).type, kTileFusion);
    const TileInfo_V2_0 info = host.GetTileInfo(op);
    EXPECT_EQ(info.type, kBasicTiles);
    EXPECT_EQ(info.data_format, kChannelsFirst);
    // The tile axis is the last dimension of the shape's own rank, whichever axis is normalised.
    EXPECT_EQ(info.tile_axis, static_cast<int32_t>(dims.size()) - 1);
    ASSERT_EQ(info.basic_tile_shape.size(), 2u);
    EXPECT_EQ(info.basic_tile_shape[0].dims, tile);
    EXPECT_EQ(info.basic_tile_shape[1].dims, (Dims{1}));
  }
}

// This text starts the program's name, is the kernel's name and starts the label of the launch.
// Kernels can thus be told apart by their program alone.
const std::string kKernel = "_kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255";

TEST(L2NormalizationTest, TypeAndAxisChooseTheKernel) {
  const struct {
    TensorDataType type;
    Dims dims;
    int32_t axis;
    // The number at the end is the axis counted over four dimensions: axis 0 of {7, 3} is the
    // third of them and gives 2.
    const char* tag;
    // The last axis has a block argument of its own name, _t55__0; the other axes use _t56__0.
    const char* block_name;
    // Extents are numbered from the last dimension backwards, so a tag ending in 3 goes with
    // _input_extent_0 and one ending in 1 with _input_extent_2.
    const char* extent;  // along the axis
  } cases[] = {
      {UInt8, {2, 5, 7, 3}, 1, "uint8_t_1", "_t56__0", "_input_extent_2 = 5"},
      {UInt8, {5, 7, 3}, -2, "uint8_t_2", "_t56__0", "_input_extent_1 = 7"},
      {UInt8, {2, 5, 7, 3}, -1, "uint8_t_3", "_t55__0", "_input_extent_0 = 3"},
      {Int8, {5, 7, 3}, 0, "int8_t_1", "_t56__0", "_input_extent_2 = 5"},
      {Int8, {7, 3}, 0, "int8_t_2", "_t56__0", "_input_extent_1 = 7"},
      {Int8, {7, 3}, 1, "int8_t_3", "_t55__0", "_input_extent_0 = 3"},
  };
  Host host;
  for (const auto& c : cases) {
    const uint32_t op = host.Create(Normalising(c.type, c.dims, c.axis));
    // Started at 1, the log holds the argument lines that are searched below.
    KeptLog log(1);
    EXPECT_THAT(host.Generate(Tile{{{kL1, c.dims}}, {{kL1, c.dims}}}, op),
                testing::StartsWith("launch " + kKernel + "_l2_normalization_" + c.tag +
                                    "_L1_bin:" + kKernel + " 64x1x1/64x1x1 \"" + kKernel +
                                    "_L3_Q0\" after 0\n"));
    const std::string lines = log.Take();
    EXPECT_THAT(lines, HasSubstr(std::string("argument ") + c.block_name + " = 0\n"));
    EXPECT_THAT(lines, HasSubstr(std::string("argument ") + c.extent + "\n"));
  }
}

TEST(L2NormalizationTest, KernelsKnowWhereATileLies) {
  Host host;
  host.Create(Normalising(UInt8, {2, 8, 9, 200}, -1, 128));
  // The three lists of an operand are its shape, its pitch and its offset. Input and output get
  // different pitches and offsets so that swapped arguments would show.
  const std::string text =
      host.Generate(Tile{{{kL1, {1, 2, 3, 100}, {2, 4, 5, 120}, {1, 2, 3, 4}}, {kL1, {1}}},
                         {{kL1, {1, 2, 3, 100}, {2, 6, 7, 140}, {0, 1, 2, 40}}}});
  // Offsets arrive negated with the last dimension first, so {1, 2, 3, 4} becomes -4, -3, -2, -1,
  // while both buffers start at 0. Strides are running products of the pitch: 120, 120 * 5 = 600,
  // 600 * 4 = 2400 for the input and 140, 980, 5880 for the output. The zero point 128 is passed
  // as -128, which is 65408 in an u16. The first line, the launch itself, is cut off.
  EXPECT_EQ(text.substr(text.find('\n') + 1),
            "  buffer out0+0, buffer in0+0, " + Words({-4, -3, -2, -1, 120, 600, 2400, 2, 100, 3}) +
                ", " + Word(1e-12f) + ", " + Words({1, -40, -2, -1, 0, 140, 980, 5880, 2, 100}) +
                ", u16 65408, local 1\n");
}

TEST(L2NormalizationTest, KernelsKnowTheBlocksOfARow) {
  Host host;
  host.Create(Normalising(Int8, {300}, 0));
  // In these rows the count equals the multiples of 64 that lie inside the row. Extent 100 at
  // offset 40 covers 40 to 139 and contains 64 and 128, so 2; extent 64 at offset 70 covers 70 to
  // 133 and contains just 128, so 1.
  const std::tuple<uint32_t, uint32_t, int> cases[] = {
      {100, 0, 1}, {100, 40, 2}, {30, 0, 0}, {64, 70, 1}};
  for (const auto& [extent, offset, blocks] : cases) {
    const Operand row{kL1, {extent}, {300}, {offset}};
    KeptLog log(1);
    host.Generate(Tile{{row}, {row}});
    EXPECT_THAT(log.Take(), HasSubstr("argument _t55__0 = " + std::to_string(blocks) + "\n"));
  }
}

TEST(L2NormalizationTest, OperandsOutsideL1RunTheEmptyKernel) {
  Host host;
  host.Create(Normalising(Int8, {4, 64}, 1));
  // One operand outside L1 is enough, here the input. The empty kernel is launched without
  // arguments, so the launch line is the whole text.
  const Tile tile{{{kDram, {4, 64}}}, {{kL1, {4, 64}}}};
  const std::string launch =
      "launch empty_test_bin:empty 64x1x1/64x1x1 \"" + kKernel + "_L3_Q0\" after 0\n";
  KeptLog log(4);
  // Both rounds must launch, but the error below is expected once: it is not repeated for a kernel
  // that is already there.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(host.Generate(tile), launch);
  EXPECT_EQ(log.TakeWithoutProgram(),
            "ERROR: [Halide] " + kKernel +
                "::GenKernels: Unsupported build combination! Run empty kernel!\n");
}

// Only a description with the opcode of custom operators has options to read.
TEST(L2NormalizationTest, CustomOptionsMaySetEpsilon) {
  const Dims row = {64};
  // A JSON number replaces the default of 1e-12; the same digits as a JSON string are ignored
  // without failing the operator.
  for (const auto& [json, epsilon] : {std::pair(R"({"epsilon": 0.001})", "0.001"),
                                      std::pair(R"({"epsilon": "0.001"})", "1e-12")}) {
    ZelkOpInfo_V2_0 info = Normalising(Int8, row, 0);
    info.opcode = kCustomOpcode;
    info.custom_option = json;
    info.custom_option_size = 1;
    // The operator is created as L2_NORMALIZATION although its description carries the custom
    // opcode, which is what makes the options count.
    const CreatedOperator op(L2_NORMALIZATION, "", info);

    TileJob_V2_0 job;
    // The job lists just the row to normalise. The axis operand is left out, and GenKernels must
    // do without it.
    job.inputs.resize(1);
    job.inputs[0].shape.dims = job.inputs[0].pitch.dims = row;
    job.outputs = job.inputs;
    BatchEvents events;
    KeptLog log(1);
    EXPECT_TRUE(op->GenKernels(OpenDevice(), nullptr, &events, job));
    EXPECT_THAT(log.Take(), HasSubstr(std::string("argument _epsilon = ") + epsilon + "\n"));
  }
}

TEST(L2NormalizationTest, ATileKeepsItsShape) {
  Host host;
  host.Create(Normalising(Int8, {4, 64}, 1));
  KeptLog log(4);
  // Both shapes hold 128 values, so equal size is not enough: a tile must have the same shape on
  // both sides.
  EXPECT_EQ(host.Generate(Tile{{{kL1, {2, 64}}}, {{kL1, {64, 2}}}}), "refused");
  EXPECT_EQ(
      log.Take(),
      "ERROR: [Halide] L2Normalization::GenKernels: the kernel can't rearrange a tile of 2x64 into "
      "64x2\n");
}

// Hosts may go on with what the support check refuses.
TEST(L2NormalizationTest, WhatHasNoKernelIsReported) {
  Host host;
  const Tile tile{{{kL1, {4, 64}}}, {{kL1, {4, 64}}}};
  // Each call creates a new operator on the shared host and generates for that one, since the host
  // keeps the earlier ones.
  const auto generate = [&](const ZelkOpInfo_V2_0& info) {
    return host.Generate(tile, host.Create(info));
  };
  ZelkOpInfo_V2_0 mixed = Normalising(UInt8, {4, 64}, 1);
  mixed.outputs[0].type = Int8;
  EXPECT_EQ(generate(mixed), "refused");
  // For two dimensions, axis 2 is one past the last, and -4 would be the batch dimension. Creation
  // lets both through, so the refusal has to come when kernels are generated.
  EXPECT_EQ(generate(Normalising(UInt8, {4, 64}, 2)), "refused");
  EXPECT_EQ(generate(Normalising(UInt8, {4, 64}, -4)), "refused");

  ZelkOpInfo_V2_0 without_axis = Normalising(UInt8, {4, 64}, 1);
  without_axis.inputs[1].data_size = 0;
  // Started after the other refusals, so that the log holds the message of the operator without an
  // axis and nothing else.
  KeptLog log(4);
  EXPECT_EQ(generate(without_axis), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [Halide] L2Normalization: no kernel serves the operator: Input 1 is no "
            "constant axis\n");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
