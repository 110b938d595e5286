/*
 * Tests elementwise multiplication: which descriptions are accepted, which program and kernel a
 * tile gets, and which numbers reach the kernel. Scales choose between a plain and a requantising
 * program, shapes bring in broadcasting, and gaps in a tile call for the kernel that walks four
 * dimensions. As elsewhere, the host turns Generate into text. A host that creates several
 * operators needs the matching index for each launch.
 */
#include <gtest/gtest.h>

#include "tests/build_options.h"
#include "tests/host.h"

namespace brivon::zelk::ops::test {
namespace {

ZelkOpInfo_V2_0 Mul(const Tensor_V2_0& a, const Tensor_V2_0& b, const Tensor_V2_0& out) {
  return Describe(MUL, {a, b}, {out});
}

// Quantised tensors of one type and shape.
ZelkOpInfo_V2_0 Bytes(Type type, float a, float b, float out, int32_t zero_point = 0) {
  // The zero point belongs to the first input alone. A value other than 0 is enough to rule out
  // the plain product, even with scales of 1.
  return Mul(MakeTensor(type, {8}, a, zero_point), MakeTensor(type, {8}, b, 0),
             MakeTensor(type, {8}, out, 0));
}

TEST(MulTest, ReasonsOfTheSupportCheck) {
  const auto ints = [](Dims dims) { return MakeTensor(Type::Int16, std::move(dims), 1, 0); };
  const Tensor_V2_0 row = ints({2, 5});
  // The multiplier is a * b / out. With 0.5 * 0.5 / 0.25 = 1 it lies just outside the range, and
  // an output scale of 0 makes it infinite. Scales that are all 1, with zero points of 0, are
  // accepted too because they need no requantising.
  const char* multiplier =
      "[VLX NN] Mul::IsSupported: src2_scale * input2_scale / dst_scale must be > 0.0 and < 1.0";
  const char* identity = "[VLX NN] Mul::IsSupported: Only kUInt8/kInt8 support requant";
  const Tensor_V2_0 bytes = MakeTensor(Type::Int8, {2, 2}, 0.5, 0);
  // With an output scale of 0.5 the first channel gives 0.5 * 0.5 / 0.5 = 0.5, so the rule about
  // channels is the one that refuses. With 0.25 it gives 1, and the multiplier's rule speaks
  // first.
  Tensor_V2_0 channels = bytes;
  channels.quant_params.scale = {0.5, 0.25};
  // A missing zero point is accepted for bytes but not for floats, where the plain product is the
  // only choice.
  Tensor_V2_0 scale_only = bytes, float_scale_only = MakeTensor(Type::Float32, {2, 2}, 1, 0);
  scale_only.quant_params.zero_point.clear();
  float_scale_only.quant_params.zero_point.clear();
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Mul(row, row, row), ""},
      {Mul(ints({4, 1, 8}), ints({4, 6, 8}), ints({4, 6, 8})), ""},
      {Bytes(Type::Int8, 1, 1, 1), ""},
      {Bytes(Type::UInt8, 0.5, 0.5, 0.5), ""},
      {Mul(row, row, MakeTensor(Type::Bfloat16, {2, 5})),
       "Output data type(Bfloat16) is not supported!"},
      {Mul(row, row, MakeTensor(Type::Int32, {2, 5})),
       "Input data type is not equal to output data type"},
      {Mul(row, ints({2, 0}), row), "Dim 1 of Input 1(0) is not between 1 and 131072"},
      {Mul(row, row, ints({1, 1, 2, 5})), "Output shape does not follow the rule of brroadcast!"},
      {Mul(ints({2, 3}), row, row), "Input shape does not follow the rule of brroadcast!"},
      {Mul(row, ints({1, 2, 5}), ints({1, 2, 5})),
       "Input shape does not follow the rule of brroadcast!"},
      {Bytes(Type::Int8, 1, 1, 1, 3), multiplier},
      {Bytes(Type::UInt8, 0.5, 0.5, 0.25), multiplier},
      {Bytes(Type::UInt8, 0.5, 0.5, 0), multiplier},
      {Bytes(Type::Float32, 0.5, 1, 1), identity},
      {Mul(MakeTensor(Type::Float32, {8}), MakeTensor(Type::Float32, {8}),
           MakeTensor(Type::Float32, {8})),
       identity},
      {Mul(MakeTensor(Type::Int8, {8}), MakeTensor(Type::Int8, {8}), MakeTensor(Type::Int8, {8})),
       "Input 0 has no scale"},
      {Mul(scale_only, bytes, scale_only), ""},
      {Mul(float_scale_only, float_scale_only, float_scale_only), identity},
      {Bytes(Type::Int8, 0.5, -0.5, -0.5), "Input 1 scale(-0.5) is negative"},
      {Mul(bytes, channels, bytes), "Not support per channel quant"},
      {Mul(bytes, channels, MakeTensor(Type::Int8, {2, 2}, 0.25, 0)), multiplier},
  };
  for (const auto& [info, reason] : cases) EXPECT_EQ(Host::Refusal(info), reason);
}

