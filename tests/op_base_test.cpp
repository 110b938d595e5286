// The operator base, the registration table and the first-version calls, on an operator of the
// test's own.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "framework/custom_options.h"
#include "framework/registration.h"
#include "tests/kept_log.h"
#include "zelk/op_api.h"

namespace brivon::zelk::ops {
namespace {

// Tests what an operator inherits from its base, how registered operators are found and created,
// and how their descriptions and options are kept. A small operator counts its living instances
// and opens inherited members to the tests. The fixture builds it in malloc'ed blocks and gives it
// a delegate whose memory interface writes each allocation and mapping down as text, so a test
// compares whole calls as strings. Handles must go before the fixture, which frees the blocks.
constexpr int kOpcode = 30000;
int living = 0;

// The using-declarations at the end make inherited members public here; tests reach them by
// casting the operator in the handle to Probe.
class Probe : public ZelkOpBase {
 public:
  Probe(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ZelkOpBase(info, std::move(delegate)) {
    ++living;
  }
  ~Probe() override { --living; }
  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    if (info.inputs.size() != 1) reason = "one input";
    return info.inputs.size() == 1;
  }
  bool GenKernels(const OpenCLInfo_V2_0&, BatchEvents*, BatchEvents*,
                  const TileJob_V2_0&) override {
    return true;
  }

  using ZelkOpBase::custom_options;
  using ZelkOpBase::GetJobName;
  using ZelkOpBase::GetMemoryObject;
  using ZelkOpBase::RequestMemory;
};

const ZelkOpRegistry<Probe> registry(kOpcode);
// The same class serves a second key, the custom opcode together with a name. Some tests write
// that opcode as 32.
const ZelkOpRegistry<Probe> custom_registry(kCustomOpcode, "PROBE");

class RecordingMemory : public HostMemoryInterface {
 public:
  uint64_t AllocateMemory(uint32_t layer_id, int32_t size, std::pair<int32_t, int32_t> range,
                          MemoryType type, MemoryMode mode, std::string name,
                          uint32_t reserved) override {
    calls << "allocate " << layer_id << " " << size << " " << range.first << "-" << range.second
          << " " << type << " " << mode << " " << name << " " << reserved << ";";
    return 77;
  }
  // Prints the offset as signed, so one that wrapped around would show as negative.
  MemoryObject MapMemoryObject(uint64_t memhdl, uint64_t byte_offset) override {
    calls << "map " << memhdl << "+" << static_cast<int64_t>(byte_offset) << ";";
    return {kL2Memory, 0, 0, nullptr, nullptr};
  }
  void* AddProprietaryConstTensor(uint32_t, int32_t, std::string) override { return nullptr; }

  std::ostringstream calls;
};

class OpBaseTest : public testing::Test {
 protected:
  // Frees the operators' memory, which their handles leave alone. Those handles are locals of the
  // tests, so the operators are gone by now.
  ~OpBaseTest() override {
    for (void* memory : blocks_) std::free(memory);
  }

  MemDelegateHandle Delegate(std::vector<uint32_t> layers = {}) {
    return {new MemDelegate{&memory_, 5, std::move(layers)}, [](MemDelegate* d) { delete d; }};
  }
  // A handle that holds nothing. Creation accepts it, unlike a null pointer in place of the
  // handle.
  static MemDelegateHandle NoDelegate() { return {nullptr, nullptr}; }

  static ZelkOpInfo_V2_0 Description() {
    ZelkOpInfo_V2_0 info;
    info.opcode = kOpcode;
    info.inputs.resize(1);
    info.inputs[0].shape.dims = {1, 8, 8, 4};
    info.outputs = info.inputs;
    return info;
  }

  // The delegate comes by value and is lent by address: creation takes it over, and if nothing is
  // created it dies here. The returned handle uses Destroy and not delete, as the memory came from
  // the allocator.
  OperatorHandle Create(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate) {
    OperatorHandle op(nullptr, ZelkOpBase::Destroy);
    CreateZelkOp(info.opcode, info.custom_opname, info, &delegate, &op, allocator_);
    return op;
  }

