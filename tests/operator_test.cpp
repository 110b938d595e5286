// The frame of operators, around one of the test's own: hosts may call it in any order.
#include "framework/operator.h"

#include <gtest/gtest.h>

#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

// Keeps what the frame hands to an operator instead of generating kernels, so that the tests can
// look at it after the call.
class Probe : public Operator {
 public:
  using Operator::Operator;

  int prepared = 0;
  TileJob_V2_0 generated;

 private:
  // Counts rather than sets a flag, so that a needless second preparation shows.
  void Prepare() override { ++prepared; }
  // Offers the shape of input 0 as the only basic tile. Reading that input relies on kKind, which
  // admits descriptions with exactly one.
  void ProposeTiles() override { ProposeBasicTiles({op_info.inputs[0].shape}); }
  bool Generate(const Tile& tile) override {
    // At least one and not exactly one, because a host may have initialised the operator more than
    // once before.
    EXPECT_GE(prepared, 1);
    // This is the job as the frame completed it, which may differ from the one the test passed in.
    generated = tile.job;
    return true;
  }
};

// Serves exactly one input. Activations and open shapes are left to the defaults of Operator, and
// a test that needs another answer changes a copy.
constexpr OperatorKind kKind{
    .name = "Probe",
    .log_name = "Probe",
    .is_supported = [](SupportCheck& check, const ZelkOpInfo_V2_0&) { return check.InputCount(1); },
    .is_activation_supported = Operator::IsActivationSupported,
    .is_dynamic_shape_supported = Operator::IsDynamicShapeSupported};

// Each input is a tensor of 4x8; the output gets no dimensions.
ZelkOpInfo_V2_0 Description(size_t inputs) {
  ZelkOpInfo_V2_0 info;
  info.inputs.resize(inputs);
  info.outputs.resize(1);
  for (Tensor_V2_0& input : info.inputs) input.shape.dims = {4, 8};
  return info;
}

// A tile of two of the four rows, whole in width. Pitches and offsets are left out for the frame
// to fill in.
TileJob_V2_0 Job() {
  TileJob_V2_0 job;
  job.inputs.resize(1);
  job.outputs.resize(1);
  job.inputs[0].shape.dims = job.outputs[0].shape.dims = {2, 8};
  return job;
}

TEST(OperatorTest, IsPreparedWhateverTheHostCallsFirst) {
  for (const int initialised : {0, 1, 2}) {
    Probe probe(Description(1), {nullptr, nullptr}, kKind);
    for (int i = 0; i < initialised; ++i) probe.Initialize();
    EXPECT_TRUE(probe.GenKernels({}, nullptr, nullptr, Job()));
    EXPECT_EQ(probe.GetTileInfo().basic_tile_shape.size(), 1u);
    // Without Initialize, GenKernels prepares the operator once and GetTileInfo doesn't do so
    // again. Each explicit Initialize prepares anew, so two calls count 2.
    EXPECT_EQ(probe.prepared, std::max(initialised, 1));
  }
}

TEST(OperatorTest, ProposesItsFusionAtEveryQuestion) {
  Probe probe(Description(1), {nullptr, nullptr}, kKind);
  for (int asked = 0; asked < 2; ++asked) {
    FusionInfo_V2_0& proposed = probe.GetFusionInfo();
    EXPECT_EQ(proposed.type, kNoFusion);
    // The next round expects kNoFusion again, so the change must not survive until the next
    // question.
    proposed.type = kTileFusion;  // the record is the host's, too
  }
}

