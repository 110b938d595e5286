// What the operators on the elementwise template share, shown on Exp, Mul and Select.
#include "engines/elementwise_template.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <set>

#include "framework/registration.h"
#include "platform/device_runtime.h"
#include "tests/build_options.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

Tensor_V2_0 Float(Dims dims) { return MakeTensor(Type::Float32, std::move(dims), 1, 0); }

ZelkOpInfo_V2_0 Exp(const Dims& dims) { return Describe(EXP, {Float(dims)}, {Float(dims)}); }

ZelkOpInfo_V2_0 Mul(const Dims& a, const Dims& b, const Dims& out) {
  return Describe(MUL, {Float(a), Float(b)}, {Float(out)});
}

// "vlxapi_tile_exp_f32f32_l1_bin:vlxapi_tile_exp" of a launch
std::string Kernel(const std::string& launch) {
  // Takes the second word of the launch. A text without a blank comes back whole: find gives npos,
  // adding 1 wraps it to 0, and the substring then runs to the end, so "refused" shows up as
  // itself.
  const size_t begin = launch.find(' ') + 1;
  return launch.substr(begin, launch.find(' ', begin) - begin);
}

// Where inputs have the output's shape, a tile is 1 in each dimension but the smallest: {2, 8, 4,
// 16} gives {2, 1, 1, 1}. Among equals the choice isn't simply the leftmost: {4, 2, 2, 8} keeps
// its second dimension, but {2, 5, 2, 7} its third and not its first. In {8, 16} both are cut. Of
// {4, 1} and {1, 4}, which are equally large, the first is cut and the second stays whole.
TEST(ElementwiseTemplateTest, BasicTilesKeepTheSmallestDimensionWhole) {
  Host host;
  const struct {
    ZelkOpInfo_V2_0 info;
    std::vector<Dims> tiles;
  } cases[] = {
      {Mul({2, 8, 4, 16}, {2, 8, 4, 16}, {2, 8, 4, 16}), {{2, 1, 1, 1}, {2, 1, 1, 1}}},
      {Exp({4, 2, 2, 8}), {{1, 2, 1, 1}}},
      {Mul({8, 16}, {8, 16}, {8, 16}), {{1, 1}, {1, 1}}},
      // Inputs broadcast: only the largest is cut.
      {Mul({1, 4, 4, 8}, {1, 1, 1, 8}, {1, 4, 4, 8}), {{1, 1, 1, 1}, {1, 1, 1, 8}}},
      {Mul({2, 5, 1, 7}, {2, 5, 2, 7}, {2, 5, 2, 7}), {{2, 5, 1, 7}, {1, 1, 2, 1}}},
      {Mul({4, 1}, {1, 4}, {4, 4}), {{1, 1}, {1, 4}}},
  };
  for (const auto& c : cases) {
    const uint32_t op = host.Create(c.info);
    const TileInfo_V2_0 tile_info = host.GetTileInfo(op);
    std::vector<Dims> tiles;
    for (const Shape_V2_0& shape : tile_info.basic_tile_shape) tiles.push_back(shape.dims);
    EXPECT_EQ(tiles, c.tiles);
    EXPECT_EQ(tile_info.type, 1);
    EXPECT_EQ(tile_info.data_format, 1);
    EXPECT_EQ(tile_info.tile_axis + 1u, c.info.outputs[0].shape.dims.size());
    EXPECT_EQ(host.GetFusionInfo(op).type, 1);
  }
}

