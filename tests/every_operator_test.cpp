// What every operator owes a host: a tile of a description that it supports is launched, and when
// the device runtime refuses one of its calls, or the host leaves out an operand, it says so.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <set>

#include "framework/registration.h"
#include "platform/device_runtime.h"
#include "tests/created_operator.h"
#include "tests/kept_log.h"
#include "tests/operator_examples.h"
#include "tests/registered_operators.h"
#include "zelk/op_api.h"

namespace brivon::zelk::ops::test {
namespace {

// What operators call while they generate a tile, apart from counting references.
constexpr const char* kEntryPoints[] = {
    "clGetDeviceInfo",         "clCreateProgramWithBinary",   "clBuildProgram",
    "clCreateKernel",          "ciCreateKernelWithBinaryVLX", "clSetKernelArg",
    "clBatchNDRangeKernelVLX", "clBatchCopyBufferVLX",        "clBatchCopyBufferAdvanceVLX",
    "clBatchFillBufferVLX",
};

// Processes are slow to start under the checkers and in emulation: there, every seventh argument
// has to stand for its neighbours.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || defined(__aarch64__)
constexpr int kArgumentStep = 7;
#else
constexpr int kArgumentStep = 1;
#endif

// Travels from child to parent as the exit status, so the values have to fit into 8 bits.
// kNotCalled ends a loop over calls, kAnsweredTrue is a launch that went on in spite of the
// refusal, and kWrong is a failed check or an end without a word.
enum Outcome { kAsExpected, kNotCalled, kAnsweredTrue, kWrong };

struct Trial {
  Outcome outcome;
  std::string output;
};

// Counts the results that gtest has recorded for the running test. Checks that pass record none,
// so a growing number tells of a failure.
int FailedChecks() {
  return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
}

// Runs it in a process of its own, which may end itself if it says why.
Trial Try(const std::function<Outcome()>& trial) {
  // Parent and child share this open file, so the child's words outlast it even after an abort.
  // Unlike a pipe, it takes in long output while nobody reads.
  std::FILE* output = std::tmpfile();
  const pid_t child = fork();
  if (child == 0) {
    dup2(fileno(output), STDOUT_FILENO);
    dup2(fileno(output), STDERR_FILENO);
    // A run may have silenced these lines, or see operators ask the device for what they only log.
    setenv("VLXNN_LOG_LEVEL", "4", 1);
    // Failures recorded in the child stay in its own copy of gtest's results, so they have to
    // become an exit status. Counting before the trial leaves out those that the parent already
    // had.
    const int failed_before = FailedChecks();
    const Outcome outcome = trial();
    // _exit drops what stdio still buffers, so the flush must come first. It also skips the exit
    // handlers and keeps the child from running on through the rest of the tests.
    std::fflush(nullptr);
    _exit(FailedChecks() > failed_before ? kWrong : outcome);
  }
  int status = 0;
  waitpid(child, &status, 0);
  // The position of the end is the size of the text. pread starts at 0 whatever the shared
  // position is, so no rewinding is needed.
  std::string text(static_cast<size_t>(lseek(fileno(output), 0, SEEK_END)), '\0');
  const ssize_t size = pread(fileno(output), text.data(), text.size(), 0);
  std::fclose(output);
  text.resize(size < 0 ? 0 : static_cast<size_t>(size));
  if (WIFEXITED(status)) return {static_cast<Outcome>(WEXITSTATUS(status)), text};
  // An abort counts as a proper answer if the output holds one of these two marks. Another signal,
  // such as a segmentation fault, is wrong whatever was printed, and the raw status then helps to
  // tell which it was.
  const bool is_documented =
      WIFSIGNALED(status) && WTERMSIG(status) == SIGABRT &&
      (text.find("FATAL: ") != std::string::npos || text.find(" fail ") != std::string::npos);
  return {is_documented ? kAsExpected : kWrong, text + "\nstatus " + std::to_string(status)};
}

class EveryOperatorTest : public testing::TestWithParam<OperatorExample> {
 public:
  // Everything a host does before a tile.
  static void Plan(Host& host, const OperatorExample& example) {
    EXPECT_EQ(Host::Refusal(example.info), "");
    flatbuf::ZelkOpSerializer serializer;
    // Takes the way of a host, through the serialised description and the exported function; the
    // answer itself isn't looked at.
    OpApiV2_isActivationSupportedFn(serializer.SerializeZelkOpInfo(example.info), 1);
    host.Create(example.info);
    host.GetFusionInfo();
    host.GetTileInfo();
    std::vector<Shape_V2_0> shapes;
    std::vector<ShapeOffset> tiles;
    for (const Operand& input : example.tile.inputs) {
      shapes.push_back({{input.shape}});
      tiles.push_back({{{input.shape}}, {{Offset_V2_0().offsets}}});
      tiles.back().second.offsets.resize(input.shape.size());
    }
    host.GetOutputShapeOffset(tiles);
    host.GetInputShapePreferPitch(shapes);
    // Belongs before Generate: a tile may be refused without it, as
    // NeedsNothingPlannedButItsMemory allows.
    EXPECT_TRUE(host.RequestInternalMemory(shapes));
  }

