// The device work of AveragePool2D and MaxPool2D.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"
#include "tests/pooling_window.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::HasSubstr;
using Activation = ActivationFunctionType;

// Pins down the launches that average and maximum pooling ask of the device, written out as text
// with program, ranges and arguments. Pool::Describe turns a few numbers into an operator
// description, Host::Create takes it, and Host::Generate turns a tile into a launch. Where a test
// needs something that a Tile doesn't set, such as the padding of a job, it calls MakeJob and
// changes the job before Generate. An operator that no kernel serves can still be created;
// Generate then answers "refused". KeptLog shows the messages behind a launch or a refusal.
const std::string kAverageKernel = "_kernel_output_s0___outermost___block_id_x4521cda1adbc3d926eda";

// Pools 1x8x8x32 to 1x4x4x32 unless told otherwise.
struct Pool {
  BuiltinOperator opcode;
  Type type;
  // Maximum pooling compares these two: with equal scales and zero points its kernels copy values,
  // otherwise a _requant program rescales them.
  float input_scale, output_scale;
  int32_t input_zero_point, output_zero_point;
  // A 2x2 window at stride 2 halves 8x8 to 4x4, which fits the fixed shapes in Describe. Replacing
  // the options doesn't change those shapes.
  Pool2DOptions options = Window(2, 2, 2);

  // Hands over the address of options, so the Pool has to live while the options are read through
  // the description. In Create(Pool{...}.Describe()) the temporary lasts until Create has
  // returned. The call below needs its test:: because this member hides the function of the same
  // name.
  ZelkOpInfo_V2_0 Describe() {
    return test::Describe(opcode, {MakeTensor(type, {1, 8, 8, 32}, input_scale, input_zero_point)},
                          {MakeTensor(type, {1, 4, 4, 32}, output_scale, output_zero_point)},
                          &options);
  }
};

TEST(PoolingKernelsTest, AverageKernelsStartAtTheFirstWindowOfATile) {
  for (const auto& [type, word] : {std::pair{Type::Int8, "int8_t"}, {Type::UInt8, "uint8_t"}}) {
    Pool pool{kAveragePool, type, 1 / 32.f, 1 / 16.f, 3, 40};
    pool.options = Window(3, 2, 2, {{0, 0}, {1, 1}, {1, 0}}, Activation::RELU_N1_TO_1);
    Host host;
    host.Create(pool.Describe());
    // The tile begins with row 4, a window with row 5; both begin with column 5.
    TileJob_V2_0 job =
        host.MakeJob({.inputs = {{kL1, {1, 6, 8, 8}, {1, 8, 10, 16}, {0, 1, 2, 4}, {0, 3, 3, 0}}},
                      .outputs = {{kL1, {1, 2, 3, 8}, {1, 3, 4, 8}, {0, 1, 1, 0}}},
                      .id = {0, 1},
                      .count = {2, 3}});
    // These differ from the padding in the options and from each other, so the 4, 5, 6 and 7 in
    // the launch can be traced to the job. The 9 of the batch isn't passed on.
    job.inputs[0].padding.pad_size = {{9, 9}, {4, 5}, {6, 7}};
    // The input offset {0, 1, 2, 4} in rows of 10x16 is 160 + 32 + 4 = 196. Moving on by one row
    // of 160 gives 356, and the height drops from 6 to 5. The output starts at 1 * 32 + 1 * 8 =
    // 40. With output scale 1/16 and zero point 40, RELU_N1_TO_1 spans 40 - 16 = 24 to 40 + 16 =
    // 56.
    const std::string launch =
        "launch " + kAverageKernel + "_nn_averagepool2d_" + word + "_L1_bin:" + kAverageKernel +
        " 64x1x1/64x1x1 \"" + kAverageKernel +
        "_L3_Q1\" after 0\n"
        "  buffer out0+40, buffer in0+356, u32 3, u32 2, u32 8, u32 5, u32 0, u32 0, u32 0, u32 0, "
        "u32 16, u32 160, u32 1280, u32 2, u32 8, u32 3, u32 2, u32 1, u32 0, u32 0, u32 0, u32 0, "
        "u32 8, u32 32, u32 96, u32 1073741824, u32 2, u32 4, u32 5, u32 6, u32 7, "
        "u8 20, u8 40, u8 3, u8 24, u8 56, local 1\n";
    EXPECT_EQ(host.Generate(job), launch);
    KeptLog log(1);
    // The second run finds the kernel of the first, and its arguments have to come out the same.
    EXPECT_EQ(host.Generate(job), launch);
    EXPECT_THAT(log.Take(), HasSubstr("::GenKernels: kernel created before"));
  }
}

