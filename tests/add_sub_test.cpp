#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <limits>

#include "platform/android_log.h"
#include "platform/device_runtime.h"
#include "tests/host.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;
using Type = TensorDataType;
using Dims = std::vector<uint32_t>;

constexpr int kAdd = 0, kSub = 41;

Tensor_V2_0 Int8(Dims dims, float scale = 0.5f) {
  return MakeTensor(Type::Int8, std::move(dims), scale, 0);
}

ZelkOpInfo_V2_0 Binary(int opcode, Type type, Dims input1, Dims input2, Dims output) {
  return Describe(
      opcode,
      {MakeTensor(type, std::move(input1), 0.3f, 3), MakeTensor(type, std::move(input2), 0.5f, -2)},
      {MakeTensor(type, std::move(output), 0.8f, 100)});
}

std::string Words(std::vector<int32_t> values) {
  std::string text;
  for (int32_t value : values) text += (text.empty() ? "" : ", ") + Word(value);
  return text;
}

// Keeps the log, DEBUG lines included if wanted.
class LogKeeper {
 public:
  explicit LogKeeper(const char* level = nullptr) {
    if (level != nullptr) setenv("VLXNN_LOG_LEVEL", level, 1);
    zelk_platform::KeepLog(true);
  }
  ~LogKeeper() {
    zelk_platform::KeepLog(false);
    unsetenv("VLXNN_LOG_LEVEL");
  }
  static std::string Take() {
    std::string text;
    for (const auto& line : zelk_platform::TakeLog()) text += line.text + "\n";
    return text;
  }
};

TEST(AddSubTest, SupportedDescriptions) {
  const std::string add_multiplier =
      "[Halide][Add] _real_output_multiplier must be > 0.0 and < 1.0";
  const std::string sub_multiplier =
      "[Halide][Sub] _real_output_multiplier must be > 0.0 and < 1.0";
  const auto of_type = [](Type type, Dims dims) { return MakeTensor(type, std::move(dims)); };
  const Tensor_V2_0 a = Int8({8, 3}), b = Int8({8, 4});
  const Tensor_V2_0 nan = Int8({8, 3}, std::numeric_limits<float>::quiet_NaN());
  const Tensor_V2_0 bare = of_type(Type::UInt8, {8, 3});
  Tensor_V2_0 scale_only = a;
  scale_only.quant_params.zero_point.clear();
  const Tensor_V2_0 f32 = of_type(Type::Float32, {8, 3}), f16 = of_type(Type::Float16, {8, 3});
  const Tensor_V2_0 u8 = MakeTensor(Type::UInt8, {8, 3}, 0.5f, 0);

  const struct {
    int opcode;
    std::vector<Tensor_V2_0> inputs, outputs;
    std::string reason;
  } cases[] = {
      {kAdd, {a, a}, {a}, ""},
      {kSub, {a, a}, {a}, ""},
      {kAdd, {f16, f16}, {f16}, ""},
      {kAdd, {f32, f32}, {f32}, ""},
      {kSub, {f32, f32}, {f32}, "Input data type(Float32) is not supported!"},
      {kAdd, {a, a, a}, {a}, "Input number(3) is not supported!"},
      {kSub, {a, a}, {}, "Output number(0) is not supported!"},
      {kAdd, {a, Int8({1, 1, 1, 1, 2})}, {a}, "Input shape dimension(5) is not supported!"},
      {kAdd, {a, a}, {Int8({})}, "Output shape dimension(0) is not supported!"},
      {kAdd, {a, a}, {of_type(Type::Bool, {8, 3})}, "Output data type(bool) is not supported!"},
      {kSub, {a, a}, {u8}, "Input data type is not equal to output data type"},
      {kAdd, {a, f32}, {a}, "Input data type is not equal to output data type"},
      {kAdd, {a, Int8({8, 0})}, {a}, "Dim 1 of Input 1(0) is not between 1 and 131072"},
      {kAdd, {a, a}, {Int8({8, 131073})}, "Dim 1 of Output 0(131073) is not between 1 and 131072"},
      {kAdd, {a, a}, {b}, "Input shape0(8x3) is not equal to output shape0(8x4)"},
      {kSub, {a, b}, {a}, "Input shape1(8x4) is not equal to output shape0(8x3)"},
      {kAdd, {a, Int8({3})}, {Int8({7, 7, 7})}, ""},  // broadcasting inputs decide the shape
      {kAdd, {a, a}, {Int8({8, 3}, 0x1p-20f)}, add_multiplier},
      {kSub, {a, a}, {Int8({8, 3}, 0.0f)}, sub_multiplier},
      {kAdd, {a, nan}, {a}, add_multiplier},
      {kSub, {nan, a}, {a}, sub_multiplier},
      {kSub, {Int8({8, 3}, 0.0f), Int8({8, 3}, 0.0f)}, {Int8({8, 3}, 0.0f)}, sub_multiplier},
      {kAdd, {u8, bare}, {u8}, "Input 1 has no scale or no zero point"},
      {kSub, {a, a}, {scale_only}, "Output 0 has no scale or no zero point"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(c.opcode, c.inputs, c.outputs)), c.reason);
  }

  // Sub takes no input multiplier of 1 or more, and gives no reason.
  const ZelkOpInfo_V2_0 negative =
      Describe(kSub, {Int8({8}, -1.0f), Int8({8}, -2.0f)}, {Int8({8}, -1.0f)});
  flatbuf::ZelkOpSerializer serializer;
  char reason[64] = "none";
  EXPECT_FALSE(
      OpApiV2_isSupportedOpFn(serializer.SerializeZelkOpInfo(negative), reason, sizeof reason));
  EXPECT_STREQ(reason, "");
}

