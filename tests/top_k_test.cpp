/*
 * Checks the TopK operator, which finds the k largest entries of each row and their positions,
 * from support check to launch. Byte types and Float16 take separate paths: bytes are cut into
 * tiles of whole rows and need no extra memory, while floats stay in one piece and are sorted in a
 * memory pool. For floats RequestInternalMemory must therefore run between Create and Generate.
 * The Ranking helpers build the operator descriptions, and Generate's text shows which program was
 * chosen and what its arguments hold.
 */
#include <dlfcn.h>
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

// The positions take the shape of the values, so a test that needs the two to differ has to call
// Describe itself. Quantisation comes along with the tensors passed in.
ZelkOpInfo_V2_0 Ranking(const Tensor_V2_0& input, const Tensor_V2_0& values) {
  return Describe(TOPK_V2, {input, MakeTensor(Int32, {1})},
                  {values, MakeTensor(Int32, values.shape.dims)});
}

ZelkOpInfo_V2_0 Ranking(TensorDataType type, const Dims& input, const Dims& values) {
  return Ranking(MakeTensor(type, input), MakeTensor(type, values));
}

// Here k travels in the JSON options instead of a second input tensor. A null json stands for an
// operator without options.
ZelkOpInfo_V2_0 CustomRanking(const Dims& values, const char* json) {
  return DescribeCustom("VLX_TopK", {MakeTensor(Int8, {1, 8, 8, 100})},
                        {MakeTensor(Int8, values), MakeTensor(Int32, values)}, json);
}

// An empty reason means acceptance, and k may be either a one-element tensor or a scalar.
// Different scales on input and output are refused here, although Generate can still build a
// launch for such an operator.
TEST(TopKTest, ReasonsOfTheSupportCheck) {
  const Dims from = {1, 8, 8, 100}, to = {1, 8, 8, 5};
  const Tensor_V2_0 input = MakeTensor(Int8, from), values = MakeTensor(Int8, to);
  const Tensor_V2_0 k = MakeTensor(Int32, {1}), positions = MakeTensor(Int32, to);
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{input, k}, {values, positions}, ""},
      {{input, MakeTensor(Int32, {})}, {values, positions}, ""},
      {{input}, {values, positions}, "Input number(1) is not supported!"},
      {{input, k}, {values}, "Output number(1) is not supported!"},
      {{MakeTensor(Int8, {1, 1, 1, 1, 5}), k},
       {values, positions},
       "Input shape dimension(5) is not supported!"},
      {{MakeTensor(Int16, from), k},
       {values, positions},
       "Input data type(Int16) is not supported!"},
      {{input, MakeTensor(UInt32, {1})},
       {values, positions},
       "Input data type(UInt32) is not supported!"},
      {{input, k}, {values, MakeTensor(Int64, to)}, "Output data type(Int64) is not supported!"},
      {{input, k},
       {MakeTensor(UInt8, to), positions},
       "Input data type is not equal to output data type"},
      {{input, k},
       {values, MakeTensor(Int32, {1, 8, 8, 4})},
       "Output shape 0(1x8x8x5) is not equal to Output shape1(1x8x8x4)"},
      {{MakeTensor(Int8, from, 0.5f, 0), k},
       {MakeTensor(Int8, to, 0.25f, 0), positions},
       "Input 0 quant parms is not equal to output 0 quant parms"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(TOPK_V2, c.inputs, c.outputs)), c.reason);
  }
}

// Row length has to fit 16 bits for both types. The number of rows is limited only for Float16,
// since bytes can be cut between rows, so 70000 rows pass for Int8. The pool limit is tested
// before the extents: 65537 rounds up to 131072, which needs 131072 x (2 + 4) = 786432 bytes,
// while 65536 needs 393216, fits the pool and fails on its extent instead. Bytes also need input
// and output of equal rank; floats don't.
TEST(TopKTest, ExtentsThatNoTileCutsFitTheKernels) {
  const struct {
    TensorDataType type;
    Dims input, values;
    const char* reason;
  } cases[] = {
      {Int8, {70000, 65535}, {70000, 5}, ""},
      {UInt8, {2, 65536}, {2, 5}, "Dim 1 of Input 0(65536) is not between 1 and 65535"},
      {Float16, {2, 65535}, {2, 5}, ""},
      {Float16, {2, 65536}, {2, 5}, "Dim 1 of Input 0(65536) is not between 1 and 65535"},
      {Float16, {70000, 8}, {70000, 5}, "Dim 0 of Input 0(70000) is not between 1 and 65535"},
      {Float16,
       {2, 65537},
       {2, 5},
       "Input channel too big can't fit memery pool size, currently not support. Limitation: "
       "next_power_of_2(input C) x sizeof(data type) + next_power_of_2(input C) x sizeof(int) < "
       "430,000 byte"},
      {Int8, {1, 8, 100}, {8, 5}, "Output shape dimension(2) is not supported!"},
      {Float16, {1, 8, 100}, {8, 5}, ""},
      {Int8, {4, 0}, {4, 5}, "Dim 1 of Input 0(0) is not between 1 and 2147483647"},
      {Float16, {4, 8}, {0, 5}, "Dim 0 of Output 0(0) is not between 1 and 65535"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Ranking(c.type, c.input, c.values)), c.reason);
  }
}

