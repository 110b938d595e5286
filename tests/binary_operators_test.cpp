// Every operator with two inputs on generated kernels: what its kernels take, where they run, and
// how its tensors are cut.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::EndsWith;
using testing::StartsWith;

constexpr int kAdd = 0, kSub = 41, kDiv = 42, kMaximum = 55, kMinimum = 57, kGreaterEqual = 62,
              kLessEqual = 63, kEqual = 71, kNotEqual = 72, kLogicalOr = 84, kLogicalAnd = 86;

bool Compares(int opcode) {
  return opcode == kEqual || opcode == kNotEqual || opcode == kGreaterEqual || opcode == kLessEqual;
}

ZelkOpInfo_V2_0 Binary(int opcode, Type type, Dims input1, Dims input2, Dims output) {
  return Describe(
      opcode,
      {MakeTensor(type, std::move(input1), 0.3f, 3), MakeTensor(type, std::move(input2), 0.5f, -2)},
      {MakeTensor(Compares(opcode) ? Type::Bool : type, std::move(output), 0.8f, 100)});
}

std::string Words(std::vector<int32_t> values) {
  std::string text;
  for (int32_t value : values) text += (text.empty() ? "" : ", ") + Word(value);
  return text;
}

// What kernels are told of an output of 2x3x4x300. Most look at its 300 columns, some at its 3
// planes.
constexpr char kNothing[] = "";
constexpr char kBlocks[] = ", u32 43, u32 5, u32 4, u8 1";
constexpr char kPlaneBlocks[] = ", u32 2, u32 1, u32 0, u8 1";
constexpr char kFullBlocks[] = ", u32 4, u8 1";
constexpr char kRuns[] = ", u32 1, u8 1, u8 1, u8 0";
constexpr char kLongRuns[] = ", u32 0, u8 1, u8 1, u8 1, u8 0, u8 0";

struct Kernels {
  int opcode;
  Type type;
  const char* name;  // up to whether the inputs broadcast
  const char* rest;
  const char* id;
  const char* broadcast_blocks;
  const char* plain_blocks;

  std::string Name(bool broadcasts) const {
    if (opcode == kDiv) return "_kernel_output_s0__0_bx___block_id_xda39a3ee5e6b4b0d3255";
    const bool is_float = type == Type::Float16 || type == Type::Float32;
    return std::string(name) + (broadcasts ? "_true" : "_false") + rest +
           (broadcasts || is_float ? "_b_bx" : "___outermost") + "___block_id_x_" + id;
  }
  std::string BroadcastProgram(const std::string& places) const {
    const std::string text = name;
    return Name(true) + "_" + text.substr(opcode == kDiv ? 0 : text.find("nn_")) + "_true" +
           places + "_bin";
  }
  std::string PlainProgram() const {
    return Name(false) + (opcode == kDiv ? "_div_false" : "") + "_L1_bin";
  }
};

