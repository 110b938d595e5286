/*
 * Drives the instance normalisation operator as a host would: support check, shape and pitch
 * queries, then tiles whose launch text is compared. The fixture gives each test a new host and
 * options; most tests create an operator from a description and generate tiles with it. The
 * operator remembers between tiles where the next part of gamma and beta begins, so the number and
 * order of Generate calls decide the expected offsets. Failures show in three ways: a reason from
 * the support check, the text "refused" with an error line, or the end of the process.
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
using testing::StartsWith;

class InstanceNormTest : public testing::Test {
 protected:
  InstanceNormTest() { options_.mEpsilon = 0.001f; }

  // Gamma and beta hold so many values.
  ZelkOpInfo_V2_0 Describe(TensorDataType type, const Dims& image, uint32_t values) {
    const Tensor_V2_0 tensor = MakeTensor(type, image), scales = MakeTensor(type, {values});
    // The qualification is needed because this member hides the free functions of the same name.
    return test::Describe(INSTANCE_NORM, {tensor, scales, scales}, {tensor}, &options_);
  }

  // Descriptions point to these options, which have to outlive the operators. Members are
  // destroyed in reverse order, so host_ has to stay declared after them.
  InstanceNormOptions options_;
  Host host_;
};

TEST_F(InstanceNormTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 image = F16({1, 8, 8, 16}), c = F16({16}), one = F16({1});
  const Tensor_V2_0 f32 = MakeTensor(Float32, {16}), i8 = MakeTensor(Int8, {16});
  const char* const kTypesDiffer = "Input data type is not equal to output data type";
  // Some cases break two rules and so pin the order of the checks. Int8 values of two dimensions
  // are refused for their dimensions, not their type, and a height of 0 is reported as out of
  // range although it also differs from the output's 8. For 16 channels, 1, 16 or 20 values pass
  // while 8 do not.
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{image, c, c}, {image}, ""},
      {{image, one, one}, {image}, ""},
      {{image, F16({20}), F16({20})}, {image}, ""},
      {{image, c}, {image}, "Input number(2) is not supported!"},
      {{image, c, c}, {}, "Output number(0) is not supported!"},
      {{F16({8, 8, 16}), c, c}, {image}, "Input shape dimension(3) is not supported!"},
      {{image, MakeTensor(Int8, {1, 16}), c},
       {image},
       "Input shape dimension(2) is not supported!"},
      {{image, c, F16({})}, {image}, "Input shape dimension(0) is not supported!"},
      {{image, c, c}, {F16({1, 1, 8, 8, 16})}, "Output shape dimension(5) is not supported!"},
      {{image, i8, c}, {image}, "Input data type(Int8) is not supported!"},
      {{image, c, i8}, {image}, "Input data type(Int8) is not supported!"},
      {{image, c, c},
       {MakeTensor(Int32, {1, 8, 8, 16})},
       "Output data type(Int32) is not supported!"},
      {{image, f32, c}, {image}, kTypesDiffer},
      {{image, c, f32}, {image}, kTypesDiffer},
      {{F16({1, 8, 0, 16}), c, c}, {image}, "Dim 2 of Input 0(0) is not between 1 and 131072"},
      {{image, c, F16({0})}, {image}, "Dim 0 of Input 2(0) is not between 1 and 131072"},
      {{image, c, c},
       {F16({1, 8, 8, 131073})},
       "Dim 3 of Output 0(131073) is not between 1 and 131072"},
      {{F16({2, 8, 8, 16}), c, c},
       {F16({2, 8, 8, 16})},
       "Input batch size (N)(2) is not between 1 and 1"},
      {{F16({kDynamicDimension, 8, 8, 16}), c, c},
       {image},
       "Input batch size (N)(-1) is not between 1 and 1"},
      {{image, c, c},
       {F16({1, 8, 8, 32})},
       "Input shape0(1x8x8x16) is not equal to output shape0(1x8x8x32)"},
      {{image, c, F16({8})}, {image}, "Input shape 1(16) is not equal to Input shape2(8)"},
      {{image, F16({8}), F16({8})}, {image}, "Input 1 has 8 values for 16 channels"},
  };
  for (const auto& [inputs, outputs, reason] : cases) {
    EXPECT_EQ(Host::Refusal(test::Describe(INSTANCE_NORM, inputs, outputs, &options_)), reason);
  }
  // What a kernel takes in 16 bits is never cut into tiles.
  EXPECT_EQ(Host::Refusal(Describe(Float16, {1, 65535, 65535, 131072}, 131072)), "");
  // Height and width end at 65535, below the general limit of 131072. Channels keep the general
  // limit because tiles may divide them; a single tile with 65536 channels is refused only when it
  // is generated.
  EXPECT_EQ(Host::Refusal(Describe(Float16, {1, 65536, 1, 1}, 1)),
            "Dim 1 of Input 0(65536) is not between 1 and 65535");
  EXPECT_EQ(Host::Refusal(Describe(Float16, {1, 1, 65536, 1}, 1)),
            "Dim 2 of Input 0(65536) is not between 1 and 65535");
  // Options of another operator have to give the same reason as none at all, so a check for null
  // alone would not do.
  LayerNormOptions others;
  for (BuiltinOptionsBase* options :
       {static_cast<BuiltinOptionsBase*>(nullptr), static_cast<BuiltinOptionsBase*>(&others)}) {
    EXPECT_EQ(Host::Refusal(test::Describe(INSTANCE_NORM, {image, c, c}, {image}, options)),
              "InstanceNorm options are missing");
  }
}

TEST_F(InstanceNormTest, TilesHoldWholeImagesWithPaddedChannels) {
  host_.Create(Describe(Float32, {1, 8, 8, 16}, 16));
  EXPECT_EQ(host_.GetFusionInfo().type, kNoFusion);
  // The list of shapes grows by three with each call, to 3 and then 6, so the first three entries
  // are the same ones both times.
  for (size_t calls = 1; calls <= 2; ++calls) {
    const TileInfo_V2_0 info = host_.GetTileInfo();
    EXPECT_EQ(info.type, kBasicTiles);
    EXPECT_EQ(info.data_format, kChannelsLast);
    EXPECT_EQ(info.tile_axis, 3);
    ASSERT_EQ(info.basic_tile_shape.size(), 3 * calls);
    EXPECT_EQ(info.basic_tile_shape[0].dims, (Dims{1, 8, 8, 1}));
    EXPECT_EQ(info.basic_tile_shape[1].dims, (Dims{16}));
    EXPECT_EQ(info.basic_tile_shape[2].dims, (Dims{16}));
  }

  // Rows are rounded up to a multiple of 8 channels, and gamma and beta get 8 values more than
  // there are channels: 30 gives rows of 32 and 30 + 8 = 38 values. A dynamic dimension is passed
  // on as it is, neither rounded nor added to.
  const std::tuple<uint32_t, uint32_t, uint32_t> cases[] = {
      {30, 32, 38},
      {32, 32, 40},
      {1, 8, 9},
      {kDynamicDimension, kDynamicDimension, kDynamicDimension}};
  for (const auto& [channels, row, values] : cases) {
    const Shape_V2_0 image{{{1, 8, 8, channels}}}, scales{{{channels}}};
    const auto inputs = host_.GetInputShapePreferPitch({image, scales, scales});
    ASSERT_EQ(inputs.size(), 3u);
    EXPECT_EQ(inputs[0].dims, (Dims{1, 8, 8, row}));
    EXPECT_EQ(inputs[1].dims, (Dims{values}));
    EXPECT_EQ(inputs[2].dims, (Dims{values}));
    EXPECT_EQ(host_.GetOutputShapePreferPitch({image}).at(0).dims, (Dims{1, 8, 8, row}));
  }
}

TEST_F(InstanceNormTest, TypeAndPlacementChooseTheProgram) {
  for (const auto& [type, word] : {std::pair{Float16, "f16"}, {Float32, "f32"}}) {
    const std::string start = std::string("launch instance_norm_") + word;
    // Only L1 has programs of its own; L2 shares those of DRAM. A kind that no program serves,
    // here 4, does not refuse the tile but launches the empty kernel and logs an error.
    const struct {
      MemoryType input, output;
      std::string launch;
    } cases[] = {
        {kL1, kL1, start + "_l1_l1_bin:instance_norm "},
        {kDram, kL2, start + "_dram_dram_bin:instance_norm "},
        {kL2, kL1, start + "_dram_l1_bin:instance_norm "},
        {kL1, kDram, start + "_l1_dram_bin:instance_norm "},
        {4, kL1, "launch empty_test_bin:empty "},
    };
    const uint32_t op = host_.Create(Describe(type, {1, 4, 4, 8}, 8));
    for (const auto& [input, output, launch] : cases) {
      const bool is_empty = launch.find("empty") != std::string::npos;
      // Gamma lies in L1 and beta in DRAM in every case, which shows that their placement has no
      // say in the program's name.
      const Tile tile{{{input, {1, 4, 4, 8}}, {kL1, {8}}, {kDram, {8}}}, {{output, {1, 4, 4, 8}}}};
      KeptLog log(4);
      EXPECT_THAT(host_.Generate(tile, op), StartsWith(launch));
      EXPECT_EQ(log.TakeWithoutProgram(),
                is_empty ? "ERROR: [VLX NN] InstanceNnorm::no suitable prebuilt kernel, "
                           "run empty kernel!\n"
                         : "");
    }
  }
}

// A tile of an image with 40 channels, whose rows are stored in 24.
Tile ChannelTile(uint32_t channels, Dims values = {40}) {
  // Input and output share one operand, so their rows have the same pitch, as the kernel demands.
  // Gamma and beta come whole by default, which leaves it to the operator to find the tile's part.
  const Operand image{kL1, {1, 3, 4, channels}, {1, 3, 4, 24}};
  return {{image, {kL1, values}, {kL1, values}}, {image}};
}

TEST_F(InstanceNormTest, GammaAndBetaFollowTheChannels) {
  host_.Create(Describe(Float16, {1, 3, 4, 40}, 40));
  const auto launch = [](const std::string& start) {
    return "launch instance_norm_f16_l1_l1_bin:instance_norm 64/64 \"instance_norm_L3_Q0\" after "
           "0\n"
           "  buffer in0+0, buffer out0+0, buffer in1+" +
           start + ", buffer in2+" + start + ", " + Word(0.001f) +
           ", u16 3, u16 4, u16 24, u16 3, u16 0, u16 0\n";
  };
  // Tiles of 16, 16 and 8 channels make up the 40. With 2 bytes a value they begin at bytes 0, 16
  // * 2 = 32 and 32 * 2 = 64, and the second round has to start at 0 again.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(host_.Generate(ChannelTile(16)), launch("0"));
    EXPECT_EQ(host_.Generate(ChannelTile(16)), launch("32"));
    // What was refused is generated again.
    KeptLog log(4);
    // The position may move on only once the launch is accepted. If it moved before, the repeated
    // tile below would not begin at byte 64.
    zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", -5);
    EXPECT_EQ(host_.Generate(ChannelTile(8)), "refused");
    EXPECT_TRUE(host_.events.empty());
    EXPECT_EQ(log.Take(),
              "ERROR: [VLX NN] InstanceNorm::GenKernels: failed to addNDRangeKernelVLX, "
              "err_code=-5\n");
    EXPECT_EQ(host_.Generate(ChannelTile(8)), launch("64"));
  }
}

TEST_F(InstanceNormTest, GammaAndBetaMayFillTheirMemory) {
  host_.Create(Describe(Float16, {1, 3, 4, 40}, 40));
  TileJob_V2_0 job = host_.MakeJob(ChannelTile(16));
  // Gamma and beta share a memory that 40 values of 2 bytes fill exactly. The preferred pitch
  // would be 48 values, or 96 bytes, but memory without that surplus has to be accepted, too.
  job.inputs[1].memhdl = job.inputs[2].memhdl =
      host_.MakeJob({{{kL1, {10}}}, {}}).inputs[0].memhdl;  // 80 bytes
  KeptLog log(4);
  for (const bool knows_sizes : {true, false}) {
    host_.knows_sizes = knows_sizes;
    // Puts the operator back to channel 0. Otherwise the second pass would begin at channel 32,
    // and its tile of 16 would reach to 48 of 40.
    ASSERT_TRUE(OpApiV2_initialize(host_.context(), 0));
    for (int tile = 0; tile < 2; ++tile) EXPECT_NE(host_.Generate(job), "refused");
  }
  EXPECT_EQ(log.Take(), "");
}

TEST_F(InstanceNormTest, AnOperatorInitialisedAgainBeginsWithTheFirstChannel) {
  host_.Create(Describe(Float16, {1, 3, 4, 40}, 40));
  // The first tile moves the position to byte 32, so the second round finds 0 only because of the
  // initialisation in between.
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(host_.Generate(ChannelTile(16)), HasSubstr("buffer in1+0, buffer in2+0, "));
    EXPECT_TRUE(OpApiV2_initialize(host_.context(), 0));
  }
}

TEST_F(InstanceNormTest, ASingleGammaAndBetaServeAllChannels) {
  host_.Create(Describe(Float32, {1, 3, 4, 40}, 1));
  for (int tile = 0; tile < 2; ++tile) {
    // The offset stays 0 for the second tile, as there is nothing to step through. The last two
    // arguments are 1 here and 0 where gamma and beta have a value for each channel.
    EXPECT_THAT(host_.Generate(ChannelTile(16, {1})),
                HasSubstr("buffer in1+0, buffer in2+0, " + Word(0.001f) +
                          ", u16 3, u16 4, u16 24, u16 6, u16 1, u16 1\n"));
  }
}

TEST_F(InstanceNormTest, AHostMayCutGammaAndBeta) {
  host_.Create(Describe(Float16, {1, 3, 4, 40}, 40));
  const ShapeOffset output = At({1, 3, 4, 16}, {0, 0, 0, 16});
  const std::vector<ShapeOffset> inputs = host_.GetInputShapeOffset({output});
  ASSERT_EQ(inputs.size(), 3u);
  const Dims part = inputs[1].first.dims, offset = inputs[1].second.offsets;
  EXPECT_EQ(part, (Dims{16}));
  Tile tile = ChannelTile(16, part);
  // Gamma and beta with just the tile's 16 values are taken as already cut, so the second tile
  // starts at 0 as well instead of stepping to 32.
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(host_.Generate(tile), HasSubstr("buffer in1+0, buffer in2+0, "));
  }
  // Where they stand in the whole.
  for (size_t i : {1, 2}) tile.inputs[i] = {kL1, part, {40}, offset};
  // Given a pitch of 40 and an offset, the position comes from the operand: channel 16 * 2 bytes =
  // 32.
  EXPECT_THAT(host_.Generate(tile), HasSubstr("buffer in1+32, buffer in2+32, "));

  for (size_t i : {1, 2}) {
    for (const uint32_t values : {1, 15}) {  // fewer than channels
      tile = ChannelTile(16, part);
      // One input is shortened at a time, so each has to be checked by itself. A single value does
      // not serve all channels here, because the operator was described with 40.
      tile.inputs[i].shape = {values};
      EXPECT_EQ(host_.Generate(tile), "refused") << "input " << i << ", " << values;
    }
  }
  const Operand padded{kL1, {1, 3, 4, 48}};  // has no more channels for that
  EXPECT_NE(host_.Generate(Tile{{padded, {kL1, {40}}, {kL1, {40}}}, {padded}}), "refused");
}

TEST_F(InstanceNormTest, TilesThatNoKernelKnowsAreRefused) {
  host_.Create(Describe(Float16, {1, 3, 4, 70000}, 70000));
  // A pitch matters only where something follows it. Gaps after the batch or the height are
  // harmless with one image, and a wider line is harmless at height 1 but refused at height 3. The
  // image has 70000 channels so that a tile of 65536 lies within it and fails only because the
  // kernel takes 16 bits.
  const struct {
    Operand input, output;
    const char* reason;  // none where a kernel runs
  } cases[] = {
      {{kL1, {1, 3, 4, 8}, {9, 3, 4, 8}}, {kL1, {1, 3, 4, 8}, {2, 5, 4, 8}}, nullptr},
      {{kL1, {1, 1, 4, 8}, {1, 1, 6, 8}}, {kL1, {1, 1, 4, 8}}, nullptr},
      {{kL1, {1, 3, 4, 8}, {1, 3, 6, 8}},
       {kL1, {1, 3, 4, 8}},
       "no kernel normalises a tile of 1x3x4x8 in 1x3x6x8 into one of 1x3x4x8 in 1x3x4x8"},
      {{kL1, {1, 3, 4, 8}},
       {kL1, {1, 3, 4, 8}, {1, 3, 5, 8}},
       "no kernel normalises a tile of 1x3x4x8 in 1x3x4x8 into one of 1x3x4x8 in 1x3x5x8"},
      {{kL1, {1, 3, 4, 8}},
       {kL1, {1, 3, 4, 16}},
       "no kernel normalises a tile of 1x3x4x8 in 1x3x4x8 into one of 1x3x4x16 in 1x3x4x16"},
      {{kL1, {3, 4, 8}},
       {kL1, {3, 4, 8}},
       "no kernel normalises a tile of 3x4x8 in 3x4x8 into one of 3x4x8 in 3x4x8"},
      {{kL1, {1, 3, 4, 8}},
       {kL1, {1, 3, 4, 8}, {1, 3, 4, 16}},
       "no kernel reads rows of 8 channels and writes rows of 16"},
      {{kL1, {1, 3, 4, 8}, {1, 3, 4, 16}, {0, 0, 0, 8}},
       {kL1, {1, 3, 4, 8}, {1, 3, 4, 16}},
       "no kernel begins inside of a row: at [ 0 0 0 8 ] into [ 0 0 0 0 ]"},
      {{kL1, {1, 3, 4, 8}, {1, 3, 4, 16}},
       {kL1, {1, 3, 4, 8}, {1, 3, 4, 16}, {0, 0, 0, 8}},
       "no kernel begins inside of a row: at [ 0 0 0 0 ] into [ 0 0 0 8 ]"},
      {{kL1, {1, 1, 1, 65536}}, {kL1, {1, 1, 1, 65536}}, "no kernel takes 65536 for channel"},
  };
  for (const auto& [input, output, reason] : cases) {
    KeptLog log(4);
    const std::string text =
        host_.Generate(Tile{{input, {kL1, {70000}}, {kL1, {70000}}}, {output}});
    EXPECT_EQ(text == "refused", reason != nullptr) << text;
    EXPECT_EQ(log.Take(),
              reason == nullptr
                  ? ""
                  : "ERROR: [VLX NN] InstanceNorm::GenKernels: " + std::string(reason) + "\n");
  }
  KeptLog log(4);
  // The empty braces replace the default of 40 values with a shape of no dimensions.
  EXPECT_EQ(host_.Generate(ChannelTile(16, {})), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] InstanceNorm::GenKernels: input 1 of the tile job has no size\n");
}

TEST_F(InstanceNormTest, ARefusedArgumentEndsTheProcess) {
  host_.Create(Describe(Float16, {1, 3, 4, 40}, 40));
  // The runtime accepts so many arguments before it refuses one. After input and output, 2 hits
  // gamma; 4 hits epsilon, behind beta; 8 hits load_stride, the ninth. Each death test runs in a
  // child process, so neither the refusal nor the operator's state reaches the next one.
  const auto generate = [&](int taken) {
    zelk_platform::RefuseNext("clSetKernelArg", -51, taken);
    host_.Generate(ChannelTile(16));
  };
  EXPECT_DEATH(generate(2),
               "FATAL: ::GenKernels::GenKernels: setArg\\(gammaMemObj\\) failed, err: -51");
  EXPECT_DEATH(generate(4), "FATAL: ::GenKernels\\(\\) setArg\\(mEpsilon\\) failed, err: -51");
  EXPECT_DEATH(generate(8), "FATAL: ::GenKernels\\(\\) setArg\\(load_stride\\) failed, err: -51");
  Tile without_memory = ChannelTile(16);
  without_memory.outputs[0].kind = kNoMemory;
  EXPECT_DEATH(host_.Generate(without_memory),
               "FATAL: .* setArg\\(tilejob.outputs.at\\(0\\)\\) failed, err: -38");
}

TEST_F(InstanceNormTest, TheRuntimeSaysWhetherTheKernelNeedsGammaAndBeta) {
  host_.Create(Describe(Float16, {1, 3, 4, 40}, 40));
  Tile tile = ChannelTile(16);
  // Without memory, gamma and beta are passed on as null buffers and the runtime decides, whereas
  // an output without memory ends the process.
  tile.inputs[1].kind = tile.inputs[2].kind = kNoMemory;
  EXPECT_THAT(host_.Generate(tile), HasSubstr("buffer out0+0, buffer null, buffer null, "));
}

TEST_F(InstanceNormTest, TheLogShowsHowTheKernelWasChosen) {
  host_.Create(Describe(Float32, {1, 3, 4, 40}, 40));
  Tile tile = ChannelTile(16);
  tile.inputs[0].kind = kDram;
  KeptLog log(1);
  host_.Generate(tile);
  const std::string lines = log.Take();
  EXPECT_THAT(lines, HasSubstr("[VLX NN] InstanceNorm dram l1 & f32\n"));
  EXPECT_THAT(lines, HasSubstr("clFlags =   -DFP32 -DDATA_TYPE=float "
                               "-DSRC_UNI_PTR_T=uni_global_float_ptr_t "
                               "-DWEIGHT_UNI_PTR_T=uni_fast_global_float_ptr_t "
                               "-DBIAS_UNI_PTR_T=uni_fast_global_float_ptr_t "
                               "-DDST_UNI_PTR_T=uni_fast_global_float_ptr_t "
                               "-DSRC_ADDR_SPACE=__global -DWEIGHT_ADDR_SPACE=__fast_global "
                               "-DBIAS_ADDR_SPACE=__fast_global -DDST_ADDR_SPACE=__fast_global\n"));
  // The log was emptied by Take above, so this line can only come from the second tile, which
  // reuses the first one's kernel.
  host_.Generate(tile);
  EXPECT_THAT(log.Take(), HasSubstr("[VLX NN] InstanceNorm::GenKernels: kernel created before\n"));
}

}  // namespace
}  // namespace brivon::zelk::ops::test
