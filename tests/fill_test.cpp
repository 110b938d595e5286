// FILL and the custom operator "FILL".
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;

// A shape tensor for the output, a value of its type, the output.
ZelkOpInfo_V2_0 DescribeFill(TensorDataType type, const Dims& output) {
  // The shape tensor holds one element per output dimension, so its length is the output's rank.
  const auto rank = static_cast<uint32_t>(output.size());
  return Describe(FILL, {MakeTensor(Int32, {rank}), MakeTensor(type, {1})},
                  {MakeTensor(type, output)});
}

TEST(FillTest, ReasonsOfTheSupportCheck) {
  const std::string own = "[VLX NN] Fill::IsSupported: ";
  const std::string oversize =
      own + "output oversize.\n" + own + "cannot reshape n-D output to 4-D.";
  // The valid base of the table: three shape elements for an output of rank 3, which is why a 2x3
  // output is refused for its dimension count.
  const Tensor_V2_0 shape = MakeTensor(Int32, {3}), value = MakeTensor(Float32, {1});
  const Tensor_V2_0 output = MakeTensor(Float32, {2, 3, 4});
  // The two Int16 shape tensors differ only in their last argument, where 128 passes and 0 is
  // refused. A dynamic dimension prints as -1 for the value and makes an output count as oversize.
  const struct {
    Tensors inputs, outputs;
    std::string reason;
  } cases[] = {
      {{shape, value}, {output}, ""},
      {{shape}, {output}, "Input number(1) is not supported!"},
      {{shape, value}, {}, "Output number(0) is not supported!"},
      {{MakeTensor(Int32, {1, 3}), value}, {output}, "Input shape dimension(2) is not supported!"},
      {{shape, MakeTensor(Float32, {})}, {output}, "Input shape dimension(0) is not supported!"},
      {{shape, value},
       {MakeTensor(Float32, {2, 3})},
       "Output shape dimension(2) is not supported!"},
      {{MakeTensor(Int64, {3}), value}, {output}, "Input data type(Int64) is not supported!"},
      {{shape, MakeTensor(Bool, {1})}, {output}, "Input data type(bool) is not supported!"},
      {{shape, value},
       {MakeTensor(Double, {2, 3, 4})},
       "Output data type(Double) is not supported!"},
      {{shape, value},
       {MakeTensor(Int8, {2, 3, 4})},
       "Input data type is not equal to output data type"},
      {{shape, MakeTensor(Int8, {1}, 0.5f, 1)},
       {MakeTensor(Int8, {2, 3, 4}, 0.5f, 2)},
       "Input 1 quant parms is not equal to output 0 quant parms"},
      {{MakeTensor(Int16, {3}, 1, 128), value}, {output}, ""},
      {{MakeTensor(Int16, {3}, 1, 0), value},
       {output},
       own + "Invalid Input 0: size of output dimension should larger than 0."},
      {{shape, MakeTensor(Float32, {2})}, {output}, "Input size(2) is not between 1 and 1"},
      {{shape, MakeTensor(Float32, {kDynamicDimension})},
       {output},
       "Input size(-1) is not between 1 and 1"},
      {{shape, value},
       {MakeTensor(Float32, {2, 0, 4})},
       "Dim 1 of Output 0(0) is not between 1 and 131072"},
      {{shape, value},
       {MakeTensor(Float32, {2, kDynamicDimension, 4})},
       own + "output oversize: Output total size should smaller than 16^4 bytes."},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Host::Refusal(Describe(FILL, c.inputs, c.outputs)), c.reason);

  // Five dimensions are no obstacle in themselves, since neighbours of 16 can fold into 256 to
  // leave four or fewer.
  EXPECT_EQ(Host::Refusal(DescribeFill(UInt8, {16, 16, 16, 16, 16})), "");
  EXPECT_EQ(Host::Refusal(DescribeFill(UInt8, Dims(4, 65535))), "");
  // Two neighbouring 256s would fold to 65536, one more than the 65535 accepted above, so five of
  // them cannot become four. A lone 65536 is refused with the same words.
  for (const Dims& dims : {Dims{256, 256, 256, 256, 256}, Dims{65536}, Dims{kDynamicDimension}}) {
    EXPECT_EQ(Host::Refusal(DescribeFill(UInt8, dims)), oversize);
  }
}

