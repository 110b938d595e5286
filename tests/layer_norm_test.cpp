/*
 * Tests LAYER_NORM over the last axis, from the support check to the arguments of the launched
 * kernel. The fixture describes operators whose gamma and beta, inputs 2 and 3, have one value for
 * each channel, and passes the address of its options along. A Host creates the operators and
 * renders launches as text, while a KeptLog collects errors. The kernels take their dimensions as
 * u16, which explains the limits on channels and tiles, and the placement of the four buffers
 * decides which program runs. Most bad tiles end in a refusal, but an argument that the runtime
 * rejects ends the process, so that case needs death tests.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::HasSubstr;

class LayerNormTest : public testing::Test {
 protected:
  // The value comes back as the first number after the buffers in a launch.
  LayerNormTest() { options_.mEpsilon = 0.00001f; }

  // Along the last axis.
  ZelkOpInfo_V2_0 Describe(TensorDataType type, const Dims& dims) {
    // Static, because the description that is returned may still refer to the value after this
    // call.
    static const std::vector<int32_t> last = {-1};
    const Tensor_V2_0 tensor = MakeTensor(type, dims), scales = MakeTensor(type, {dims.back()});
    return test::Describe(LAYER_NORM, {tensor, MakeConstant(Int32, {1}, last), scales, scales},
                          {tensor}, &options_);
  }

  // Descriptions hold its address. It is declared before host_ and so destroyed after it, and the
  // host's operators never outlive it.
  LayerNormOptions options_;
  Host host_;
};

TEST_F(LayerNormTest, ReasonsOfTheSupportCheck) {
  // For three dimensions 2 and -1 both mean the last axis and are accepted; 1 and -2 both mean the
  // one before it and are refused.
  const std::vector<int32_t> axes = {2, -1, 1, -2};
  const auto axis = [&](size_t i) {
    Tensor_V2_0 tensor = MakeConstant(Int32, {1}, axes);
    // Points the tensor at a single element of axes, which therefore has to live as long as the
    // tensors do.
    tensor.data = &axes[i];
    return tensor;
  };
  const Tensor_V2_0 rows = F32({1, 128, 768}), c = F32({768}), last = axis(0);
  Tensor_V2_0 short_axis = last, changing_axis = last;
  // Each copy spoils one property: three bytes are too few for an int32_t, and a lifetime of 0
  // marks a value that is not constant.
  short_axis.data_size = 3;
  changing_axis.lifetime = 0;
  const char* const kTypesDiffer = "Input data type is not equal to output data type";
  const char* const kNoAxis = "Input 1 is no constant axis";
  // Gamma and beta may be longer than the channels, as the 800 values for 768 show, but not
  // shorter: neither 767 nor a single value to be repeated is accepted.
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{rows, last, c, c}, {rows}, ""},
      {{rows, axis(1), c, F32({800})}, {rows}, ""},
      {{rows, c, c}, {rows}, "Input number(3) is not supported!"},
      {{rows, last, c, c}, {rows, rows}, "Output number(2) is not supported!"},
      {{F32({128, 768}), last, c, c}, {rows}, "Input shape dimension(2) is not supported!"},
      {{rows, F32({}), c, c}, {rows}, "Input shape dimension(0) is not supported!"},
      {{rows, last, F32({1, 768}), c}, {rows}, "Input shape dimension(2) is not supported!"},
      {{rows, last, c, rows}, {rows}, "Input shape dimension(3) is not supported!"},
      {{rows, last, c, c}, {F32({1, 1, 1, 1, 1})}, "Output shape dimension(5) is not supported!"},
      {{MakeTensor(Int8, {1, 1, 1}), last, c, c},
       {rows},
       "Input data type(Int8) is not supported!"},
      {{rows, last, c, c},
       {MakeTensor(Int8, {1, 1, 1})},
       "Output data type(Int8) is not supported!"},
      {{rows, last, c, c}, {MakeTensor(Float16, {1, 128, 768})}, kTypesDiffer},
      {{rows, last, MakeTensor(Float16, {768}), c}, {rows}, kTypesDiffer},
      {{rows, last, c, MakeTensor(Float16, {768})}, {rows}, kTypesDiffer},
      {{F32({2, 4, 8, 0}), last, c, c}, {rows}, "Dim 3 of Input 0(0) is not between 1 and 131072"},
      {{rows, MakeTensor(Int32, {0}), c, c},
       {rows},
       "Dim 0 of Input 1(0) is not between 1 and 131072"},
      {{rows, last, c, F32({131073})},
       {rows},
       "Dim 0 of Input 3(131073) is not between 1 and 131072"},
      {{rows, last, c, c},
       {F32({1, 128, 769})},
       "Input shape0(1x128x768) is not equal to output shape0(1x128x769)"},
      {{rows, axis(2), c, c}, {rows}, "axis(1) is not supported!"},
      {{rows, axis(3), c, c}, {rows}, "axis(-2) is not supported!"},
      {{rows, short_axis, c, c}, {rows}, kNoAxis},
      {{rows, changing_axis, c, c}, {rows}, kNoAxis},
      {{rows, last, F32({767}), c}, {rows}, "Input 2 has 767 values for 768 channels"},
      {{rows, last, c, F32({1})}, {rows}, "Input 3 has 1 values for 768 channels"},
  };
  for (const auto& [inputs, outputs, reason] : cases) {
    EXPECT_EQ(Host::Refusal(test::Describe(LAYER_NORM, inputs, outputs, &options_)), reason);
  }
  // Tiles can cut the leading dimensions, so these may go up to 131072. The last one is never cut
  // and has to fit an u16, so 65535 passes and 65536 does not.
  EXPECT_EQ(Host::Refusal(Describe(Float16, {131072, 131072, 131072, 65535})), "");
  EXPECT_EQ(Host::Refusal(Describe(Float16, {1, 1, 65536})),
            "Dim 2 of Input 0(65536) is not between 1 and 65535");
  EXPECT_EQ(Host::Refusal(test::Describe(LAYER_NORM, {rows, last, c, c}, {rows})),
            "LayerNorm options are missing");
}

TEST_F(LayerNormTest, TilesHoldWholeRows) {
  // The smallest tile is one whole row: each dimension but the last shrinks to 1, while gamma and
  // beta stay whole. The tile axis is 1 for both ranks.
  for (const auto& [shape, row] : {std::pair(Dims{1, 128, 768}, Dims{1, 1, 768}),
                                   std::pair(Dims{2, 3, 4, 5}, Dims{1, 1, 1, 5})}) {
    const uint32_t op = host_.Create(Describe(Float32, shape));
    EXPECT_EQ(host_.GetFusionInfo(op).type, kNoFusion);
    const TileInfo_V2_0 info = host_.GetTileInfo(op);
    EXPECT_EQ(info.type, kBasicTiles);
    EXPECT_EQ(info.data_format, kChannelsLast);
    EXPECT_EQ(info.tile_axis, 1);
    ASSERT_EQ(info.basic_tile_shape.size(), 4u);
    EXPECT_EQ(info.basic_tile_shape[0].dims, row);
    EXPECT_EQ(info.basic_tile_shape[1].dims, (Dims{1}));
    EXPECT_EQ(info.basic_tile_shape[2].dims, (Dims{shape.back()}));
    EXPECT_EQ(info.basic_tile_shape[3].dims, (Dims{shape.back()}));
  }
}

TEST_F(LayerNormTest, TypeAndPlacementChooseTheProgram) {
  const Operand axis{kL1, {1}};
  // All four buffers in L1 choose the L1 program, and none in L1 chooses the DRAM program, where
  // L2 counts as outside too. A mixture has no program and runs the empty kernel, even if beta
  // alone lies elsewhere.
  const struct {
    TensorDataType type;
    MemoryType input, output, gamma, beta;
    const char* program;
  } cases[] = {
      {Float32, kL1, kL1, kL1, kL1, "layer_norm_f32_l1_bin:layer_norm"},
      {Float32, kDram, kL2, kL2, kDram, "layer_norm_f32_dram_bin:layer_norm"},
      {Float16, kL1, kL1, kL1, kL1, "layer_norm_f16_l1_bin:layer_norm"},
      {Float16, kDram, kDram, kDram, kDram, "layer_norm_f16_dram_bin:layer_norm"},
      {Float16, kL1, kL2, kL1, kL1, "empty_test_bin:empty"},
      {Float32, kL1, kL1, kL1, kDram, "empty_test_bin:empty"},
  };
  for (const auto& c : cases) {
    const uint32_t op = host_.Create(Describe(c.type, {2, 8, 8, 64}));
    // The input starts one row into its memory, and the pitches of the rows, 80 and 72, differ
    // from each other and from the 64 channels, so that each can be recognised among the
    // arguments.
    const Tile tile{{{c.input, {2, 4, 8, 64}, {2, 4, 8, 80}, {0, 0, 1, 0}},
                     axis,
                     {c.gamma, {64}},
                     {c.beta, {64}}},
                    {{c.output, {2, 4, 8, 64}, {2, 4, 8, 72}}},
                    {0, 2},
                    {1, 4}};
    const std::string program = c.program;
    const bool is_empty = program.starts_with("empty");
    // One row of 80 values is skipped: 320 bytes for Float32 and 160 for Float16.
    const std::string start = std::to_string(80 * (c.type == Float32 ? 4 : 2));
    const std::string launch =
        "launch " + program + " 64/64 \"layer_norm_L3_Q2\" after 0\n" +
        (is_empty ? ""
                  : "  buffer in0+" + start + ", buffer out0+0, buffer in2+0, buffer in3+0, " +
                        Word(0.00001f) + ", u16 2, u16 4, u16 8, u16 64, u16 80, u16 72\n");
    KeptLog log(4);
    // The second round must give the same launch with its arguments set again, while the error
    // about the missing kernel is logged once.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(host_.Generate(tile, op), launch);
    EXPECT_EQ(log.TakeWithoutProgram(),
              is_empty ? "ERROR: [VLX NN] Layernorm::no suitable prebuilt kernel, "
                         "run empty kernel!\n"
                       : "");
  }
}

TEST_F(LayerNormTest, AMemoryTooSmallForGammaIsReported) {
  const ZelkOpInfo_V2_0 info = Describe(Float32, {1, 4, 8, 16});
  host_.Create(info);
  TileJob_V2_0 job = host_.MakeJob(WholeTile(info));
  // The first run shows that this odd shape does no harm, so the error after the second must come
  // from the memory.
  job.inputs[2].shape.dims = {4, 8, 16};  // which nobody reads
  KeptLog log(4);
  host_.Generate(job);
  EXPECT_EQ(log.Take(), "");
  // Swaps in a memory made for a single value. Gamma needs 16 channels of 4 bytes, which is 64.
  job.inputs[2].memhdl = host_.MakeJob({{{kL1, {1}}}, {}}).inputs[0].memhdl;
  host_.Generate(job);
  EXPECT_THAT(log.Take(), HasSubstr(" takes 64 bytes of a memory that has 8\n"));
}

TEST_F(LayerNormTest, ThreeDimensionsAreOneBatch) {
  host_.Create(Describe(Float16, {1, 128, 768}));
  const Operand scales{kL1, {768}};
  // The same row written with three and with four dimensions must give the same arguments, as a
  // missing leading dimension counts as 1.
  for (const Operand& row : {Operand{kL1, {1, 1, 768}}, {kL1, {1, 1, 1, 768}}}) {
    EXPECT_THAT(host_.Generate(Tile{{row, {kL1, {1}}, scales, scales}, {row}}),
                HasSubstr(", u16 1, u16 1, u16 1, u16 768, u16 768, u16 768\n"));
  }
}

TEST_F(LayerNormTest, TilesThatNoKernelKnowsAreRefused) {
  // 70000 is within the 131072 allowed for this dimension, so the operator itself is fine and the
  // refusals below are about its tiles.
  host_.Create(Describe(Float16, {1, 70000, 8}));
  const auto generate = [&](const Operand& input, const Operand& output) {
    return host_.Generate(Tile{{input, {kL1, {1}}, {kL1, {8}}, {kL1, {8}}}, {output}});
  };
  KeptLog log(4);
  // The padding is in the middle dimension, 4 instead of 3. The kernel is told the pitch of a row
  // and no other, so it couldn't skip the gap.
  const Operand padded{kL1, {2, 3, 8}, {2, 4, 8}};
  EXPECT_EQ(generate({kL1, {2, 3, 8}}, padded), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] LayerNorm::GenKernels: no kernel normalises a tile of 2x3x8 in 2x3x8 "
            "into one of 2x3x8 in 2x4x8\n");
  // One more than an u16 can hold.
  EXPECT_EQ(generate({kL1, {1, 65536, 8}}, {kL1, {1, 65536, 8}}), "refused");
  EXPECT_EQ(log.Take(), "ERROR: [VLX NN] LayerNorm::GenKernels: no kernel takes 65536 for width\n");
}

TEST_F(LayerNormTest, ARefusedArgumentEndsTheProcess) {
  host_.Create(Describe(Float16, {1, 2, 8}));
  const Operand rows{kL1, {1, 2, 8}}, scales{kL1, {8}}, nowhere{kNoMemory, {8}};
  const auto generate = [&](const Operand& gamma) {
    host_.Generate(Tile{{rows, {kL1, {1}}, gamma, scales}, {rows}});
  };
  // The text is matched as a regular expression, hence the escaped parentheses.
  constexpr const char* kRefusal =
      "FATAL: ::GenKernels::GenKernels: setArg\\(tilejob.inputs.at\\(2\\)\\) failed, err: -38";
  // The first two arguments are let through and the third, gamma, is refused. The refusal is set
  // up inside the statement, so it takes effect in the child process and isn't left over for the
  // next check.
  EXPECT_DEATH((zelk_platform::RefuseNext("clSetKernelArg", -38, 2), generate(scales)), kRefusal);
  // Here nothing is forced: a gamma without memory leads to the same error by itself.
  EXPECT_DEATH(generate(nowhere), kRefusal);
}

}  // namespace
}  // namespace brivon::zelk::ops::test