constexpr char kFirst[] = "_kernel_output_s0", kLast[] = "_output_s0";
constexpr Kernels kKernels[] = {
    {kAdd, Type::Int8, "_nn_add_int8_t", kFirst, "830afc", kBlocks, kRuns},
    {kAdd, Type::UInt8, "_nn_add_uint8_t", kFirst, "830afc", kBlocks, kRuns},
    {kAdd, Type::Float16, "_nn_add_float16_t", kFirst, "830afc", kBlocks, kBlocks},
    {kAdd, Type::Float32, "_nn_add_float", kFirst, "830afc", kBlocks, kBlocks},
    {kSub, Type::Int8, "_nn_add_int8_t", kFirst, "830afc", kBlocks, kRuns},
    {kSub, Type::UInt8, "_nn_add_uint8_t", kFirst, "830afc", kBlocks, kRuns},
    {kMaximum, Type::Int8, "_nn_Max_int8_t", kFirst, "8bde09", kPlaneBlocks, kRuns},
    {kMaximum, Type::UInt8, "_nn_Max_uint8_t", kFirst, "8bde09", kPlaneBlocks, kRuns},
    {kMinimum, Type::Int8, "_kernel_nn_Min_int8_t", kLast, "921c36", kPlaneBlocks, kRuns},
    {kMinimum, Type::UInt8, "_kernel_nn_Min_uint8_t", kLast, "921c36", kPlaneBlocks, kRuns},
    {kDiv, Type::Float16, "div", "", "", kFullBlocks, kFullBlocks},
    {kLogicalAnd, Type::Bool, "_nn_LogicalAnd", kFirst, "085f40", kPlaneBlocks, kLongRuns},
    {kLogicalOr, Type::Bool, "_nn_LogicalOr", kFirst, "085f40", kPlaneBlocks, kLongRuns},
    {kEqual, Type::Int8, "_kernel_nn_equal_int8_t", kLast, "2fa2bd", kBlocks, kRuns},
    {kEqual, Type::UInt8, "_kernel_nn_equal_uint8_t", kLast, "2fa2bd", kBlocks, kRuns},
    {kEqual, Type::Int32, "_kernel_nn_equal_int32_t", kLast, "1e7143", kBlocks, kNothing},
    {kEqual, Type::Bool, "_kernel_nn_equal_bool", kLast, "1e7143", kBlocks, kLongRuns},
    {kNotEqual, Type::Int8, "_kernel_nn_notequal_int8_t", kLast, "d21c8c", kBlocks, kRuns},
    {kNotEqual, Type::UInt8, "_kernel_nn_notequal_uint8_t", kLast, "d21c8c", kBlocks, kRuns},
    {kNotEqual, Type::Int32, "_kernel_nn_notequal_int32_t", kLast, "957047", kBlocks, kNothing},
    {kNotEqual, Type::Bool, "_kernel_nn_notequal_bool", kLast, "957047", kBlocks, kLongRuns},
    {kGreaterEqual, Type::Int8, "_kernel_nn_greaterequal_int8_t", kLast, "c67f47", kBlocks, kRuns},
    {kGreaterEqual, Type::UInt8, "_kernel_nn_greaterequal_uint8_t", kLast, "c67f47", kBlocks,
     kRuns},
    {kGreaterEqual, Type::Int32, "_kernel_nn_greaterequal_int32_t", kLast, "97e4a4", kBlocks,
     kNothing},
    {kGreaterEqual, Type::Bool, "_kernel_nn_greaterequal_bool", kLast, "97e4a4", kBlocks,
     kLongRuns},
    {kLessEqual, Type::Int8, "_kernel_nn_lessequal_int8_t", kLast, "0915a3", kBlocks, kRuns},
    {kLessEqual, Type::UInt8, "_kernel_nn_lessequal_uint8_t", kLast, "0915a3", kBlocks, kRuns},
    {kLessEqual, Type::Int32, "_kernel_nn_lessequal_int32_t", kLast, "d83217", kBlocks, kNothing},
    {kLessEqual, Type::Bool, "_kernel_nn_lessequal_bool", kLast, "d83217", kBlocks, kLongRuns},
};

std::string LowerCase(std::string text) {
  for (char& c : text) c = static_cast<char>(std::tolower(c));
  return text;
}