  test::KeptLog log_{2};
  RecordingMemory memory_;
  std::vector<void*> blocks_;
  OperatorAllocator allocator_ = [this](unsigned long size) {
    EXPECT_EQ(size, sizeof(Probe));
    return blocks_.emplace_back(std::malloc(size));
  };
};

TEST_F(OpBaseTest, FirstVersionCallsListAskAndCreate) {
  GetZelkOpList(nullptr);
  EXPECT_EQ(log_.TakeLines().size(), 1u);
  std::vector<std::tuple<int, std::string, std::string>> list;
  GetZelkOpList(&list);
  EXPECT_THAT(list, testing::Contains(std::make_tuple(kOpcode, "", "2_0")));
  EXPECT_THAT(list, testing::Contains(std::make_tuple(32, "PROBE", "2_0")));

  ZelkOpInfo_V2_0 info = Description();
  std::string reason;
  EXPECT_TRUE(IsSupportedOp(info, reason));
  EXPECT_FALSE(IsActivationSupported(info, ActivationFunctionType::RELU));
  EXPECT_FALSE(IsDynamicShapeSupported(info));
  info.inputs.clear();
  EXPECT_FALSE(IsSupportedOp(info, reason));
  EXPECT_EQ(reason, "one input");

  OperatorHandle op = Create(Description(), Delegate());
  ASSERT_NE(op, nullptr);
  EXPECT_EQ(living, 1);
  EXPECT_EQ(op->GetFusionInfo().op_info.opcode, kOpcode);
  op.reset();
  EXPECT_EQ(living, 0);
}

TEST_F(OpBaseTest, CustomOperatorsAreFoundByTheirExactName) {
  ZelkOpInfo_V2_0 info = Description();
  info.opcode = kCustomOpcode;
  info.custom_opname = "PROBE";
  EXPECT_NE(Create(info, Delegate()), nullptr);
  info.custom_opname = "probe";
  MemDelegateHandle delegate = Delegate();
  OperatorHandle op(nullptr, ZelkOpBase::Destroy);
  CreateZelkOp(32, "probe", info, &delegate, &op, allocator_);
  EXPECT_EQ(op, nullptr);
  EXPECT_NE(delegate, nullptr);
}

TEST_F(OpBaseTest, TheFirstRegistrationOfAPairStays) {
  const size_t before = RegisterationTable::GetTable().size();
  ZelkOpRegistry<Probe> again(kOpcode);
  EXPECT_EQ(RegisterationTable::GetTable().size(), before);
}

TEST_F(OpBaseTest, WithoutMemoryNothingIsCreatedAndTheHostKeepsItsHandles) {
  // An empty function and one that returns null have to fail alike, each with a single log line.
  const OperatorAllocator allocators[] = {nullptr, [](unsigned long) -> void* { return nullptr; }};
  for (const OperatorAllocator& allocator : allocators) {
    OperatorHandle op = Create(Description(), Delegate());
    ZelkOpBase* kept = op.get();
    MemDelegateHandle delegate = Delegate();
    CreateZelkOp(kOpcode, "", Description(), &delegate, &op, allocator);
    // The handle already held an operator, which a failed creation must neither replace nor
    // destroy.
    EXPECT_EQ(op.get(), kept);
    EXPECT_NE(delegate, nullptr);
    EXPECT_EQ(log_.TakeLines().size(), 1u);
  }
}

TEST_F(OpBaseTest, WithoutADelegateOrAPlaceNothingIsCreated) {
  MemDelegateHandle delegate = Delegate();
  OperatorHandle op(nullptr, ZelkOpBase::Destroy);
  CreateZelkOp(kOpcode, "", Description(), nullptr, &op, allocator_);
  CreateZelkOp(kOpcode, "", Description(), &delegate, nullptr, allocator_);
  EXPECT_EQ(op, nullptr);
  EXPECT_NE(delegate, nullptr);
  EXPECT_EQ(log_.TakeLines().size(), 2u);
}

TEST_F(OpBaseTest, JobNameTellsLayerAndTile) {
  OperatorHandle op = Create(Description(), Delegate());
  auto& probe = static_cast<Probe&>(*op);
  TileJob_V2_0 job;
  EXPECT_EQ(probe.GetJobName("", job), "_L5_Q0");
  job.vec_tile_id = {0, 1, 2};
  job.vec_tile_cnt = {1, 2, 4};
  // The tile ids count like digits, the last one fastest: (0 * 2 + 1) * 4 + 2 = 6. Letters turn to
  // lower case, and 5 is the delegate's layer.
  EXPECT_EQ(probe.GetJobName("Mul_Kernel", job), "mul_kernel_L5_Q6");
  job.vec_tile_cnt = {1, 2};
  // One count is missing for the three ids; the expected 3 equals their sum, 0 + 1 + 2.
  EXPECT_EQ(probe.GetJobName("x", job), "x_L5_Q3");
}

TEST_F(OpBaseTest, MemoryIsMappedAtTheTilesByteOffset) {
  OperatorHandle op = Create(Description(), Delegate());
  TileTensorInfo_V2_0 operand;
  operand.memhdl = 9;
  operand.offset.offsets = {0, 0, 2, 3};
  operand.pitch.dims = {1, 4, 8, 16};
  EXPECT_EQ(static_cast<Probe&>(*op).GetMemoryObject(operand, 2).memory_type, kL2Memory);
  // 2 steps of the last pitch, 16, plus 3 make 35 elements, which at 2 bytes each lie 70 bytes in.
  EXPECT_EQ(memory_.calls.str(), "map 9+70;");
  operand.offset.offsets = {1};
  operand.pitch.dims = {1, 0x7FFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF};  // more than 64 bits hold
  // The result isn't compared; the call just has to return, with a pitch product of about 2 to the
  // 93rd.
  static_cast<Probe&>(*op).GetMemoryObject(operand, 2);
}

TEST_F(OpBaseTest, MemoryRequestsNameTheLayersThatNeedIt) {
  // The range spans the listed layers and the operator's own layer 5: {7, 9} gives 5-9, {2, 4}
  // gives 2-5. Without use_range the list is ignored and the range is 5-5.
  const std::tuple<std::vector<uint32_t>, bool, std::string> cases[] = {
      {{7, 9}, true, "allocate 5 64 5-9 1 0 x 0;"},
      {{2, 4}, true, "allocate 5 64 2-5 1 0 x 0;"},
      {{2, 9}, false, "allocate 5 64 5-5 1 0 x 0;"},
  };
  for (const auto& [layers, use_range, call] : cases) {
    OperatorHandle op = Create(Description(), Delegate(layers));
    EXPECT_EQ(static_cast<Probe&>(*op).RequestMemory(64, 1, 0, use_range, "x"), 77u);
    EXPECT_EQ(memory_.calls.str(), call);
    memory_.calls.str("");
  }
}

TEST_F(OpBaseTest, WithoutADelegateThereIsNoMemory) {
  OperatorHandle op = Create(Description(), NoDelegate());
  ASSERT_NE(op, nullptr);
  auto& probe = static_cast<Probe&>(*op);
  EXPECT_EQ(probe.GetMemoryObject({}, 4).memory_type, kNoMemory);
  probe.SetLayerList({1, 9});
  // All bits set means no memory was given, as 0 could be taken for a handle.
  EXPECT_EQ(probe.RequestMemory(64, 1, 0, true, "x"), ~uint64_t{0});
  EXPECT_EQ(probe.GetJobName("x", {}), "x_L0_Q0");
}

TEST_F(OpBaseTest, OutputTilesFollowTheInputs) {
  OperatorHandle op = Create(Description(), Delegate());
  const ShapeOffset whole{Shape_V2_0{{{1, 8, 8, 4}}}, Offset_V2_0{{{0, 0, 0, 0}}}};
  // Half of the whole along the second dimension, starting at 4. As input and output have equal
  // shapes, a tile maps to itself in both directions.
  const ShapeOffset tile{Shape_V2_0{{{1, 4, 8, 4}}}, Offset_V2_0{{{0, 4, 0, 0}}}};
  for (const ShapeOffset& given : {whole, tile}) {
    for (const auto& answer :
         {op->GetOutputShapeOffset({given}), op->GetInputShapeOffset({given})}) {
      ASSERT_EQ(answer.size(), 1u);
      EXPECT_EQ(answer[0].first.dims, given.first.dims);
      EXPECT_EQ(answer[0].second.offsets, given.second.offsets);
    }
  }
  // Without an offset a tile begins at the start.
  EXPECT_EQ(op->GetInputShapeOffset({{tile.first, {}}}).at(0).first.dims, tile.first.dims);
  // A host that adds outer dimensions gets them back.
  for (const Shape_V2_0& longer : {Shape_V2_0{{{1, 1, 8, 8, 4}}}, Shape_V2_0{{{1, 1, 4, 8, 4}}}}) {
    EXPECT_EQ(op->GetOutputShapeOffset({{longer, {}}}).at(0).first.dims, longer.dims);
    EXPECT_EQ(op->GetInputShapeOffset({{longer, {}}}).at(0).first.dims, longer.dims);
  }
}

TEST_F(OpBaseTest, AnInputThatRepeatsIsAskedForWhereItLies) {
  using Dims = std::vector<uint32_t>;
  const Dims output = {2, 8, 8, 64}, tile = {1, 4, 8, 32}, offset = {1, 4, 0, 32};
  const struct {
    // shape and offset are what the second input is expected to be asked for; original_input stays
    // empty unless a case sets it.
    Dims input, shape, offset, original_input = {};
  } cases[] = {
      {output, tile, offset},
      {{1}, {1}, {0}},
      {{1}, {1}, {0}, {kDynamicDimension}},  // as the model left it
      {{64}, {32}, {32}},
      {{1, 8, 1, 64}, {1, 4, 1, 32}, {0, 4, 0, 32}},
      {{8, 1}, {8, 1}, {0, 0}},
      {{1, 2, 8, 8, 64}, tile, offset},
      {{3, 64}, tile, offset},  // doesn't broadcast
      {{2, 2, 8, 8, 64}, tile, offset},
  };
  // Dimensions are matched from the last one back. Where the input has 1 and the output more, it
  // repeats, so size 1 at offset 0 is asked for; elsewhere the tile's own values hold. For {8, 1}
  // against the output's last two, 8 and 64, that gives {8, 1} at {0, 0}. An input that doesn't
  // broadcast, or has more dimensions than the output, gets the output tile unchanged.
  for (const auto& c : cases) {
    ZelkOpInfo_V2_0 info = Description();
    info.inputs.resize(2);
    info.inputs[1].shape.dims = c.input;
    info.inputs[1].original_shape.dims = c.original_input;
    info.outputs[0].shape.dims = output;
    const std::vector<ShapeOffset> inputs =
        Create(info, Delegate())->GetInputShapeOffset({{{{tile}}, {{offset}}}});
    ASSERT_EQ(inputs.size(), 2u);
    EXPECT_EQ(inputs[1].first.dims, c.shape);
    EXPECT_EQ(inputs[1].second.offsets, c.offset);
  }
}

TEST_F(OpBaseTest, CustomOptionsAreReadInTheirOwnTypes) {
  ZelkOpInfo_V2_0 info = Description();
  info.opcode = kCustomOpcode;
  info.custom_opname = "PROBE";
  info.custom_option = R"({"flag": true, "count": 3, "ratio": 3.5, "all": 4294967295,
                           "large": 5000000000})";
  // Far less than the length of the text, yet the options are read in full.
  info.custom_option_size = 1;
  OperatorHandle op = Create(info, Delegate());
  const nlohmann::json& options = static_cast<Probe&>(*op).custom_options;

