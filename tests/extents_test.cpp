/*
 * Checks tile arithmetic on hand-built operands, with no host involved: merging dense dimensions,
 * strides, linear offsets, and whether two inputs broadcast. Shapes are written outermost first,
 * while the strides count from the innermost end.
 */
#include <gtest/gtest.h>

#include "framework/broadcast.h"
#include "framework/kernel_extents.h"
#include "framework/merged_tile.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

TileTensorInfo_V2_0 TileOperand(std::vector<uint32_t> shape, std::vector<uint32_t> pitch) {
  TileTensorInfo_V2_0 operand;
  operand.shape.dims = std::move(shape);
  operand.pitch.dims = std::move(pitch);
  return operand;
}

TEST(TileGeometryTest, DenseDimensionsMerge) {
  using Dims = std::vector<uint32_t>;
  // A dimension joins its outer neighbour while its pitch equals its size. Pitch {2, 5, 4} folds
  // 3x4 into 12 and stops at the padded 5; pitch {2, 3, 8} keeps 4 apart but folds 2x3 into 6.
  const struct {
    Dims shape, source_pitch, merged;
  } cases[] = {
      {{2, 3, 4}, {2, 3, 4}, {24}},
      {{2, 3, 4}, {2, 5, 4}, {2, 12}},
      {{2, 3, 4}, {2, 3, 8}, {6, 4}},
      {{0x10000, 0x10000}, {0x10000, 0x10000}, {0x10000, 0x10000}},  // would pass 2^31
      {{}, {}, {}},
  };
  for (const auto& c : cases) {
    // The destination's pitch equals its shape, so only the source's padding can stop a merge.
    const MergedTile tile =
        MergeTileShapes(TileOperand(c.shape, c.source_pitch), TileOperand(c.shape, c.shape));
    EXPECT_EQ(tile.source_shape.dims, c.merged);
    EXPECT_EQ(tile.rank, c.merged.size());
  }
}

TEST(TileGeometryTest, OperandsOfDifferentRankMeetAtTheInnermostDimension) {
  const MergedTile tile =
      MergeTileShapes(TileOperand({4, 8}, {4, 8}), TileOperand({1, 4, 8}, {1, 4, 8}));
  EXPECT_EQ(tile.source_shape.dims, (std::vector<uint32_t>{32}));
  EXPECT_EQ(tile.destination_pitch.dims, (std::vector<uint32_t>{32}));
}

TEST(TileGeometryTest, StridesCountFromTheInnermostDimension) {
  // The last stride, 24, is the whole element count; InnermostFirst fills the unused fourth slot
  // with 1.
  EXPECT_EQ(Strides(Shape_V2_0{{{2, 3, 4}}}), (KernelExtents{1, 4, 12, 24}));
  EXPECT_EQ(InnermostFirst(Shape_V2_0{{{2, 3, 4}}}), (KernelExtents{4, 3, 2, 1}));
}

TEST(TileGeometryTest, OffsetsCountInTheTilesOwnShape) {
  const auto offset = [](std::vector<uint32_t> shape, std::vector<uint32_t> offsets) {
    // No pitch is given, so offsets count through the shape alone: {1, 2, 5} in {3, 4, 64} is
    // 1*256 + 2*64 + 5 = 389.
    TileTensorInfo_V2_0 operand = TileOperand(std::move(shape), {});
    operand.offset.offsets = std::move(offsets);
    return LinearOffset(operand);
  };
  EXPECT_EQ(offset({1, 4, 4, 64}, {0, 2, 0, 0}), 512u);
  EXPECT_EQ(offset({3, 4, 64}, {1, 2, 5}), 389u);
  EXPECT_EQ(offset({64}, {7}), 7u);
}

TEST(TileGeometryTest, InputsBroadcastWhereOneOfTwoSizesIsOne) {
  using Dims = std::vector<uint32_t>;
  // A missing outer size counts as 1, as in {8, 3} against {1, 8, 8, 3}. Differing sizes where
  // neither is 1 do not broadcast.
  const std::tuple<Dims, Dims, bool> cases[] = {
      {{1, 8, 8, 3}, {1, 1, 1, 3}, true},
      {{1, 8, 8, 3}, {8, 3}, true},
      {{8, 3}, {8, 3}, false},
      {{2, 3}, {4, 3}, false},
      {{8, 0}, {8, 0}, true},
  };
  for (const auto& [a, b, broadcasts] : cases) {
    ZelkOpInfo_V2_0 info;
    info.inputs.resize(2);
    info.inputs[0].shape.dims = a;
    info.inputs[1].shape.dims = b;
    EXPECT_EQ(IsBroadcastOrNot(info), broadcasts);
  }
  EXPECT_FALSE(IsBroadcastOrNot({}));
}

}  // namespace
}  // namespace brivon::zelk::ops
