// BatchMatMul: what it accepts, what it asks for and what it appends. Its products have
// a test of their own.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "ops/matrix/batch_matmul_plan.h"
#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::HasSubstr;

constexpr char kPrefix[] = "[VLX NN] BatchMatMul::";

// The flags choose the entry, so (true, false) is entry 2. Operators with equal flags share one,
// and writing the same values again changes nothing for the earlier operator.
BatchMatMulOptions* Options(bool adj_x, bool adj_y) {
  static BatchMatMulOptions all[4];  // operators keep them
  BatchMatMulOptions& options = all[2 * adj_x + adj_y];
  options.mAdj_x = adj_x;
  options.mAdj_y = adj_y;
  return &options;
}

// The first case is accepted, 4x5 times 5x6 giving 4x6, and most others spoil one property of it.
// An empty reason means that the operator is supported.
TEST(BatchMatMulTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 x = I8({4, 5}), y = I8({5, 6}), output = I8({4, 6});
  // Copies of good tensors, each spoiled in one quantisation property below. A missing scale and a
  // scale of 0 have different reasons, and so has 1e-40f, which is tiny but not zero.
  Tensor_V2_0 without_scale = output, per_channel = y, flagged = y, scale_0 = output;
  without_scale.quant_params.scale.clear();
  per_channel.quant_params.scale = {0.5f, 0.5f};
  flagged.quant_params.per_channel_quant = true;
  scale_0.quant_params.scale = {0};
  // Reasons with this prefix concern how the shapes fit together or the options. Those on numbers,
  // types, ranks, ranges and quantisation are expected without it.
  const std::string own = std::string(kPrefix) + "IsSupported: ";
  const struct {
    Tensors inputs, outputs;
    std::string reason;
    // The flags change which shapes fit: with adj_x, a 4x5 X has sums of 4 terms and no longer
    // matches the 5 rows of Y, while the same flag makes 4x5 and 4x6 a valid pair with a 5x6
    // result.
    bool adj_x = false, adj_y = false;
  } cases[] = {
      {{x, y}, {output}, ""},
      {{x}, {output}, "Input number(1) is not supported!"},
      {{x, y}, {}, "Output number(0) is not supported!"},
      {{I8({4}), y}, {output}, "Input shape dimension(1) is not supported!"},
      {{x, y}, {I8({1, 1, 1, 4, 6})}, "Output shape dimension(5) is not supported!"},
      {{x, MakeTensor(UInt8, {5, 6})}, {output}, "Input data type(UInt8) is not supported!"},
      {{x, y}, {MakeTensor(Int32, {4, 6})}, "Output data type(Int32) is not supported!"},
      {{x, I8({5, 131073})}, {output}, "Dim 1 of Input 1(131073) is not between 1 and 131072"},
      {{x, y}, {I8({0, 6})}, "Dim 0 of Output 0(0) is not between 1 and 131072"},
      {{x, I8({1, 5, 6})}, {output}, "Input 0 rank is not equal to Input 1 rank"},
      {{x, y}, {I8({1, 4, 6})}, "Input 0 rank is not equal to Output rank"},
      {{I8({1, 2, 4, 5}), I8({2, 1, 5, 6})}, {I8({1, 2, 4, 6})}, own + "Invalid input batch."},
      {{I8({2, 4, 5}), I8({2, 5, 6})}, {I8({1, 4, 6})}, own + "Invalid output batch."},
      {{x, y}, {output}, own + "Invalid input shape.", true, false},
      {{x, y}, {I8({6, 4})}, own + "Invalid output shape."},
      {{I8({2, 3, 4, 5}), I8({2, 3, 4, 6})}, {I8({2, 3, 5, 6})}, "", true, false},
      {{x, I8({6, 5})}, {output}, "", false, true},
      {{I8({kDynamicDimension, 5}), y}, {I8({kDynamicDimension, 6})}, ""},
      {{x, y}, {without_scale}, "Output 0 has no scale"},
      {{x, per_channel}, {output}, "Not support per channel quant"},
      {{x, flagged}, {output}, "Not support per channel quant"},
      {{x, y}, {scale_0}, "Output 0 scale is 0"},
      {{x, y},
       {MakeTensor(Int8, {4, 6}, 1e-40f, 3)},
       "Output 0 scale is too small for those of the inputs"},
      {{x, MakeTensor(Int8, {5, 6}, 0.5f, 300)},
       {output},
       "Input 1 zero point(300) is not between -128 and 255"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(BATCH_MATMUL, c.inputs, c.outputs, Options(c.adj_x, c.adj_y))),
              c.reason);
  }
  // Describes the operator without options. That has to give a reason of its own and not count as
  // two flags that are false.
  EXPECT_EQ(Host::Refusal(Describe(BATCH_MATMUL, {x, y}, {output})),
            own + "BatchMatMul option does not exist.");
}

