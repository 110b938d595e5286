// SUM and MEAN.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::HasSubstr;
using Axes = std::vector<int32_t>;

// The axes live as long as this.
struct Reduction {
  BuiltinOperator opcode = MEAN;
  Tensor_V2_0 input, output;
  // By default the innermost dimension is reduced, so a case that lists no axes takes 4x8 to 4.
  Axes axes = {-1};

  ZelkOpInfo_V2_0 Describe() const {
    // An empty list of axes gives a constant of shape 0, and the support check refuses it for that
    // dimension.
    const auto count = static_cast<uint32_t>(axes.size());
    return test::Describe(opcode, {input, MakeConstant(Type::Int32, {count}, axes)}, {output});
  }
};

// An empty reason means that the operator is accepted. A reduced dimension may have at most 65535
// elements, while one that stays may be longer: 4x65536 is refused over axis 1, 8x65536 passes
// over axis 0. The multiplier is the input scale over the output scale, divided for a mean by the
// number of reduced elements: 0.5 / (8 * 0.03125) is 2, which is too much.
TEST(ReduceMathTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 rows = U8({4, 8}), row = U8({4});
  const Tensor_V2_0 i8 = MakeTensor(Type::Int8, {4}, 1, 0), i16 = MakeTensor(Type::Int16, {4, 8});
  // A tensor with a scale but no zero point has to pass.
  Tensor_V2_0 scale_only = rows;
  scale_only.quant_params.zero_point.clear();
  // Different shapes end in this one reason: a reduced dimension of 1, axis 2 of a tensor with
  // only two dimensions, a reduced dimension of unknown size, and 65535 * 65535 elements, whose
  // product 4294836225 is past the signed 32-bit range.
  const char* const kTooFew = "[VLX NN] ReduceMath::IsSupported: reduced element number should > 1";
  const struct {
    Reduction reduction;
    const char* reason;
  } cases[] = {
      {{MEAN, rows, row}, ""},
      {{SUM, U8({2, 3}), U8({2}, 1)}, ""},
      {{MEAN, U8({2, 3, 4}), U8({2, 3, 1})}, ""},
      {{MEAN, rows, row, {1, -1, 1, 63}}, ""},
      {{MEAN, scale_only, row}, ""},
      {{MEAN, U8({kDynamicDimension, 8}), U8({kDynamicDimension})}, ""},
      {{MEAN, U8({}), row}, "Input shape dimension(0) is not supported!"},
      {{MEAN, rows, U8({})}, "Output shape dimension(0) is not supported!"},
      {{MEAN, i16, row}, "Input data type(Int16) is not supported!"},
      {{MEAN, rows, i16}, "Output data type(Int16) is not supported!"},
      {{MEAN, rows, i8}, "Input data type is not equal to output data type"},
      {{MEAN, U8({0, 8}), row}, "Dim 0 of Input 0(0) is not between 1 and 131072"},
      {{MEAN, rows, row, {}}, "Dim 0 of Input 1(0) is not between 1 and 131072"},
      {{MEAN, rows, U8({131073})}, "Dim 0 of Output 0(131073) is not between 1 and 131072"},
      {{MEAN, rows, row, {64}}, "axis(64) is not between -2 and 63"},
      {{MEAN, rows, row, {-3}}, "axis(-3) is not between -2 and 63"},
      {{MEAN, U8({1, 8}), U8({8}), {0}}, kTooFew},
      {{MEAN, rows, rows, {2}}, kTooFew},
      {{MEAN, U8({4, kDynamicDimension}), row}, kTooFew},
      {{MEAN, U8({65535, 65535}), U8({1, 1}), {0, 1}}, kTooFew},
      {{MEAN, U8({2, 3, 4}), U8({6})}, "Output shape dimension(1) is not supported!"},
      {{MEAN, U8({4, 65536}), row}, "Dim 1 of Input 0(65536) is not between 1 and 65535"},
      {{MEAN, U8({8, 65536}), U8({65536}), {0}}, ""},
      {{MEAN, rows, MakeTensor(Type::UInt8, {4})}, "Output 0 has no scale"},
      {{MEAN, rows, U8({4}, 0)}, "Output 0 scale is 0"},
      {{MEAN, rows, U8({4}, 1, -1)}, "Output 0 zero point(-1) is not between 0 and 255"},
      {{SUM, rows, row}, "The multiplier of the sum(1) is not between 0 and 1"},
      {{MEAN, rows, U8({4}, 0.03125f)}, "The multiplier of the sum(2) is not between 0 and 1"},
      {{SUM, U8({4, 8}, 0), row}, "The multiplier of the sum(0) is not between 0 and 1"},
  };
  for (const auto& c : cases) EXPECT_EQ(Host::Refusal(c.reduction.Describe()), c.reason);

  // Only the log tells what is wrong with the shape of an output.
  const Reduction wrong{MEAN, U8({2, 3, 4}), U8({2, 3, 4})};
  KeptLog log(1);
  // A refusal that gives no text reads differently from the empty string of an accepted operator.
  // The rank of 3 would do, but 2x3x4 reduced over its last axis leaves 2x3 or 2x3x1.
  EXPECT_EQ(Host::Refusal(wrong.Describe()), "no reason");
  EXPECT_THAT(log.Take(),
              HasSubstr("[VLX NN] ReduceMath::IsSupported: inappropriate output shape."));
}

