// Driving operators through buffers, on an operator of the test's own.
#include "zelk/op_api_v2.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstddef>
#include <deque>
#include <functional>
#include <tuple>
#include <type_traits>

#include "framework/registration.h"
#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

// Calls the buffer-taking entry points as a host does: arguments are serialized, handed over with
// a context and an operator id, and the answers are deserialized again. The operator behind them
// computes its answers from its arguments, so a value lost on the way shows in the result. The
// fixture holds the log, a host, a serializer and the memory that operators are built in. Operator
// and tests also share two globals, a tiled layer info and a callback, which live longer than a
// single test.
constexpr int kOpcode = 30001;

struct Layer : TiledLayerInfoBase {};
// A static object, though GetTiledLayerInfo hands it out in a unique_ptr. Whoever receives that
// pointer has to release it, since this object must not be deleted.
Layer layer;

std::function<void()> while_generating;  // what the host does while an operator maps its memory

// Shows in its answers what it was given.
class Echo : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;
  static bool IsSupported(const ZelkOpInfo_V2_0&, std::string& reason) {
    reason = "twenty characters!!!";
    return false;
  }
  static bool IsActivationSupported(ActivationFunctionType activation) {
    return activation == ActivationFunctionType::RELU6;
  }
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0& info) {
    return info.inputs.size() == 1;
  }
  // Swaps the first two shapes, so the answer can't be mistaken for the unchanged input.
  std::vector<Shape_V2_0> GetInputShapePreferPitch(const std::vector<Shape_V2_0>& s) override {
    return {s[1], s[0]};
  }
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override {
    return shapes.size() == 1;
  }
  std::vector<std::unique_ptr<TiledLayerInfoBase>> GetTiledLayerInfo(
      const std::vector<ShapeOffset>& tiles, bool flag) override {
    layer.value0 = static_cast<int32_t>(tiles.size());
    layer.value1 = flag;
    std::vector<std::unique_ptr<TiledLayerInfoBase>> result;
    result.emplace_back(&layer);
    return result;
  }
  uint32_t GetComputeCycle(const TileJob_V2_0& job) override { return job.vec_tile_id.at(0); }
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents*, BatchEvents*,
                  const TileJob_V2_0& job) override {
    // Runs before the job is looked at. If a nested call replaced this job with its own, the check
    // of the outputs below would see the wrong one.
    if (while_generating) while_generating();
    return clinfo.batch() != nullptr && job.outputs.size() == 1;
  }
};
const ZelkOpRegistry<Echo> registry(kOpcode);

Shape_V2_0 MakeShape(std::vector<uint32_t> dims) { return {{std::move(dims)}}; }

class OpApiV2Test : public testing::Test {
 protected:
  KeptLog log_{2};
  Host host_;
  flatbuf::ZelkOpSerializer serializer_;
  std::deque<std::vector<std::max_align_t>> memory_;
  // Rounds up to whole max_align_t elements, which also aligns the block: with 16-byte elements a
  // request of 40 bytes gets 40 / 16 + 1 = 3. The blocks live as long as the fixture, so tests
  // destroy the contexts they fill from here before they end.
  OperatorAllocator allocator_ = [this](unsigned long size) -> void* {
    return memory_.emplace_back(size / sizeof(std::max_align_t) + 1).data();
  };
};

TEST_F(OpApiV2Test, HostsLearnTheVersionAndTheOperators) {
  uint32_t version = 0;
  OpApiV2_getVersion(&version);
  EXPECT_EQ(version, 251205u);
  flatbuf::ZelkOpSerializer* serializer = nullptr;
  unsigned char* list = nullptr;
  ASSERT_TRUE(OpApiV2_createOpSerializer(&serializer));
  ASSERT_TRUE(OpApiV2_getZelkOpList(serializer, &list));
  EXPECT_THAT(serializer->DeserializeOpList(list),
              testing::Contains(std::make_tuple(kOpcode, "", "2_0")));
  EXPECT_TRUE(OpApiV2_destroyOpSerializer(serializer));
}

TEST_F(OpApiV2Test, ReasonsAreCutToTheHostsBuffer) {
  unsigned char* info = serializer_.SerializeZelkOpInfo(Describe(kOpcode, {}, {}));
  char reason[9] = "????????";
  // A length of 0 leaves the buffer untouched, without even a terminator.
  EXPECT_FALSE(OpApiV2_isSupportedOpFn(info, reason, 0));
  EXPECT_STREQ(reason, "????????");
  EXPECT_FALSE(OpApiV2_isSupportedOpFn(info, reason, 8));
  // Of the 8 bytes offered one goes to the terminator, leaving 7 characters: the word and the
  // space.
  EXPECT_STREQ(reason, "twenty ");
}

