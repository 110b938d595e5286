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

using KernelCache = std::map<std::string, cl::Kernel>;

// Null only when the device runtime is missing; a program that the runtime refuses ends the
// process.
cl::Kernel CreateKernelFrom(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                            const std::string& kernel_name);

// Launched in place of a kernel that no program holds. It takes no arguments, ever.
cl::Kernel CreateEmptyKernel(const OpenCLInfo_V2_0& clinfo);

}  // namespace brivon::zelk::ops
