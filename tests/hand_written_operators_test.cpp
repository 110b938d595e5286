// What the elementwise operators on hand-written kernels have in common.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::HasSubstr;
using testing::Not;

// One row per operator: how to describe it, the texts it logs and the tiles it prefers. The
// refused texts are regular expressions, as EXPECT_DEATH needs, so their brackets are escaped;
// no_program is compared literally. Their "err: -5" is CL_OUT_OF_RESOURCES, the status that the
// death test injects.
struct Case {
  const char* name;
  BuiltinOperator opcode;
  size_t inputs;
  TensorDataType type;
  const char* no_program;     // the ERROR line for a placement without a program
  const char* refused_first;  // the FATAL texts for a refused first and fourth argument
  const char* refused_fourth;
  std::vector<Dims> basic_tiles;  // for an input 0 of 2x3x100x200
  Dims row_tile;                  // for one of 300 elements
  bool fuses_short_rows;
  bool needs_memory = false;  // an operand without any isn't just another placement
};

// gtest finds this by argument-dependent lookup, so it must stay in the namespace of Case; without
// it a failing case is printed as raw bytes.
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

const Case kCases[] = {
    {"Activation",
     RELU6,
     1,
     TensorDataType::Int8,
     "Activation::no suitable prebuilt kernel, run empty kernel!",
     "\\[VLX NN\\] Activation::GenKernels: setArg\\(0\\) fail, err: -5",
     "\\[VLX NN\\] Activation:: RELU GenKernels: setArg\\(3~4\\) fail, err: -5",
     {{1, 1, 2, 128}},
     {128},
     false},
    {"Pow",
     POW,
     2,
     TensorDataType::Float32,
     "Pow::no suitable prebuilt kernel, run empty kernel!",
     "\\[VLX NN\\] setArg\\(0\\) fail, err: -5",
     "\\[VLX NN\\] setArg \\(3 - 8\\) fail, err: -5",
     {{1, 1, 1, 64}, {1}},
     {64},
     false},
    {"PRelu",
     PRELU,
     2,
     TensorDataType::UInt8,
     "PRelu::no suitable prebuilt kernel, run empty kernel!",
     "\\[VLX NN\\] PRelu::GenKernels: setArg\\(0\\) fail, err: -5",
     "\\[VLX NN\\] PRelu::GenKernels: setArg\\(3\\) fail, err: -5",
     {{1, 1, 2, 64}, {1}},
     {64},
     true},
    {"SquaredDifference",
     SQUARED_DIFFERENCE,
     2,
     TensorDataType::Int8,
     "SquaredDifference::run empty kernel!",
     "::GenKernels::GenKernels: setArg\\(tilejob.inputs.at\\(0\\)\\) failed, err: -5",
     "::GenKernels\\(\\) setArg\\(mTile4D\\) failed, err: -5",
     {{1, 1, 1, 64}, {1, 1, 1, 64}},
     {64},
     false,
     true},
};

// Input 1 is a single value where the operator takes one.
ZelkOpInfo_V2_0 Description(const Case& c, Dims shape) {
  const Tensor_V2_0 tensor = MakeTensor(c.type, std::move(shape), 0.5f, 0);
  Tensors inputs(c.inputs, tensor);
  // A last tile of {1} marks an operator with a single-value second input. Activation's last tile
  // isn't {1}, so its one input isn't indexed past the end.
  if (c.basic_tiles.back() == Dims{1}) inputs[1].shape.dims = {1};
  return Describe(c.opcode, inputs, {tensor});
}

class HandWrittenOperatorsTest : public testing::TestWithParam<Case> {
 protected:
  // This operator of 64 elements serves the calls that name no operator; tests that need another
  // shape create further ones on the same host.
  HandWrittenOperatorsTest() { host_.Create(Description(GetParam(), {64})); }