TEST_F(OpApiV2Test, CapabilityQueriesReachTheOperator) {
  unsigned char* info = serializer_.SerializeZelkOpInfo(Describe(kOpcode, {Tensor_V2_0{}}, {}));
  // Has one input as well, so its false answer below comes from the unserved opcode and not from
  // the input count.
  unsigned char* unknown = serializer_.SerializeZelkOpInfo(Describe(31000, {Tensor_V2_0{}}, {}));
  EXPECT_TRUE(OpApiV2_isActivationSupportedFn(info, 3));
  EXPECT_FALSE(OpApiV2_isActivationSupportedFn(info, 1));
  EXPECT_TRUE(OpApiV2_isDynamicShapeSupportedFn(info));
  EXPECT_FALSE(OpApiV2_isHighAddrSupportedFn(info));
  EXPECT_FALSE(OpApiV2_isDynamicShapeSupportedFn(unknown));
}

TEST_F(OpApiV2Test, PlanningCallsReachTheOperator) {
  host_.Create(Describe(kOpcode, {MakeTensor(TensorDataType::Int8, {2, 3})}, {}));
  ZelkContext* context = host_.context();
  // Reused for each answer, so a buffer is deserialized before the next call overwrites the
  // pointer.
  unsigned char* buffer = nullptr;

  const std::vector<Shape_V2_0> shapes = {MakeShape({1}), MakeShape({2})};
  unsigned char* two = serializer_.SerializeShapes(shapes);
  ASSERT_TRUE(OpApiV2_getInputShapePreferPitch(context, 0, two, &buffer));
  EXPECT_EQ(serializer_.DeserializeShapes(buffer)[0].dims, shapes[1].dims);
  ASSERT_TRUE(OpApiV2_getOutputShapePreferPitch(context, 0, two, &buffer));
  EXPECT_EQ(serializer_.DeserializeShapes(buffer)[0].dims, shapes[0].dims);
  EXPECT_FALSE(host_.RequestInternalMemory(shapes));
  EXPECT_TRUE(host_.RequestInternalMemory({shapes[0]}));

  TileInfo_V2_0 tile_info;
  tile_info.type = 2;
  ASSERT_TRUE(OpApiV2_setTileInfo(context, 0, serializer_.SerializeTileInfo(tile_info)));
  EXPECT_EQ(host_.GetTileInfo().type, 2);
  EXPECT_TRUE(host_.GetFusionInfo().io_to_l1);

  ASSERT_TRUE(OpApiV2_getZelkOpInfo(context, 0, &buffer));
  ZelkOpInfo_V2_0 info = serializer_.DeserializeZelkOpInfo(buffer);
  EXPECT_EQ(info.inputs.at(0).shape.DebugStr(), "2x3");

  ASSERT_TRUE(OpApiV2_getTiledLayerInfo(context, 0, serializer_.SerializeShapeOffsets({{}, {}}),
                                        true, &buffer));
  EXPECT_EQ(layer.value0, 2);
  EXPECT_EQ(layer.value1, 1);
  // The buffer carries the address of the layer info, so the unique_ptr made here points at the
  // static object itself.
  std::vector<std::unique_ptr<TiledLayerInfoBase>> infos =
      serializer_.DeserializeTiledLayerInfos(buffer);
  // Releasing is more than a way to compare: the vector would otherwise delete the static layer at
  // the end of the test.
  EXPECT_EQ(infos.at(0).release(), &layer);

  std::vector<uint32_t> layers = {1, 2};
  EXPECT_TRUE(OpApiV2_setLayerList(context, 0, &layers));
  const char* base_version = nullptr;
  EXPECT_TRUE(OpApiV2_getOpBaseVersion(context, 0, &base_version));
  EXPECT_STRNE(base_version, "");
}

TEST_F(OpApiV2Test, ADescriptionComesBackWithTheHostsOwnAddresses) {
  const std::vector<int32_t> constant = {7};
  ZelkOpInfo_V2_0 info =
      Describe(kOpcode, {MakeConstant(TensorDataType::Int32, {1}, constant)}, {});
  info.custom_option = "{}";
  info.custom_option_size = 3;
  ZelkContext* context = nullptr;
  ASSERT_TRUE(OpApiV2_createZelkOp(kOpcode, "", serializer_.SerializeZelkOpInfo(info), nullptr,
                                   &context, 0, &allocator_));
  for (int asked = 0; asked < 2; ++asked) {
    unsigned char* buffer = nullptr;
    ASSERT_TRUE(OpApiV2_getZelkOpInfo(context, 0, &buffer));
    const ZelkOpInfo_V2_0 returned = serializer_.DeserializeZelkOpInfo(buffer);
    // Compares addresses, not text, so a copy with equal contents would fail here.
    EXPECT_EQ(static_cast<const void*>(returned.custom_option), info.custom_option);
    EXPECT_EQ(returned.custom_option_size, 3u);
    EXPECT_EQ(returned.inputs.at(0).data, constant.data());
  }
  OpApiV2_destroyContext(context);
}