struct Variant {
  int opcode;
  Type type;
  const char* word;  // for the type, in names
  bool broadcasts;
};

std::string KernelName(const Variant& v) {
  const bool has_runs = v.type == Type::Int8 || v.type == Type::UInt8;
  return std::string("_nn_add_") + v.word + (v.broadcasts ? "_true" : "_false") +
         "_kernel_output_s0" +
         (v.broadcasts || !has_runs ? "_b_bx___block_id_x_830afc"
                                    : "___outermost___block_id_x_830afc");
}

constexpr Variant kVariants[] = {
    {kAdd, Type::Int8, "int8_t", false},       {kAdd, Type::Int8, "int8_t", true},
    {kAdd, Type::UInt8, "uint8_t", false},     {kAdd, Type::UInt8, "uint8_t", true},
    {kAdd, Type::Float16, "float16_t", false}, {kAdd, Type::Float16, "float16_t", true},
    {kAdd, Type::Float32, "float", false},     {kAdd, Type::Float32, "float", true},
    {kSub, Type::Int8, "int8_t", false},       {kSub, Type::Int8, "int8_t", true},
    {kSub, Type::UInt8, "uint8_t", false},     {kSub, Type::UInt8, "uint8_t", true},
};

TEST(AddSubTest, EveryVariantTakesItsArguments) {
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
  const std::string blocks = Words({43, 5, 4}) + ", u8 1", runs = "u32 1, u8 1, u8 1, u8 0";
  const std::string scale1 = Words({-3, 1288490240}) + ", u8 1";
  const std::string scale_out = "u8 100, u32 1342177260, u8 19";

  for (const Variant& v : kVariants) {
    const std::string scale2 = Words({2, v.opcode == kSub ? -1073741824 : 1073741824}) + ", u8 0";
    const bool is_quantised = v.type == Type::Int8 || v.type == Type::UInt8;
    const std::string arguments =
        is_quantised
            ? (v.broadcasts
                   ? scale1 + ", " + strides1 + ", " + scale2 + ", " + strides2 + ", " + scale_out +
                         ", " + repeated + ", " + blocks
                   : scale1 + ", " + scale2 + ", " + scale_out + ", " + dense + ", " + runs)
            : (v.broadcasts ? strides1 + ", " + strides2 + ", " + repeated + ", " + blocks
                            : dense + ", " + blocks);
    const std::string name = KernelName(v);
    const std::string program =
        v.broadcasts ? name + "_nn_add_" + v.word + "_true_L1_L1_L1_bin" : name + "_L1_bin";

    Host host;
    host.Create(Binary(v.opcode, v.type, {4, 6, 8, 300},
                       v.broadcasts ? Dims{6, 1, 300} : Dims{4, 6, 8, 300}, {4, 6, 8, 300}));
    EXPECT_EQ(host.Generate({.inputs = {input1, v.broadcasts ? repeated2 : dense2},
                             .outputs = {output},
                             .id = {0, 1, 1, 0},
                             .count = {2, 2, 2, 1}}),
              "launch " + program + ":" + name + " 64x1x1/64x1x1 \"" + name + "_L3_Q3\" after 0\n" +
                  "  buffer in0+0, buffer in1+0, buffer out0+0, " + arguments + ", local 1\n");
    EXPECT_EQ(host.events.size(), 1u);
  }
}