// Even a valid k ends in a refusal, so the other rows show that the options are examined before
// the lack of a program is reported. Absent options, broken JSON, a fractional k and a top level
// that is no object all share one reason.
TEST(TopKTest, TheCustomOperatorIsRefusedWithTheFirstReason) {
  const std::string no_k = "The custom options hold no integer \"k\"";
  const struct {
    Dims values;
    const char* json;
    std::string reason;
  } cases[] = {
      {{1, 8, 8, 5}, R"({"k": 5})", "No device program serves VLX_TopK"},
      {{1, 8, 8, 5}, R"({"k": 6})", "k(6) is not between 1 and 5"},
      {{1, 8, 8, 5}, R"({"k": 0})", "k(0) is not between 1 and 5"},
      {{4, 10}, R"({"k": 2})", "k(2) is not between 1 and 1"},
      {{10}, R"({"k": 1})", "k(1) is not between 1 and -1"},
      {{1, 8, 8, 5}, nullptr, no_k},
      {{1, 8, 8, 5}, R"({"k": )", no_k},
      {{1, 8, 8, 5}, R"({"k": 2.5})", no_k},
      {{1, 8, 8, 5}, R"([5])", no_k},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(CustomRanking(c.values, c.json)), c.reason);
  }
  ZelkOpInfo_V2_0 two_inputs = CustomRanking({1, 8, 8, 5}, R"({"k": 5})");
  two_inputs.inputs.push_back(MakeTensor(Int32, {1}));
  EXPECT_EQ(Host::Refusal(two_inputs), "Input number(2) is not supported!");
}

// The smallest tile spans one full row of 100, because a row has to be ranked as a whole. The k
// tensor isn't cut, and its tile shape stays empty like its own.
TEST(TopKTest, BytesAreCutIntoRows) {
  Host host;
  ZelkOpInfo_V2_0 info = Ranking(Int8, {1, 8, 8, 100}, {1, 8, 8, 5});
  info.inputs[1].shape.dims.clear();  // a scalar
  host.Create(info);
  EXPECT_EQ(host.GetFusionInfo().type, 1);
  const TileInfo_V2_0 tiles = host.GetTileInfo();
  EXPECT_EQ(tiles.type, 1);
  EXPECT_EQ(tiles.data_format, 1);
  EXPECT_EQ(tiles.tile_axis, 3);
  ASSERT_EQ(tiles.basic_tile_shape.size(), 2u);
  EXPECT_EQ(tiles.basic_tile_shape[0].dims, (Dims{1, 1, 1, 100}));
  EXPECT_EQ(tiles.basic_tile_shape[1].dims, Dims());

  // Both outputs follow the input tile in all but the last extent, where 5 replaces 100. The
  // offset carries over unchanged.
  const auto outputs = host.GetOutputShapeOffset({{{{{1, 4, 4, 100}}}, {{{0, 4, 0, 0}}}}});
  ASSERT_EQ(outputs.size(), 2u);
  for (const auto& [shape, offset] : outputs) {
    EXPECT_EQ(shape.dims, (Dims{1, 4, 4, 5}));
    EXPECT_EQ(offset.offsets, (Dims{0, 4, 0, 0}));
  }
  // A tile without extents yields no outputs at all instead of a failure.
  EXPECT_TRUE(host.GetOutputShapeOffset({At({}, {})}).empty());
  EXPECT_TRUE(host.RequestInternalMemory({}));
  EXPECT_EQ(host.requests, "");
}

