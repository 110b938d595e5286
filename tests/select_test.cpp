#include <gtest/gtest.h>

#include "tests/build_options.h"
#include "tests/host.h"

namespace brivon::zelk::ops::test {
namespace {

ZelkOpInfo_V2_0 Select(const Tensor_V2_0& a, const Tensor_V2_0& b, const Tensor_V2_0& condition,
                       const Tensor_V2_0& out) {
  return Describe(SELECT_V2, {a, b, condition}, {out});
}

ZelkOpInfo_V2_0 Bytes(float a, float b, float out) {
  return Select(MakeTensor(Type::Int8, {8}, a, 1), MakeTensor(Type::Int8, {8}, b, -2), Bools({8}),
                MakeTensor(Type::Int8, {8}, out, 3));
}

TEST(SelectTest, ReasonsOfTheSupportCheck) {
  const auto ints = [](Dims dims) { return MakeTensor(Type::Int16, std::move(dims), 1, 0); };
  const Tensor_V2_0 row = ints({2, 3});
  const Tensor_V2_0 plain_float = MakeTensor(Type::Float32, {8});
  const Tensor_V2_0 bytes = MakeTensor(Type::UInt8, {8}, 0.5, 0);
  Tensor_V2_0 two_scales = bytes;
  two_scales.quant_params.scale = {0.5, 0.5};
  const char* multiplier = "real_dst_multiplier must be > 0.0 and < 1.0";
  const char* single_scale = "Only support single scale for src and dst requant";
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Select(row, ints({1, 3}), Bools({2, 1}), row), ""},
      {Select(plain_float, plain_float, Bools({8}), plain_float), ""},
      {Bytes(0.5, 0.25, 0.5), ""},
      {Describe(SELECT, {row, row}, {row}), "Input number(2) is not supported!"},
      {Describe(SELECT, {row, row, ints({1, 1, 1, 2, 3})}, {row}),
       "Input shape dimension(5) is not supported!"},
      {DescribeCustom("VLXEXT_SELECTV2", {Bools({2, 3}), row, row}, {row}),
       "Input data type(bool) is not supported!"},
      {Select(row, row, row, MakeTensor(Type::Int32, {2, 3})),
       "Input data type is not equal to output data type"},
      {Select(row, MakeTensor(Type::Int32, {2, 3}), row, row),
       "Input data type is not equal to output data type"},
      {Select(row, row, Bools({2, 0}), row), "Dim 1 of Input 2(0) is not between 1 and 131072"},
      {Select(row, row, row, ints({1, 2, 3})),
       "Output shape does not follow the rule of brroadcast!"},
      {Select(row, ints({3, 3}), ints({3, 3}), ints({3, 3})),
       "Input shape does not follow the rule of brroadcast!"},
      {Select(row, ints({3, 3}), ints({3, 1}), ints({3, 3})),
       "Input shape does not follow the rule of brroadcast!"},
      {Bytes(0.5, 0.25, 0x1p-20f), multiplier},
      {Bytes(0.5, 0.25, 0), multiplier},
      {Bytes(0.5, -1, 0.5), "Input 1 scale(-1) is negative"},
      {Select(bytes, bytes, MakeTensor(Type::UInt8, {8}, -1, 3), bytes), ""},
      {Select(bytes, bytes, Bools({8}), two_scales), single_scale},
      {Select(bytes, MakeTensor(Type::UInt8, {8}), Bools({8}), bytes), single_scale},
      {Select(plain_float, plain_float, Bools({8}), MakeTensor(Type::Float32, {8}, 0.5, 0)),
       "[VLX NN] SELECT::IsSupported: Only kUInt8/kInt8 support requant"},
  };
  for (const auto& [info, reason] : cases) EXPECT_EQ(Host::Refusal(info), reason);
}

