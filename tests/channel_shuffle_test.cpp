/*
 * Checks the channel shuffle operator through a simulated host, from the support check over the
 * constant table and the tile sizes to the kernel launches and log lines. The flow is the same
 * throughout: Groups() makes the options, Describe() joins them with tensors, Host::Create() sets
 * the operator up, and Host::Generate() returns the launch of one tile as text. Expectations
 * compare that text, so the kernel's name and the order and width of its arguments are fixed here.
 * A host keeps the operator between calls, so Create() has to come before Generate() or the info
 * getters.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// The axis is stored unsigned, so -1 becomes 0xFFFFFFFF. The operator reads it back as signed,
// which is why its messages below can speak of axis -5.
ChannelShuffleOptions Groups(uint32_t count, int32_t axis) {
  ChannelShuffleOptions options;
  options.mNumGroups = count;
  options.mAxis = static_cast<uint32_t>(axis);
  return options;
}

// Most cases break one rule and expect the reason given for it; an empty reason means the operator
// is accepted. The limits in the texts come from the tensor: rank 4 gives an axis between -4 and
// 3, and the last axis of 10 entries gives 1 to 10 groups. With 4 groups the same axis leaves 10 %
// 4 = 2, the number in the last message. Input and output may differ in shape as long as both hold
// as many elements, as 2x3 and 3x2 do.
TEST(ChannelShuffleTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 tensor = I8({1, 4, 4, 10});
  Tensor_V2_0 two_scales = tensor;
  two_scales.quant_params.scale.push_back(0.5f);
  const struct {
    Tensor_V2_0 input, output;
    ChannelShuffleOptions options;
    const char* reason;
  } cases[] = {
      {tensor, tensor, Groups(2, 3), ""},
      {tensor, tensor, Groups(10, -1), ""},
      {tensor, tensor, Groups(4, -2), ""},
      {I8({2, 3}), I8({3, 2}), Groups(3, 1), ""},
      {MakeTensor(UInt8, {4}), MakeTensor(UInt8, {4}), Groups(2, 0), ""},
      {I8({1, 1, 1, 1, 8}), tensor, {}, "Input shape dimension(5) is not supported!"},
      {MakeTensor(Int16, {8}), tensor, {}, "Input data type(Int16) is not supported!"},
      {tensor, MakeTensor(UInt8, {8}), {}, "Input data type is not equal to output data type"},
      {tensor, two_scales, {}, "Input 0 quant parms is not equal to output 0 quant parms"},
      {I8({4, 131073}), tensor, {}, "Dim 1 of Input 0(131073) is not between 1 and 131072"},
      {I8({2, 3}), I8({2, 4}), {}, "Input size is not equal to Output size"},
      {tensor, tensor, Groups(2, -5), "Input axis(-5) is not between -4 and 3"},
      {tensor, tensor, Groups(2, 4), "Input axis(4) is not between -4 and 3"},
      {tensor, tensor, Groups(0, 3), "Group number(0) is not between 1 and 10"},
      {tensor, tensor, Groups(11, 3), "Group number(11) is not between 1 and 10"},
      {tensor, tensor, Groups(4, 3),
       "The remainder of dividing Input axis by Group num(2) is not supported!"},
  };
  // The copy is deliberate: the table is const, but Describe() takes a pointer to options that
  // aren't. It points into c, which lives until the end of the round.
  for (auto c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(CHANNEL_SHUFFLE, {c.input}, {c.output}, &c.options)),
              c.reason);
  }
}

// As a custom operator the shuffle gets its options as JSON text. Both keys must be there and the
// text must parse; 1.0 is no integer, so it counts as missing. No text at all, one key alone and a
// cut-off object end in the same reason.
TEST(ChannelShuffleTest, NeedsBothOptions) {
  const Tensor_V2_0 tensor = I8({4, 8});
  const auto refusal = [&](const char* json) {
    return Host::Refusal(DescribeCustom("CHANNEL_SHUFFLE", {tensor}, {tensor}, json));
  };
  const char* const reason =
      "[VLX NN] ChannelShuffle::IsSupported: Invalid custom option - mNumGroups/mAxis.";
  EXPECT_EQ(refusal("{\"mNumGroups\": 2, \"mAxis\": 1}"), "");
  // The cast gives the list one element type; a bare nullptr beside string literals would leave it
  // undeduced.
  for (const char* json : {static_cast<const char*>(nullptr), "{\"mNumGroups\": 2}",
                           "{\"mNumGroups\": 2, \"mAxis\": 1.0}", "{\"mNumGroups\": 2,"}) {
    EXPECT_EQ(refusal(json), reason);
  }
  // The builtin operator without an options object is refused with the text of the custom one.
  EXPECT_EQ(Host::Refusal(Describe(CHANNEL_SHUFFLE, {tensor}, {tensor})), reason);
}

// Entry k of the table names the element that moves to place k: (k % groups) * (size / groups) + k
// / groups. For 6 entries in 2 groups, k = 3 gives 1 * 3 + 1 = 4. With as many groups as entries
// each group has one element and the order stays as it is.
TEST(ChannelShuffleTest, TheTableInterleavesTheGroups) {
  const struct {
    uint32_t size, groups;
    // Only the leading entries are compared, so the case of 9 leaves its last one open and the
    // case of 128 shows four.
    std::vector<unsigned char> start;
  } cases[] = {
      {6, 2, {0, 3, 1, 4, 2, 5}},
      {9, 3, {0, 3, 6, 1, 4, 7, 2, 5}},
      {128, 128, {0, 1, 2, 3}},
  };
  for (const auto& c : cases) {
    ChannelShuffleOptions options = Groups(c.groups, -1);
    Host host;
    host.Create(Describe(CHANNEL_SHUFFLE, {I8({4, c.size})}, {I8({4, c.size})}, &options));
    // The request is for 128 bytes whatever the length of the axis, so a table for 6 entries takes
    // as much room as one for 128.
    EXPECT_EQ(host.constant_requests, "shuffleTable 128\n");
    std::vector<unsigned char> table = host.constants["shuffleTable"];
    // Cuts the copy down to the entries that the case lists.
    table.resize(c.start.size());
    EXPECT_EQ(table, c.start);
  }
}

// A basic tile has size 1 in each dimension but the shuffled one, which stays whole because an
// element may move anywhere along it. Tiling is offered on the dimension just before: axis -2 of
// four is 2, so the tile axis is 1. When the shuffled axis is the outermost there is nothing
// before it, which leaves tile axis -1, plain tiles and no basic shape.
TEST(ChannelShuffleTest, TilesKeepTheAxisWhole) {
  const struct {
    Dims tensor;
    int32_t axis, tile_axis;
    std::vector<Dims> tiles;
  } cases[] = {
      {{1, 24, 8, 8}, 1, 0, {{1, 24, 1, 1}}},
      {{1, 24, 8, 8}, 3, 2, {{1, 1, 1, 8}}},
      {{1, 24, 8, 8}, -2, 1, {{1, 1, 8, 1}}},
      {{24, 8, 8}, -3, -1, {}},
      {{8}, 0, -1, {}},
  };
  for (const auto& c : cases) {
    ChannelShuffleOptions options = Groups(2, c.axis);
    Host host;
    host.Create(Describe(CHANNEL_SHUFFLE, {I8(c.tensor)}, {I8(c.tensor)}, &options));
    EXPECT_EQ(host.GetFusionInfo().type, kNoFusion);
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, c.tiles.empty() ? kPlainTiles : kBasicTiles);
    EXPECT_EQ(info.tile_axis, c.tile_axis);
    std::vector<Dims> tiles;
    for (const Shape_V2_0& tile : info.basic_tile_shape) tiles.push_back(tile.dims);
    EXPECT_EQ(tiles, c.tiles);
  }
}

// Two groups along the axis of a tile that is the whole tensor.
struct ShuffleCase {
  int32_t axis;
  // An empty pitch means rows without gaps; otherwise it gives the size in memory of each
  // dimension.
  Dims shape, pitch;
  // The part of the kernel's name between the memory and "_bin".
  std::string variant;
  std::string arguments;  // behind the buffers
};

// The kernel depends on the axis, its length and the gaps. In the _even cases the last axis is
// shuffled by the table, and the last argument is the row count modulo 4: 8, 5, 2 and 1 rows give
// 0, 1, 2 and 1. A last axis of 130 is longer than the 128 entries of the table and goes to a
// block kernel. Those get the block size split by 64: 128 bytes are 2 and 0, 17 bytes are 0 and
// 17. The _gnl kernels take strides for every dimension, such as 65, 6 * 65 = 390 and 5 * 390 =
// 1950.
TEST(ChannelShuffleTest, EachTileHasItsKernelInEachMemory) {
  const ShuffleCase cases[] = {
      {1,
       {8, 100},
       {},
       "_even",
       "u32 100, u32 800, u32 800, u32 100, u32 800, u32 800, u32 0, u32 0, "
       "u16 1, u16 1, u32 1, u16 50, u32 1, u32 0"},
      // Rows that don't follow each other.
      {2,
       {2, 5, 8},
       {2, 6, 8},
       "_even",
       "u32 8, u32 48, u32 96, u32 8, u32 48, u32 96, u32 0, u32 0, "
       "u16 1, u16 2, u32 0, u16 4, u32 0, u32 1"},
      // The first rows of a longer tensor, whose length doesn't matter.
      {1,
       {2, 100},
       {8, 100},
       "_even_noloop",
       "u32 100, u32 200, u32 200, u32 100, u32 200, u32 200, u32 0, u32 0, "
       "u16 1, u16 1, u32 0, u16 50, u32 0, u32 2"},
      {0,
       {6},
       {},
       "_even_noloop",
       "u32 6, u32 6, u32 6, u32 6, u32 6, u32 6, u32 0, u32 0, "
       "u16 1, u16 1, u32 0, u16 3, u32 0, u32 1"},
      {1,
       {3, 4, 16},
       {},
       "_smallin",
       "u32 16, u32 16, u32 0, u32 0, u32 3, u32 16, u32 0, u16 64, u32 64, u32 2, u32 2"},
      {1,
       {3, 4, 17},
       {},
       "_restin",
       "u32 17, u32 17, u32 0, u32 0, u32 3, u32 17, u32 0, u16 17, u32 68, u32 2, u32 2"},
      // With room behind its only block.
      {0,
       {2, 2, 8, 8},
       {3, 2, 8, 8},
       "",
       "u32 8, u32 8, u32 0, u32 0, u32 1, u32 128, u32 2, u16 0, u32 256, u32 1, u32 2"},
      // A long row may be padded, ...
      {1,
       {3, 130},
       {3, 160},
       "_restin",
       "u32 160, u32 160, u32 0, u32 0, u32 3, u32 1, u32 0, u16 1, u32 130, u32 65, u32 2"},
      // ... but what lies behind another axis may not.
      {0,
       {2, 3, 4, 64},
       {2, 3, 4, 80},
       "_gnl",
       "u32 80, u32 320, u32 960, u32 80, u32 320, u32 960, u32 0, u32 0, "
       "u16 2, u16 3, u16 4, u16 1, u16 0, u16 1, u16 2, u32 0"},
      {2,
       {2, 4, 6, 65},
       {2, 5, 6, 65},
       "_restin_gnl",
       "u32 65, u32 390, u32 1950, u32 65, u32 390, u32 1950, u32 0, u32 0, "
       "u16 2, u16 4, u16 6, u16 1, u16 1, u16 3, u16 2, u32 2"},
  };
  KeptLog log(4);
  for (const ShuffleCase& c : cases) {
    ChannelShuffleOptions options = Groups(2, c.axis);
    Host host;
    host.Create(Describe(CHANNEL_SHUFFLE, {I8(c.shape)}, {I8(c.shape)}, &options));
    // The tile brings the table in each case, but only the _even kernels get it as an argument,
    // behind the output.
    const bool has_table = c.variant.starts_with("_even");
    // The first element spells out its tuple type so that the second can be plain braces. Operands
    // in L2 share the kernels named dram, and their buffers lack the ".fast" mark.
    for (const auto& [kind, word, buffer] :
         {std::tuple{kL1, std::string("l1"), std::string(".fast+0, ")}, {kL2, "dram", "+0, "}}) {
      EXPECT_EQ(host.Generate(
                    Tile{{{kind, c.shape, c.pitch}, {kind, {128}}}, {{kind, c.shape, c.pitch}}}),
                "launch channelShuffle_u8_" + word + c.variant +
                    "_bin:channelShuffle 256/64 \"channelShuffle_L3_Q0\" after 0\n  buffer in0" +
                    buffer + "buffer out0" + buffer + (has_table ? "buffer in1" + buffer : "") +
                    c.arguments + "\n");
    }
  }
  // No case may leave a message at this level, so none falls back to the empty kernel.
  EXPECT_EQ(log.Take(), "");
}

// Each tile is looked at afresh: one without gaps doesn't decide for the next.
TEST(ChannelShuffleTest, TilesOfOneOperatorMayDiffer) {
  const Dims shape = {2, 2, 4, 64};
  ChannelShuffleOptions options = Groups(2, 2);
  Host host;
  host.Create(Describe(CHANNEL_SHUFFLE, {I8(shape)}, {I8(shape)}, &options));
  const auto generate = [&](const Operand& input, const Operand& output) {
    return host.Generate(Tile{{input, {kL1, {128}}}, {output}});
  };
  // The part starts at 1 in the first and 2 in the second dimension of a larger buffer. Its
  // strides are 6 * 64 = 384 and 4 * 384 = 1536 bytes, so its offset is 1536 + 2 * 384 = 2304, the
  // number expected below.
  const Operand dense{kL1, shape}, part{kL1, shape, {2, 4, 6, 64}, {1, 2, 0, 0}};
  // Both are gapless halves of a buffer with room for 4 along the outermost dimension. For this
  // shape, such a pitch on the input leads to the _gnl kernel, while on the output it doesn't.
  const Operand first{kL1, shape, {4, 2, 4, 64}}, second{kL1, shape, {4, 2, 4, 64}, {2, 0, 0, 0}};
  EXPECT_THAT(generate(dense, dense), StartsWith("launch channelShuffle_u8_l1_bin"));
  EXPECT_THAT(generate(dense, second), StartsWith("launch channelShuffle_u8_l1_bin"));
  EXPECT_THAT(generate(first, dense), StartsWith("launch channelShuffle_u8_l1_gnl_bin"));
  EXPECT_THAT(generate(part, dense), StartsWith("launch channelShuffle_u8_l1_gnl_bin"));
  EXPECT_THAT(generate(dense, part), AllOf(StartsWith("launch channelShuffle_u8_l1_gnl_bin"),
                                           HasSubstr("u32 0, u32 2304, u16 2")));
}

// Both sides are launched with the strides of the input, 3 and 6, though the output calls itself
// 3x2. That works only while the output has no gaps, so the same tile with a row pitch of 4 is
// refused.
TEST(ChannelShuffleTest, AnOutputOfAnotherShapeTakesTheSameOrder) {
  ChannelShuffleOptions options = Groups(3, 1);
  Host host;
  host.Create(Describe(CHANNEL_SHUFFLE, {I8({2, 3})}, {I8({3, 2})}, &options));
  EXPECT_THAT(host.Generate(Tile{{{kL1, {2, 3}}, {kL1, {128}}}, {{kL1, {3, 2}}}}),
              HasSubstr("u32 3, u32 6, u32 6, u32 3, u32 6, u32 6, u32 0, u32 0,"));
  EXPECT_EQ(host.Generate(Tile{{{kL1, {2, 3}}, {kL1, {128}}}, {{kL1, {3, 2}, {3, 4}}}}), "refused");
}

// There are kernels for tiles whose input, output and table share one memory. One operand
// elsewhere, even just the table, gets a launch without arguments instead of a refusal.
TEST(ChannelShuffleTest, MixedMemoriesRunTheEmptyKernel) {
  ChannelShuffleOptions options = Groups(2, 1);
  Host host;
  host.Create(Describe(CHANNEL_SHUFFLE, {I8({4, 8})}, {I8({4, 8})}, &options));
  const std::tuple<MemoryType, MemoryType, MemoryType> placements[] = {
      {kL1, kDram, kL1}, {kDram, kL1, kDram}, {kL1, kL1, kDram}};
  KeptLog log(4);
  for (const auto& [input, output, table] : placements) {
    EXPECT_EQ(host.Generate(Tile{{{input, {4, 8}}, {table, {128}}}, {{output, {4, 8}}}}),
              "launch empty_test_bin:empty 256/64 \"channelShuffle_L3_Q0\" after 0\n");
  }
  // The three tiles of this operator leave the message once between them, not once each.
  EXPECT_EQ(log.TakeWithoutProgram(),
            "ERROR: [VLX NN] ChannelShuffle::the case no pre-build: Run empty kernel!\n");
}

// The first tile cuts the shuffled axis from 8 to 4 entries, so elements would have to come from
// outside it. The second has an outer size of 65536, one more than the u16 among the arguments can
// hold.
TEST(ChannelShuffleTest, TilesThatKernelsCantBeToldAboutAreRefused) {
  const struct {
    Dims tensor, tile, pitch;
    const char* error;
  } cases[] = {
      {{4, 8}, {4, 4}, {}, "no kernel shuffles 8 entries of an input tile of 4x4"},
      {{65536, 2, 3, 8}, {65536, 2, 3, 8}, {65536, 2, 4, 8}, "no kernel takes 65536 for"},
  };
  KeptLog log(4);
  for (const auto& c : cases) {
    ChannelShuffleOptions options = Groups(2, static_cast<int32_t>(c.tensor.size()) - 1);
    Host host;
    host.Create(Describe(CHANNEL_SHUFFLE, {I8(c.tensor)}, {I8(c.tensor)}, &options));
    EXPECT_EQ(host.Generate(Tile{{{kL1, c.tile, c.pitch}, {kL1, {128}}}, {{kL1, c.tile}}}),
              "refused");
    EXPECT_THAT(log.Take(), HasSubstr(c.error));
  }
}

TEST(ChannelShuffleTest, TheLogTellsHowAKernelWasChosen) {
  ChannelShuffleOptions options = Groups(2, 1);
  Host host;
  host.Create(Describe(CHANNEL_SHUFFLE, {I8({8, 100})}, {I8({8, 100})}, &options));
  // Started after Create(), so the log holds only what Generate() writes. Level 1 lets the debug
  // lines through, unlike the 4 used above.
  KeptLog log(1);
  host.Generate(Tile{{{kL1, {8, 100}}, {kL1, {128}}}, {{kL1, {8, 100}}}});
  const std::string lines = log.Take();
  EXPECT_THAT(lines, StartsWith("DEBUG: [VLX NN] ChannelShuffle::GenKernels:[0/1]\n"
                                "DEBUG: [VLX NN] ChannelShuffle::GenKernels: numGroups =2\n"));
  // The tile sizes are in bytes, 8 * 100 = 800. A shuffle only moves elements, so signed bytes run
  // as uchar.
  EXPECT_THAT(lines, HasSubstr("clFlags =  -DIN_TILE_SIZE=800  -DOUT_TILE_SIZE=800  -DLOAD4 "
                               "-DREST_INNER -DDATA_TYPE=uchar -DSRC_SPACE=__fast_global "));
  EXPECT_THAT(lines,
              EndsWith("ChannelShuffle::GenKernels:use pre-build kernel binary: u8_l1_even\n"
                       "DEBUG: [VLX NN] ChannelShuffle::kernel.set Binary Args\n"
                       "DEBUG: [VLX NN] ChannelShuffle::kernel.set Binary Args: same Mem\n"));
}

}  // namespace
}  // namespace brivon::zelk::ops::test