// Asking for a part of the input changes nothing: the tile of shape 1x3x70 at row block 1 still
// yields the whole 2x3x7 outputs at offset 0.
TEST(TopKTest, FloatsStayWhole) {
  Host host;
  host.Create(Ranking(Float16, {2, 3, 70}, {2, 3, 7}));
  EXPECT_EQ(host.GetFusionInfo().type, 0);
  EXPECT_FALSE(host.GetFusionInfo().io_to_l1);
  EXPECT_EQ(host.GetTileInfo().type, 0);
  EXPECT_TRUE(host.GetTileInfo().basic_tile_shape.empty());
  const auto outputs = host.GetOutputShapeOffset({{{{{1, 3, 70}}}, {{{1, 0, 0}}}}});
  ASSERT_EQ(outputs.size(), 2u);
  EXPECT_EQ(outputs[1].first.dims, (Dims{2, 3, 7}));
  EXPECT_EQ(outputs[1].second.offsets, (Dims{0, 0, 0}));
  EXPECT_TRUE(host.RequestInternalMemory({}));
  EXPECT_EQ(host.requests, "local_mem_pool 1 435000\n");
  // The constant is looked up in the running process by its mangled name, so renaming it, moving
  // it to another namespace or no longer exporting it makes the lookup return null. The name
  // carries no type, so the cast below has to be kept in step with the declaration by hand.
  const void* size = dlsym(RTLD_DEFAULT, "_ZN6brivon4zelk3ops4TopK15kMemoryPoolSizeE");
  ASSERT_NE(size, nullptr);
  EXPECT_EQ(*static_cast<const uint32_t*>(size), 435000u);
}

// Two extents in one word of a kernel's record.
std::string Pair(uint32_t low, uint32_t high) { return std::to_string(low | high << 16) + " "; }

// Extents and pitches are listed from the innermost dimension outwards. Pair(100, 4) puts the row
// length in the low half and the next extent in the high half, 100 + 4 x 65536. Input 0 starts one
// step into a dimension whose pitch is 6 x 128 = 768 bytes. Each buffer has its own pitches, so
// the positions can use 8, 32, 96 where the values use 5, 20, 60. The 6 in the launch name numbers
// the tile: index {0, 1, 2} among {1, 2, 4} gives 1 x 4 + 2.
TEST(TopKTest, BytesAreSearched) {
  Host host;
  host.Create(Ranking(UInt8, {2, 8, 8, 100}, {2, 8, 8, 5}));
  EXPECT_EQ(
      host.Generate({.inputs = {{kL1, {2, 3, 4, 100}, {2, 4, 6, 128}, {0, 1, 0, 0}}, {kL1, {1}}},
                     .outputs = {{kL1, {2, 3, 4, 5}}, {kL1, {2, 3, 4, 5}, {3, 3, 4, 8}}},
                     .id = {0, 1, 2},
                     .count = {1, 2, 4}}),
      "launch top_k_u8_l1_bin:top_k 64/64 \"top_k_L3_Q6\" after 0\n"
      "  buffer in0+768, buffer out0+0, buffer out1+0, {" +
          Pair(100, 4) + Pair(3, 2) + Pair(5, 4) + Pair(3, 2) +
          "128 768 3072 2 5 20 60 2 8 32 96 3}, buffer in1+0\n");
}

