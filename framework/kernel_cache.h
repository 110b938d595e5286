// Device programs with their size and name, and the kernels that an operator made from them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "framework/mapped_memory.h"
#include "zelk/kernel_binaries.h"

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

// The kinds of memory that up to 16 operands lie in, in their order.
class Placement {
 public:
  template <class... Memories>
  explicit Placement(const Memories&... operands) {
    (Add(operands), ...);
  }
  void Add(const MappedMemory& operand) {
    kinds_ = kinds_ << 4 | std::min<MemoryType>(operand.kind(), 15);
  }
  auto operator<=>(const Placement&) const = default;

 private:
  uint64_t kinds_ = 0;
};

// An operator's kernels by what names them, told apart by its address, and by the placement of
// their operands. All else that decides on a kernel is fixed with the operator's description.
using KernelCache = std::map<std::pair<const void*, Placement>, OperatorKernel>;

// The kernel of that name, or the empty kernel where there is no program. The handle is null only
// when the device runtime is missing; a program that the runtime refuses ends the process.
OperatorKernel CreateKernelFrom(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                                const std::string& kernel_name);

// The cached kernel for a placement, made from the program on first use.
struct FoundKernel {
  const OperatorKernel& kernel;
  bool is_new;
};
FoundKernel FindOrCreateKernel(KernelCache& cache, Placement placement,
                               const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                               const char* kernel_name);

}  // namespace brivon::zelk::ops