// The scales 1/32 and 1/16 give a multiplier of 0.5, written as 0.5 * 2^31 = 1073741824. The
// activation bounds are logged twice: as 0 at first, and as 24 and 56 after the tile jobs.
TEST(PoolingKernelsTest, TheLogTellsWhatATileLaunches) {
  Pool pool{kAveragePool, Type::Int8, 1 / 32.f, 1 / 16.f, 3, 40};
  pool.options = Window(3, 2, 2, {}, Activation::RELU_N1_TO_1);
  Host host;
  host.Create(pool.Describe());
  TileJob_V2_0 job = host.MakeJob({{{kL1, {1, 4, 8, 32}}}, {{kL1, {1, 2, 4, 32}}}, {1}, {2}});
  // The options have no padding, so the 4 to 7 in the log must come from the job.
  job.inputs[0].padding.pad_size = {{9, 9}, {4, 5}, {6, 7}};
  KeptLog log(1);
  host.Generate(job);
  std::string lines = log.Take();
  // Drops lines that are empty or begin with a blank. The lookahead leaves the line break for the
  // next match; if it were consumed, the line right after a dropped one would be missed.
  lines = std::regex_replace(lines, std::regex("\n( [^\n]*)?(?=\n)"), "");  // of the tile jobs
  // The name consists of letters, digits and underscores, so as a pattern it matches just itself.
  lines = std::regex_replace(lines, std::regex(kAverageKernel), "<kernel>");
  EXPECT_EQ(lines,
            "DEBUG: [Halide] AveragePool2D::GenKernels: [1/2]\n"
            "DEBUG: [Halide] AveragePool2D::_input_offset_32 = 3\n"
            "DEBUG: [Halide] AveragePool2D::_output_offset_32 = 40\n"
            "DEBUG: [Halide] AveragePool2D::_output_multiplier_32 = 1073741824\n"
            "DEBUG: [Halide] AveragePool2D::_output_shift_32 = 20\n"
            "DEBUG: [Halide] AveragePool2D::_input_offset_32 = 3\n"
            "DEBUG: [Halide] AveragePool2D::_activation_min_32 = 0\n"
            "DEBUG: [Halide] AveragePool2D::_activation_max_32 = 0\n"
            "DEBUG: [Halide] AveragePool2D::_filterW_32 = 2\n"
            "DEBUG: [Halide] AveragePool2D::_filterH_32 = 3\n"
            "DEBUG: [Halide] AveragePool2D::_strideW_32 = 2\n"
            "DEBUG: [Halide] AveragePool2D::_strideH_32 = 2\n"
            "DEBUG: [Halide] AveragePool2D::_pad_left_32 = 6\n"
            "DEBUG: [Halide] AveragePool2D::_pad_right_32 = 7\n"
            "DEBUG: [Halide] AveragePool2D::_pad_top_32 = 4\n"
            "DEBUG: [Halide] AveragePool2D::_pad_bottom_32 = 5\n"
            "DEBUG: Original tilejob: \n"
            "DEBUG: New tilejob: \n"
            "DEBUG: final tilejob: \n"
            "DEBUG: [Halide] AveragePool2D::_activation_min_32 = 24\n"
            "DEBUG: [Halide] AveragePool2D::_activation_max_32 = 56\n"
            "DEBUG: [Halide] kernel_0: <kernel>\n"
            "DEBUG: [Halide] kernel_0: argument _output is a buffer\n"
            "DEBUG: [Halide] kernel_0: argument _input is a buffer\n"
            "DEBUG: [Halide] kernel_0: argument _filterH = 3\n"
            "DEBUG: [Halide] kernel_0: argument _filterW = 2\n"
            "DEBUG: [Halide] kernel_0: argument _input_extent_1 = 8\n"
            "DEBUG: [Halide] kernel_0: argument _input_extent_2 = 4\n"
            "DEBUG: [Halide] kernel_0: argument _input_min_0 = 0\n"
            "DEBUG: [Halide] kernel_0: argument _input_min_1 = 0\n"
            "DEBUG: [Halide] kernel_0: argument _input_min_2 = 0\n"
            "DEBUG: [Halide] kernel_0: argument _input_min_3 = 0\n"
            "DEBUG: [Halide] kernel_0: argument _input_stride_1 = 32\n"
            "DEBUG: [Halide] kernel_0: argument _input_stride_2 = 256\n"
            "DEBUG: [Halide] kernel_0: argument _input_stride_3 = 1024\n"
            "DEBUG: [Halide] kernel_0: argument _strideW = 2\n"
            "DEBUG: [Halide] kernel_0: argument _output_extent_0 = 32\n"
            "DEBUG: [Halide] kernel_0: argument _output_extent_1 = 4\n"
            "DEBUG: [Halide] kernel_0: argument _output_extent_2 = 2\n"
            "DEBUG: [Halide] kernel_0: argument _output_extent_3 = 1\n"
            "DEBUG: [Halide] kernel_0: argument _output_min_0 = 0\n"
            "DEBUG: [Halide] kernel_0: argument _output_min_1 = 0\n"
            "DEBUG: [Halide] kernel_0: argument _output_min_2 = 0\n"
            "DEBUG: [Halide] kernel_0: argument _output_min_3 = 0\n"
            "DEBUG: [Halide] kernel_0: argument _output_stride_1 = 32\n"
            "DEBUG: [Halide] kernel_0: argument _output_stride_2 = 128\n"
            "DEBUG: [Halide] kernel_0: argument _output_stride_3 = 256\n"
            "DEBUG: [Halide] kernel_0: argument _output_multiplier = 1073741824\n"
            "DEBUG: [Halide] kernel_0: argument _strideH = 2\n"
            "DEBUG: [Halide] kernel_0: argument _pad_top = 4\n"
            "DEBUG: [Halide] kernel_0: argument _pad_bottom = 5\n"
            "DEBUG: [Halide] kernel_0: argument _pad_left = 6\n"
            "DEBUG: [Halide] kernel_0: argument _pad_right = 7\n"
            "DEBUG: [Halide] kernel_0: argument _output_shift = 20\n"
            "DEBUG: [Halide] kernel_0: argument _output_offset = 40\n"
            "DEBUG: [Halide] kernel_0: argument _input_offset = 3\n"
            "DEBUG: [Halide] kernel_0: argument _activation_min = 24\n"
            "DEBUG: [Halide] kernel_0: argument _activation_max = 56\n"
            "DEBUG: clFlags =  -DHALIDE_GEN \n"
            "DEBUG: kernelFlags = -DBUILD_<kernel> -D__address_space__output=__fast_global "
            "-D__uni_ptr__output_ureg=fast_global -D__address_space__input=__fast_global "
            "-D__uni_ptr__input_ureg=fast_global\n"
            "DEBUG: CreateKernelWithCLBinary!\n"
            "DEBUG: [Halide] <kernel>::global_dim=64x1x1\n"
            "DEBUG: [Halide] <kernel>::local_dim=64x1x1\n");
}