// One or two reduced dimensions lie whole in a tile. With three of four reduced, the tile instead
// holds the dimension that stays whole, as in 3x1x1x300 for config 7, and the sums have to be
// gathered across tiles.
TEST(ReduceMathTest, BasicTilesFollowTheReducedDimensions) {
  // For the reduced dimensions as bits, the innermost lowest, from 1 on.
  const std::pair<Dims, std::vector<const char*>> tiles[] = {
      {{300}, {"300"}},
      {{5, 300}, {"1x300", "5x256", "5x300"}},
      {{4, 5, 300}, {"1x1x300", "1x5x256", "1x5x300", "4x1x256", "4x1x300", "4x5x256", "1x1x300"}},
      {{3, 4, 5, 300},
       {"1x1x5x300", "1x1x5x300", "1x1x5x300", "1x4x1x300", "1x4x1x300", "1x4x5x256", "3x1x1x300",
        "3x1x1x300", "3x1x1x300", "3x1x5x256", "1x4x1x300", "3x4x1x256", "1x1x5x300", "1x1x5x300",
        "1x1x5x300"}},
  };
  for (const auto& [dims, expected] : tiles) {
    // Config 0 would reduce nothing, so counting starts at 1 and the expected tile stands at
    // config - 1. For 3x4x5x300, config 11 is 1011 in binary and reduces axes 0, 2 and 3.
    for (size_t config = 1; config <= expected.size(); ++config) {
      Reduction reduction{MEAN, U8(dims), U8(dims), {}};
      for (size_t axis = 0; axis < dims.size(); ++axis) {
        // Axis 0 belongs to the highest bit: for 5x300, config 2 selects axis 0 and config 1
        // selects axis 1.
        if ((config >> (dims.size() - 1 - axis) & 1) == 0) continue;
        reduction.axes.push_back(static_cast<int32_t>(axis));
        // The output keeps its rank, with a 1 for each reduced dimension.
        reduction.output.shape.dims[axis] = 1;
      }
      Host host;
      host.Create(reduction.Describe());
      const TileInfo_V2_0 info = host.GetTileInfo();
      EXPECT_EQ(info.type, kBasicTiles);
      EXPECT_EQ(info.data_format, kChannelsLast);
      // Has to hold before the two tiles are indexed below, so a failure ends the test here.
      ASSERT_EQ(info.basic_tile_shape.size(), 2u);
      EXPECT_EQ(info.basic_tile_shape[0].DebugStr(), expected[config - 1]) << config;
      // The second tile covers the whole list of axes.
      EXPECT_EQ(info.basic_tile_shape[1].DebugStr(), std::to_string(reduction.axes.size()));
    }
  }
}