// With inputs of one shape, the output tile is that of the first, even where the second disagrees,
// as in the first case. In a broadcast, a dimension follows an input that isn't 1 there. In the
// last case the second input, {4, 1}, settles the rows, 1 from row 3 on, against the 2 rows from
// row 2 that the first one names; the width of 8 comes from the first.
TEST(ElementwiseTemplateTest, OutputTilesFollowTheInputsThatAreCut) {
  Host host;
  const struct {
    ZelkOpInfo_V2_0 info;
    std::vector<ShapeOffset> inputs;
    ShapeOffset output;
  } cases[] = {
      {Mul({4, 8}, {4, 8}, {4, 8}), {At({2, 8}, {2, 0}), At({1, 8}, {3, 0})}, At({2, 8}, {2, 0})},
      {Mul({1, 4, 4, 8}, {1, 1, 1, 8}, {1, 4, 4, 8}),
       {At({1, 2, 4, 8}, {0, 2, 0, 0}), At({1, 1, 1, 8}, {0, 0, 0, 0})},
       At({1, 2, 4, 8}, {0, 2, 0, 0})},
      {Mul({4, 8}, {4, 1}, {4, 8}), {At({2, 8}, {2, 0}), At({1, 1}, {3, 0})}, At({1, 8}, {3, 0})},
  };
  for (const auto& c : cases) {
    const std::vector<ShapeOffset> outputs =
        host.GetOutputShapeOffset(c.inputs, host.Create(c.info));
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].first.dims, c.output.first.dims);
    EXPECT_EQ(outputs[0].second.offsets, c.output.second.offsets);
  }
}

// Both questions come back empty and each logs the refusal anew, so the line is expected twice;
// Create itself adds nothing to the log.
TEST(ElementwiseTemplateTest, PlanningWithoutOperandsIsReported) {
  Host host;
  KeptLog log(3);
  host.Create(Describe(MUL, {}, {}));
  EXPECT_TRUE(host.GetTileInfo().basic_tile_shape.empty());
  EXPECT_TRUE(host.GetOutputShapeOffset({}).empty());
  const std::string refusal =
      "ERROR: vlxapi_tile_mul: no kernel serves the operator: Input number(0) is not supported!\n";
  EXPECT_EQ(log.Take(), refusal + refusal);
}

// An output pitch of {2, 4, 6, 8} leaves two unused rows after each 4, so the distance between
// rows jumps there. A padded row length of 16 keeps it even, and an outermost 3 instead of 2 just
// adds room at the end. The input is held to more: rows padded to 16 already call for the other
// kernel.
TEST(ElementwiseTemplateTest, UnevenRowsTakeTheKernelWithFourDimensions) {
  Host host;
  host.Create(Exp({2, 4, 4, 8}));
  const std::string plain = "vlxapi_tile_exp_f32f32_l1_bin:vlxapi_tile_exp";
  const struct {
    Dims input_pitch, output_pitch;
    std::string kernel;
  } cases[] = {
      {{2, 4, 4, 8}, {2, 4, 4, 8}, plain},         {{2, 4, 4, 16}, {2, 4, 4, 8}, plain + "_4d"},
      {{2, 4, 4, 8}, {2, 4, 4, 16}, plain},        {{2, 4, 4, 8}, {2, 4, 6, 8}, plain + "_4d"},
      {{2, 4, 4, 8}, {2, 5, 4, 8}, plain + "_4d"}, {{2, 4, 4, 8}, {3, 4, 4, 8}, plain},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Kernel(host.Generate({.inputs = {{kL1, {2, 4, 4, 8}, c.input_pitch}},
                                    .outputs = {{kL1, {2, 4, 4, 8}, c.output_pitch}}})),
              c.kernel)
        << testing::PrintToString(c.input_pitch) << testing::PrintToString(c.output_pitch);
  }
  // Nothing follows behind this room.
  EXPECT_EQ(Kernel(host.Generate(
                {.inputs = {{kL1, {1, 2, 4, 8}}}, .outputs = {{kL1, {1, 2, 4, 8}, {2, 4, 4, 8}}}})),
            plain);
}

// Leading pitches that are left out count as those of the tile itself: for a tile of {1, 2, 4, 8},
// {16} means the same as {1, 2, 4, 16}.
TEST(ElementwiseTemplateTest, AnOutputMayLeaveOutDensePitches) {
  Host host;
  host.Create(Exp({2, 4, 4, 8}));
  const auto generate = [&](Dims pitch) {
    TileJob_V2_0 job =
        host.MakeJob({.inputs = {{kL1, {1, 2, 4, 8}}},
                      .outputs = {{kL1, {1, 2, 4, 8}, {2, 2, 4, 16}, {1, 0, 2, 0}}}});
    job.outputs[0].pitch.dims = std::move(pitch);
    return host.Generate(job);
  };
  const std::string whole = generate({1, 2, 4, 16});
  // The tile starts at {1, 0, 2, 0} in storage of {2, 2, 4, 16}: 1 * 2 * 4 * 16 + 2 * 16 = 160
  // floats, or 640 bytes.
  EXPECT_THAT(whole, testing::HasSubstr("buffer out0+640,"));
  EXPECT_EQ(generate({4, 16}), whole);
  EXPECT_EQ(generate({16}), whole);
}

