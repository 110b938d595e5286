// What the operators with two inputs on generated kernels support, and why not the rest.
#include <gtest/gtest.h>

#include <limits>

#include "tests/binary_description.h"

namespace brivon::zelk::ops::test {
namespace {

// The tensor comes in by value, so the caller's copy keeps its scales. Only the scale list is
// replaced: WithScales(a, {0.5f, 0.5f}) still has the shape, type and zero point of a.
Tensor_V2_0 WithScales(Tensor_V2_0 tensor, std::vector<float> scales) {
  tensor.quant_params.scale = std::move(scales);
  return tensor;
}

// An empty reason stands for a case that has to be accepted; other texts are the exact refusal
// expected.
struct Case {
  BuiltinOperator opcode;
  Tensors inputs, outputs;
  const char* reason;
};

// A failed case doesn't stop the rest. The loop has to take cases by reference, because the
// message gets the zero-based index by subtracting the start of the vector from the address of the
// case.
void Check(const std::vector<Case>& cases) {
  for (const Case& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(c.opcode, c.inputs, c.outputs)), c.reason)
        << "operator " << c.opcode << ", case " << &c - cases.data();
  }
}

// Refusals are compared as whole texts, so these must agree with the operator's wording to the
// letter.
constexpr char kInputs[] = "Input shape does not follow the rule of brroadcast!";
constexpr char kOutput[] = "Output shape does not follow the rule of brroadcast!";
constexpr char kSeveral[] = "Not support per channel quant";

// Both opcodes share one table. Where a case breaks several rules, the expected text also fixes
// which check speaks first: three inputs with two outputs are refused for the inputs.
TEST(BinarySupportTest, MaximumAndMinimum) {
  // Covers both ends of the range. With input scales of 1 an output scale of 2^-18 still passes
  // and 2^-19 is refused; input scales of 0 fail at the lower end.
  constexpr char kMultiplier[] = "_real_output_multiplier  must be > 0.0 and < 1.0";
  const Tensor_V2_0 a = I8({2, 3}), u8 = MakeTensor(Type::UInt8, {2, 3}, 0.5f, 0);
  const Tensor_V2_0 one = I8({2, 3}, 1), zero = I8({2, 3}, 0);
  // Made without a scale. Next to a tensor that has one this is refused, while a case where no
  // operand has a scale, as with plain below, is accepted.
  const Tensor_V2_0 bare = MakeTensor(Type::Int8, {3});
  // Different scales in one tensor are refused beside a single-scale operand, but accepted when
  // both inputs and the output carry the same list.
  const Tensor_V2_0 several = WithScales(a, {0.5f, 0.25f, 0.5f});
  // Two equal scales count as one, so alike passes where several does not.
  const Tensor_V2_0 alike = WithScales(a, {0.5f, 0.5f}), plain = MakeTensor(Type::Int8, {2, 3});
  // Shapes are matched from the last dimension: {2, 1} with {3} gives {2, 3}, while {2, 3} with
  // {4, 5} fails before the output {6, 7} matters. The output must be exactly the combined shape,
  // so {1} with {1} can't fill {3}. In the last case {8} doesn't fit {2, 3} either, which shows
  // that the scales are judged before the shapes.
  Check({
      {MAXIMUM, {a, a}, {a}, ""},
      {MINIMUM, {u8, u8}, {u8}, ""},
      {MAXIMUM, {a, a, a}, {a, a}, "Input number(3) is not supported!"},
      {MAXIMUM, {F16({3}), a}, {a}, "Input data type(Float16) is not supported!"},
      {MINIMUM, {a, u8}, {a}, "Input data type is not equal to output data type"},
      {MINIMUM, {a, I8({2, 0})}, {a}, "Dim 1 of Input 1(0) is not between 1 and 131072"},
      {MAXIMUM, {one, one}, {I8({2, 3}, 0x1p-18f)}, ""},
      {MAXIMUM, {one, one}, {I8({2, 3}, 0x1p-19f)}, kMultiplier},
      {MINIMUM, {zero, zero}, {a}, kMultiplier},
      {MINIMUM, {a, bare}, {a}, "Input 1 has no scale"},
      {MAXIMUM, {a, I8({3})}, {MakeTensor(Type::Int8, {2, 3})}, "Output 0 has no scale"},
      {MINIMUM,
       {a, a},
       {MakeTensor(Type::Int8, {2, 3}, 0.5f, 300)},
       "Output 0 zero point(300) is not between -128 and 127"},
      {MAXIMUM, {plain, plain}, {plain}, ""},
      {MAXIMUM, {a, several}, {a}, kSeveral},
      {MAXIMUM, {a, alike}, {a}, ""},
      {MINIMUM, {several, several}, {several}, ""},
      // Inputs of one shape may differ in rank.
      {MAXIMUM, {I8({3}), I8({1, 3})}, {I8({1, 3})}, ""},
      {MINIMUM, {I8({2, 1}), I8({3})}, {a}, ""},
      {MAXIMUM, {a, I8({4, 5})}, {I8({6, 7})}, kInputs},
      {MINIMUM, {a, a}, {I8({2, 1})}, kOutput},
      {MINIMUM, {I8({1}), I8({1})}, {I8({3})}, kOutput},
      // An input multiplier of 1 or more.
      {MINIMUM, {I8({8}, -1), I8({8}, -2)}, {a}, "no reason"},
  });
}

