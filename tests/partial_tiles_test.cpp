// Tiles of which kernels would compute a part are refused.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;

// An operator whose output elements need one of each input. Where it takes a single value, that is
// input 1.
struct Elementwise {
  BuiltinOperator opcode;
  TensorDataType type;
  size_t inputs = 1;
  bool merges = true;  // dense dimensions, so that more than four may be few enough
};

void PrintTo(const Elementwise& c, std::ostream* out) { *out << c.opcode; }

// Each parameter gets its own operator over tensors of 2x8. The tests then vary only the tiles and
// compare the text that the host returns: "refused", or the launches of the generated kernels.
class PartialTilesTest : public testing::TestWithParam<Elementwise> {
 protected:
  PartialTilesTest() {
    const Tensor_V2_0 tensor = MakeTensor(GetParam().type, {2, 8}, 1, 0);
    Tensors inputs(GetParam().inputs, tensor);
    // The exponent is a single value, so its tile in Generate has to be a single element as well.
    if (GetParam().opcode == POW) inputs[1].shape.dims = {1};
    softmax_.mBeta = log_softmax_.mBeta = 1;
    // Axis 1 is the row of 8 in a tensor of 2x8.
    softmax_.mAxis = log_softmax_.mAxis = 1;
    BuiltinOptionsBase* options = nullptr;
    if (GetParam().opcode == SOFTMAX) options = &softmax_;
    if (GetParam().opcode == LOG_SOFTMAX) options = &log_softmax_;
    host_.Create(Describe(GetParam().opcode, inputs, {tensor}, options));
  }

  // All inputs get the same operand, apart from the exponent of POW, so one call describes a tile
  // for one input as well as for two.
  std::string Generate(const Operand& input, const Operand& output) {
    Tile tile{std::vector<Operand>(GetParam().inputs, input), {output}};
    if (GetParam().opcode == POW) tile.inputs[1] = {kL1, {1}};
    return host_.Generate(tile);
  }

  // The description given to host_ points at these options. Members are destroyed in reverse
  // order, so host_ has to stay behind them.
  SoftmaxOptions softmax_;
  LogSoftmaxOptions log_softmax_;
  Host host_;
};

TEST_P(PartialTilesTest, AreRefused) {
  KeptLog log(4);
  // The input has 16 elements. An output of 1x8 would use half of them and one of 4x8 would need
  // twice as many; both are refused.
  for (const Dims& output : {Dims{1, 8}, Dims{4, 8}}) {
    EXPECT_EQ(Generate({kL1, {2, 8}}, {kL1, output}), "refused");
    EXPECT_THAT(log.Take(), testing::HasSubstr("an input tile of 2x8 doesn't fill"));
  }
  // The same input with an output that matches it is accepted, so the refusals above are due to
  // the output alone.
  EXPECT_THAT(Generate({kL1, {2, 8}}, {kL1, {2, 8}}), testing::StartsWith("launch"));
}

// Their kernels would take padding for elements.
TEST_P(PartialTilesTest, SoArePaddedInputsOfAnotherShape) {
  if (GetParam().opcode == SOFTMAX || GetParam().opcode == LOG_SOFTMAX) return;  // know rows
  KeptLog log(3);
  // Each row of 8 is followed by 2 elements of padding, so reading 16 elements in one run would
  // take the first row's padding for data.
  EXPECT_EQ(Generate({kL1, {2, 8}, {2, 10}}, {kL1, {16}}), "refused");
  EXPECT_THAT(log.Take(), testing::HasSubstr("2x8"));
}

// They write where the input's dimensions would lie in the output.
TEST_P(PartialTilesTest, DimensionsOfAnotherShapeHaveToBeDense) {
  if (!GetParam().merges || GetParam().opcode == SOFTMAX || GetParam().opcode == LOG_SOFTMAX) {
    return;  // know rows
  }
  // 32 elements in a single run are the measure for the cases below: 4x8 and 2x16 hold as many
  // without gaps and have to give the very same launch.
  const std::string row = Generate({kL1, {32}}, {kL1, {32}});
  EXPECT_THAT(row, testing::HasSubstr("{32 1 1 1"));
  EXPECT_EQ(Generate({kL1, {4, 8}}, {kL1, {2, 16}}), row);
  EXPECT_EQ(Generate({kL1, {2, 16}}, {kL1, {32}}), row);
  // The pitch has a fifth row but the rows still touch, so the 32 elements remain one run.
  EXPECT_EQ(Generate({kL1, {32}}, {kL1, {4, 8}, {5, 8}}), row);  // room behind it
  KeptLog log(3);
  // A pitch of 20 leaves 4 elements free after the first 16, which a run of 32 would write over.
  EXPECT_EQ(Generate({kL1, {32}}, {kL1, {2, 16}, {2, 20}}), "refused");
  EXPECT_THAT(log.Take(), testing::HasSubstr("can't rearrange a tile of 32 into 2x16"));
  EXPECT_EQ(Generate({kL1, {4, 8}}, {kL1, {2, 16}, {2, 20}}), "refused");
}

