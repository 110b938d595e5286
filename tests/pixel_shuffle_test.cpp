// PixelShuffle and PixelUnshuffle.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::EndsWith;
using testing::HasSubstr;
// Checks how the two operators that trade channels for blocks of pixels answer a host, from the
// support check to the launch of a kernel. DescribeCustom builds a description from an operator
// name, tensors and a JSON text of options; it goes either to Host::Refusal, which gives the
// reason as text, or into a Host through Create. After Create the host is asked for tiles, for
// output offsets or, through Generate, for a launch written out as text. KeptLog collects
// messages, so the point where it is constructed decides which steps a test sees.
constexpr char kShuffle[] = "VLXEXT_PIXEL_SHUFFLE";
constexpr char kUnshuffle[] = "VLXEXT_PIXEL_UNSHUFFLE";

// An empty reason means that the operator is supported. Rows that break two rules pin the order of
// the checks: 8x8x3 has 192 elements instead of 128 and reports the sizes although its factor of 0
// is illegal too, while 1x4x8x4 reports the factor of 0 before its wrong channels. Without options
// the factor is 2.
TEST(PixelShuffleTest, ReasonsOfTheSupportCheck) {
  const auto int16 = [](Dims dims) { return MakeTensor(Int16, std::move(dims), 0.5f, 0); };
  // With factor 2, deep becomes wide: rows and columns double, and 8 channels shrink to 8 / (2 *
  // 2) = 2. Both hold 128 elements.
  const Tensor_V2_0 deep = int16({1, 4, 4, 8}), wide = int16({1, 8, 8, 2});
  Tensor_V2_0 two_scales = wide;
  // The second scale leaves type and shape alone, so the quantisation is all that this row can be
  // refused for.
  two_scales.quant_params.scale.push_back(0.5f);
  const char* const factor = "[VLX NN] PixelShuffle::IsSupported: upscale_factor is illegal.";
  const char* const quantisation = "Input 0 quant parms is not equal to output 0 quant parms";
  const struct {
    Tensor_V2_0 input, output;
    const char* json;
    const char* reason;
  } cases[] = {
      {deep, wide, "{\"upscale_factor\": 2}", ""},
      {deep, int16({1, 2, 32, 2}), nullptr, ""},  // only the element counts have to agree
      {int16({4, 4, 8}), wide, "{\"upscale_factor\": 2.5}", ""},
      {deep, wide, "null", ""},  // what JSON libraries write for no options
      {int16({4, 8}), wide, nullptr, "Input shape dimension(2) is not supported!"},
      {MakeTensor(Int8, {4, 4, 8}), wide, nullptr, "Input data type(Int8) is not supported!"},
      {deep, int16({8, 8, 3}), "{\"upscale_factor\": 0}",
       "[VLX NN] PixelShuffle::IsSupported: input/output size is illegal."},
      {deep, int16({1, 4, 8, 4}), "{\"upscale_factor\": 0}", factor},
      {deep, wide, "{\"upscale_factor\": 5}", factor},
      {deep, wide, "{\"upscale_factor\": 4294967298}", ""},  // the low 32 bits count
      {deep, wide, "{\"upscale_factor\": 2", factor},
      {deep, int16({1, 4, 8, 4}), nullptr,
       "[VLX NN] PixelShuffle::IsSupported: output channel is illegal."},
      {deep, two_scales, nullptr, quantisation},
      {MakeTensor(Float16, {4, 4, 8}, 1, 0), MakeTensor(Float16, {8, 8, 2}, 2, 0), nullptr,
       quantisation},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(DescribeCustom(kShuffle, {c.input}, {c.output}, c.json)), c.reason);
  }
}