TEST(FillTest, MemoryIsRequestedForAllLayersOfTheHost) {
  Host host;
  host.Create(DescribeFill(Float32, {2, 3, 4}));
  std::vector<uint32_t> layers = {2, 9};
  // The list has to be set before memory is requested: the last expectation reads back layers 2
  // and 9 from that request.
  ASSERT_TRUE(OpApiV2_setLayerList(host.context(), 0, &layers));
  const FusionInfo_V2_0 fusion = host.GetFusionInfo();
  EXPECT_EQ(fusion.type, 0);
  EXPECT_FALSE(fusion.io_to_l1);
  EXPECT_TRUE(fusion.const_to_l1);
  const TileInfo_V2_0 info = host.GetTileInfo();
  EXPECT_EQ(info.type, 0);
  EXPECT_TRUE(info.basic_tile_shape.empty());
  EXPECT_TRUE(host.RequestInternalMemory({}));
  EXPECT_EQ(host.requests, "glsu_desc_memory 1 64\n");
  EXPECT_EQ(host.requested_layers, std::pair(2, 9));
}

TEST(FillTest, TypeAndPlacementChooseTheProgram) {
  // The static kernel takes the value as in1 and is not given the shape tensor in0. Only L1
  // operands are passed as .fast buffers, but glsu_desc_memory is .fast in both forms.
  const std::string l1 =
      "  buffer in1.fast+0, buffer out0.fast+0, buffer glsu_desc_memory.fast+0, ";
  const std::string dram = "  buffer in1+0, buffer out0+0, buffer glsu_desc_memory.fast+0, ";
  const std::string rest = ", u32 0, u8 1, u8 0\n";
  // The first number is 0, 1 or 2 for elements of one, two or four bytes, so types of equal width
  // share a program. Then come four box sizes, innermost first and in bytes, and three pitches.
  // The 100x200x300x2 floats become 400 bytes by 60000 by 2 by 1: the row pitch is 400, the slice
  // 400*60000 = 24000000, and the cube twice that, 48000000.
  const struct {
    TensorDataType type;
    Dims shape;
    MemoryType value, output;
    std::string program, arguments;
  } cases[] = {
      {Int8,
       {2, 3, 4},
       kL1,
       kL1,
       "fill_u8_l1_bin:fill",
       l1 + "u8 0, u32 24, u32 1, u16 1, u16 1, u32 24, u32 24, u32 24" + rest},
      {UInt8,
       {300, 300, 2},
       kL2,
       kDram,
       "fill_u8_dram_bin:fill",
       dram + "u8 0, u32 300, u32 600, u16 1, u16 1, u32 300, u32 180000, u32 180000" + rest},
      {Float16,
       {2, 3, 4},
       kL1,
       kL1,
       "fill_u16_l1_bin:fill",
       l1 + "u8 1, u32 48, u32 1, u16 1, u16 1, u32 48, u32 48, u32 48" + rest},
      {UInt16,
       {300, 300},
       kDram,
       kDram,
       "fill_u16_dram_bin:fill",
       dram + "u8 1, u32 600, u32 300, u16 1, u16 1, u32 600, u32 180000, u32 180000" + rest},
      {Int32,
       {2, 3, 4},
       kL1,
       kL1,
       "fill_u32_l1_bin:fill",
       l1 + "u8 2, u32 96, u32 1, u16 1, u16 1, u32 96, u32 96, u32 96" + rest},
      {Float32,
       {100, 200, 300, 2},
       kL2,
       kL2,
       "fill_u32_dram_bin:fill",
       dram + "u8 2, u32 400, u32 60000, u16 2, u16 1, u32 400, u32 24000000, u32 48000000" + rest},
      {Float32, {2, 3, 4}, kL1, kDram, "empty_test_bin:empty", ""},
      {Float32, {2, 3, 4}, kL2, kL1, "empty_test_bin:empty", ""},
  };
  // When just one of value and output lies in L1, an empty program is launched without arguments
  // and the tile is not refused.
  for (const auto& c : cases) {
    Host host;
    host.Create(DescribeFill(c.type, c.shape));
    ASSERT_TRUE(host.RequestInternalMemory({}));
    const auto rank = static_cast<uint32_t>(c.shape.size());
    // The second round must give the same launch, so nothing kept from the first tile may change
    // the next. The tile id 2 appears as Q2 in the name.
    for (int round = 0; round < 2; ++round) {
      EXPECT_EQ(host.Generate({.inputs = {{kDram, {rank}}, {c.value, {1}}},
                               .outputs = {{c.output, c.shape}},
                               .id = {2},
                               .count = {5}}),
                "launch " + c.program + " 256/64 \"fill_L3_Q2\" after 0\n" + c.arguments);
    }
  }
}

