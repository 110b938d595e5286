// Device programs with their size and name, and the kernels that an operator made from them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <string>
#include <string_view>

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

// The kernel of that name, or the empty kernel where there is no program. The handle is null only
// when the device runtime is missing; a program that the runtime refuses ends the process.
OperatorKernel CreateKernelFrom(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                                const std::string& kernel_name);

// The kinds of memory that up to 21 operands lie in, in their order.
class Placement {
 public:
  template <class... Memories>
  explicit Placement(const Memories&... operands) {
    (Add(operands), ...);
  }
  void Add(const MappedMemory& operand) {
    kinds_ = kinds_ << 3 | std::min<MemoryType>(operand.kind(), 7);
  }
  auto operator<=>(const Placement&) const = default;

 private:
  uint64_t kinds_ = 0;
};

struct FoundKernel {
  OperatorKernel kernel;
  bool is_new;
};

// An operator's kernels. A program is loaded once for each kernel in it, whatever placements it
// serves; the empty kernel is new for each placement, so that each is reported.
class KernelCache {
 public:
  FoundKernel FindOrCreate(const DeviceProgram& program, std::string_view kernel_name,
                           Placement placement, const OpenCLInfo_V2_0& clinfo);

 private:
  struct Entry {
    const unsigned char* program;
    std::string kernel_name;
    Placement placement;
    OperatorKernel kernel;
  };
  std::list<Entry> entries_;  // a handful at most
};

}  // namespace brivon::zelk::ops