TEST_F(OpApiV2Test, GenerationCallsReachTheOperator) {
  host_.Create(Describe(kOpcode, {}, {}));
  TileJob_V2_0 job;
  job.vec_tile_id = {42};
  uint32_t cycles = 0;
  EXPECT_TRUE(
      OpApiV2_getComputeCycle(host_.context(), 0, serializer_.SerializeTileJob(job), &cycles));
  EXPECT_EQ(cycles, 42u);
  EXPECT_EQ(host_.Generate(job), "refused");
  job.outputs.resize(1);
  EXPECT_EQ(host_.Generate(job), "");
}

TEST_F(OpApiV2Test, AHostMayCallBackWhileATileIsGenerated) {
  host_.Create(Describe(kOpcode, {}, {}));
  // The outer job has one output and no tile id, the other a tile id and no output. Mixing them up
  // would fail either the cycle count or the outer generation.
  TileJob_V2_0 job, other;
  job.outputs.resize(1);
  other.vec_tile_id = {42};
  while_generating = [&] {
    uint32_t cycles = 0;
    OpApiV2_getComputeCycle(host_.context(), 0, serializer_.SerializeTileJob(other), &cycles);
    EXPECT_EQ(cycles, 42u);
  };
  EXPECT_EQ(host_.Generate(job), "");
  // The callback refers to locals of this test and has to go before they do, or a later GenKernels
  // would use them after their end.
  while_generating = nullptr;
}

TEST_F(OpApiV2Test, AHandleThatCantBeRetainedStaysTheHosts) {
  host_.Create(Describe(kOpcode, {}, {}));
  TileJob_V2_0 job;
  job.outputs.resize(1);
  for (const char* retain :
       {"clRetainContext", "clRetainCommandQueue", "clRetainDevice", "clRetainBatchVLX"}) {
    // Refuses just the next such call, so the first Generate fails and the second goes through
    // with the same host handles. That second success shows that the failed attempt didn't give up
    // references the host still needs.
    zelk_platform::RefuseNext(retain, CL_OUT_OF_RESOURCES);
    EXPECT_EQ(host_.Generate(job), "refused") << retain;
    EXPECT_THAT(log_.TakeLines(),
                testing::ElementsAre(testing::HasSubstr("can't be retained, err: -5")));
    EXPECT_EQ(host_.Generate(job), "") << retain;
  }
}

// Calls it with so many pointers, which lead nowhere; the others are null, so it has to fail.
template <class Answer, class... Arguments>
void CallWithPointers(size_t count, Answer (*entry_point)(Arguments...)) {
  // One address serves for each non-null pointer, whatever its type. Nothing meaningful lies
  // there, so an entry point has to check its other pointers before it reads through this one.
  static std::max_align_t nowhere;
  // The value passed in serves only to deduce the type. Pointers use up the count, other arguments
  // don't.
  const auto make = [&]<class Argument>(Argument) -> Argument {
    if constexpr (std::is_pointer_v<Argument>) {
      // With a count of 1 and the parameters context, id, buffer, the context gets the address and
      // the count drops to 0, the id becomes 0, and the buffer stays null.
      return count == 0 ? nullptr : (--count, static_cast<Argument>(static_cast<void*>(&nowhere)));
    }
    return {};
  };
  // The braces matter: they fix evaluation from left to right, so the count is spent on the
  // leading pointers. Among ordinary call arguments the order would be unspecified.
  const std::tuple<Arguments...> arguments{make(Arguments{})...};
  if constexpr (std::is_void_v<Answer>) {
    std::apply(entry_point, arguments);
  } else {
    EXPECT_FALSE(std::apply(entry_point, arguments));
  }
}

