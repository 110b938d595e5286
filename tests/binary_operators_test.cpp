// Every operator with two inputs on generated kernels: what its kernels are told of its operands,
// and how its tensors are cut.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/binary_description.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::EndsWith;

TEST(BinaryOperatorsTest, BytesWithoutQuantisationAreTakenAsTheyAre) {
  const auto generate = [](BuiltinOperator opcode, std::vector<float> scales,
                           std::vector<int32_t> zero_points) {
    Tensor_V2_0 bytes = MakeTensor(Type::UInt8, {8});
    bytes.quant_params.scale = std::move(scales);
    bytes.quant_params.zero_point = std::move(zero_points);
    Host host;
    host.Create(
        Describe(opcode, {bytes, bytes}, {Compares(opcode) ? MakeTensor(Type::Bool, {8}) : bytes}));
    return host.Generate({.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}});
  };
  for (const BuiltinOperator opcode :
       {MAXIMUM, MINIMUM, EQUAL, NOT_EQUAL, GREATER_EQUAL, LESS_EQUAL}) {
    const std::string as_they_are = ", u32 0, u32 1073741824, u8 0";
    EXPECT_THAT(generate(opcode, {}, {}),
                testing::HasSubstr("buffer out0+0" + as_they_are + as_they_are +
                                   (Compares(opcode) ? "" : ", u8 0, u32 1073741824, u8 18") +
                                   ", u32 0, u32 0, u32 0, u32 0, u32 8"));
    EXPECT_EQ(generate(opcode, {}, {}), generate(opcode, {1}, {0}));
    EXPECT_EQ(generate(opcode, {0.5f}, {}), generate(opcode, {0.5f}, {0}));
    EXPECT_EQ(generate(opcode, {0.5f, 0.5f}, {3, 3, 3}), generate(opcode, {0.5f}, {3}));
  }
}

// Of an input that holds more than the tile, every row is read from where the tile starts.
TEST(BinaryOperatorsTest, ALargerInputKeepsItsRows) {
  Host host;
  host.Create(Binary(DIV, Type::Float16, {4, 8}, {1}, {4, 8}));
  const std::string strides = Words({1, 8, 32, 32}) + ", " + Words({0, 0, 1, 1});
  EXPECT_THAT(host.Generate({.inputs = {{kL1, {4, 8}}, {kL1, {1}}}, .outputs = {{kL1, {4, 4}}}}),
              EndsWith("buffer out0+0, " + strides + ", " + Words({0, 0, 0, 0, 0, 0, 0, 0}) + ", " +
                       Words({4, 4, 1, 1, 0, 0, 0, 0, 4, 16, 16}) + ", u32 0, u8 1, local 1\n"));
  EXPECT_THAT(host.Generate({.inputs = {{kL1, {4, 8}}, {kL1, {1}}},
                             .outputs = {{kL1, {2, 4}, {}, {}, {1, 4}}}}),
              testing::HasSubstr("buffer in0+24, buffer in1+0, buffer out0+0, " + strides));
}

TEST(BinaryOperatorsTest, AnInputMayLieInsideOfALargerTensorWhereItRepeats) {
  Host host;
  host.Create(Binary(DIV, Type::Float16, {2, 3, 8}, {1, 3, 8}, {2, 3, 8}));
  const Operand whole{kL1, {2, 3, 8}};
  // The third plane of five, from its second row on.
  EXPECT_THAT(host.Generate(
                  {.inputs = {whole, {kL1, {1, 3, 8}, {5, 4, 8}, {2, 1, 0}}}, .outputs = {whole}}),
              testing::HasSubstr("buffer in0+0, buffer in1+128, buffer out0+0, " +
                                 Words({1, 8, 24, 48, 1, 8, 0, 160, 0, 0, 0, 0, 0, -1, 0, 0, 8})));
}

