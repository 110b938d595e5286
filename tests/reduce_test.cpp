// REDUCE_MAX, REDUCE_MIN and REDUCE_ANY.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/created_operator.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::HasSubstr;
using Axes = std::vector<int32_t>;

// What a description refers to lives as long as this.
struct Reduction {
  BuiltinOperator opcode = REDUCE_MAX;
  Tensor_V2_0 input, output;
  Axes axes = {-1};
  bool keep_dims = false;
  ReducerOptions options = {};

  // Not const, because it writes the options and hands out their address. A copy of this object
  // would not be what an earlier description points to, so the original has to stay in place while
  // the description is used.
  ZelkOpInfo_V2_0 Describe() {
    // Copied on each call, so a change of keep_dims counts from the next description on.
    options.mKeepDims = keep_dims;
    const auto count = static_cast<uint32_t>(axes.size());
    return test::Describe(opcode, {input, MakeConstant(Type::Int32, {count}, axes)}, {output},
                          &options);
  }
};

// Writes each tile as its shape and offset, such as 1x256 at 0x256. No tiles at all give an empty
// text, which tests use to recognise a refusal.
std::string Text(const std::vector<ShapeOffset>& tiles) {
  std::string text;
  for (const auto& [shape, offset] : tiles) {
    text += shape.DebugStr() + " at " + Shape_V2_0{{offset.offsets}}.DebugStr();
  }
  return text;
}

TEST(ReduceTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 rows = U8({4, 8}), row = U8({4});
  const Tensor_V2_0 i8 = MakeTensor(Type::Int8, {4}, 1, 0), truth = MakeTensor(Type::Bool, {4, 8});
  const Tensor_V2_0 bare = MakeTensor(Type::UInt8, {4});
  Tensor_V2_0 scale_only = rows;
  scale_only.quant_params.zero_point.clear();
  // Not const, since Describe writes into the reduction. The limit of 65535 holds for reduced
  // dimensions: 65536 alone is refused over axis 0, while 131072x8 passes over its last axis.
  // Scales may be missing or 0 on both sides, but 0.5 cannot be turned into 0. With kept
  // dimensions the output needs the rank of the input, so 4x8 to 4 fails there.
  struct {
    Reduction reduction;
    const char* reason;
  } cases[] = {
      {{REDUCE_MAX, rows, row}, ""},
      {{REDUCE_MIN, rows, U8({4, 1}), {1, -1}, true}, ""},
      {{REDUCE_ANY, truth, MakeTensor(Type::Bool, {8}), {0}}, ""},
      {{REDUCE_MAX, U8({kDynamicDimension, 8}), row}, ""},
      {{REDUCE_MAX, U8({4, 65535}), row}, ""},
      {{REDUCE_MAX, U8({131072, 8}), U8({131072})}, ""},
      {{REDUCE_MAX, rows, U8({1}), {0, 1}}, ""},
      {{REDUCE_MAX, scale_only, row}, ""},
      {{REDUCE_MIN, MakeTensor(Type::UInt8, {4, 8}), bare}, ""},
      {{REDUCE_MIN, MakeTensor(Type::UInt8, {4, 8}, 0, 0), MakeTensor(Type::UInt8, {4}, 0, 0)}, ""},
      {{REDUCE_MAX, U8({}), row}, "Input shape dimension(0) is not supported!"},
      {{REDUCE_MAX, rows, U8({1, 1, 1, 1, 1})}, "Output shape dimension(5) is not supported!"},
      {{REDUCE_MAX, MakeTensor(Type::Float32, {4, 8}), row},
       "Input data type(Float32) is not supported!"},
      {{REDUCE_ANY, i8, truth}, "Input data type(Int8) is not supported!"},
      {{REDUCE_ANY, truth, i8}, "Output data type(Int8) is not supported!"},
      {{REDUCE_MIN, rows, i8}, "Input data type is not equal to output data type"},
      {{REDUCE_MAX, U8({4, 0}), row}, "Dim 1 of Input 0(0) is not between 1 and 131072"},
      {{REDUCE_MAX, rows, row, {}}, "Dim 0 of Input 1(0) is not between 1 and 131072"},
      {{REDUCE_MAX, rows, U8({131073})}, "Dim 0 of Output 0(131073) is not between 1 and 131072"},
      {{REDUCE_MAX, rows, row, {1, 2}}, "axis(2) is not between -2 and 1"},
      {{REDUCE_MAX, rows, row, {-3}}, "axis(-3) is not between -2 and 1"},
      {{REDUCE_MAX, rows, row, {1}, true}, "Output shape dimension(1) is not supported!"},
      {{REDUCE_MAX, U8({2, 4, 8}), row}, "Output shape dimension(1) is not supported!"},
      {{REDUCE_MAX, U8({4, 65536}), row}, "Dim 1 of Input 0(65536) is not between 1 and 65535"},
      {{REDUCE_MAX, U8({65536}), U8({1})}, "Dim 0 of Input 0(65536) is not between 1 and 65535"},
      {{REDUCE_MAX, rows, bare}, "Output 0 has no scale"},
      {{REDUCE_MAX, rows, MakeTensor(Type::UInt8, {4}, 0, 0)},
       "Input scale(0.5) can't be brought to output scale(0)"},
  };
  // By reference, because the description points at the options inside the case itself.
  for (auto& c : cases) EXPECT_EQ(Host::Refusal(c.reduction.Describe()), c.reason);

  // The remaining faults cannot be expressed by a Reduction, so they are put into a finished
  // description. It is made anew before each change, so that only one fault is present at a time.
  Reduction reduction{REDUCE_MAX, rows, row};
  ZelkOpInfo_V2_0 info = reduction.Describe();
  info.inputs.push_back(row);
  EXPECT_EQ(Host::Refusal(info), "Input number(3) is not supported!");
  info = reduction.Describe();
  info.outputs.clear();
  EXPECT_EQ(Host::Refusal(info), "Output number(0) is not supported!");
  info = reduction.Describe();
  info.inputs[1].type = Type::Int64;
  EXPECT_EQ(Host::Refusal(info), "Input data type(Int64) is not supported!");
  info = reduction.Describe();
  // One axis of 32 bits takes 4 bytes, so 3 bytes cannot hold the list.
  info.inputs[1].data_size = 3;
  EXPECT_EQ(Host::Refusal(info), "Input 1 is no constant list of axes");
  info = reduction.Describe();
  info.option = nullptr;
  EXPECT_EQ(Host::Refusal(info),
            "[VLX NN] Reduce::IsSupported: reducer option should exist but not.");
}