// Both sides have equally many elements in each case, so the count doesn't decide. Dense input
// rows may be joined, as two rows of 8 into one of 16, but not split: {16} into {2, 8} is refused.
// Gaps rule a regrouping out too, be it between rows (a pitch of 9 for 8) or between groups (5
// rows for 4), as the elements no longer lie in one run.
TEST(ElementwiseTemplateTest, OnlyDenseRowsMayBeGroupedDifferently) {
  Host host;
  host.Create(Exp({4, 4, 8}));
  const struct {
    Operand input, output;
    bool is_computed;
  } cases[] = {
      {{kL1, {2, 8}}, {kL1, {1, 2, 8}}, true},
      {{kL1, {2, 4, 8}}, {kL1, {8, 8}}, true},
      {{kL1, {2, 8}}, {kL1, {16}}, true},
      {{kL1, {16}}, {kL1, {2, 8}}, false},
      {{kL1, {2, 8}}, {kL1, {8, 2}}, false},
      {{kL1, {2, 8}, {2, 9}}, {kL1, {16}}, false},
      {{kL1, {2, 4, 8}, {2, 5, 8}}, {kL1, {8, 8}}, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(host.Generate({.inputs = {c.input}, .outputs = {c.output}}) != "refused",
              c.is_computed)
        << "case " << &c - cases;
  }
}

// Strides are in bytes, outermost first, and behind those of each input stands its first element,
// which is 0 here. A dimension of size 1 in an input gets stride 0, so that its element is read
// again along the output. {1, 4, 4, 8} thus gives 0, 4 * 8 * 4 = 128, 8 * 4 = 32 and 4, and the
// {1, 1} of SELECT gives zeros throughout.
TEST(ElementwiseTemplateTest, BroadcastKernelsKnowPaddedAndSingleOperands) {
  Host host;
  const Dims row = {1, 4, 4, 8}, tensor = {4, 4, 4, 8};
  const uint32_t mul = host.Create(Mul(tensor, row, tensor));
  const uint32_t select =
      host.Create(Describe(SELECT, {Float({1, 8}), Float({1, 1}), Float({2, 8})}, {Float({2, 8})}));
  const Operand dense = {kL1, row};
  // Padding shows in the strides or in the four flags at the end. A pitch of 5 for the second
  // input's 4 changes no stride, since the dimension above has size 1, but the first flag drops to
  // 0. In the third case the first input has 6 * 8 * 4 = 192, and the output 10 * 4 = 40, 4 * 40 =
  // 160 and 5 * 160 = 800.
  const struct {
    uint32_t op;
    Tile tile;
    std::string arguments;  // from the strides of the first input on
  } cases[] = {
      {mul,
       {{dense, dense}, {dense}},
       "u32 0, u32 128, u32 32, u32 4, u32 0, u32 0, u32 128, u32 32, u32 4, u32 0, "
       "u32 512, u32 128, u32 32, u32 4, u8 1, u8 1, u8 1, u8 0"},
      {mul,
       {{dense, {kL1, row, {1, 5, 4, 8}}}, {dense}},
       "u32 0, u32 128, u32 32, u32 4, u32 0, u32 0, u32 128, u32 32, u32 4, u32 0, "
       "u32 512, u32 128, u32 32, u32 4, u8 0, u8 1, u8 1, u8 0"},
      {mul,
       {{{kL1, row, {1, 4, 6, 8}}, dense}, {{kL1, row, {1, 5, 4, 10}}}},
       "u32 0, u32 192, u32 32, u32 4, u32 0, u32 0, u32 128, u32 32, u32 4, u32 0, "
       "u32 800, u32 160, u32 40, u32 4, u8 0, u8 0, u8 0, u8 0"},
      // Inputs with longer rows than the output tile don't run on with it.
      {mul,
       {{dense, dense}, {{kL1, {1, 4, 4, 4}}}},
       "u32 0, u32 128, u32 32, u32 4, u32 0, u32 0, u32 128, u32 32, u32 4, u32 0, "
       "u32 256, u32 64, u32 16, u32 4, u8 0, u8 0, u8 0, u8 0"},
      // The first input has neither the output's shape nor a single element.
      {select,
       {{{kL1, {1, 8}}, {kL1, {1, 1}}, {kL1, {2, 8}}}, {{kL1, {2, 8}}}},
       "u32 0, u32 0, u32 0, u32 4, u32 0, u32 0, u32 0, u32 0, u32 0, u32 0, "
       "u32 0, u32 0, u32 32, u32 4, u32 0, u32 64, u32 64, u32 32, u32 4, "
       "u8 0, u8 0, u8 0, u8 0"},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(host.Generate(c.tile, c.op), testing::EndsWith(", u8 1, " + c.arguments + "\n"));
  }
}

// An operand's last field tells where its tile came from in the tensor, the one before it where
// the tile lies in its storage. The first input's number is the distance in elements from its own
// tile to the output's: from row 1 to row 2 it is one row of 8, and for an output that starts at
// column 4 of the same row it is 4.
TEST(ElementwiseTemplateTest, InputsThatAreNotCutAreReadFromWhereTheOutputTileLies) {
  Host host;
  host.Create(Mul({4, 8}, {4, 1}, {4, 8}));
  const Operand column = {kL1, {4, 1}};
  const Operand within_tensor = {kL1, {2, 8}, {4, 8}, {2, 0}};
  const Operand moved = {kL1, {2, 8}, {}, {}, {2, 0}};
  const struct {
    Operand input, output;
    std::string first_element;  // of the first input
  } cases[] = {
      {moved, moved, "u32 0"},
      // Only a tile that has left its tensor needs to tell where it comes from.
      {within_tensor, within_tensor, "u32 0"},
      {within_tensor, moved, "u32 0"},
      {moved, within_tensor, "u32 0"},
      // Cut along the rows alone.
      {moved, {kL1, {2, 4}, {}, {}, {2, 4}}, "u32 4"},
      {{kL1, {3, 8}, {}, {}, {1, 0}}, moved, "u32 8"},
  };
  for (const auto& c : cases) {
    // The column stands whole in its buffer, so its first element is 2 throughout, the row at
    // which each output tile begins. Its stride of 4 goes down the rows, and the 0 along them
    // repeats the one element.
    EXPECT_THAT(host.Generate({.inputs = {c.input, column}, .outputs = {c.output}}),
                testing::HasSubstr("u8 1, u32 0, u32 0, u32 32, u32 4, " + c.first_element +
                                   ", u32 0, u32 0, u32 4, u32 0, u32 2,"))
        << "case " << &c - cases;
  }
}

TEST(ElementwiseTemplateTest, APlacementWithoutProgramRunsTheEmptyKernelWhateverRanBefore) {
  Host host;
  const std::string empty = "launch empty_test_bin:empty 64/64 \"_L3_Q0\" after 0\n";
  host.Create(Exp({8}));
  const auto generate = [&](MemoryType input, MemoryType output) {
    return host.Generate({.inputs = {{input, {8}}}, .outputs = {{output, {8}}}});
  };
  // The second round meets the kernels that the first one left behind: a placement without a
  // program must neither launch the kernel used just before it nor keep the next placement from
  // finding its own.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(Kernel(generate(kDram, kDram)), "vlxapi_tile_exp_f32f32_dram_bin:vlxapi_tile_exp");
    EXPECT_EQ(generate(kL2, kL2), empty);
    EXPECT_EQ(generate(kL1, kDram), empty);
    EXPECT_EQ(generate(kNoMemory, kL1), empty);
    EXPECT_EQ(host.events.size(), 1u);
  }
}