// The support check logs the factor and the rank; Create doesn't. Take hands over the text and
// empties the log, so the second Take sees just what Create added.
TEST(PixelShuffleTest, TheFactorIsLoggedForWhoeverAsks) {
  const ZelkOpInfo_V2_0 info =
      DescribeCustom(kShuffle, {MakeTensor(Int16, {4, 4, 8})}, {MakeTensor(Int16, {8, 8, 2})});
  KeptLog log(2);
  EXPECT_EQ(Host::Refusal(info), "");
  EXPECT_EQ(log.Take(),
            "INFO: [VLX NN] PixelShuffle::IsSupported: upscale_factor=2\n"
            "INFO: [VLX NN] PixelShuffle::IsSupported: rank=3\n");
  Host().Create(info);
  EXPECT_EQ(log.Take(), "");
}

// Unlike shuffling, this check doesn't compare the channels with the factor: 1x2x16x6 has the 192
// elements of wide and passes even with a factor of 9. Quantisation comes before the factor, as
// the row with zero point 1 and factor 0 shows. Text that isn't JSON counts as an illegal factor.
TEST(PixelUnshuffleTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 wide = I8({1, 8, 8, 3}), deep = I8({1, 4, 4, 12});
  const char* const factor = "[VLX NN] PixelUnshuffle::IsSupported: downscale_factor is illegal.";
  const struct {
    Tensor_V2_0 input, output;
    const char* json;
    const char* reason;
  } cases[] = {
      {wide, deep, nullptr, ""},
      {wide, I8({1, 2, 16, 6}), "{\"downscale_factor\": 9}", ""},
      {wide, deep, "null", ""},
      {MakeTensor(Int64, {4, 4, 8}), deep, nullptr, "Input data type(Int64) is not supported!"},
      {MakeTensor(Int16, {4, 4, 8}), MakeTensor(UInt16, {4, 4, 8}), nullptr,
       "Input data type is not equal to output data type"},
      {wide, I8({1, 4, 4, 8}), nullptr,
       "[VLX NN] PixelUnshuffle::IsSupported: input/output size is illegal."},
      {wide, MakeTensor(Int8, {1, 4, 4, 12}, 0.5f, 1), "{\"downscale_factor\": 0}",
       "Input 0 quant parms is not equal to output 0 quant parms"},
      {wide, deep, "{\"downscale_factor\": 0}", factor},
      {wide, deep, "downscale_factor", factor},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(DescribeCustom(kUnshuffle, {c.input}, {c.output}, c.json)), c.reason);
  }
}

// One pixel is enough for a shuffle, since its channels hold a whole output block: 1x1x1x32 at row
// 3, column 5 becomes 1x2x2x8 at row 6, column 10. An unshuffle needs a full block of factor x
// factor pixels. Incomplete blocks are dropped: with factor 3, 3x7x2 gives 1x2x18, as 7 / 3 is 2.
TEST(PixelShuffleTest, TilesAreTheSmallestThatBecomePixels) {
  const struct {
    const char* name;
    const char* json;
    Dims tensor, tile;
    ShapeOffset input, output;
  } cases[] = {
      {kShuffle,
       nullptr,
       {2, 10, 16, 32},
       {1, 1, 1, 32},
       At({1, 1, 1, 32}, {0, 3, 5, 0}),
       At({1, 2, 2, 8}, {0, 6, 10, 0})},
      {kShuffle,
       "{\"upscale_factor\": 4}",
       {10, 16, 32},
       {1, 1, 32},
       At({1, 1, 32}, {3, 5, 0}),
       At({4, 4, 2}, {12, 20, 0})},
      {kUnshuffle,
       nullptr,
       {2, 10, 16, 32},
       {1, 2, 2, 32},
       At({1, 4, 6, 3}, {0, 4, 2, 0}),
       At({1, 2, 3, 12}, {0, 2, 1, 0})},
      {kUnshuffle,
       "{\"downscale_factor\": 3}",
       {10, 16, 32},
       {3, 3, 32},
       At({3, 7, 2}, {6, 3, 0}),
       At({1, 2, 18}, {2, 1, 0})},
  };
  for (const auto& c : cases) {
    Dims single_channels = c.tensor;
    single_channels.back() = 1;
    // Keeps the element count while the channels become 1: 2x10x16x32 turns into 64x10x16x1. The
    // multiplier has to come from c.tensor, because back() of the copy is 1 by now. None of the
    // expected output tiles has one channel, so they follow from the input tile and the factor,
    // not from this tensor.
    single_channels[0] *= c.tensor.back();
    Host host;
    host.Create(DescribeCustom(c.name, {MakeTensor(Int16, c.tensor)},
                               {MakeTensor(Int16, single_channels)}, c.json));
    EXPECT_EQ(host.GetTileInfo().basic_tile_shape.at(0).dims, c.tile);
    const std::vector<ShapeOffset> outputs = host.GetOutputShapeOffset({c.input});
    // The lines below index outputs[0], so a wrong count has to end the test here.
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].first.dims, c.output.first.dims);
    EXPECT_EQ(outputs[0].second.offsets, c.output.second.offsets);
  }
}