// A reduced dimension drops out of the tile's shape and offset, or becomes 1 at offset 0 where the
// output keeps it. Here accTemp gets a size only from three reduced dimensions on, four bytes for
// each sum: 9 * 4 is 36 for nine results, and a single result takes 4.
TEST(ReduceMathTest, OutputTilesAndTheMemoryForSums) {
  const struct {
    Dims input, output;
    Axes axes;
    ShapeOffset tile;
    const char *shape, *offset, *request;
  } cases[] = {
      {{6, 9}, {1, 9}, {0}, At({1, 9}, {4, 2}), "1x9", "0x2", "accTemp 1 0\n"},
      {{6, 9}, {9}, {0}, At({6, 4}, {0, 5}), "4", "5", "accTemp 1 0\n"},
      {{6, 9}, {1}, {0, 1}, At({6, 4}, {0, 5}), "1", "0", "accTemp 1 0\n"},
      {{2, 6, 9, 5}, {2, 5}, {1, 2}, At({1, 6, 9, 3}, {1, 0, 0, 2}), "1x3", "1x2", "accTemp 1 0\n"},
      {{2, 6, 9, 5}, {9}, {0, 1, 3}, At({1, 1, 9, 5}, {1, 3, 0, 0}), "9", "0", "accTemp 1 36\n"},
      {{2, 6, 9, 5},
       {1, 1, 1, 1},
       {0, 1, 2, 3},
       At({1, 1, 9, 5}, {1, 3, 0, 0}),
       "1x1x1x1",
       "0x0x0x0",
       "accTemp 1 4\n"},
  };
  for (const auto& c : cases) {
    const Reduction reduction{MEAN, U8(c.input), U8(c.output), c.axes};
    Host host;
    host.Create(reduction.Describe());
    EXPECT_EQ(host.GetFusionInfo().type, kTileFusion);
    const std::vector<ShapeOffset> outputs = host.GetOutputShapeOffset({c.tile});
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].first.DebugStr(), c.shape);
    EXPECT_EQ(Shape_V2_0{{outputs[0].second.offsets}}.DebugStr(), c.offset);
    // The request succeeds for a size of 0 too, so a caller need not tell the cases apart.
    EXPECT_TRUE(host.RequestInternalMemory({}));
    EXPECT_EQ(host.requests, c.request);
  }

  // An output with more dimensions than the input is logged as an error, yet a shape still comes
  // back: that of the whole output, 6x1x1, although the tile has two rows.
  const Reduction longer{MEAN, U8({6, 9}), U8({6, 1, 1})};
  Host host;
  host.Create(longer.Describe());
  KeptLog log(4);
  EXPECT_EQ(host.GetOutputShapeOffset({At({2, 9}, {2, 0})})[0].first.DebugStr(), "6x1x1");
  EXPECT_EQ(log.Take(), "ERROR: outputDims: 3should be <= inputDims: 2\n");
}

// The tile of rank 5 is matched to the input of rank 4 from the inside, so its leading 1 is
// dropped. What remains, 1x2x6x8 at 2x1x0x0, loses its last dimension to the mean.
TEST(ReduceMathTest, TilesMayHaveMoreOuterDimensions) {
  const Reduction mean{MEAN, U8({3, 4, 6, 8}), U8({3, 4, 6}), {-1}};
  Host host;
  host.Create(mean.Describe());
  const std::vector<ShapeOffset> outputs =
      host.GetOutputShapeOffset({At({1, 1, 2, 6, 8}, {0, 2, 1, 0, 0})});
  ASSERT_EQ(outputs.size(), 1u);
  EXPECT_EQ(outputs[0].first.DebugStr(), "1x2x6");
  EXPECT_EQ(Shape_V2_0{{outputs[0].second.offsets}}.DebugStr(), "2x1x0");
}