TEST(MulTest, PaddedTilesTakeTheKernelWithFourDimensions) {
  Host host;
  const Tensor_V2_0 tensor = MakeTensor(Type::Float16, {2, 3, 4, 5}, 1, 0);
  host.Create(Mul(tensor, tensor, tensor));
  // Strides are in bytes: 5 elements of 2 bytes make 10. A dense tile is passed as 2 * 3 * 4 = 24
  // rows of 5 elements.
  const Operand dense = {kL1, {2, 3, 4, 5}};
  EXPECT_EQ(host.Generate({.inputs = {dense, dense}, .outputs = {dense}}),
            "launch vlxapi_tile_mul_f16_l1_bin:vlxapi_tile_mul 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer in1+0, buffer out0+0, u32 10, u32 10, u32 10, u32 5, u32 24\n");
  // The output's pitch has 6 rows where the tile has 4, so its rows are no longer evenly spaced.
  // Its strides become 10, 6 * 10 = 60 and 3 * 60 = 180, against 10, 40 and 120 for the inputs.
  const Operand padded = {kL1, {2, 3, 4, 5}, {2, 3, 6, 5}};
  EXPECT_EQ(host.Generate({.inputs = {dense, dense}, .outputs = {padded}}),
            "launch vlxapi_tile_mul_f16_l1_bin:vlxapi_tile_mul_4d 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer in1+0, buffer out0+0, u32 120, u32 40, u32 10, u32 120, u32 40,"
            " u32 10, u32 180, u32 60, u32 10, u32 2, u32 3, u32 4, u32 5\n");
}

TEST(MulTest, OtherScalesTakeTheRequantisingProgram) {
  // The product of the scales is written as a fraction of 2^31 and a right shift. 0.5 * 0.5 / 1 =
  // 0.25 becomes 0.5 * 2^31 = 1073741824 shifted by 1, and 0.75 becomes 1610612736 without a
  // shift. A product near 1e-12 ends as 0.
  const struct {
    float a, b, out;
    std::string multiplier_and_shift;
  } cases[] = {
      {0.5, 0.5, 0.5, "u32 1073741824, u8 0"},
      {0.5, 0.5, 1.0, "u32 1073741824, u8 1"},
      {0.5, 1.5, 1.0, "u32 1610612736, u8 0"},
      {1e-6f, 1e-6f, 1.0, "u32 0, u8 0"},
  };
  Host host;
  const Operand operand = {kDram, {8}};
  for (const auto& c : cases) {
    // Three different zero points show their order among the arguments: output 7, then the inputs'
    // 128 and 127.
    const uint32_t op = host.Create(Mul(MakeTensor(Type::UInt8, {8}, c.a, 128),
                                        MakeTensor(Type::UInt8, {8}, c.b, 127),
                                        MakeTensor(Type::UInt8, {8}, c.out, 7)));
    EXPECT_EQ(
        host.Generate({.inputs = {operand, operand}, .outputs = {operand}}, op),
        "launch vlxapi_tile_mul_u8_requant_dram_bin:vlxapi_tile_mul 64/64 \"_L3_Q0\" after 0\n"
        "  buffer in0+0, buffer in1+0, buffer out0+0, u32 8, u32 8, u32 8, u32 8, u32 1, " +
            c.multiplier_and_shift + ", u8 7, u16 128, u16 127\n");
  }
}