TEST(BatchMatMulTest, SelectTablesFollowTheTransposition) {
  using testing::ElementsAre;
  Host host;
  // Takes bytes 24 to 31, the fourth row if the 64 bytes are read as rows of 8. It looks the table
  // up anew at each call, so it shows what the latest Create() left in host.constants.
  const auto fourth_row = [&](const char* table) {
    const std::vector<unsigned char>& bytes = host.constants.at(table);
    EXPECT_EQ(bytes.size(), 64u);
    return std::vector<int>(bytes.begin() + 24, bytes.begin() + 32);
  };
  host.Create(
      Describe(BATCH_MATMUL, {I8({4, 5}), I8({5, 6})}, {I8({4, 6})}, Options(false, false)));
  EXPECT_THAT(fourth_row("SelectTableX"), ElementsAre(3, 11, 19, 27, 35, 43, 51, 59));
  EXPECT_THAT(fourth_row("SelectTableY"), ElementsAre(6, 14, 22, 30, 7, 15, 23, 31));
  // Y is now given as 6x5, which the flag turns into 5x6, so the product is the same as before.
  host.Create(Describe(BATCH_MATMUL, {I8({4, 5}), I8({6, 5})}, {I8({4, 6})}, Options(false, true)));
  // Only the flag of Y has changed, so the row of X must be the same as above and that of Y must
  // not.
  EXPECT_THAT(fourth_row("SelectTableX"), ElementsAre(3, 11, 19, 27, 35, 43, 51, 59));
  EXPECT_THAT(fourth_row("SelectTableY"), ElementsAre(48, 49, 50, 51, 56, 57, 58, 59));
}

// The extents are d0, d1, m, k, n. The cases show what is given up first: matrices per piece, then
// rows and columns, and the length k only when the smallest block of rows and columns is still too
// large.
TEST(BatchMatMulTest, PiecesFitTheBudget) {
  const struct {
    // Extents of the product as asked for. The last but one case multiplies to 2^85, more than 64
    // bits hold, and still has to end at the smallest block instead of wrapping around to
    // something that seems to fit.
    MatMulExtents whole;
    bool adj_x;
    // One set of buffers is enough if a single piece covers the product; otherwise the cases
    // expect two.
    uint32_t buffer_sets;
    // The capacity of a piece, not its share of the product, so it may exceed the whole: 1x1x1 is
    // planned as 8x32x16, and 2400 terms get room for 5696.
    MatMulExtents piece;
  } cases[] = {
      {{1, 1, 64, 64, 64}, false, 1, {1, 1, 64, 64, 64}},
      {{1, 1, 1, 1, 1}, false, 1, {1, 1, 8, 32, 16}},
      {{1, 1, 1, 1, 1}, true, 1, {1, 1, 16, 32, 16}},
      // 28 matrices need exactly the 366592 bytes of which something has to stay free.
      {{1, 27, 8, 320, 16}, false, 1, {1, 27, 8, 320, 16}},
      {{1, 28, 8, 320, 16}, false, 2, {1, 14, 8, 320, 16}},
      {{5, 9, 64, 64, 64}, false, 2, {1, 9, 64, 64, 64}},
      // Two buffers for a whole matrix would need exactly these bytes, too.
      {{1, 2, 256, 192, 208}, false, 2, {1, 1, 144, 192, 288}},
      {{1, 1, 1024, 1024, 1024}, false, 2, {1, 1, 32, 1024, 64}},
      {{1, 1, 1024, 1024, 1024}, true, 2, {1, 1, 16, 1024, 32}},
      // Room for 8 rows, but a transposed X comes in blocks of 16.
      {{1, 1, 64, 2400, 64}, true, 2, {1, 1, 8, 5696, 8}},
      {{1, 1, 512, 131072, 512}, false, 2, {1, 1, 8, 7616, 8}},
      {{1, 1, 512, 131072, 512}, true, 2, {1, 1, 8, 5696, 8}},
      {{131072, 131072, 131072, 131072, 131072}, false, 2, {1, 1, 8, 7616, 8}},
  };
  for (const auto& c : cases) {
    const MatMulPlan plan = PlanMatMul(c.whole, c.adj_x);
    EXPECT_EQ(plan.buffer_sets, c.buffer_sets);
    // An array can be compared and printed by gtest, so a failure shows the five numbers.
    const auto numbers = [](const MatMulExtents& e) {
      return std::array{e.d0, e.d1, e.m, e.k, e.n};
    };
    EXPECT_EQ(numbers(plan.piece), numbers(c.piece));
  }
}

