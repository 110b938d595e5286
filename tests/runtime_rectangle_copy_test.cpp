#include <gtest/gtest.h>
#include <unistd.h>

#include <numeric>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "zelk/rectangle_copy.h"

namespace brivon::zelk::ops::test {
namespace {

using Sizes = std::vector<uint32_t>;

class RuntimeRectangleCopyTest : public testing::Test {
 protected:
  struct Copy {
    Sizes src_shape, src_offset, src_pitch;
    Sizes dst_shape, dst_offset, dst_pitch;
    Sizes extent;
    uint64_t element_size = 1;
    bool mode2 = false;
  };

  ~RuntimeRectangleCopyTest() override {
    event = {};
    waits.clear();
    clinfo = {};
    EXPECT_EQ(zelk_platform::LiveObjects(), "");
  }

  cl::Buffer MakeBuffer(const Copy& copy, const Sizes& pitch, const char* name) {
    const size_t size =
        std::accumulate(pitch.begin(), pitch.end(), copy.element_size, std::multiplies());
    cl::Buffer buffer(clCreateBuffer(clinfo.context(), 0, size, nullptr, nullptr));
    zelk_platform::NameBuffer(buffer(), name);
    return buffer;
  }

  // What was appended, without the line's start that every copy has.
  std::string Append(const Copy& copy, std::string name = "") {
    const cl::Buffer in = MakeBuffer(copy, copy.src_pitch, "in");
    const cl::Buffer out = MakeBuffer(copy, copy.dst_pitch, "out");
    MemoryObject src{.global_mem = in()}, dst{.global_mem = out()};
    const size_t shown = zelk_platform::BatchText(clinfo.batch()).size();
    CopyRectWithPitch(clinfo.batch, src, dst, waits, event, {{copy.src_shape}}, {{copy.src_offset}},
                      {{copy.src_pitch}}, {{copy.dst_shape}}, {{copy.dst_offset}},
                      {{copy.dst_pitch}}, {{copy.extent}}, copy.element_size, name, copy.mode2);
    const std::string text = zelk_platform::BatchText(clinfo.batch()).substr(shown);
    const std::string start = "copy rectangle in+0 -> out+0 ";
    EXPECT_EQ(text.substr(0, start.size()), start);
    return text.substr(start.size());
  }

  // The same for two tensors that fill their buffers.
  static Copy Dense(Sizes src, Sizes src_offset, Sizes dst, Sizes dst_offset, Sizes extent,
                    uint64_t element_size = 1) {
    return {src, src_offset, src, dst, dst_offset, dst, extent, element_size};
  }