  bool flag = false;
  EXPECT_TRUE(ZelkOpBase::GetCustomOption(info, "flag", flag));
  EXPECT_TRUE(flag);
  EXPECT_FALSE(ZelkOpBase::GetCustomOption(info, "count", flag));
  EXPECT_TRUE(ZelkOpBase::IsCustomOptionExist(info, "count"));
  EXPECT_FALSE(ZelkOpBase::IsCustomOptionExist(info, "other"));

  int number = -1;
  float ratio = -1;
  EXPECT_TRUE(GetCustOpt(options, "count", number));
  EXPECT_EQ(number, 3);
  EXPECT_TRUE(GetCustOpt(options, "count", ratio));
  EXPECT_EQ(ratio, 3.0f);
  // A fraction, a bool and a missing key are refused for an int, and the variable keeps its
  // earlier 3.
  for (const char* key : {"ratio", "flag", "other"}) {
    EXPECT_FALSE(GetCustOpt(options, key, number)) << key;
  }
  EXPECT_EQ(number, 3);
  EXPECT_TRUE(GetCustOpt(options, "all", number));
  // 4294967295 is 0xFFFFFFFF, whose 32 bits read as -1 in an int.
  EXPECT_EQ(number, -1);
  EXPECT_TRUE(GetCustOpt(options, "large", number));
  // 5000000000 is 0x12A05F200; the low 32 bits remain.
  EXPECT_EQ(number, 0x2A05F200);
  EXPECT_FALSE(GetCustOpt(options, "flag", ratio));
}