// With an operator for X[m, k] and Y[k, n].
class MatMulHost : public Host {
 public:
  // m, k and n are those of the product. With adj_x, X is stored as k by m, so callers needn't
  // swap them.
  MatMulHost(uint32_t m, uint32_t k, uint32_t n, bool adj_x = false)
      : x_{adj_x ? Dims{k, m} : Dims{m, k}}, y_{k, n}, output_{m, n}, adj_x_(adj_x) {}

  // The numbers reappear in the expected texts below: the multiplier 0.5 * 0.5 / 1 = 0.25 as
  // 1073741824 = 2^30 with shift 1, zero point 128 as the repeated byte 0x80, and -2 as the u16
  // 65534. The name hides the one in Host, hence the qualified call.
  void Create() {
    Host::Create(Describe(BATCH_MATMUL,
                          {MakeTensor(Int8, x_, 0.5f, 128), MakeTensor(Int8, y_, 0.5f, 3)},
                          {MakeTensor(Int8, output_, 1, -2)}, Options(adj_x_, false)));
  }
  // Creates the operator and requests its memory, which must both happen before a tile can be
  // generated. Tests that set host.placed do so before this call, as the request is what places
  // the buffers.
  void Plan() {
    Create();
    EXPECT_TRUE(RequestInternalMemory({{{x_}}, {{y_}}}));
  }
  // The two inputs of 64 bytes after X and Y are the select tables, which the tile has to bring
  // along as operands.
  Tile WholeTile() const {
    return {.inputs = {{kDram, x_}, {kDram, y_}, {kDram, {64}}, {kDram, {64}}},
            .outputs = {{kDram, output_}}};
  }
  std::string GenerateWhole() { return Generate(WholeTile()); }

 private:
  Dims x_, y_, output_;
  bool adj_x_;
};

// Sizes follow the padded piece: 64x64x64 needs 4096 bytes for each matrix. SrcX_adj0 is empty
// because X isn't transposed, and accTmp because no sum is split.
TEST(BatchMatMulTest, InternalMemoryFollowsTheSizes) {
  MatMulHost host(64, 64, 64);
  host.Plan();
  EXPECT_EQ(host.requests,
            "SrcX_0 4 4096\nSrcX_adj0 4 0\nSrcY_0 4 4096\nSrcY_adj0 4 4096\nDst_0 1 4096\n"
            "accTmp 4 0\nfixupTmpX 4 1024\nfixupTmpY 4 1024\n"
            "SelectTableX 4 64\nSelectTableY 4 64\n");
  // A later request counts alone.
  host.requests.clear();
  // 20000 terms don't fit at once, so a piece has 8x7616 = 60928 bytes of X. There are now two
  // sets of buffers, and accTmp gets room for the sums that pass from part to part.
  ASSERT_TRUE(host.RequestInternalMemory({{{{8, 20000}}}, {{{20000, 8}}}}));
  EXPECT_EQ(host.requests,
            "SrcX_0 4 60928\nSrcX_adj0 4 64\nSrcY_0 4 60928\nSrcY_adj0 4 60928\nDst_0 1 128\n"
            "SrcX_1 4 60928\nSrcX_adj1 4 64\nSrcY_1 4 60928\nSrcY_adj1 4 60928\nDst_1 1 128\n"
            "accTmp 4 2048\nfixupTmpX 4 128\nfixupTmpY 4 512\n"
            "SelectTableX 4 64\nSelectTableY 4 64\n");
  // A request fails if the lengths of the sums differ, here 64 and 32, or if the shape of Y is
  // absent.
  EXPECT_FALSE(host.RequestInternalMemory({{{{8, 64}}}, {{{32, 8}}}}));
  EXPECT_FALSE(host.RequestInternalMemory({{{{8, 64}}}}));
}