// With padding 1 and stride 4, windows begin at rows and columns 3, 7 and so on. A tile that
// begins between two of them is moved on to the next, and its extents shrink by as much, but not
// below 0. A tile at the very start of the tensor stays, since its first window begins in the
// padding.
TEST(PoolingKernelsTest, OnlyTilesThatBeginBetweenWindowsAreMoved) {
  Pool pool{kAveragePool, Type::Int8, 1, 1, 0, 0};
  pool.options = Window(3, 3, 4, {{0, 0}, {1, 1}, {1, 1}, {0, 0}});
  Host host;
  host.Create(pool.Describe());
  // From row 2, column 4 the next window begins at row 3, column 7. One row of 256 bytes and three
  // pixels of 32 make 352, leaving a width of 4 - 3 = 1 and a height of 4 - 1 = 3. In the fourth
  // row three steps each way exceed the 2x1 tile, so both extents are 0.
  const struct {
    Dims shape, src_offset;
    const char* start;
    const char* extents;  // width and height
  } cases[] = {
      {{1, 4, 4, 32}, {0, 0, 0, 0}, "in0+0", "u32 4, u32 4"},
      {{1, 4, 4, 32}, {0, 3, 7, 0}, "in0+0", "u32 4, u32 4"},
      {{1, 4, 4, 32}, {0, 2, 4, 0}, "in0+352", "u32 1, u32 3"},
      {{1, 2, 1, 32}, {0, 4, 4, 0}, "in0+864", "u32 0, u32 0"},
      {{4, 4, 32}, {2, 3, 0}, "in0+256", "u32 4, u32 3"},
  };
  for (const auto& c : cases) {
    const Operand input{kL1, c.shape, {1, 8, 8, 32}, {}, c.src_offset};
    EXPECT_THAT(host.Generate(Tile{{input}, {{kL1, {1, 1, 1, 32}}}}),
                HasSubstr(std::string("buffer ") + c.start + ", u32 3, u32 3, " + c.extents + ","));
  }
}

