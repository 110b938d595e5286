/*
 * Checks how a reshape is accepted, planned and turned into commands. A tile becomes one plain
 * copy of bytes, no command at all if input and output are already the same memory, or a refusal
 * with a line in the log. Most tests drive a Host and compare the text of the commands it
 * generated, while KeptLog catches the messages and RefuseNext makes the device call fail. The
 * last test calls AddCopyBufferVLX directly, without a host.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "framework/log.h"
#include "platform/device_runtime.h"
#include "runtime/buffer_copy.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

TEST(ReshapeTest, ReasonsOfTheSupportCheck) {
  // The tensors made here differ in nothing but the zero point, so a refusal can only come from
  // the quantisation.
  const auto i8 = [](int32_t zero_point) { return MakeTensor(Type::Int8, {6}, 0.5f, zero_point); };
  Tensor_V2_0 no_scale = i8(0);
  no_scale.quant_params.scale.clear();
  const char* const other_quantisation =
      "Tensor A quant params is not equal to Tensor B quant params";
  // An empty reason means that the description is supported. Several cases break more than one
  // rule and so fix the order of the checks: 131073 elements against 6 also differ in total size,
  // yet the dimension is what gets reported, and Bfloat16 against Float32 is reported as an
  // unsupported type, not as a mismatch.
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{F32({1, 4, 4, 2})}, {F32({1, 32})}, ""},
      {{MakeTensor(Type::Double, {2})}, {MakeTensor(Type::Double, {2, 1})}, ""},
      {{F32({6}), F32({2})}, {F32({2, 3})}, "Input number(2) is not supported!"},
      {{F32({6})}, {}, "Output number(0) is not supported!"},
      {{F32({1, 1, 1, 1, 6})}, {F32({6})}, "Input shape dimension(5) is not supported!"},
      {{F32({6})}, {F32({})}, "Output shape dimension(0) is not supported!"},
      {{MakeTensor(Type::Bfloat16, {6})},
       {F32({6})},
       "Input data type(Bfloat16) is not supported!"},
      {{F32({6})}, {MakeTensor(Type::Invalid, {6})}, "Output data type() is not supported!"},
      {{F32({6})}, {i8(0)}, "Input data type is not equal to output data type"},
      {{F32({131073})}, {F32({6})}, "Dim 0 of Input 0(131073) is not between 1 and 131072"},
      {{F32({6})}, {F32({6, 0})}, "Dim 1 of Output 0(0) is not between 1 and 131072"},
      {{F32({2, 3})}, {F32({7})}, "Input Total Size is not equal to Output Total Size"},
      {{i8(0)}, {i8(1)}, other_quantisation},
      {{i8(0)}, {no_scale}, other_quantisation},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(RESHAPE, c.inputs, c.outputs)), c.reason);
  }
}

TEST(ReshapeTest, OpenSizesMayStayOpen) {
  Host host;
  host.Create(Describe(RESHAPE, {F32({kDynamicDimension, 4})}, {F32({kDynamicDimension, 2, 2})}));
  TileJob_V2_0 job = host.MakeJob(Tile{{{kDram, {3, 4}}}, {{kL1, {3, 2, 2}}}});
  // The job is made from a full tile first and loses its shapes, pitches and offsets afterwards,
  // so that the copy has to do without any of these lists.
  for (TileTensorInfo_V2_0* operand : {&job.inputs[0], &job.outputs[0]}) {
    operand->shape = operand->pitch = {};
    operand->offset = {};
  }
  EXPECT_THAT(host.Generate(job), testing::StartsWith("copy in0+0 -> out0+0 96 bytes"));
}

// The tests below share this description: 3x4 elements of type Double become a row of 12, which
// makes 12 * 8 = 96 bytes for a dense tile.
class ReshapeTileTest : public testing::Test {
 protected:
  ReshapeTileTest() {
    const auto tensor = [](Dims dims) { return MakeTensor(Type::Double, std::move(dims)); };
    host_.Create(Describe(RESHAPE, {tensor({3, 4})}, {tensor({12})}));
  }

  Host host_;
};

TEST_F(ReshapeTileTest, TheSmallerMemoryIsCopiedWhole) {
  EXPECT_EQ(host_.GetFusionInfo().type, 3);
  EXPECT_FALSE(host_.GetFusionInfo().io_to_l1);

  // The output has a pitch of 16 elements, thus 128 bytes, against the 96 of the input.
  const TileJob_V2_0 job = host_.MakeJob(Tile{{{kDram, {3, 4}}}, {{kL1, {12}, {16}}}});
  std::string bytes(96, '\0');
  // The bytes run from 1 to 96. None is zero, so the 32 zeros expected behind them show that the
  // copy stopped at the end of the input.
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i + 1);
  host_.Write(job.inputs[0].memhdl, bytes);
  EXPECT_EQ(host_.Generate(job), "copy in0+0 -> out0+0 96 bytes \"Reshape_L3_Q0\" after 0\n");
  EXPECT_EQ(host_.Read(job.outputs[0].memhdl, 128), bytes + std::string(32, '\0'));
  // The second command has to wait for the first one's event, hence "after 1" in place of "after
  // 0".
  host_.wait_events = host_.events;
  EXPECT_EQ(host_.Generate(job), "copy in0+0 -> out0+0 96 bytes \"Reshape_L3_Q1\" after 1\n");
}

TEST_F(ReshapeTileTest, NothingMovesWithinOneMemory) {
  TileJob_V2_0 job = host_.MakeJob(Tile{{{kDram, {3, 4}}}, {{kDram, {12}}}});
  // This real copy provides an event to wait for. With both operands in one memory afterwards,
  // Generate adds no command and has to hand that same event on.
  host_.Generate(job);
  host_.wait_events = host_.events;
  job.outputs[0].memhdl = job.inputs[0].memhdl;
  EXPECT_EQ(host_.Generate(job), "");
  ASSERT_EQ(host_.events.size(), 1u);  // what is done when the elements are there
  EXPECT_EQ(host_.events[0](), host_.wait_events[0]());

  TileJob_V2_0 nowhere = host_.MakeJob(Tile{{{kNoMemory, {3, 4}}}, {{kNoMemory, {12}}}});
  // The two handles are equal here as well, but a missing memory must not pass for one that is
  // shared: the copy is still attempted and fails with -38, CL_INVALID_MEM_OBJECT.
  nowhere.outputs[0].memhdl = nowhere.inputs[0].memhdl;
  EXPECT_DEATH(host_.Generate(nowhere), "AddCopyBufferVLX:, err: -38");

  // From element 1 on, the output overlaps the input without matching it, so the elements would
  // have to move.
  job.outputs[0].offset.offsets = {1};
  KeptLog log(4);
  EXPECT_EQ(host_.Generate(job), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Reshape::GenKernels: no copy moves a tile within its memory\n");
}

TEST_F(ReshapeTileTest, HostsThatWaitForAllTheirEventsKeepAShortList) {
  TileJob_V2_0 job = host_.MakeJob(Tile{{{kDram, {3, 4}}}, {{kDram, {12}}}});
  host_.Generate(job);
  host_.wait_events = host_.events;
  job.outputs[0].memhdl = job.inputs[0].memhdl;
  // Each round may add one event only: 1 from the copy and 12 from the rounds make 13. If Generate
  // handed back all it waited for, the list would double each time and reach 4096.
  for (int i = 0; i < 12; ++i) {
    host_.Generate(job);
    host_.wait_events.insert(host_.wait_events.end(), host_.events.begin(), host_.events.end());
  }
  EXPECT_EQ(host_.wait_events.size(), 13u);

  host_.keeps_one_list = true;
  host_.Generate(job);
  EXPECT_EQ(host_.events.size(), 1u);
}

TEST_F(ReshapeTileTest, TheWholeLogOfATile) {
  // The last two lists give the tile's position and the number of tiles, which the log shows as
  // "[1/2]".
  const TileJob_V2_0 job = host_.MakeJob(Tile{{{kDram, {3, 4}}}, {{kL1, {12}}}, {1}, {2}});
  KeptLog log(1);
  host_.Generate(job);
  EXPECT_EQ(log.Take(),
            "DEBUG: [VLX NN] Reshape::GenKernels: [1/2]\n"
            "DEBUG: Reshape::GenKernels: tilejob=" +
                TextOf(job) + "\nDEBUG: Reshape copy mem_size=96\n");
}

TEST_F(ReshapeTileTest, PaddingMovesOnlyWhereBothSidesHaveIt) {
  // A single copy works if the gaps lie at the same elements on both sides, or behind the last
  // one. Pitches of 2x3x5 and 6x5 agree, as either way a row begins every 5 elements. With 2x4x5
  // the fourth row begins at 20 instead of 15, and the tile is refused. In the last case a pitch
  // of 2x4 holds 8 elements, not the 12 of the whole tensor.
  const struct {
    Operand input, output;
    bool is_copied;
  } cases[] = {
      {{kDram, {1, 3, 4}, {2, 5, 4}}, {kDram, {12}, {16}}, true},  // nothing follows the padding
      {{kDram, {3, 4}, {3, 5}}, {kDram, {12}}, false},
      {{kDram, {12}}, {kDram, {3, 4}, {3, 5}}, false},
      {{kDram, {3, 4}, {3, 5}}, {kDram, {3, 4}, {3, 5}}, true},
      {{kDram, {3, 4}, {3, 5}}, {kDram, {4, 3}, {3, 5}}, false},
      {{kDram, {1, 3, 4}, {2, 3, 5}}, {kDram, {3, 4}, {3, 5}}, true},
      {{kDram, {2, 3, 4}, {2, 3, 5}}, {kDram, {6, 4}, {6, 5}}, true},
      {{kDram, {2, 3, 4}, {2, 4, 5}}, {kDram, {6, 4}, {6, 5}}, false},
      // In the memories of whole tensors, all of them is copied for each tile.
      {{kDram, {2, 3}, {3, 4}}, {kDram, {2, 3}, {12}}, true},
      {{kDram, {2, 3}, {2, 4}}, {kDram, {2, 3}, {12}}, false},
  };
  KeptLog log(4);
  for (const auto& c : cases) {
    const std::string text = host_.Generate(Tile{{c.input}, {c.output}});
    EXPECT_EQ(text.substr(0, 4), c.is_copied ? "copy" : "refu");
    EXPECT_EQ(log.Take(), c.is_copied ? ""
                                      : "ERROR: [VLX NN] Reshape::GenKernels: padding keeps the "
                                        "tile from moving in one piece\n");
  }
}

TEST_F(ReshapeTileTest, ACopyThatDidNotHappenIsReported) {
  const Tile tile{{{kDram, {3, 4}}}, {{kDram, {12}}}};
  // The statement of EXPECT_DEATH runs in a child process, so the refusal set up in it doesn't
  // carry over to the calls below.
  EXPECT_DEATH(
      {
        zelk_platform::RefuseNext("clBatchCopyBufferVLX", -5);
        host_.Generate(tile);
      },
      "FATAL: \\[VLX NN\\] Reshape::GenKernels: AddCopyBufferVLX:, err: -5");
  KeptLog log(4);
  // The device call now reports success without having appended anything. Generate must notice
  // this and not take the return code for a copy.
  zelk_platform::RefuseNext("clBatchCopyBufferVLX", CL_SUCCESS);
  EXPECT_EQ(host_.Generate(tile), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Reshape::GenKernels: the device runtime appended no copy\n");
}

TEST(AddCopyBufferTest, EventsAndNamesAreOptional) {
  OpenCLInfo_V2_0 clinfo = OpenDevice();
  const auto make_buffer = [&](const char* name) {
    cl::Buffer buffer(clCreateBuffer(clinfo.context(), 0, 8, nullptr, nullptr));
    zelk_platform::NameBuffer(buffer(), name);
    return buffer;
  };
  const cl::Buffer in = make_buffer("in"), out = make_buffer("out");
  const MemoryObject source{.global_mem = in()}, destination{.global_mem = out()};
  // Leaves only the size, the name, the waits and the event to vary, on two buffers of 8 bytes
  // each.
  const auto copy = [&](const BatchEvents* waits, cl::BatchEventVLX* event, uint64_t size,
                        const char* name) {
    return AddCopyBufferVLX(clinfo.batch, source, destination, waits, event, size, name);
  };
  BatchEvents waits;
  cl::BatchEventVLX event;
  EXPECT_EQ(copy(nullptr, nullptr, 8, ""), CL_SUCCESS);
  EXPECT_EQ(copy(&waits, &event, 7, "named"), CL_SUCCESS);
  // The event is copied into the list before the next call overwrites it, which lets the test
  // compare the old one with the new.
  waits = {event};
  EXPECT_EQ(copy(&waits, &event, 6, ""), CL_SUCCESS);
  EXPECT_NE(event(), waits[0]());
  EXPECT_EQ(zelk_platform::BatchText(clinfo.batch()),
            "copy in+0 -> out+0 8 bytes after 0\n"
            "copy in+0 -> out+0 7 bytes \"named\" after 0\n"
            "copy in+0 -> out+0 6 bytes after 1\n");

  const cl_batch_event_vlx last = event();
  testing::internal::CaptureStdout();
  // Cut to 32 bits this would be 8, which fits the buffers and would succeed. The expected error
  // shows that the size is passed on in full.
  const uint64_t beyond_32_bits = (uint64_t{1} << 32) + 8;
  EXPECT_EQ(copy(nullptr, &event, beyond_32_bits, ""), CL_INVALID_VALUE);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Util::AddCopyBufferVLX: addCopyBufferVLX fail -30\n");
  // A failed call leaves the caller's event as it was.
  EXPECT_EQ(event(), last);
}

}  // namespace
}  // namespace brivon::zelk::ops::test