TEST_F(OpBaseTest, TheHostsOptionTextMayGo) {
  const std::string given = R"({"flag": true})";
  for (const int opcode : {kCustomOpcode, kOpcode}) {
    std::string text = given;
    ZelkOpInfo_V2_0 info = Description();
    info.opcode = opcode;
    info.custom_opname = "PROBE";
    info.custom_option = text.c_str();
    info.custom_option_size = 1;
    OperatorHandle op = Create(info, Delegate());
    // Overwrites the host's text while the operator lives. An operator that had kept the pointer
    // instead of a copy would now show the # signs, whether its opcode is custom or not.
    text.assign(text.size(), '#');
    EXPECT_EQ(op->GetOpInfo().custom_option, given);
    EXPECT_EQ(op->GetFusionInfo().op_info.custom_option, given);
    bool flag = false;
    EXPECT_TRUE(ZelkOpBase::GetCustomOption(op->GetOpInfo(), "flag", flag));
  }
}

TEST_F(OpBaseTest, ADescriptionNeedntNameItsOperator) {
  for (const int opcode : {kCustomOpcode, kOpcode}) {
    std::string text = R"({"flag": true})";
    ZelkOpInfo_V2_0 info = Description();
    // Puts back the opcode of a fresh description, so the operator's identity comes from the
    // call's arguments alone. The name is kept just for the custom opcode.
    info.opcode = ZelkOpInfo_V2_0().opcode;
    info.custom_option = text.c_str();
    info.custom_option_size = 1;
    MemDelegateHandle delegate = Delegate();
    OperatorHandle op(nullptr, ZelkOpBase::Destroy);
    CreateZelkOp(opcode, "PROBE", info, &delegate, &op, allocator_);
    text.assign(text.size(), '#');
    EXPECT_EQ(op->GetOpInfo().opcode, opcode);
    EXPECT_EQ(op->GetOpInfo().custom_opname, opcode == kCustomOpcode ? "PROBE" : "");
    EXPECT_TRUE(ZelkOpBase::IsCustomOptionExist(op->GetOpInfo(), "flag"));
  }
}