TEST(ElementwiseTemplateTest, WithoutHostMemoryTheEmptyKernelRuns) {
  Host host;
  // Set before Create, so the operator goes without this memory from the start. The log then
  // speaks of memory 0 0, although both operands lie in kL1, and the host still gets a launch
  // instead of a refusal.
  host.gives_memory = false;
  host.Create(Exp({8}));
  KeptLog log(1);
  EXPECT_EQ(Kernel(host.Generate({.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}})),
            "empty_test_bin:empty");
  EXPECT_THAT(log.Take(), testing::HasSubstr("vlxapi_tile_exp_f32f32_none_bin for memory 0 0"));
}

TEST(ElementwiseTemplateTest, AKernelIsCreatedOnceForItsPlacement) {
  Host host;
  host.Create(Exp({8}));
  const Tile tile = {.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}};
  const std::string first = host.Generate(tile);
  // Armed after the first launch, which creates the kernel. Another creation would run into this
  // refusal; that it is still listed afterwards shows that the call wasn't made.
  zelk_platform::RefuseNext("clCreateKernel", CL_OUT_OF_HOST_MEMORY);
  EXPECT_EQ(host.Generate(tile), first);
  EXPECT_THAT(zelk_platform::LiveObjects(), testing::HasSubstr("clCreateKernel"));  // not met
}