TEST(AddSubTest, KernelsKnowTheBlocksOfARow) {
  const struct {
    Type type;
    uint32_t length;
    const char* blocks;
  } cases[] = {
      {Type::Int8, 1, "u32 0, u8 1, u8 1, u8 0"},
      {Type::Int8, 128, "u32 0, u8 1, u8 1, u8 0"},
      {Type::Int8, 129, "u32 0, u8 1, u8 1, u8 1"},
      {Type::Int8, 256, "u32 1, u8 0, u8 0, u8 0"},
      {Type::UInt8, 385, "u32 1, u8 1, u8 1, u8 1"},
      {Type::UInt8, 1000, "u32 3, u8 1, u8 1, u8 1"},
      {Type::Float32, 1, "u32 0, u32 1, u32 0, u8 1"},
      {Type::Float32, 63, "u32 62, u32 1, u32 0, u8 1"},
      {Type::Float16, 64, "u32 63, u32 1, u32 1, u8 0"},
      {Type::Float16, 65, "u32 0, u32 2, u32 1, u8 1"},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Binary(kAdd, c.type, {c.length}, {c.length}, {c.length}));
    const Operand row{kL1, {c.length}};
    EXPECT_THAT(host.Generate({.inputs = {row, row}, .outputs = {row}}),
                EndsWith(std::string(", ") + c.blocks + ", local 1\n"))
        << c.length;
  }
}

TEST(AddSubTest, BroadcastKernelsHaveAProgramForEveryPlacement) {
  for (const Variant& v : kVariants) {
    if (!v.broadcasts) continue;
    Host host;
    host.Create(Binary(v.opcode, v.type, {4, 8}, {8}, {4, 8}));
    for (MemoryType a : {kL1, kDram}) {
      for (MemoryType b : {kL1, kL2}) {
        for (MemoryType c : {kL1, kDram}) {
          const auto place = [](MemoryType kind) { return kind == kL1 ? "_L1" : "_L2"; };
          const std::string program = KernelName(v) + "_nn_add_" + v.word + "_true" + place(a) +
                                      place(b) + place(c) + "_bin";
          const Tile tile{.inputs = {{a, {2, 8}}, {b, {8}}}, .outputs = {{c, {2, 8}}}};
          EXPECT_THAT(host.Generate(tile), StartsWith("launch " + program + ":"));
          EXPECT_THAT(host.Generate(tile), StartsWith("launch " + program + ":"));
        }
      }
    }
  }
}