  static std::string Launches(const OperatorExample& example) {
    return Launches(example, example.tile);
  }
  static std::string Launches(const OperatorExample& example, const Tile& tile) {
    Host host;
    Plan(host, example);
    return host.Generate(tile);
  }
};

TEST_P(EveryOperatorTest, LaunchesATileOfWhatItSupports) {
  KeptLog log(4);
  const std::string launches = Launches(GetParam());
  EXPECT_NE(launches, "");
  // The message is built only when the check fails. In the good case this Take isn't reached, and
  // the next line still sees whatever was logged.
  EXPECT_FALSE(launches.starts_with("refused")) << log.Take();
  EXPECT_EQ(log.Take(), "");
  EXPECT_EQ(launches.find("empty_test_bin"), std::string::npos) << launches;
}

TEST_P(EveryOperatorTest, HasAProgramWhereItWantsItsTiles) {
  Host host;
  Plan(host, GetParam());
  Tile tile = GetParam().tile;
  for (std::vector<Operand>* operands : {&tile.inputs, &tile.outputs}) {
    // The operator itself tells by io_to_l1 where it wants its operands, so in that memory it must
    // not fall back to the empty kernel.
    for (Operand& operand : *operands) operand.kind = host.GetFusionInfo().io_to_l1 ? kL1 : kDram;
  }
  EXPECT_THAT(host.Generate(tile), testing::Not(testing::HasSubstr("empty_test_bin")));
}

TEST_P(EveryOperatorTest, SaysWhenTheRuntimeRefusesACall) {
  const std::string whole = Launches(GetParam());
  // Refuses one call, and tells whether the operator owned up to it.
  const auto refuse = [&](const char* entry_point, int status, int after) {
    KeptLog log(4);
    Host host;
    Plan(host, GetParam());
    // Armed behind Plan, so that after counts the calls of Generate alone.
    zelk_platform::RefuseNext(entry_point, status, after);
    zelk_platform::KeepLog(false);  // a last word goes to the output
    std::string appended = host.Generate(GetParam().tile);
    // Has to be asked before the answer is judged: an unmet refusal means that Generate made no
    // more than after calls to this entry point, and then a launch is the right answer.
    if (zelk_platform::LiveObjects().find("unmet") != std::string::npos) return kNotCalled;
    if (!appended.starts_with("refused")) return kAnsweredTrue;
    appended.erase(0, std::string("refused").size());
    // Commands launched before the refused call stay in the text behind "refused". They have to be
    // the beginning of the whole and less than all of it: if the second of two commands fails, the
    // first alone may stand there.
    EXPECT_TRUE(whole.starts_with(appended) && appended != whole) << appended;
    return kAsExpected;
  };
  const auto refuse_each = [&](const char* entry_point, int status) {
    const bool is_argument = std::string(entry_point) == "clSetKernelArg";
    int ignored = 0;
    // Moves the refusal further along until a trial ends without meeting it, so the number of
    // calls needn't be known.
    for (int after = 0;; after += is_argument ? kArgumentStep : 1) {
      const Trial trial = Try([&] { return refuse(entry_point, status, after); });
      if (trial.outcome == kNotCalled) break;
      if (trial.outcome == kAnsweredTrue) {
        ++ignored;
        continue;
      }
      ASSERT_EQ(trial.outcome, kAsExpected) << entry_point << " " << after << ": " << trial.output;
      // An ERROR line says who it was, unless the last word of the process does.
      const bool has_name = trial.output.find("ERROR: ") != std::string::npos ||
                            trial.output.find("FATAL: [VLX NN] ") != std::string::npos;
      EXPECT_TRUE(has_name) << entry_point << " " << after << ": " << trial.output;
    }
    // Refused arguments may be passed over up to the number that the example declares, other calls
    // not at all. Where arguments are skipped, fewer are found and the limit still holds.
    EXPECT_LE(ignored, is_argument ? GetParam().optional_arguments : 0) << entry_point;
  };
  for (const char* entry_point : kEntryPoints) refuse_each(entry_point, CL_OUT_OF_RESOURCES);
  // A command of which the host gets no event can't be waited for.
  for (const char* entry_point : kEntryPoints) {
    // CL_SUCCESS stands for a call that claims to have worked but gives no event, which concerns
    // the calls that enqueue commands.
    if (std::string_view(entry_point).starts_with("clBatch")) refuse_each(entry_point, CL_SUCCESS);
  }
}

TEST_P(EveryOperatorTest, SaysWhenATileLacksOperands) {
  // The pointer to member lets one lambda shorten either the inputs or the outputs. Planning still
  // sees the full example; the tile alone is cut.
  const auto leave_out = [&](std::vector<Operand> Tile::*list, size_t kept) {
    Host host;
    Plan(host, GetParam());
    Tile tile = GetParam().tile;
    (tile.*list).resize(kept);
    EXPECT_EQ(host.Generate(tile), "refused");
    return kAsExpected;
  };
  for (const auto list : {&Tile::inputs, &Tile::outputs}) {
    for (size_t kept = 0; kept < (GetParam().tile.*list).size(); ++kept) {
      const Trial trial = Try([&] { return leave_out(list, kept); });
      EXPECT_EQ(trial.outcome, kAsExpected) << kept << ": " << trial.output;
      EXPECT_NE(trial.output.find("ERROR: "), std::string::npos) << kept << ": " << trial.output;
    }
  }
}

// A host may ask before it has all inputs, or knows the size of each.
TEST_P(EveryOperatorTest, TakesQuestionsAboutLess) {
  KeptLog log(4);
  for (size_t count = 0; count <= GetParam().info.inputs.size(); ++count) {
    // At unknown == count no input is unknown. Two inputs make 1 + 2 + 3 = 6 rounds, from no input
    // at all to both with their sizes.
    for (size_t unknown = 0; unknown <= count; ++unknown) {
      std::vector<Shape_V2_0> shapes(count);
      std::vector<ShapeOffset> tiles(count);
      for (size_t i = 0; i < count; ++i) {
        if (i != unknown) shapes[i] = tiles[i].first = GetParam().info.inputs[i].shape;
      }
      // The answers aren't compared: what counts is that each question returns, be the list
      // shorter than the description or one shape empty.
      Host host;
      host.Create(GetParam().info);
      host.GetInputShapePreferPitch(shapes);
      host.GetOutputShapePreferPitch(shapes);
      host.RequestInternalMemory(shapes);
      host.GetInputShapeOffset(tiles);
      host.GetOutputShapeOffset(tiles);
    }
  }
}

TEST_P(EveryOperatorTest, NeedsNothingPlannedButItsMemory) {
  const std::string planned = Launches(GetParam());
  KeptLog log(4);
  Host host;
  host.Create(GetParam().info);
  const std::string launches = host.Generate(GetParam().tile);
  EXPECT_TRUE(launches == planned || launches == "refused") << launches;
  // Holds for a silent launch and for a refusal with a message. A refusal without a word fails
  // here, and so does a launch that logs something.
  EXPECT_EQ(log.Take() != "", launches == "refused");
}

TEST_P(EveryOperatorTest, TakesATileWhoseShapeLeavesALeadingOneOut) {
  Tile tile = GetParam().tile;
  for (std::vector<Operand>* operands : {&tile.inputs, &tile.outputs}) {
    for (Operand& operand : *operands) {
      if (operand.shape.size() == 1 || operand.shape[0] != 1) continue;
      // Must precede the erase: {1, 4, 8} stays as the pitch while the shape becomes {4, 8}, so
      // the two differ in length.
      operand.pitch = operand.shape;
      operand.shape.erase(operand.shape.begin());
    }
  }
  EXPECT_EQ(Launches(GetParam(), tile), Launches(GetParam()));
}

// Some hosts keep every tile in four dimensions, and some leave out that one begins at the start.
TEST_P(EveryOperatorTest, NamesTheSameOutputInOtherWords) {
  Host host;
  host.Create(GetParam().info);
  std::vector<ShapeOffset> whole;
  for (const Tensor_V2_0& input : GetParam().info.inputs) {
    whole.push_back(At(input.shape.dims, Dims(input.shape.dims.size())));
  }
  std::vector<ShapeOffset> padded = whole, short_ones = whole;
  for (auto& [shape, offset] : padded) {
    shape.NormalizeTo4D();
    offset.NormalizeTo4D();
  }
  for (ShapeOffset& tile : short_ones) tile.second.offsets.clear();
  const auto answer = [&](const std::vector<ShapeOffset>& tiles) {
    std::string text;
    // Works on copies in four dimensions, so answers that differ just in leading ones and zeros
    // give the same text.
    for (auto [shape, offset] : host.GetOutputShapeOffset(tiles)) {
      shape.NormalizeTo4D();
      offset.NormalizeTo4D();
      text += TextOf(shape, " at ", offset, "\n");
    }
    return text;
  };
  const std::string expected = answer(whole);
  EXPECT_EQ(answer(padded), expected);
  EXPECT_EQ(answer(short_ones), expected);
}

TEST_P(EveryOperatorTest, LeavesOutTheDimensionsThatAHostAdds) {
  const auto launches = [&](size_t dimensions) {
    const auto add = [=](Dims& values, uint32_t filler) {
      // max keeps the unsigned difference from wrapping: for three values, 0 dimensions add
      // nothing and 6 add three fillers in front.
      values.insert(values.begin(), std::max(dimensions, values.size()) - values.size(), filler);
    };
    Host host;
    host.Create(GetParam().info);
    std::vector<Shape_V2_0> shapes;
    for (const Tensor_V2_0& input : GetParam().info.inputs) {
      add(shapes.emplace_back(input.shape).dims, 1);
    }
    EXPECT_TRUE(host.RequestInternalMemory(shapes));
    TileJob_V2_0 job = host.MakeJob(GetParam().tile);
    for (std::vector<TileTensorInfo_V2_0>* operands : {&job.inputs, &job.outputs}) {
      for (TileTensorInfo_V2_0& operand : *operands) {
        // A place other than 0 shows whether the padding is dropped from the front: {1, 0} becomes
        // {0, 0, 0, 0, 1, 0}, and an operator that read the first entries would find 0 and launch
        // something else.
        operand.src_offset.offsets[0] = 1;
        add(operand.src_offset.offsets, 0);
      }
    }
    // The operator knows the size of its own constants.
    for (size_t i = shapes.size(); i < job.inputs.size(); ++i) add(job.inputs[i].shape.dims, 1);
    return host.requests + host.Generate(job);
  };
  EXPECT_EQ(launches(6), launches(0));
}

// A description with an operand too many, or too few, is another operator's, or nonsense.
TEST(OperatorExamplesTest, CountTheirOperands) {
  std::string careless;
  for (const OperatorExample& example : OperatorExamples()) {
    for (const bool is_input : {true, false}) {
      for (const bool is_more : {true, false}) {
        ZelkOpInfo_V2_0 info = example.info;
        Tensors& tensors = is_input ? info.inputs : info.outputs;
        // Needs at least one input and one output in each example, as back() and pop_back() demand
        // an element.
        is_more ? tensors.push_back(tensors.back()) : tensors.pop_back();
        if (!Host::Refusal(info).empty()) continue;
        careless += example.name + (is_more ? "+" : "-") + (is_input ? "in " : "out ");
      }
    }
  }
  EXPECT_EQ(careless, "");
}

// The lists below tell what hosts see of each operator. A new one belongs there, in its place, if
// it does the same; for any other, a difference is a change that hosts notice.

// The operators for which a rule holds: "Pow/in1 " if it does for one operand, "LSTM " if for all.
std::string OperatorsWith(
    const std::function<bool(const OperatorExample&, std::vector<Operand> Tile::*, size_t)>& rule) {
  std::string operators;
  for (const OperatorExample& example : OperatorExamples()) {
    KeptLog log(5);
    std::string operands;
    bool holds_for_all = true;
    for (const auto list : {&Tile::inputs, &Tile::outputs}) {
      // Behind the described inputs, operators have constants of their own.
      const size_t count = list == &Tile::inputs ? example.info.inputs.size() : SIZE_MAX;
      for (size_t i = 0; i < std::min((example.tile.*list).size(), count); ++i) {
        // Asked for each operand, even after one has failed the rule, since the text names those
        // for which it holds.
        const bool holds = rule(example, list, i);
        holds_for_all = holds_for_all && holds;
        if (holds) operands += (list == &Tile::inputs ? "/in" : "/out") + std::to_string(i);
      }
    }
    if (!operands.empty()) operators += example.name + (holds_for_all ? "" : operands) + " ";
  }
  return operators;
}

// Of the others, hosts give each tile memory of its own.
TEST(OperatorExamplesTest, FollowATileWithinItsStorage) {
  const auto stays = [](const OperatorExample& example, std::vector<Operand> Tile::*list,
                        size_t i) {
    std::string launches[2];
    for (const uint32_t first : {0, 1}) {
      Tile tile = example.tile;
      Operand& operand = (tile.*list)[i];
      operand.pitch = operand.shape;
      // One more entry than the tile has leaves room for two positions: a tile of {4, 8} in
      // storage of {5, 8} lies at {0, 0} or at {1, 0}.
      ++operand.pitch[0];
      operand.offset.assign(operand.shape.size(), 0);
      operand.offset[0] = first;
      launches[first] = EveryOperatorTest::Launches(example, tile);
    }
    EXPECT_FALSE(launches[0].starts_with("refused")) << example.name << i;
    // Equal texts mean that the offset made no difference, so the list below names the operands
    // whose place in their storage isn't followed.
    return launches[0] == launches[1];
  };
  EXPECT_EQ(OperatorsWith(stays),
            "Activation Pow/in1 PRelu SoftMax LogSoftmax MaxPool2D Reduce ReduceMath LayerNorm/in1 "
            "CropAndResize BatchMatMul LSTM Fill DepthToSpace SpaceToDepth Concatenation Split "
            "Reshape Slice4D StridedSlice ");
}

TEST(OperatorExamplesTest, NeedOnlyTheSizesThatAreRead) {
  const auto may_lack_size = [](const OperatorExample& example, std::vector<Operand> Tile::*list,
                                size_t i) {
    const std::string whole = EveryOperatorTest::Launches(example);
    Host host;
    EveryOperatorTest::Plan(host, example);
    TileJob_V2_0 job = host.MakeJob(example.tile);
    TileTensorInfo_V2_0& operand = (list == &Tile::inputs ? job.inputs : job.outputs)[i];
    // Planning saw the sizes and the job alone lacks them, so an unchanged launch shows that the
    // operator doesn't depend on this operand's size in the tile.
    operand.shape = operand.pitch = {};
    operand.offset = {};
    return host.Generate(job) == whole;
  };
  EXPECT_EQ(OperatorsWith(may_lack_size),
            "Pow/in1 TopK/in1 LayerNorm/in1/in2/in3 DetectionPostprocess CropAndResize/in1 LSTM "
            "Fill/in0/in1 Reshape Slice4D StridedSlice ");
}

TEST(OperatorExamplesTest, KeepWhatTheHostPlannedButForTheirOwnFields) {
  TileInfo_V2_0 planned;
  planned.type = kWindowTiles;
  planned.tile_axis = 9;
  std::string types, axes;
  for (const OperatorExample& example : OperatorExamples()) {
    Host host;
    host.Create(example.info);
    host.SetTileInfo(planned);
    const TileInfo_V2_0 proposed = host.GetTileInfo();
    // A value that comes back is one that the operator left alone or one that it proposes itself:
    // equality can't tell a proposed kWindowTiles from the planned one.
    if (proposed.type == planned.type) types += example.name + " ";
    if (proposed.tile_axis == planned.tile_axis) axes += example.name + " ";
  }
  EXPECT_EQ(types, "AveragePool2D MaxPool2D ArgMax ArgMin LSTM Slice4D StridedSlice ");
  EXPECT_EQ(axes,
            "Activation Pow PRelu SquaredDifference ReduceMath ArgMax ArgMin TopK "
            "DetectionPostprocess CropAndResize BatchMatMul LSTM Fill Gather GatherElement "
            "Concatenation Split Reshape Slice4D StridedSlice ");
}

// A host may have written into the record that it got.
TEST(OperatorExamplesTest, ProposeTheirFusionWheneverAsked) {
  std::string silent;
  for (const OperatorExample& example : OperatorExamples()) {
    const CreatedOperator op(example.info.opcode, example.info.custom_opname, example.info);
    op->Initialize();
    constexpr int32_t kWritten = 99;
    // GetFusionInfo returns a reference, so this writes into the operator's own record. An
    // operator that sets the type on each call replaces the 99 when asked again; the silent ones
    // hand it back.
    op->GetFusionInfo().type = kWritten;
    if (op->GetFusionInfo().type == kWritten) silent += example.name + " ";
  }
  EXPECT_EQ(silent, "ArgMax ArgMin LSTM Slice4D StridedSlice ");
}

TEST(OperatorExamplesTest, SomeTellOfTheQuestionForAnActivation) {
  std::string telling, naming_it;
  for (const OperatorExample& example : OperatorExamples()) {
    KeptLog log(1);
    IsActivationSupported(example.info, ActivationFunctionType::RELU);
    const std::string lines = log.Take();
    if (!lines.empty()) telling += example.name + " ";
    // The 1 is the RELU of the question above, so this finds the operators that log which function
    // they were asked about.
    if (lines.ends_with("::IsActivationSupported:\nDEBUG: ActivationFunctionType: 1\n")) {
      naming_it += example.name + " ";
    }
  }
  EXPECT_EQ(telling,
            "Add CEIL Div Equal Floor Greater GreaterEqual Less LessEqual LogicalAnd LogicalNot "
            "LogicalOr Minimum NnLog NotEqual ROUND Sub AveragePool2D MaxPool2D L2Normalization "
            "Gather GatherBytes GatherElement ");
  EXPECT_EQ(naming_it, "AveragePool2D MaxPool2D ");
}

// The example's name becomes part of the test's name, so gtest needs it to be unique and made of
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(All, EveryOperatorTest, testing::ValuesIn(OperatorExamples()),
                         [](const auto& info) { return info.param.name; });

TEST(OperatorExamplesTest, NoClassIsLeftOut) {
  std::set<std::string> missing;
  for (const auto& [opcode, name] : RegisteredOperators()) missing.insert(name);
  for (const OperatorExample& example : OperatorExamples()) {
    const OpContent* shown =
        RegisterationTable::Find(example.info.opcode, example.info.custom_opname);
    ASSERT_NE(shown, nullptr) << example.name;
    // Its class may serve other operators, too.
    for (const OpContent& entry : RegisterationTable::GetTable()) {
      // Entries with the same creator belong to one class, so a single example strikes all of that
      // class's operators off the list.
      if (entry.creator == shown->creator) missing.erase(OperatorName(entry.opcode, entry.name));
    }
  }
  EXPECT_THAT(missing, testing::IsEmpty()) << "each class wants a row in operator_examples.cpp";
}

}  // namespace
}  // namespace brivon::zelk::ops::test
