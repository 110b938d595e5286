// What a host learns from AveragePool2D and MaxPool2D before it asks for device work.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/host.h"
#include "tests/pooling_window.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::Each;

// Checks the answers that need no kernel: whether a pool is supported, which activations it fuses,
// which tiles and pitches it wants, and which output belongs to an input tile. Tests describe an
// operator with a window, ask Host::Refusal for a reason or create the operator in a Host, and
// compare the answers with tables. The last test needs no table of results: it cuts inputs with
// CutAxis and counts how often each output pixel is produced. Most tests put both pools side by
// side, because they differ in ranks, limits and rounding.
constexpr BuiltinOperator kPools[] = {kAveragePool, kMaxPool};

// Rows with two faults fix the order of the checks. Maximum pooling compares N before C, C before
// the strides, and looks at the stride before the filter: Window(17, 0, 0) reports the stride,
// Window(17, 0, 1) the height. Average pooling likewise reports uneven strides before an output
// scale of 0.
TEST(PoolingTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 input = I8({1, 10, 10, 8}), u8 = MakeTensor(Type::UInt8, {1, 10, 10, 8}, 1, 0);
  const Tensor_V2_0 bare = MakeTensor(Type::Int8, {1, 10, 10, 8}),
                    i16 = MakeTensor(Type::Int16, {1});
  Tensor_V2_0 scale_only = input;
  // A scale without a zero point is enough for both pools.
  scale_only.quant_params.zero_point.clear();
  const Pool2DOptions usual = Window(3, 3, 2);
  Pool2DOptions uneven = usual;
  // The height keeps its stride of 2, so the two no longer agree.
  uneven.mStrideW = 1;
  // Average pooling limits the stride to 16 unless the window is as high or as wide as the input:
  // on 10x10, windows of 10x3 and 3x10 pass with stride 20, yet a stride of 0 is still refused. A
  // tensor of one dimension has no height or width to fill, so there the limit stays. Maximum
  // pooling needs no scales at all when nothing is fused and neither tensor has one, but fusing
  // RELU requires them.
  const struct {
    BuiltinOperator pool;
    Tensors inputs, outputs;
    Pool2DOptions options;
    const char* reason;
  } cases[] = {
      {kAveragePool, {input}, {input}, usual, ""},
      {kAveragePool, {u8}, {u8}, Window(128, 128, 16), ""},
      {kAveragePool, {scale_only}, {input}, usual, ""},
      {kAveragePool, {i16, i16}, {input}, usual, "Input number(2) is not supported!"},
      {kAveragePool, {input}, {}, usual, "Output number(0) is not supported!"},
      {kAveragePool, {I8({})}, {input}, usual, "Input shape dimension(0) is not supported!"},
      {kAveragePool,
       {input},
       {I8({1, 1, 1, 1, 1})},
       usual,
       "Output shape dimension(5) is not supported!"},
      {kAveragePool, {i16}, {input}, usual, "Input data type(Int16) is not supported!"},
      {kAveragePool, {input}, {i16}, usual, "Output data type(Int16) is not supported!"},
      {kAveragePool, {input}, {u8}, usual, "Input data type is not equal to output data type"},
      {kAveragePool,
       {I8({0, 1, 1, 1})},
       {input},
       usual,
       "Input batch size (N)(0) is not between 1 and 131072"},
      {kAveragePool,
       {I8({kDynamicDimension, 1, 1})},
       {input},
       usual,
       "Input height size (H)(-1) is not between 1 and 131072"},
      {kAveragePool,
       {I8({0, 4})},
       {I8({5, 0})},
       usual,
       "Output width size (W)(0) is not between 1 and 131072"},
      {kAveragePool,
       {input},
       {I8({4, 4, 131073})},
       usual,
       "Output channel size (C)(131073) is not between 1 and 131072"},
      {kAveragePool,
       {I8({0})},
       {input},
       usual,
       "Input channel size(0) is not between 1 and 131072"},
      {kAveragePool,
       {input},
       {input},
       Window(129, 3, 17),
       "Filter height(129) is not between 1 and 128"},
      {kAveragePool, {input}, {input}, Window(3, 0, 1), "Filter width(0) is not between 1 and 128"},
      {kAveragePool,
       {input},
       {I8({1, 5, 5, 8}, 0)},
       uneven,
       "Stride height is not equal to stride width"},
      {kAveragePool,
       {input},
       {I8({1, 5, 5, 8}, 0x1p-21f)},
       usual,
       "_real_output_multiplier must be > 0.0 and < 1.0"},
      {kAveragePool,
       {I8({1, 10, 10, 8}, 0)},
       {input},
       usual,
       "_real_output_multiplier must be > 0.0 and < 1.0"},
      {kAveragePool,
       {input},
       {I8({1, 5, 5, 8}, 0)},
       usual,
       "_real_output_multiplier must be > 0.0 and < 1.0"},
      {kAveragePool,
       {input},
       {input},
       Window(3, 3, 20),
       "Stride height(20) is not between 1 and 16"},
      {kAveragePool, {input}, {input}, Window(10, 3, 20), ""},
      {kAveragePool, {input}, {input}, Window(3, 10, 20), ""},
      {kAveragePool,
       {input},
       {input},
       Window(10, 3, 0),
       "Stride height(0) is not between 1 and 2147483647"},
      {kAveragePool,
       {I8({10})},
       {I8({10})},
       Window(10, 10, 20),
       "Stride height(20) is not between 1 and 16"},
      {kAveragePool, {bare}, {input}, usual, "Input 0 has no scale"},
      {kAveragePool,
       {input},
       {I8({1, 5, 5, 8}, 1, 128)},
       usual,
       "Output 0 zero point(128) is not between -128 and 127"},

      {kMaxPool, {input}, {input}, usual, ""},
      {kMaxPool, {input}, {scale_only}, usual, ""},
      {kMaxPool, {u8, u8}, {u8}, usual, "Input number(2) is not supported!"},
      {kMaxPool, {I8({1, 10, 10})}, {input}, usual, "Input shape dimension(3) is not supported!"},
      {kMaxPool, {input}, {I8({10, 10, 8})}, usual, "Output shape dimension(3) is not supported!"},
      {kMaxPool, {u8}, {input}, usual, "Input data type is not equal to output data type"},
      {kMaxPool,
       {input},
       {I8({1, 0, 5, 8})},
       usual,
       "Output height size (H)(0) is not between 1 and 131072"},
      {kMaxPool, {input}, {I8({2, 5, 5, 9})}, usual, "Input N is not equal to Output N"},
      {kMaxPool, {input}, {I8({1, 5, 5, 9})}, uneven, "Input C is not equal to Output C"},
      {kMaxPool, {input}, {input}, uneven, "strideH is not equal to strideW"},
      {kMaxPool, {input}, {input}, Window(17, 0, 0), "strideH(0) is not between 1 and 131072"},
      {kMaxPool, {input}, {input}, Window(17, 0, 1), "filterHeight(17) is not between 1 and 16"},
      {kMaxPool, {input}, {input}, Window(16, 0, 1), "filterWidth(0) is not between 1 and 16"},
      {kMaxPool,
       {input},
       {input},
       Window(2, 2, 65536),
       "strideH(65536) is not between 1 and 65535"},
      {kMaxPool, {input}, {bare}, usual, "Output 0 has no scale"},
      {kMaxPool, {bare}, {bare}, usual, ""},
      {kMaxPool,
       {bare},
       {bare},
       Window(3, 3, 2, {}, ActivationFunctionType::RELU),
       "Input 0 has no scale"},
      {kMaxPool, {I8({1, 5, 5, 8}, 0)}, {I8({1, 5, 5, 8}, 0)}, usual, ""},
      {kMaxPool,
       {I8({1, 5, 5, 8}, 0)},
       {I8({1, 5, 5, 8}, 0)},
       Window(3, 3, 2, {}, ActivationFunctionType::RELU),
       "Output 0 scale is 0"},
      {kMaxPool,
       {input},
       {I8({1, 5, 5, 8}, 0)},
       usual,
       "Input scale(0.5) can't be brought to output scale(0)"},
  };
  // Copied, because cases is const and the address of options is handed on as that of a variable.
  for (auto c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(c.pool, c.inputs, c.outputs, &c.options)), c.reason);
  }
  for (const BuiltinOperator pool : kPools) {
    // Options of another operator have to be treated like absent ones instead of being read as a
    // window.
    SoftmaxOptions other;
    EXPECT_EQ(Host::Refusal(Describe(pool, {input}, {input})), "Pooling options are missing");
    EXPECT_EQ(Host::Refusal(Describe(pool, {input}, {input}, &other)),
              "Pooling options are missing");
  }
}

