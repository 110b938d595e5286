// Greater and Less.
#include <gtest/gtest.h>

#include "tests/build_options.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

// One operator under test; the kernel name is the prefix shared by its binaries and entry points.
struct Comparison {
  BuiltinOperator opcode;
  std::string kernel;
};

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// Comparison. Without it a failing case would show the raw bytes of the parameter.
void PrintTo(const Comparison& comparison, std::ostream* os) { *os << comparison.kernel; }

// Runs each TEST_P once for each comparison listed at the end. The helpers read the operator and
// its name from GetParam(), so they work only while a parameterised test is running.
class ComparisonTest : public testing::TestWithParam<Comparison> {
 protected:
  // These operators ask for the quantisation of every operand.
  static Tensor_V2_0 Result(Dims dims) { return MakeTensor(Type::Bool, std::move(dims), 1, 0); }
  static ZelkOpInfo_V2_0 Compare(const Tensor_V2_0& a, const Tensor_V2_0& b,
                                 const Tensor_V2_0& out) {
    return Describe(GetParam().opcode, {a, b}, {out});
  }
  // The variant goes into the name of the binary, the suffix into that of the entry point:
  // "i32_l1" and "_4d" give "..._i32_l1_bin:..._4d". The arguments aren't included; callers append
  // them.
  static std::string Launch(const std::string& variant, const std::string& suffix = "") {
    return "launch " + GetParam().kernel + "_" + variant + "_bin:" + GetParam().kernel + suffix +
           " 64/64 \"_L3_Q0\" after 0\n";
  }

  // GoogleTest builds a new fixture for each test, so operators are counted from 0 again in each.
  Host host_;
};

// An empty reason means accepted. Inputs broadcast from a row {3} to {2, 3}, but the output must
// have the full shape without extra dimensions. Bytes of different scales are accepted because
// they can be requantised; floats must have equal scales. A negative scale is refused for bytes
// only.
TEST_P(ComparisonTest, ReasonsOfTheSupportCheck) {
  const auto floats = [](Dims dims, float scale = 1) {
    return MakeTensor(Type::Float32, std::move(dims), scale, 0);
  };
  const Tensor_V2_0 row = floats({2, 3});
  Tensor_V2_0 per_channel = row;
  per_channel.quant_params.scale = {1, 1};
  // A scale without a zero point is refused with the text about per-channel quantisation, as are
  // two scales and none at all.
  Tensor_V2_0 scale_only = MakeTensor(Type::Int8, {8}, 0.5, 0);
  scale_only.quant_params.zero_point.clear();
  // Sizes are unsigned here but checked as signed, so 0x80000000 is reported as -2147483648.
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Compare(row, row, Result({2, 3})), ""},
      {Compare(row, floats({3}), Result({2, 3})), ""},
      {Compare(floats({8}, 0.5), floats({8}, 0.5), Result({8})), ""},
      {Compare(MakeTensor(Type::Int8, {8}, 0.5, 3), MakeTensor(Type::Int8, {8}, 0.25, -2),
               Result({8})),
       ""},
      {Describe(GetParam().opcode, {row, row, row}, {row}), "Input number(3) is not supported!"},
      {Compare(row, floats({1, 1, 1, 2, 3}), Result({2, 3})),
       "Input shape dimension(5) is not supported!"},
      {Compare(MakeTensor(Type::Int16, {2, 3}), row, Result({2, 3})),
       "Input data type(Int16) is not supported!"},
      {Compare(row, row, row), "Output data type(Float32) is not supported!"},
      {Compare(MakeTensor(Type::Int8, {8}, 1, 0), MakeTensor(Type::UInt8, {8}, 1, 0), Result({8})),
       "Only support using the same type inputs"},
      {Compare(row, floats({131073}), Result({2, 3})),
       "Dim 0 of Input 1(131073) is not between 1 and 131072"},
      {Compare(row, row, Result({0x80000000, 3})),
       "Dim 0 of Output 0(-2147483648) is not between 1 and 131072"},
      {Compare(row, row, Result({1, 2, 3})),
       "Output shape does not follow the rule of brroadcast!"},
      {Compare(floats({1, 3}), floats({3}), Result({1, 3})),
       "Input shape does not follow the rule of brroadcast!"},
      {Compare(floats({2, 1, 3}), floats({4, 5, 3}), Result({4, 5, 3})),
       "Input shape does not follow the rule of brroadcast!"},
      {Compare(per_channel, row, Result({2, 3})), "Not support per channel quant"},
      {Compare(MakeTensor(Type::Int8, {8}), MakeTensor(Type::Int8, {8}), Result({8})),
       "Not support per channel quant"},
      {Compare(scale_only, scale_only, Result({8})), "Not support per channel quant"},
      {Compare(floats({8}, 0.5), floats({8}, 0.25), Result({8})),
       "Only support int8/ uint8 requant"},
      {Compare(MakeTensor(Type::Int8, {8}, -0.5, 0), MakeTensor(Type::Int8, {8}, -0.5, 0),
               Result({8})),
       "Input 0 scale(-0.5) is negative"},
      {Compare(floats({8}, -0.5), floats({8}, -0.5), Result({8})), ""},
  };
  for (const auto& [info, reason] : cases) EXPECT_EQ(Host::Refusal(info), reason);
}