TEST(BinaryOperatorsTest, EveryKernelTakesItsArguments) {
  const Operand input1{kL1, {2, 3, 4, 300}, {2, 4, 6, 310}, {0, 1, 2, 5}};
  const Operand dense2{kL1, {2, 3, 4, 300}, {2, 3, 5, 305}, {1, 0, 1, 3}};
  // Stands still along two dimensions, one of them stored with padding.
  const Operand repeated2{kL1, {3, 1, 300}, {3, 2, 305}, {0, 0, 3}};
  const Operand output{kL1, {2, 3, 4, 300}, {2, 3, 4, 320}, {0, 0, 0, 8}};

  const std::string strides1 = Words({1, 310, 1860, 7440}), strides2 = Words({1, 0, 610, 0});
  const std::string out = Words({300, 4, 3, 2, -8, 0, 0, 0, 320, 1280, 3840});
  const std::string dense = Words({-5, -2, -1, 0, 310, 1860, 7440}) + ", " +
                            Words({-3, -1, 0, -1, 305, 1525, 4575}) + ", " + out;
  const std::string repeated = Words({-5, -2, -1, 0, -3, 0, 0, 0}) + ", " + out;
  const std::string scale1 = ", " + Words({-3, 1288490240}) + ", u8 1";

  for (const Kernels& kernels : kKernels) {
    const int opcode = kernels.opcode;
    const bool is_quantised = kernels.type == Type::Int8 || kernels.type == Type::UInt8;
    const std::string scale2 =
        ", " + Words({2, opcode == kSub ? -1073741824 : 1073741824}) + ", u8 0";
    const std::string scale_out = Compares(opcode) ? "" : ", u8 100, u32 1342177260, u8 19";
    const auto if_quantised = [&](const std::string& text) { return is_quantised ? text : ""; };

    for (const bool broadcasts : {true, false}) {
      const std::string arguments =
          broadcasts
              ? if_quantised(scale1) + ", " + strides1 + if_quantised(scale2) + ", " + strides2 +
                    if_quantised(scale_out) + ", " + repeated + kernels.broadcast_blocks
              : if_quantised(scale1 + scale2 + scale_out) + ", " + dense + kernels.plain_blocks;
      const std::string name = kernels.Name(broadcasts);
      Host host;
      host.Create(Binary(opcode, kernels.type, {4, 6, 8, 300},
                         broadcasts ? Dims{6, 1, 300} : Dims{4, 6, 8, 300}, {4, 6, 8, 300}));
      EXPECT_EQ(host.Generate({.inputs = {input1, broadcasts ? repeated2 : dense2},
                               .outputs = {output},
                               .id = {0, 1, 1, 0},
                               .count = {2, 2, 2, 1}}),
                "launch " +
                    (broadcasts ? kernels.BroadcastProgram("_L1_L1_L1") : kernels.PlainProgram()) +
                    ":" + name + " 64x1x1/64x1x1 \"" + LowerCase(name) + "_L3_Q3\" after 0\n" +
                    "  buffer in0+0, buffer in1+0, buffer out0+0" + arguments + ", local 1\n");
      EXPECT_EQ(host.events.size(), 1u);
    }
  }
}

TEST(BinaryOperatorsTest, BytesWithoutQuantisationAreTakenAsTheyAre) {
  const auto generate = [](int opcode, std::vector<float> scales,
                           std::vector<int32_t> zero_points) {
    Tensor_V2_0 bytes = MakeTensor(Type::UInt8, {8});
    bytes.quant_params.scale = std::move(scales);
    bytes.quant_params.zero_point = std::move(zero_points);
    Host host;
    host.Create(
        Describe(opcode, {bytes, bytes}, {Compares(opcode) ? MakeTensor(Type::Bool, {8}) : bytes}));
    return host.Generate({.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}});
  };
  for (const int opcode : {kMaximum, kMinimum, kEqual, kNotEqual, kGreaterEqual, kLessEqual}) {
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
  host.Create(Binary(kDiv, Type::Float16, {4, 8}, {1}, {4, 8}));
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
  host.Create(Binary(kDiv, Type::Float16, {2, 3, 8}, {1, 3, 8}, {2, 3, 8}));
  const Operand whole{kL1, {2, 3, 8}};
  // The third plane of five, from its second row on.
  EXPECT_THAT(host.Generate(
                  {.inputs = {whole, {kL1, {1, 3, 8}, {5, 4, 8}, {2, 1, 0}}}, .outputs = {whole}}),
              testing::HasSubstr("buffer in0+0, buffer in1+128, buffer out0+0, " +
                                 Words({1, 8, 24, 48, 1, 8, 0, 160, 0, 0, 0, 0, 0, -1, 0, 0, 8})));
}