// The program's name tells where the operands and the accumulator lie, and L2 counts as dram in
// it, as the last two placements show. The element type changes only u8 to i8 in the name.
TEST(ReduceMathTest, EachPlacementHasItsProgram) {
  const struct {
    MemoryType operands, accumulator;
    const char *program, *buffers, *accumulator_buffer;
  } placements[] = {
      {kL1, kL1, "_l1", "in0.fast+0, buffer out0.fast+0, ", "accTemp.fast+0, "},
      {kL1, kDram, "_l1_tmp_dram", "in0.fast+0, buffer out0.fast+0, ", "accTemp+0, "},
      {kL2, kL1, "_dram_tmp_l1", "in0+0, buffer out0+0, ", "accTemp.fast+0, "},
      {kDram, kL2, "_dram", "in0+0, buffer out0+0, ", "accTemp+0, "},
  };
  for (const Type type : {Type::UInt8, Type::Int8}) {
    // 2 * 3 * 200 elements of 1/2 make one of 1: the multiplier is 1/2400.
    const Reduction reduction{
        MEAN, MakeTensor(type, {2, 5, 3, 200}, 0.5f, 7), MakeTensor(type, {5}, 1, 9), {0, 2, 3}};
    for (const auto& p : placements) {
      Host host;
      host.placed["accTemp"] = p.accumulator;
      host.Create(reduction.Describe());
      // With three reduced dimensions the kernel cannot be generated before this request.
      ASSERT_TRUE(host.RequestInternalMemory({}));
      // The pitch of 1x5x2x256 gives the steps between elements: 1, 256, 2 * 256 = 512 and 5 * 512
      // = 2560. Position 0, 1, 2 among 1x2x3 tiles is number 5 counted row by row, which matches
      // the Q5 in the kernel's label.
      const Tile tile{{{p.operands, {1, 5, 1, 200}, {1, 5, 2, 256}}},
                      {{p.operands, {5}, {8}}},
                      {0, 1, 2},
                      {1, 2, 3}};
      // The u16 11 holds axes 0, 2 and 3 as bits, the innermost lowest. Sizes are packed in pairs
      // with the first in the low half: 327681 is 5 * 65536 + 1. At the end, 1832519424 / 2^31 is
      // about 0.8533, and shifting that right by 11 more gives 1/2400.
      EXPECT_EQ(host.Generate(tile),
                std::string("launch reduce_math_") + (type == Type::Int8 ? "i8" : "u8") +
                    p.program +
                    "_hwrequant_bin:reduce_math 256/64 \"reducemath_L3_Q5\" after 0\n"
                    "  buffer " +
                    p.buffers +
                    // minus 1200 * 7; then 1x5x1x200 and 1x5x1x1 of 16 bits each
                    "u16 11, " + Word(-8400) +
                    ", u8 9, {327681 13107201 327681 65537 "
                    "2560 512 256 1 8 1 1 1}, u16 0, u16 72, u8 1, "
                    "buffer " +
                    p.accumulator_buffer + "u8 1, u8 0, u32 1832519424, u8 11\n");
    }
  }
}

// The request is made but has size 0, so the accumulator is passed as a null buffer. The program
// is then the one named for an accumulator in dram, even with both operands in L1.
TEST(ReduceMathTest, OneOrTwoReducedDimensionsNeedNoMemory) {
  const Reduction mean{MEAN, U8({4, 300}), U8({4, 1}), {1}};
  Host host;
  host.Create(mean.Describe());
  ASSERT_TRUE(host.RequestInternalMemory({}));
  EXPECT_THAT(host.Generate(Tile{{{kL1, {2, 300}}}, {{kL1, {2, 1}}}}),
              testing::AllOf(HasSubstr("reduce_math_u8_l1_tmp_dram_hwrequant_bin"),
                             HasSubstr("u16 1, u16 44, u8 0, buffer null, u8 0, u8 0, ")));
}

// A tile of 1x1x8 holds 8 of the 160 elements that make the mean, so partial sums must outlast a
// single kernel. The refusal before the request leaves the operator usable: the same tile succeeds
// after it.
TEST(ReduceMathTest, SumsAcrossTilesNeedTheirMemory) {
  const Reduction mean{MEAN, U8({4, 5, 8}), U8({1}), {0, 1, 2}};
  const Tile tile{{{kL1, {1, 1, 8}}}, {{kL1, {1}}}};
  Host host;
  host.Create(mean.Describe());
  KeptLog log(4);
  EXPECT_EQ(host.Generate(tile), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] ReduceMath::GenKernels: there is no memory for sums across tiles\n");
  ASSERT_TRUE(host.RequestInternalMemory({}));
  EXPECT_THAT(host.Generate(tile), HasSubstr("buffer accTemp.fast+0"));
}