  static Tile TileIn(MemoryType input, MemoryType output) {
    // Tile {2, 1} of {3, 4} has the running number 2 * 4 + 1 = 9, which shows up as Q9 in the
    // expected launch name.
    Tile tile{std::vector<Operand>(GetParam().inputs, {input, {64}}), {{output, {64}}}, {2, 1}};
    tile.count = {3, 4};
    return tile;
  }

  Host host_;
};

TEST_P(HandWrittenOperatorsTest, TilesAndFusionFollowTheRows) {
  const Case& c = GetParam();
  const auto tiles = [&](uint32_t op) {
    std::vector<Dims> result;
    for (const Shape_V2_0& shape : host_.GetTileInfo(op).basic_tile_shape) {
      result.push_back(shape.dims);
    }
    return result;
  };
  const uint32_t large = host_.Create(Description(c, {2, 3, 100, 200}));
  EXPECT_EQ(tiles(large), c.basic_tiles);
  const TileInfo_V2_0 info = host_.GetTileInfo(large);
  EXPECT_EQ(info.type, 1);
  EXPECT_EQ(info.data_format, 1);
  // A second query of the same operator lists the tiles again after the first ones, so the
  // expected count is doubled.
  EXPECT_EQ(info.basic_tile_shape.size(), 2 * c.basic_tiles.size());
  EXPECT_EQ(tiles(host_.Create(Description(c, {300}))).front(), c.row_tile);
  // A row of 50 is narrower than the tile width of 64 or 128 and is taken whole; the middle extent
  // of 1 also leaves no second row.
  EXPECT_EQ(tiles(host_.Create(Description(c, {5, 1, 50}))).front(), (Dims{1, 1, 50}));

  EXPECT_EQ(host_.GetFusionInfo(host_.Create(Description(c, {9, 52}))).type, 1);
  // The limit lies between rows of 51 and 52: the longer row gives type 1 for the four operators,
  // the shorter one just for PRelu. The bool compares as 0 or 1.
  EXPECT_EQ(host_.GetFusionInfo(host_.Create(Description(c, {9, 51}))).type, c.fuses_short_rows);

  // The output takes the shape and offset of input 0; the single value given second doesn't affect
  // it.
  const std::vector<ShapeOffset> offsets =
      host_.GetOutputShapeOffset({At({1, 4, 4, 64}, {0, 0, 2, 0}), At({1}, {0})});
  ASSERT_EQ(offsets.size(), 1u);
  EXPECT_EQ(offsets[0].first.dims, (Dims{1, 4, 4, 64}));
  EXPECT_EQ(offsets[0].second.offsets, (Dims{0, 0, 2, 0}));
}

TEST_P(HandWrittenOperatorsTest, APlacementHasItsKernelMadeOnce) {
  KeptLog log(1);
  const std::string first = host_.Generate(TileIn(kL1, kL1));
  EXPECT_THAT(log.Take(), Not(HasSubstr("already exist")));
  EXPECT_EQ(host_.Generate(TileIn(kL1, kL1)), first);
  EXPECT_THAT(log.Take(), HasSubstr("already exist"));
  // Another placement needs a kernel of its own, so it must not find one made before.
  host_.Generate(TileIn(kL2, kL2));
  EXPECT_THAT(log.Take(), Not(HasSubstr("already exist")));
}

TEST_P(HandWrittenOperatorsTest, TheEmptyKernelTakesNoArguments) {
  std::string name = GetParam().name;
  for (char& c : name) c = static_cast<char>(std::tolower(c));
  const std::string launch = "launch empty_test_bin:empty 256/64 \"" + name + "_L3_Q9\" after 0\n";
  const std::string error = std::string("ERROR: [VLX NN] ") + GetParam().no_program + "\n";
  KeptLog log(4);
  EXPECT_EQ(host_.Generate(TileIn(kL1, kL2)), launch);
  EXPECT_EQ(log.TakeWithoutProgram(), error);
  // The ERROR line belongs to making the kernel, so the second launch of the same placement
  // succeeds silently.
  EXPECT_EQ(host_.Generate(TileIn(kL1, kL2)), launch);
  EXPECT_EQ(log.Take(), "");
  EXPECT_EQ(host_.events.size(), 1u);
  if (GetParam().needs_memory) return;
  EXPECT_EQ(host_.Generate(TileIn(kNoMemory, kL1)), launch);
  EXPECT_EQ(log.Take(), "");
}

