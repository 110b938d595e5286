// DepthToSpace and SpaceToDepth.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::HasSubstr;

// Options of the operator's own class, which outlive its description.
struct Blocks {
  // Both structs get the same size, so a test can pick either operator after construction.
  explicit Blocks(int32_t size) { to_space.mBlockSize = to_depth.mBlockSize = size; }
  // The result points into this object, which therefore has to live as long as the operator uses
  // its description. The cast gives both arms of the conditional a common type.
  BuiltinOptionsBase* For(BuiltinOperator opcode) {
    return opcode == DEPTH_TO_SPACE ? static_cast<BuiltinOptionsBase*>(&to_space) : &to_depth;
  }
  DepthToSpaceOptions to_space;
  SpaceToDepthOptions to_depth;
};

// The order of the checks shows where a case breaks two rules: with block size 0 and 128 against
// 192 elements, the element count is reported first.
TEST(DepthSpaceTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 deep = I8({1, 4, 4, 8}), wide = I8({1, 8, 8, 2});
  // One scale more than the other tensor is enough to make the quantization differ.
  Tensor_V2_0 two_scales = wide;
  two_scales.quant_params.scale.push_back(0.5f);
  // Scales of 1 and 2 are accepted for Float32, as quantization parameters are compared for
  // quantized types only.
  const auto float32 = [](float scale) { return MakeTensor(Float32, {1, 4, 4, 8}, scale, 0); };
  const Tensor_V2_0 dynamic = I8({1, kDynamicDimension, 4, 8});
  const char* const size = "[VLX NN] DepthToSpace::IsSupported: input/output size is illegal.";
  // Equal shapes pass for block size 2, because this check doesn't relate the shapes to the block
  // size; Generate does that for each tile. The block size has a lower limit of 1 and an upper
  // limit of 65535, each with its own message.
  const struct {
    Tensors inputs, outputs;
    int32_t block_size;
    const char* reason;
  } cases[] = {
      {{deep}, {wide}, 2, ""},
      {{deep}, {deep}, 2, ""},  // only the element counts have to agree
      {{dynamic}, {dynamic}, 2, ""},
      {{float32(1)}, {float32(2)}, 2, ""},
      {{MakeTensor(UInt8, {1, 4, 4, 8})}, {MakeTensor(UInt8, {1, 8, 8, 2})}, 2, ""},
      {{deep, deep}, {wide}, 2, "Input number(2) is not supported!"},
      {{deep}, {}, 2, "Output number(0) is not supported!"},
      {{I8({4, 4, 8})}, {wide}, 2, "Input shape dimension(3) is not supported!"},
      {{deep}, {I8({8, 8, 2})}, 2, "Output shape dimension(3) is not supported!"},
      {{MakeTensor(Int16, {1, 4, 4, 8})}, {wide}, 2, "Input data type(Int16) is not supported!"},
      {{deep}, {float32(1)}, 2, "Input data type is not equal to output data type"},
      {{I8({1, 4, 0, 8})}, {wide}, 2, "Dim 2 of Input 0(0) is not between 1 and 131072"},
      {{deep}, {I8({1, 8, 8, 3})}, 0, size},
      {{deep}, {wide}, 0, "[VLX NN] DepthToSpace::IsSupported: Block size 0< 1"},
      {{deep}, {wide}, -2, "[VLX NN] DepthToSpace::IsSupported: Block size -2< 1"},
      {{deep}, {two_scales}, 2, "Input 0 quant parms is not equal to output 0 quant parms"},
      {{deep}, {wide}, 65536, "Block size(65536) is not between 1 and 65535"},
  };
  for (const auto& c : cases) {
    Blocks blocks(c.block_size);
    EXPECT_EQ(Host::Refusal(Describe(DEPTH_TO_SPACE, c.inputs, c.outputs, &blocks.to_space)),
              c.reason);
  }
}