// The host hears that they aren't supported, and may make the operator all the same.
TEST(TopKTest, BytesOfAnotherScaleAreRequantised) {
  Host host;
  // The scale ratio is 0.5 / 0.25 = 2. After a left shift of 20 the remaining factor is 2^-19,
  // stored as the multiplier 2^30 with a right shift of 18. The first word packs the zero points
  // as 16-bit halves, 3 low and -4 high, and 5138 packs the shifts as 20 x 256 + 18.
  host.Create(Ranking(MakeTensor(Int8, {2, 100}, 0.5f, 3), MakeTensor(Int8, {2, 5}, 0.25f, -4)));
  KeptLog log(1);
  EXPECT_EQ(host.Generate({{{kL1, {2, 100}}, {kL1, {1}}}, {{kDram, {2, 5}}, {kDram, {2, 5}}}}),
            "launch top_k_s8_l1_dram_requant_bin:top_k 64/64 \"top_k_L3_Q0\" after 0\n"
            "  {4294705155 1073741824 5138}, " +
                Word(2.0f) + ", buffer in0+0, buffer out0+0, buffer out1+0, {" + Pair(100, 2) +
                Pair(1, 1) + Pair(5, 2) + Pair(1, 1) +
                "100 200 200 1 5 10 10 1 5 10 10 1}, buffer in1+0\n");
  // The extents are logged at rank 4, filled up with leading ones, although the tile has rank 2.
  EXPECT_EQ(log.Take(),
            "DEBUG: [VLX NN] TopK::GenKernels: [0/1]\n"
            "DEBUG: [VLX NN] TopK::GenKernels: tileInputShape = [ 1 1 2 100 ]\n"
            "DEBUG: [VLX NN] TopK::GenKernels: tileOutputShape = [ 1 1 2 5 ]\n"
            "DEBUG: [VLX NN] TopK::GenKernels: tileInputPitch4D = [ 1 1 2 100 ]\n"
            "DEBUG: [VLX NN] TopK::GenKernels: tileOutputPitch4D = [ 1 1 2 5 ]\n"
            "DEBUG: [VLX NN] TopK::GenKernels: tileOutput1Pitch4D = [ 1 1 2 5 ]\n"
            "DEBUG: [VLX NN] TopK::GenKernels: inputZeroPt = 3\n"
            "DEBUG: [VLX NN] TopK::GenKernels: outputZeroPt = -4\n"
            "DEBUG: [VLX NN] TopK::GenKernels: left_shift = 20\n"
            "DEBUG: [VLX NN] TopK::GenKernels: outputShift = 18\n"
            "DEBUG: [VLX NN] TopK::GenKernels: scale = 2\n"
            "DEBUG: clFlags =  -lvlx_glsu_desc -DDO_REQUANT -DSIGNED "
            " -DSRC_ADDR_SPACE=__fast_global -DDST0_ADDR_SPACE=__global"
            " -DDST1_ADDR_SPACE=__global -DSRC_UNI_PTR_T=uni_fast_global_char_ptr_t"
            " -DSRC_UINT_UNI_PTR_T=uni_fast_global_uint_ptr_t"
            " -DDST0_UNI_PTR_T=uni_global_char_ptr_t -DDST1_UNI_PTR_T=uni_global_int_ptr_t"
            " -DK_ADDR_SPACE=__fast_global -DK_UNI_PTR_T=uni_fast_global_int_ptr_t\n"
            "DEBUG: kernel_name = top_k\n"
            "DEBUG: [VLX NN] TopK::kernel New a kernel with binary header\n");
}

// Two types, two row classes and three placements give the twelve programs. Rows of 64 take the
// c64 kernel and rows of 65 the general one. L2 and DRAM share a program name, and unlike in
// SquaredDifference they may be mixed between input and outputs.
TEST(TopKTest, EveryRequantisingProgramIsReached) {
  const struct {
    TensorDataType type;
    uint32_t row;
    MemoryType input, outputs;
    const char* launch;
  } cases[] = {
      {UInt8, 64, kL1, kL1, "top_k_c64_u8_l1_requant_bin:top_k_c64 "},
      {UInt8, 64, kDram, kDram, "top_k_c64_u8_dram_requant_bin:top_k_c64 "},
      {UInt8, 64, kL1, kDram, "top_k_c64_u8_l1_dram_requant_bin:top_k_c64 "},
      {UInt8, 65, kL1, kL1, "top_k_u8_l1_requant_bin:top_k "},
      {UInt8, 65, kDram, kL2, "top_k_u8_dram_requant_bin:top_k "},
      {UInt8, 65, kL1, kL2, "top_k_u8_l1_dram_requant_bin:top_k "},
      {Int8, 64, kL1, kL1, "top_k_c64_s8_l1_requant_bin:top_k_c64 "},
      {Int8, 64, kL2, kDram, "top_k_c64_s8_dram_requant_bin:top_k_c64 "},
      {Int8, 64, kL1, kDram, "top_k_c64_s8_l1_dram_requant_bin:top_k_c64 "},
      {Int8, 65, kL1, kL1, "top_k_s8_l1_requant_bin:top_k "},
      {Int8, 65, kL2, kL2, "top_k_s8_dram_requant_bin:top_k "},
      {Int8, 65, kL1, kDram, "top_k_s8_l1_dram_requant_bin:top_k "},
  };
  for (const auto& c : cases) {
    Host host;
    // The scales are equal, so the zero points 0 and 9 alone force the requantising programs.
    host.Create(Ranking(MakeTensor(c.type, {2, c.row}, 1, 0), MakeTensor(c.type, {2, 5}, 1, 9)));
    EXPECT_THAT(host.Generate({{{c.input, {2, c.row}}, {kL1, {1}}},
                               {{c.outputs, {2, 5}}, {c.outputs, {2, 5}}}}),
                StartsWith(std::string("launch ") + c.launch));
  }
}

