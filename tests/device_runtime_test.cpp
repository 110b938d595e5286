#include "platform/device_runtime.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "zelk/cl_bindings.h"
#include "zelk/kernel_binaries.h"

namespace zelk_platform {
namespace {

using Bytes = std::vector<unsigned char>;

// A host with a context, a queue and a batch of its own, which gives everything back at the end.
class DeviceRuntimeTest : public testing::Test {
 protected:
  DeviceRuntimeTest() {
    cl_platform_id platform = nullptr;
    EXPECT_EQ(clGetPlatformIDs(1, &platform, nullptr), CL_SUCCESS);
    EXPECT_EQ(clGetDeviceIDs(platform, CL_DEVICE_TYPE_ACCELERATOR, 1, &device, nullptr),
              CL_SUCCESS);
    context = clCreateContext(nullptr, 1, &device, nullptr, nullptr, &status);
    queue = clCreateCommandQueue(context, device, 0, &status);
    batch = static_cast<cl_batch_vlx>(
        clCreateBatchVLXJEXT_SYS(context, device, queue, nullptr, &status));
    EXPECT_EQ(status, CL_SUCCESS);
  }

  ~DeviceRuntimeTest() override {
    for (cl_batch_event_vlx event : events)
      EXPECT_EQ(clReleaseBatchEventVLXJEXT_SYS(event), CL_SUCCESS);
    for (cl_mem buffer : buffers) EXPECT_EQ(clReleaseMemObject(buffer), CL_SUCCESS);
    EXPECT_EQ(clReleaseBatchVLXJEXT_SYS(batch), CL_SUCCESS);
    EXPECT_EQ(clReleaseCommandQueue(queue), CL_SUCCESS);
    EXPECT_EQ(clReleaseContext(context), CL_SUCCESS);
    EXPECT_EQ(LiveObjects(), "");
  }

  cl_mem MakeBuffer(const char* name, std::size_t size) {
    cl_mem buffer = clCreateBuffer(context, CL_MEM_READ_WRITE, size, nullptr, &status);
    EXPECT_EQ(status, CL_SUCCESS);
    NameBuffer(buffer, name);
    buffers.push_back(buffer);
    return buffer;
  }

  void Write(cl_mem buffer, const Bytes& bytes) {
    EXPECT_EQ(clEnqueueWriteBuffer(queue, buffer, CL_TRUE, 0, bytes.size(), bytes.data(), 0,
                                   nullptr, nullptr),
              CL_SUCCESS);
  }

  Bytes Read(cl_mem buffer, std::size_t size) {
    Bytes bytes(size);
    EXPECT_EQ(
        clEnqueueReadBuffer(queue, buffer, CL_TRUE, 0, size, bytes.data(), 0, nullptr, nullptr),
        CL_SUCCESS);
    return bytes;
  }

  cl_kernel MakeKernel(const unsigned char* binary, std::size_t size, const char* name) {
    cl_program program =
        clCreateProgramWithBinary(context, 1, &device, &size, &binary, nullptr, &status);
    if (!program) return nullptr;
    EXPECT_EQ(clBuildProgram(program, 1, &device, nullptr, nullptr, nullptr), CL_SUCCESS);
    cl_kernel kernel = clCreateKernel(program, name, &status);
    EXPECT_EQ(clReleaseProgram(program), CL_SUCCESS);
    return kernel;
  }

  cl_int Launch(cl_kernel kernel, const char* name,
                const std::vector<cl_batch_event_vlx>& waits = {}) {
    std::size_t size = kMaxWorkGroupSize;
    cl_batch_event_vlx event = nullptr;
    cl_int answer =
        clBatchNDRangeKernelVLXJEXT_SYS(batch, kernel, 1, nullptr, &size, &size, waits.size(),
                                        waits.empty() ? nullptr : waits.data(), &event, name);
    EXPECT_EQ(answer == CL_SUCCESS, event != nullptr);
    if (event) events.push_back(event);
    return answer;
  }

  template <class Value>
  static cl_int Set(cl_kernel kernel, cl_uint index, Value value) {
    return clSetKernelArg(kernel, index, sizeof value, &value);
  }