TEST_P(HandWrittenOperatorsTest, ALaunchThatDidNotHappenIsReported) {
  KeptLog log(4);
  // CL_SUCCESS stands for a call that claims success without launching; it must be reported just
  // like a real error status.
  for (const int status : {CL_OUT_OF_RESOURCES, CL_SUCCESS}) {
    zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", status);
    EXPECT_EQ(host_.Generate(TileIn(kL1, kL1)), "refused");
    EXPECT_TRUE(host_.events.empty());
    EXPECT_THAT(log.Take(), HasSubstr("::GenKernels: failed to launch kernel "));
  }
}

TEST_P(HandWrittenOperatorsTest, ARefusedArgumentEndsTheProcess) {
  const auto generate = [&](int accepted) {
    // The refusal is armed inside the lambda because EXPECT_DEATH runs it in a child process,
    // which leaves the parent's state alone. With 3 accepted calls the fourth one, index 3, fails.
    zelk_platform::RefuseNext("clSetKernelArg", CL_OUT_OF_RESOURCES, accepted);
    host_.Generate(TileIn(kL1, kL1));
  };
  EXPECT_DEATH(generate(0), std::string("FATAL: ") + GetParam().refused_first);
  EXPECT_DEATH(generate(3), std::string("FATAL: ") + GetParam().refused_fourth);
}

TEST_P(HandWrittenOperatorsTest, BytesWithoutQuantisationAreRefused) {
  ZelkOpInfo_V2_0 info = Description(GetParam(), {64});
  info.inputs[0].quant_params = info.outputs[0].quant_params = {};
  const uint32_t bare = host_.Create(info);
  KeptLog log(4);
  // Float32 needs no scale, so Pow launches as usual.
  if (GetParam().type == TensorDataType::Float32) {
    EXPECT_NE(host_.Generate(TileIn(kL1, kL1), bare), "refused");
    return;
  }
  EXPECT_EQ(host_.Generate(TileIn(kL1, kL1), bare), "refused");
  EXPECT_EQ(log.Take(), std::string("ERROR: [VLX NN] ") + GetParam().name +
                            ": no kernel serves the operator: Input 0 has no scale\n");
}

TEST_P(HandWrittenOperatorsTest, ATileWithoutASizeIsRefused) {
  TileJob_V2_0 job = host_.MakeJob(TileIn(kL1, kL1));
  // The extent is replaced after MakeJob, which sizes the buffers from it.
  job.inputs[0].shape.dims = {kDynamicDimension};
  KeptLog log(4);
  EXPECT_EQ(host_.Generate(job), "refused");
  EXPECT_NE(log.Take(), "");
}

TEST_P(HandWrittenOperatorsTest, AJobOrADescriptionWithoutOperandsIsRefused) {
  const uint32_t bare = host_.Create(Describe(GetParam().opcode, {}, {}));
  EXPECT_EQ(host_.GetFusionInfo(bare).type, kNoFusion);
  EXPECT_TRUE(host_.GetTileInfo(bare).basic_tile_shape.empty());
  EXPECT_TRUE(host_.GetOutputShapeOffset({}, bare).empty());
  KeptLog log(4);
  EXPECT_EQ(host_.Generate(TileIn(kL1, kL1), bare), "refused");
  EXPECT_NE(log.Take(), "");
  EXPECT_EQ(host_.Generate(Tile{}), "refused");
  EXPECT_NE(log.Take(), "");
}

// The names become test name suffixes, so they have to be unique and made of letters, digits or
// underscores.
INSTANTIATE_TEST_SUITE_P(All, HandWrittenOperatorsTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace brivon::zelk::ops::test