// What counts is the effective value, not how it is written. A missing zero point reads as 0, so
// it differs from 3 but equals 0, and several identical scales and zero points count as one. The
// support check is stricter and refuses each of these rows, even those that end in a plain launch.
// Float16 ignores quantisation altogether, including a scale of 0.
TEST(TopKTest, AnotherQuantisationIsComputedWhereKernelsKnowIt) {
  using Quantisation = QuantParams_V2_0;
  const Quantisation none, half{{false, {0.5f}, {3}}}, several{{true, {0.5f, 0.25f}, {3, 3}}};
  const struct {
    TensorDataType type;
    Quantisation input, output;
    const char* outcome;
  } cases[] = {
      {Int8, half, {{false, {0.5f}, {}}}, "launch top_k_s8_l1_requant_bin:"},
      {Int8, {{false, {0.5f}, {0}}}, {{false, {0.5f}, {}}}, "launch top_k_s8_l1_bin:"},
      {Int8, half, {{true, {0.5f, 0.5f}, {3, 3}}}, "launch top_k_s8_l1_bin:"},
      {UInt8, half, {{true, {2, 2}, {3, 3}}}, "launch top_k_u8_l1_requant_bin:"},
      {Int8, several, half, "Not support per channel quant"},
      {Int8, half, several, "Not support per channel quant"},
      {UInt8, half, {{true, {0.5f}, {3, 4}}}, "Not support per channel quant"},
      {Int8, half, none, "Output 0 has no scale"},
      {UInt8, none, half, "Input 0 has no scale"},
      {Int8, half, {{false, {0}, {3}}}, "Input scale(0.5) can't be brought to output scale(0)"},
      {Float16, several, {{false, {0}, {70000}}}, "launch top_k_sort_f16_l1_bin:"},
  };
  for (const auto& c : cases) {
    ZelkOpInfo_V2_0 info = Ranking(c.type, {2, 100}, {2, 5});
    info.inputs[0].quant_params = c.input;
    info.outputs[0].quant_params = c.output;
    EXPECT_EQ(Host::Refusal(info), "Input 0 quant parms is not equal to output 0 quant parms");
    Host host;
    // The log is kept from before Create, so that a complaint from any of the later calls reaches
    // the comparison below.
    KeptLog log(4);
    host.Create(info);
    // Needed for the Float16 row, which would be refused without its pool.
    host.RequestInternalMemory({});
    const std::string launch = host.Generate(WholeTile(info));
    // Launch text and log are joined because some rows expect a launch and others an error
    // message.
    EXPECT_THAT(launch + log.Take(), HasSubstr(c.outcome));
  }
}

// The same tile is refused before the pool has been requested and launched afterwards. The pool's
// buffer follows the two outputs, and its size in bytes is passed right behind it.
TEST(TopKTest, FloatsAreSortedInTheirPool) {
  Host host;
  host.Create(Ranking(Float16, {3, 70}, {3, 7}));
  const Tile tile{{{kDram, {3, 70}}, {kDram, {1}}}, {{kDram, {3, 7}}, {kDram, {3, 7}}}};
  EXPECT_EQ(host.Generate(tile), "refused");
  host.RequestInternalMemory({});
  EXPECT_EQ(host.Generate(tile),
            "launch top_k_sort_f16_dram_bin:top_k_sort 64/64 \"top_k_sort_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer out0+0, buffer out1+0, buffer local_mem_pool+0, u32 435000, {" +
                Pair(70, 3) + Pair(1, 1) + Pair(7, 3) + Pair(1, 1) +
                "70 210 210 1 7 21 21 1 7 21 21 1}, buffer in1+0\n");
}

