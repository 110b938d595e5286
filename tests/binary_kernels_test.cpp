// The generated kernels for two inputs: what they are called, what they take and where they run.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/binary_description.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::StartsWith;

// What kernels are told of an output of 2x3x4x300. Most look at its 300 columns, some at its 3
// planes.
constexpr char kNothing[] = "";
constexpr char kBlocks[] = ", u32 43, u32 5, u32 4, u8 1";
constexpr char kPlaneBlocks[] = ", u32 2, u32 1, u32 0, u8 1";
constexpr char kFullBlocks[] = ", u32 4, u8 1";
constexpr char kRuns[] = ", u32 1, u8 1, u8 1, u8 0";
constexpr char kLongRuns[] = ", u32 0, u8 1, u8 1, u8 1, u8 0, u8 0";

struct Kernel {
  const char* name;
  const char* variant;  // what its programs are called behind that, before the placement
  const char* blocks;

  std::string Program(const std::string& placement) const {
    return std::string(name) + variant + placement + "_bin";
  }
};

struct Kernels {
  BuiltinOperator opcode;
  Type type;
  Kernel broadcasting, plain;
};

constexpr Kernels kKernels[] = {
    {ADD,
     Type::Int8,
     {"_nn_add_int8_t_true_kernel_output_s0_b_bx___block_id_x_830afc", "_nn_add_int8_t_true",
      kBlocks},
     {"_nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc", "", kRuns}},
    {ADD,
     Type::UInt8,
     {"_nn_add_uint8_t_true_kernel_output_s0_b_bx___block_id_x_830afc", "_nn_add_uint8_t_true",
      kBlocks},
     {"_nn_add_uint8_t_false_kernel_output_s0___outermost___block_id_x_830afc", "", kRuns}},
    {ADD,
     Type::Float16,
     {"_nn_add_float16_t_true_kernel_output_s0_b_bx___block_id_x_830afc", "_nn_add_float16_t_true",
      kBlocks},
     {"_nn_add_float16_t_false_kernel_output_s0_b_bx___block_id_x_830afc", "", kBlocks}},
    {ADD,
     Type::Float32,
     {"_nn_add_float_true_kernel_output_s0_b_bx___block_id_x_830afc", "_nn_add_float_true",
      kBlocks},
     {"_nn_add_float_false_kernel_output_s0_b_bx___block_id_x_830afc", "", kBlocks}},
    {SUB,
     Type::Int8,
     {"_nn_add_int8_t_true_kernel_output_s0_b_bx___block_id_x_830afc", "_nn_add_int8_t_true",
      kBlocks},
     {"_nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc", "", kRuns}},
    {SUB,
     Type::UInt8,
     {"_nn_add_uint8_t_true_kernel_output_s0_b_bx___block_id_x_830afc", "_nn_add_uint8_t_true",
      kBlocks},
     {"_nn_add_uint8_t_false_kernel_output_s0___outermost___block_id_x_830afc", "", kRuns}},
    {MAXIMUM,
     Type::Int8,
     {"_nn_Max_int8_t_true_kernel_output_s0_b_bx___block_id_x_8bde09", "_nn_Max_int8_t_true",
      kPlaneBlocks},
     {"_nn_Max_int8_t_false_kernel_output_s0___outermost___block_id_x_8bde09", "", kRuns}},
    {MAXIMUM,
     Type::UInt8,
     {"_nn_Max_uint8_t_true_kernel_output_s0_b_bx___block_id_x_8bde09", "_nn_Max_uint8_t_true",
      kPlaneBlocks},
     {"_nn_Max_uint8_t_false_kernel_output_s0___outermost___block_id_x_8bde09", "", kRuns}},
    {MINIMUM,
     Type::Int8,
     {"_kernel_nn_Min_int8_t_true_output_s0_b_bx___block_id_x_921c36", "_nn_Min_int8_t_true",
      kPlaneBlocks},
     {"_kernel_nn_Min_int8_t_false_output_s0___outermost___block_id_x_921c36", "", kRuns}},
    {MINIMUM,
     Type::UInt8,
     {"_kernel_nn_Min_uint8_t_true_output_s0_b_bx___block_id_x_921c36", "_nn_Min_uint8_t_true",
      kPlaneBlocks},
     {"_kernel_nn_Min_uint8_t_false_output_s0___outermost___block_id_x_921c36", "", kRuns}},
    {DIV,
     Type::Float16,
     {"_kernel_output_s0__0_bx___block_id_xda39a3ee5e6b4b0d3255", "_div_true", kFullBlocks},
     {"_kernel_output_s0__0_bx___block_id_xda39a3ee5e6b4b0d3255", "_div_false", kFullBlocks}},
    {LOGICAL_AND,
     Type::Bool,
     {"_nn_LogicalAnd_true_kernel_output_s0_b_bx___block_id_x_085f40", "_nn_LogicalAnd_true",
      kPlaneBlocks},
     {"_nn_LogicalAnd_false_kernel_output_s0___outermost___block_id_x_085f40", "", kLongRuns}},
    {LOGICAL_OR,
     Type::Bool,
     {"_nn_LogicalOr_true_kernel_output_s0_b_bx___block_id_x_085f40", "_nn_LogicalOr_true",
      kPlaneBlocks},
     {"_nn_LogicalOr_false_kernel_output_s0___outermost___block_id_x_085f40", "", kLongRuns}},
    {EQUAL,
     Type::Int8,
     {"_kernel_nn_equal_int8_t_true_output_s0_b_bx___block_id_x_2fa2bd", "_nn_equal_int8_t_true",
      kBlocks},
     {"_kernel_nn_equal_int8_t_false_output_s0___outermost___block_id_x_2fa2bd", "", kRuns}},
    {EQUAL,
     Type::UInt8,
     {"_kernel_nn_equal_uint8_t_true_output_s0_b_bx___block_id_x_2fa2bd", "_nn_equal_uint8_t_true",
      kBlocks},
     {"_kernel_nn_equal_uint8_t_false_output_s0___outermost___block_id_x_2fa2bd", "", kRuns}},
    {EQUAL,
     Type::Int32,
     {"_kernel_nn_equal_int32_t_true_output_s0_b_bx___block_id_x_1e7143", "_nn_equal_int32_t_true",
      kBlocks},
     {"_kernel_nn_equal_int32_t_false_output_s0___outermost___block_id_x_1e7143", "", kNothing}},
    {EQUAL,
     Type::Bool,
     {"_kernel_nn_equal_bool_true_output_s0_b_bx___block_id_x_1e7143", "_nn_equal_bool_true",
      kBlocks},
     {"_kernel_nn_equal_bool_false_output_s0___outermost___block_id_x_1e7143", "", kLongRuns}},
    {NOT_EQUAL,
     Type::Int8,
     {"_kernel_nn_notequal_int8_t_true_output_s0_b_bx___block_id_x_d21c8c",
      "_nn_notequal_int8_t_true", kBlocks},
     {"_kernel_nn_notequal_int8_t_false_output_s0___outermost___block_id_x_d21c8c", "", kRuns}},
    {NOT_EQUAL,
     Type::UInt8,
     {"_kernel_nn_notequal_uint8_t_true_output_s0_b_bx___block_id_x_d21c8c",
      "_nn_notequal_uint8_t_true", kBlocks},
     {"_kernel_nn_notequal_uint8_t_false_output_s0___outermost___block_id_x_d21c8c", "", kRuns}},
    {NOT_EQUAL,
     Type::Int32,
     {"_kernel_nn_notequal_int32_t_true_output_s0_b_bx___block_id_x_957047",
      "_nn_notequal_int32_t_true", kBlocks},
     {"_kernel_nn_notequal_int32_t_false_output_s0___outermost___block_id_x_957047", "", kNothing}},
    {NOT_EQUAL,
     Type::Bool,
     {"_kernel_nn_notequal_bool_true_output_s0_b_bx___block_id_x_957047", "_nn_notequal_bool_true",
      kBlocks},
     {"_kernel_nn_notequal_bool_false_output_s0___outermost___block_id_x_957047", "", kLongRuns}},
    {GREATER_EQUAL,
     Type::Int8,
     {"_kernel_nn_greaterequal_int8_t_true_output_s0_b_bx___block_id_x_c67f47",
      "_nn_greaterequal_int8_t_true", kBlocks},
     {"_kernel_nn_greaterequal_int8_t_false_output_s0___outermost___block_id_x_c67f47", "", kRuns}},
    {GREATER_EQUAL,
     Type::UInt8,
     {"_kernel_nn_greaterequal_uint8_t_true_output_s0_b_bx___block_id_x_c67f47",
      "_nn_greaterequal_uint8_t_true", kBlocks},
     {"_kernel_nn_greaterequal_uint8_t_false_output_s0___outermost___block_id_x_c67f47", "",
      kRuns}},
    {GREATER_EQUAL,
     Type::Int32,
     {"_kernel_nn_greaterequal_int32_t_true_output_s0_b_bx___block_id_x_97e4a4",
      "_nn_greaterequal_int32_t_true", kBlocks},
     {"_kernel_nn_greaterequal_int32_t_false_output_s0___outermost___block_id_x_97e4a4", "",
      kNothing}},
    {GREATER_EQUAL,
     Type::Bool,
     {"_kernel_nn_greaterequal_bool_true_output_s0_b_bx___block_id_x_97e4a4",
      "_nn_greaterequal_bool_true", kBlocks},
     {"_kernel_nn_greaterequal_bool_false_output_s0___outermost___block_id_x_97e4a4", "",
      kLongRuns}},
    {LESS_EQUAL,
     Type::Int8,
     {"_kernel_nn_lessequal_int8_t_true_output_s0_b_bx___block_id_x_0915a3",
      "_nn_lessequal_int8_t_true", kBlocks},
     {"_kernel_nn_lessequal_int8_t_false_output_s0___outermost___block_id_x_0915a3", "", kRuns}},
    {LESS_EQUAL,
     Type::UInt8,
     {"_kernel_nn_lessequal_uint8_t_true_output_s0_b_bx___block_id_x_0915a3",
      "_nn_lessequal_uint8_t_true", kBlocks},
     {"_kernel_nn_lessequal_uint8_t_false_output_s0___outermost___block_id_x_0915a3", "", kRuns}},
    {LESS_EQUAL,
     Type::Int32,
     {"_kernel_nn_lessequal_int32_t_true_output_s0_b_bx___block_id_x_d83217",
      "_nn_lessequal_int32_t_true", kBlocks},
     {"_kernel_nn_lessequal_int32_t_false_output_s0___outermost___block_id_x_d83217", "",
      kNothing}},
    {LESS_EQUAL,
     Type::Bool,
     {"_kernel_nn_lessequal_bool_true_output_s0_b_bx___block_id_x_d83217",
      "_nn_lessequal_bool_true", kBlocks},
     {"_kernel_nn_lessequal_bool_false_output_s0___outermost___block_id_x_d83217", "", kLongRuns}},
};

