/*
 * Checks ArgMax and ArgMin from the support check through planning and tiling to the launch text.
 * A Search holds types, shapes and axis and turns itself into an operator description, from which
 * a Host is created that answers questions about fusion, basic tiles and output tiles and then
 * generates a launch. Both operators drop the searched axis from the shape, but only ArgMax has
 * programs that double the output's height and width. The description points into its Search,
 * which therefore has to outlive its use.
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

// A search along one axis; what its description refers to lives as long as this.
struct Search {
  BuiltinOperator opcode;
  TensorDataType type;
  Dims input, output;
  std::vector<uint32_t> axis;

  // The axis tensor refers to the member axis, so a description taken from a temporary Search may
  // only be used within the same full expression.
  ZelkOpInfo_V2_0 Describe() const {
    // The qualification is needed, because the member's name hides the free function.
    return test::Describe(opcode, {MakeTensor(type, input), MakeConstant(UInt32, {1}, axis)},
                          {MakeTensor(Int32, output)});
  }
};

// The batch rule strikes axis 0 of four dimensions only: {2, 3, 5} may be searched along its first
// axis. An output may also not keep the searched axis as a 1, which {2, 1} for {2, 5} shows.
TEST(ArgMaxMinTest, ReasonsOfTheSupportCheck) {
  const auto rule = [](const char* reason) {
    return std::string("[VLX NN] ArgMax::IsSupported: ") + reason;
  };
  // The axis is compared as an unsigned number of 32 bits. 0xFFFFFFFF is therefore not -1 for the
  // last axis, and 259 = 256 + 3 is not mistaken for axis 3.
  const std::string no_axis = rule("Cannot reduce a dimension which is not exist");
  const struct {
    Dims input, output;
    uint32_t axis;
    std::string reason;
  } cases[] = {
      {{5}, {1}, 0, ""},
      {{2, 5}, {2}, 1, ""},
      {{2, 3, 5}, {3, 5}, 0, ""},
      {{1, kDynamicDimension, 8, 16}, {1, kDynamicDimension, 8}, 3, ""},
      {{1, 1, 1, 1, 5}, {1}, 0, "Input shape dimension(5) is not supported!"},
      {{2, 5}, {1, 1, 1, 2}, 0, "Output shape dimension(4) is not supported!"},
      {{2, 0}, {2}, 1, "Dim 1 of Input 0(0) is not between 1 and 131072"},
      {{2, 5}, {131073}, 1, "Dim 0 of Output 0(131073) is not between 1 and 131072"},
      {{1, 4, 8, 16}, {4, 8, 16}, 0, rule("Do not support batch axis")},
      {{1, 4, 8, 16}, {1, 4, 8}, 4, no_axis},
      {{1, 4, 8, 16}, {1, 4, 8}, 0xFFFFFFFF, no_axis},
      {{1, 4, 8, 16}, {1, 4, 8}, 259, no_axis},  // 3 in its first byte
      {{2, 5},
       {2, 1},
       1,
       rule("Only 1 dimension is allowed for same numbers of inputs and outputs")},
      {{5}, {1, 1}, 0, "Output shape dimension(2) is not supported!"},
  };
  for (const auto& c : cases) {
    const Search search{ARG_MAX, Int8, c.input, c.output, {c.axis}};
    EXPECT_EQ(Host::Refusal(search.Describe()), c.reason);
  }
  // Only ArgMax looks for a larger output.
  Search flat{ARG_MAX, Float32, {1, 4, 8, 16}, {4, 8}, {3}};
  EXPECT_EQ(Host::Refusal(flat.Describe()), "Output shape dimension(2) is not supported!");
  flat.opcode = ARG_MIN;
  EXPECT_EQ(Host::Refusal(flat.Describe()), "");

  // Starts from a description that is in order and applies one change, so the reason belongs to
  // that change. The search stays alive until the reason has been found.
  const auto refusal = [](const std::function<void(ZelkOpInfo_V2_0&)>& change) {
    const Search search{ARG_MIN, UInt8, {2, 5}, {2}, {1}};
    ZelkOpInfo_V2_0 info = search.Describe();
    change(info);
    return Host::Refusal(info);
  };
  EXPECT_EQ(refusal([](auto& info) { info.inputs.pop_back(); }),
            "Input number(1) is not supported!");
  EXPECT_EQ(refusal([](auto& info) { info.inputs[0].type = Int32; }),
            "Input data type(Int32) is not supported!");
  EXPECT_EQ(refusal([](auto& info) { info.inputs[1].type = Int32; }),
            "Input data type(Int32) is not supported!");
  EXPECT_EQ(refusal([](auto& info) { info.outputs[0].type = Int64; }),
            "Output data type(Int64) is not supported!");
  EXPECT_EQ(refusal([](auto& info) { info.inputs[1].shape.dims = {2}; }),
            "Dim 0 of Input 1(2) is not between 1 and 1");
  // The axis has to be readable when the operator is checked: a null pointer and a size of 1 byte,
  // too few for a uint32_t, both count as not constant.
  for (const auto& no_constant : std::initializer_list<std::function<void(Tensor_V2_0&)>>{
           [](auto& axis) { axis.data = nullptr; }, [](auto& axis) { axis.data_size = 1; }}) {
    EXPECT_EQ(refusal([&](auto& info) { no_constant(info.inputs[1]); }),
              "[VLX NN] ArgMin::IsSupported: The axis is not constant");
  }
}

// A basic tile keeps the last dimension whole when that is the one searched, since a part of it
// can't tell the position of the extreme value. The others are cut to at most 4 and 512: {1, 10,
// 1000, 32} gives {1, 4, 512, 32}, and {1, 3, 100, 7} stays as it is. A search along axis 2 gets
// no basic tile and tile axis -1. ArgMax with a doubled output has a tile of its own.
TEST(ArgMaxMinTest, TilesHoldTheSearchedAxisWhole) {
  const struct {
    Search search;
    int format, axis;
    std::vector<Dims> basic;
  } cases[] = {
      {{ARG_MAX, Int8, {1, 10, 1000, 32}, {1, 10, 1000}, {3}}, 1, 1, {{1, 4, 512, 32}}},
      {{ARG_MIN, Int8, {1, 3, 100, 7}, {1, 3, 100}, {3}}, 1, 1, {{1, 3, 100, 7}}},
      {{ARG_MAX, Int8, {1, 8, 64, 32}, {1, 16, 128}, {3}}, 1, 1, {{1, 1, 256, 32}}},
      {{ARG_MIN, Int8, {1, 8, 64, 32}, {1, 16, 128}, {3}}, 1, 1, {{1, 4, 64, 32}}},
      {{ARG_MAX, Int8, {1, 10, 1000, 32}, {1, 10, 32}, {2}}, 0, -1, {}},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(c.search.Describe());
    // Asked before the tile info, because this call also sets the type that GetTileInfo reports.
    EXPECT_EQ(host.GetFusionInfo().type, 0);
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, 1);
    EXPECT_EQ(info.data_format, c.format);
    EXPECT_EQ(info.tile_axis, c.axis);
    std::vector<Dims> basic;
    for (const Shape_V2_0& shape : info.basic_tile_shape) basic.push_back(shape.dims);
    EXPECT_EQ(basic, c.basic);
  }
}

TEST(ArgMaxMinTest, EveryQuestionForFusionSetsTheTypeOfTheTiles) {
  TileInfo_V2_0 planned;
  planned.type = kWindowTiles;
  for (const BuiltinOperator opcode : {ARG_MAX, ARG_MIN}) {
    const Search search{opcode, Int8, {4, 8}, {4}, {1}};
    Host host;
    host.Create(search.Describe());
    // The second round shows that the type is set on each call and not only on the first: a plan
    // stored in between is overwritten again.
    for (int i = 0; i < 2; ++i) {
      host.SetTileInfo(planned);
      EXPECT_EQ(host.GetTileInfo().type, kWindowTiles);
      host.GetFusionInfo();
      EXPECT_EQ(host.GetTileInfo().type, kBasicTiles);
    }
  }
}

// The searched dimension drops out of shape and offset, and the others keep their order. With a
// doubled output ArgMax also doubles both: row 3 with 64 columns becomes rows 6 and 7 with 128
// columns. ArgMin has the same shapes in its row but doesn't scale. A single dimension leaves one
// element at 0.
TEST(ArgMaxMinTest, OutputTilesFollowTheInputs) {
  const Dims image = {1, 8, 64, 32}, doubled = {1, 16, 128};
  const struct {
    Search search;
    ShapeOffset input, output;
  } cases[] = {
      {{ARG_MAX, Int8, image, doubled, {3}},
       At({1, 1, 64, 32}, {0, 3, 0, 0}),
       At({1, 2, 128}, {0, 6, 0})},
      {{ARG_MIN, Int8, image, doubled, {3}},
       At({1, 1, 64, 32}, {0, 3, 0, 0}),
       At({1, 1, 64}, {0, 3, 0})},
      {{ARG_MAX, Int8, image, {1, 8, 64}, {3}},
       At({1, 1, 64, 32}, {0, 3, 0, 0}),
       At({1, 1, 64}, {0, 3, 0})},
      {{ARG_MAX, Int8, {1, 4, 8, 16}, {1, 8, 16}, {1}},
       At({1, 4, 8, 16}, {0, 0, 8, 0}),
       At({1, 8, 16}, {0, 8, 0})},
      {{ARG_MAX, Int8, {7}, {1}, {0}}, At({3}, {4}), At({1}, {0})},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(c.search.Describe());
    const std::vector<ShapeOffset> tiles = host.GetOutputShapeOffset({c.input});
    ASSERT_EQ(tiles.size(), 1u);
    EXPECT_EQ(tiles[0].first.dims, c.output.first.dims);
    EXPECT_EQ(tiles[0].second.offsets, c.output.second.offsets);
  }
}

// ArgMax has special programs for bytes searched along the last axis, one for plain and one for
// doubled outputs. Floats, another axis, or rows of 60 instead of 64 fall back to the program of
// the type. ArgMin has one program for each type, whatever the shapes.
TEST(ArgMaxMinTest, ShapesAndTypesChooseTheProgram) {
  const Dims image = {1, 8, 64, 32}, plain = {1, 8, 64}, doubled = {1, 16, 128};
  const struct {
    Search search;
    const char* program;
  } cases[] = {
      {{ARG_MAX, UInt8, image, plain, {3}}, "argmax_permute_u8_bin"},
      {{ARG_MAX, Int8, image, plain, {3}}, "argmax_permute_s8_bin"},
      {{ARG_MAX, UInt8, image, doubled, {3}}, "argmax_resize2x2_u8_bin"},
      {{ARG_MAX, Int8, image, doubled, {3}}, "argmax_resize2x2_s8_bin"},
      {{ARG_MAX, Float16, image, doubled, {3}}, "argmax_f16_bin"},
      {{ARG_MAX, Float32, image, plain, {3}}, "argmax_f32_bin"},
      {{ARG_MAX, UInt8, image, {1, 8, 32}, {2}}, "argmax_u8_bin"},
      {{ARG_MAX, Int8, {1, 8, 60, 32}, {1, 8, 60}, {3}}, "argmax_s8_bin"},
      {{ARG_MIN, UInt8, image, plain, {3}}, "argmin_u8_bin"},
      {{ARG_MIN, Int8, image, doubled, {3}}, "argmin_s8_bin"},
      {{ARG_MIN, Float16, image, plain, {3}}, "argmin_f16_bin"},
      {{ARG_MIN, Float32, image, plain, {3}}, "argmin_f32_bin"},
  };
  for (const auto& [search, program] : cases) {
    Host host;
    host.Create(search.Describe());
    EXPECT_THAT(host.Generate({{{kDram, search.input}}, {{kDram, search.output}}}),
                StartsWith("launch " + std::string(program) + ":kernel_entry 64/64 \""));
  }
}

// The kernel takes four extents, filled with 1 in front, and the axis moves along with them: axis
// 1 of {4, 8, 16} becomes 2 of {1, 4, 8, 16}, and axis 0 of {100} becomes 3. The queue number
// counts tiles row by row: id {0, 1, 2} of {1, 2, 3} is 1 x 3 + 2 = 5.
TEST(ArgMaxMinTest, KernelsKnowATileInFourDimensions) {
  const struct {
    Search search;
    Tile tile;
    const char* launch;
  } cases[] = {
      {{ARG_MAX, UInt8, {1, 8, 64, 32}, {1, 8, 64}, {3}},
       {{{kL1, {1, 4, 64, 32}}}, {{kDram, {1, 4, 64}}}, {0, 1, 2}, {1, 2, 3}},
       "\"argmax_L3_Q5\" after 0\n"
       "  buffer in0.fast+0, u32 1, u32 4, u32 64, u32 32, u32 3, buffer out0+0\n"},
      {{ARG_MIN, Float16, {4, 8, 16}, {4, 16}, {1}},
       {{{kL2, {4, 8, 16}}}, {{kL1, {4, 16}}}},
       "\"argmin_L3_Q0\" after 0\n"
       "  buffer in0+0, u32 1, u32 4, u32 8, u32 16, u32 2, buffer out0.fast+0\n"},
      {{ARG_MAX, Float32, {100}, {1}, {0}},
       {{{kL1, {100}}}, {{kL1, {1}}}},
       "\"argmax_L3_Q0\" after 0\n"
       "  buffer in0.fast+0, u32 1, u32 1, u32 1, u32 100, u32 3, buffer out0.fast+0\n"},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(c.search.Describe());
    EXPECT_THAT(host.Generate(c.tile), testing::EndsWith(c.launch));
  }
}

// The arguments hold extents and an axis but neither pitch nor offset, so a kernel can only search
// dense tiles, and the output has to offer exactly the positions it will write.
TEST(ArgMaxMinTest, TilesThatAKernelCantBeToldAbout) {
  const Search search{ARG_MAX, Int8, {4, 8}, {4}, {1}};
  Host host;
  host.Create(search.Describe());
  KeptLog log(3);
  const std::pair<Operand, Operand> cases[] = {
      {{kL1, {2, 8}, {2, 10}}, {kL1, {2}}},   // padded
      {{kL1, {2, 8}}, {kL1, {2}, {4}, {2}}},  // not from the start
      {{kL1, {2, 8}}, {kL1, {1}}},            // no room for the second position
      {{kL1, {8}}, {kL1, {1}}},               // lacks the axis
      {{kL1, {2, 4, 8}}, {kL1, {8}}},         // has another dimension in its place
  };
  for (const auto& [input, output] : cases) {
    EXPECT_EQ(host.Generate({{input}, {output}}), "refused");
    EXPECT_THAT(log.Take(), HasSubstr("ArgMax::GenKernels: no kernel searches a tile of"));
  }
  // A kernel that doubles the output writes four positions for each.
  const Search doubling{ARG_MAX, Int8, {1, 8, 32, 32}, {1, 16, 64}, {3}};
  // A second operator on the same host; its id picks it for Generate. The input of 8 x 32
  // positions needs an output of 16 x 64, and the tile offers 8 x 64.
  const uint32_t op = host.Create(doubling.Describe());
  EXPECT_EQ(host.Generate({{{kL1, doubling.input}}, {{kL1, {1, 8, 64}}}}, op), "refused");
}

// Tile and tensor are aligned at their last dimension, so axis 1 of {4, 8} is axis 2 of a tile {1,
// 2, 8}, and the output keeps the extra outer 1.
TEST(ArgMaxMinTest, TilesMayHaveMoreOuterDimensions) {
  const Search search{ARG_MAX, Int8, {4, 8}, {4}, {1}};
  Host host;
  host.Create(search.Describe());
  // The offset may have as many dimensions as the tile or as the tensor. A missing outer entry
  // counts as 0, so both give {0, 2}.
  for (const Dims& offset : {Dims{0, 2, 0}, {2, 0}}) {
    const std::vector<ShapeOffset> tiles = host.GetOutputShapeOffset({At({1, 2, 8}, offset)});
    ASSERT_EQ(tiles.size(), 1u);
    EXPECT_EQ(tiles[0].first.dims, (Dims{1, 2}));
    EXPECT_EQ(tiles[0].second.offsets, (Dims{0, 2}));
  }
  EXPECT_THAT(host.Generate({{{kL1, {1, 2, 8}}}, {{kL1, {1, 2}}}}),
              HasSubstr("u32 1, u32 1, u32 2, u32 8, u32 3,"));

  KeptLog log(4);
  // Without a tile, or with one of fewer dimensions than the tensor, the axis can't be placed. The
  // answer is an empty list and an error in the log.
  for (const auto& inputs : {std::vector<ShapeOffset>(), {At({8}, {0})}}) {
    EXPECT_TRUE(host.GetOutputShapeOffset(inputs).empty());
    EXPECT_EQ(log.Take(),
              "ERROR: [VLX NN] ArgMax::GetOutputShapeOffset: "
              "there is no tile of input 0 with 2 or more dimensions\n");
  }
}

TEST(ArgMaxMinTest, TheAxisMayLieAtAnyAddress) {
  const Search search{ARG_MAX, Int8, {4, 8}, {4}, {0}};
  // The alignment of the array makes sure that data + 1 is misaligned for a uint32_t, so the axis
  // can't be read through a plain uint32_t pointer.
  alignas(uint32_t) const uint8_t data[] = {7, 1, 0, 0, 0};
  ZelkOpInfo_V2_0 info = search.Describe();
  info.inputs[1].data = data + 1;
  Host host;
  host.Create(info);
  // The 3 stands for axis 1 of two dimensions. Axis 0, which the search itself was given, would
  // show as 2.
  EXPECT_THAT(host.Generate({{{kL1, {4, 8}}}, {{kL1, {4}}}}), HasSubstr("u32 4, u32 8, u32 3,"));
}

TEST(ArgMaxMinTest, ARefusedArgumentEndsTheProcess) {
  const Search search{ARG_MIN, Int8, {4, 8}, {4}, {1}};
  Host host;
  host.Create(search.Describe());
  const auto generate = [&](int taken) {
    // The runtime accepts as many arguments as taken says and refuses the next, whose index is
    // therefore taken itself.
    zelk_platform::RefuseNext("clSetKernelArg", -50, taken);
    host.Generate({{{kL1, {4, 8}}}, {{kL1, {4}}}});
  };
  // Index 4 is the last extent and index 6 the output buffer, after the input buffer, four extents
  // and the axis. They are set in different places, so the messages name different methods. Each
  // death happens in a child process, which leaves the host usable for the second one.
  EXPECT_DEATH(generate(4), "ArgMin::Execution: setArg\\(4\\) fail, err: -50");
  EXPECT_DEATH(generate(6), "ArgMin::GenKernels: setArg\\(6\\) fail, err: -50");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
