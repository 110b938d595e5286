/*
 * Checks the SQUARED_DIFFERENCE operator from its support check down to the text of a device
 * launch. Describe packs input and output tensors into an operator description, and Host::Refusal
 * turns that into a reason, which is empty when the operator is accepted. For a launch, Create has
 * to come first because it supplies the types and scales that a Tile lacks. Generate then renders
 * kernel, buffers and argument values as text. Errors that leave the process running are read back
 * through a KeptLog, fatal ones through death tests.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

// Some rows break several rules at once and so fix the order of the checks. The UInt8 input of
// shape {0} differs from input 0 in type and shape too, yet its extent is what gets reported. A
// dynamic extent passes the range check although it prints as -1, and fails only when the shapes
// are compared.
TEST(SquaredDifferenceTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 i8 = I8({1, 8, 8, 16});
  const Tensor_V2_0 u8 = MakeTensor(Type::UInt8, {1, 8, 8, 16}, 0.5f, 0);
  const Tensor_V2_0 i16 = MakeTensor(Type::Int16, {1, 8, 8, 16}, 0.5f, 0);
  const Tensor_V2_0 f16 = MakeTensor(Type::Float16, {4});
  // Two different scales on one tensor are what the check reports as per channel quantisation.
  Tensor_V2_0 several = i8;
  several.quant_params.scale = {0.5f, 0.25f};
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{i8, i8, i8}, {i8}, "Input number(3) is not supported!"},
      {{i8, i8}, {}, "Output number(0) is not supported!"},
      {{I8({}), i8}, {i8}, "Input shape dimension(0) is not supported!"},
      {{i8, I8({1, 1, 1, 1, 1})}, {i8}, "Input shape dimension(5) is not supported!"},
      {{i8, i8}, {I8({8, 8, 16})}, "Output shape dimension(3) is not supported!"},
      {{i16, i8}, {i16}, "Input data type(Int16) is not supported!"},
      {{i8, i16}, {i8}, "Input data type(Int16) is not supported!"},
      {{i8, i8}, {u8}, "Input data type is not equal to output data type"},
      {{i8, u8}, {i8}, "Input0 data type is not equal to Input1 data type"},
      {{i8, MakeTensor(Type::UInt8, {0}, 0.5f, 0)},
       {i8},
       "Dim 0 of Input 1(0) is not between 1 and 131072"},
      {{i8, I8({8, 8, 0})}, {i8}, "Dim 2 of Input 1(0) is not between 1 and 131072"},
      {{i8, I8({1, 8, 8, 15})},
       {i8},
       "Input shape 0(1x8x8x16) is not equal to Input shape1(1x8x8x15)"},
      {{I8({1, kDynamicDimension, 4}), I8({1, 5, 4})},
       {I8({1, 5, 4})},
       "Input shape 0(1x-1x4) is not equal to Input shape1(1x5x4)"},
      {{i8, i8},
       {I8({1, 8, 8, 15})},
       "Input shape0(1x8x8x16) is not equal to output shape0(1x8x8x15)"},
      {{i8, i8}, {MakeTensor(Type::Int8, {1, 8, 8, 16})}, "Output 0 has no scale"},
      {{i8, several}, {i8}, "Not support per channel quant"},
      {{i8, i8}, {i8}, ""},
      {{f16, f16}, {f16}, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(SQUARED_DIFFERENCE, c.inputs, c.outputs)), c.reason);
  }
}

TEST(SquaredDifferenceTest, EachTypeRunsInL1AndInEitherLargerMemory) {
  // With scales 0.5, 0.25 and 0.125, twice the larger input scale is 1. The inputs become 0.5 and
  // 0.25, both stored as the multiplier 2^30 (0.5 in 31 fractional bits) with right shifts 0 and
  // 1. The output factor is 1 / (2^14 x 0.125) = 2^-11, the same multiplier with shift 10. The
  // closing 7 is the left shift, whose square gives the 2^14. Input zero points are stored
  // negated: 3 as 4294967293 and -2 as 2.
  const std::string quantised =
      "4294967293 2 5 1073741824 1073741824 1073741824 0 1 10 7}";  // -3 in front
  const std::string none = "{0 0 0 0 0 0 0 0 0 0 0 0}";
  const struct {
    Type type;
    std::string program, kernel, quantisation;
    // Bytes per element, which turns element offsets into the byte offsets of the buffers.
    int size;
  } cases[] = {
      {Type::Int8, "squared_difference_8_s8", "squared_difference_8",
       "{4294967168 127 " + quantised, 1},
      {Type::UInt8, "squared_difference_8_u8", "squared_difference_8", "{0 255 " + quantised, 1},
      {Type::Float16, "squared_difference_fp_f16", "squared_difference_fp", none, 2},
      {Type::Float32, "squared_difference_fp_f32", "squared_difference_fp", none, 4},
  };
  const Dims shape = {1, 2, 3, 64};
  for (const auto& c : cases) {
    Host host;
    // Float tensors get the same scales and zero points as the byte tensors, which shows that
    // their quantisation record stays all zero regardless.
    host.Create(Describe(
        SQUARED_DIFFERENCE,
        {MakeTensor(c.type, {1, 8, 8, 64}, 0.5f, 3), MakeTensor(c.type, {1, 8, 8, 64}, 0.25f, -2)},
        {MakeTensor(c.type, {1, 8, 8, 64}, 0.125f, 5)}));
    for (const auto& [kind, placement] : {std::pair{kL1, "l1"}, {kL2, "dram"}, {kDram, "dram"}}) {
      // Rows of input 0 and 1 are padded to 80; their buffers start where the tile does.
      const auto start = [&](int elements) { return std::to_string(elements * c.size); };
      // The 2 x 3 rows fold into 6 because no row is skipped between them in any of the buffers.
      // The output starts at (1 x 3 + 2) x 64 = 320 elements and input 0 after its padding of 16.
      // Both starts appear twice, in bytes beside the buffer and in elements as u32 values, so
      // Float32 shows out0+1280 and u32 320.
      EXPECT_EQ(host.Generate(Tile{
                    {{kind, shape, {1, 2, 3, 80}, {0, 0, 0, 16}}, {kind, shape, {1, 2, 3, 80}}},
                    {{kind, shape, {1, 4, 3, 64}, {0, 1, 2, 0}}}}),
                "launch " + c.program + "_" + placement + "_bin:" + c.kernel +
                    " 256/64 \"squareddifference_L3_Q0\" after 0\n  buffer in0+" + start(16) +
                    ", buffer in1+0, buffer out0+" + start(320) +
                    ", {64 6 1 1 1 80 480 480 1 64 768 768}, u32 1, u8 0, u8 3, "
                    "u32 16, u32 0, u32 320, " +
                    c.quantisation + "\n");
    }
  }
}

// In single precision, and in this order: the last bits follow from both.
TEST(SquaredDifferenceTest, TheLargerInputScaleDecidesTheMultipliers) {
  // Twice the larger scale is 0.6, so 0.1 becomes 1/6, or 0.6667 x 2^-2, and 0.3 becomes exactly
  // 0.5. Double precision would end the first multiplier in 765 instead of 680.
  const ZelkOpInfo_V2_0 info =
      Describe(SQUARED_DIFFERENCE, {I8({8}, 0.1f), I8({8}, 0.3f)}, {I8({8}, 0.7f)});
  Host host;
  host.Create(info);
  EXPECT_THAT(host.Generate(WholeTile(info)),
              testing::HasSubstr(" 1431655680 1073741824 1104420224 2 0 14 7}"));
}

TEST(SquaredDifferenceTest, TheLargerMemoriesDoNotMix) {
  const Tensor_V2_0 tensor = MakeTensor(Type::Float32, {64});
  const auto tile = [](MemoryType input1, MemoryType output) {
    return Tile{{{kL2, {64}}, {input1, {64}}}, {{output, {64}}}};
  };
  Host host;
  host.Create(Describe(SQUARED_DIFFERENCE, {tensor, tensor}, {tensor}));
  KeptLog log(3);
  // One option text serves both placements, one kernel doesn't.
  EXPECT_EQ(host.Generate(tile(kL2, kDram)),
            "launch empty_test_bin:empty 256/64 \"squareddifference_L3_Q0\" after 0\n");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] SquaredDifference::run empty kernel! No program "
            "squared_difference_fp_f32_mixed_bin for memory 2 2 3\n");
  EXPECT_THAT(host.Generate(tile(kDram, kL2)), testing::StartsWith("launch empty_test_bin:"));
  EXPECT_THAT(host.Generate(tile(kL2, kL2)),
              testing::HasSubstr("squared_difference_fp_f32_dram_bin"));
}

TEST(SquaredDifferenceTest, MissingMemoryEndsTheProcess) {
  const Tensor_V2_0 tensor = MakeTensor(Type::Float32, {64});
  Host host;
  host.Create(Describe(SQUARED_DIFFERENCE, {tensor, tensor}, {tensor}));
  // The statement runs in a child process, so the host here outlives it. The expected text is a
  // regular expression, hence the escaped parentheses.
  EXPECT_DEATH(host.Generate(Tile{{{kL1, {64}}, {kL1, {64}}}, {{kNoMemory, {64}}}}),
               "FATAL: ::GenKernels::GenKernels: setArg\\(tilejob.outputs.at\\(0\\)\\) failed, "
               "err: -38");
}

TEST(SquaredDifferenceTest, InputsWithDifferentRowsAreRefused) {
  const Tensor_V2_0 tensor = MakeTensor(Type::Float32, {2, 64});
  Host host;
  host.Create(Describe(SQUARED_DIFFERENCE, {tensor, tensor}, {tensor}));
  // Only input 1 gets a pitch of its own; input 0 and the output stay packed at 64 elements a row.
  const auto tile = [](Dims shape, Dims pitch) {
    return Tile{{{kL1, shape}, {kL1, shape, std::move(pitch)}}, {{kL1, shape}}};
  };
  KeptLog log(3);
  EXPECT_EQ(host.Generate(tile({2, 64}, {2, 80})), "refused");
  EXPECT_NE(log.Take(), "");
  EXPECT_NE(host.Generate(tile({1, 64}, {2, 80})), "refused");  // a single row has no next one
}

}  // namespace
}  // namespace brivon::zelk::ops::test