// Follows X of 2x40 into a buffer of 8x64 and Y of 40x16 into one of 64x16. X needs zeros in 24
// columns on the right and in 6 rows below; Y is wide enough and needs only 24 rows below.
TEST(BatchMatMulTest, OnePieceIsOneLaunch) {
  MatMulHost host(2, 40, 16);
  host.Plan();
  // The second round must give the same text, so generating a tile may leave nothing behind that
  // changes the next one.
  for (int round = 0; round < 2; ++round) {
    // The waits carry the order: the copy of X follows its two fills, that of Y its one, the
    // launch waits for both tables and both inputs, and the copy out waits for the launch. Where
    // rows fill the pitch they are copied as one run, 40 * 16 = 640 bytes for Y. The sum starts at
    // 40 * 128 * 3 = 15360, with the 40 real terms and not the padded 64.
    EXPECT_EQ(host.GenerateWhole(),
              "copy rectangle in2+0 -> SelectTableX+0 mode 1 \"CopySelectTableX\" after 0\n"
              "  region 64x1x1x1, from 0,0,0,0 pitch 64,0,0, to 0,0,0,0 pitch 64,0,0\n"
              "copy rectangle in3+0 -> SelectTableY+0 mode 1 \"CopySelectTableY\" after 0\n"
              "  region 64x1x1x1, from 0,0,0,0 pitch 64,0,0, to 0,0,0,0 pitch 64,0,0\n"
              "fill rectangle SrcX_0.fast+0 mode 2 with 00 \"CopySrcX_0_padZero_Right\" after 0\n"
              "  region 24x2x1x1, at 40,0,0,0 pitch 64,512,512\n"
              "fill rectangle SrcX_0.fast+0 mode 2 with 00 \"CopySrcX_0_padZero_Down\" after 0\n"
              "  region 64x6x1x1, at 0,2,0,0 pitch 64,512,512\n"
              "copy rectangle in0+0 -> SrcX_0+0 mode 2 \"CopySrcX_0\" after 2\n"
              "  region 40x2x1x1, from 0,0,0,0 pitch 40,80,80, to 0,0,0,0 pitch 64,512,512\n"
              "fill rectangle SrcY_0.fast+0 mode 2 with 00 \"CopySrcY_0_padZero_Down\" after 0\n"
              "  region 16x24x1x1, at 0,40,0,0 pitch 16,1024,1024\n"
              "copy rectangle in1+0 -> SrcY_0+0 mode 2 \"CopySrcY_0\" after 1\n"
              "  region 640x1x1x1, from 0,0,0,0 pitch 640,640,0, to 0,0,0,0 pitch 1024,1024,0\n"
              "launch batch_matmul_i8_native_bin:batch_matmul 256/64 after 4\n"
              "  buffer SrcX_0.fast+0, buffer SrcY_0.fast+0, buffer null, buffer SrcY_adj0.fast+0, "
              "buffer SelectTableX.fast+0, buffer SelectTableY.fast+0, buffer fixupTmpX.fast+0, "
              "buffer fixupTmpY.fast+0, buffer Dst_0.fast+0, buffer null, "
              "u32 1, u16 8, u16 64, u16 64, u16 16, u16 8, u16 16, " +
                  Word(static_cast<int32_t>(0x80808080)) + ", " + Word(0x03030303) +
                  ", u16 65534, u32 15360, u32 1073741824, u8 1, u8 0, u8 0, u8 1, u8 1\n"
                  "copy rectangle Dst_0+0 -> out0+0 mode 2 \"CopyDst_0\" after 1\n"
                  "  region 32x1x1x1, from 0,0,0,0 pitch 128,128,0, to 0,0,0,0 pitch 32,32,0\n");
    // Later layers have one event to wait for, although the tile consists of nine commands.
    EXPECT_EQ(host.events.size(), 1u);
  }
}

