/*
 * Drives the CropAndResize operator through the test Host and compares what it answers, launches
 * and logs with exact text. Most tests describe a cropping, create the operator, request its
 * internal memory and then generate one or more tiles. That order matters, because a tile
 * generated without the memory request is refused. Generate returns the launch as text, or
 * "refused", and a KeptLog then tells the reason. The tensors at the top are shared by the tests,
 * so a test that needs another shape changes its own copy of the description.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::HasSubstr;

// Three boxes cut out of two images.
const Tensor_V2_0 kImages = MakeTensor(UInt8, {2, 30, 40, 3});
// The leading 3 is the number of boxes, and the indices and the crops repeat it. The leading 2 of
// the images is a separate count.
const Tensor_V2_0 kBoxes = MakeTensor(Float32, {3, 4});
const Tensor_V2_0 kImageIndices = MakeTensor(Int32, {3});
const Tensor_V2_0 kCrops = MakeTensor(UInt8, {3, 7, 9, 3});

// A null json leaves the operator without option text, which the tests below expect to mean
// bilinear. The description is returned by value, so a caller can change its shapes, opcode or
// option without touching other tests.
ZelkOpInfo_V2_0 Cropping(const char* json = nullptr) {
  return DescribeCustom("CropAndResize", {kImages, kBoxes, kImageIndices}, {kCrops}, json);
}

// Most refused cases spoil a single property of the accepted first case, so the expected reason
// can come from one check only. An empty reason means that the description is accepted.
TEST(CropAndResizeTest, ReasonsOfTheSupportCheck) {
  const auto images = [](Dims dims) { return MakeTensor(UInt8, std::move(dims)); };
  // Boxes of 0x0 with no indices are accepted, while a zero in the images is refused: the range of
  // 1 to 131072 is expected for images and crops. The last case has images at the limit of 131072
  // and with a dynamic dimension, and both pass, so the first complaint is about the 131073 of the
  // output.
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{kImages, kBoxes, kImageIndices}, {kCrops}, ""},
      {{kImages, MakeTensor(Float32, {0, 0}), MakeTensor(Int32, {0})}, {kCrops}, ""},
      {{kImages, kBoxes}, {kCrops}, "Input number(2) is not supported!"},
      {{kImages, kBoxes, kImageIndices}, {kCrops, kCrops}, "Output number(2) is not supported!"},
      {{images({30, 40, 3}), kBoxes, kImageIndices},
       {kCrops},
       "Input shape dimension(3) is not supported!"},
      {{kImages, MakeTensor(Int32, {1, 3, 4}), kImageIndices},
       {kCrops},
       "Input shape dimension(3) is not supported!"},
      {{kImages, kBoxes, kBoxes}, {kCrops}, "Input shape dimension(2) is not supported!"},
      {{kImages, kBoxes, kImageIndices},
       {images({7, 9, 3})},
       "Output shape dimension(3) is not supported!"},
      {{MakeTensor(Int8, {2, 30, 40, 3}), kBoxes, kImageIndices},
       {kCrops},
       "Input data type(Int8) is not supported!"},
      {{kImages, MakeTensor(Int32, {3, 4}), kImageIndices},
       {kCrops},
       "Input data type(Int32) is not supported!"},
      {{kImages, kBoxes, MakeTensor(Float32, {3})},
       {kCrops},
       "Input data type(Float32) is not supported!"},
      {{kImages, kBoxes, kImageIndices},
       {MakeTensor(Float32, {3, 7, 9, 3})},
       "Output data type(Float32) is not supported!"},
      {{images({2, 30, 0, 3}), kBoxes, kImageIndices},
       {kCrops},
       "Dim 2 of Input 0(0) is not between 1 and 131072"},
      {{images({2, 131072, kDynamicDimension, 3}), kBoxes, kImageIndices},
       {images({3, 131073, 9, 3})},
       "Dim 1 of Output 0(131073) is not between 1 and 131072"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(CROP_AND_RESIZE, c.inputs, c.outputs)), c.reason);
  }
}

// Inputs and outputs are not asked to be in L1, but constants are. The pool is requested under the
// exact name and size that the launches below bind as their fifth buffer.
TEST(CropAndResizeTest, HostsCutTilesFreelyAndProvideAPool) {
  Host host;
  host.Create(Cropping());
  EXPECT_EQ(host.GetFusionInfo().type, kNoFusion);
  EXPECT_FALSE(host.GetFusionInfo().io_to_l1);
  EXPECT_TRUE(host.GetFusionInfo().const_to_l1);
  EXPECT_EQ(host.GetTileInfo().type, kPlainTiles);
  EXPECT_TRUE(host.RequestInternalMemory({}));
  EXPECT_EQ(host.requests, "Loacl_memory_pool 1 350000\n");
}

// The output tile starts at crop 1 of 3, yet its buffer is expected at +0, so the offset of a tile
// must not be added to the address. Operands in L1 show up as ".fast", those in L2 and DRAM
// without it. The u16 values are image height and width 30 and 40, crop height and width 7 and 9,
// depth 3, then 2 boxes and 2 images. The label ends in Q5 because tile {1, 2} of {2, 3} is number
// 1 * 3 + 2.
TEST(CropAndResizeTest, BuffersAreBoundFromTheirStartWhereverTheTileLies) {
  Host host;
  host.Create(Cropping());
  host.RequestInternalMemory({});
  EXPECT_EQ(host.Generate({.inputs = {{kDram, {2, 30, 40, 3}}, {kL1, {2, 4}}, {kL2, {2}}},
                           .outputs = {{kL2, {2, 7, 9, 3}, {3, 7, 9, 3}, {1, 0, 0, 0}}},
                           .id = {1, 2},
                           .count = {2, 3}}),
            "launch crop_and_resize_u8_dram_bilinear_bin:crop_and_resize 64/64 "
            "\"crop_and_resize_L3_Q5\" after 0\n"
            "  buffer in0+0, buffer in1.fast+0, buffer in2+0, buffer out0+0, "
            "buffer Loacl_memory_pool.fast+0, u32 350000, u32 0, "
            "u16 30, u16 40, u16 7, u16 9, u16 3, u16 2, u16 2\n");
}

// Method 1 and -1 select nearest. Zero, a fraction, a boolean, a string, another key and broken
// JSON all fall back to bilinear without a refusal.
TEST(CropAndResizeTest, TheOptionTextAloneChoosesTheMethod) {
  CropAndResizeOptions nearest;
  nearest.mMode = 1;
  // Everything from the colon on is cut off, so only the name of the program is compared. Each
  // call has a fresh Host, and no kernel of an earlier option can be reused.
  const auto program = [](const ZelkOpInfo_V2_0& info) {
    Host host;
    host.Create(info);
    host.RequestInternalMemory({});
    const std::string launch = host.Generate(WholeTile(info, kDram));
    return launch.substr(0, launch.find(':'));
  };
  const std::string start = "launch crop_and_resize_u8_dram_";
  for (const char* json : {R"({"method": 1})", R"({"method": -1})"}) {
    EXPECT_EQ(program(Cropping(json)), start + "nearest_bin") << json;
  }
  for (const char* json : {R"({"method": 0})", R"({"method": 2.5})", R"({"method": true})",
                           R"({"method": "1"})", R"({"mode": 1})", "{"}) {
    EXPECT_EQ(program(Cropping(json)), start + "bilinear_bin") << json;
  }
  // The same operator under its builtin opcode, with an options struct that asks for mode 1.
  // Bilinear is still expected, as the struct is not consulted for the method. The struct is
  // declared at the top of the test because the description only points to it.
  ZelkOpInfo_V2_0 info = Cropping();
  info.opcode = static_cast<int32_t>(CROP_AND_RESIZE);
  info.option = &nearest;
  EXPECT_EQ(program(info), start + "bilinear_bin");
}

// Either operand in L1 is enough for the empty kernel, so each is moved there alone. The tile is
// still launched, not refused.
TEST(CropAndResizeTest, ImagesAndCropsInL1RunTheEmptyKernel) {
  const ZelkOpInfo_V2_0 info = Cropping();
  for (const bool are_crops : {false, true}) {
    Host host;
    host.Create(info);
    host.RequestInternalMemory({});
    Tile tile = WholeTile(info, kDram);
    (are_crops ? tile.outputs[0] : tile.inputs[0]).kind = kL1;
    KeptLog log(4);
    const std::string launch =
        "launch empty_test_bin:empty 64/64 \"crop_and_resize_L3_Q0\" after 0\n";
    EXPECT_EQ(host.Generate(tile), launch);
    EXPECT_EQ(
        log.TakeWithoutProgram(),
        "ERROR: [VLX NN] CropAndResize::GenKernels::kernel Unsupported build combination! Run "
        "empty kernel!\n");
    // The same tile again gives the same launch but no second error, so the complaint belongs to
    // choosing the kernel and not to each tile.
    EXPECT_EQ(host.Generate(tile), launch);
    EXPECT_EQ(log.Take(), "");
  }
}

// Boxes are the only operand in L1 here, which is why ROI alone of the operands gets the
// __fast_global address space; the temporary buffer has it too. Method 1 appears both as the
// logged option and as -DNEAREST. Order and spacing count, since the whole text is compared.
TEST(CropAndResizeTest, TheWholeLogOfATile) {
  const ZelkOpInfo_V2_0 info = Cropping(R"({"method": 1})");
  Host host;
  host.Create(info);
  host.RequestInternalMemory({});
  Tile tile = WholeTile(info, kDram);
  tile.inputs[1].kind = kL1;
  tile.id = {1};
  tile.count = {2};
  KeptLog log(1);
  host.Generate(tile);
  EXPECT_EQ(
      log.Take(),
      R"(DEBUG: [VLX NN] CropAndResize::GenKernels: [1/2]
DEBUG: cuWorkItems:64         workItems:256
DEBUG: [VLX NN] CropAndResize::GenKernels: scale_delta = 1
DEBUG: [VLX NN] CropAndResize::GenKernels: zero_delta =0
DEBUG: [VLX NN] CropAndResize::GenKernels: extra_value = 0
DEBUG: [VLX NN] CropAndResize::GenKernels: height = 30
DEBUG: [VLX NN] CropAndResize::GenKernels: width =40
DEBUG: [VLX NN] CropAndResize::GenKernels: crop_height =7
DEBUG: [VLX NN] CropAndResize::GenKernels: crop_width =9
DEBUG: [VLX NN] CropAndResize::GenKernels: depth =3
DEBUG: [VLX NN] CropAndResize::GenKernels: roi_num =3
DEBUG: [VLX NN] CropAndResize::GenKernels: batch_num =2
DEBUG: [VLX NN] CropAndResize::GenKernels:CustomOption:: method=1
)"
      "INFO: str_cl_flags =  -cl-restrict-access -cl-hw-loop=4  -cl-opt-vp-ring-assign-limit=5"
      " -cl-gather-load-latency=11 -cl-sel-sched=src -cl-opt-sw-pipeline"
      " -lvlx_glsu_desc  -lvlx_ate_desc"
      " -DSRC_ADDR_SPACE=__global -DSRC_UNI_PTR_T=uni_global_uchar_ptr_t"
      " -DROI_ADDR_SPACE=__fast_global -DROI_UNI_PTR_T=uni_fast_global_uchar_ptr_t"
      " -DBATCH_ADDR_SPACE=__global -DBATCH_UNI_PTR_T=uni_global_ushort_ptr_t"
      " -DDST_ADDR_SPACE=__global -DDST_UNI_PTR_T=uni_global_uchar_ptr_t"
      " -DTMP_BUF_ADDR_SPACE=__fast_global -DNEAREST -DOUT_8\n"
      "DEBUG: [VLX NN] CropAndResize::GenKernels::Create kernel with binary!\n");
}

// The first tile is generated before the log is kept, so the second one shows only the reuse.
// After initialize the reuse message has to be gone, which means that the kept kernels were
// dropped.
TEST(CropAndResizeTest, InitialisingAgainForgetsTheKernels) {
  const ZelkOpInfo_V2_0 info = Cropping();
  Host host;
  const uint32_t op = host.Create(info);
  host.RequestInternalMemory({});
  const Tile tile = WholeTile(info, kDram);
  host.Generate(tile);
  KeptLog log(1);
  host.Generate(tile);
  EXPECT_THAT(log.Take(), HasSubstr("GenKernels: kernel created before\n"));
  OpApiV2_initialize(host.context(), op);
  host.Generate(tile);
  EXPECT_THAT(log.Take(), Not(HasSubstr("kernel created before")));
}

// The tile sizes reach the kernel as u16, so 65536 is the first value that doesn't fit. Three
// indices with two boxes read past the boxes, and with two crops they write past the output. A
// pitch wider than the tile is refused in width or depth, as the kernel gets no argument for it.
TEST(CropAndResizeTest, TilesThatKernelsCantBeToldAboutAreRefused) {
  ZelkOpInfo_V2_0 info = Cropping();
  // Height and width were open before but are 7 and 9 now, so tiles of 4 rows or 8 columns must
  // still be refused.
  info.outputs[0].original_shape.dims = {3, kDynamicDimension, kDynamicDimension, 3};  // known now
  Host host;
  host.Create(info);
  host.RequestInternalMemory({});
  const Operand images{kDram, {2, 30, 40, 3}}, boxes{kDram, {3, 4}}, indices{kDram, {3}};
  const Operand crops{kDram, {3, 7, 9, 3}};
  const struct {
    Tile tile;
    const char* error;
  } cases[] = {
      {{{images, boxes, indices}, {{kDram, {3, 65536, 9, 3}}}}, "takes 65536 for crop_height"},
      {{{images, {kDram, {65536, 4}}, {kDram, {65536}}}, {{kDram, {65536, 7, 9, 3}}}},
       "takes 65536 for roi_num"},
      {{{images, boxes, indices}, {{kDram, {2, 7, 9, 3}}}}, "writes past an output of 2x7x9x3"},
      {{{images, {kDram, {2, 4}}, indices}, {crops}}, "reads past boxes of 2x4"},
      {{{images, boxes, indices}, {{kDram, {3, 7, 9, 4}}}},
       "crops of 3x7x9x4 and images of 2x30x40x3 differ"},
      {{{images, boxes, indices}, {{kDram, {3, 7, 9, 2}}}},
       "crops of 3x7x9x2 and images of 2x30x40x3 differ"},
      {{{images, boxes, indices}, {{kDram, {3, 4, 9, 3}}}}, "crops of 3x7x9x3 into 3x4x9x3"},
      {{{images, boxes, indices}, {{kDram, {3, 7, 8, 3}}}}, "crops of 3x7x9x3 into 3x7x8x3"},
      {{{{kDram, {2, 30, 40, 3}, {2, 30, 40, 4}}, boxes, indices}, {crops}},
       "across a pitch of 2x30x40x4"},
      {{{images, boxes, indices}, {{kDram, {3, 7, 9, 3}, {3, 7, 10, 3}}}},
       "across a pitch of 3x7x10x3"},
      {{{{kDram, {2, 1, 30, 40, 3}}, boxes, indices}, {crops}}, "a tile of 5 dimensions"},
  };
  KeptLog log(4);
  for (const auto& c : cases) {
    // All cases share one operator, so a refusal must not spoil the next call. Take empties the
    // log, so each error is matched against its own tile.
    EXPECT_EQ(host.Generate(c.tile), "refused");
    EXPECT_THAT(log.Take(), HasSubstr(c.error));
  }
}

// Only what is known of the crops tells whether a tile has all of their rows and columns.
TEST(CropAndResizeTest, TilesThatHoldWholeCropsAreServed) {
  constexpr uint32_t kOpen = kDynamicDimension;
  // With a described height of 1 that was open before, the 1 is a mere placeholder and a tile of 5
  // rows is served. A tile may also be larger than the crops, such as 4x8x10x3 for 3x7x9x3.
  const struct {
    const char* what;
    Dims described, known_before, images, boxes, crops;
  } cases[] = {
      {"some boxes", {3, 7, 9, 3}, {}, {2, 30, 40, 3}, {2, 4}, {2, 7, 9, 3}},
      {"some channels", {3, 7, 9, 3}, {}, {2, 30, 40, 1}, {3, 4}, {3, 7, 9, 1}},
      {"room for more", {3, 7, 9, 3}, {}, {2, 30, 40, 3}, {3, 4}, {4, 8, 10, 3}},
      {"open sizes", {3, kOpen, kOpen, 3}, {}, {2, 30, 40, 3}, {3, 4}, {3, 5, 6, 3}},
      {"placeholders", {3, 1, 9, 3}, {3, kOpen, 9, 3}, {2, 30, 40, 3}, {3, 4}, {3, 5, 9, 3}},
      {"boxes without a size", {3, 7, 9, 3}, {}, {2, 30, 40, 3}, {}, {3, 7, 9, 3}},
  };
  for (const auto& c : cases) {
    ZelkOpInfo_V2_0 info = Cropping();
    info.outputs[0].shape.dims = c.described;
    info.outputs[0].original_shape.dims = c.known_before;
    Host host;
    host.Create(info);
    host.RequestInternalMemory({});
    // Boxes without a shape can't give a count, so the indices carry the 3 of the description.
    // Otherwise there is one index for each box.
    const uint32_t box_count = c.boxes.empty() ? 3 : c.boxes[0];
    EXPECT_THAT(host.Generate({{{kDram, c.images}, {kDram, c.boxes}, {kDram, {box_count}}},
                               {{kDram, c.crops}}}),
                testing::StartsWith("launch crop_and_resize_u8_dram_bilinear_bin"))
        << c.what;
  }
}

TEST(CropAndResizeTest, TilesNeedTheInternalMemory) {
  Host host;
  host.Create(Cropping());
  KeptLog log(4);
  EXPECT_EQ(host.Generate(WholeTile(Cropping(), kDram)), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] CropAndResize::GenKernels: no internal memory was requested\n");
}

// EXPECT_DEATH runs its statement in a child process, so the refusal set up there doesn't reach
// the next check.
TEST(CropAndResizeTest, RefusedCallsEndTheProcess) {
  Host host;
  host.Create(Cropping());
  host.RequestInternalMemory({});
  // The last argument is how many calls succeed before one fails with -50. Arguments 0 to 4 are
  // the buffers and 5 and 6 the two u32 values, so after 7 successes the failing one is the
  // height.
  const auto generate = [&](const char* call, int taken) {
    zelk_platform::RefuseNext(call, -50, taken);
    host.Generate(WholeTile(Cropping(), kDram));
  };
  EXPECT_DEATH(generate("clSetKernelArg", 4),
               "CropAndResize::GenKernels: setArg\\(4\\) fail, err: -50");
  EXPECT_DEATH(generate("clSetKernelArg", 7),
               "CropAndResize::GenKernels\\(\\) setArg\\(height\\) failed, err: -50");
  EXPECT_DEATH(generate("clBatchNDRangeKernelVLX", 0),
               "CropAndResize::GenKernels: addNDR failed, err: -50");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
