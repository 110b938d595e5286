/*
 * Checks PRelu from its refusals to the arguments of its launches, with alpha, the tensor of
 * slopes, as the operand that varies most. Describe makes the operator, Host::Create takes it in,
 * and Generate turns a tile into text that names the program, the buffers and the arguments. What
 * alpha is in the operator picks the program and the broadcast mode; where its tile lies picks the
 * buffer and its start. Tests that need an odd job change the result of MakeJob before they pass
 * it to Generate.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

TEST(PReluTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 input = I8({2, 4, 4, 8}), alpha = I8({8});
  // Copies of tensors that are accepted as they stand, so that the one property changed below is
  // what gets refused.
  Tensor_V2_0 per_channel = input, several = alpha;
  per_channel.quant_params.per_channel_quant = true;
  several.quant_params.scale = {0.5f, 0.25f};
  const char* const broadcast = "[VLX NN] PRelu:: Not support 2/3/4D alpha with boradcast for now.";
  // Several rows break more than one rule and so fix the order of the checks. With an input of {4,
  // 0} and an output of four dimensions, the differing rank is reported before the zero. An alpha
  // of {3, 2} for data of {2, 3} passes, since both hold 6 elements.
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{input}, {input}, "Input number(1) is not supported!"},
      {{input, alpha}, {}, "Output number(0) is not supported!"},
      {{I8({}), alpha}, {alpha}, "Input shape dimension(0) is not supported!"},
      {{input, I8({1, 1, 1, 1, 1})}, {input}, "Input shape dimension(5) is not supported!"},
      {{alpha, I8({1, 1, 8})}, {I8({1, 8})}, "Output shape dimension(2) is not supported!"},
      {{MakeTensor(Type::Int16, {8}), alpha}, {alpha}, "Input data type(Int16) is not supported!"},
      {{input, MakeTensor(Type::UInt8, {8}, 0.5f, 0)},
       {input},
       "Input0 data type is not equal to Input1 data type"},
      {{alpha, alpha},
       {MakeTensor(Type::UInt8, {8}, 0.5f, 0)},
       "Input data type is not equal to output data type"},
      {{I8({4, 0}), alpha}, {input}, "Output shape dimension(4) is not supported!"},
      {{input, I8({4, 0})}, {input}, "Dim 1 of Input 1(0) is not between 1 and 131072"},
      {{input, I8({4, 8})}, {input}, broadcast},
      {{input, I8({8, 1})}, {input}, broadcast},
      {{per_channel, alpha}, {input}, "[VLX NN] PRelu:: Not support per-channel quant for now."},
      {{input, MakeTensor(Type::Int8, {8})}, {input}, "Input 1 has no scale"},
      {{input, several}, {input}, "Not support per channel quant"},
      {{input, alpha}, {input}, ""},
      {{input, I8({1, 1, 1, 8})}, {input}, ""},
      {{input, I8({1})}, {input}, ""},
      {{I8({2, 3}), I8({3, 2})}, {I8({2, 3})}, ""},
      {{input, I8({1, kDynamicDimension})}, {input}, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(PRELU, c.inputs, c.outputs)), c.reason);
  }
}

// Alpha's tile, what becomes of it, and the broadcast mode at the end of the arguments.
TEST(PReluTest, EachTypeRunsWithEachAlphaAndPlacement) {
  const Dims tile = {2, 4, 4, 8};
  // The braces hold six groups of four, innermost first: the data's extents twice, alpha's
  // extents, alpha's strides, then the data's strides twice. The full tile and the single slope
  // let the data merge to 2*4*4*8 = 256, or 4 runs of 64. With 8 slopes the dimensions stay apart,
  // and the 8 elements of a row are left over as the remainder.
  const struct {
    Dims alpha;
    const char* variant;
    const char* arguments;
  } alphas[] = {
      {tile, "",
       "{256 1 1 1 256 1 1 1 256 1 1 1 1 256 256 256 1 256 256 256 1 256 256 256}, "
       "u32 0, u32 4, u8 0, "},
      {{8}, "", "{8 4 4 2 8 4 4 2 8 1 1 1 1 8 8 8 1 8 32 128 1 8 32 128}, u32 2, u32 0, u8 8, "},
      {{1},
       "leaky_",
       "{256 1 1 1 256 1 1 1 1 1 1 1 1 1 1 1 1 256 256 256 1 256 256 256}, "
       "u32 0, u32 4, u8 0, "},
  };
  // Same order as alphas, as both are read with i: a slope for each element, for each channel, and
  // one for all.
  const char* const modes[] = {"u8 0", "u8 2", "u8 1"};
  const struct {
    MemoryType input, alpha, output;
    const char* placement;
    const char* buffers;
  } placements[] = {
      {kL1, kL1, kL1, "l1", "buffer in0.fast+0, buffer out0.fast+0, buffer in1.fast+0, "},
      {kL2, kDram, kL2, "dram", "buffer in0+0, buffer out0+0, buffer in1+0, "},
      {kDram, kL1, kL2, "dram_alpha_l1", "buffer in0+0, buffer out0+0, buffer in1.fast+0, "},
  };
  KeptLog log(4);
  for (const auto& [type, name] : {std::pair{Type::Int8, "i8_"}, {Type::UInt8, "u8_"}}) {
    for (size_t i = 0; i < std::size(alphas); ++i) {
      Host host;
      // The scales give 0.5 / 0.25 = 2, which is 0.5 * 2^2, and 0.5 * (1/128) / 0.25 = 1/64, which
      // is 0.5 * 2^-5. The multiplier 0.5 is 2^30 = 1073741824 in 31 fraction bits. The left shift
      // travels as -2, which is 254 in a byte, and the zero points follow as input 3, output 5,
      // alpha 4.
      host.Create(Describe(
          PRELU, {MakeTensor(type, tile, 0.5f, 3), MakeTensor(type, alphas[i].alpha, 1 / 128.f, 4)},
          {MakeTensor(type, tile, 0.25f, 5)}));
      for (const auto& p : placements) {
        // Multipliers of 0.5 with a left shift of 2 and a right shift of 5.
        EXPECT_EQ(
            host.Generate(Tile{{{p.input, tile}, {p.alpha, alphas[i].alpha}}, {{p.output, tile}}}),
            std::string("launch prelu_") + alphas[i].variant + name + p.placement +
                "_bin:prelu 256/64 \"prelu_L3_Q0\" after 0\n  " + p.buffers + alphas[i].arguments +
                "u32 1073741824, u32 1073741824, u16 3, u16 5, u16 4, u8 254, u8 5, " + modes[i] +
                "\n");
      }
    }
  }
  EXPECT_EQ(log.Take(), "");
}

TEST(PReluTest, ASlopeForEachElementMayHaveAnotherShapeOrPitch) {
  const struct {
    Dims alpha, pitch;
    const char* extents_and_strides;
  } cases[] = {
      {{3, 2}, {3, 2}, "{3 2 1 1 3 2 1 1 2 3 1 1 1 2 6 6 1 3 6 6 1 3 6 6}, "},
      {{2, 3}, {4, 5}, "{3 2 1 1 3 2 1 1 3 2 1 1 1 5 20 20 1 3 6 6 1 3 6 6}, "},
  };
  for (const auto& c : cases) {
    const ZelkOpInfo_V2_0 info = Describe(PRELU, {I8({2, 3}), I8(c.alpha)}, {I8({2, 3})});
    Tile tile = WholeTile(info);
    // Just alpha's pitch differs from the whole tile, so the data's strides stay 1 3 6 6. A pitch
    // of {4, 5} gives alpha the strides 1, 5 and 4*5 = 20.
    tile.inputs[1].pitch = c.pitch;
    Host host;
    host.Create(info);
    EXPECT_THAT(host.Generate(tile), testing::HasSubstr(c.extents_and_strides));
  }
}

TEST(PReluTest, AnAlphaOfUnknownSizeIsNoSingleSlope) {
  const Tensor_V2_0 unknown = I8({kDynamicDimension, kDynamicDimension});
  Host host;
  // The operator can't tell how many slopes there will be, and the tile then brings 32. The
  // program must therefore be the general one, without the leaky_ of a single slope.
  host.Create(Describe(PRELU, {unknown, unknown}, {unknown}));
  const Operand whole{kL1, {4, 8}};
  EXPECT_THAT(host.Generate(Tile{{whole, whole}, {whole}}),
              testing::StartsWith("launch prelu_i8_l1_bin"));
}

TEST(PReluTest, ASingleSlopeNeedsNoSize) {
  Host host;
  host.Create(Describe(PRELU, {I8({4, 192}), I8({1})}, {I8({4, 192})}));
  // The data lies at channel 64 of the tensor, yet a single slope is read from its start wherever
  // the tile lies.
  const Operand data{kL1, {4, 64}, {}, {}, {0, 64}};
  TileJob_V2_0 job = host.MakeJob(Tile{{data, {kL1, {1}}}, {data}});
  const std::string launch = host.Generate(job);
  for (const Dims& size : {Dims{}, Dims{kDynamicDimension}}) {
    job.inputs[1].shape.dims = size;
    EXPECT_EQ(host.Generate(job), launch);
  }
  // The launch is not compared here; what counts is that no error is logged.
  job.inputs[1].shape.dims = {4, 192};  // more than its memory holds
  KeptLog log(4);
  host.Generate(job);
  EXPECT_EQ(log.Take(), "");
}

// The data is cut while alpha stays whole, or is cut less.
TEST(PReluTest, EachTileFindsItsOwnSlopes) {
  // The start is the input's place in the tensor less alpha's, counted in alpha's own layout: 128
  // - 64 = 64, or 2*4*192 + 64 = 1600 for a full alpha. Both refused rows lack slopes: channels
  // 128 to 191 lie past an alpha that ends at 127, and channel 64 lies before one that begins at
  // 128.
  const struct {
    Dims alpha, alpha_offset, input_offset;
    std::string start;  // nothing: refused
  } cases[] = {
      {{128}, {0}, {0, 2, 0, 0}, "0"},
      {{128}, {0}, {0, 2, 0, 64}, "64"},
      {{128}, {64}, {0, 2, 0, 128}, "64"},
      {{64}, {64}, {0, 2, 0, 64}, "0"},
      {{1, 4, 4, 192}, {0, 0, 0, 0}, {0, 2, 0, 64}, "1600"},
      {{1}, {0}, {0, 2, 0, 64}, "0"},
      {{128}, {0}, {0, 2, 0, 128}, ""},
      {{128}, {128}, {0, 2, 0, 64}, ""},
  };
  const Dims tile = {1, 2, 4, 64};
  KeptLog log(4);
  for (const auto& c : cases) {
    Host host;
    host.Create(Describe(PRELU, {I8({1, 4, 4, 192}), I8(c.alpha)}, {I8(tile)}));
    const std::string launch = host.Generate(
        Tile{{{kL1, tile, {}, {}, c.input_offset}, {kL1, c.alpha, {}, {}, c.alpha_offset}},
             {{kL1, tile, {}, {}, c.input_offset}}});
    if (c.start.empty()) {
      EXPECT_EQ(launch, "refused");
      EXPECT_EQ(
          log.Take(),
          "ERROR: [VLX NN] PRelu::GenKernels: alpha's tile doesn't reach all of the input's\n");
    } else {
      // The comma closes the number, so that a start of 64 isn't found in 640.
      EXPECT_NE(launch.find("buffer in1.fast+" + c.start + ","), std::string::npos) << launch;
    }
  }
}

TEST(PReluTest, AnAlphaThatKeepsTheTileFromMergingIsReported) {
  const Tensor_V2_0 input = MakeTensor(Type::Int8, {2, 8}, 0.5f, 0);
  Host host;
  host.Create(Describe(PRELU, {input, MakeTensor(Type::Int8, {8}, 0.5f, 0)}, {input}));
  // Level 3 lets the warning through. The two rows of 8 can't become one run of 16 while alpha has
  // just 8 slopes, and the tile is still generated.
  KeptLog log(3);
  host.Generate(Tile{{{kL1, {2, 8}}, {kL1, {8}}}, {{kL1, {2, 8}}}});
  EXPECT_EQ(log.Take(),
            "WARNING: Cannot merge successfully due to different srcShape for input 1\n");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