TEST(ElementwiseTemplateTest, AnotherContextGetsKernelsOfItsOwn) {
  Host host;
  host.Create(Exp({8}));
  const Tile tile = {.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}};
  const std::string first = host.Generate(tile);
  // An OpenCL kernel belongs to its context, so the new one needs its own. The launch texts are
  // alike before and after, and the log has to tell the difference: the first launch loads the
  // binary again, the next one finds the kernel created.
  host.ReopenDevice();
  KeptLog log(1);
  EXPECT_EQ(host.Generate(tile), first);
  EXPECT_THAT(log.Take(), testing::HasSubstr("use pre-build kernel binary: "));
  host.Generate(tile);
  EXPECT_THAT(log.Take(), testing::HasSubstr("Kernel has been created"));
}

TEST(ElementwiseTemplateTest, LaunchesWaitForTheHostsEventsAndNameTheirTile) {
  Host host;
  host.Create(Exp({8}));
  const Tile tile = {
      .inputs = {{kL1, {4}}}, .outputs = {{kL1, {4}}}, .id = {1, 2}, .count = {2, 3}};
  host.Generate(tile);
  host.wait_events = host.events;
  // Tile {1, 2} of {2, 3} is the last of six, so number 5 counted from 0. The one event handed in
  // appears as "after 1".
  EXPECT_THAT(host.Generate(tile), testing::HasSubstr("64/64 \"_L3_Q5\" after 1\n"));
  EXPECT_EQ(host.wait_events.size(), 1u);
}

TEST(ElementwiseTemplateTest, ALaunchWithoutEventDidNotHappen) {
  Host host;
  KeptLog log(3);
  host.Create(Exp({8}));
  // The call reports success but yields no event. Nobody could wait for such a launch, so the
  // operator gives -58, OpenCL's CL_INVALID_EVENT, and refuses.
  zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", CL_SUCCESS);
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}}), "refused");
  EXPECT_TRUE(host.events.empty());
  EXPECT_EQ(
      log.Take(),
      "ERROR: vlxapi_tile_exp::GenKernels: failed to launch kernel vlxapi_tile_exp, err: -58\n");
}

TEST(ElementwiseTemplateTest, NothingIsGeneratedForWhatTheSupportCheckRefuses) {
  Host host;
  KeptLog log(3);
  const Tensor_V2_0 integers = MakeTensor(Type::Int32, {8}, 1, 0);
  host.Create(Describe(EXP, {integers}, {integers}));
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}}), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: vlxapi_tile_exp: no kernel serves the operator: "
            "Input data type(Int32) is not supported!\n");
  host.Create(Describe(SELECT, {}, {}));
  EXPECT_EQ(host.Generate(Tile{}, 1), "refused");
}

TEST(ElementwiseTemplateTest, TilesWithoutAllOperandsAreRefused) {
  Host host;
  KeptLog log(3);
  host.Create(Mul({8}, {8}, {8}));
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}}), "refused");
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {}}), "refused");
  // The counts are right in this job, so the check gets as far as the sizes, where the unknown
  // dimension of input 1 stops it. Each refusal leaves one line, in the order of the calls.
  TileJob_V2_0 job = host.MakeJob({.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}});
  job.inputs[1].shape.dims = {kDynamicDimension};
  EXPECT_EQ(host.Generate(job), "refused");
  EXPECT_EQ(
      log.Take(),
      "ERROR: vlxapi_tile_mul::GenKernels: the tile job has 1 inputs and 1 outputs, not 2 and 1\n"
      "ERROR: vlxapi_tile_mul::GenKernels: the tile job has 2 inputs and 0 outputs, not 2 and 1\n"
      "ERROR: vlxapi_tile_mul::GenKernels: input 1 of the tile job has no size\n");
}

