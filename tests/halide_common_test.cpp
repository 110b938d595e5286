/*
 * Calls the helpers of HalideCommon directly, with hand-built operator descriptions and tile jobs,
 * and compares the answers with literal values. The helpers find out which inputs are broadcast,
 * reshape the operands of a tile job, and turn real multipliers into an integer and a shift. Where
 * a helper reports through the log, a KeptLog collects the lines; taking them empties it, so a
 * count covers what was logged since the previous take.
 */
#include "engines/halide_common.h"

#include <gtest/gtest.h>

#include <limits>

#include "framework/record_extents.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

ZelkOpInfo_V2_0 Int8Inputs(std::vector<uint32_t> a, std::vector<uint32_t> b) {
  return Describe(ADD,
                  {MakeTensor(TensorDataType::Int8, std::move(a)),
                   MakeTensor(TensorDataType::Int8, std::move(b))},
                  {MakeTensor(TensorDataType::Int8, {1, 64, 64, 32})});
}

TileTensorInfo_V2_0 TileOperand(std::vector<uint32_t> shape, std::vector<uint32_t> pitch,
                                std::vector<uint32_t> offset) {
  TileTensorInfo_V2_0 operand;
  operand.shape.dims = std::move(shape);
  operand.pitch.dims = std::move(pitch);
  operand.offset.offsets = std::move(offset);
  return operand;
}

TEST(HalideCommonTest, BroadcastFlagsCountFromTheInnermostDimension) {
  std::array<bool, 4> first, second;
  EXPECT_TRUE(HalideCommon::IsBroadcast(Int8Inputs({4, 1, 8}, {2, 4, 3, 8}), first, second));
  // Index 0 is the innermost dimension: 8 against 8 needs no broadcast, 1 against 3 does, 4
  // against 4 doesn't, and the dimension that the first shape lacks counts as 1 against 2.
  EXPECT_EQ(first, (std::array{false, true, false, true}));
  EXPECT_EQ(second, (std::array{false, false, false, false}));
  EXPECT_FALSE(HalideCommon::IsBroadcast(Int8Inputs({2, 3}, {4, 3})));
  EXPECT_FALSE(HalideCommon::IsBroadcast(Describe(ADD, {}, {})));
}

TEST(HalideCommonTest, LargeBroadcastsDoNotFitL1) {
  // The limit lies between 60 * 64 * 32 = 122880 and 64 * 64 * 32 = 131072 elements. A single
  // value as second input doesn't count even at the larger size.
  EXPECT_TRUE(HalideCommon::IsBroadcastAccessL2(Int8Inputs({1, 64, 64, 32}, {1, 1, 1, 32})));
  EXPECT_FALSE(HalideCommon::IsBroadcastAccessL2(Int8Inputs({1, 64, 64, 32}, {1})));
  EXPECT_FALSE(HalideCommon::IsBroadcastAccessL2(Int8Inputs({1, 60, 64, 32}, {1, 1, 1, 32})));
}

TEST(HalideCommonTest, ContiguousTilesAreFlattened) {
  const std::vector<uint32_t> dense = {1, 2, 3, 4}, none = {0, 0, 0, 0};
  const struct {
    std::vector<uint32_t> pitch, offset, result;
  } cases[] = {
      {dense, none, {1, 1, 1, 24}},
      {{1, 2, 3, 8}, none, dense},
      {dense, {0, 0, 1, 0}, dense},
      {{5, 2, 3, 4}, none, dense},
  };
  for (const auto& c : cases) {
    TileJob_V2_0 job;
    // Input 1 alone varies, yet the output is checked too: one operand with padding or an offset
    // keeps the output unflattened. Dense operands merge into 1 * 2 * 3 * 4 = 24 elements in the
    // last dimension.
    job.inputs = {TileOperand(dense, dense, none), TileOperand(dense, c.pitch, c.offset)};
    job.outputs = {TileOperand(dense, dense, none)};
    std::vector<std::vector<size_t>> inputs(2, {1, 1, 1, 1}), outputs(1, {1, 1, 1, 1});
    const TileJob_V2_0 reshaped = HalideCommon::ReshapeTileJob(job, inputs, outputs);
    EXPECT_EQ(reshaped.outputs[0].shape.dims, c.result);
    EXPECT_EQ(reshaped.inputs[1].offset.offsets, c.offset);
    const std::vector<TileExtents> flat = HalideCommon::FlattenTile(job, {});
    ASSERT_EQ(flat.size(), 3u);
    EXPECT_TRUE(std::equal(c.result.begin(), c.result.end(), flat[2].shape.begin()));
  }
}