// Uses the sizes of the test above, so its lines can be read beside those commands.
TEST(BatchMatMulTest, TheWholeLogOfATile) {
  MatMulHost host(2, 40, 16);
  host.Plan();
  // Starts after Plan(), which keeps the messages of creation and planning out of the expected
  // text.
  KeptLog log(1);
  host.GenerateWhole();
  // Fill sizes are products of their regions, 24 * 2 = 48 and 64 * 6 = 384. The right side of Y
  // has a size of 0: the log still names that fill and then says that it is skipped, and no
  // command for it appears in the test above. The flags put ACC and SRCX_ADJ in __global, and
  // these are the two buffers that the launch above receives as null.
  EXPECT_EQ(log.Take(),
            "DEBUG: [VLX NN] BatchMatMul::GenKernels: [0/1]\n"
            "DEBUG: BatchMatMul::GenKernels!\n"
            "DEBUG: [VLX NN] BatchMatMul::tilejob.inputs[0].shape = [ 2 40 ]\n"
            "DEBUG: [VLX NN] BatchMatMul::tilejob.inputs[0].offset = [ 0 0 ]\n"
            "DEBUG: [VLX NN] BatchMatMul::tilejob.inputs[1].shape = [ 40 16 ]\n"
            "DEBUG: [VLX NN] BatchMatMul::tilejob.inputs[1].offset = [ 0 0 ]\n"
            "DEBUG: [VLX NN] BatchMatMul::tilejob.outputs[0].shape = [ 2 16 ]\n"
            "DEBUG: [VLX NN] BatchMatMul::tilejob.outputs[0].offset = [ 0 0 ]\n"
            "DEBUG: [VLX NN] BatchMatMul::flag: -DSRCX_ADDR_SPACE=__fast_global"
            " -DSRCY_ADDR_SPACE=__fast_global -DDST_ADDR_SPACE=__fast_global"
            " -DACC_ADDR_SPACE=__global -DSRCX_ADJ_ADDR_SPACE=__global"
            " -DSRCY_ADJ_ADDR_SPACE=__fast_global -DDATA_TYPE=char"
            " -DSRCX_UNI_PTR_T=uni_fast_global_char_ptr_t"
            " -DSRCY_UNI_PTR_T=uni_fast_global_char_ptr_t"
            " -DSRCX_ADJ_UNI_PTR_T=uni_global_char_ptr_t"
            " -DSRCY_ADJ_UNI_PTR_T=uni_fast_global_char_ptr_t"
            " -DSRCY_ADJ_UNI_I_PTR_T=uni_fast_global_int_ptr_t"
            " -DDST_UNI_PTR_T=uni_fast_global_char_ptr_t -DACC_UNI_I_PTR_T=uni_global_int_ptr_t"
            " -DTMP_TYPE=int -DTMP_UNI_PTR_T=uni_global_int_ptr_t"
            " -DSRCX_UNI_I_PTR_T=uni_fast_global_int_ptr_t"
            " -DSRCY_UNI_S_PTR_T=uni_fast_global_short_ptr_t"
            " -DDST_UNI_S_PTR_T=uni_fast_global_short_ptr_t"
            " -DTMP_UNI_S_PTR_T=uni_global_short_ptr_t -DDST_TYPE=char -cl-restrict-access \n"
            "DEBUG: [VLX NN] BatchMatMul::Host No Tile\n"
            "DEBUG: tile index = [0 0 0 0]\n"
            "DEBUG: flagPingPong = 0, X offset = [0 0 0 0]\n"
            "DEBUG: <[DMA_JOB]==================CopySrcX_0==================>\n"
            "DEBUG: [VLX NN] BatchMatMul::TransferIn: targetShape4D = [1, 1, 8, 64 ] \n"
            "DEBUG: [VLX NN] BatchMatMul::TransferIn: dstOffset = [0, 0, 0, 0 ] \n"
            "DEBUG: [VLX NN] BatchMatMul::TransferIn: cpySize = [1, 1, 2, 40 ] \n"
            "DEBUG: <[SUB DMA_JOB]----------------CopySrcX_0_padZero_Right---------------->\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: fill_regionA = [24 2 1 1]\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: originA = [40 0 0 0]\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: A.row_pitch = 64\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: A.slice_pitch = 512\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: A.cube_pitch = 512\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: fill_sizeA = 48\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: fill_regionB = [64 6 1 1]\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: originB = [0 2 0 0]\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: B.row_pitch = 64\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: B.slice_pitch = 512\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: B.cube_pitch = 512\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: fill_sizeB = 384\n"
            "DEBUG: flagPingPong = 0, Y offset = [0 0 0 0]\n"
            "DEBUG: <[DMA_JOB]==================CopySrcY_0==================>\n"
            "DEBUG: [VLX NN] BatchMatMul::TransferIn: targetShape4D = [1, 1, 64, 16 ] \n"
            "DEBUG: [VLX NN] BatchMatMul::TransferIn: dstOffset = [0, 0, 0, 0 ] \n"
            "DEBUG: [VLX NN] BatchMatMul::TransferIn: cpySize = [1, 1, 40, 16 ] \n"
            "DEBUG: <[SUB DMA_JOB]----------------CopySrcY_0_padZero_Right---------------->\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: fill_regionA = [0 40 1 1]\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: originA = [16 0 0 0]\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: A.row_pitch = 16\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: A.slice_pitch = 1024\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: A.cube_pitch = 1024\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: fill_sizeA = 0\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: Skip region A due to size 0.\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: fill_regionB = [16 24 1 1]\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: originB = [0 40 0 0]\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: B.row_pitch = 16\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: B.slice_pitch = 1024\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: B.cube_pitch = 1024\n"
            "DEBUG: [VLX NN] BatchMatMul::PadZero_RightDown: fill_sizeB = 384\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: n=40\n"
            "DEBUG: ::SetKernelArg: mInputZeroPtX = 128\n"
            "DEBUG: ::SetKernelArg: mInputZeroPtY = 3\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: InputX zero_point=128\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: InputY zero_point=3\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: Output zero_point=-2\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: FxiupZeroTerm=15360\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: QuantizedScale=1073741824\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: Output shift=1\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: adj_x =0\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: adj_y =0\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: firstTileForAcc =1\n"
            "DEBUG: [VLX NN] BatchMatMul::SetkernelArg: lastTileForAcc =1\n"
            "DEBUG: [VLX NN] BatchMatMul::kernel New a kernel\n"
            "DEBUG: flagPingPong = 0, Dst offset = [0 0 0 0]\n"
            "DEBUG: <[DMA_JOB]--------------------CopyDst_0------------------------------->\n"
            "DEBUG: [VLX NN] BatchMatMul::TransferOut: dstOffset = [0, 0, 0, 0 ] \n"
            "DEBUG: [VLX NN] BatchMatMul::TransferOut: cpySize = [1, 1, 2, 16 ] \n"
            "DEBUG: [VLX NN] BatchMatMul::TransferOut: targetShape4D = [1, 1, 8, 16 ] \n"
            "DEBUG: [VLX NN] BatchMatMul::TransferOut: dstTileShape4D(DRAM) = [1, 1, 2, 16 ] \n"
            "DEBUG: [VLX NN] BatchMatMul::TransferOut: dstTilePitch4D(DRAM) = [1, 1, 2, 16 ] \n"
            "DEBUG: Enqueue Kernel end\n");
}