// Has all that an operator may add, and notes what is asked of it.
class Probe : public ElementwiseTemplate {
 public:
  using ElementwiseTemplate::ElementwiseTemplate;
  // Together with the variant f32f32, this name leads to the programs of Exp, so Probe launches
  // one of those and needs none of its own.
  static constexpr char kName[] = "vlxapi_tile_exp";
  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return check.InputCount(1);
  }
  // Static, as the host creates the operator and the test has no object to ask. Const methods may
  // write to it, and it outlives each Probe, so the test clears it first.
  static inline std::string asked;

 private:
  std::string ProgramVariant() const override { return "f32f32"; }
  void CustomInitialize() override { asked += "CustomInitialize "; }
  void AddExtraFlags(const MappedTile&, std::string&) const override { asked += "AddExtraFlags "; }
  const char* SetKernelName(const MappedTile&) const override {
    asked += "SetKernelName ";
    return "vlxapi_tile_exp_4d";
  }
  KernelLaunch CreateKernelForTarget(const ops::Tile& tile, const MappedTile& mapped,
                                     const JoinedText& kernelName) const override {
    asked += "CreateKernelForTarget ";
    return ElementwiseTemplate::CreateKernelForTarget(tile, mapped, kernelName);
  }
  // 100 and 200 are marks whose places in the launch text show where each hook's arguments go:
  // right behind the buffers, and at the very end.
  void SetTmpBufArgs(const MappedTile&, ArgumentList& args) const override {
    asked += "SetTmpBufArgs ";
    args.Add("temporary", 100u);
  }
  void SetExtraArgs(const MappedTile&, ArgumentList& args) const override {
    asked += "SetExtraArgs ";
    args.Add("extra", 200u);
  }
};
constexpr int kProbe = 30002;
// Being an object at namespace scope, it is constructed before the tests run, so a host can create
// Probe by its number like a built-in operator.
const ZelkOpRegistry<Probe> registry(kProbe);

TEST(ElementwiseTemplateTest, AnOperatorAddsItsOwnPartStepByStep) {
  Probe::asked.clear();
  Host host;
  host.Create(Describe(kProbe, {Float({8})}, {Float({8})}));
  KeptLog log(1);
  EXPECT_EQ(host.Generate({{{kL1, {8}}}, {{kL1, {8}}}}),
            "launch vlxapi_tile_exp_f32f32_l1_bin:vlxapi_tile_exp_4d 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer out0+0, u32 100, u32 32, u32 32, u32 8, u32 1, u32 200\n");
  EXPECT_EQ(Probe::asked,
            "CustomInitialize AddExtraFlags SetKernelName CreateKernelForTarget SetTmpBufArgs "
            "SetExtraArgs ");
}

TEST(ElementwiseTemplateTest, BuildOptionsDescribeTheOperands) {
  Host host;
  const std::string start = " -cl-opt-sw-pipeline -cl-unroll-convergent-loop";
  host.Create(Exp({8}));
  // Compared to the last blank: the options of a single input follow two blanks and are called
  // SRC, those of two inputs follow one and are numbered. kL1 turns into __fast_global and kDram
  // into __global, and a Bool output is written as uchar.
  EXPECT_EQ(BuildOptions(host, {.inputs = {{kL1, {8}}}, .outputs = {{kDram, {8}}}}),
            start +
                "  -DSRC_ADDR_SPACE=__fast_global -DSRC_TYPE=float"
                " -DSRC_PTR_UNI_PTR_T=uni_fast_global_float_ptr_t -DDST_ADDR_SPACE=__global"
                " -DDST_TYPE=float -DDST_PTR_UNI_PTR_T=uni_global_float_ptr_t");
  const Tensor_V2_0 value = MakeTensor(Type::UInt8, {8}, 1, 0);
  host.Create(Describe(LESS, {value, MakeTensor(Type::UInt8, {1}, 1, 0)},
                       {MakeTensor(Type::Bool, {8}, 1, 0)}));
  EXPECT_EQ(BuildOptions(host, {.inputs = {{kL1, {8}}, {kL1, {1}}}, .outputs = {{kDram, {8}}}}, 1),
            start +
                " -DSRC1_ADDR_SPACE=__fast_global -DSRC1_TYPE=uchar"
                " -DSRC1_PTR_UNI_PTR_T=uni_fast_global_uchar_ptr_t"
                " -DVLX_CROSS_SELECT_SRC1_TYPE=vlx_cross_select_uc"
                " -DSRC2_ADDR_SPACE=__fast_global -DSRC2_TYPE=uchar"
                " -DSRC2_PTR_UNI_PTR_T=uni_fast_global_uchar_ptr_t"
                " -DVLX_CROSS_SELECT_SRC2_TYPE=vlx_cross_select_uc"
                " -DDST_ADDR_SPACE=__global -DDST_TYPE=uchar"
                " -DDST_PTR_UNI_PTR_T=uni_global_uchar_ptr_t");
}