// Without gaps the tile is treated as 2 * 3 * 4 = 24 rows of 5 elements, 20 bytes each. A row
// pitch of 8 in one input is enough for the _4d entry point, which takes strides in bytes: 8 * 4 =
// 32, then 4 * 32 = 128 and 3 * 128 = 384. The output holds one byte per element, hence its 5, 20
// and 60.
TEST_P(ComparisonTest, PaddedTilesTakeTheKernelWithFourDimensions) {
  const Tensor_V2_0 tensor = MakeTensor(Type::Int32, {2, 3, 4, 5}, 1, 0);
  host_.Create(Compare(tensor, tensor, Result({2, 3, 4, 5})));
  const Operand dense = {kL1, {2, 3, 4, 5}};
  EXPECT_EQ(host_.Generate({.inputs = {dense, dense}, .outputs = {dense}}),
            Launch("i32_l1") +
                "  buffer in0+0, buffer in1+0, buffer out0+0, u32 20, u32 20, u32 5, u32 5,"
                " u32 24\n");
  EXPECT_EQ(
      host_.Generate({.inputs = {dense, {kL1, {2, 3, 4, 5}, {2, 3, 4, 8}}}, .outputs = {dense}}),
      Launch("i32_l1", "_4d") +
          "  buffer in0+0, buffer in1+0, buffer out0+0, u32 240, u32 80, u32 20,"
          " u32 384, u32 128, u32 32, u32 60, u32 20, u32 5, u32 2, u32 3, u32 4, u32 5\n");
}

// Each input gets the negated zero point, a multiplier and a shift. 1073741824 is 2^30, half of
// 2^31, and the shift halves it once more, so 0.5 and 0.25 become the factors 0.5 and 0.25: each
// scale divided by twice the larger one. Only the ratio matters for a comparison.
TEST_P(ComparisonTest, InputsOfDifferentScaleMeetAtACommonOne) {
  host_.Create(Compare(MakeTensor(Type::Int8, {8}, 0.5, 3), MakeTensor(Type::Int8, {8}, 0.25, -2),
                       Result({8})));
  const Operand operand = {kDram, {8}};
  EXPECT_EQ(host_.Generate({.inputs = {operand, operand}, .outputs = {operand}}),
            Launch("i8_requant_dram") +
                "  buffer in0+0, buffer in1+0, buffer out0+0, u32 8, u32 8, u32 8, u32 8, u32 1, " +
                Word(-3) + ", u32 1073741824, u8 0, u32 2, u32 1073741824, u8 1\n");
  // Of one scale they compare as they are.
  const Tensor_V2_0 tensor = MakeTensor(Type::UInt8, {8}, 0.5, 128);
  host_.Create(Compare(tensor, tensor, Result({8})));
  // The 1 picks the second operator of this host. With equal scales and zero points the kernel's
  // name loses "requant" and the six extra arguments go.
  EXPECT_EQ(host_.Generate({.inputs = {operand, operand}, .outputs = {operand}}, 1),
            Launch("u8_dram") +
                "  buffer in0+0, buffer in1+0, buffer out0+0, u32 8, u32 8, u32 8, u32 8, u32 1\n");
}