TEST(BinaryOperatorsTest, KernelsKnowTheBlocksOfTheOutput) {
  const struct {
    BuiltinOperator opcode;
    Type type;
    bool broadcasts;
    uint32_t planes, columns;
    const char* blocks;
  } cases[] = {
      {ADD, Type::Int8, false, 1, 1, "u32 0, u8 1, u8 1, u8 0"},
      {ADD, Type::Int8, false, 1, 128, "u32 0, u8 1, u8 1, u8 0"},
      {ADD, Type::Int8, false, 1, 129, "u32 0, u8 1, u8 1, u8 1"},
      {ADD, Type::Int8, false, 1, 256, "u32 1, u8 0, u8 0, u8 0"},
      {ADD, Type::UInt8, false, 1, 385, "u32 1, u8 1, u8 1, u8 1"},
      {ADD, Type::UInt8, false, 1, 1000, "u32 3, u8 1, u8 1, u8 1"},
      {ADD, Type::Float32, false, 1, 1, "u32 0, u32 1, u32 0, u8 1"},
      {ADD, Type::Float32, false, 1, 63, "u32 62, u32 1, u32 0, u8 1"},
      {ADD, Type::Float16, false, 1, 64, "u32 63, u32 1, u32 1, u8 0"},
      {ADD, Type::Float16, false, 1, 65, "u32 0, u32 2, u32 1, u8 1"},
      {MAXIMUM, Type::Int8, true, 64, 5, "u32 63, u32 1, u32 1, u8 0"},
      {MINIMUM, Type::UInt8, true, 65, 5, "u32 0, u32 2, u32 1, u8 1"},
      {LOGICAL_AND, Type::Bool, true, 128, 5, "u32 63, u32 2, u32 2, u8 0"},
      {GREATER_EQUAL, Type::Int8, true, 64, 100, "u32 35, u32 2, u32 1, u8 1"},
      {DIV, Type::Float16, true, 1, 63, "u32 0, u8 1"},
      {DIV, Type::Float16, false, 1, 128, "u32 2, u8 0"},
      {LOGICAL_OR, Type::Bool, false, 1, 769, "u32 0, u8 1, u8 1, u8 1, u8 1, u8 1"},
      {EQUAL, Type::Bool, false, 1, 1024, "u32 1, u8 0, u8 0, u8 0, u8 0, u8 0"},
      {LESS_EQUAL, Type::Bool, false, 1, 1300, "u32 1, u8 1, u8 1, u8 1, u8 0, u8 0"},
  };
  for (const auto& c : cases) {
    const Dims shape{1, c.planes, 2, c.columns}, row{c.columns};
    const Dims& shape2 = c.broadcasts ? row : shape;
    Host host;
    host.Create(Binary(c.opcode, c.type, shape, shape2, shape));
    EXPECT_THAT(
        host.Generate({.inputs = {{kL1, shape, {1, c.planes, 2, c.columns + 1}}, {kL1, shape2}},
                       .outputs = {{kL1, shape}}}),
        EndsWith(std::string(", ") + c.blocks + ", local 1\n"))
        << c.opcode << " " << c.planes << " " << c.columns;
  }
}

