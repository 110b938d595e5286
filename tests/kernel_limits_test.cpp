// What the arguments of a kernel can't hold is refused, never cut.
#include <gtest/gtest.h>

#include <limits>

#include "tests/host.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;

// Its negative, 2147483648, is one more than an int32_t can hold.
constexpr int32_t kLowest = std::numeric_limits<int32_t>::min();

TEST(KernelLimitsTest, ZeroPointsArriveWholeOrAreRefused) {
  const auto i8 = [](int32_t zero_point, float scale = 0.5f) {
    return MakeTensor(Int8, {8}, scale, zero_point);
  };
  const auto u8 = [](int32_t zero_point) { return MakeTensor(UInt8, {8}, 0.5f, zero_point); };
  const Tensor_V2_0 bools = MakeTensor(Bool, {8}, 1, 0);
  const Tensor_V2_0 row = i8(0);
  // The 16-bit range is the same for inputs and outputs, and both messages use a value just one
  // step outside it.
  const std::string input_16_bits = "Input 0 zero point(32768) is not between -32768 and 32767";
  const std::string output_16_bits = "Output 0 zero point(-32769) is not between -32768 and 32767";
  // The range starts one above the lowest int32_t, so that every accepted zero point can be
  // negated without overflow.
  const std::string negated =
      "Input 1 zero point(-2147483648) is not between "
      "-2147483647 and 2147483647";
  // The limits differ by operator. An ADD output must fit its own type, so 300 fails for Int8
  // while 255 passes for UInt8, but an ADD input of 70000 passes because its negative exists. MUL
  // inputs need 16 bits: 300 passes for UInt8 and 32768 fails. HARD_SWISH accepts an Int8 output
  // of -300, since it needs 16 bits there and not the range of the type.
  const struct {
    BuiltinOperator opcode;
    Tensors inputs, outputs;
    std::string reason;
  } cases[] = {
      {ADD, {row, row}, {i8(300)}, "Output 0 zero point(300) is not between -128 and 127"},
      {SUB, {u8(0), u8(0)}, {u8(-1)}, "Output 0 zero point(-1) is not between 0 and 255"},
      {ADD, {u8(0), u8(0)}, {u8(255)}, ""},
      {ADD, {row, i8(kLowest)}, {row}, negated},
      {ADD, {i8(kLowest + 1), i8(70000)}, {row}, ""},
      {MUL, {row, row}, {i8(128)}, "Output 0 zero point(128) is not between -128 and 127"},
      {MUL, {u8(128), u8(300)}, {u8(200)}, ""},
      {MUL, {i8(32768), row}, {row}, input_16_bits},
      {GREATER, {row, i8(kLowest)}, {bools}, negated},
      {GREATER, {i8(kLowest), i8(kLowest)}, {bools}, ""},  // compare as they are
      {SELECT, {row, i8(kLowest), bools}, {row}, negated},
      {SELECT, {row, row, bools}, {i8(70000)}, ""},
      {RELU, {i8(70000)}, {i8(70000)}, ""},  // takes the bounds
      {LOGISTIC, {i8(32768)}, {i8(-128, 1 / 256.f)}, input_16_bits},
      {TANH, {i8(32768)}, {i8(0, 1 / 128.f)}, input_16_bits},
      {HARD_SWISH, {row}, {i8(-32769)}, output_16_bits},
      {HARD_SWISH, {i8(300)}, {i8(-300)}, ""},
      {PRELU, {i8(32768), row}, {row}, input_16_bits},
      {PRELU, {row, row}, {i8(-32769)}, output_16_bits},
      {PRELU, {row, i8(32767)}, {row}, ""},
      {SQUARED_DIFFERENCE, {row, i8(kLowest)}, {row}, negated},
      {SQUARED_DIFFERENCE, {row, i8(70000)}, {i8(kLowest)}, ""},
  };
  for (const auto& c : cases) {
    // An empty reason means that the operator is accepted. The opcode is printed because several
    // rows share the same message.
    EXPECT_EQ(Host::Refusal(Describe(c.opcode, c.inputs, c.outputs)), c.reason) << c.opcode;
  }
}

TEST(KernelLimitsTest, MultipliersExistOrAreRefused) {
  const auto scaled = [](float scale) { return MakeTensor(Int8, {8}, scale, 0); };
  // A scale of 0 or below can be described, so it is up to the support check to refuse it.
  const Tensor_V2_0 half = scaled(0.5f), none = scaled(0), negative = scaled(-0.5f);
  const std::string zero = "Output 0 scale is 0";
  const std::string output_multiplier =
      "[VLX NN] SquaredDifference::IsSupported: the output multiplier must be "
      "> 0.0 and < 1.0";
  // With two inputs of 0.5, an output scale of 2^-14 gives a multiplier of exactly 1, which the
  // open upper bound refuses. Twice that output scale, 2^-13, halves the multiplier and passes.
  // For SQUARED_DIFFERENCE an output scale of 0 is caught by the same bounds, where PRELU and
  // HARD_SWISH name the scale itself. The row with a negative input uses the output scale that
  // passes, so the sign is all that is left to refuse.
  const struct {
    BuiltinOperator opcode;
    Tensors inputs;
    Tensor_V2_0 output;
    std::string reason;
  } cases[] = {
      {PRELU, {half, half}, none, zero},
      {HARD_SWISH, {half}, none, zero},
      {SQUARED_DIFFERENCE, {half, half}, scaled(0x1p-14f), output_multiplier},  // 1
      {SQUARED_DIFFERENCE, {half, half}, scaled(0x1p-13f), ""},
      {SQUARED_DIFFERENCE, {half, half}, none, output_multiplier},
      {SQUARED_DIFFERENCE, {none, none}, half, output_multiplier},
      {SQUARED_DIFFERENCE, {half, negative}, scaled(0x1p-13f), "Input 1 scale(-0.5) is negative"},
      {PRELU, {negative, half}, half, "Input 0 scale(-0.5) is negative"},
      {PRELU, {half, half}, negative, "Output 0 scale(-0.5) is negative"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(c.opcode, c.inputs, {c.output})), c.reason) << c.opcode;
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