  OpenCLInfo_V2_0 clinfo = OpenDevice();
  BatchEvents waits;
  cl::BatchEventVLX event;
};

TEST_F(RuntimeRectangleCopyTest, WholeDimensionsMergeWhileThePitchAllowsIt) {
  const Sizes none = {0, 0, 0, 0};
  EXPECT_EQ(Append(Dense({1, 8, 64, 64}, none, {1, 8, 64, 64}, none, {1, 8, 64, 64})),
            "mode 1 after 0\n"
            "  region 32768x1x1x1, from 0,0,0,0 pitch 32768,0,0, to 0,0,0,0 pitch 32768,0,0\n");
  EXPECT_EQ(
      Append(Dense({1, 4, 128, 256}, none, {1, 4, 128, 256}, none, {1, 4, 128, 256}, 2)),
      "mode 1 after 0\n"
      "  region 512x512x1x1, from 0,0,0,0 pitch 512,262144,0, to 0,0,0,0 pitch 512,262144,0\n");
  EXPECT_EQ(Append(Dense({1, 1, 10, 20}, {0, 0, 2, 0}, {1, 1, 5, 20}, none, {1, 1, 5, 20}, 2)),
            "mode 1 after 0\n"
            "  region 200x1x1x1, from 80,0,0,0 pitch 400,400,0, to 0,0,0,0 pitch 200,200,0\n");
  EXPECT_EQ(Append(Dense({4, 5, 6, 7}, {1, 2, 3, 4}, {2, 4, 3, 9}, {0, 1, 0, 6}, {2, 3, 3, 3})),
            "mode 1 after 0\n"
            "  region 3x3x3x2, from 4,3,2,1 pitch 7,42,210, to 6,0,1,0 pitch 9,27,108\n");
  // 65534 elements still merge, 65535 don't.
  EXPECT_EQ(Append(Dense({2, 32767}, {0, 0}, {2, 32767}, {0, 0}, {2, 32767})),
            "mode 1 after 0\n"
            "  region 65534x1x1x1, from 0,0,0,0 pitch 65534,0,0, to 0,0,0,0 pitch 65534,0,0\n");
  EXPECT_EQ(
      Append(Dense({3, 21845}, {0, 0}, {3, 21845}, {0, 0}, {3, 21845})),
      "mode 1 after 0\n"
      "  region 21845x3x1x1, from 0,0,0,0 pitch 21845,65535,0, to 0,0,0,0 pitch 21845,65535,0\n");
}

TEST_F(RuntimeRectangleCopyTest, ARectangleLiesInBothTensorsAndHasFourDimensions) {
  const auto is_rectangle = [](Sizes src_pitch, Sizes dst_pitch, Sizes extent) {
    return IsRectangle({{src_pitch}}, {{dst_pitch}}, {{extent}});
  };
  EXPECT_TRUE(is_rectangle({2, 9, 9, 9, 3}, {2, 8, 8, 8, 3}, {2, 7, 7, 7, 3}));
  EXPECT_FALSE(is_rectangle({2, 9, 9, 9, 3}, {2, 8, 8, 8, 4}, {2, 7, 7, 7, 3}));
  EXPECT_FALSE(is_rectangle({2, 3}, {2, 2}, {2, 3}));
  EXPECT_FALSE(is_rectangle({2, 3}, {2, 3}, {2, 0}));
  EXPECT_FALSE(is_rectangle({2, 3}, {1, 2, 3}, {2, 3}));
  EXPECT_FALSE(is_rectangle({}, {}, {}));
}

TEST_F(RuntimeRectangleCopyTest, Mode2IsForSmallAllocations) {
  Copy copy{{2, 2}, {0, 0}, {2, 8}, {2, 2}, {0, 0}, {2, 4}, {2, 2}, 4, true};
  EXPECT_EQ(Append(copy),
            "mode 2 after 0\n"
            "  region 8x2x1x1, from 0,0,0,0 pitch 32,64,0, to 0,0,0,0 pitch 16,32,0\n");
  copy.dst_pitch = {1 << 12, 1 << 12};  // 2^26 bytes
  EXPECT_EQ(Append(copy).substr(0, 6), "mode 1");
  std::swap(copy.src_pitch, copy.dst_pitch);
  EXPECT_EQ(Append(copy).substr(0, 6), "mode 1");
}

TEST_F(RuntimeRectangleCopyTest, CopiesFollowTheirWaitsAndReplaceTheEvent) {
  const Copy copy = Dense({4}, {0}, {4}, {0}, {4});
  EXPECT_EQ(Append(copy, "first").substr(0, 23), "mode 1 \"first\" after 0\n");
  waits = {event, event};
  EXPECT_EQ(Append(copy, "second").substr(0, 24), "mode 1 \"second\" after 2\n");
  EXPECT_NE(event(), waits[0]());
}

TEST_F(RuntimeRectangleCopyTest, CopiesThatTheDeviceCantDoEndTheProcess) {
  const auto dying = [&](const Copy& copy) {
    dup2(STDERR_FILENO, STDOUT_FILENO);  // death tests read standard error
    Append(copy);
  };
  Copy copy = Dense({2, 2, 2, 2}, {0, 0, 0, 0}, {2, 2, 2, 2}, {0, 0, 0, 0}, {2, 2, 2});
  EXPECT_DEATH(dying(copy),
               "CopyRectVLX: error, in compatible dimension between src 4, dst 4 and target 3\n");
  copy.extent = {2, 2, 2, 2};
  copy.dst_offset = {0, 0, 0};
  EXPECT_DEATH(dying(copy), "CopyRectVLX: error, a pitch, offset or shape has no entry");
  const Sizes five = {3, 3, 3, 3, 3}, origin(5);
  EXPECT_DEATH(dying(Dense(five, origin, five, origin, {2, 2, 2, 2, 2})),
               "CopyRectVLX\\(\\) can supprt dimension within 4 only\\(5\\)!\n");
  EXPECT_DEATH(dying(Dense({4}, {1}, {4}, {0}, {4})), "CopyRectVLX fail -30\n");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