TEST(HalideCommonTest, ARowLengthThatDividesTheTileGivesRows) {
  TileJob_V2_0 job;
  job.inputs = {TileOperand({64}, {64}, {0})};
  job.outputs = job.inputs;
  // The last number is the row length: 64 elements in rows of 8 make 8 rows.
  std::vector<std::vector<size_t>> groups = {{1, 8}};
  EXPECT_EQ(HalideCommon::ReshapeTileJob(job, groups, groups).inputs[0].shape.dims,
            (std::vector<uint32_t>{8, 8}));
}

TEST(HalideCommonTest, CuttingADimensionLargerThanOneIsReported) {
  KeptLog log(2);
  TileJob_V2_0 job;
  job.inputs = {TileOperand({1, 1, 4, 5}, {1, 1, 4, 5}, {0, 0, 0, 0})};
  EXPECT_EQ(HalideCommon::LegalizeTileJob(job, {2}, {}).inputs[0].shape.dims,
            (std::vector<uint32_t>{4, 5}));
  EXPECT_TRUE(log.TakeLines().empty());
  job.inputs = {TileOperand({2, 3, 4, 5}, {2, 3, 4, 5}, {0, 0, 0, 0})};
  EXPECT_EQ(HalideCommon::LegalizeTileJob(job, {2}, {}).inputs[0].shape.dims,
            (std::vector<uint32_t>{4, 5}));
  EXPECT_EQ(log.TakeLines().size(), 1u);
  // More elements than 63 bits count.
  const std::vector<uint32_t> huge(4, 1 << 16);
  // The product of the extents is 2^64, which wraps to 0 in 64 bits. Keeping the four dimensions
  // must still log nothing.
  job.inputs = {TileOperand(huge, huge, {0, 0, 0, 0})};
  EXPECT_EQ(HalideCommon::LegalizeTileJob(job, {4}, {}).inputs[0].shape.dims, huge);
  EXPECT_TRUE(log.TakeLines().empty());
}

TEST(HalideCommonTest, MultipliersBecomeFixedPointNumbers) {
  // A multiplier equals quantised / 2^31 * 2^shift: 0.75 * 2^31 is 1610612736 with shift 0.
  // 0.9999999999 would round up to 2^31, which an int can't hold, so it becomes 2^30 with shift 1.
  // 2^-40 is too small and gives 0 for both.
  const struct {
    double multiplier;
    int quantised, shift;
  } cases[] = {
      {0, 0, 0},
      {0.5, 1 << 30, 0},
      {1, 1 << 30, 1},
      {0.75, 1610612736, 0},
      {-0.5, -(1 << 30), 0},
      {0.9999999999, 1 << 30, 1},
      {0x1p-40, 0, 0},
  };
  for (const auto& c : cases) {
    int quantised = -1, shift = -1;
    HalideCommon::QuantizeMultiplier(c.multiplier, &quantised, &shift);
    EXPECT_EQ(quantised, c.quantised) << c.multiplier;
    EXPECT_EQ(shift, c.shift) << c.multiplier;
  }
}

TEST(HalideCommonTest, MultipliersOutOfRangeAreReported) {
  KeptLog log(2);
  // The shift has the opposite sign to that of QuantizeMultiplier: 0.3 is 0.6 * 2^-1, so 0.6 *
  // 2^31 rounds to 1288490189 and the shift is 1.
  const struct {
    double multiplier;
    int quantised, shift;
    size_t errors;
  } cases[] = {
      {0.25, 1 << 30, 1, 0},
      {0.3, 1288490189, 1, 0},
      {1.5, 1610612736, -1, 2},
      {std::numeric_limits<double>::infinity(), 0, 0, 3},
      {std::numeric_limits<double>::quiet_NaN(), 0, 0, 2},
  };
  for (const auto& c : cases) {
    int quantised = -1, shift = -1;
    HalideCommon::QuantizeMultiplierSmallerThanOneExp(c.multiplier, &quantised, &shift);
    EXPECT_EQ(quantised, c.quantised) << c.multiplier;
    EXPECT_EQ(shift, c.shift) << c.multiplier;
    EXPECT_EQ(log.TakeLines().size(), c.errors) << c.multiplier;
  }
  int quantised = -1, shift = -1;
  // The answer is true even for a multiplier that rounds up to 1 or is infinite; the log lines
  // tell such cases apart.
  EXPECT_TRUE(HalideCommon::QuantizeMultiplierSmallerThanOne(0.9999999999, &quantised, &shift));
  EXPECT_EQ(quantised, 1 << 30);
  EXPECT_EQ(shift, -1);
  EXPECT_EQ(log.TakeLines().size(), 1u);
  EXPECT_TRUE(HalideCommon::QuantizeMultiplierSmallerThanOne(
      std::numeric_limits<double>::infinity(), &quantised, &shift));
  EXPECT_EQ(quantised, 0);
  EXPECT_EQ(log.TakeLines().size(), 3u);
}

}  // namespace
}  // namespace brivon::zelk::ops::test