// A bound is zero point + limit / scale, held within the type and printed as an unsigned byte. For
// Int8 at scale 0.0625 and zero point -5, RELU_N1_TO_1 gives -5 - 16 = -21, printed as 235, and -5
// + 16 = 11.
TEST(PoolingKernelsTest, BoundsOfFusedActivations) {
  // A scale of 1e-30 puts 6 / scale far beyond any int, and the bound has to stop at 255 instead
  // of wrapping. In the last two rows average pooling rounds 4.5 up to 5 and maximum pooling
  // arrives at 4, hence 5 to 15 against 6 to 14.
  const struct {
    BuiltinOperator opcode;
    Type type;
    float scale;
    int32_t zero_point;
    Activation activation;
    const char* bounds;
  } cases[] = {
      {kAveragePool, Type::UInt8, 0.0625f, 10, Activation::RELU6, "u8 10, u8 106"},
      {kAveragePool, Type::UInt8, 0.0625f, 0, Activation::RELU_N1_TO_1, "u8 0, u8 16"},
      {kAveragePool, Type::Int8, 0.0625f, -5, Activation::RELU_N1_TO_1, "u8 235, u8 11"},
      {kAveragePool, Type::Int8, 0.0625f, -5, Activation::NONE, "u8 128, u8 127"},
      {kMaxPool, Type::UInt8, 0.05f, 10, Activation::RELU6, "u8 10, u8 130"},
      {kMaxPool, Type::UInt8, 0.01f, 128, Activation::RELU_N1_TO_1, "u8 28, u8 228"},
      {kMaxPool, Type::Int8, 0.05f, -130, Activation::RELU, "u8 128, u8 127"},
      {kMaxPool, Type::UInt8, 1e-30f, 10, Activation::RELU6, "u8 10, u8 255"},
      // 1 / scale is 4.5 in single precision and a little less in double.
      {kAveragePool, Type::UInt8, 2 / 9.f, 10, Activation::RELU_N1_TO_1, "u8 5, u8 15"},
      {kMaxPool, Type::UInt8, 2 / 9.f, 10, Activation::RELU_N1_TO_1, "u8 6, u8 14"},
  };
  for (const auto& c : cases) {
    // Equal scales and zero points keep the rescaling arguments out, so the bounds of maximum
    // pooling stand directly before its buffers.
    Pool pool{c.opcode, c.type, c.scale, c.scale, c.zero_point, c.zero_point};
    pool.options.mFusedActivationFunction = c.activation;
    Host host;
    host.Create(pool.Describe());
    const std::string launch = host.Generate(Tile{{{kL1, {1, 8, 8, 32}}}, {{kL1, {1, 4, 4, 32}}}});
    const bool is_average = c.opcode == kAveragePool;
    // Average pooling passes its bounds last, and passes the full range of the type when nothing
    // is fused. Maximum pooling passes them first.
    EXPECT_THAT(launch, HasSubstr(is_average ? std::string(c.bounds) + ", local 1\n"
                                             : "  " + std::string(c.bounds) + ", buffer"));
  }
}