// 4, 5 and 6 are below the smallest piece of 8x32x16 in every direction, so X and Y both need
// zeros on the right and below, and no region is empty.
TEST(BatchMatMulTest, TheLogSkipsOnlyEmptyRegions) {
  MatMulHost host(4, 5, 6);
  host.Plan();
  KeptLog log(1);
  host.GenerateWhole();
  EXPECT_THAT(log.Take(), testing::Not(HasSubstr("Skip region")));
}

// 15332 terms are cut into 7616 + 7616 + 100. The constant follows the terms of each part, 7616 *
// 128 * 3 = 2924544 and 100 * 128 * 3 = 38400. The parts take turns with the two output buffers,
// but just the last one has finished values, so there is a single copy out.
TEST(BatchMatMulTest, SumsInPartsLeaveOnce) {
  MatMulHost host(8, 15332, 8);
  host.Plan();
  // The iterators below point into this string and at the expression, so both need names that
  // outlive the loop.
  const std::string text = host.GenerateWhole();
  // Picks the output buffer of a launch, its arguments from the constant to the end of the line,
  // and the copies out. A dot doesn't match a line break, so a match stays within its line.
  const std::regex fact("buffer Dst_\\d|u32 \\d+, u32 1073741824.*|copy rectangle Dst.*");
  std::string facts;
  for (std::sregex_iterator i(text.begin(), text.end(), fact), end; i != end; ++i) {
    facts += i->str() + "\n";
  }
  // K times the zero points 128 and 3; at the end whether a part is the first and the last.
  EXPECT_EQ(facts,
            "buffer Dst_0\nu32 2924544, u32 1073741824, u8 1, u8 0, u8 0, u8 1, u8 0\n"
            "buffer Dst_1\nu32 2924544, u32 1073741824, u8 1, u8 0, u8 0, u8 0, u8 0\n"
            "buffer Dst_0\nu32 38400, u32 1073741824, u8 1, u8 0, u8 0, u8 0, u8 1\n"
            "copy rectangle Dst_0+0 -> out0+0 mode 2 \"CopyDst_2\" after 1\n");
}