// Of the codes 0 to 5, both pools fuse 1, 2 and 3.
TEST(PoolingTest, FusesTheReluFamilyAlone) {
  flatbuf::ZelkOpSerializer serializer;
  for (const BuiltinOperator pool : kPools) {
    // The description has no options, which the support check would refuse; the question about
    // activations is answered all the same.
    unsigned char* info = serializer.SerializeZelkOpInfo(Describe(pool, {I8({8})}, {I8({8})}));
    std::string answers;
    for (uint32_t activation = 0; activation < 6; ++activation) {
      answers += OpApiV2_isActivationSupportedFn(info, activation) ? '1' : '0';
    }
    EXPECT_EQ(answers, "011100");
  }
}

TEST(PoolingTest, TilesTellTheWindowAndItsPadding) {
  // Four different values, so that swapped sides or axes would show.
  const Pads pads = {{0, 0}, {1, 2}, {3, 4}, {0, 0}};
  const struct {
    BuiltinOperator pool;
    Type type;
    Dims input;
    // For average pooling the axis is the rank minus 2, which is -1 for a single dimension; for
    // maximum pooling it is 3. Maximum pooling pads with the smallest value of the type, -128 or
    // 0, so that padding can't win over a pixel.
    int32_t stride, axis, padding;
    // Maximum pooling starts from the window: 200 channels are cut at 128 with a tile of 3x5
    // pixels, while 100 channels stay whole and the tile spans the full width of 30.
    Dims tile;
  } cases[] = {
      {kAveragePool, Type::Int8, {1, 112, 112, 32}, 2, 2, 0, {1, 2, 2, 32}},
      {kAveragePool, Type::UInt8, {5, 112, 100}, 3, 1, 0, {1, 3, 3}},
      {kAveragePool, Type::UInt8, {5, 112}, 3, 0, 0, {1, 3}},
      {kAveragePool, Type::UInt8, {5}, 3, -1, 0, {1}},
      {kMaxPool, Type::Int8, {1, 20, 30, 200}, 1, 3, -128, {1, 3, 5, 128}},
      {kMaxPool, Type::UInt8, {1, 20, 30, 100}, 2, 3, 0, {1, 3, 30, 100}},
  };
  for (const auto& c : cases) {
    Pool2DOptions options = Window(3, 5, c.stride, pads);
    const Tensor_V2_0 tensor = MakeTensor(c.type, c.input, 1, 0);
    Host host;
    host.Create(Describe(c.pool, {tensor}, {tensor}, &options));
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, kWindowTiles);
    EXPECT_EQ(info.data_format, kChannelsLast);
    EXPECT_EQ(info.filter_cfg.stride_w, c.stride);
    EXPECT_EQ(info.filter_cfg.stride_h, c.stride);
    EXPECT_EQ(info.filter_cfg.filter_w, 5);
    EXPECT_EQ(info.filter_cfg.filter_h, 3);
    EXPECT_EQ(info.tile_axis, c.axis);
    EXPECT_TRUE(info.need_bepad);
    EXPECT_EQ(info.padinfo.constant, c.padding);
    EXPECT_EQ(info.padinfo.pad_size, pads);
    ASSERT_EQ(info.basic_tile_shape.size(), 1u);
    EXPECT_EQ(info.basic_tile_shape[0].dims, c.tile);
    EXPECT_EQ(host.GetFusionInfo().type, kWindowFusion);
  }
}