std::string LowerCase(std::string text) {
  for (char& c : text) c = static_cast<char>(std::tolower(c));
  return text;
}

TEST(BinaryKernelsTest, EveryKernelTakesItsArguments) {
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
    const BuiltinOperator opcode = kernels.opcode;
    const bool is_quantised = kernels.type == Type::Int8 || kernels.type == Type::UInt8;
    const std::string scale2 =
        ", " + Words({2, opcode == SUB ? -1073741824 : 1073741824}) + ", u8 0";
    const std::string scale_out = Compares(opcode) ? "" : ", u8 100, u32 1342177260, u8 19";
    const auto if_quantised = [&](const std::string& text) { return is_quantised ? text : ""; };

    for (const bool broadcasts : {true, false}) {
      const Kernel& kernel = broadcasts ? kernels.broadcasting : kernels.plain;
      const std::string arguments =
          broadcasts ? if_quantised(scale1) + ", " + strides1 + if_quantised(scale2) + ", " +
                           strides2 + if_quantised(scale_out) + ", " + repeated + kernel.blocks
                     : if_quantised(scale1 + scale2 + scale_out) + ", " + dense + kernel.blocks;
      Host host;
      host.Create(Binary(opcode, kernels.type, {4, 6, 8, 300},
                         broadcasts ? Dims{6, 1, 300} : Dims{4, 6, 8, 300}, {4, 6, 8, 300}));
      EXPECT_EQ(host.Generate({.inputs = {input1, broadcasts ? repeated2 : dense2},
                               .outputs = {output},
                               .id = {0, 1, 1, 0},
                               .count = {2, 2, 2, 1}}),
                "launch " + kernel.Program(broadcasts ? "_L1_L1_L1" : "_L1") + ":" + kernel.name +
                    " 64x1x1/64x1x1 \"" + LowerCase(kernel.name) + "_L3_Q3\" after 0\n" +
                    "  buffer in0+0, buffer in1+0, buffer out0+0" + arguments + ", local 1\n");
      EXPECT_EQ(host.events.size(), 1u);
    }
  }
}