// DRAM and L2 count as one kind of placement: kL2 to kDram runs the program named dram. If the
// memories have no program, an empty kernel is launched instead and an error is logged.
TEST(PixelShuffleTest, EachPlacementHasItsProgram) {
  const Dims deep = {1, 2, 3, 12}, wide = {1, 4, 6, 3};
  Host host;
  host.Create(DescribeCustom(kShuffle, {MakeTensor(Int16, deep)}, {MakeTensor(Int16, wide)}));
  const struct {
    MemoryType input, output;
    std::string program;
  } placements[] = {
      {kL1, kL1, "l1"}, {kL2, kDram, "dram"}, {kL1, kDram, "l1_dram"}, {kDram, kL1, "dram_l1"}};
  for (const auto& p : placements) {
    // The input starts one pixel in, at 12 channels * 2 bytes = 24. Its rows lie 5 * 12 * 2 = 120
    // bytes apart, those of the output 6 * 3 * 2 = 36. Batch 1, width 3, height 2, 12 channels and
    // the factor follow. A pitch of 4 rows for a height of 2 is no obstacle, as there is no second
    // image to reach. Q3 is the place of tile {0, 1, 1, 0} among {1, 2, 2, 1}: 1 * 2 + 1.
    EXPECT_EQ(host.Generate(Tile{{{p.input, deep, {2, 4, 5, 12}, {0, 0, 1, 0}}},
                                 {{p.output, wide}},
                                 {0, 1, 1, 0},
                                 {1, 2, 2, 1}}),
              "launch vlxapi_tile_pixel_shuffle_i16_" + p.program +
                  "_bin:vlxapi_tile_pixel_shuffle 256/64 \"vlxext_pixel_shuffle_L3_Q3\" after 0\n"
                  "  buffer in0+24, buffer out0+0, "
                  "u32 120, u32 36, u32 1, u32 3, u32 2, u32 12, u32 2\n");
  }
  KeptLog log(4);
  EXPECT_EQ(host.Generate(Tile{{{kDram, deep}}, {{kNoMemory, wide}}}),
            "launch empty_test_bin:empty 256/64 \"vlxext_pixel_shuffle_L3_Q0\" after 0\n");
  EXPECT_EQ(log.Take(),
            "ERROR: VLXEXT_PIXEL_SHUFFLE::CreateKernelForTarget: "
            "kernel Unsupported build combination!: Run empty kernel! "
            "No program vlxapi_tile_pixel_shuffle_i16_none_bin for memory 3 0\n");
}