// Where the host places the buffers decides which program runs. If none serves the mixture, an
// empty kernel takes the place of the tile, with an error in the log.
TEST(BatchMatMulTest, ProgramsServeWhereTheBuffersLie) {
  using Placed = std::map<std::string, MemoryType>;
  const struct {
    uint32_t k;
    bool adj_x;
    // Overrides of where single buffers go; an empty map keeps the host's own choice.
    Placed placed;
    // Empty if no program fits. With split sums the same program serves a plain and a transposed
    // X, while short sums have one for each.
    std::string program;
  } cases[] = {
      {40, false, {}, "batch_matmul_i8_native_bin"},
      {40, true, {}, "batch_matmul_i8_native_transX_bin"},
      {15332, false, {}, "batch_matmul_i8_l1_bin"},
      {15332, true, {}, "batch_matmul_i8_l1_bin"},
      {40,
       false,
       {{"SrcX_0", kDram}, {"SrcY_0", kL2}, {"SrcY_adj0", kDram}, {"Dst_0", kDram}},
       "batch_matmul_i8_dram_bin"},
      {40, false, {{"SrcY_0", kDram}}, ""},
      {40, false, {{"SrcY_0", kNoMemory}}, ""},
      {40, false, {{"SelectTableY", kDram}}, ""},
      {40, false, {{"fixupTmpX", kDram}}, ""},
      {15332, false, {{"Dst_1", kDram}}, ""},
  };
  for (const auto& c : cases) {
    MatMulHost host(8, c.k, 8, c.adj_x);
    // Must come before Plan(), which requests the memory.
    host.placed = c.placed;
    host.Plan();
    KeptLog log(3);
    const std::string text = host.GenerateWhole();
    // Holds for the empty kernel as well, so the layers that follow still get an event to wait
    // for.
    EXPECT_EQ(host.events.size(), 1u);
    if (!c.program.empty()) {
      EXPECT_THAT(text, HasSubstr("launch " + c.program + ":batch_matmul 256/64 after"));
      EXPECT_EQ(log.Take(), "");
    } else {
      // The whole text is compared: no copies may remain beside the empty kernel. That matters
      // when just Dst_1 is out of place, since the first part by itself would have had a program.
      EXPECT_EQ(text, "launch empty_test_bin:empty 256/64 after 0\n");
      EXPECT_EQ(log.TakeWithoutProgram(), std::string("ERROR: ") + kPrefix +
                                              "no suitable prebuilt kernel, run empty kernel!\n");
    }
  }
}

TEST(BatchMatMulTest, TilesThatCantBeMultipliedAreRefused) {
  // A refused tile must leave no event, or later layers would wait for work that was never
  // appended. The log is returned so that each case can check its reason.
  const auto refusal = [](Host& host, const Tile& tile) {
    KeptLog log(4);
    EXPECT_EQ(host.Generate(tile), "refused");
    EXPECT_TRUE(host.events.empty());
    return log.Take();
  };
  const std::string error = std::string("ERROR: ") + kPrefix + "GenKernels: ";
  MatMulHost host(8, 40, 8);
  const Tile tile = host.WholeTile();
  host.Create();
  // The operator exists but its memory hasn't been requested yet, so this case has to come before
  // the request below.
  EXPECT_EQ(refusal(host, tile), error + "no internal memory was requested\n");
  ASSERT_TRUE(host.RequestInternalMemory({{{tile.inputs[0].shape}}, {{tile.inputs[1].shape}}}));
  Tile other = tile;
  // X has 40 columns and Y now 41 rows. The next case keeps the inputs and gives the output a
  // ninth column instead.
  other.inputs[1].shape = {41, 8};
  EXPECT_EQ(refusal(host, other), error + "the operands make no product\n");
  other = tile;
  other.outputs[0].shape = {8, 9};
  EXPECT_EQ(refusal(host, other), error + "the operands make no product\n");
  other = tile;
  // The operands match each other, but 80 terms exceed the 64 to which the planned 40 were padded.
  // The length is wrong for the operator too, so the expected message also fixes which check comes
  // first.
  other.inputs[0].shape = {8, 80};
  other.inputs[1].shape = {80, 8};
  EXPECT_EQ(refusal(host, other),
            error + "the tile is larger than its internal memory was planned for\n");
  other = tile;
  // This fits the memory, but the operator was described with 40 terms, so the tile would hold
  // only half of each sum.
  other.inputs[0].shape = {8, 20};
  other.inputs[1].shape = {20, 8};
  EXPECT_EQ(refusal(host, other), error + "a sum has 40 terms, not 20\n");
  // Goes through X, Y and the output, each with a pitch one column short, so that its rows would
  // overlap.
  for (size_t i = 0; i < 3; ++i) {
    other = tile;
    Operand& operand = i < 2 ? other.inputs[i] : other.outputs[0];
    operand.pitch = {operand.shape[0], operand.shape[1] - 1};
    EXPECT_EQ(refusal(host, other), error + "the pitch of an operand is smaller than its shape\n");
  }
  other = tile;
  // Input 2 is a select table; it needs memory just as the matrices do.
  other.inputs[2].kind = kNoMemory;
  EXPECT_EQ(refusal(host, other), error + "an operand has no memory\n");
}