// The channel pitch is rounded up to a multiple of 128: 1 becomes 128, 128 stays and 129 becomes
// 256. Average pooling leaves the shape as it is.
TEST(PoolingTest, MaxPoolWantsRowsInBlocksOf128) {
  Pool2DOptions options = Window(2, 2, 2);
  const Tensor_V2_0 tensor = I8({1, 4, 4, 8});
  Host host;
  const uint32_t max = host.Create(Describe(kMaxPool, {tensor}, {tensor}, &options));
  const uint32_t average = host.Create(Describe(kAveragePool, {tensor}, {tensor}, &options));
  for (const auto& [channels, pitch] : {std::pair{1u, 128u}, {128u, 128u}, {129u, 256u}}) {
    // Two equal shapes, to show that only the first is padded.
    const std::vector<Shape_V2_0> shapes(2, {{{1, 4, 4, channels}}});
    const std::vector<Shape_V2_0> pitches = host.GetInputShapePreferPitch(shapes, max);
    EXPECT_EQ(pitches[0].dims, (Dims{1, 4, 4, pitch}));
    EXPECT_EQ(pitches[1].dims, shapes[1].dims);
    EXPECT_EQ(host.GetInputShapePreferPitch(shapes, average)[0].dims, shapes[0].dims);
  }
}

