/*
 * Compares what the activation operators refuse, launch and log with expected text. Rows of a
 * table become operator descriptions through Describe; Host::Refusal answers with the reason of
 * the support check, while Host::Create followed by Host::Generate answers with the launch as
 * text: program, kernel, work size, buffers and arguments. KeptLog holds the log lines that come
 * between its construction and Take, so the place where it is built decides what is compared. A
 * row that launches gets its own Host, so no kernel or state carries over to the next row.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

// The size leaves a rest for both ways in which the expected arguments split it: 7200 = 56 x 128 +
// 32 for relu and 112 x 64 + 32 for the other kernels. Another shape changes the first two
// arguments of each row that uses it.
const std::vector<uint32_t> kShape = {2, 3, 4, 300};  // dense: 7200 elements in one run

// An empty reason means that the operator is accepted. Rows that break two rules fix which one is
// reported: {4, 0} against four dimensions is refused for the rank, and only with equal ranks for
// the 0.
TEST(ActivationTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 i8 = MakeTensor(Type::Int8, {1, 8, 8, 16}, 0.5f, 3);
  const Tensor_V2_0 u8 = MakeTensor(Type::UInt8, {1, 8, 8, 16}, 0.5f, 3);
  const Tensor_V2_0 f32 = MakeTensor(Type::Float32, {1, 8, 8, 16});
  // Logistic and tanh have a fixed range of results, so a byte type admits one output
  // quantisation: scale 1/256 with zero point -128 or 0 for logistic, scale 1/128 with 0 or 128
  // for tanh.
  const auto output = [](Type type, float scale, int32_t zero_point) {
    return MakeTensor(type, {1, 8, 8, 16}, scale, zero_point);
  };
  Tensor_V2_0 two_scales = i8;
  // Differs from i8 in the scales alone. Relu needs equal parameters on both sides and refuses the
  // pair; hardSwish rescales and accepts it.
  two_scales.quant_params.scale = {0.5f, 0.25f};
  // Equal parameters aren't enough for relu: with bare on both sides they match, yet a byte type
  // still needs a scale. Floats pass without one.
  const Tensor_V2_0 bare = MakeTensor(Type::Int8, {1, 8, 8, 16});

  const struct {
    BuiltinOperator opcode;
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {RELU, {i8, i8}, {i8}, "Input number(2) is not supported!"},
      {RELU, {i8}, {}, "Output number(0) is not supported!"},
      {RELU, {I8({})}, {I8({})}, "Input shape dimension(0) is not supported!"},
      {RELU, {i8}, {I8({8, 8, 16})}, "Output shape dimension(3) is not supported!"},
      {RELU6, {f32}, {f32}, "Input data type(Float32) is not supported!"},
      {RELU, {i8}, {u8}, "Input data type is not equal to output data type"},
      {RELU, {I8({4, 0})}, {i8}, "Output shape dimension(4) is not supported!"},
      {RELU, {I8({4, 0})}, {I8({4, 1})}, "Dim 1 of Input 0(0) is not between 1 and 131072"},
      {RELU,
       {I8({4, 1})},
       {I8({131073, 1})},
       "Dim 0 of Output 0(131073) is not between 1 and 131072"},
      {RELU, {I8({kDynamicDimension, 1})}, {I8({131072, 1})}, ""},
      {RELU, {i8}, {two_scales}, "Input 0 quant parms is not equal to output 0 quant parms"},
      {RELU, {bare}, {bare}, "Input 0 has no scale"},
      {LOGISTIC, {i8}, {i8}, "outputScale is not equal to 1.f/256"},
      {LOGISTIC, {i8}, {output(Type::Int8, 1 / 256.f, 0)}, "outputZeroPoint is not equal to -128"},
      {LOGISTIC, {i8}, {output(Type::Int8, 1 / 256.f, -128)}, ""},
      {LOGISTIC, {u8}, {output(Type::UInt8, 1 / 256.f, 9)}, "outputZeroPoint is not equal to 0"},
      {LOGISTIC, {u8}, {output(Type::UInt8, 1 / 256.f, 0)}, ""},
      {TANH, {i8}, {output(Type::Int8, 1 / 256.f, 0)}, "outputScale is not equal to 1.f/128"},
      {TANH, {i8}, {output(Type::Int8, 1 / 128.f, 128)}, "outputZeroPoint is not equal to 0"},
      {TANH, {u8}, {output(Type::UInt8, 1 / 128.f, 0)}, "outputZeroPoint is not equal to 128"},
      {TANH, {u8}, {output(Type::UInt8, 1 / 128.f, 128)}, ""},
      {TANH, {bare}, {output(Type::Int8, 1 / 128.f, 0)}, "Input 0 has no scale"},
      {TANH, {f32}, {f32}, ""},
      {HARD_SWISH, {i8}, {two_scales}, ""},
      {HARD_SWISH, {i8}, {bare}, "Output 0 has no scale"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(c.opcode, c.inputs, c.outputs)), c.reason) << c.opcode;
  }
}

// Relu takes its bounds quantised, once as a byte and once as that byte repeated in 16 bits. With
// scale 0.1 and zero point -5 the lower bound 0 becomes -5, byte 251, and 251 x 257 = 64507. Relu6
// ends at 6 / 0.1 - 5 = 55, and 55 x 257 = 14135.
TEST(ActivationTest, EachVariantRunsInL1AndInTheLargerMemories) {
  const auto tensor = [](Type type, float scale, int32_t zero_point) {
    return MakeTensor(type, kShape, scale, zero_point);
  };
  const Tensor_V2_0 f16 = MakeTensor(Type::Float16, kShape);
  const Tensor_V2_0 f32 = MakeTensor(Type::Float32, kShape);
  const std::string half = Word(0.5f), two_hundred_fifty_six = Word(256.0f);

  // The hardSwish multipliers are fractions of 2^15. 0.5 / 0.3 is 0.8333 x 2, and 0.8333 x 32768
  // rounds to 27307; 0.5 / 6 is 0.6667 / 8, and 0.6667 x 32768 rounds to 21845. Zero points are
  // passed in 16 bits, so -128 reads 65408.
  const struct {
    BuiltinOperator opcode;
    Tensor_V2_0 input, output;
    std::string program, kernel, arguments;
  } cases[] = {
      {RELU, tensor(Type::Int8, 0.1f, -5), tensor(Type::Int8, 0.1f, -5), "relu_i8", "relu",
       "u32 56, u8 32, u8 251, u8 127, u16 64507, u16 32639"},
      {RELU6, tensor(Type::Int8, 0.1f, -5), tensor(Type::Int8, 0.1f, -5), "relu_i8", "relu",
       "u32 56, u8 32, u8 251, u8 55, u16 64507, u16 14135"},
      {RELU_N1_TO_1, tensor(Type::UInt8, 1 / 128.f, 128), tensor(Type::UInt8, 1 / 128.f, 128),
       "relu_u8", "relu", "u32 56, u8 32, u8 0, u8 255, u16 0, u16 65535"},
      {LOGISTIC, tensor(Type::Int8, 0.5f, 3), tensor(Type::Int8, 1 / 256.f, -128), "logistic_i8",
       "logistic",
       "u32 112, u8 32, u16 3, u16 65408, " + half + ", " + two_hundred_fifty_six + ", u8 1"},
      {LOGISTIC, tensor(Type::UInt8, 0.5f, 3), tensor(Type::UInt8, 1 / 256.f, 0), "logistic_u8",
       "logistic",
       "u32 112, u8 32, u16 3, u16 0, " + half + ", " + two_hundred_fifty_six + ", u8 1"},
      {HARD_SWISH, tensor(Type::Int8, 0.5f, 3), tensor(Type::Int8, 0.3f, 4), "hardSwish_i8",
       "hardSwish",
       "u32 112, u8 32, u16 3, u16 4, u16 27307, u16 21845, " + Word(-6) + ", u32 6, u8 1"},
      // The first multiplier would round to one more than 16 bits hold.
      {HARD_SWISH, tensor(Type::UInt8, 0x1.fffffep-1f, 3), tensor(Type::UInt8, 0.25f, 4),
       "hardSwish_u8", "hardSwish",
       "u32 112, u8 32, u16 3, u16 4, u16 32767, u16 21845, " + Word(-5) + ", u32 7, u8 1"},
      {TANH, tensor(Type::Int8, 1 / 128.f, 3), tensor(Type::Int8, 1 / 128.f, 0), "tanh_i8", "tanh",
       "u32 112, u8 32, u16 3, u16 0, u32 960, u8 5, u16 16384, u8 1"},
      {TANH, tensor(Type::UInt8, 1 / 128.f, 3), tensor(Type::UInt8, 1 / 128.f, 128), "tanh_u8",
       "tanh", "u32 112, u8 32, u16 3, u16 128, u32 960, u8 5, u16 16384, u8 1"},
      {TANH, f16, f16, "tanh_fp_fp16", "tanh_fp", "u32 112, u8 32, u8 1"},
      {TANH, f32, f32, "tanh_fp_fp32", "tanh_fp", "u32 112, u8 32, u8 1"},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Describe(c.opcode, {c.input}, {c.output}));
    const std::string launch = ":" + c.kernel + " 256/64 \"activation_L3_Q0\" after 0\n";
    // The tile is dense, so its four dimensions collapse into one run, and the work size names
    // 7200 followed by ones.
    const std::string rest = ", {7200 1 1 1 1 1 1 1 1 1 1 1}, " + c.arguments + "\n";
    EXPECT_EQ(host.Generate(Tile{{{kL1, kShape}}, {{kL1, kShape}}}),
              "launch " + c.program + "_l1_bin" + launch +
                  "  buffer in0.fast+0, buffer out0.fast+0" + rest);
    // An operand in L2 takes the same program as one in DRAM. Kernel, sizes and arguments must not
    // depend on the memory, so both expectations share launch and rest.
    EXPECT_EQ(
        host.Generate(Tile{{{kL2, kShape}}, {{kDram, kShape}}}),
        "launch " + c.program + "_dram_bin" + launch + "  buffer in0+0, buffer out0+0" + rest);
  }
}

TEST(ActivationTest, TheLogTellsWhatATileLaunches) {
  const Tensor_V2_0 f16 = MakeTensor(Type::Float16, {64});
  const struct {
    BuiltinOperator opcode;
    Tensor_V2_0 input, output;
    const char* lines;
  } cases[] = {
      {LOGISTIC, MakeTensor(Type::UInt8, {64}, 0.5f, 3),
       MakeTensor(Type::UInt8, {64}, 1 / 256.f, 0),
       "DEBUG: [VLX NN] Activation::flag: -DADDR_SPACE_SRC=__fast_global "
       "-DUREG_SPACE_SRC=uni_fast_global_uchar_ptr_t -DADDR_SPACE_DST=__fast_global "
       "-DUREG_SPACE_DST=uni_fast_global_uchar_ptr_t -DASYM_U8 -cl-restrict-access\n"
       "DEBUG: [VLX NN] Activation::GenKernels: tileRank=1\n"},
      {TANH, f16, f16,
       "DEBUG: [VLX NN] Activation::flag: -DADDR_SPACE_SRC=__fast_global "
       "-DUREG_SPACE_SRC=uni_fast_global_half_ptr_t -DADDR_SPACE_DST=__fast_global "
       "-DUREG_SPACE_DST=uni_fast_global_half_ptr_t -DFLOAT16 -cl-restrict-access\n"},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Describe(c.opcode, {c.input}, {c.output}));
    // Level 1 lets DEBUG lines through. Building the log after Create leaves out whatever creation
    // may write, and the exact comparison fails on an added, missing or reordered line.
    KeptLog log(1);
    host.Generate(Tile{{{kL1, {64}}}, {{kL1, {64}}}});
    EXPECT_EQ(log.Take(), "DEBUG: [VLX NN] Activation::GenKernels: [0/1]\n" + std::string(c.lines) +
                              "DEBUG: [VLX NN] Activation::kernel New a kernel\n");
  }
}

TEST(ActivationTest, BoundsStayInsideTheType) {
  // The bounds -1 and 1 become -1e30 and 1e30 at this scale, which no integer type here holds.
  // They have to be clamped before the conversion, which gives -128, shown as byte 128, and 127.
  const Tensor_V2_0 fine = MakeTensor(Type::Int8, {64}, 1e-30f, 0);
  Host host;
  host.Create(Describe(RELU_N1_TO_1, {fine}, {fine}));
  EXPECT_THAT(host.Generate(Tile{{{kL1, {64}}}, {{kL1, {64}}}}),
              testing::HasSubstr("u8 128, u8 127,"));
}

TEST(ActivationTest, ATanhMultiplierThatRoundsToOneKeepsItsSign) {
  const Tensor_V2_0 output = MakeTensor(Type::Int8, {64}, 1 / 128.f, 0);
  // One float step below 1/128 puts the ratio to 1/128 just under 1, and its fraction of 2^15
  // rounds to 32768, a negative number in 16 signed bits. Halving it to 16384 and raising the
  // exponent by one gives the arguments that the exact scale 1/128 has in the table above.
  const float just_below = std::nextafter(1 / 128.f, 0.0f);
  Host host;
  host.Create(Describe(TANH, {MakeTensor(Type::Int8, {64}, just_below, 0)}, {output}));
  EXPECT_THAT(host.Generate(Tile{{{kL1, {64}}}, {{kL1, {64}}}}),
              testing::HasSubstr("u32 960, u8 5, u16 16384,"));
}

TEST(ActivationTest, ATypeWithoutKernelIsRefused) {
  const Tensor_V2_0 f32 = MakeTensor(Type::Float32, {64});
  KeptLog log(3);
  Host host;
  // Create takes a description that the support check would refuse. The refusal comes with
  // Generate, which logs the reason of that check.
  host.Create(Describe(HARD_SWISH, {f32}, {f32}));
  EXPECT_EQ(host.Generate(Tile{{{kL1, {64}}}, {{kL1, {64}}}}), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Activation: no kernel serves the operator: "
            "Input data type(Float32) is not supported!\n");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