TEST_F(OpBaseTest, NobodyReadsATextOfBuiltinOperators) {
  ZelkOpInfo_V2_0 info = Description();
  info.opcode = static_cast<int32_t>(BuiltinOperator::ADD);
  // An address that can't be read, so copying the text would crash the test. The operator's own
  // description gets an empty text, while the given one keeps the host's pointer.
  info.custom_option = reinterpret_cast<const char*>(1);
  info.custom_option_size = 1;
  MemDelegateHandle delegate = Delegate();
  OperatorHandle op(nullptr, ZelkOpBase::Destroy);
  CreateZelkOp(kOpcode, "", info, &delegate, &op, allocator_);
  EXPECT_STREQ(op->GetOpInfo().custom_option, "");
  EXPECT_EQ(op->GetGivenOpInfo().custom_option, info.custom_option);
}

TEST_F(OpBaseTest, MalformedCustomOptionsCountAsNone) {
  ZelkOpInfo_V2_0 info = Description();
  info.opcode = kCustomOpcode;
  info.custom_opname = "PROBE";
  info.custom_option = "{\"flag\": tru";
  info.custom_option_size = 1;
  OperatorHandle op = Create(info, Delegate());
  // Broken text doesn't prevent creation: the operator exists with null options, and one error
  // line is logged.
  EXPECT_TRUE(static_cast<Probe&>(*op).custom_options.json.is_null());
  EXPECT_THAT(log_.TakeLines(), testing::ElementsAre(testing::StartsWith("ERROR: ")));
  EXPECT_FALSE(ZelkOpBase::IsCustomOptionExist(info, "flag"));
}

}  // namespace
}  // namespace brivon::zelk::ops