TEST(AddSubTest, PlainKernelsRunInL1Only) {
  for (const Variant& v : kVariants) {
    if (v.broadcasts) continue;
    Host host;
    host.Create(Binary(v.opcode, v.type, {8}, {8}, {8}));
    Tile tile{.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}};
    const std::string launch = host.Generate(tile);
    EXPECT_THAT(launch, StartsWith("launch " + KernelName(v) + "_L1_bin:"));
    for (Operand* elsewhere : {&tile.inputs[0], &tile.inputs[1], &tile.outputs[0]}) {
      elsewhere->kind = kL2;
      for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(host.Generate(tile), "launch empty_test_bin:empty 1x1x1/1x1x1 after 0\n");
        EXPECT_EQ(host.events.size(), 1u);
      }
      elsewhere->kind = kL1;
    }
    EXPECT_EQ(host.Generate(tile), launch);
  }
}

TEST(AddSubTest, TheLogShowsWhatATileBecomes) {
  Host host;
  host.Create(Binary(kSub, Type::Int8, {2, 8}, {2, 8}, {2, 8}));
  const Tile tile{
      .inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}, .id = {1}, .count = {2}};
  const std::string kernel =
      "_nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc";
  LogKeeper log("1");
  host.Generate(tile);
  const std::string first = log.Take();
  size_t position = 0;
  for (const std::string& line : {
           std::string("[Halide] Sub::GenKernels: [1/2]"),
           std::string("[Halide] Sub::_input1_offset_32 = -3"),
           std::string("[Halide] Sub::_input2_multiplier_32 = -1073741824"),
           std::string("[Halide] Sub::_output_shift_32 = 19"),
           std::string("Original tilejob: "),
           std::string("New tilejob: "),
           std::string("[Halide] Sub::_input2_stride3_32 = 8"),
           "[Halide] kernel_0: " + kernel,
           std::string("[Halide] kernel_0: argument _output is a buffer"),
           std::string("[Halide] kernel_0: argument _output_offset = 100"),
           std::string("[Halide] kernel_0: argument _t104 = 0"),
           std::string("clFlags =  -g \n"),
           "kernelFlags = -DBUILD_" + kernel +
               " -D__address_space__input1=__fast_global -D__uni_ptr__input1_ureg=fast_global"
               " -D__address_space__input2=__fast_global -D__uni_ptr__input2_ureg=fast_global"
               " -D__address_space__output=__fast_global -D__uni_ptr__output_ureg=fast_global\n",
           std::string("[Halide] CreateKernelWithCLBinary!"),
           "[Halide] " + kernel + "::local_dim=64x1x1",
       }) {
    const size_t found = first.find("DEBUG: " + line, position);
    ASSERT_NE(found, std::string::npos) << line << "\nis missing or out of order in\n" << first;
    position = found;
  }
  host.Generate(tile);
  EXPECT_THAT(log.Take(), HasSubstr("[Halide] " + kernel + "::GenKernels: kernel created before"));
}