// An input may repeat along a dimension in which it has one element and the other has more.
TEST(BroadcastPartialTilesTest, AreRefused) {
  // Input 2 belongs to a tensor of 1x8, so its row of 8 may repeat over 4 rows. A tile of {4} or
  // {1} is only part of that row. Input 1 belongs to a tensor of 4x8: with 2 rows, 1 row or 1
  // column for an output of 4x8 it is a part too, and must not be repeated as if it were whole.
  const struct {
    Dims input1, input2, output;
    bool is_filled;
  } cases[] = {
      {{4, 8}, {8}, {4, 8}, true},  {{1, 8}, {8}, {1, 8}, true},  {{4, 8}, {8}, {1, 4, 8}, true},
      {{2, 8}, {8}, {4, 8}, false}, {{4, 8}, {4}, {4, 8}, false}, {{1, 8}, {8}, {4, 8}, false},
      {{4, 1}, {8}, {4, 8}, false}, {{4, 8}, {1}, {4, 8}, false},  // one column of several
  };
  for (const BuiltinOperator opcode : {ADD, MUL}) {
    Host host;
    const Tensor_V2_0 whole = MakeTensor(Float32, {4, 8}, 1, 0);
    host.Create(Describe(opcode, {whole, MakeTensor(Float32, {1, 8}, 1, 0)}, {whole}));
    for (const auto& c : cases) {
      const Tile tile{.inputs = {{kL1, c.input1}, {kL1, c.input2}}, .outputs = {{kL1, c.output}}};
      EXPECT_EQ(host.Generate(tile) != "refused", c.is_filled) << opcode << ", case " << &c - cases;
    }
  }
}

// A host may join dense dimensions.
TEST(BroadcastPartialTilesTest, AWholeTensorInFewerDimensionsMayRepeat) {
  const Tensor_V2_0 images = MakeTensor(Float32, {2, 3, 4, 5}, 1, 0);
  for (const BuiltinOperator opcode : {ADD, MUL}) {
    Host host;
    host.Create(Describe(opcode, {images, MakeTensor(Float32, {3, 4, 5}, 1, 0)}, {images}));
    // 3 * 4 * 5 = 60, so {60} is the whole second tensor and repeats for both images. The single
    // element on the next line is a part of those 60 and is refused.
    EXPECT_NE(host.Generate(Tile{{{kL1, {2, 60}}, {kL1, {60}}}, {{kL1, {2, 60}}}}), "refused");
    EXPECT_EQ(host.Generate(Tile{{{kL1, {2, 60}}, {kL1, {1}}}, {{kL1, {2, 60}}}}), "refused");
  }
}

TEST(BroadcastPartialTilesTest, AnOpenSizeMayBeASingleElement) {
  // With an open width, a tile of 4x1 may be the whole tensor and so may repeat over the 2 columns
  // of the output.
  const Tensor_V2_0 open = MakeTensor(Float32, {4, kDynamicDimension}, 1, 0);
  Host host;
  host.Create(Describe(ADD, {open, MakeTensor(Float32, {2}, 1, 0)}, {open}));
  EXPECT_NE(host.Generate(Tile{{{kL1, {4, 1}}, {kL1, {2}}}, {{kL1, {4, 2}}}}), "refused");
}