TEST(BinaryKernelsTest, BroadcastKernelsHaveAProgramForEveryPlacement) {
  for (const Kernels& kernels : kKernels) {
    Host host;
    host.Create(Binary(kernels.opcode, kernels.type, {4, 8}, {8}, {4, 8}));
    for (MemoryType a : {kL1, kDram}) {
      for (MemoryType b : {kL1, kL2}) {
        for (MemoryType c : {kL1, kDram}) {
          std::string places;
          for (MemoryType kind : {a, b, c}) places += kind == kL1 ? "_L1" : "_L2";
          const std::string program = kernels.broadcasting.Program(places);
          const Tile tile{.inputs = {{a, {2, 8}}, {b, {8}}}, .outputs = {{c, {2, 8}}}};
          EXPECT_THAT(host.Generate(tile), StartsWith("launch " + program + ":"));
          EXPECT_THAT(host.Generate(tile), StartsWith("launch " + program + ":"));
        }
      }
    }
  }
}

TEST(BinaryKernelsTest, PlainKernelsRunInL1Only) {
  for (const Kernels& kernels : kKernels) {
    Host host;
    host.Create(Binary(kernels.opcode, kernels.type, {8}, {8}, {8}));
    Tile tile{.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}};
    const std::string launch = host.Generate(tile);
    EXPECT_THAT(launch, StartsWith("launch " + kernels.plain.Program("_L1") + ":"));

    // The empty kernel of Div runs in the place of its own, as large and under its name.
    const std::string name = kernels.plain.name;
    const bool stands_in = kernels.opcode == DIV;
    const std::string empty = stands_in ? "64x1x1/64x1x1 \"" + name + "_L3_Q0\"" : "1x1x1/1x1x1";
    for (Operand* elsewhere : {&tile.inputs[0], &tile.inputs[1], &tile.outputs[0]}) {
      elsewhere->kind = kL2;
      KeptLog log(3);
      for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(host.Generate(tile), "launch empty_test_bin:empty " + empty + " after 0\n");
        EXPECT_EQ(host.events.size(), 1u);
      }
      EXPECT_EQ(log.TakeWithoutProgram(), "ERROR: [Halide] " +
                                              (stands_in ? name + "::GenKernels: " : "") +
                                              "Unsupported build combination! Run empty kernel!\n");
      elsewhere->kind = kL1;
    }
    EXPECT_EQ(host.Generate(tile), launch);
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