// With k left dynamic there is no described length to hold a tile against, so the 40 terms of the
// request and the tile are accepted. The same check refuses 20 terms in the test above, where k is
// fixed.
TEST(BatchMatMulTest, TheLengthOfSumsMayBeOpen) {
  Host host;
  const Tensor_V2_0 x = I8({8, kDynamicDimension}), y = I8({kDynamicDimension, 8});
  host.Create(Describe(BATCH_MATMUL, {x, y}, {I8({8, 8})}, Options(false, false)));
  ASSERT_TRUE(host.RequestInternalMemory({{{{8, 40}}}, {{{40, 8}}}}));
  EXPECT_THAT(host.Generate({.inputs = {{kL1, {8, 40}}, {kL1, {40, 8}}, {kL1, {64}}, {kL1, {64}}},
                             .outputs = {{kL1, {8, 8}}}}),
              HasSubstr("launch batch_matmul"));
}

// The missing table must be reported whether or not the host gives other memory. SrcY_0 lies where
// no program serves it, so this also shows that the refusal comes before the empty kernel is
// chosen.
TEST(BatchMatMulTest, NothingRunsWithoutSelectTables) {
  for (bool gives_memory : {false, true}) {
    MatMulHost host(8, 40, 8);
    host.gives_memory = gives_memory;
    host.gives_constants = false;
    host.placed = {{"SrcY_0", kDram}};  // no program serves that, either
    host.Plan();
    KeptLog log(4);
    EXPECT_EQ(host.GenerateWhole(), "refused");
    EXPECT_EQ(log.Take(), std::string("ERROR: ") + kPrefix +
                              "GenKernels: the host gave no memory for SelectTableX\n");
  }
}

// An error from the runtime is fatal, unlike a tile that is refused. EXPECT_DEATH runs the call in
// a child process, so the same host can serve the next case.
TEST(BatchMatMulTest, WhatTheRuntimeRefusesEndsTheProcess) {
  MatMulHost host(2, 40, 16);
  host.Plan();
  const struct {
    const char* entry_point;
    // How many calls succeed before one fails. Kernel arguments are set in order, so 3, 12 and 26
    // are also their indices and lead to the messages for 3, 10~16 and 17~26. Copies 0 and 1 are
    // the select tables, so 2 and 3 are the fills of X, on the right and below.
    int after;
    // A regular expression, hence the escaped brackets. The -5 is the value of
    // CL_OUT_OF_RESOURCES.
    const char* message;
  } cases[] = {
      {"clSetKernelArg", 3, "SetKernelArg: setArg\\(3\\) fail, err: -5"},
      {"clSetKernelArg", 12, "SetKernelArg: setArg\\(10~16\\) fail, err: -5"},
      {"clSetKernelArg", 26, "SetkernelArg: setArg\\(17~26\\) fail, err: -5"},
      {"clBatchNDRangeKernelVLX", 0, "GenKernels: addNDRange failed, err: -5"},
      {"clBatchCopyBufferAdvanceVLX", 2, "PadZero region A fail, err: -5"},
      {"clBatchCopyBufferAdvanceVLX", 3, "PadZero region B fail, err: -5"},
  };
  for (const auto& c : cases) {
    const auto refused = [&] {
      zelk_platform::RefuseNext(c.entry_point, CL_OUT_OF_RESOURCES, c.after);
      host.GenerateWhole();
    };
    EXPECT_DEATH(refused(), std::string("FATAL: \\[VLX NN\\] BatchMatMul::") + c.message);
  }
}

// The call reports success but yields no event. As nothing could wait for such a copy, the tile
// has to be refused like one with a bad operand, without ending the process.
TEST(BatchMatMulTest, ACopyWithoutAnEventDidNotHappen) {
  MatMulHost host(2, 40, 16);
  host.Plan();
  // A tile of this size makes eight such calls: two tables, two fills and a copy for X, one fill
  // and a copy for Y, and the copy out. Each of them fails once.
  for (int copy = 0; copy < 8; ++copy) {
    KeptLog log(4);
    zelk_platform::RefuseNext("clBatchCopyBufferAdvanceVLX", CL_SUCCESS, copy);
    // Only the beginning is compared, because further text may follow the word here.
    EXPECT_THAT(host.GenerateWhole(), testing::StartsWith("refused"));
    EXPECT_THAT(log.Take(), HasSubstr("was not appended"));
    EXPECT_TRUE(host.events.empty());
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