TEST_F(OpApiV2Test, TheFirstNullArgumentIsNamed) {
  const auto check = [&](const std::string& name, auto* entry_point,
                         const std::vector<std::string>& pointers) {
    SCOPED_TRACE(name);
    // Round i fills the first i pointers, so pointers[i] is the first required one that is
    // missing. An optional pointer takes a round too: the third of OpApiV2_createZelkOp is the
    // delegate, so zelkContextHdl is expected both with it null and with it filled, and is listed
    // twice.
    for (size_t i = 0; i < pointers.size(); ++i) {
      CallWithPointers(i, entry_point);
      EXPECT_THAT(log_.TakeLines(), testing::ElementsAre("ERROR: " + name + " fail. " +
                                                         pointers[i] + " is nullptr."));
    }
  };
#define CHECK_POINTERS(name, ...) check(#name, name, {__VA_ARGS__})
  CHECK_POINTERS(OpApiV2_getVersion, "version");
  CHECK_POINTERS(OpApiV2_isSupportedOpFn, "bufZelkOpInfo", "errMsg");
  CHECK_POINTERS(OpApiV2_isActivationSupportedFn, "bufZelkOpInfo");
  CHECK_POINTERS(OpApiV2_isDynamicShapeSupportedFn, "bufZelkOpInfo");
  CHECK_POINTERS(OpApiV2_isHighAddrSupportedFn, "bufZelkOpInfo");
  CHECK_POINTERS(OpApiV2_createOpSerializer, "opSerializerHdl");
  CHECK_POINTERS(OpApiV2_destroyOpSerializer, "opSerializerHdl");
  CHECK_POINTERS(OpApiV2_getZelkOpList, "opSerializerHdl", "bufOpList");
  // It does without a delegate.
  CHECK_POINTERS(OpApiV2_createZelkOp, "name", "bufZelkOpInfo", "zelkContextHdl", "zelkContextHdl",
                 "allocator");
  CHECK_POINTERS(OpApiV2_destroyContext, "zelkContextPtr");
  CHECK_POINTERS(OpApiV2_initialize, "zelkContextPtr");
  CHECK_POINTERS(OpApiV2_getFusionInfo, "zelkContextPtr", "bufFusionInfo");
  CHECK_POINTERS(OpApiV2_getTileInfo, "zelkContextPtr", "bufTileInfo");
  CHECK_POINTERS(OpApiV2_getInputShapePreferPitch, "zelkContextPtr", "bufShapes", "bufPreferPitch");
  CHECK_POINTERS(OpApiV2_getOutputShapeOffset, "zelkContextPtr", "bufInputShapeOffset",
                 "bufOutputShapeOffset");
  CHECK_POINTERS(OpApiV2_getOutputShapePreferPitch, "zelkContextPtr", "bufShapes",
                 "bufPreferPitchs");
  CHECK_POINTERS(OpApiV2_requestInternalMemory, "zelkContextPtr", "bufInputShape");
  CHECK_POINTERS(OpApiV2_getZelkOpInfo, "zelkContextPtr", "bufZelkOpInfo");
  CHECK_POINTERS(OpApiV2_setTileInfo, "zelkContextPtr", "bufTileInfo");
  CHECK_POINTERS(OpApiV2_getInputShapeOffset, "zelkContextPtr", "bufOutputShapeOffset",
                 "bufInputShapeOffset");
  CHECK_POINTERS(OpApiV2_getTiledLayerInfo, "zelkContextPtr", "bufTileShapeOffset",
                 "bufTiledLayerInfo");
  CHECK_POINTERS(OpApiV2_setLayerList, "zelkContextPtr", "hdlLayerList");
  CHECK_POINTERS(OpApiV2_getOpBaseVersion, "zelkContextPtr", "opBaseVersion");
  CHECK_POINTERS(OpApiV2_getComputeCycle, "zelkContextPtr", "bufTileJob", "computeCycle");
  CHECK_POINTERS(OpApiV2_genKernels, "zelkContextPtr", "bufOpenclInfo", "waitEventsHdl",
                 "eventsHdl", "bufTileJob");
#undef CHECK_POINTERS
}

TEST_F(OpApiV2Test, AnOpcodeWithoutOperatorIsReportedAndItsIdStaysUnknown) {
  ReshapeOptions reshape;
  reshape.mNewShape = {1, 2};
  ZelkContext* context = nullptr;
  OperatorAllocator allocator = [](unsigned long) -> void* { return nullptr; };
  unsigned char* info = serializer_.SerializeZelkOpInfo(Describe(31000, {}, {}, &reshape));
  // An opcode without operator still counts as success: the context is made, but id 7 stays empty,
  // as the next call finds.
  EXPECT_TRUE(OpApiV2_createZelkOp(31000, "", info, nullptr, &context, 7, &allocator));
  EXPECT_FALSE(OpApiV2_initialize(context, 7));
  EXPECT_THAT(log_.TakeLines(),
              testing::ElementsAre("ERROR: OpApiV2_createZelkOp: no operator serves opcode 31000 ",
                                   "ERROR: OpApiV2_initialize fail. The context has no op 7."));
  info = serializer_.SerializeZelkOpInfo(Describe(kOpcode, {}, {}, &reshape));
  // Here an operator exists but gets no memory, which does fail. The context from the first call
  // survives and still has to be destroyed.
  EXPECT_FALSE(OpApiV2_createZelkOp(kOpcode, "", info, nullptr, &context, 7, &allocator));
  EXPECT_TRUE(OpApiV2_destroyContext(context));
  context = nullptr;
  EXPECT_FALSE(OpApiV2_createZelkOp(kOpcode, "", info, nullptr, &context, 7, &allocator));
  EXPECT_EQ(context, nullptr);
}

