// The device of platform/ with a context, a queue and a batch of its own.
#pragma once

#include "zelk/records.h"

namespace brivon::zelk::ops::test {

inline OpenCLInfo_V2_0 OpenDevice() {
  cl_platform_id platform = nullptr;
  cl_device_id device = nullptr;
  clGetPlatformIDs(1, &platform, nullptr);
  clGetDeviceIDs(platform, CL_DEVICE_TYPE_ALL, 1, &device, nullptr);
  OpenCLInfo_V2_0 clinfo;
  clinfo.device = cl::Device(device);
  clinfo.context = clCreateContext(nullptr, 1, &device, nullptr, nullptr, nullptr);
  clinfo.command_queue = clCreateCommandQueue(clinfo.context(), device, 0, nullptr);
  clinfo.batch = static_cast<cl_batch_vlx>(
      clCreateBatchVLXJEXT_SYS(clinfo.context(), device, clinfo.command_queue(), nullptr, nullptr));
  return clinfo;
}

}  // namespace brivon::zelk::ops::test