TEST(BinaryOperatorsTest, KernelsKnowTheBlocksOfTheOutput) {
  const struct {
    int opcode;
    Type type;
    bool broadcasts;
    uint32_t planes, columns;
    const char* blocks;
  } cases[] = {
      {kAdd, Type::Int8, false, 1, 1, "u32 0, u8 1, u8 1, u8 0"},
      {kAdd, Type::Int8, false, 1, 128, "u32 0, u8 1, u8 1, u8 0"},
      {kAdd, Type::Int8, false, 1, 129, "u32 0, u8 1, u8 1, u8 1"},
      {kAdd, Type::Int8, false, 1, 256, "u32 1, u8 0, u8 0, u8 0"},
      {kAdd, Type::UInt8, false, 1, 385, "u32 1, u8 1, u8 1, u8 1"},
      {kAdd, Type::UInt8, false, 1, 1000, "u32 3, u8 1, u8 1, u8 1"},
      {kAdd, Type::Float32, false, 1, 1, "u32 0, u32 1, u32 0, u8 1"},
      {kAdd, Type::Float32, false, 1, 63, "u32 62, u32 1, u32 0, u8 1"},
      {kAdd, Type::Float16, false, 1, 64, "u32 63, u32 1, u32 1, u8 0"},
      {kAdd, Type::Float16, false, 1, 65, "u32 0, u32 2, u32 1, u8 1"},
      {kMaximum, Type::Int8, true, 64, 5, "u32 63, u32 1, u32 1, u8 0"},
      {kMinimum, Type::UInt8, true, 65, 5, "u32 0, u32 2, u32 1, u8 1"},
      {kLogicalAnd, Type::Bool, true, 128, 5, "u32 63, u32 2, u32 2, u8 0"},
      {kGreaterEqual, Type::Int8, true, 64, 100, "u32 35, u32 2, u32 1, u8 1"},
      {kDiv, Type::Float16, true, 1, 63, "u32 0, u8 1"},
      {kDiv, Type::Float16, false, 1, 128, "u32 2, u8 0"},
      {kLogicalOr, Type::Bool, false, 1, 769, "u32 0, u8 1, u8 1, u8 1, u8 1, u8 1"},
      {kEqual, Type::Bool, false, 1, 1024, "u32 1, u8 0, u8 0, u8 0, u8 0, u8 0"},
      {kLessEqual, Type::Bool, false, 1, 1300, "u32 1, u8 1, u8 1, u8 1, u8 0, u8 0"},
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

TEST(BinaryOperatorsTest, BroadcastKernelsHaveAProgramForEveryPlacement) {
  for (const Kernels& kernels : kKernels) {
    Host host;
    host.Create(Binary(kernels.opcode, kernels.type, {4, 8}, {8}, {4, 8}));
    for (MemoryType a : {kL1, kDram}) {
      for (MemoryType b : {kL1, kL2}) {
        for (MemoryType c : {kL1, kDram}) {
          std::string places;
          for (MemoryType kind : {a, b, c}) places += kind == kL1 ? "_L1" : "_L2";
          const std::string program = kernels.BroadcastProgram(places);
          const Tile tile{.inputs = {{a, {2, 8}}, {b, {8}}}, .outputs = {{c, {2, 8}}}};
          EXPECT_THAT(host.Generate(tile), StartsWith("launch " + program + ":"));
          EXPECT_THAT(host.Generate(tile), StartsWith("launch " + program + ":"));
        }
      }
    }
  }
}

TEST(BinaryOperatorsTest, PlainKernelsRunInL1Only) {
  for (const Kernels& kernels : kKernels) {
    Host host;
    host.Create(Binary(kernels.opcode, kernels.type, {8}, {8}, {8}));
    Tile tile{.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}};
    const std::string launch = host.Generate(tile);
    EXPECT_THAT(launch, StartsWith("launch " + kernels.PlainProgram() + ":"));

    // The empty kernel of Div runs in the place of its own, as large and under its name.
    const std::string name = "[Halide] " + kernels.Name(false) + "::GenKernels: ";
    const bool stands_in = kernels.opcode == kDiv;
    const std::string empty =
        stands_in ? "64x1x1/64x1x1 \"" + kernels.Name(false) + "_L3_Q0\"" : "1x1x1/1x1x1";
    for (Operand* elsewhere : {&tile.inputs[0], &tile.inputs[1], &tile.outputs[0]}) {
      elsewhere->kind = kL2;
      KeptLog log(3);
      for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(host.Generate(tile), "launch empty_test_bin:empty " + empty + " after 0\n");
        EXPECT_EQ(host.events.size(), 1u);
      }
      EXPECT_EQ(log.TakeWithoutProgram(), "ERROR: " + (stands_in ? name : "[Halide] ") +
                                              "Unsupported build combination! Run empty kernel!\n");
      elsewhere->kind = kL1;
    }
    EXPECT_EQ(host.Generate(tile), launch);
  }
}