// Without options, or with options of the other operator's class, the block size counts as 0 and
// the description is refused. A custom name is served once it gets the struct of its own class.
TEST(DepthSpaceTest, OptionsAreNeededUnderEveryName) {
  const Tensor_V2_0 deep = I8({1, 4, 4, 8}), wide = I8({1, 8, 8, 2});
  Blocks blocks(2);
  ZelkOpInfo_V2_0 to_space = DescribeCustom("VLX_DEPTH_TO_SPACE", {deep}, {wide});
  ZelkOpInfo_V2_0 to_depth = DescribeCustom("SpaceToDepth", {wide}, {deep});
  const std::string end = "::IsSupported: Block size 0< 1";
  EXPECT_EQ(Host::Refusal(to_space), "[VLX NN] DepthToSpace" + end);
  EXPECT_EQ(Host::Refusal(to_depth), "[VLX NN] SpaceToDepth" + end);
  EXPECT_EQ(Host::Refusal(Describe(SPACE_TO_DEPTH, {wide}, {deep}, &blocks.to_space)),
            "[VLX NN] SpaceToDepth" + end);
  // Only the option changes between the two rounds, so the acceptance is due to it alone.
  to_space.option = &blocks.to_space;
  to_depth.option = &blocks.to_depth;
  EXPECT_EQ(Host::Refusal(to_space), "");
  EXPECT_EQ(Host::Refusal(to_depth), "");
}

// The smallest tile is one row for DepthToSpace and one block of rows, here 2, for SpaceToDepth,
// so that no block is split between tiles.
TEST(DepthSpaceTest, TilesAreWholeRowsOfBlocks) {
  // The two describe the same data for block size 2: row 3 becomes row 6, 1x16 becomes 2x32, and
  // 32 channels become 32 / 4 = 8. The cases use them in both directions.
  const ShapeOffset deep = At({1, 1, 16, 32}, {0, 3, 0, 0});
  const ShapeOffset wide = At({1, 2, 32, 8}, {0, 6, 0, 0});
  const struct {
    BuiltinOperator opcode;
    Dims tile;
    ShapeOffset input, output;
  } cases[] = {
      {DEPTH_TO_SPACE, {1, 1, 16, 32}, deep, wide},
      {SPACE_TO_DEPTH, {1, 2, 16, 32}, wide, deep},
      {DEPTH_TO_SPACE,
       {1, 1, 16, 32},
       At({1, 1, 16, 6}, {0, 0, 0, 0}),
       At({1, 2, 32, 1}, {0, 0, 0, 0})},
  };
  for (const auto& c : cases) {
    Blocks blocks(2);
    const Tensor_V2_0 tensor = I8({2, 10, 16, 32});
    Host host;
    host.Create(Describe(c.opcode, {tensor}, {tensor}, blocks.For(c.opcode)));
    EXPECT_EQ(host.GetFusionInfo().type, kTileFusion);
    // Asked twice, because the answer must not grow: a second call still has to give one basic
    // tile shape.
    for (int call = 0; call < 2; ++call) {
      const TileInfo_V2_0 info = host.GetTileInfo();
      EXPECT_EQ(info.type, kBasicTiles);
      EXPECT_EQ(info.tile_axis, 0);
      ASSERT_EQ(info.basic_tile_shape.size(), 1u);
      EXPECT_EQ(info.basic_tile_shape[0].dims, c.tile);
    }
    // A second input shape is passed along, but the result has to be one output that follows from
    // the first input. A shape with two dimensions gives an empty result.
    const std::vector<ShapeOffset> outputs = host.GetOutputShapeOffset({c.input, deep});
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].first.dims, c.output.first.dims);
    EXPECT_EQ(outputs[0].second.offsets, c.output.second.offsets);
    EXPECT_TRUE(host.GetOutputShapeOffset({At({16, 32}, {0, 0})}).empty());
  }
}