// The binary names the memory of both inputs and the output once they differ. The first input
// steps by 96, 32 and 8 bytes, while the second has strides of 0 in the dimensions where its size
// is 1, so the same row is read again for each output row. Of the four flags behind the output
// strides, the third is set because only the last dimension agrees. The scales 0.5 and 1 then give
// the shifts 1 and 0.
TEST_P(ComparisonTest, KernelsKnowWhichInputRepeats) {
  host_.Create(Compare(MakeTensor(Type::UInt8, {2, 3, 4, 8}, 0.5, 0),
                       MakeTensor(Type::UInt8, {1, 1, 1, 8}, 1, 0), Result({2, 3, 4, 8})));
  EXPECT_EQ(host_.Generate({.inputs = {{kL1, {2, 3, 4, 8}}, {kL1, {1, 1, 1, 8}}},
                            .outputs = {{kDram, {2, 3, 4, 8}}}}),
            Launch("u8_requant_broadcast_l1_l1_dram") +
                "  buffer in0+0, buffer in1+0, buffer out0+0, u32 2, u32 3, u32 4, u32 8, u8 1,"
                " u32 96, u32 32, u32 8, u32 1, u32 0,"
                " u32 0, u32 0, u32 0, u32 1, u32 0,"
                " u32 96, u32 32, u32 8, u32 1, u8 0, u8 0, u8 1, u8 0,"
                " u32 0, u32 1073741824, u8 1, u32 0, u32 1073741824, u8 0\n");
}

TEST_P(ComparisonTest, BuildOptionsShowInTheLog) {
  // Each call adds an operator to the same host and passes its index on, so the tile reaches the
  // one just made. The first input is in L1 and the rest in DRAM, which shows in the pointer types
  // below.
  const auto options = [&](const Tensor_V2_0& a, const Tensor_V2_0& b) {
    const uint32_t op = host_.Create(Compare(a, b, Result({8})));
    return OwnBuildOptions(host_, {.inputs = {{kL1, {8}}, {kDram, {8}}}, .outputs = {{kDram, {8}}}},
                           op);
  };
  const Tensor_V2_0 bytes = MakeTensor(Type::Int8, {8}, 1, 0);
  // Bools are compared four at a time, as uchar4 read through int pointers. Only the pointer type
  // of the first input is a fast one.
  EXPECT_EQ(options(Result({8}), Result({8})),
            " -DBOOLEAN_INPUT -DSIMD_NUM=4 -DSRC1_QUAT_PTR_UNI_PTR_T=uni_fast_global_int_ptr_t"
            " -DSRC2_QUAT_PTR_UNI_PTR_T=uni_global_int_ptr_t"
            " -DDST_QUAT_PTR_UNI_PTR_T=uni_global_int_ptr_t"
            " -DSRC1_QUAT_TYPE=uchar4 -DSRC2_QUAT_TYPE=uchar4 -DDST_QUAT_TYPE=uchar4"
            " -DAS_SRC1_QUAT_TYPE=as_uchar4 -DAS_SRC2_QUAT_TYPE=as_uchar4"
            " -DAS_DST_QUAT_PTR_TYPE=as_int");
  EXPECT_EQ(options(bytes, bytes), "");
  // The scales are equal here; a differing zero point alone calls for requantisation.
  EXPECT_EQ(options(bytes, MakeTensor(Type::Int8, {8}, 1, 1)), " -DREQUANT_MODE ");
  const Tensor_V2_0 bfloats = MakeTensor(Type::Bfloat16, {8}, 1, 0);
  EXPECT_EQ(options(bfloats, bfloats), " -DBF16_INPUT");
}