// Reduced dimensions are never cut in these tiles, while the others are limited: a width of 300
// becomes 256 when it stays and remains 300 when it is reduced. Reducing the only dimension leaves
// nothing to cut, and no tile is proposed.
TEST(ReduceTest, TilesHoldReducedDimensionsWhole) {
  const struct {
    Dims input;
    Axes axes;
    const char* tile;
  } cases[] = {
      {{1, 8, 300}, {1}, "1x8x256"},
      {{1, 8, 300}, {2}, "1x2x300"},
      {{1, 1, 300}, {2}, "1x1x300"},
      {{5, 8, 30}, {0, -1}, "5x1x30"},
      {{300}, {0}, ""},
  };
  for (const auto& c : cases) {
    // The parentheses in Dims make a list of as many ones as the input has dimensions, where
    // braces would make a list of two numbers.
    Reduction reduction{REDUCE_MAX, U8(c.input), U8(Dims(c.input.size(), 1)), c.axes, true};
    Host host;
    host.Create(reduction.Describe());
    EXPECT_EQ(host.GetFusionInfo().type, kNoFusion);
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, kBasicTiles);
    EXPECT_EQ(info.data_format, kChannelsLast);
    std::string tiles;
    for (const Shape_V2_0& shape : info.basic_tile_shape) tiles += shape.DebugStr() + " ";
    const std::string axes_tile = " " + std::to_string(c.axes.size()) + " ";
    // Every shape is followed by a space, so 1x8x256 with one axis reads as 1x8x256, then 1, each
    // with its space. Where no tile is expected, the list of axes must be missing too.
    EXPECT_EQ(tiles, *c.tile == '\0' ? "" : c.tile + axes_tile);
  }
}

// The operator is used directly here, without a host. What SetTileInfo stores comes back from
// GetPresentTileInfo alone; GetTileInfo goes on giving the operator's own proposal.
TEST(ReduceTest, TheHostsTilesAndTheProposalStayApart) {
  Reduction reduction{REDUCE_MAX, U8({4, 8}), U8({4})};
  const CreatedOperator op(REDUCE_MAX, "", reduction.Describe());
  TileInfo_V2_0 planned;
  planned.type = kWindowTiles;
  planned.io_shift = 7;
  op->SetTileInfo(planned);
  EXPECT_EQ(op->GetTileInfo().type, kBasicTiles);
  EXPECT_EQ(op->GetTileInfo().io_shift, TileInfo_V2_0().io_shift);
  EXPECT_EQ(op->GetPresentTileInfo().type, kWindowTiles);
  EXPECT_TRUE(op->GetPresentTileInfo().basic_tile_shape.empty());
}