TEST(FillTest, TheLogShowsTheBoxOfEveryTile) {
  Host host;
  host.Create(DescribeFill(UInt16, {300, 300}));
  ASSERT_TRUE(host.RequestInternalMemory({}));
  KeptLog log(1);
  constexpr char kKnownToLackAProgram[] = "DEBUG: [VLX NN] Fill::Not support fill data type.\n";
  // The order matters. An L1 value with a DRAM output has no program; the first such tile does not
  // log this, the second does, so that placement comes twice.
  for (const auto& [value, is_known] : {std::pair{kDram, false}, {kL1, false}, {kL1, true}}) {
    host.Generate({.inputs = {{kDram, {2}}, {value, {1}}}, .outputs = {{kDram, {300, 300}}}});
    const std::string lines = log.Take();
    EXPECT_EQ(lines.find(kKnownToLackAProgram) != lines.npos, is_known);
    // us_size runs outermost first, so the 300x300 UInt16 tile ends in 300 rows of 600 bytes, and
    // both larger pitches are 600*300 = 180000. The box is logged even when no program fits.
    EXPECT_THAT(lines, testing::HasSubstr("DEBUG: [VLX NN] Fill::  uc_pattern_size=2\n"
                                          "DEBUG: [VLX NN] Fill::       us_size[0]=1\n"
                                          "DEBUG: [VLX NN] Fill::       us_size[1]=1\n"
                                          "DEBUG: [VLX NN] Fill::       us_size[2]=300\n"
                                          "DEBUG: [VLX NN] Fill::       us_size[3]=600\n"
                                          "DEBUG: [VLX NN] Fill::     ui_row_pitch=600\n"
                                          "DEBUG: [VLX NN] Fill::   ui_slice_pitch=180000\n"
                                          "DEBUG: [VLX NN] Fill::    ui_cube_pitch=180000\n"
                                          "DEBUG: [VLX NN] Fill::output_shape_rank=2\n"));
  }
}

// A custom FILL whose output has a dynamic pitch, with a job ready to generate. The job's third
// input is not part of the operator: it provides the memory that the output names for its shape
// info. Tests change handles in job_ to reach other paths.
class DynamicFillTest : public testing::Test {
 protected:
  DynamicFillTest() {
    info_ = DescribeCustom("FILL", {MakeTensor(UInt8, {3}), MakeTensor(Float32, {1})},
                           {MakeTensor(Float32, {2, 3, 4})});
    // Must be set before Create, which is given info_.
    info_.outputs[0].dynamic_pitch = true;
    host_.Create(info_);
    EXPECT_TRUE(host_.RequestInternalMemory({}));
    job_ = host_.MakeJob(
        {.inputs = {{kL1, {3}}, {kDram, {1}}, {kL1, {8}}}, .outputs = {{kDram, {2, 3, 4}}}});
    job_.outputs[0].shapeinfo_memhdl = job_.inputs[2].memhdl;
  }

  Host host_;
  ZelkOpInfo_V2_0 info_;
  TileJob_V2_0 job_;
};

TEST_F(DynamicFillTest, IsRefusedWhileNoProgramHoldsItsKernel) {
  flatbuf::ZelkOpSerializer serializer;
  EXPECT_FALSE(OpApiV2_isDynamicShapeSupportedFn(serializer.SerializeZelkOpInfo(info_)));
  zelk_platform::AddKernel("fill_u32_dram_bin", "fill");
  KeptLog log(4);
  // The program holds only the static kernel here. Two calls show that the refusal is repeated and
  // logged anew, with no fallback to that kernel.
  for (int call = 0; call < 2; ++call) {
    EXPECT_EQ(host_.Generate(job_), "refused");
    EXPECT_EQ(
        log.Take(),
        "ERROR: [VLX NN] Fill::GenKernels: no kernel for dynamic shapes in fill_u32_dram_bin\n");
  }
  // Input 0 lies in L1 while the output lies in DRAM.
  job_.inputs[1].memhdl = job_.inputs[0].memhdl;  // a placement without any program
  EXPECT_EQ(host_.Generate(job_), "refused");
}

TEST_F(DynamicFillTest, GoesByATileThatNamesNoOtherSizes) {
  // Zero names no shape info, so the static kernel is used in spite of the dynamic pitch. Its
  // sizes come from the tile: 2*3*4 floats are 96 bytes.
  job_.outputs[0].shapeinfo_memhdl = 0;
  EXPECT_EQ(host_.Generate(job_),
            "launch fill_u32_dram_bin:fill 256/64 \"fill_L3_Q0\" after 0\n"
            "  buffer in1+0, buffer out0+0, buffer glsu_desc_memory.fast+0, "
            "u8 2, u32 96, u32 1, u16 1, u16 1, u32 96, u32 96, u32 96, u32 0, u8 1, u8 0\n");
}