// An output belongs to a tile if its window does. With window 3, stride 2 and padding 1, windows
// begin at rows -1, 1, 3, 5 and 7; input rows 6 to 9 hold just the one at 7, so the result is one
// row at 4.
TEST(PoolingTest, OutputTilesFollowTheInputs) {
  const Pads one = {{0, 0}, {1, 1}, {1, 1}, {0, 0}};
  // Padding at the end adds windows: at stride 1, rows 2 to 4 of 5 hold the window at row 2, and
  // the one at row 3 reaches into the padding, giving two rows at 3. A tile beyond the last output
  // gets a height of 0 but keeps its offset, 16 / 2 = 8.
  const struct {
    BuiltinOperator pool;
    Dims input, output;
    Pool2DOptions options;
    ShapeOffset tile, result;
  } cases[] = {
      {kAveragePool,
       {1, 10, 10, 8},
       {1, 5, 5, 8},
       Window(3, 3, 2, one),
       At({1, 6, 10, 8}, {0, 0, 0, 0}),
       At({1, 3, 5, 8}, {0, 0, 0, 0})},
      {kAveragePool,
       {1, 10, 10, 8},
       {1, 5, 5, 8},
       Window(3, 3, 2, one),
       At({1, 4, 10, 8}, {0, 6, 0, 0}),
       At({1, 1, 5, 8}, {0, 4, 0, 0})},
      // Between two windows, average pooling begins with the next and maximum pooling with the
      // last.
      {kAveragePool,
       {1, 9, 9, 8},
       {1, 4, 4, 8},
       Window(3, 3, 2),
       At({1, 3, 9, 8}, {0, 1, 0, 0}),
       At({1, 1, 4, 8}, {0, 1, 0, 0})},
      {kMaxPool,
       {1, 9, 9, 8},
       {1, 4, 4, 8},
       Window(3, 3, 2),
       At({1, 3, 9, 8}, {0, 1, 0, 0}),
       At({1, 1, 4, 8}, {0, 0, 0, 0})},
      // Fewer dimensions count from the channels.
      {kAveragePool,
       {10, 10, 8},
       {5, 5, 8},
       Window(3, 3, 2, one),
       At({4, 10, 8}, {6, 0, 0}),
       At({1, 5, 8}, {4, 0, 0})},
      {kAveragePool, {10, 8}, {5, 8}, Window(1, 2, 2), At({4, 8}, {6, 0}), At({2, 8}, {3, 0})},
      {kAveragePool, {8}, {8}, Window(1, 1, 1), At({4}, {4}), At({4}, {4})},
      // So do those of a tile that has more than its tensor.
      {kMaxPool,
       {1, 8, 8, 8},
       {1, 4, 4, 8},
       Window(2, 2, 2),
       At({1, 1, 4, 8, 8}, {0, 0, 4, 0, 0}),
       At({1, 2, 4, 8}, {0, 2, 0, 0})},
      // The input goes on where the output has ended.
      {kAveragePool,
       {1, 20, 4, 8},
       {1, 2, 2, 8},
       Window(2, 2, 2),
       At({1, 4, 4, 8}, {0, 16, 0, 0}),
       At({1, 0, 2, 8}, {0, 8, 0, 0})},
      {kMaxPool,
       {1, 20, 4, 8},
       {1, 2, 2, 8},
       Window(2, 2, 2),
       At({1, 4, 4, 8}, {0, 16, 0, 0}),
       At({1, 0, 2, 8}, {0, 8, 0, 0})},
      {kMaxPool,
       {1, 8, 8, 8},
       {1, 4, 4, 8},
       Window(2, 2, 2),
       At({1, 4, 8, 8}, {0, 4, 0, 0}),
       At({1, 2, 4, 8}, {0, 2, 0, 0})},
      {kMaxPool,
       {1, 5, 5, 8},
       {1, 5, 5, 8},
       Window(3, 3, 1, one),
       At({1, 3, 5, 8}, {0, 2, 0, 0}),
       At({1, 2, 5, 8}, {0, 3, 0, 0})},
      // Lower than the window.
      {kMaxPool,
       {1, 9, 9, 8},
       {1, 7, 7, 8},
       Window(3, 3, 1),
       At({1, 1, 9, 8}, {0, 2, 0, 0}),
       At({1, 1, 7, 8}, {0, 2, 0, 0})},
  };
  for (auto c : cases) {
    Host host;
    host.Create(Describe(c.pool, {I8(c.input)}, {I8(c.output)}, &c.options));
    const std::vector<ShapeOffset> result = host.GetOutputShapeOffset({c.tile});
    ASSERT_EQ(result.size(), 1u);
    EXPECT_EQ(result[0].first.dims, c.result.first.dims);
    EXPECT_EQ(result[0].second.offsets, c.result.second.offsets);
  }
}