// The memory holds one byte for each result of the largest tile seen. Before any tile is known,
// the request covers the whole output of 600.
TEST(ReduceTest, OutputTilesAndTheMemoryForThem) {
  const ShapeOffset tile = At({1, 8, 256}, {0, 0, 256});
  for (const bool keep_dims : {false, true}) {
    Reduction reduction{REDUCE_MAX,
                        U8({1, 8, 600}),
                        U8(keep_dims ? Dims{1, 1, 600} : Dims{1, 600}),
                        {1},
                        keep_dims};
    Host host;
    host.Create(reduction.Describe());
    EXPECT_TRUE(host.RequestInternalMemory({}));
    EXPECT_EQ(Text(host.GetOutputShapeOffset({tile})),
              keep_dims ? "1x1x256 at 0x0x256" : "1x256 at 0x256");
    // A look at the whole tensor only counts until the next part.
    host.GetOutputShapeOffset({At({1, 8, 600}, {0, 0, 0})});
    EXPECT_TRUE(host.RequestInternalMemory({}));
    // This part of 88 ends the effect of the whole tensor, but the earlier part of 256 still
    // counts, so the third request is for 256 and not for 88.
    host.GetOutputShapeOffset({At({1, 8, 88}, {0, 0, 512})});
    std::vector<uint32_t> layers = {2, 9};
    ASSERT_TRUE(OpApiV2_setLayerList(host.context(), 0, &layers));
    EXPECT_TRUE(host.RequestInternalMemory({}));
    // The first and last entry of the layer list arrive with the request.
    EXPECT_EQ(host.requested_layers, std::pair(2, 9));
    // The three requests in order: nothing seen yet, the whole tensor seen last, then parts only.
    EXPECT_EQ(host.requests, "redTemp 1 600\nredTemp 1 600\nredTemp 1 256\n");
    // A tile with fewer dimensions than the input ends the process, while extra outer ones are
    // accepted elsewhere.
    EXPECT_DEATH(host.GetOutputShapeOffset({At({8, 256}, {0, 256})}),
                 "tileInputShape.Rank\\(\\) == inputRank");
  }

  // 65536 * 32768 results of one byte are 2147483648 bytes, one more than a signed 32-bit integer
  // holds. The request fails before the host is asked for anything.
  Reduction huge{REDUCE_MAX, U8({65536, 32768, 2}), U8({65536, 32768})};
  Reduction longer{REDUCE_MAX, U8({4, 8}), U8({4, 1})};
  Host host;
  host.Create(huge.Describe());
  KeptLog log(4);
  EXPECT_FALSE(host.RequestInternalMemory({}));
  EXPECT_EQ(log.Take(), "ERROR: [VLX NN] Reduce::RequestInternalMemory: redTemp is too large\n");
  EXPECT_EQ(host.requests, "");

  // The second operator lives in the same host and is addressed by its number. Its output has an
  // extra 1 although dimensions are not kept; that is logged as an error, but the tile is still
  // answered.
  const uint32_t op = host.Create(longer.Describe());
  EXPECT_EQ(Text(host.GetOutputShapeOffset({At({2, 8}, {2, 0})}, op)), "2x1 at 2x0");
  EXPECT_EQ(log.Take(),
            "ERROR: Reduce: difference of input/output rank not eqal to num of reduce axis(1).\n");
}

TEST(ReduceTest, TilesMayHaveMoreOuterDimensions) {
  Reduction rows{REDUCE_MAX, U8({4, 8}), U8({4})};
  Host host;
  host.Create(rows.Describe());
  // The two leading ones have no counterpart in the input of rank 2 and are dropped, which leaves
  // 2x8 at 2x0.
  EXPECT_EQ(Text(host.GetOutputShapeOffset({At({1, 1, 2, 8}, {0, 0, 2, 0})})), "2 at 2");
}