// Two types, with and without activation and rescaling, in three placements make 24 launches. DRAM
// and L2 share the programs named dram.
TEST(PoolingKernelsTest, MaximumPoolingHasAProgramForEachVariantAndPlacement) {
  const struct {
    MemoryType input, output;
    const char* name;
    const char* buffers;
    const char* options;
  } placements[] = {
      {kL1, kL1, "l1", "buffer in0.fast+0, buffer out0.fast+0, ",
       " -DSRC_SPACE=fast_global -DDST_SPACE=fast_global"},
      {kDram, kL2, "dram", "buffer in0+0, buffer out0+0, ",
       " -DSRC_SPACE=global -DDST_SPACE=global"},
      {kL2, kL1, "dram_l1", "buffer in0+0, buffer out0.fast+0, ",
       " -DSRC_SPACE=global -DDST_SPACE=fast_global"},
  };
  for (const Type type : {Type::UInt8, Type::Int8}) {
    for (const bool activates : {false, true}) {
      for (const bool requantises : {false, true}) {
        // 0.5 to 0.25 calls for rescaling by 2, the scale that stands in the launch as Word(2.0f).
        Pool pool{kMaxPool, type, 0.5f, requantises ? 0.25f : 0.5f, 3, 3};
        if (activates) pool.options.mFusedActivationFunction = Activation::RELU;
        Host host;
        host.Create(pool.Describe());
        for (const auto& p : placements) {
          const bool is_signed = type == Type::Int8;
          const std::string name = std::string("max_pool_U8_") + (is_signed ? "s8_" : "u8_") +
                                   p.name + (requantises ? "_requant" : "") +
                                   (activates ? "_activate" : "") + "_bin";
          KeptLog log(1);
          // 65568 is 1 * 65536 + 32 and 65541 is 1 * 65536 + 5, the output sizes packed in pairs.
          // The input pitches follow as 32, 2 * 32 = 64, 11 * 64 = 704 and 3, those of the output
          // as 32, 32, 5 * 32 = 160 and 2. 196611 is zero point 3 twice, 3 * 65536 + 3, and 5138
          // is 20 * 256 + 18, the two shifts. Q6 is 1 * 4 + 2, from tile {0, 1, 2} of {1, 2, 4}.
          EXPECT_EQ(host.Generate(Tile{{{p.input, {1, 11, 2, 32}, {3, 11, 2, 32}}},
                                       {{p.output, {1, 5, 1, 32}, {2, 5, 1, 32}}},
                                       {0, 1, 2},
                                       {1, 2, 4}}),
                    "launch " + name + ":max_pool_U8 64/64 \"max_pool_U8_L3_Q6\" after 0\n  " +
                        (activates ? (is_signed ? "u8 3, u8 127, " : "u8 3, u8 255, ") : "") +
                        (requantises ? "{196611 1073741824 5138}, " + Word(2.0f) + ", " : "") +
                        p.buffers +
                        "{65568 65541 32 64 704 3 32 32 160 2}, "
                        "u16 2, u16 2, u16 2, u16 2, u32 384, u32 96\n");
          EXPECT_THAT(log.Take(),
                      HasSubstr(std::string("clFlags = ") + (activates ? " -DDO_ACTIVATION" : "") +
                                (requantises ? " -DDO_REQUANT" : "") +
                                (is_signed ? " -DSIGNED" : "") + p.options + "\n"));
        }
      }
    }
  }
}

