#include "framework/kernel_cache.h"

#include "runtime/kernel_creation.h"

namespace brivon::zelk::ops {

cl::Kernel CreateKernelFrom(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                            const std::string& kernel_name) {
  return CreateKernelWithCLBinary(clinfo.context, clinfo.device,
                                  reinterpret_cast<const char*>(program.bytes), program.size,
                                  kernel_name);
}

cl::Kernel CreateEmptyKernel(const OpenCLInfo_V2_0& clinfo) {
  return CreateKernelFrom(ZELK_PROGRAM(::empty_test_bin), clinfo, "empty");
}

}  // namespace brivon::zelk::ops