// What a tile leaves out goes without saying, and what it says in more dimensions than its tensor
// has keeps its meaning.
TEST(OperatorTest, ATileIsCompletedToTheDimensionsOfItsTensor) {
  using Values = std::vector<uint32_t>;
  struct Place {
    Values shape, pitch, offset;
  };
  // Missing outer values are filled in: with a tile of {2, 8}, pitch {16} becomes {2, 16} and
  // offset {3} becomes {0, 3}. A pitch of zeros or ones that is smaller than the tile counts as
  // left out. When an outer dimension is dropped, its offset is counted in rows of the pitch: {2,
  // 1, 0} in {3, 4, 8} becomes row 2 * 4 + 1 = 9.
  const struct {
    Values tensor;
    Place given, completed;
  } cases[] = {
      {{4, 8}, {{2, 8}, {}, {}}, {{2, 8}, {2, 8}, {0, 0}}},
      {{4, 8}, {{2, 8}, {0, 0, 0, 0}, {}}, {{2, 8}, {2, 8}, {0, 0}}},
      {{4, 8}, {{2, 8}, {1, 0, 0}, {}}, {{2, 8}, {2, 8}, {0, 0}}},
      {{4, 8}, {{2, 8}, {1, 1, 1, 1}, {}}, {{2, 8}, {2, 8}, {0, 0}}},
      {{4, 8}, {{2, 8}, {16}, {3}}, {{2, 8}, {2, 16}, {0, 3}}},
      {{4, 8}, {{2, 8}, {}, {0, 0, 1, 0}}, {{2, 8}, {2, 8}, {1, 0}}},
      // A dimension that goes takes its offset along, as rows of the next.
      {{4, 8}, {{1, 2, 8}, {3, 4, 8}, {2, 1, 0}}, {{2, 8}, {4, 8}, {9, 0}}},
      {{1, 1}, {{1, 1, 1}, {1, 4, 8}, {}}, {{1, 1}, {4, 8}, {0, 0}}},
      {{4, 8}, {{8}, {1, 4, 8}, {3, 0}}, {{1, 8}, {4, 8}, {3, 0}}},
      // A scalar has one element.
      {{}, {{}, {}, {}}, {{1}, {1}, {0}}},
      {{}, {{1}, {}, {}}, {{1}, {1}, {0}}},
      {{}, {{1, 1}, {}, {}}, {{1}, {1}, {0}}},
  };
  for (const auto& [tensor, given, completed] : cases) {
    ZelkOpInfo_V2_0 info = Description(1);
    info.inputs[0].shape.dims = tensor;
    Probe probe(info, {nullptr, nullptr}, kKind);
    TileJob_V2_0 job = Job();
    job.inputs[0].shape.dims = given.shape;
    job.inputs[0].pitch.dims = given.pitch;
    job.inputs[0].offset.offsets = given.offset;
    // Ends the test on a refusal, since generated would then have no input 0 to look at.
    ASSERT_TRUE(probe.GenKernels({}, nullptr, nullptr, job));
    const TileTensorInfo_V2_0& input = probe.generated.inputs[0];
    EXPECT_EQ(input.shape.dims, completed.shape);
    EXPECT_EQ(input.pitch.dims, completed.pitch);
    EXPECT_EQ(input.offset.offsets, completed.offset);
  }
}

TEST(OperatorTest, NeitherOuterOnesNorFurtherOperandsAreInTheWay) {
  ZelkOpInfo_V2_0 info = Description(1);
  info.inputs[0].shape.dims = {1, 1};
  // Three dimensions, while the shape has two: the rank of the tile goes by the shape in use.
  info.inputs[0].original_shape.dims.assign(3, kDynamicDimension);  // as the model knew it
  Probe probe(info, {nullptr, nullptr}, kKind);
  TileJob_V2_0 job = Job();
  job.inputs[0].shape.dims = {1, 1, 1};
  job.inputs[0].pitch.dims = {1, 4, 8};
  // The description has one input and one output. What a job brings beyond that is dropped before
  // it is looked at, so a missing size there is no reason to refuse.
  job.inputs.resize(2);  // the second without a size
  job.outputs.resize(2);
  ASSERT_TRUE(probe.GenKernels({}, nullptr, nullptr, job));
  using Values = std::vector<uint32_t>;
  ASSERT_EQ(probe.generated.inputs.size(), 1u);
  ASSERT_EQ(probe.generated.outputs.size(), 1u);
  EXPECT_EQ(probe.generated.inputs[0].shape.dims, (Values{1, 1}));
  EXPECT_EQ(probe.generated.inputs[0].pitch.dims, (Values{4, 8}));
  EXPECT_EQ(probe.generated.inputs[0].offset.offsets, (Values{0, 0}));
}

