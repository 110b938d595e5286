// One forwarder of each form. Launches and copies, with up to ten arguments, are in the tests of
// the device runtime.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"

namespace brivon::zelk::ops::test {
namespace {

TEST(RuntimeForwardersTest, ArgumentsArriveWhateverTheFormAndNumber) {
  const OpenCLInfo_V2_0 clinfo = OpenDevice();
  cl_int status = 5;
  void* size = reinterpret_cast<void*>(8);
  const cl::Buffer from(static_cast<cl_mem>(
      clCreateBufferVLX(clinfo.context(), nullptr, size, nullptr, nullptr, &status)));
  EXPECT_EQ(status, CL_SUCCESS);
  const cl::Buffer to(clCreateBufferJSTD_SYS(clinfo.context(), 0, 8, nullptr, &status));
  zelk_platform::NameBuffer(from(), "from");
  zelk_platform::NameBuffer(to(), "to");

  size_t from_position[] = {1, 0, 0}, to_position[] = {0, 1, 0}, region[] = {2, 2, 1};
  cl::BatchEventVLX event;
  char name[] = "block";
  const auto pitch = [](size_t bytes) { return reinterpret_cast<void*>(bytes); };
  EXPECT_EQ(clBatchCopyBufferRectVLXJEXT_SYS(clinfo.batch(), from(), to(), from_position,
                                             to_position, region, pitch(4), pitch(8), pitch(2),
                                             pitch(6), nullptr, nullptr, &event(), name),
            CL_SUCCESS);
  EXPECT_EQ(zelk_platform::BatchText(clinfo.batch()),
            "copy rectangle from+0 -> to+0 mode 1 \"block\" after 0\n"
            "  region 2x2x1x1, from 1,0,0,0 pitch 4,8,0, to 0,1,0,0 pitch 2,6,0\n");

  unsigned profiling = 0;
  unsigned long length = 0;
  EXPECT_EQ(clSetProfilingBufferSizeVLXJEXT_SYS(clinfo.device(), 4096), CL_SUCCESS);
  EXPECT_EQ(clGetProfilingBufferInfoVLXJEXT_SYS(clinfo.device(), 1, sizeof profiling, &profiling,
                                                &length),
            CL_SUCCESS);
  EXPECT_EQ(profiling, 4096u);
  EXPECT_EQ(length, sizeof profiling);

  EXPECT_EQ(clCheckLibVLXJEXT_SYS(), 1);
  testing::internal::CaptureStdout();
  clVersionVLXJEXT_SYS();
  EXPECT_NE(testing::internal::GetCapturedStdout(), "");
}

TEST(RuntimeForwardersTest, AnEntryPointThatTheRuntimeLacksIsNamedOnEveryCall) {
  for (int call = 0; call < 2; ++call) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(clSetRingBufferSizeVLXJEXT_SYS(nullptr, 1, 2), 0);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::EndsWith("zelk_runtime_api error: unable to open function "
                                  "clSetRingBufferSizeVLX\n"));
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
