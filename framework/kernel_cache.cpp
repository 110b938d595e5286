#include "framework/kernel_cache.h"

#include "zelk/kernel_creation.h"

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

OperatorKernel CreateKernelFrom(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                                const std::string& kernel_name) {
  const DeviceProgram used = program ? program : ZELK_PROGRAM(::empty_test_bin);
  return {CreateKernelWithCLBinary(clinfo.context, clinfo.device,
                                   reinterpret_cast<const char*>(used.bytes), used.size,
                                   program ? kernel_name : "empty"),
          !program};
}

FoundKernel FindOrCreateKernel(KernelCache& cache, Placement placement,
                               const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                               const char* kernel_name) {
  OperatorKernel& kernel = cache[{kernel_name, placement}];
  const bool is_new = kernel.kernel() == nullptr;
  if (is_new) kernel = CreateKernelFrom(program, clinfo, kernel_name);
  return {kernel, is_new};
}

}  // namespace brivon::zelk::ops