// Creating the operator works in spite of the wrong rank. The refusal shows when tiles are asked
// for: none come back, and the log gives the cause.
TEST(ReduceTest, KeptDimensionsNeedAnOutputOfTheSameRank) {
  Reduction wrong{REDUCE_MAX, U8({4, 8}), U8({4}), {1}, true};
  Host host;
  host.Create(wrong.Describe());
  KeptLog log(4);
  EXPECT_EQ(Text(host.GetOutputShapeOffset({At({2, 8}, {2, 0})})), "");
  EXPECT_THAT(log.Take(), HasSubstr("ERROR: [VLX NN] Reduce: no kernel serves the operator: "));
}

// The name of the program combines the reduction, the element type, the memory and, if the scales
// differ, the requantisation. The name of the kernel within it depends on the reduction alone.
TEST(ReduceTest, EachReductionHasItsPrograms) {
  const struct {
    BuiltinOperator opcode;
    Type type;
    float output_scale;
    const char *kernel, *l1, *dram;
  } cases[] = {
      {REDUCE_MAX, Type::UInt8, 0.5f, "reduceMax", "reduceMax_u8_l1_bin", "reduceMax_u8_dram_bin"},
      {REDUCE_MAX, Type::UInt8, 0.25f, "reduceMax", "reduceMax_u8_l1_requant_bin",
       "reduceMax_u8_dram_requant_bin"},
      {REDUCE_MAX, Type::Int8, 0.5f, "reduceMax", "reduceMax_i8_l1_bin", "reduceMax_i8_dram_bin"},
      {REDUCE_MAX, Type::Int8, 0.25f, "reduceMax", "reduceMax_i8_l1_requant_bin",
       "reduceMax_i8_dram_requant_bin"},
      {REDUCE_MIN, Type::UInt8, 0.5f, "reduceMin", "reduceMin_u8_l1_bin", "reduceMin_u8_dram_bin"},
      {REDUCE_MIN, Type::UInt8, 0.25f, "reduceMin", "reduceMin_u8_l1_requant_bin",
       "reduceMin_u8_dram_requant_bin"},
      {REDUCE_MIN, Type::Int8, 0.5f, "reduceMin", "reduceMin_i8_l1_bin", "reduceMin_i8_dram_bin"},
      {REDUCE_MIN, Type::Int8, 0.25f, "reduceMin", "reduceMin_i8_l1_requant_bin",
       "reduceMin_i8_dram_requant_bin"},
      {REDUCE_ANY, Type::Bool, 0.25f, "reduceAny", "reduceAny_b8_l1_bin", "reduceAny_b8_dram_bin"},
  };
  for (const auto& c : cases) {
    Reduction reduction{c.opcode, MakeTensor(c.type, {4, 256}, 0.5f, -3),
                        MakeTensor(c.type, {4}, c.output_scale, -3)};
    // Truth values are never rescaled, so the differing scale of the REDUCE_ANY case must not add
    // arguments.
    const bool requantises = c.output_scale != 0.5f && c.type != Type::Bool;
    // Sizes are packed in pairs, innermost first: 65792 is 1 * 65536 + 256 for a tile of 1x256.
    // With requantisation, 2.0 is the ratio 0.5 / 0.25, and the zero points of -3 appear as 65533
    // in 16 bits.
    const std::string arguments =
        "{65792 65537 65537 65537 256 256 256 1 1 1 0 0 0 0 0 0 0 0}, u16 1, u8 0, u8 1, u8 1, "
        "u8 1" +
        (requantises ? ", " + Word(2.0f) + ", u32 1073741824, u8 18, u16 65533, u16 65533, u8 20\n"
                     : "\n");
    for (const bool in_l1 : {true, false}) {
      Host host;
      // Unless told otherwise the host puts redTemp into fast memory, so only the dram programs
      // need this line. Operands in L2 with redTemp in dram still count as one kind.
      if (!in_l1) host.placed["redTemp"] = kDram;
      host.Create(reduction.Describe());
      ASSERT_TRUE(host.RequestInternalMemory({}));
      const MemoryType kind = in_l1 ? kL1 : kL2;
      EXPECT_EQ(host.Generate(Tile{{{kind, {1, 256}}}, {{kind, {1}}}}),
                "launch " + std::string(in_l1 ? c.l1 : c.dram) + ":" + c.kernel +
                    " 256/64 \"reduce_L3_Q0\" after 0\n  buffer " +
                    (in_l1 ? "in0.fast+0, buffer out0.fast+0, buffer redTemp.fast+0, "
                           : "in0+0, buffer out0+0, buffer redTemp+0, ") +
                    arguments);
    }
  }
}

