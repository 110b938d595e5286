// Device programs with their size and name, and the kernels that an operator made from them.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "kernel_binaries.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

struct DeviceProgram {
  const char* name = nullptr;
  const unsigned char* bytes = nullptr;
  uint32_t size = 0;

  explicit operator bool() const { return bytes != nullptr; }
};

// One program of the table, by the name of its array.
#define ZELK_PROGRAM(array) \
  ::brivon::zelk::ops::DeviceProgram { #array, array, sizeof(array) }

// The program of a family whose names follow a rule; none for a name that isn't in the table.
DeviceProgram FindProgram(std::string_view name);

// A kernel ready for its arguments; the empty one takes none, ever.
struct OperatorKernel {
  cl::Kernel kernel;
  bool empty = false;
};

// An operator's kernels by a key that tells apart all that decides their choice.
using KernelCache = std::map<std::string, OperatorKernel>;

// The kernel of that name, or the empty kernel where there is no program. The handle is null only
// when the device runtime is missing; a program that the runtime refuses ends the process.
OperatorKernel CreateKernelFrom(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                                const std::string& kernel_name);

// The cached kernel for an option text and a program, made on first use.
struct FoundKernel {
  const OperatorKernel& kernel;
  bool is_new;
};
FoundKernel FindOrCreateKernel(KernelCache& cache, std::string options,
                               const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                               const std::string& kernel_name);

}  // namespace brivon::zelk::ops