// Row lengths sit on both sides of each switch: 64 and 65 for bytes, 32768 and 32769 for Float16,
// where the big_size kernel takes over. In the rows that launch, bytes keep k in L1 even when the
// data lies elsewhere, whereas Float16 has k in the same memory as its outputs. Other placements
// give the empty kernel.
TEST(TopKTest, TypeRowAndPlacementChooseTheKernel) {
  const struct {
    TensorDataType type;
    uint32_t row;
    MemoryType input, output, k;
    const char* launch;
  } cases[] = {
      {UInt8, 64, kL1, kL1, kL1, "top_k_c64_u8_l1_bin:top_k_c64 "},
      {UInt8, 65, kL1, kDram, kL1, "top_k_u8_l1_dram_bin:top_k "},
      {Int8, 64, kDram, kL2, kL1, "top_k_c64_s8_dram_bin:top_k_c64 "},
      {Int8, 65, kL1, kL1, kL1, "top_k_s8_l1_bin:top_k "},
      {Float16, 32768, kL1, kL1, kL1, "top_k_sort_f16_l1_bin:top_k_sort "},
      {Float16, 32769, kL1, kDram, kDram, "top_k_sort_f16_l1_dram_bin:top_k_sort_big_size "},
      // No program has k or an output there.
      {UInt8, 64, kL1, kL1, kDram, "empty_test_bin:empty "},
      {Float16, 64, kL1, kL1, kDram, "empty_test_bin:empty "},
      {Float16, 64, kDram, kDram, kL1, "empty_test_bin:empty "},
      {Int8, 64, kDram, kL1, kL1, "empty_test_bin:empty "},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Ranking(c.type, {2, c.row}, {2, 5}));
    host.RequestInternalMemory({});
    KeptLog log(3);
    EXPECT_THAT(host.Generate({{{c.input, {2, c.row}}, {c.k, {1}}},
                               {{c.output, {2, 5}}, {c.output, {2, 5}}}}),
                StartsWith(std::string("launch ") + c.launch));
    // A row with a real program has to leave the log free of errors, so the expected log follows
    // from the launch name.
    EXPECT_EQ(log.TakeWithoutProgram(),
              std::string(c.launch).starts_with("empty")
                  ? "ERROR: [VLX NN] TopK::kernel Unsupported build combination! "
                    "Run empty kernel!\n"
                  : "");
  }
}

// The operator may have 70000 rows because tiles can divide them, but a single tile of that size
// exceeds the 65535 that half a word can hold. Create therefore succeeds and the refusal comes
// only from Generate.
TEST(TopKTest, WhatTheRecordCantHoldIsRefused) {
  Host host;
  host.Create(Ranking(Int8, {70000, 8}, {70000, 5}));
  KeptLog log(3);
  EXPECT_EQ(host.Generate({{{kL1, {70000, 8}}, {kL1, {1}}}, {{kL1, {1, 5}}, {kL1, {1, 5}}}}),
            "refused");
  EXPECT_EQ(
      log.Take(),
      "ERROR: [VLX NN] TopK::GenKernels: no kernel ranks a tile of 70000x8 into one of 1x5\n");
}

// The output tile needs as many rows as the input tile, and this holds for values and positions
// separately: the last case has 8 rows of values but only 2 of positions.
TEST(TopKTest, EachRowHasItsValuesAndPositions) {
  Host host;
  host.Create(Ranking(Int8, {8, 50}, {8, 5}));
  KeptLog log(3);
  const struct {
    Dims values, positions;
    bool is_ranked;
  } cases[] = {{{8, 5}, {8, 5}, true}, {{2, 5}, {2, 5}, false}, {{8, 5}, {2, 5}, false}};
  for (const auto& c : cases) {
    const std::string launch =
        host.Generate({{{kL1, {8, 50}}, {kL1, {1}}}, {{kL1, c.values}, {kL1, c.positions}}});
    // The pointer difference is the index of the case, printed when the comparison fails.
    EXPECT_EQ(launch != "refused", c.is_ranked) << &c - cases;
    EXPECT_EQ(log.Take().starts_with("ERROR: [VLX NN] TopK::GenKernels: "), !c.is_ranked);
  }
}

TEST(TopKTest, RefusedCallsEndTheProcess) {
  Host host;
  host.Create(Ranking(Int8, {2, 50}, {2, 5}));
  const Tile tile{{{kL1, {2, 50}}, {kL1, {1}}}, {{kL1, {2, 5}}, {kL1, {2, 5}}}};
  // The third argument is how many calls succeed before the refused one. Arguments are set in the
  // order input, values, positions, extents record, so 2 hits the positions and 3 the record. The
  // refusal is armed inside the death test's child process, and so it doesn't carry over into the
  // next check.
  const auto generate = [&](const char* call, int taken) {
    zelk_platform::RefuseNext(call, -50, taken);
    host.Generate(tile);
  };
  EXPECT_DEATH(generate("clSetKernelArg", 2),
               "::GenKernels::GenKernels: setArg\\(tilejob.outputs.at\\(1\\)\\) failed, err: -50");
  EXPECT_DEATH(generate("clSetKernelArg", 3),
               "::GenKernels\\(\\) setArg\\(mTile4D\\) failed, err: -50");
  EXPECT_DEATH(generate("clBatchNDRangeKernelVLX", 0), "TopK::addNDRangeKernelVLX, err: -50");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