// With 8-bit data, DepthToSpace has faster-named variants for some sizes only: block size 2 takes
// "uint" with 16 channels but "general" with 2 or 32. Float data and the SpaceToDepth cases take
// "general".
TEST(DepthSpaceTest, EachShapeHasItsKernelInEachPlacement) {
  const struct {
    BuiltinOperator opcode;
    TensorDataType type;
    uint32_t block_size;
    uint32_t channels;  // where the blocks are spread out
    std::string program, variant;
  } cases[] = {
      {DEPTH_TO_SPACE, UInt8, 4, 1, "depthToSpace_u8_", "uint"},
      {DEPTH_TO_SPACE, Int8, 3, 4, "depthToSpace_s8_", "uint_mod"},
      {DEPTH_TO_SPACE, UInt8, 2, 16, "depthToSpace_u8_", "uint"},
      {DEPTH_TO_SPACE, UInt8, 2, 32, "depthToSpace_u8_", "general"},
      {DEPTH_TO_SPACE, Int8, 2, 2, "depthToSpace_s8_", "general"},
      {DEPTH_TO_SPACE, Float16, 4, 1, "depthToSpace_fp16_", "general"},
      {SPACE_TO_DEPTH, Int8, 4, 1, "spaceToDepth_s8_", "general"},
      {SPACE_TO_DEPTH, Float32, 2, 4, "spaceToDepth_fp32_", "general"},
  };
  // L2 is named like DRAM in the program and bound without ".fast", so only L1 makes a difference.
  const struct {
    MemoryType input, output;
    std::string word, buffers;
  } placements[] = {
      {kL1, kL1, "l1_", "buffer in0.fast+0, buffer out0.fast+0"},
      {kL1, kDram, "l1_dram_", "buffer in0.fast+0, buffer out0+0"},
      {kDram, kL2, "dram_", "buffer in0+0, buffer out0+0"},
      {kL2, kL1, "dram_l1_", "buffer in0+0, buffer out0.fast+0"},
  };
  KeptLog log(4);
  for (const auto& c : cases) {
    const uint32_t size = c.block_size;
    // Both shapes hold the same elements. For block size 4 and 1 channel they are 1x2x5x16 and
    // 1x8x20x1, and the opcode decides which of them is the input.
    const Dims deep = {1, 2, 5, c.channels * size * size};
    const Dims wide = {1, 2 * size, 5 * size, c.channels};
    const bool to_space = c.opcode == DEPTH_TO_SPACE;
    const Dims &input = to_space ? deep : wide, &output = to_space ? wide : deep;
    Blocks blocks(static_cast<int32_t>(size));
    Host host;
    host.Create(Describe(c.opcode, {MakeTensor(c.type, input, 1, 0)},
                         {MakeTensor(c.type, output, 1, 0)}, blocks.For(c.opcode)));
    std::string scalars;
    // The order of the kernel's scalar arguments: batch, then height, width and channels of the
    // input, the same three of the output, and the block size.
    for (const uint32_t value :
         {1u, input[1], input[2], input[3], output[1], output[2], output[3], size}) {
      scalars += ", u32 " + std::to_string(value);
    }
    const std::string kernel = to_space ? "depthToSpace" : "spaceToDepth";
    // One operator serves all four placements in turn, so a kernel kept for one placement must not
    // be launched for another. Tile {0, 1, 1} of {1, 2, 2} is number 1 * 2 + 1, hence Q3.
    for (const auto& p : placements) {
      EXPECT_EQ(host.Generate(Tile{{{p.input, input}}, {{p.output, output}}, {0, 1, 1}, {1, 2, 2}}),
                "launch " + c.program + p.word + c.variant + "_bin:" + kernel + " 64/64 \"" +
                    kernel + "_L3_Q3\" after 0\n  " + p.buffers + scalars + "\n");
    }
  }
  // Checked once after all the tiles, so an error from any case or placement fails the test.
  EXPECT_EQ(log.Take(), "");
}