TEST(AddSubTest, TilingFollowsBroadcast) {
  const struct {
    int opcode;
    Dims input1, input2;
    int fusion, type, format, axis;
    Dims basic1, basic2;
  } cases[] = {
      {kAdd, {1, 40, 20, 8}, {1, 40, 20, 8}, 1, 1, 1, 1, {1, 16, 16, 8}, {1, 16, 16, 8}},
      {kAdd, {2, 8, 8, 3}, {3}, 0, 1, 1, 1, {2, 1, 1, 3}, {1}},
      {kAdd, {40, 20, 8}, {40, 20, 8}, 1, 1, 1, 0, {16, 16, 8}, {16, 16, 8}},
      {kAdd, {40, 20}, {40, 20}, 1, 1, 1, -1, {16, 1}, {16, 1}},
      {kAdd, {40}, {40}, 1, 1, 1, -1, {1}, {1}},
      {kSub, {1, 8, 40, 3}, {1, 8, 40, 3}, 1, 1, 2, 2, {1, 8, 16, 1}, {1, 8, 16, 1}},
      {kSub, {1, 8, 40, 3}, {1, 1, 40, 3}, 0, 0, 2, 2, {1, 8, 1, 1}, {1, 1, 1, 1}},
      {kSub, {8, 40, 3}, {8, 40, 3}, 1, 1, 2, 1, {8, 16, 1}, {8, 16, 1}},
      {kSub, {5, 7}, {5, 7}, 1, 1, 2, 0, {5, 1}, {5, 1}},
      {kSub, {9}, {9}, 1, 1, 2, -1, {1}, {1}},
      {kAdd,
       {kDynamicDimension, 8},
       {kDynamicDimension, 8},
       1,
       1,
       1,
       -1,
       {kDynamicDimension, 1},
       {kDynamicDimension, 1}},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Binary(c.opcode, Type::Int8, c.input1, c.input2, c.input1));
    EXPECT_EQ(host.GetFusionInfo().type, c.fusion);
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, c.type);
    EXPECT_EQ(info.data_format, c.format);
    EXPECT_EQ(info.tile_axis, c.axis);
    ASSERT_EQ(info.basic_tile_shape.size(), 2u);
    EXPECT_EQ(info.basic_tile_shape[0].dims, c.basic1);
    EXPECT_EQ(info.basic_tile_shape[1].dims, c.basic2);
    EXPECT_EQ(host.GetTileInfo().basic_tile_shape.size(), 4u);
    EXPECT_TRUE(host.RequestInternalMemory({}));
  }
}

TEST(AddSubTest, OutputTiles) {
  using Tiles = std::vector<ShapeOffset>;
  const auto at = [](Dims shape, Dims offset) {
    ShapeOffset tile;
    tile.first.dims = std::move(shape);
    tile.second.offsets = std::move(offset);
    return tile;
  };
  const struct {
    Dims input1, input2;
    Tiles tiles;
    ShapeOffset output;
  } cases[] = {
      {{4, 8}, {4, 8}, {at({4, 8}, {0, 0}), at({4, 8}, {0, 0})}, at({4, 8}, {0, 0})},
      {{4, 8}, {4, 8}, {}, at({4, 8}, {0, 0})},
      {{4, 8}, {4, 8}, {at({2, 8}, {2, 0}), at({2, 8}, {2, 0})}, at({2, 8}, {2, 0})},
      {{1, 32, 16, 8},
       {1, 1, 1, 8},
       {at({1, 16, 16, 8}, {0, 16, 0, 0}), at({1, 1, 1, 8}, {0, 0, 0, 0})},
       at({1, 16, 16, 8}, {0, 16, 0, 0})},
      {{32, 8}, {8}, {at({16, 8}, {16, 0}), at({8}, {0})}, at({16, 8}, {16, 0})},
      {{8}, {1, 32, 8}, {at({8}, {0}), at({1, 16, 8}, {0, 16, 0})}, at({1, 16, 8}, {0, 16, 0})},
      {{4, 16, 8},
       {4, 16, 1},
       {at({1, 16, 8}, {3, 0, 0}), at({4, 16, 1}, {4, 16, 0})},
       at({4, 16, 8}, {4, 16, 0})},
      // Two tiles of one shape, cut along a dimension in which input 0 has a single element.
      {{1, 8}, {4, 8}, {at({1, 8}, {0, 0}), at({1, 8}, {3, 0})}, at({1, 8}, {3, 0})},
      {{1, 6, 8},
       {5, 1, 8},
       {at({1, 1, 8}, {0, 4, 0}), at({1, 1, 8}, {2, 0, 0})},
       at({1, 1, 8}, {2, 4, 0})},
      {{4, 8}, {4, 8}, {at({2, 8}, {2, 0})}, at({2, 8}, {2, 0})},  // a tile is missing
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Binary(kAdd, Type::Int8, c.input1, c.input2, c.input1));
    const Tiles result = host.GetOutputShapeOffset(c.tiles);
    ASSERT_EQ(result.size(), 1u);
    EXPECT_EQ(result[0].first.dims, c.output.first.dims);
    EXPECT_EQ(result[0].second.offsets, c.output.second.offsets);
  }
}