// One dimension of a pooled tensor, cut into tiles of so many outputs. Only the last may reach the
// end, since the padding there adds windows to it.
struct CutAxis {
  // Size, filter and padding count input pixels; tile counts outputs. {10, 3, 2, 1, 1, 2} is used
  // as the example below.
  int size, filter, stride, before, after, tile;

  // Integer division drops pixels that no longer fill a window: (10 + 1 + 1 - 3) / 2 + 1 is 5.
  // Size and padding together must not be smaller than the filter.
  int Outputs() const { return (size + before + after - filter) / stride + 1; }
  // What the windows of the tile that begins with this output read.
  uint32_t Start(int output) const { return std::max(0, output * stride - before); }
  // The end is exclusive. The tiles of the example read rows 0 to 4, 3 to 8 and 7 to 10, so
  // neighbours overlap by filter - stride = 1.
  uint32_t End(int output) const {
    const int last = output + tile - 1;
    // Also covers a last tile with fewer outputs than the others. It takes the rest of the input,
    // even pixels that no window reads: with size 11, filter 3 and stride 3 the windows end at 9,
    // but the tile at 11.
    return last + 1 >= Outputs() ? size : last * stride - before + filter;
  }
};

// Cuts each input so that every tile holds whole windows, and expects the output tiles to fit
// together without gaps or overlaps. The pairs include padding on one side, leftover pixels and
// strides larger than the window.
TEST(PoolingTest, TilesOfWholeWindowsCoverTheOutputOnce) {
  const std::pair<CutAxis, CutAxis> cases[] = {
      {{8, 2, 2, 0, 0, 1}, {10, 3, 2, 1, 1, 2}},  {{12, 3, 1, 1, 1, 4}, {17, 5, 1, 2, 2, 6}},
      {{13, 3, 2, 0, 1, 3}, {12, 5, 2, 2, 1, 2}}, {{11, 3, 3, 0, 0, 2}, {14, 4, 3, 2, 1, 1}},
      {{21, 2, 4, 0, 0, 2}, {16, 3, 4, 0, 0, 1}},
  };
  for (const auto& [rows, columns] : cases) {
    const auto height = uint32_t(rows.Outputs()), width = uint32_t(columns.Outputs());
    // Window takes one stride, that of the rows, so both axes of a pair must have the same.
    Pool2DOptions options =
        Window(rows.filter, columns.filter, rows.stride,
               {{0, 0}, {rows.before, rows.after}, {columns.before, columns.after}, {0, 0}});
    for (const BuiltinOperator pool : kPools) {
      Host host;
      host.Create(Describe(pool, {I8({1, uint32_t(rows.size), uint32_t(columns.size), 8})},
                           {I8({1, height, width, 8})}, &options));
      // One counter for each output pixel; batch and channels aren't cut and need none.
      std::vector<int> covered(height * width);
      for (int y = 0; y < rows.Outputs(); y += rows.tile) {
        for (int x = 0; x < columns.Outputs(); x += columns.tile) {
          const Dims start = {0, rows.Start(y), columns.Start(x), 0};
          const Dims shape = {1, rows.End(y) - start[1], columns.End(x) - start[2], 8};
          const auto [tile, offset] = host.GetOutputShapeOffset({At(shape, start)}).at(0);
          // Runs through the output tile by a flat index: dividing by its width gives the row, the
          // remainder the column. An empty tile skips the loop, so there is no division by 0.
          for (uint32_t i = 0; i < tile.dims[1] * tile.dims[2]; ++i) {
            const uint32_t row = offset.offsets[1] + i / tile.dims[2];
            // at() throws if a tile reaches past the end of the output, instead of writing outside
            // the counters.
            ++covered.at(row * width + offset.offsets[2] + i % tile.dims[2]);
          }
        }
      }
      // A 0 would be a gap between tiles, a 2 an output computed twice.
      EXPECT_THAT(covered, Each(1)) << "pool " << pool << ", " << height << "x" << width;
    }
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
