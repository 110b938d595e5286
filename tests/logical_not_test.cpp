/*
 * Drives the LOGICAL_NOT operator through a fake host: a description is checked for support,
 * created, asked for its tile information and then turned into a launch. The launch comes back as
 * text with its program, sizes and arguments, which the tests compare word for word. Later tests
 * look at the log and at what happens when the runtime refuses a kernel argument.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

TEST(LogicalNotTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 a = Bools({1, 2, 3, 4});
  // An empty reason means the description is accepted. Five dimensions get a different text once
  // one of them is dynamic, and 0x80000000 is printed as a signed number. Dynamic sizes that agree
  // on both sides pass.
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{a}, {a}, ""},
      {{a, a}, {a}, "Input number(2) is not supported!"},
      {{a}, {}, "Output number(0) is not supported!"},
      {{Bools({2, 1, 1, 1, 1})}, {a}, "Input 0 can't be computed using this Op"},
      {{Bools({kDynamicDimension, 1, 1, 1, 1})}, {a}, "Input shape dimension(5) is not supported!"},
      {{MakeTensor(Type::Int8, {4})}, {a}, "Input data type(Int8) is not supported!"},
      {{a}, {MakeTensor(Type::Int8, {4})}, "Output data type(Int8) is not supported!"},
      {{Bools({4, 0})}, {a}, "Dim 1 of Input 0(0) is not between 1 and 131072"},
      {{a}, {Bools({0x80000000})}, "Dim 0 of Output 0(-2147483648) is not between 1 and 131072"},
      {{a}, {Bools({1, 2, 3, 5})}, "Input shape0(1x2x3x4) is not equal to output shape0(1x2x3x5)"},
      {{Bools({4, kDynamicDimension})}, {Bools({4, kDynamicDimension})}, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(LOGICAL_NOT, c.inputs, c.outputs)), c.reason);
  }
}

TEST(LogicalNotTest, TilesHoldAllBatchesAndChannels) {
  // From three dimensions on, the smallest tile keeps the batches and channels and cuts the rest
  // to 1, with the cut starting at the first dimension after the batches. Shorter shapes shrink to
  // ones and have no axis, hence -1. A dynamic dimension stays dynamic.
  const struct {
    Dims shape, basic;
    int axis;
  } cases[] = {
      {{2, 5, 7, 3}, {2, 1, 1, 3}, 1},
      {{5, 7, 3}, {1, 1, 3}, 0},
      {{7, 3}, {1, 1}, -1},
      {{9}, {1}, -1},
      {{2, kDynamicDimension, 7, 3}, {2, kDynamicDimension, 1, 3}, 1},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Describe(LOGICAL_NOT, {Bools(c.shape)}, {Bools(c.shape)}));
    EXPECT_EQ(host.GetFusionInfo().type, 1);
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, 1);
    EXPECT_EQ(info.data_format, 1);
    EXPECT_EQ(info.tile_axis, c.axis);
    ASSERT_EQ(info.basic_tile_shape.size(), 1u);
    EXPECT_EQ(info.basic_tile_shape[0].dims, c.basic);
  }
}

TEST(LogicalNotTest, TheKernelRunsInL1) {
  Host host;
  host.Create(Describe(LOGICAL_NOT, {Bools({4, 6, 8, 30})}, {Bools({4, 6, 8, 30})}));
  // Arguments run from the innermost dimension outwards. The input's starts are its negated
  // padding (-5, -2, -1, 0) and its strides come from the pitch: 31, 31 * 6 = 186, 186 * 4 = 744.
  // The Q6 in the launch name is the tile's number, row by row: 1 * 4 + 2 = 6.
  Tile tile{.inputs = {{kL1, {2, 3, 4, 20}, {2, 4, 6, 31}, {0, 1, 2, 5}}},
            .outputs = {{kL1, {2, 3, 4, 20}, {2, 3, 4, 32}, {0, 0, 0, 8}}},
            .id = {1, 2},
            .count = {3, 4}};
  EXPECT_EQ(host.Generate(tile),
            "launch _kernel_nn_LogicalNot_output_s0_b_bx___block_id_x_597850_nn_LogicalNot_L1_bin:"
            "_kernel_nn_LogicalNot_output_s0_b_bx___block_id_x_597850 64x1x1/64x1x1 "
            "\"_kernel_nn_logicalnot_output_s0_b_bx___block_id_x_597850_L3_Q6\" after 0\n"
            "  buffer in0+0, buffer out0+0, " +
                Word(-5) + ", " + Word(-2) + ", " + Word(-1) +
                ", u32 0, u32 31, u32 186, u32 744, u32 20, u32 4, u32 3, u32 2, " + Word(-8) +
                ", u32 0, u32 0, u32 0, u32 32, u32 128, u32 384, local 1, u32 0, u32 0, u32 0\n");

  KeptLog log(3);
  // One operand at a time moves to DRAM and back again, so both mixed placements are met. They
  // launch an empty kernel and log an error instead of being refused.
  for (Operand* elsewhere : {&tile.inputs[0], &tile.outputs[0]}) {
    elsewhere->kind = kDram;
    EXPECT_EQ(host.Generate(tile), "launch empty_test_bin:empty 1x1x1/1x1x1 after 0\n");
    EXPECT_EQ(log.TakeWithoutProgram(),
              "ERROR: [Halide] Unsupported build combination! Run empty kernel!\n");
    elsewhere->kind = kL1;
  }
}

// The kernel's last arguments have no names.
TEST(LogicalNotTest, TheLogEndsWithTheNamedArguments) {
  Host host;
  host.Create(Describe(LOGICAL_NOT, {Bools({8})}, {Bools({8})}));
  KeptLog log(1);
  host.Generate({.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}});
  EXPECT_THAT(log.Take(),
              testing::HasSubstr("kernel_0: argument _output_stride_3 = 8\nDEBUG: clFlags = "));
}

TEST(LogicalNotTest, AProgramMayDoWithoutTheLastArgumentsAlone) {
  Host host;
  host.Create(Describe(LOGICAL_NOT, {Bools({8})}, {Bools({8})}));
  const Tile tile{.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}};
  // Counting from 0, argument 20 is the local memory and 23 the last number. Losing 23 still gives
  // a launch, losing 20 ends the process.
  zelk_platform::RefuseNext("clSetKernelArg", -50, 23);
  EXPECT_THAT(host.Generate(tile), testing::StartsWith("launch _kernel_nn_LogicalNot"));
  // The refusal is set up inside the death statement, so it touches the child process alone. The
  // extra parentheses keep the macro from splitting at the comma.
  EXPECT_DEATH((zelk_platform::RefuseNext("clSetKernelArg", -50, 20), host.Generate(tile)),
               "GenKernels: setArg for shared memory fail, err: -50");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