TEST(AddSubTest, FloatsNeedNoQuantisation) {
  Host host;
  const Tensor_V2_0 row = MakeTensor(Type::Float32, {8});
  host.Create(Describe(kAdd, {row, row}, {row}));
  LogKeeper log;
  EXPECT_THAT(host.Generate({.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}}),
              StartsWith("launch _nn_add_float_false"));
  EXPECT_EQ(log.Take(), "");
}

TEST(AddSubTest, ARefusedLaunchIsReported) {
  for (const MemoryType kind : {kL1, kDram}) {
    for (const int status : {-5, 0}) {
      Host host;
      host.Create(Binary(kAdd, Type::UInt8, {8}, {8}, {8}));
      const Tile tile{.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kind, {8}}}};
      LogKeeper log;
      zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", status);
      EXPECT_EQ(host.Generate(tile), "refused");
      EXPECT_TRUE(host.events.empty());
      const std::string kernel =
          kind == kL1 ? "_nn_add_uint8_t_false_kernel_output_s0___outermost___block_id_x_830afc"
                      : "empty";
      const std::string no_program =
          kind == kL1 ? "" : "ERROR: [Halide] Unsupported build combination! Run empty kernel!\n";
      EXPECT_EQ(log.Take(), no_program + "ERROR: Add::GenKernels: failed to launch kernel " +
                                kernel + ", err: " + (status == 0 ? "-58" : "-5") + "\n");
      EXPECT_THAT(host.Generate(tile), StartsWith("launch"));
    }
  }
}

TEST(AddSubTest, MissingOperandsAreReported) {
  Host host;
  host.Create(Binary(kSub, Type::Int8, {8}, {8}, {8}));
  const Operand row{kL1, {8}};
  LogKeeper log;
  EXPECT_EQ(host.Generate({.inputs = {row}, .outputs = {row}}), "refused");
  EXPECT_EQ(log.Take(), "ERROR: Sub: the tile job has 1 inputs and 1 outputs, not 2 and 1\n");
  EXPECT_EQ(host.Generate({.inputs = {row, row}, .outputs = {}}), "refused");
  EXPECT_EQ(log.Take(), "ERROR: Sub: the tile job has 2 inputs and 0 outputs, not 2 and 1\n");
}

TEST(AddSubTest, BytesWithoutQuantisationAreReported) {
  Host host;
  const Tensor_V2_0 row = Int8({8}), bare = MakeTensor(Type::Int8, {8});
  host.Create(Describe(kAdd, {row, bare}, {row}));
  LogKeeper log;
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}}),
            "refused");
  EXPECT_EQ(log.Take(), "ERROR: Add::GenKernels: Input 1 has no scale or no zero point\n");
}

TEST(AddSubTest, ARefusedArgumentEndsTheProcess) {
  Host host;
  host.Create(Binary(kAdd, Type::Int8, {4, 8}, {8}, {4, 8}));
  const Tile tile{.inputs = {{kL1, {2, 8}}, {kL1, {8}}}, .outputs = {{kL1, {2, 8}}}};
  const std::string kernel = "_nn_add_int8_t_true_kernel_output_s0_b_bx___block_id_x_830afc";
  EXPECT_DEATH((zelk_platform::RefuseNext("clSetKernelArg", -50, 43), host.Generate(tile)),
               kernel + "::GenKernels: setArg for shared memory fail, err: -50");
  Tile without_memory = tile;
  without_memory.inputs[1].kind = 0;
  EXPECT_DEATH(host.Generate(without_memory),
               kernel + "::GenKernels: setArg _input2 fail, err: -38");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
