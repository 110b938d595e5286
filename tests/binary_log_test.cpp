// What the log shows of the operators with two inputs on generated kernels, where it differs from
// Add's.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstddef>

#include "tests/binary_description.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// A description may say that it is a custom operator's, and then has options.
TEST(BinaryLogTest, ComparisonsShowTheirStrideOptions) {
  const ZelkOpInfo_V2_0 info = DescribeCustom(
      "", {MakeTensor(Type::Int32, {4, 1}), MakeTensor(Type::Int32, {5})},
      {MakeTensor(Type::Bool, {4, 5})},
      R"({"input1_stride0": 2.5, "input1_stride3": -1, "input2_stride1": 7, "input2_stride4": 1})");
  flatbuf::ZelkOpSerializer serializer;
  alignas(std::max_align_t) std::byte memory[4096];
  OperatorAllocator allocator = [&](size_t size) {
    return size <= sizeof memory ? memory : nullptr;
  };
  ZelkContext* context = nullptr;
  ASSERT_TRUE(OpApiV2_createZelkOp(static_cast<uint32_t>(LESS_EQUAL), "",
                                   serializer.SerializeZelkOpInfo(info), nullptr, &context, 0,
                                   &allocator));
  KeptLog log(1);
  EXPECT_TRUE(OpApiV2_initialize(context, 0));
  EXPECT_THAT(log.Take(), EndsWith(R"(
DEBUG: [Halide] Get Custom Option for Initialize: input1_stride3 = -1
DEBUG: [Halide] Get Custom Option for Initialize: input2_stride1 = 7
DEBUG: [Halide] LessEqual::_input1_stride0 = 0
DEBUG: [Halide] LessEqual::_input1_stride1 = 0
DEBUG: [Halide] LessEqual::_input1_stride2 = 0
DEBUG: [Halide] LessEqual::_input1_stride3 = -1
DEBUG: [Halide] LessEqual::_input2_stride0 = 0
DEBUG: [Halide] LessEqual::_input2_stride1 = 7
DEBUG: [Halide] LessEqual::_input2_stride2 = 0
DEBUG: [Halide] LessEqual::_input2_stride3 = 0
DEBUG: [Halide] LessEqual::Initialize: _input1_bc[0] = 1
DEBUG: [Halide] LessEqual::Initialize: _input1_bc[1] = 0
DEBUG: [Halide] LessEqual::Initialize: _input1_bc[2] = 0
DEBUG: [Halide] LessEqual::Initialize: _input1_bc[3] = 0
DEBUG: [Halide] LessEqual::Initialize: _input2_bc[0] = 0
DEBUG: [Halide] LessEqual::Initialize: _input2_bc[1] = 1
DEBUG: [Halide] LessEqual::Initialize: _input2_bc[2] = 0
DEBUG: [Halide] LessEqual::Initialize: _input2_bc[3] = 0
DEBUG: [Halide] LessEqual::Initialize: broadcast = 1
)"));
  OpApiV2_destroyContext(context);
}

TEST(BinaryLogTest, ComparisonsShowTheirValuesBehindTheTile) {
  Host host;
  host.Create(Describe(
      LESS_EQUAL, {MakeTensor(Type::Int8, {4, 8}, 0.5f, 3), MakeTensor(Type::Int8, {8}, 1, -2)},
      {MakeTensor(Type::Bool, {4, 8})}));
  KeptLog log(1);
  host.Generate({.inputs = {{kL1, {4, 8}}, {kL1, {8}}}, .outputs = {{kL1, {4, 8}}}});
  const std::string lines = log.Take();
  EXPECT_THAT(
      lines, StartsWith("DEBUG: [Halide] LessEqual::GenKernels: [0/1]\nDEBUG: Original tilejob: "));
  EXPECT_THAT(lines, HasSubstr(R"(
DEBUG: [Halide] LessEqual::_input1_offset_32 = -3
DEBUG: [Halide] LessEqual::_input1_multiplier_32 = 1073741824
DEBUG: [Halide] LessEqual::_input1_shift_32 = 1
DEBUG: [Halide] LessEqual::_input2_offset_32 = 2
DEBUG: [Halide] LessEqual::_input2_multiplier_32 = 1073741824
DEBUG: [Halide] LessEqual::_input2_shift_32 = 0
DEBUG: [Halide] LessEqual::_input1_stride[0] = 1
DEBUG: [Halide] LessEqual::_input1_stride[1] = 8
DEBUG: [Halide] LessEqual::_input1_stride[2] = 32
DEBUG: [Halide] LessEqual::_input1_stride[3] = 32
DEBUG: [Halide] LessEqual::_input2_stride[0] = 1
DEBUG: [Halide] LessEqual::_input2_stride[1] = 0
DEBUG: [Halide] LessEqual::_input2_stride[2] = 8
DEBUG: [Halide] LessEqual::_input2_stride[3] = 8
DEBUG: [Halide] kernel_0: _kernel_nn_lessequal_int8_t_true_output_s0_b_bx___block_id_x_0915a3
)"));
}

// Where the empty kernel runs, it has the size of the kernel that it replaces for Div alone.
TEST(BinaryLogTest, TheWorkSizeIsThatOfTheKernelThatRuns) {
  for (const auto& [opcode, type] : {std::pair(MAXIMUM, Type::Int8), {DIV, Type::Float16}}) {
    const Tensor_V2_0 tensor = MakeTensor(type, {8});
    Host host;
    host.Create(Describe(opcode, {tensor, tensor}, {tensor}));
    KeptLog log(1);
    EXPECT_THAT(host.Generate({.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kDram, {8}}}}),
                StartsWith("launch empty_test_bin:empty "));
    EXPECT_EQ(log.Take().find("global_dim=64x1x1") != std::string::npos, opcode == DIV);
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