// Rows of 600 in two halves, of which the second starts a new tile in width as well.
TEST(ReduceTest, KernelsLearnWhereATileLies) {
  Reduction reduction{REDUCE_MAX, U8({1, 8, 4, 600}), U8({1, 4}), {1, -1}};
  Host host;
  host.Create(reduction.Describe());
  ASSERT_TRUE(host.RequestInternalMemory({}));
  // Only the offset varies between the calls, so every difference in the expected text comes from
  // the tile's position.
  const auto generate = [&](const Dims& src_offset) {
    return host.Generate(
        Tile{{{kL1, {1, 8, 2, 300}, {1, 10, 3, 320}, {}, src_offset}}, {{kL1, {1, 2}, {1, 7}}}});
  };
  // 300x2x8x1 of 16 bits each, and 1x2x1x1
  const std::string extents = "{131372 65544 131073 65537 320 960 9600 1 7 7 ";
  // The first half starts the reduced width of 600 but does not end it, which the flags 1 and 0
  // tell. The steps follow from the pitch: 320, 3 * 320 = 960 and 10 * 960 = 9600. The final 5 is
  // axis 1 as bit 4 plus axis 3 as bit 1.
  EXPECT_THAT(generate({0, 0, 0, 0}),
              HasSubstr(extents + "0 0 0 0 0 0 0 0}, u16 1, u8 44, u8 1, u8 0, u8 5\n"));
  // The second half ends the width, so the flags are swapped. The source lies at 300 and 2,
  // innermost first; the result lies at 0 and 2, because the reduced width has no position in the
  // output.
  EXPECT_THAT(generate({0, 0, 2, 300}),
              HasSubstr(extents + "300 2 0 0 0 2 0 0}, u16 1, u8 44, u8 0, u8 1, u8 5\n"));
}

TEST(ReduceTest, BuildOptionsShowInTheLog) {
  Reduction maximum{REDUCE_MAX, U8({4, 8}), U8({4})};
  // Signed elements and a scale that goes from 1 to 2 bring in the options for signs and
  // requantisation, which the first operator does without.
  Reduction minimum{REDUCE_MIN, MakeTensor(Type::Int8, {4, 8}, 1, 0),
                    MakeTensor(Type::Int8, {4}, 2, 0)};
  KeptLog log(1);
  Host host;
  host.Create(maximum.Describe());
  host.RequestInternalMemory({});
  const Tile tile{{{kL1, {4, 8}}}, {{kL1, {4}}}};
  host.Generate(tile);
  EXPECT_THAT(log.Take(),
              HasSubstr("[VLX NN] ReduceMax::flag: -DSRC_ADDR_SPACE=__fast_global"
                        " -DDST_ADDR_SPACE=__fast_global -DTMP_ADDR_SPACE=__fast_global"
                        " -DDATA_TYPE=uchar -DTMP_TYPE=uchar"
                        " -DSRC_UNI_PTR_T=uni_fast_global_uchar_ptr_t"
                        " -DDST_UNI_PTR_T=uni_fast_global_uchar_ptr_t"
                        " -DTMP_UNI_PTR_T=uni_fast_global_uchar_ptr_t"
                        " -DSRC_UNI_US_PTR_T=uni_fast_global_ushort_ptr_t"
                        " -DDST_UNI_US_PTR_T=uni_fast_global_ushort_ptr_t"
                        " -DTMP_UNI_US_PTR_T=uni_fast_global_ushort_ptr_t -cl-restrict-access \n"));
  // The log was emptied by the last Take, so this message can only come from the second run with
  // the same tile.
  host.Generate(tile);
  EXPECT_THAT(log.Take(), HasSubstr("[VLX NN] Reduce::kernel with same arg already exist\n"));

  const uint32_t other = host.Create(minimum.Describe());
  host.RequestInternalMemory({}, other);
  host.Generate(tile, other);
  EXPECT_THAT(log.Take(), HasSubstr("uni_fast_global_char_ptr_t -DDO_REQUANT -DSIGNED "
                                    "-DSRC_UNI_US_PTR_T=uni_fast_global_short_ptr_t"));
}