// An input in L1 with an output in L2 has no program. The tile is not refused; an empty kernel is
// launched in its place and the log reports an error.
TEST(ReduceMathTest, WithoutAProgramTheEmptyKernelRuns) {
  const Tile tile{{{kL1, {4, 8}}}, {{kL2, {4}}}};
  const std::string empty = "launch empty_test_bin:empty 256/64 \"reducemath_L3_Q0\" after 0\n";
  const Reduction mean{MEAN, U8({4, 8}), U8({4})};
  Host host;
  host.Create(mean.Describe());
  KeptLog log(1);
  EXPECT_EQ(host.Generate(tile), empty);
  EXPECT_THAT(
      log.Take(),
      HasSubstr("ERROR: [VLX NN] ReduceMath::no suitable prebuilt kernel, run empty kernel!"));
  // The same tile again yields the same launch, and the log shows that the existing kernel was
  // found.
  EXPECT_EQ(host.Generate(tile), empty);
  EXPECT_THAT(log.Take(), HasSubstr("[VLX NN] ReduceMath::kernel with same arg already exist\n"));
}

TEST(ReduceMathTest, BuildOptionsShowInTheLog) {
  const Reduction mean{MEAN, U8({4, 5, 8}), U8({1}), {0, 1, 2}};
  Host host;
  host.Create(mean.Describe());
  // The options name an address space for the accumulator, so its memory has to be there before
  // the kernel is generated.
  host.RequestInternalMemory({});
  KeptLog log(1);
  host.Generate(Tile{{{kL1, {1, 1, 8}}}, {{kL1, {1}}}});
  EXPECT_THAT(log.Take(),
              HasSubstr("[VLX NN] ReduceMath::flag: -cl-restrict-access"
                        " -DADDR_SPACE_SRC=__fast_global"
                        " -DUREG_SRC_SPACE=uni_fast_global_uchar_ptr_t"
                        " -DADDR_SPACE_DST=__fast_global"
                        " -DUREG_DST_SPACE=uni_fast_global_uchar_ptr_t"
                        " -DUREG_SRC_SPACE_US=uni_fast_global_ushort_ptr_t"
                        " -DUREG_DST_SPACE_US=uni_fast_global_ushort_ptr_t -DASYM_U8"
                        " -DUREG_ACC_SPACE=uni_fast_global_int_ptr_t"
                        " -DADDR_SPACE_ACC=__fast_global -DNEED_RESCALE -DHW_REQUANT\n"));
}

TEST(ReduceMathTest, RefusedArgumentsEndTheProcess) {
  const Reduction mean{MEAN, U8({4, 8}), U8({4})};
  Host host;
  host.Create(mean.Describe());
  // Arguments 2 to 8 share one message, so both ends of that range are tried. Argument 13 is the
  // last one. The parentheses are escaped because the text is matched as a regular expression.
  const std::pair<int, const char*> texts[] = {
      {0, "setArg\\(0\\)"},   {1, "setArg\\(1\\)"}, {2, "setArg\\(2~8\\)"},
      {8, "setArg\\(2~8\\)"}, {9, "DO_ACC setArg"}, {13, "Requant method setArg"}};
  for (const auto& [index, text] : texts) {
    // The statement runs in a child process, so the refusal armed there does not reach the next
    // round and one host serves them all. The outer parentheses keep the commas in the braces from
    // splitting the macro's arguments.
    EXPECT_DEATH((zelk_platform::RefuseNext("clSetKernelArg", -50, index),
                  host.Generate(Tile{{{kL1, {4, 8}}}, {{kL1, {4}}}})),
                 std::string("ReduceMath::GenKernels: ") + text + " fail, err: -50");
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