// An input that isn't cut like the output is read from where the output tile starts.
TEST(BroadcastPartialTilesTest, ALargerInputHasToHoldTheOutputTile) {
  // Both positions count from the start of the tensor, for an input tile of 4x8 and an output tile
  // of 2x4. From {1, 4} the input holds rows 1 to 4 and columns 4 to 11, enough for an output at
  // {2, 4}. From {0, 0} it ends at column 7, while an output at {2, 5} needs column 8.
  const struct {
    Dims input_from, output_from;
    bool is_held;
  } cases[] = {
      {{0, 0}, {2, 4}, true},  {{1, 0}, {1, 3}, true},  {{1, 4}, {2, 4}, true},
      {{0, 0}, {2, 5}, false}, {{2, 0}, {1, 4}, false}, {{0, 0}, {3, 0}, false},
  };
  for (const BuiltinOperator opcode : {ADD, MUL}) {
    Host host;
    const Tensor_V2_0 whole = MakeTensor(Float32, {9, 16}, 1, 0);
    host.Create(Describe(opcode, {whole, MakeTensor(Float32, {1}, 1, 0)}, {whole}));
    for (const auto& c : cases) {
      KeptLog log(4);
      const Tile tile{.inputs = {{kL1, {4, 8}, {}, {}, c.input_from}, {kL1, {1}}},
                      .outputs = {{kL1, {2, 4}, {}, {}, c.output_from}}};
      EXPECT_EQ(host.Generate(tile) != "refused", c.is_held) << opcode << ", case " << &c - cases;
      // The message has to appear exactly in the refused cases, so a refusal for some other reason
      // doesn't pass.
      EXPECT_EQ(log.Take().find("input 0 doesn't hold all") == std::string::npos, c.is_held);
    }
  }
}

// Its shape may leave the leading 1 out, and the pitch of another operand may have one more.
TEST(BroadcastPartialTilesTest, ARowKeepsItsPlaceInTheTensor) {
  for (const BuiltinOperator opcode : {ADD, MUL}) {
    const Tensor_V2_0 whole = MakeTensor(Float32, {9, 16}, 1, 0);
    // The output is row 2 of the tensor in both spellings, as its position has two values even
    // where its shape has one. Each call makes a new host, so the texts compared don't depend on
    // earlier launches.
    const auto generate_row = [&](const Dims& shape, const Dims& other_pitch) {
      Host host;
      host.Create(Describe(opcode, {whole, MakeTensor(Float32, {1}, 1, 0)}, {whole}));
      return host.Generate(Tile{.inputs = {{kL1, {9, 16}}, {kL1, {1}, other_pitch}},
                                .outputs = {{kL1, shape, {}, {}, {2, 0}}}});
    };
    EXPECT_EQ(generate_row({16}, {1, 1}), generate_row({1, 16}, {1}));
  }
}

TEST_P(PartialTilesTest, SoAreTilesOfMoreDimensionsThanKernelsKnow) {
  if (GetParam().opcode == SOFTMAX || GetParam().opcode == LOG_SOFTMAX) return;  // know rows
  // Both tiles have 2 * 2 * 2 * 2 * 8 = 128 elements. The dense one can be taken as a single run;
  // the pitches of the other leave gaps in every dimension, so nothing can be joined.
  const Operand dense{kL1, {2, 2, 2, 2, 8}}, uneven{kL1, {2, 2, 2, 2, 8}, {3, 3, 3, 3, 9}};
  KeptLog log(4);
  EXPECT_EQ(Generate(uneven, uneven), "refused");
  EXPECT_THAT(log.Take(), testing::HasSubstr(": no kernel computes a tile of 5 dimensions"));
  // Five dense dimensions pass only where the operator joins them into fewer.
  EXPECT_EQ(Generate(dense, dense) != "refused", GetParam().merges);
}

// Test names come from the opcode alone and GoogleTest wants them unique, so an opcode can stand
// here only once. The final false marks operators that don't join dense dimensions.
INSTANTIATE_TEST_SUITE_P(
    Operators, PartialTilesTest,
    testing::Values(Elementwise{RELU, Int8}, Elementwise{POW, Float32, 2},
                    Elementwise{PRELU, Int8, 2}, Elementwise{SQUARED_DIFFERENCE, Float32, 2},
                    Elementwise{SOFTMAX, Float32}, Elementwise{LOG_SOFTMAX, Float32},
                    Elementwise{EXP, Float32, 1, false}, Elementwise{MUL, Float32, 2, false},
                    Elementwise{ADD, Float32, 2, false}, Elementwise{LOGICAL_NOT, Bool, 1, false},
                    Elementwise{FLOOR, Float16, 1, false}),
    [](const auto& info) { return std::string(EnumName(info.param.opcode)); });

}  // namespace
}  // namespace brivon::zelk::ops::test