// The 16 channels of a single pixel become 4x4 pixels of one channel.
TEST(DepthSpaceTest, TheWholeLogOfATile) {
  const Dims deep = {1, 1, 1, 16}, wide = {1, 4, 4, 1};
  Blocks blocks(4);
  Host host;
  host.Create(Describe(DEPTH_TO_SPACE, {MakeTensor(UInt8, deep)}, {MakeTensor(UInt8, wide)},
                       &blocks.to_space));
  const Tile tile{{{kL1, deep}}, {{kDram, wide}}, {1}, {2}};
  // Logged again for every tile, whether or not the kernel is new. The build options are split
  // into parts because the second log is expected without the tuning.
  const std::string sizes = R"(DEBUG: [VLX NN] DepthToSpace::GenKernels: [1/2]
DEBUG: cuWorkItems:64         workItems:256
DEBUG: [VLX NN] DepthToSpace::GenKernels: nBatch = 1
DEBUG: [VLX NN] DepthToSpace::GenKernels: input_Height =1
DEBUG: [VLX NN] DepthToSpace::GenKernels: input_Width =1
DEBUG: [VLX NN] DepthToSpace::GenKernels: input_Channel =16
DEBUG: [VLX NN] DepthToSpace::GenKernels: output_Height =4
DEBUG: [VLX NN] DepthToSpace::GenKernels: output_Width =4
DEBUG: [VLX NN] DepthToSpace::GenKernels: output_Channel =1
DEBUG: [VLX NN] DepthToSpace::GenKernels: m_Block_Size =4
)";
  const std::string flags = "DEBUG: str_cl_flags =  -DQuant";
  const std::string tuning = " -cl-restrict-access -cl-hw-loop=4  -cl-opt-vp-ring-assign-limit=4";
  const std::string rest =
      " -DUINT_VERSION -DSRC_ADDR_SPACE=__fast_global -DSRC_UNI_PTR_T=uni_fast_global_uint_ptr_t"
      " -DDST_ADDR_SPACE=__global -DDST_UNI_PTR_T=uni_global_uint_ptr_t\n";
  KeptLog log(1);
  host.Generate(tile);
  EXPECT_EQ(log.Take(),
            sizes + flags + tuning + rest +
                "DEBUG: [VLX NN] DepthToSpace::GenKernels::Create kernel with binary!\n"
                "INFO: [VLX NN] DepthToSpace::GetKernelWithBinary: input : L1, output : Dram\n");
  // The variable takes the tuning options out of the logged text, but the kernel from the first
  // call is still reused. It is unset right after the call, as the environment is shared with the
  // other tests of the process.
  setenv("VLXNN_ZELK_ENABLE_CpI", "10", 1);
  host.Generate(tile);
  unsetenv("VLXNN_ZELK_ENABLE_CpI");
  EXPECT_EQ(log.Take(), sizes + flags + rest +
                            "DEBUG: [VLX NN] DepthToSpace::GenKernels: kernel created before\n");
}

// The kernels get sizes but no pitch, so rows and pixels have to lie densely, in channels as in
// width. The two tiles must also match through the block size: 1x2x3x8 needs an output of 1x4x6x2,
// and 5 rows can't be divided into blocks of 2.
TEST(DepthSpaceTest, TilesThatKernelsCantBeToldAboutAreRefused) {
  const Dims deep = {1, 2, 3, 8}, wide = {1, 4, 6, 2};
  const struct {
    BuiltinOperator opcode;
    Operand input, output;
    const char* error;
  } cases[] = {
      {DEPTH_TO_SPACE, {kL1, deep, {1, 2, 3, 9}}, {kL1, wide}, "across a pitch of 1x2x3x9"},
      {SPACE_TO_DEPTH, {kL1, wide}, {kL1, deep, {1, 2, 4, 8}}, "across a pitch of 1x2x4x8"},
      {DEPTH_TO_SPACE,
       {kL1, deep},
       {kL1, deep},
       "1x2x3x8 doesn't become an output tile of 1x2x3x8"},
      {SPACE_TO_DEPTH, {kL1, {1, 5, 6, 2}}, {kL1, deep}, "an input tile of 1x5x6x2 doesn't become"},
  };
  KeptLog log(4);
  for (const auto& c : cases) {
    Blocks blocks(2);
    Host host;
    // Input and output are described alike for both opcodes, so the refusal has to come from the
    // operands of the tile.
    host.Create(Describe(c.opcode, {I8(deep)}, {I8(deep)}, blocks.For(c.opcode)));
    EXPECT_EQ(host.Generate(Tile{{c.input}, {c.output}}), "refused");
    EXPECT_THAT(log.Take(), HasSubstr(c.error));
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