TEST(OperatorTest, ATileKeepsItsPlaceInTheTensorWhateverItsRank) {
  Probe probe(Description(1), {nullptr, nullptr}, kKind);
  using Values = std::vector<uint32_t>;
  // A src_offset is passed on as given, with as many values as it came with. It isn't folded into
  // the tile's rank as offset is: {1, 0, 0} stays three values long.
  const std::pair<Values, Values> tiles[] = {{{8}, {3, 0}}, {{2, 2, 8}, {1, 0, 0}}};
  for (const auto& [shape, position] : tiles) {
    TileJob_V2_0 job = Job();
    job.inputs[0].shape.dims = shape;
    job.inputs[0].src_offset.offsets = position;
    ASSERT_TRUE(probe.GenKernels({}, nullptr, nullptr, job));
    EXPECT_EQ(probe.generated.inputs[0].src_offset.offsets, position);
  }
}

TEST(OperatorTest, ASizeMayGoWithoutSaying) {
  using Values = std::vector<uint32_t>;
  // A tile may leave its size out where only one is possible: the tensor has a single element, or
  // it is a constant and is taken whole. An ordinary 4x8 tensor could be cut in many ways. A
  // single element that the model left open counts as known only if the operator doesn't support
  // dynamic shapes.
  const struct {
    Values shape, original_shape;
    int32_t lifetime;
    bool may_be_dynamic;
    bool is_known;
  } cases[] = {{{1, 1}, {}, 0, false, true},
               {{4, 8}, {}, kConstantLifetime, false, true},
               {{4, 8}, {}, 0, false, false},
               {{1, 1}, {kDynamicDimension, 1}, 0, false, true},
               {{1, 1}, {kDynamicDimension, 1}, 0, true, false}};
  for (const auto& c : cases) {
    OperatorKind kind = kKind;
    if (c.may_be_dynamic) kind.is_dynamic_shape_supported = [](const auto&) { return true; };
    ZelkOpInfo_V2_0 info = Description(1);
    info.inputs[0].shape.dims = c.shape;
    info.inputs[0].original_shape.dims = c.original_shape;
    info.inputs[0].lifetime = c.lifetime;
    Probe probe(info, {nullptr, nullptr}, kind);
    TileJob_V2_0 job = Job();
    // An empty shape is how a job leaves the size out.
    job.inputs[0].shape.dims.clear();
    ASSERT_EQ(probe.GenKernels({}, nullptr, nullptr, job), c.is_known);
    if (!c.is_known) continue;
    EXPECT_EQ(probe.generated.inputs[0].shape.dims, c.shape);
  }
}

TEST(OperatorTest, NobodyPlansOrGeneratesWhatIsNotServed) {
  Probe probe(Description(2), {nullptr, nullptr}, kKind);
  KeptLog log(4);
  EXPECT_TRUE(probe.GetTileInfo().basic_tile_shape.empty());
  const std::string refusal =
      "ERROR: Probe: no kernel serves the operator: Input number(2) is not supported!\n";
  // Take also empties the log, so each comparison shows that the last call reported the refusal
  // once, and that later questions report it again.
  EXPECT_EQ(log.Take(), refusal);
  EXPECT_FALSE(probe.GenKernels({}, nullptr, nullptr, Job()));
  EXPECT_EQ(log.Take(), refusal);
  EXPECT_TRUE(probe.GetInputShapeOffset({}).empty());
  EXPECT_EQ(log.Take(), refusal);
  // Support is checked before preparation, so Prepare may rely on a description that is served.
  EXPECT_EQ(probe.prepared, 0);
}

TEST(OperatorTest, TilesWithoutOperandsOrSizesAreRefused) {
  Probe probe(Description(1), {nullptr, nullptr}, kKind);
  KeptLog log(4);
  // An empty job is refused before any operand is read.
  EXPECT_FALSE(probe.GenKernels({}, nullptr, nullptr, {}));
  EXPECT_EQ(log.Take(),
            "ERROR: Probe::GenKernels: the tile job has 0 inputs and 0 outputs, not 1 and 1\n");
  TileJob_V2_0 job = Job();
  // An explicitly open size is an error, unlike an input beyond those described, which is ignored.
  job.inputs[0].shape.dims = {kDynamicDimension, 8};
  EXPECT_FALSE(probe.GenKernels({}, nullptr, nullptr, job));
  EXPECT_EQ(log.Take(), "ERROR: Probe::GenKernels: input 0 of the tile job has no size\n");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