// A plain TEST, since the expected text contains the kernel name of Greater.
TEST(GreaterTest, TheWholeLogOfATile) {
  Host host;
  host.Create(Describe(
      GREATER, {MakeTensor(Type::Int8, {4, 8}, 0.5, 3), MakeTensor(Type::Int8, {8}, 0.25, 0)},
      {MakeTensor(Type::Bool, {4, 8}, 1, 0)}));
  // Created after the operator, so the log starts with the tile.
  KeptLog log(1);
  // The last two fields number the tile, which the log shows as 1/2. It is two rows of the four in
  // the tensor.
  host.Generate({{{kL1, {2, 8}}, {kL1, {8}}}, {{kL1, {2, 8}}}, {1}, {2}});
  // The text has to match to the letter, blank lines included. The tile is widened to 1x1x2x8, and
  // dimensions of size 1 give the inputs a stride of 0 but the output its real one: the first
  // input has 0, 0, 8 where the output has 16, 16, 8. The second input is a single row, so all
  // three of its strides are 0. The values of SetExtraArgs follow from zero points 3 and 0 and
  // scales 0.5 and 0.25.
  EXPECT_EQ(log.Take(),
            "DEBUG: ::GenKernels: 1/2]\n"
            "DEBUG: ::GenKernelsBroadcast: 1/2]\n"
            "DEBUG: ::GenKernelsBroadcast: cl_flags = "
            " -cl-opt-sw-pipeline -cl-unroll-convergent-loop"
            " -DSRC1_ADDR_SPACE=__fast_global -DSRC1_TYPE=char"
            " -DSRC1_PTR_UNI_PTR_T=uni_fast_global_char_ptr_t"
            " -DVLX_CROSS_SELECT_SRC1_TYPE=vlx_cross_select_c"
            " -DSRC2_ADDR_SPACE=__fast_global -DSRC2_TYPE=char"
            " -DSRC2_PTR_UNI_PTR_T=uni_fast_global_char_ptr_t"
            " -DVLX_CROSS_SELECT_SRC2_TYPE=vlx_cross_select_c"
            " -DDST_ADDR_SPACE=__fast_global -DDST_TYPE=uchar"
            " -DDST_PTR_UNI_PTR_T=uni_fast_global_uchar_ptr_t -DREQUANT_MODE \n"
            "DEBUG: ::CreateKernelForTarget: use pre-build kernel binary:"
            " vlxapi_tile_greater_i8_requant_broadcast_l1_bin\n"
            R"(DEBUG: ::GenKernelsBroadcast: ui_output_n = 1
DEBUG: ::GenKernelsBroadcast: ui_output_h = 1
DEBUG: ::GenKernelsBroadcast: ui_output_w = 2
DEBUG: ::GenKernelsBroadcast: ui_output_c = 8
DEBUG: ::GenKernelsBroadcast: m_broadcast = 1

DEBUG: ::GenKernelsBroadcast: ui_input_h_stride = 0
DEBUG: ::GenKernelsBroadcast: ui_input_w_stride = 0
DEBUG: ::GenKernelsBroadcast: ui_input_c_stride = 8
DEBUG: ::GenKernelsBroadcast: ui_input_element_stride = 1
DEBUG: ::GenKernelsBroadcast: ui_input_offset = 0
DEBUG: ::GenKernelsBroadcast: ui_input_h_stride = 0
DEBUG: ::GenKernelsBroadcast: ui_input_w_stride = 0
DEBUG: ::GenKernelsBroadcast: ui_input_c_stride = 0
DEBUG: ::GenKernelsBroadcast: ui_input_element_stride = 1
DEBUG: ::GenKernelsBroadcast: ui_input_offset = 0
DEBUG: ::GenKernelsBroadcast: ui_output_h_stride = 16
DEBUG: ::GenKernelsBroadcast: ui_output_w_stride = 16
DEBUG: ::GenKernelsBroadcast: ui_output_c_stride = 8
DEBUG: ::GenKernelsBroadcast: ui_output_element_stride = 1
DEBUG: ::GenKernelsBroadcast: b_hwc_identical = 0

DEBUG: ::GenKernelsBroadcast: b_wc_identical = 0

DEBUG: ::GenKernelsBroadcast: b_c_identical = 1

DEBUG: ::GenKernelsBroadcast: b_scalar_cmp = 0

DEBUG: ::SetExtraArgs: src1_offset_32 = -3
DEBUG: ::SetExtraArgs: src1_multiplier_32 = 1073741824
DEBUG: ::SetExtraArgs: (uint8_t)src1_shift_32 = 0
DEBUG: ::SetExtraArgs: src2_offset_32 = 0
DEBUG: ::SetExtraArgs: src2_multiplier_32 = 1073741824
DEBUG: ::SetExtraArgs: (uint8_t)src2_shift_32 = 1
)");
}

// An operator added here runs through each TEST_P above, so its kernels must follow the same
// naming and argument order.
INSTANTIATE_TEST_SUITE_P(Operators, ComparisonTest,
                         testing::Values(Comparison{GREATER, "vlxapi_tile_greater"},
                                         Comparison{LESS, "vlxapi_tile_less"}));

}  // namespace
}  // namespace brivon::zelk::ops::test
