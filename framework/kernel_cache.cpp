#include "framework/kernel_cache.h"

#include <algorithm>

#include "runtime/kernel_creation.h"

namespace brivon::zelk::ops {
namespace {

constexpr DeviceProgram kPrograms[] = {
    // by name
#include "kernel_table.inc"
};

}  // namespace

DeviceProgram FindProgram(std::string_view name) {
  const auto* found = std::lower_bound(
      std::begin(kPrograms), std::end(kPrograms), name,
      [](const DeviceProgram& program, std::string_view wanted) { return program.name < wanted; });
  return found != std::end(kPrograms) && found->name == name ? *found : DeviceProgram{};
}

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