TEST(SelectTest, PaddedTilesTakeTheKernelWithFourDimensions) {
  Host host;
  const Tensor_V2_0 value = MakeTensor(Type::Int16, {6, 7}, 1, 0);
  host.Create(Select(value, value, Bools({6, 7}), value));
  const Operand dense = {kL1, {6, 7}}, padded = {kL1, {6, 7}, {6, 8}};
  EXPECT_EQ(host.Generate({.inputs = {dense, dense, dense}, .outputs = {dense}}),
            "launch vlxapi_tile_select_i16bool_l1_bin:vlxapi_tile_select 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer in1+0, buffer in2+0, buffer out0+0,"
            " u32 14, u32 14, u32 7, u32 14, u32 7, u32 6\n");
  EXPECT_EQ(host.Generate({.inputs = {dense, dense, padded}, .outputs = {dense}}),
            "launch vlxapi_tile_select_i16bool_l1_bin:vlxapi_tile_select_4d 64/64 \"_L3_Q0\" after "
            "0\n"
            "  buffer in0+0, buffer in1+0, buffer in2+0, buffer out0+0, u32 84, u32 84, u32 14,"
            " u32 84, u32 84, u32 14, u32 48, u32 48, u32 8, u32 84, u32 84, u32 14,"
            " u32 1, u32 1, u32 6, u32 7\n");
}

TEST(SelectTest, OtherScalesTakeTheRequantisingProgram) {
  Host host;
  const Operand operand = {kDram, {8}};
  const Tile tile = {.inputs = {operand, operand, operand}, .outputs = {operand}};
  const std::string operands =
      "  buffer in0+0, buffer in1+0, buffer in2+0, buffer out0+0,"
      " u32 8, u32 8, u32 8, u32 8, u32 8, u32 1";
  host.Create(Bytes(0.5, 0.25, 0.5));
  EXPECT_EQ(host.Generate(tile),
            "launch vlxapi_tile_select_i8bool_requant_dram_bin:vlxapi_tile_select 64/64 \"_L3_Q0\""
            " after 0\n" +
                operands + ", " + Word(-1) +
                ", u32 1073741824, u8 0, u32 2, u32 1073741824, u8 1,"
                " u32 3, u32 1073741824, u8 18\n");
  // Values that share the output's quantisation are stored as they are. No zero point counts as 0.
  Tensor_V2_0 value = MakeTensor(Type::UInt8, {8}, 0.5, 0);
  const Tensor_V2_0 output = value;
  value.quant_params.zero_point.clear();
  host.Create(Select(value, value, output, output));
  EXPECT_EQ(host.Generate(tile, 1),
            "launch vlxapi_tile_select_u8_dram_bin:vlxapi_tile_select 64/64 \"_L3_Q0\" after 0\n" +
                operands + "\n");
}

TEST(SelectTest, KernelsKnowWhichInputRepeats) {
  Host host;
  const Tensor_V2_0 value = MakeTensor(Type::Float32, {2, 8}, 1, 0);
  host.Create(DescribeCustom("VLXEXT_SELECTV2", {value, value, MakeTensor(Type::Float16, {1, 8})},
                             {value}));
  EXPECT_EQ(host.Generate({.inputs = {{kDram, {2, 8}}, {kDram, {2, 8}}, {kDram, {1, 8}}},
                           .outputs = {{kDram, {2, 8}, {2, 9}}}}),
            "launch vlxapi_tile_select_f32f16_broadcast_dram_bin:vlxapi_tile_select 64/64"
            " \"vlxext_selectv2_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer in1+0, buffer in2+0, buffer out0+0,"
            " u32 1, u32 1, u32 2, u32 8, u8 1,"
            " u32 0, u32 0, u32 32, u32 4, u32 0, u32 0, u32 0, u32 32, u32 4, u32 0,"
            " u32 0, u32 0, u32 0, u32 2, u32 0, u32 72, u32 72, u32 36, u32 4,"
            " u8 0, u8 0, u8 0, u8 0\n");
}

TEST(SelectTest, BuildOptionsShowInTheLog) {
  Host host;
  const Tensor_V2_0 value = MakeTensor(Type::Int8, {8}, 1, 0);
  const Operand in_l1 = {kL1, {8}};
  const Tile tile = {.inputs = {in_l1, in_l1, {kDram, {8}}}, .outputs = {in_l1}};
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Select(value, value, Bools({8}), value), " -DDST_I8"},
      {Select(value, value, MakeTensor(Type::Float32, {8}), MakeTensor(Type::Int8, {8}, 0.5, 0)),
       " -DREQUANT_MODE -DDST_I8 -DFLOAT_COND "},
      {Select(MakeTensor(Type::Float16, {8}), MakeTensor(Type::Float16, {8}), Bools({8}),
              MakeTensor(Type::Float16, {8})),
       ""},
  };
  for (const auto& [info, options] : cases) {
    EXPECT_EQ(OwnBuildOptions(host, tile, host.Create(info)), options);
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
