/*
 * Checks which operators Pow refuses and what it launches for the tiles of those it accepts. A
 * table of described operators goes through Host::Refusal, while the other tests create an
 * operator in a Host and compare the text that Generate returns for a tile. A KeptLog gathers the
 * messages of the runs made while it lives, and Take hands them over and starts afresh, so the
 * order of Generate and Take decides what a comparison sees.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

TEST(PowTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 f16 = MakeTensor(Type::Float16, {2, 3, 64});
  const Tensor_V2_0 f32 = MakeTensor(Type::Float32, {2, 3, 64});
  const Tensor_V2_0 one = F16({1});
  // An empty reason means accepted. Input 1 may be Float32 beside a Float16 input 0, but input 0
  // and the output must agree. 0xFFFFFFFE is 2^32 - 2 and is reported as the signed -2, while
  // kDynamicDimension passes the range check.
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{f16, one, one}, {f16}, "Input number(3) is not supported!"},
      {{f16, one}, {f16, f16}, "Output number(2) is not supported!"},
      {{F16({1, 1, 1, 1, 1}), one}, {f16}, "Input shape dimension(5) is not supported!"},
      {{f16, F16({1, 1})}, {f16}, "Input shape dimension(2) is not supported!"},
      {{f16, one}, {F16({3, 64})}, "Output shape dimension(2) is not supported!"},
      {{f16, F16({2})}, {f16}, "input 1 shape is not equal to 1"},
      {{MakeTensor(Type::Int8, {4}), one}, {one}, "Input data type(Int8) is not supported!"},
      {{f16, MakeTensor(Type::Int32, {1})}, {f16}, "Input data type(Int32) is not supported!"},
      {{f16, one}, {f32}, "Input data type is not equal to output data type"},
      {{F16({4, 0xFFFFFFFE}), one},
       {F16({4, 4})},
       "Dim 1 of Input 0(-2) is not between 1 and 131072"},
      {{F16({4, 4}), one}, {F16({0, 4})}, "Dim 0 of Output 0(0) is not between 1 and 131072"},
      {{f16, MakeTensor(Type::Float32, {1})}, {f16}, ""},
      {{F16({kDynamicDimension}), one}, {F16({kDynamicDimension})}, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(POW, c.inputs, c.outputs)), c.reason);
  }
}

TEST(PowTest, EachTypeRunsInL1AndInTheLargerMemories) {
  // The twelve numbers in braces are four extents, innermost first, then four strides of input 0
  // and four of the output. The dense tile merges 2*3*64 into one run of 384. The next two
  // arguments split the innermost run by 64: 100 is 1*64 + 36, and 384 is 6*64 + 0.
  for (const auto& [type, name] : {std::pair{Type::Float16, "f16"}, {Type::Float32, "f32"}}) {
    const Tensor_V2_0 tensor = MakeTensor(type, {1, 4, 4, 64});
    Host host;
    host.Create(Describe(POW, {tensor, MakeTensor(type, {1})}, {tensor}));
    KeptLog log(1);
    // A padded row keeps the two innermost dimensions apart.
    EXPECT_EQ(host.Generate(Tile{
                  {{kL1, {1, 1, 2, 100}, {1, 1, 2, 120}, {0, 0, 1, 4}}, {kL1, {1}}},
                  {{kL1, {1, 1, 2, 100}, {}, {0, 0, 0, 7}}},
              }),
              std::string("launch pow_") + name +
                  "_l1_bin:pow 256/64 \"pow_L3_Q0\" after 0\n"
                  "  buffer in0.fast+0, buffer out0.fast+0, buffer in1.fast+0, "
                  "{100 2 1 1 1 120 240 240 1 100 200 200}, u32 1, u8 36, u32 104, u32 7\n");
    EXPECT_THAT(log.Take(), testing::HasSubstr("[VLX NN] l1 & " + std::string(name)));
    // The output begins 1*3*64 + 2*64 = 320 elements in. That goes into the last argument, and the
    // buffer itself stays at +0.
    EXPECT_EQ(host.Generate(Tile{
                  {{kL2, {1, 2, 3, 64}}, {kDram, {1}}},
                  {{kDram, {1, 2, 3, 64}, {}, {0, 1, 2, 0}}},
              }),
              std::string("launch pow_") + name +
                  "_dram_bin:pow 256/64 \"pow_L3_Q0\" after 0\n"
                  "  buffer in0+0, buffer out0+0, buffer in1+0, "
                  "{384 1 1 1 1 384 384 384 1 384 384 384}, u32 6, u8 0, u32 0, u32 320\n");
  }
}

TEST(PowTest, TheLogTellsWhatATileLaunches) {
  const Tensor_V2_0 tensor = MakeTensor(Type::Float32, {2, 100});
  Host host;
  host.Create(Describe(POW, {tensor, MakeTensor(Type::Float32, {1})}, {tensor}));
  // The last two lists come out in the log as [1/2].
  const Tile tile{{{kL1, {1, 100}, {2, 100}, {1, 0}}, {kL1, {1}}}, {{kL1, {1, 100}}}, {1}, {2}};
  const std::string position = "DEBUG: [VLX NN] Pow::GenKernels: [1/2]\n";
  KeptLog log(1);
  host.Generate(tile);
  EXPECT_EQ(log.Take(), position +
                            "DEBUG: [VLX NN] Pow::binary build\n"
                            "DEBUG: [VLX NN] l1 & f32\n"
                            "DEBUG: [VLX NN] Pow::new a kernel\n");
  // The same tile again must find its kernel: neither the build nor a new kernel is logged a
  // second time.
  host.Generate(tile);
  EXPECT_EQ(log.Take(), position + "DEBUG: [VLX NN] Pow::kernel with same arg already exist\n");
}

TEST(PowTest, ATileMayLeaveOutPitchesAndOffsets) {
  Host host;
  host.Create(Describe(POW, {MakeTensor(Type::Float32, {8}), MakeTensor(Type::Float32, {1})},
                       {MakeTensor(Type::Float32, {8})}));
  TileJob_V2_0 job = host.MakeJob(Tile{{{kL1, {8}}, {kL1, {1}}}, {{kL1, {8}}}});
  const std::string launch = host.Generate(job);
  // A cleared pitch must count as dense and a cleared offset as zero, so the launch stays that of
  // the full job.
  job.inputs[1].pitch.dims.clear();
  job.inputs[0].pitch.dims.clear();
  job.outputs[0].offset.offsets.clear();
  EXPECT_EQ(host.Generate(job), launch);
}

}  // namespace
}  // namespace brivon::zelk::ops::test
