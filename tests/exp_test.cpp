/*
 * Checks the EXP operator from three sides: which descriptions the support check refuses and in
 * what words, which kernel and arguments a tile becomes, and what is logged when an operand's
 * memory is too small. The first needs only a description. The others create the operator on a
 * Host, then generate a tile job and compare launch text or log lines.
 */
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

ZelkOpInfo_V2_0 Exp(const Tensor_V2_0& input, const Tensor_V2_0& output) {
  return Describe(EXP, {input}, {output});
}

TEST(ExpTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 tensor = F16({1, 8, 8, 16});
  // An empty reason means acceptance. Rows that break two rules also fix the order of the checks:
  // {8} against {131073} is reported as a size out of range, not as unequal shapes.
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Exp(tensor, tensor), ""},
      {Exp(F16({0xFFFFFFFF, 131072}), F16({0xFFFFFFFF, 131072})), ""},
      {Describe(EXP, {tensor, tensor}, {tensor}), "Input number(2) is not supported!"},
      {Describe(EXP, {tensor}, {}), "Output number(0) is not supported!"},
      {Exp(F16({}), tensor), "Input shape dimension(0) is not supported!"},
      {Exp(tensor, F16({1, 1, 8, 8, 16})), "Output shape dimension(5) is not supported!"},
      {Exp(MakeTensor(TensorDataType::Int8, {8}), F16({8})),
       "Input data type(Int8) is not supported!"},
      {Exp(F16({8}), MakeTensor(TensorDataType::Int8, {8})),
       "Output data type(Int8) is not supported!"},
      {Exp(F16({8}), MakeTensor(TensorDataType::Float32, {8})),
       "Input data type is not equal to output data type"},
      {Exp(F16({8, 0}), F16({8, 0})), "Dim 1 of Input 0(0) is not between 1 and 131072"},
      {Exp(F16({8}), F16({131073})), "Dim 0 of Output 0(131073) is not between 1 and 131072"},
      {Exp(F16({1, 8, 8, 16}), F16({1, 8, 16, 8})),
       "Input shape0(1x8x8x16) is not equal to output shape0(1x8x16x8)"},
      {Exp(F16({8, 16}), F16({1, 8, 16})),
       "Input shape0(8x16) is not equal to output shape0(1x8x16)"},
  };
  for (const auto& [info, reason] : cases) EXPECT_EQ(Host::Refusal(info), reason);
}

TEST(ExpTest, PaddedTilesTakeTheKernelWithFourDimensions) {
  Host host;
  host.Create(Exp(F16({4, 4, 4, 16}), F16({4, 4, 4, 16})));
  // Rows of 5 two-byte elements give the 10 bytes for input and output, and the outer 2x3x4 sizes
  // fold into 24 rows.
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {2, 3, 4, 5}}}, .outputs = {{kL1, {2, 3, 4, 5}}}}),
            "launch vlxapi_tile_exp_f16f16_l1_bin:vlxapi_tile_exp 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer out0+0, u32 10, u32 10, u32 5, u32 24\n");
  // The input offset of 2 elements becomes 4 bytes. Input rows of pitch 9 take 18 bytes and six of
  // them 108; output rows of pitch 8 take 16 and 96. The 6x7 shape is filled up to 1x1x6x7.
  EXPECT_EQ(host.Generate({.inputs = {{kDram, {6, 7}, {6, 9}, {0, 2}}},
                           .outputs = {{kDram, {6, 7}, {6, 8}}}}),
            "launch vlxapi_tile_exp_f16f16_dram_bin:vlxapi_tile_exp_4d 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+4, buffer out0+0, u32 108, u32 108, u32 18, u32 96, u32 96, u32 16,"
            " u32 1, u32 1, u32 6, u32 7\n");
}

TEST(ExpTest, AMemoryTooSmallForTheTileIsReported) {
  Host host;
  host.Create(Describe(EXP, {F32({1, 8})}, {F32({1, 8})}));
  GatherOptions columns;
  columns.mAxis = 1;
  host.Create(Describe(GATHER, {I8({5, 8}), MakeTensor(Type::Int32, {4})}, {I8({5, 4})}, &columns));
  // The handle of a one-element tile, put into larger jobs below so that their operands outgrow
  // it.
  const uint64_t small = host.MakeJob({{{kL1, {1}}}, {}}).inputs[0].memhdl;
  TileJob_V2_0 job = host.MakeJob({{{kL1, {1, 8}}}, {{kL1, {1, 8}}}});
  job.inputs[0].memhdl = small;
  KeptLog log(4);
  // A shortage is logged without refusing the tile: 8 floats need 32 bytes.
  EXPECT_FALSE(host.Generate(job).starts_with("refused"));
  EXPECT_EQ(log.Take(),
            "ERROR: vlxapi_tile_exp::GenKernels: an operand of 1x8 takes 32 bytes of a memory that "
            "has 8\n");
  // Elements of each operand's own type count.
  job = host.MakeJob({{{kL1, {5, 8}}, {kL1, {4}}}, {{kL1, {5, 4}}}});
  // Four Int32 indices need 16 bytes and 5x4 Int8 results 20, so both are reported, input first.
  // Input 0 keeps its own memory and adds no line.
  job.inputs[1].memhdl = job.outputs[0].memhdl = small;
  host.Generate(job, 1);
  EXPECT_EQ(
      log.Take(),
      "ERROR: [VLX NN] Gather::GenKernels: an operand of 4 takes 16 bytes of a memory that has "
      "8\n"
      "ERROR: [VLX NN] Gather::GenKernels: an operand of 5x4 takes 20 bytes of a memory that "
      "has 8\n");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