// The first input is held to the output's shape, rank included: {3} is refused for {1, 3} although
// both have three elements. The second may be stretched, as {1, 3} is to {2, 3}.
TEST(BinarySupportTest, Div) {
  const Tensor_V2_0 a = F16({2, 3});
  // Rank five, one more than is accepted. Its type also differs from the other input's, but the
  // rank is what gets reported.
  const Tensor_V2_0 f32 = MakeTensor(Type::Float32, {2, 3, 1, 1, 1});
  Check({
      {DIV, {a, a}, {a}, ""},
      {DIV, {f32, a}, {a}, "Input shape dimension(5) is not supported!"},
      {DIV, {a, a}, {I8({2, 3})}, "Output data type(Int8) is not supported!"},
      {DIV, {a, F16({4, 3})}, {a}, "Input shape1(4x3) is not equal to output shape0(2x3)"},
      {DIV,
       {F16({3}), F16({1, 3})},
       {F16({1, 3})},
       "Input shape0(3) is not equal to output shape0(1x3)"},
      {DIV, {a, F16({1, 3})}, {a}, ""},
      {DIV, {a, F16({1, 3})}, {F16({5, 5, 5})}, kOutput},
      {DIV, {a, F16({1, 4})}, {a}, kInputs},
  });
}

// Both inputs may be stretched at once: {1, 3} and {4, 1} together make {4, 3}. The two shapes of
// rank five get different refusals, so the reason depends on more than the rank.
TEST(BinarySupportTest, LogicalOperators) {
  const Tensor_V2_0 a = Bools({4, 3});
  for (const BuiltinOperator opcode : {LOGICAL_AND, LOGICAL_OR}) {
    Check({
        {opcode, {a, a}, {a}, ""},
        {opcode, {a, a}, {a, a}, "Output number(2) is not supported!"},
        {opcode, {Bools({2, 1, 1, 1, 1}), a}, {a}, "Input 0 can't be computed using this Op"},
        {opcode, {Bools({1, 1, 2, 3, 4}), a}, {a}, "Input shape dimension(5) is not supported!"},
        {opcode, {a, I8({4, 3})}, {a}, "Input data type(Int8) is not supported!"},
        {opcode, {Bools({2, 3}), a}, {a}, "Input shape0(2x3) is not equal to output shape0(4x3)"},
        {opcode, {Bools({1, 3}), Bools({4, 1})}, {a}, ""},
        {opcode, {Bools({1, 3}), Bools({4, 1})}, {Bools({5, 5})}, kOutput},
    });
  }
}

TEST(BinarySupportTest, Comparisons) {
  // An unknown dimension fits what the other operands say: {kAny, 3} with {1, 3} may give {2, 3}.
  // It doesn't override a known one, so {kAny, 1} with {2, 3} can't give {5, 3}.
  constexpr uint32_t kAny = kDynamicDimension;
  // The result type is Bool whatever the inputs are; the same tensor also serves as a pair of Bool
  // inputs.
  const Tensor_V2_0 a = I8({2, 3}), result = Bools({2, 3});
  const Tensor_V2_0 u8 = MakeTensor(Type::UInt8, {2, 3}, 0.5f, 0);
  // One zero scale beside a scale of 0.5 is accepted, two zero scales are not.
  const Tensor_V2_0 i32 = MakeTensor(Type::Int32, {2, 3}), zero = I8({2, 3}, 0);
  const Tensor_V2_0 several = WithScales(a, {0.5f, 0.25f, 0.5f});
  const Tensor_V2_0 alike = WithScales(a, {0.5f, 0.5f}), plain = MakeTensor(Type::Int8, {2, 3});
  // The four opcodes give the same answers except for inputs of different types, where NOT_EQUAL
  // has its own wording.
  for (const BuiltinOperator opcode : {EQUAL, NOT_EQUAL, GREATER_EQUAL, LESS_EQUAL}) {
    Check({
        {opcode, {a, a}, {result}, ""},
        {opcode, {i32, i32}, {result}, ""},
        {opcode, {result, result}, {result}, ""},
        {opcode, {a, F16({2, 3})}, {result}, "Input data type(Float16) is not supported!"},
        {opcode, {a, a}, {a}, "Output data type(Int8) is not supported!"},
        {opcode,
         {a, u8},
         {result},
         opcode == NOT_EQUAL ? "Only support casting to the same type"
                             : "Only support using the same type inputs"},
        {opcode,
         {I8({2, 131073}), I8({2, 1})},
         {result},
         "Dim 1 of Input 0(131073) is not between 1 and 131072"},
        {opcode,
         {I8({1, 2, 3}), a},
         {Bools({1, 2, 3})},
         "Input shape1(2x3) is not equal to output shape0(1x2x3)"},
        {opcode, {a, MakeTensor(Type::Int8, {3})}, {result}, "Input 1 has no scale"},
        {opcode, {zero, zero}, {result}, "Input scales can't be brought together"},
        {opcode,
         {a, MakeTensor(Type::Int8, {2, 3}, 0.5f, std::numeric_limits<int32_t>::min())},
         {result},
         "Input 1 zero point(-2147483648) is not between -2147483647 and 2147483647"},
        {opcode, {zero, a}, {result}, ""},
        {opcode, {a, I8({2, 3}, -1)}, {result}, "Input 1 scale(-1) is negative"},
        {opcode, {plain, plain}, {result}, ""},
        {opcode, {several, a}, {result}, kSeveral},
        {opcode, {alike, a}, {result}, ""},
        {opcode, {several, several}, {result}, ""},
        {opcode, {a, I8({1, 3})}, {Bools({7, 7})}, kOutput},
        {opcode, {a, I8({1, 4})}, {result}, kInputs},
        {opcode, {I8({4, kAny}), I8({4, kAny})}, {Bools({4, kAny})}, ""},
        {opcode, {I8({kAny, 3}), I8({1, 3})}, {result}, ""},
        {opcode, {I8({kAny, 1}), a}, {Bools({5, 3})}, kOutput},
    });
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