TEST(BinaryOperatorsTest, TilingFollowsBroadcast) {
  constexpr uint32_t kAny = kDynamicDimension;
  const struct {
    BuiltinOperator opcode;
    Type type;
    Dims input1, input2;
    int fusion, tile_type, format, axis;
    Dims basic1, basic2;
  } cases[] = {
      {ADD, Type::Int8, {1, 40, 20, 8}, {1, 40, 20, 8}, 1, 1, 1, 1, {1, 16, 16, 8}, {1, 16, 16, 8}},
      {ADD, Type::Int8, {2, 8, 8, 3}, {3}, 0, 1, 1, 1, {2, 1, 1, 3}, {1}},
      {ADD, Type::Int8, {40, 20, 8}, {40, 20, 8}, 1, 1, 1, 0, {16, 16, 8}, {16, 16, 8}},
      {ADD, Type::Int8, {40, 20}, {40, 20}, 1, 1, 1, -1, {16, 1}, {16, 1}},
      {ADD, Type::Int8, {40}, {40}, 1, 1, 1, -1, {1}, {1}},
      {ADD, Type::Int8, {kAny, 8}, {kAny, 8}, 1, 1, 1, -1, {kAny, 1}, {kAny, 1}},
      {SUB, Type::Int8, {1, 8, 40, 3}, {1, 8, 40, 3}, 1, 1, 2, 2, {1, 8, 16, 1}, {1, 8, 16, 1}},
      {SUB, Type::Int8, {1, 8, 40, 3}, {1, 1, 40, 3}, 0, 0, 2, 2, {1, 8, 1, 1}, {1, 1, 1, 1}},
      {SUB, Type::Int8, {8, 40, 3}, {8, 40, 3}, 1, 1, 2, 1, {8, 16, 1}, {8, 16, 1}},
      {SUB, Type::Int8, {5, 7}, {5, 7}, 1, 1, 2, 0, {5, 1}, {5, 1}},
      {SUB, Type::Int8, {9}, {9}, 1, 1, 2, -1, {1}, {1}},
      {MAXIMUM, Type::Int8, {2, 8, 40, 3}, {2, 8, 40, 3}, 1, 1, 2, 2, {2, 8, 16, 1}, {2, 8, 16, 1}},
      {MAXIMUM, Type::Int8, {2, 8, 40, 3}, {1, 1, 1, 3}, 0, 1, 2, 2, {2, 8, 1, 1}, {1, 1, 1, 1}},
      {MINIMUM,
       Type::UInt8,
       {2, 40, 40, 3},
       {2, 40, 40, 3},
       1,
       1,
       1,
       1,
       {2, 16, 16, 3},
       {2, 16, 16, 3}},
      {MINIMUM, Type::UInt8, {2, 40, 40, 3}, {3}, 0, 1, 1, 1, {2, 1, 1, 3}, {1}},
      {DIV, Type::Float16, {2, 40, 40, 3}, {40, 3}, 0, 1, 1, 1, {1, 1, 1, 1}, {1, 1}},
      {DIV, Type::Float16, {5, 7, 9}, {5, 7, 9}, 1, 1, 1, 0, {1, 1, 1}, {1, 1, 1}},
      {LOGICAL_AND,
       Type::Bool,
       {1, 40, 7, 8},
       {1, 40, 7, 8},
       0,
       1,
       1,
       2,
       {1, 16, 7, 8},
       {1, 16, 7, 8}},
      {LOGICAL_AND, Type::Bool, {1, 40, 7, 8}, {7, 8}, 0, 1, 1, 2, {1, 1, 1, 8}, {1, 1}},
      {LOGICAL_OR, Type::Bool, {5, 40, 8}, {5, 40, 8}, 0, 1, 1, 1, {1, 16, 8}, {1, 16, 8}},
      {LOGICAL_OR, Type::Bool, {5, 40}, {5, 40}, 0, 1, 1, 0, {1, 16}, {1, 16}},
      {EQUAL, Type::Int8, {2, 3, 5, 7}, {2, 3, 5, 7}, 1, 1, 1, 1, {2, 1, 1, 7}, {2, 1, 1, 7}},
      {NOT_EQUAL,
       Type::Bool,
       {1, 8, 8, 16},
       {1, 1, 1, 16},
       0,
       1,
       1,
       1,
       {1, 1, 1, 16},
       {1, 1, 1, 16}},
      {GREATER_EQUAL, Type::Int32, {6, 10, 12}, {12}, 0, 1, 1, 0, {1, 1, 12}, {1}},
      {LESS_EQUAL, Type::UInt8, {kAny, 6}, {1, 6}, 0, 1, 1, -1, {kAny, 1}, {1, 1}},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Binary(c.opcode, c.type, c.input1, c.input2, c.input1));
    EXPECT_EQ(host.GetFusionInfo().type, c.fusion);
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, c.tile_type);
    EXPECT_EQ(info.data_format, c.format);
    EXPECT_EQ(info.tile_axis, c.axis);
    ASSERT_EQ(info.basic_tile_shape.size(), 2u);
    EXPECT_EQ(info.basic_tile_shape[0].dims, c.basic1);
    EXPECT_EQ(info.basic_tile_shape[1].dims, c.basic2);
    EXPECT_EQ(host.GetTileInfo().basic_tile_shape.size(), 4u);
    EXPECT_TRUE(host.RequestInternalMemory({}));
  }
}

// The sizes of a dynamic shape, of which there may be too many, stand elsewhere until it is known.
TEST(BinaryOperatorsTest, TilesAreProposedForTheShapeThatWasChecked) {
  ZelkOpInfo_V2_0 info = Binary(EQUAL, Type::Int8, {4, 1}, {4, 1}, {4, 1});
  info.inputs[0].original_shape.dims = Dims(5, kDynamicDimension);
  Host host;
  host.Create(info);
  EXPECT_EQ(host.GetTileInfo().basic_tile_shape.at(0).dims, (Dims{1, 1}));
}

}  // namespace
}  // namespace brivon::zelk::ops::test