// Only small blocks of few channels have kernels that know their size.
TEST(PixelUnshuffleTest, EachWidthHasItsPrograms) {
  // Float16 runs the i16 programs, so the size of an element selects the name. An _r2 program
  // isn't told the factor; the others get it as their last argument. At factor 2, 16 channels of 2
  // bytes have an _r2 program and 32 don't.
  const struct {
    TensorDataType type;
    uint32_t factor, channels;
    std::string program, stride, size;
  } cases[] = {
      {Float16, 2, 16, "i16_r2", "u32 128, u32 256", ""},
      {Float16, 2, 32, "i16", "u32 256, u32 512", ", u32 2"},
      {Float16, 3, 16, "i16", "u32 192, u32 576", ", u32 3"},
      {Int32, 2, 8, "i32_r2", "u32 128, u32 256", ""},
      {UInt8, 4, 1, "i8", "u32 8, u32 32", ", u32 4"},
  };
  for (const auto& c : cases) {
    const uint32_t f = c.factor;
    // One row of two blocks: for factor 3 and 16 channels, wide is 3x6x16 and deep 1x2x144. Their
    // rows take 6 * 16 * 2 = 192 and 2 * 144 * 2 = 576 bytes, the two numbers in stride.
    const Dims wide = {f, 2 * f, c.channels}, deep = {1, 2, c.channels * f * f};
    // A named string, so that the pointer from c_str() stays valid until the host is done.
    const std::string json = "{\"downscale_factor\": " + std::to_string(f) + "}";
    Host host;
    host.Create(DescribeCustom(kUnshuffle, {MakeTensor(c.type, wide)}, {MakeTensor(c.type, deep)},
                               json.c_str()));
    EXPECT_EQ(host.Generate(Tile{{{kL1, wide}}, {{kL1, deep}}}),
              "launch vlxapi_tile_pixel_unshuffle_" + c.program +
                  "_l1_bin:vlxapi_tile_pixel_unshuffle 256/64 "
                  "\"vlxext_pixel_unshuffle_L3_Q0\" after 0\n  buffer in0+0, buffer out0+0, " +
                  c.stride + ", u32 1, u32 " + std::to_string(2 * f) + ", u32 " +
                  std::to_string(f) + ", u32 " + std::to_string(c.channels) + c.size + "\n");
    // DRAM to DRAM falls back to the empty kernel here, although shuffling has a program for it.
    EXPECT_THAT(host.Generate(Tile{{{kDram, wide}}, {{kDram, deep}}}),
                HasSubstr("launch empty_test_bin:empty 256/64"));
  }
}

TEST(PixelShuffleTest, TheLogTellsHowAKernelWasChosen) {
  // Returns what Generate logs for one tile; the log is opened after Create to keep other messages
  // out. Integer division rounds the output channels down: 16 / 3 / 3 is 1, so that tile is 3x3x1.
  const auto log_of = [](const char* json, uint32_t channels, uint32_t factor) {
    const Dims deep = {1, 1, channels}, wide = {factor, factor, channels / factor / factor};
    Host host;
    host.Create(DescribeCustom(kShuffle, {MakeTensor(Int16, deep)},
                               {MakeTensor(Int16, {1, channels, 1})}, json));
    KeptLog log(1);
    // The program name is the same for each call below, so it can't tell the variants apart; the
    // build flags can.
    EXPECT_THAT(host.Generate(Tile{{{kL1, deep}}, {{kDram, wide}}}), HasSubstr("_i16_l1_dram_bin"));
    return log.Take();
  };
  const std::string types =
      " -DSRC_TYPE=short -DDST_TYPE=short -DSRC_UNI_PTR_T=uni_fast_global_short_ptr_t"
      " -DDST_UNI_PTR_T=uni_global_short_ptr_t";
  // The line break at the end of the expected text makes sure that no flag follows -DINPUT_16BITS.
  EXPECT_THAT(log_of(nullptr, 16, 2),
              HasSubstr(" -DSRC_ADDR_SPACE=__fast_global -DDST_ADDR_SPACE=__global"
                        " -cl-restrict-access -cl-opt-sw-pipeline" +
                        types + " -DINPUT_16BITS\n"));
  const std::string general =
      types + " -cl-restrict-access -cl-hw-loop=4  -cl-opt-vp-ring-assign-limit=4\n";
  EXPECT_THAT(log_of(nullptr, 32, 2), HasSubstr(general));
  EXPECT_THAT(log_of("{\"upscale_factor\": 3}", 16, 3), HasSubstr(general));
}