TEST(ElementwiseTemplateTest, TheLogNamesBothStepsOfABroadcastAndSetsItsFlagsApart) {
  Host host;
  host.Create(Mul({2, 8}, {1, 8}, {2, 8}));
  KeptLog log(1);
  host.Generate({.inputs = {{kL1, {2, 8}}, {kL1, {1, 8}}}, .outputs = {{kL1, {2, 8}}}});
  const std::string lines = log.Take();
  EXPECT_THAT(lines, testing::HasSubstr("DEBUG: ::GenKernels: 0/1]\n"
                                        "DEBUG: ::GenKernelsBroadcast: 0/1]\n"));
  EXPECT_THAT(lines, testing::HasSubstr("::GenKernelsBroadcast: ui_output_c = 8\n"
                                        "DEBUG: ::GenKernelsBroadcast: m_broadcast = 1\n\n"
                                        "DEBUG: ::GenKernelsBroadcast: ui_input_h_stride = 0\n"));
}

TEST(ElementwiseTemplateDeathTest, RefusedArgumentsAndLaunchesEndTheProcess) {
  Host host;
  // The number in after is that of the calls that pass before the refusal. Inputs are set first,
  // so 1 meets the second of three and 3 the output behind them; 7 and 12 fall among the numbers
  // that follow. The texts are regular expressions, hence the escaped parentheses.
  const struct {
    const char* entry_point;
    int after;
    const char* text;
  } cases[] = {
      {"clSetKernelArg", 1,
       "FATAL: VLXEXT_SELECTV2::GenKernels::GenKernels: "
       "setArg\\(tilejob.inputs.at\\(input_index\\)\\) failed, err: -38"},
      {"clSetKernelArg", 3,
       "FATAL: VLXEXT_SELECTV2::GenKernels::GenKernels: "
       "setArg\\(tilejob.outputs.at\\(output_index\\)\\) failed, err: -38"},
      {"clSetKernelArg", 7,
       "FATAL: VLXEXT_SELECTV2::GenKernels\\(\\) setArg\\(ui_dst_stride\\) failed, err: -38"},
      {"clSetKernelArg", 12,
       "FATAL: VLXEXT_SELECTV2::SetExtraArgs\\(\\) setArg\\(\\(uint8_t\\)src1_shift_32\\) failed, "
       "err: -38"},
      {"clBatchNDRangeKernelVLX", 0,
       "FATAL: VLXEXT_SELECTV2::GenKernels\\(\\) enqueue failed, err: -38"},
  };
  const Tensor_V2_0 value = MakeTensor(Type::Int8, {8}, 0.5, 0);
  host.Create(DescribeCustom("VLXEXT_SELECTV2", {value, value, MakeTensor(Type::Bool, {8})},
                             {MakeTensor(Type::Int8, {8}, 0.25, 0)}));
  for (const auto& c : cases) {
    EXPECT_DEATH(
        {
          zelk_platform::RefuseNext(c.entry_point, -38, c.after);
          host.Generate({.inputs = {{kL1, {8}}, {kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}});
        },
        c.text);
  }
}

// Every combination of types, quantisation, broadcast and placement has a program of its own, and
// no program is left over.
TEST(ElementwiseTemplateTest, EveryProgramOfTheFamiliesIsReached) {
  Host host;
  const Type numbers[] = {Type::Int8,   Type::Int16,  Type::Int32,   Type::UInt8,
                          Type::UInt16, Type::UInt32, Type::Float16, Type::Float32};
  std::vector<ZelkOpInfo_V2_0> descriptions;
  // Called with the type, the quantisation of the second input and its shape.
  const auto for_each_variant = [](Type type, auto describe) {
    // An 8-bit type is described twice for each shape, with equal scales and with 0.5 against 1,
    // as these reach different programs. That makes 4 variants for Int8 and 2 for Float32.
    const bool is_8bit = type == Type::Int8 || type == Type::UInt8;
    for (const Dims& second : {Dims{4, 8}, Dims{1, 8}}) {
      describe(1.0f, second);
      if (is_8bit) describe(0.5f, second);
    }
  };
  for (Type type : {Type::Bool, Type::Int8, Type::Int32, Type::UInt8, Type::Float16, Type::Float32,
                    Type::Bfloat16}) {
    for_each_variant(type, [&](float scale, const Dims& second) {
      for (BuiltinOperator opcode : {LESS, GREATER}) {
        descriptions.push_back(
            Describe(opcode, {MakeTensor(type, {4, 8}, 1, 0), MakeTensor(type, second, scale, 0)},
                     {MakeTensor(Type::Bool, {4, 8}, 1, 0)}));
      }
    });
  }
  for (Type type : numbers) {
    const Tensor_V2_0 tensor = MakeTensor(type, {4, 8}, 1, 0);
    for_each_variant(type, [&](float scale, const Dims& second) {
      descriptions.push_back(Describe(MUL, {tensor, MakeTensor(type, second, scale, 0)}, {tensor}));
      std::vector<Type> conditions(std::begin(numbers), std::end(numbers));
      conditions.push_back(Type::Bool);
      for (Type condition : conditions) {
        descriptions.push_back(Describe(
            SELECT, {tensor, MakeTensor(type, {4, 8}, scale, 0), MakeTensor(condition, second)},
            {tensor}));
      }
    });
  }
  for (Type type : {Type::Float16, Type::Float32}) {
    descriptions.push_back(Describe(EXP, {MakeTensor(type, {4, 8})}, {MakeTensor(type, {4, 8})}));
  }

  // Keeps repeats, so two combinations that share a program make it differ from the list, which a
  // set would hide.
  std::multiset<std::string> reached;
  for (const ZelkOpInfo_V2_0& info : descriptions) {
    ASSERT_EQ(Host::Refusal(info), "") << info;
    const uint32_t op = host.Create(info);
    for (const auto& [inputs, output] : {std::pair{kL1, kL1}, {kDram, kDram}, {kL1, kDram}}) {
      Tile tile = {.inputs = {}, .outputs = {{output, {4, 8}}}};
      for (const Tensor_V2_0& input : info.inputs) {
        tile.inputs.push_back({inputs, input.shape.dims});
      }
      const std::string kernel = Kernel(host.Generate(tile, op));
      if (kernel != "empty_test_bin:empty") reached.insert(kernel.substr(0, kernel.find(':')));
    }
  }
  std::multiset<std::string> listed;
  std::ifstream list(ZELK_PROGRAM_LIST);
  for (std::string line; std::getline(list, line);) {
    for (const char* family : {"exp", "greater", "less", "mul", "select"}) {
      if (line.rfind("vlxapi_tile_" + std::string(family) + "_", 0) == 0) {
        listed.insert(line.substr(0, line.find(' ')));
      }
    }
  }
  // Ordered as the families above. Each description is launched in three placements, and those
  // without a program run the empty kernel: EXP has 6 launches for 4 programs, GREATER and LESS 54
  // each for 45, MUL 60 for 50 and SELECT 540 for 360. A list that can't be opened leaves the
  // count at 0 and fails here.
  EXPECT_EQ(listed.size(), 4u + 45 + 45 + 50 + 360);
  EXPECT_EQ(reached, listed);
}

}  // namespace
}  // namespace brivon::zelk::ops::test