TEST(ReduceTest, TilesThatNoKernelComputes) {
  Reduction reduction{REDUCE_MAX, U8({4, 8}), U8({4})}, wrong{REDUCE_MAX, U8({4, 8}), U8({4}), {}};
  Host host;
  host.Create(reduction.Describe());
  ASSERT_TRUE(host.RequestInternalMemory({}));
  KeptLog log(4);
  // Input in L1 and output in dram is a mix without a program. An empty kernel is launched, and
  // the middle number of the memory kinds in the log is that of the output.
  EXPECT_EQ(host.Generate(Tile{{{kL1, {4, 8}}}, {{kDram, {4}}}}),
            "launch empty_test_bin:empty 256/64 \"reduce_L3_Q0\" after 0\n");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Reduce::no suitable prebuilt kernel, run empty kernel! "
            "No program reduceMax_u8_elsewhere_bin for memory 1 3 1\n");

  // Four rows cannot give three results, so this tile is refused outright instead of getting the
  // empty kernel.
  TileJob_V2_0 job = host.MakeJob(Tile{{{kL1, {4, 8}}}, {{kL1, {3}}}});
  EXPECT_EQ(host.Generate(job), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Reduce::GenKernels: no kernel reduces a tile of 4x8 to one of 3\n");
  // Now the three rows match the output, which leaves the width as the only fault. 65536 does not
  // fit into the 16 bits of a packed size; 65535, tried next, does.
  job.inputs[0].shape.dims = job.inputs[0].pitch.dims = {3, 65536};
  EXPECT_EQ(host.Generate(job), "refused");
  EXPECT_EQ(
      log.Take(),
      "ERROR: [VLX NN] Reduce::GenKernels: no kernel reduces a tile of 3x65536 to one of 3\n");
  EXPECT_THAT(host.Generate(Tile{{{kL1, {3, 65535}}}, {{kL1, {3}}}}),
              testing::StartsWith("launch reduceMax_u8_l1_bin"));

  // An operator without axes can be created too; its tile is refused with the reason that the
  // support check gives.
  const uint32_t op = host.Create(wrong.Describe());
  EXPECT_EQ(host.Generate(Tile{{{kL1, {4, 8}}}, {{kL1, {4}}}}, op), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Reduce: no kernel serves the operator: "
            "Dim 0 of Input 1(0) is not between 1 and 131072\n");
}

TEST(ReduceTest, TilesNeedTheMemoryThatWasRequested) {
  Reduction reduction{REDUCE_MAX, U8({4, 8}), U8({4})};
  Host host;
  host.Create(reduction.Describe());
  // Has to come before the request: this tile of two rows makes the memory two bytes instead of
  // the four for the whole output.
  host.GetOutputShapeOffset({At({2, 8}, {0, 0})});
  ASSERT_TRUE(host.RequestInternalMemory({}));
  EXPECT_THAT(host.Generate(Tile{{{kL1, {2, 8}}}, {{kL1, {2}}}}), testing::StartsWith("launch"));
  KeptLog log(4);
  EXPECT_EQ(host.Generate(Tile{{{kL1, {3, 8}}}, {{kL1, {3}}}}), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Reduce::GenKernels: the internal memory was requested for 2 results, "
            "not for those of a tile of 3x8\n");
  // One spare byte makes room for a third result. It takes effect with a new request, after which
  // the tile that was refused is launched.
  host.spare_size = 1;
  ASSERT_TRUE(host.RequestInternalMemory({}));
  EXPECT_THAT(host.Generate(Tile{{{kL1, {3, 8}}}, {{kL1, {3}}}}), testing::StartsWith("launch"));
}

TEST(ReduceTest, RefusedArgumentsEndTheProcess) {
  // The scale goes from 0.5 to 1, so requantisation is needed and arguments 9 to 14 exist.
  Reduction reduction{REDUCE_MAX, U8({4, 8}), MakeTensor(Type::UInt8, {4}, 1, 0)};
  Host host;
  host.Create(reduction.Describe());
  host.RequestInternalMemory({});
  // The three buffers are reported one by one, the others in two groups, of which the first and
  // the last argument are tried.
  const std::pair<int, const char*> texts[] = {{0, "0"},   {1, "1"},    {2, "2"},    {3, "3~8"},
                                               {8, "3~8"}, {9, "9~14"}, {14, "9~14"}};
  for (const auto& [index, text] : texts) {
    // Each refusal is armed inside the child process of the death test, so the host in the parent
    // stays unchanged for the next index.
    EXPECT_DEATH((zelk_platform::RefuseNext("clSetKernelArg", -50, index),
                  host.Generate(Tile{{{kL1, {4, 8}}}, {{kL1, {4}}}})),
                 std::string("Reduce::GenKernels: setArg\\(") + text + "\\) fail, err: -50");
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