TEST_F(DynamicFillTest, TakesTheShapesOfBothSides) {
  zelk_platform::AddKernel("fill_u32_dram_bin", "wrapper_fill");
  // One failed build refuses only the tile that met it; the next call succeeds, so the failure
  // must not be remembered.
  zelk_platform::RefuseNext("clBuildProgram", -6);
  EXPECT_EQ(host_.Generate(job_), "refused");
  for (int round = 0; round < 2; ++round) {
    // Unlike the static kernel, this one takes the shape tensor in0 first, and ends with the shape
    // info buffer in2 and the output's rank, 3.
    EXPECT_EQ(host_.Generate(job_),
              "launch fill_u32_dram_bin:wrapper_fill 256/64 \"wrapper_fill_L3_Q0\" after 0\n"
              "  buffer in0.fast+0, buffer in1+0, buffer out0+0, buffer glsu_desc_memory.fast+0, "
              "u8 2, u32 96, u32 1, u16 1, u16 1, u32 96, u32 96, u32 96, u32 0, u8 1, u8 0, "
              "buffer in2+0, u16 3\n");
  }
}

TEST_F(DynamicFillTest, ARefusedShapeEndsTheProcess) {
  zelk_platform::AddKernel("fill_u32_dram_bin", "wrapper_fill");
  // The refusal is armed inside the death statement because that runs in a child process; armed
  // outside, it would also be pending in the test's own process.
  EXPECT_DEATH(
      {
        zelk_platform::RefuseNext("clSetKernelArg", -50);
        host_.Generate(job_);
      },
      "FATAL: .* setArg\\(src0\\) fail, err: -50");
  // Any handle but zero takes the dynamic path, so a bad one is met only when it is set as an
  // argument.
  job_.outputs[0].shapeinfo_memhdl = 1000;
  EXPECT_DEATH(host_.Generate(job_), "FILL::GenKernels::GenKernels: setArg.*failed, err: -38");
}

TEST(FillTest, WhatTheRuntimeRefusesEndsTheProcess) {
  Host host;
  host.Create(DescribeFill(Float32, {2, 3, 4}));
  ASSERT_TRUE(host.RequestInternalMemory({}));
  const Tile tile = {.inputs = {{kDram, {3}}, {kDram, {1}}}, .outputs = {{kDram, {2, 3, 4}}}};
  const Tile nowhere = {.inputs = {{kDram, {3}}, {kNoMemory, {1}}},
                        .outputs = {{kDram, {2, 3, 4}}}};
  EXPECT_DEATH(host.Generate(nowhere), "FATAL: .* setArg\\(src1\\) fail, err: -38");
  // The last number is how many calls succeed first. Two let the value and the output through, so
  // the third argument, glsu_desc_base, fails; the four used below reach us_size_x, the fifth.
  EXPECT_DEATH(
      {
        zelk_platform::RefuseNext("clSetKernelArg", -50, 2);
        host.Generate(tile);
      },
      "FATAL: .* setArg\\(glsu_desc_base\\) fail, err: -50");
  EXPECT_DEATH(
      {
        zelk_platform::RefuseNext("clSetKernelArg", -50, 4);
        host.Generate(tile);
      },
      "FATAL: .* setArg\\(us_size_x\\) failed, err: -50");
  EXPECT_DEATH(
      {
        zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", -5);
        host.Generate(tile);
      },
      "FATAL: .* addNDR failed, err: -5");
}

TEST(FillTest, ATileWithoutInternalMemoryIsRefused) {
  Host host;
  // RequestInternalMemory is left out on purpose. Unlike a runtime failure, this gives a refusal
  // and an error line, and the process goes on.
  host.Create(DescribeFill(UInt8, {8}));
  KeptLog log(4);
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {1}}, {kL1, {1}}}, .outputs = {{kL1, {8}}}}),
            "refused");
  EXPECT_EQ(log.Take(), "ERROR: [VLX NN] Fill::GenKernels: no internal memory was requested\n");
}

TEST(FillTest, ATileThatFitsNoBoxIsRefused) {
  Host host;
  host.Create(DescribeFill(UInt8, {8}));
  ASSERT_TRUE(host.RequestInternalMemory({}));
  TileJob_V2_0 job =
      host.MakeJob({.inputs = {{kDram, {1}}, {kDram, {1}}}, .outputs = {{kDram, {8}}}});
  // The operator was created for 8 elements, so these sizes test the check made on the tile
  // itself. 65536 is one above the largest accepted size, and an empty shape gives no box.
  for (const Dims& dims : {Dims{65536}, Dims{}}) {
    job.outputs[0].shape.dims = dims;
    EXPECT_EQ(host.Generate(job), "refused");
  }
  job.inputs.pop_back();
  EXPECT_EQ(host.Generate(job), "refused");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