  cl_int status = CL_SUCCESS;
  cl_device_id device = nullptr;
  cl_context context = nullptr;
  cl_command_queue queue = nullptr;
  cl_batch_vlx batch = nullptr;
  std::vector<cl_mem> buffers;
  std::vector<cl_batch_event_vlx> events;
};

TEST_F(DeviceRuntimeTest, LaunchesAreKeptWithTheirArguments) {
  cl_mem in = MakeBuffer("in", 4096), out = MakeBuffer("out", 4096);
  cl_buffer_region region{128, 256};
  cl_mem part = clCreateSubBuffer(out, 0, CL_BUFFER_CREATE_TYPE_REGION, &region, &status);
  cl_kernel kernel = MakeKernel(vlxapi_tile_exp_f32f32_l1_bin, sizeof vlxapi_tile_exp_f32f32_l1_bin,
                                "vlxapi_tile_exp");
  Set(kernel, 0, in);
  Set(kernel, 1, part);
  EXPECT_EQ(clReleaseMemObject(part), CL_SUCCESS);  // the argument keeps the memory
  Set(kernel, 2, std::uint8_t{200});
  Set(kernel, 3, std::int16_t{-1});
  Set(kernel, 4, 1.0f);
  Set(kernel, 5, std::uint64_t{1} << 40);
  Set(kernel, 6, std::array<std::uint32_t, 3>{1, 2, 3});
  EXPECT_EQ(clSetKernelArg(kernel, 7, 1, nullptr), CL_SUCCESS);
  Set(kernel, 8, cl_mem{});  // kernels may do without a buffer
  EXPECT_EQ(Launch(kernel, "exp_L3_Q0"), CL_SUCCESS);
  EXPECT_EQ(clReleaseKernel(kernel), CL_SUCCESS);

  cl_kernel empty = MakeKernel(empty_test_bin, sizeof empty_test_bin, "empty");
  EXPECT_EQ(Launch(empty, nullptr, {events[0]}), CL_SUCCESS);
  EXPECT_EQ(clReleaseKernel(empty), CL_SUCCESS);

  EXPECT_EQ(BatchText(batch),
            "launch vlxapi_tile_exp_f32f32_l1_bin:vlxapi_tile_exp 64/64 \"exp_L3_Q0\" after 0\n"
            "  buffer in+0, buffer out+128, u8 200, u16 65535, u32 1065353216, u64 1099511627776, "
            "{1 2 3}, local 1, buffer null\n"
            "launch empty_test_bin:empty 64/64 after 1\n");
  EXPECT_EQ(BatchWaits(batch), (std::vector<std::vector<std::size_t>>{{}, {0}}));
}

// A program with the header of a real one.
Bytes ProgramWith(std::string_view body) {
  std::uint32_t size = 32 + body.size();
  std::uint32_t header[8] = {0x04000011, size};
  Bytes bytes(size);
  std::memcpy(bytes.data(), header, 32);
  std::memcpy(bytes.data() + 32, body.data(), body.size());
  return bytes;
}

TEST_F(DeviceRuntimeTest, OnlyStandInsTellTheirKernels) {
  Bytes closed = ProgramWith("\x13\x05"), open = ProgramWith("stand-in add_bin add add_4d");
  EXPECT_EQ(MakeKernel(open.data(), open.size(), "add_"), nullptr);
  EXPECT_EQ(status, CL_INVALID_KERNEL_NAME);
  for (const Bytes* program : {&open, &closed}) {
    cl_kernel kernel = MakeKernel(program->data(), program->size(), "add_4d");
    Set(kernel, 0, 1);
    EXPECT_EQ(Launch(kernel, nullptr), CL_SUCCESS);
    EXPECT_EQ(clReleaseKernel(kernel), CL_SUCCESS);
  }
  EXPECT_EQ(BatchText(batch),
            "launch add_bin:add_4d 64/64 after 0\n  u32 1\n"
            "launch ?:add_4d 64/64 after 0\n  u32 1\n");
}

TEST_F(DeviceRuntimeTest, RefusesWhatADeviceCantDo) {
  const auto* binary = vlxapi_tile_exp_f32f32_l1_bin;
  std::size_t size = sizeof vlxapi_tile_exp_f32f32_l1_bin;
  EXPECT_EQ(MakeKernel(binary, size - 4, "vlxapi_tile_exp"), nullptr);
  EXPECT_EQ(status, CL_INVALID_BINARY);
  EXPECT_EQ(MakeKernel(argmax_s8_bin, sizeof argmax_s8_bin, "kernel_entry"), nullptr);
  EXPECT_EQ(status, CL_INVALID_BINARY);

  cl_mem released = clCreateBuffer(context, 0, 64, nullptr, &status);
  EXPECT_EQ(clReleaseMemObject(released), CL_SUCCESS);
  EXPECT_EQ(clReleaseMemObject(released), CL_INVALID_MEM_OBJECT);

  cl_kernel kernel = MakeKernel(binary, size, "vlxapi_tile_exp");
  EXPECT_EQ(Launch(kernel, "no arguments"), CL_INVALID_KERNEL_ARGS);
  EXPECT_EQ(Set(kernel, 0, released), CL_INVALID_MEM_OBJECT);
  EXPECT_EQ(Set(kernel, 1, 5), CL_SUCCESS);
  EXPECT_EQ(Launch(kernel, "argument 0 is missing"), CL_INVALID_KERNEL_ARGS);
  EXPECT_EQ(Set(kernel, 0, 5), CL_SUCCESS);
  EXPECT_EQ(Launch(kernel, "not an event", {reinterpret_cast<cl_batch_event_vlx>(batch)}),
            CL_INVALID_EVENT_WAIT_LIST);
  std::size_t too_many = 2 * kMaxWorkGroupSize;
  cl_batch_event_vlx event = nullptr;
  EXPECT_EQ(clBatchNDRangeKernelVLXJEXT_SYS(batch, kernel, 1, nullptr, &too_many, &too_many, 0,
                                            nullptr, &event, nullptr),
            CL_INVALID_WORK_GROUP_SIZE);
  EXPECT_EQ(clReleaseKernel(kernel), CL_SUCCESS);
  EXPECT_EQ(Launch(kernel, "released"), CL_INVALID_KERNEL);

  cl_kernel empty = MakeKernel(empty_test_bin, sizeof empty_test_bin, "empty");
  EXPECT_EQ(Set(empty, 0, 5), CL_INVALID_ARG_INDEX);
  EXPECT_EQ(LiveObjects(), "batch 1\ncontext 1\nkernel 1\nqueue 1\n");
  EXPECT_EQ(clReleaseKernel(empty), CL_SUCCESS);
  EXPECT_EQ(BatchText(batch), "");
}

TEST_F(DeviceRuntimeTest, ARefusalMeetsTheCallItWasMeantFor) {
  cl_kernel kernel = MakeKernel(empty_test_bin, sizeof empty_test_bin, "empty");
  RefuseNext("clBatchNDRangeKernelVLX", CL_OUT_OF_RESOURCES, 1);
  EXPECT_EQ(Launch(kernel, "first"), CL_SUCCESS);
  EXPECT_EQ(Launch(kernel, "second"), CL_OUT_OF_RESOURCES);
  EXPECT_EQ(Launch(kernel, "third"), CL_SUCCESS);
  EXPECT_EQ(BatchText(batch),
            "launch empty_test_bin:empty 64/64 \"first\" after 0\n"
            "launch empty_test_bin:empty 64/64 \"third\" after 0\n");
  EXPECT_EQ(clReleaseKernel(kernel), CL_SUCCESS);
  RefuseNext("clCreateBufer", CL_OUT_OF_RESOURCES);
  EXPECT_EQ(LiveObjects(),
            "batch 1\nbatch event 2\ncontext 1\nqueue 1\nunmet refusal of clCreateBufer 1\n");
}

TEST_F(DeviceRuntimeTest, CopiesAndFillsMoveBytesInOrder) {
  cl_mem in = MakeBuffer("in", 16), out = MakeBuffer("out", 16);
  Write(in, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15});
  events.resize(2);
  std::uint16_t pattern = 0xBBAA;
  EXPECT_EQ(
      clBatchFillBufferVLXJEXT_SYS(batch, out, &pattern, 2, 4, 6, 0, nullptr, &events[0], nullptr),
      CL_SUCCESS);
  EXPECT_EQ(
      clBatchCopyBufferVLXJEXT_SYS(batch, in, out, 12, 8, 4, 1, &events[0], &events[1], "tail"),
      CL_SUCCESS);
  EXPECT_EQ(Read(out, 16), (Bytes{0, 0, 0, 0, 0xAA, 0xBB, 0xAA, 0xBB, 12, 13, 14, 15, 0, 0, 0, 0}));
  EXPECT_EQ(clBatchCopyBufferVLXJEXT_SYS(batch, in, out, 12, 8, 5, 0, nullptr, nullptr, nullptr),
            CL_INVALID_VALUE);
  EXPECT_EQ(clBatchCopyBufferVLXJEXT_SYS(batch, in, in, 0, 3, 4, 0, nullptr, nullptr, nullptr),
            CL_MEM_COPY_OVERLAP);
  EXPECT_EQ(BatchText(batch),
            "fill out+4 6 bytes with aabb after 0\n"
            "copy in+12 -> out+8 4 bytes \"tail\" after 1\n");
}

TEST_F(DeviceRuntimeTest, RectanglesMoveBytesAndStayInsideTheirBuffers) {
  cl_mem in = MakeBuffer("in", 60), out = MakeBuffer("out", 24);
  Bytes counting(60);
  std::iota(counting.begin(), counting.end(), 0);
  Write(in, counting);
  // Two planes of three rows of two bytes, out of planes of 5 rows of 6 bytes.
  std::uint64_t from[] = {3, 1, 0, 0}, to[] = {0, 0, 0, 0}, region[] = {2, 3, 2, 1};
  struct {
    std::uint32_t kind = 0x2172, mode = 2;
    void *in, *out;
    std::uint64_t *from, *to, *region;
    std::uint64_t from_1 = 6, from_2 = 30, to_1 = 4, to_2 = 12, from_3 = 0, to_3 = 0;
  } copy{.in = in, .out = out, .from = from, .to = to, .region = region};
  struct {
    std::uint32_t kind = 0x2174, mode = 2;
    void* out;
    std::uint64_t *position, *region;
    std::uint64_t pitch[3] = {4, 12, 24};
    const char* pattern = "\xEE";
    std::uint64_t pattern_size = 1;
  } fill{.out = out, .position = from, .region = region};
  events.resize(2);
  EXPECT_EQ(
      clBatchCopyBufferAdvanceVLXJEXT_SYS(batch, 0x214E, &copy, 0, nullptr, &events[0], "block"),
      CL_SUCCESS);
  std::uint64_t corner[] = {2, 0, 1, 0}, pair[] = {2, 2, 1, 1};
  fill.position = corner;
  fill.region = pair;
  EXPECT_EQ(
      clBatchCopyBufferAdvanceVLXJEXT_SYS(batch, 0x214F, &fill, 1, &events[0], &events[1], nullptr),
      CL_SUCCESS);
  EXPECT_EQ(Read(out, 24), (Bytes{9,  10, 0,    0,    15, 16, 0,    0,    21, 22, 0, 0,  //
                                  39, 40, 0xEE, 0xEE, 45, 46, 0xEE, 0xEE, 51, 52, 0, 0}));

  cl_batch_event_vlx none = nullptr;
  for (std::uint64_t& beyond : {std::ref(region[2]), std::ref(from[1]), std::ref(to[1])}) {
    beyond += 2;
    EXPECT_EQ(clBatchCopyBufferAdvanceVLXJEXT_SYS(batch, 0x214E, &copy, 0, nullptr, &none, nullptr),
              CL_INVALID_VALUE);
    beyond -= 2;
  }
  EXPECT_EQ(BatchText(batch),
            "copy rectangle in+0 -> out+0 mode 2 \"block\" after 0\n"
            "  region 2x3x2x1, from 3,1,0,0 pitch 6,30,0, to 0,0,0,0 pitch 4,12,0\n"
            "fill rectangle out+0 mode 2 with ee after 1\n"
            "  region 2x2x1x1, at 2,0,1,0 pitch 4,12,24\n");
}

}  // namespace
}  // namespace zelk_platform