// Kernels know the output by its rows, whichever image they belong to.
TEST(PixelShuffleTest, AnOutputMayHaveTheRowsOfAllImagesAsOne) {
  // At factor 2, two images of 4x4x8 fill 2 * 8 = 16 rows of 8x2, and the kernel is still told of
  // 2 images. In the last row, 6 input rows would make 3 output rows, but each image has 3 rows,
  // which 2 doesn't divide.
  const struct {
    const char* name;
    Dims input, output;
    const char* end;
  } cases[] = {
      {kShuffle, {2, 4, 4, 8}, {16, 8, 2}, "u32 64, u32 32, u32 2, u32 4, u32 4, u32 8, u32 2\n"},
      {kUnshuffle, {2, 4, 4, 1}, {4, 2, 4}, "u32 8, u32 16, u32 2, u32 4, u32 4, u32 1\n"},
      {kUnshuffle, {2, 3, 4, 1}, {3, 2, 4}, "refused"},  // blocks don't reach into the next image
  };
  for (const auto& c : cases) {
    const ZelkOpInfo_V2_0 info =
        DescribeCustom(c.name, {MakeTensor(Int16, c.input)}, {MakeTensor(Int16, c.output)});
    Host host;
    host.Create(info);
    // EndsWith serves both outcomes: a launch ends with its arguments, and a refusal is the single
    // word.
    EXPECT_THAT(host.Generate(WholeTile(info)), EndsWith(c.end));
  }
}

TEST(PixelShuffleTest, WithoutAProgramThePitchesDontMatter) {
  const Dims deep = {2, 2, 3, 8}, wide = {2, 4, 6, 2};
  Host host;
  host.Create(DescribeCustom(kUnshuffle, {MakeTensor(Int16, wide)}, {MakeTensor(Int16, deep)}));
  EXPECT_THAT(host.Generate(Tile{{{kDram, wide, {2, 5, 6, 2}}}, {{kL1, deep, {2, 2, 3, 9}}}}),
              HasSubstr("launch empty_test_bin:empty"));
}

// Kernels are told how far rows lie apart, and nothing else.
TEST(PixelShuffleTest, TilesThatKernelsCantBeToldAboutAreRefused) {
  const Dims deep = {2, 2, 3, 8}, wide = {2, 4, 6, 2};
  // A second image makes a pitch of 5 rows for 4 matter, and 9 channels for 8 leave gaps inside a
  // row. 2x2x6x4 has the 96 elements of the input, but factor 2 makes 2x4x6x2 of it.
  const struct {
    Operand input, output;
    const char* error;
  } cases[] = {
      {{kL1, deep, {2, 2, 3, 9}}, {kL1, wide}, "no kernel reaches across a pitch of 2x2x3x9"},
      {{kL2, deep}, {kL1, wide, {2, 5, 6, 2}}, "no kernel reaches across a pitch of 2x5x6x2"},
      {{kL1, deep}, {kL1, wide, {2, 5, 6, 2}}, "no kernel reaches across a pitch of 2x5x6x2"},
      {{kL1, deep}, {kL1, {2, 2, 6, 4}}, "doesn't become an output tile of 2x2x6x4"},
      {{kL1, {2, 1, 2, 3, 8}}, {kL1, wide}, "no kernel computes a tile of 5 dimensions"},
  };
  Host host;
  host.Create(DescribeCustom(kShuffle, {MakeTensor(Int16, deep)}, {MakeTensor(Int16, wide)}));
  KeptLog log(4);
  for (const auto& c : cases) {
    EXPECT_EQ(host.Generate(Tile{{c.input}, {c.output}}), "refused");
    // Take empties the log, so each message belongs to its own case.
    EXPECT_THAT(log.Take(), HasSubstr(c.error));
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