// The bounds use the scale and zero point of the output, not of the input: RELU6 spans -4 to -4 +
// 6 / 0.25 = 20. The input is stored 128 channels apart while the tile has 32, so shape and pitch
// differ in the log.
TEST(PoolingKernelsTest, TheLogTellsHowMaximaAreStored) {
  Pool pool{kMaxPool, Type::Int8, 0.5f, 0.25f, 3, -4};
  pool.options.mFusedActivationFunction = Activation::RELU6;
  Host host;
  host.Create(pool.Describe());
  KeptLog log(1);
  host.Generate(Tile{{{kDram, {1, 8, 8, 32}, {1, 8, 8, 128}}}, {{kL1, {1, 4, 4, 32}}}, {1}, {2}});
  EXPECT_EQ(log.Take(),
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: [1/2]\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: tileInputShape = [ 1 8 8 32 ]\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: tileOutputShape = [ 1 4 4 32 ]\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: tileInputPitch4D = [ 1 8 8 128 ]\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: tileOutputPitch4D = [ 1 4 4 32 ]\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: reluMin = -4\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: reluMax = 20\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: inputZeroPt = 3\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: outputZeroPt = -4\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: left_shift = 20\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: outputShift = 18\n"
            "DEBUG: [VLX NN] MaxPool2D::GenKernels: scale = 2\n"
            "DEBUG: clFlags =  -DDO_ACTIVATION -DDO_REQUANT -DSIGNED -DSRC_SPACE=global "
            "-DDST_SPACE=fast_global\n"
            "DEBUG: [VLX NN] MaxPool2D::kernel New a kernel with binary header\n");
}

// Both messages mean L1 to DRAM: average pooling names the output memory first, 3 1, and maximum
// pooling the input memory, 1 3. Such a tile isn't refused; an empty kernel takes the place of the
// real one.
TEST(PoolingKernelsTest, PlacementsWithoutAProgramRunTheEmptyKernel) {
  const struct {
    BuiltinOperator opcode;
    const char* launch;
    const char* error;
  } cases[] = {
      {kAveragePool, "launch empty_test_bin:empty 1x1x1/1x1x1 after 0\n",
       "ERROR: [Halide] AveragePool2D: Unsupported build combination! Run empty kernel! No program "
       "_kernel_output_s0___outermost___block_id_x4521cda1adbc3d926eda_nn_averagepool2d_int8_t_L2_"
       "L1_bin for memory 3 1\n"},
      {kMaxPool, "launch empty_test_bin:empty 64/64 \"max_pool_U8_L3_Q0\" after 0\n",
       "ERROR: [VLX NN] MaxPool2D::kernel Unsupported build combination! Run empty kernel! "
       "No program max_pool_U8_s8_l1_dram_requant_bin for memory 1 3\n"},
  };
  for (const auto& c : cases) {
    Host host;
    // Going from scale 1 to 0.5 is what puts _requant into the name of the missing program.
    host.Create(Pool{c.opcode, Type::Int8, 1, 0.5f, 0, 0}.Describe());
    const Tile tile{{{kL1, {1, 8, 8, 32}}}, {{kDram, {1, 4, 4, 32}}}};
    KeptLog log(4);
    EXPECT_EQ(host.Generate(tile), c.launch);
    EXPECT_EQ(log.Take(), c.error);
    EXPECT_EQ(host.Generate(tile), c.launch);
    EXPECT_EQ(host.events.size(), 1u);
  }
}