TEST(MulTest, KernelsKnowWhichInputRepeats) {
  const auto floats = [](Dims dims) { return MakeTensor(Type::Float32, std::move(dims), 1, 0); };
  const std::string launch =
      "launch vlxapi_tile_mul_f32_broadcast_l1_bin:vlxapi_tile_mul 64/64 \"_L3_Q0\" after 0\n"
      "  buffer in0+0, buffer in1+0, buffer out0+0,";
  Host host;
  // The second input repeats along dimensions 0 and 2, so its strides there are 0 while dimension
  // 1 keeps 8 * 4 = 32 bytes. The output tile starts at 1 in that dimension, which puts the first
  // element read at 1 * 8 = 8.
  host.Create(Mul(floats({2, 3, 4, 8}), floats({1, 3, 1, 8}), floats({2, 3, 4, 8})));
  // An input that isn't cut is read from where the output tile lies.
  EXPECT_EQ(
      host.Generate({.inputs = {{kL1, {2, 2, 2, 8}, {}, {}, {0, 1, 2, 0}}, {kL1, {1, 3, 1, 8}}},
                     .outputs = {{kL1, {2, 2, 2, 8}, {}, {}, {0, 1, 2, 0}}}}),
      launch +
          " u32 2, u32 2, u32 2, u32 8, u8 1, u32 128, u32 64, u32 32, u32 4, u32 0,"
          " u32 0, u32 32, u32 0, u32 4, u32 8,"
          " u32 128, u32 64, u32 32, u32 4, u8 0, u8 0, u8 1, u8 0\n");
  // A single element against a whole tensor.
  host.Create(Mul(floats({2, 3, 4, 8}), floats({1}), floats({2, 3, 4, 8})));
  // With a single element, the second input's strides and start are 0, so the kernel reads the
  // same value throughout.
  EXPECT_EQ(host.Generate(
                {.inputs = {{kL1, {2, 3, 4, 8}}, {kL1, {1}}}, .outputs = {{kL1, {2, 3, 4, 8}}}}, 1),
            launch +
                " u32 2, u32 3, u32 4, u32 8, u8 1, u32 384, u32 128, u32 32, u32 4, u32 0,"
                " u32 0, u32 0, u32 0, u32 0, u32 0,"
                " u32 384, u32 128, u32 32, u32 4, u8 0, u8 0, u8 0, u8 1\n");
}

TEST(MulTest, BuildOptionsShowInTheLog) {
  Host host;
  // One input lies in L1, the other operands in DRAM, so the pointer types in the options have to
  // differ. Bytes without requantising are the case that names them.
  const Tile tile = {.inputs = {{kL1, {8}}, {kDram, {8}}}, .outputs = {{kDram, {8}}}};
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Bytes(Type::Int8, 1, 1, 1),
       " -DDST_I8 -DSIMD_NUM=2 -DSRC1_DUAL_PTR_UNI_PTR_T=uni_fast_global_short_ptr_t"
       " -DSRC2_DUAL_PTR_UNI_PTR_T=uni_global_short_ptr_t"
       " -DDST_DUAL_PTR_UNI_PTR_T=uni_global_short_ptr_t"},
      {Bytes(Type::UInt8, 0.5, 0.5, 1), " -DREQUANT_MODE -DDST_U8"},
      {Bytes(Type::Float32, 1, 1, 1), " -DDST_F32"},
  };
  for (const auto& [info, options] : cases) {
    // Create returns the index of the new operator, which selects it among those the host already
    // holds.
    EXPECT_EQ(OwnBuildOptions(host, tile, host.Create(info)), options);
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