TEST_F(OpApiV2Test, AnAllocatorMayCreateAnOperatorOfItsOwn) {
  unsigned char* info = serializer_.SerializeZelkOpInfo(Describe(kOpcode, {}, {}));
  for (const bool has_memory : {true, false}) {
    ZelkContext* context = nullptr;
    // Creates operator 1 in the same context while operator 0 is still being created. The inner
    // call uses the fixture's allocator, or it would recurse into this one.
    OperatorAllocator nesting = [&](unsigned long size) {
      EXPECT_TRUE(OpApiV2_createZelkOp(kOpcode, "", info, nullptr, &context, 1, &allocator_));
      return has_memory ? allocator_(size) : nullptr;
    };
    // If the outer allocation gives null, operator 0 is missing, but operator 1 and the context
    // that holds it stay.
    EXPECT_EQ(OpApiV2_createZelkOp(kOpcode, "", info, nullptr, &context, 0, &nesting), has_memory);
    EXPECT_EQ(OpApiV2_initialize(context, 0), has_memory);
    EXPECT_TRUE(OpApiV2_initialize(context, 1));
    EXPECT_TRUE(OpApiV2_destroyContext(context));
  }
}

TEST_F(OpApiV2Test, AHostMayAskTheContextWhileItIsDestroyed) {
  struct Asking : MemDelegate {
    std::function<void()> ask;
  };
  unsigned char* info = serializer_.SerializeZelkOpInfo(Describe(kOpcode, {}, {}));
  ZelkContext* context = nullptr;
  std::vector<int> left;  // how many operators the context holds when each of them goes
  for (uint32_t id = 0; id < 3; ++id) {
    auto* asking = new Asking;
    asking->ask = [&] {
      left.push_back(0);
      // Each initialize that returns true adds one, so the sum is the number of ids the context
      // still answers for.
      for (uint32_t other = 0; other < 3; ++other)
        left.back() += OpApiV2_initialize(context, other);
    };
    // The handle only knows MemDelegate, so the deleter casts back to Asking, which destroys the
    // callback too. Creation has to take the handle over: if it stayed in this variable, the
    // deleter would run at the end of each round and add counts too early.
    MemDelegateHandle delegate(asking, [](MemDelegate* going) {
      static_cast<Asking*>(going)->ask();
      delete static_cast<Asking*>(going);
    });
    EXPECT_TRUE(OpApiV2_createZelkOp(kOpcode, "", info, &delegate, &context, id, &allocator_));
  }
  EXPECT_TRUE(OpApiV2_destroyContext(context));
  EXPECT_THAT(left, testing::ElementsAre(2, 1, 0));
}

TEST_F(OpApiV2Test, ATakenIdKeepsItsOperator) {
  host_.Create(Describe(kOpcode, {}, {}));
  std::vector<std::max_align_t> memory(sizeof(Echo));
  OperatorAllocator allocator = [&](unsigned long) { return memory.data(); };
  ZelkContext* context = host_.context();
  unsigned char* other = serializer_.SerializeZelkOpInfo(Describe(kOpcode, {Tensor_V2_0{}}, {}));
  // Returns true although nothing is replaced; the log line is what tells of it.
  EXPECT_TRUE(OpApiV2_createZelkOp(kOpcode, "", other, nullptr, &context, 0, &allocator));
  EXPECT_THAT(
      log_.TakeLines(),
      testing::ElementsAre("ERROR: OpApiV2_createZelkOp: id 0 is taken and keeps its operator"));
  unsigned char* buffer = nullptr;
  ASSERT_TRUE(OpApiV2_getZelkOpInfo(context, 0, &buffer));
  // The second description has one input and the first has none, so an empty list shows whose
  // operator id 0 still is.
  EXPECT_TRUE(serializer_.DeserializeZelkOpInfo(buffer).inputs.empty());
}

}  // namespace
}  // namespace brivon::zelk::ops::test