TEST(PoolingKernelsTest, TilesThatNoKernelComputesAreRefused) {
  const Dims usual = {1, 2, 2, 32};
  // 65536 * 32768 is 2^31, one more than a signed 32-bit number holds, and a width of 65536
  // doesn't fit the 16 bits that packed sizes have. Two windows of 2 at stride 2 span 4 pixels, so
  // an input stored 3 wide or 3 high can't feed a 2x2 output.
  const struct {
    BuiltinOperator opcode;
    int32_t zero_point;
    float output_scale;
    Dims input_pitch, output_shape;
    const char* error;
  } cases[] = {
      {kAveragePool, 300, 1, usual, usual,
       "[Halide] AveragePool2D: no kernel serves the operator: "
       "Input 0 zero point(300) is not between -128 and 127"},
      {kMaxPool, 0, 0, usual, usual,
       "[VLX NN] MaxPool2D: no kernel serves the operator: "
       "Input scale(1) can't be brought to output scale(0)"},
      {kAveragePool,
       0,
       1,
       {1, 65536, 32768, 1},
       usual,
       "[Halide] AveragePool2D::GenKernels: no kernel reaches across a pitch of 1x65536x32768x1"},
      {kMaxPool,
       0,
       1,
       usual,
       {1, 1, 65536, 1},
       "[VLX NN] MaxPool2D::GenKernels: no kernel computes an output tile of 1x1x65536x1 "
       "from an input pitch of 1x2x2x32"},
      {kMaxPool,
       0,
       1,
       {1, 4, 3, 32},
       usual,
       "[VLX NN] MaxPool2D::GenKernels: an input stored in 1x4x3x32 doesn't hold the windows of "
       "1x2x2x32: is a row or padding missing?"},
      {kMaxPool,
       0,
       1,
       {2, 3, 4, 32},
       {2, 2, 2, 32},
       "[VLX NN] MaxPool2D::GenKernels: an input stored in 2x3x4x32 doesn't hold the windows of "
       "2x2x2x32: is a row or padding missing?"},
  };
  for (const auto& c : cases) {
    Pool pool{c.opcode, Type::Int8, 1, c.output_scale, c.zero_point, 0};
    Host host;
    // Create accepts impossible quantisation as well; the reason comes out when Generate looks for
    // a kernel.
    host.Create(pool.Describe());
    TileJob_V2_0 job = host.MakeJob(Tile{{{kL1, usual}}, {{kL1, usual}}});
    // Overwriting two fields of a finished job leaves the rest as a usual tile has it, so the
    // error stems from what the row changes.
    job.inputs[0].pitch.dims = c.input_pitch;
    job.outputs[0].shape.dims = c.output_shape;
    KeptLog log(4);
    EXPECT_EQ(host.Generate(job), "refused");
    EXPECT_EQ(log.Take(), std::string("ERROR: ") + c.error + "\n");
  }
}

TEST(PoolingKernelsTest, FailuresThatEndTheProcess) {
  const Tile tile{{{kL1, {1, 8, 8, 32}}}, {{kL1, {1, 4, 4, 32}}}};
  Pool pool{kMaxPool, Type::Int8, 1, 0.5f, 0, 0};
  // Activation together with rescaling gives the longest argument list, 13 entries: the bounds at
  // 0 and 1, the rescaling at 2 and 3, input, output and sizes at 4 to 6, then four u16 and two
  // u32 up to 12. The indices below count on that order.
  pool.options.mFusedActivationFunction = Activation::RELU;
  Host host;
  host.Create(pool.Describe());
  const std::string max = "MaxPool2D::GenKernels: setArg\\(";
  // The messages number just the arguments 4 to 6, counted from the input buffer as 0 to 2; for
  // the other indices here the parentheses stay empty. They are escaped because EXPECT_DEATH reads
  // a regular expression.
  const std::pair<int, std::string> texts[] = {{0, max + "\\) fail"},  {3, max + "\\) fail"},
                                               {4, max + "0\\) fail"}, {5, max + "1\\) fail"},
                                               {6, max + "2\\) fail"}, {12, max + "\\) fail"}};
  for (const auto& [index, text] : texts) {
    // The statement runs in a child process, so the refusal set there doesn't carry over to the
    // next turn. The inner parentheses keep the comma from splitting the macro's arguments.
    EXPECT_DEATH((zelk_platform::RefuseNext("clSetKernelArg", -50, index), host.Generate(tile)),
                 text + ", err: -50");
  }
  EXPECT_DEATH((zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", -5), host.Generate(tile)),
               "MaxPool2D::addNDRangeKernelVLX, err: -5");

  // An unsupported type is refused without ending the process. The id picks this operator, as the
  // host holds two.
  const uint32_t average = host.Create(Pool{kAveragePool, Type::Int16, 1, 1, 0, 0}.Describe());
  EXPECT_EQ(host.Generate(tile, average), "refused");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