TEST(BinaryOperatorsTest, TilingFollowsBroadcast) {
  constexpr uint32_t kAny = kDynamicDimension;
  const struct {
    int opcode;
    Type type;
    Dims input1, input2;
    int fusion, tile_type, format, axis;
    Dims basic1, basic2;
  } cases[] = {
      {kAdd,
       Type::Int8,
       {1, 40, 20, 8},
       {1, 40, 20, 8},
       1,
       1,
       1,
       1,
       {1, 16, 16, 8},
       {1, 16, 16, 8}},
      {kAdd, Type::Int8, {2, 8, 8, 3}, {3}, 0, 1, 1, 1, {2, 1, 1, 3}, {1}},
      {kAdd, Type::Int8, {40, 20, 8}, {40, 20, 8}, 1, 1, 1, 0, {16, 16, 8}, {16, 16, 8}},
      {kAdd, Type::Int8, {40, 20}, {40, 20}, 1, 1, 1, -1, {16, 1}, {16, 1}},
      {kAdd, Type::Int8, {40}, {40}, 1, 1, 1, -1, {1}, {1}},
      {kAdd, Type::Int8, {kAny, 8}, {kAny, 8}, 1, 1, 1, -1, {kAny, 1}, {kAny, 1}},
      {kSub, Type::Int8, {1, 8, 40, 3}, {1, 8, 40, 3}, 1, 1, 2, 2, {1, 8, 16, 1}, {1, 8, 16, 1}},
      {kSub, Type::Int8, {1, 8, 40, 3}, {1, 1, 40, 3}, 0, 0, 2, 2, {1, 8, 1, 1}, {1, 1, 1, 1}},
      {kSub, Type::Int8, {8, 40, 3}, {8, 40, 3}, 1, 1, 2, 1, {8, 16, 1}, {8, 16, 1}},
      {kSub, Type::Int8, {5, 7}, {5, 7}, 1, 1, 2, 0, {5, 1}, {5, 1}},
      {kSub, Type::Int8, {9}, {9}, 1, 1, 2, -1, {1}, {1}},
      {kMaximum,
       Type::Int8,
       {2, 8, 40, 3},
       {2, 8, 40, 3},
       1,
       1,
       2,
       2,
       {2, 8, 16, 1},
       {2, 8, 16, 1}},
      {kMaximum, Type::Int8, {2, 8, 40, 3}, {1, 1, 1, 3}, 0, 1, 2, 2, {2, 8, 1, 1}, {1, 1, 1, 1}},
      {kMinimum,
       Type::UInt8,
       {2, 40, 40, 3},
       {2, 40, 40, 3},
       1,
       1,
       1,
       1,
       {2, 16, 16, 3},
       {2, 16, 16, 3}},
      {kMinimum, Type::UInt8, {2, 40, 40, 3}, {3}, 0, 1, 1, 1, {2, 1, 1, 3}, {1}},
      {kDiv, Type::Float16, {2, 40, 40, 3}, {40, 3}, 0, 1, 1, 1, {1, 1, 1, 1}, {1, 1}},
      {kDiv, Type::Float16, {5, 7, 9}, {5, 7, 9}, 1, 1, 1, 0, {1, 1, 1}, {1, 1, 1}},
      {kLogicalAnd,
       Type::Bool,
       {1, 40, 7, 8},
       {1, 40, 7, 8},
       0,
       1,
       1,
       2,
       {1, 16, 7, 8},
       {1, 16, 7, 8}},
      {kLogicalAnd, Type::Bool, {1, 40, 7, 8}, {7, 8}, 0, 1, 1, 2, {1, 1, 1, 8}, {1, 1}},
      {kLogicalOr, Type::Bool, {5, 40, 8}, {5, 40, 8}, 0, 1, 1, 1, {1, 16, 8}, {1, 16, 8}},
      {kLogicalOr, Type::Bool, {5, 40}, {5, 40}, 0, 1, 1, 0, {1, 16}, {1, 16}},
      {kEqual, Type::Int8, {2, 3, 5, 7}, {2, 3, 5, 7}, 1, 1, 1, 1, {2, 1, 1, 7}, {2, 1, 1, 7}},
      {kNotEqual,
       Type::Bool,
       {1, 8, 8, 16},
       {1, 1, 1, 16},
       0,
       1,
       1,
       1,
       {1, 1, 1, 16},
       {1, 1, 1, 16}},
      {kGreaterEqual, Type::Int32, {6, 10, 12}, {12}, 0, 1, 1, 0, {1, 1, 12}, {1}},
      {kLessEqual, Type::UInt8, {kAny, 6}, {1, 6}, 0, 1, 1, -1, {kAny, 1}, {1, 1}},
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

}  // namespace
}  // namespace brivon::zelk::ops::test
