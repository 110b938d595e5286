// A memory object of the host, released on every path.
#pragma once

#include <iterator>
#include <utility>

#include "zelk/op_base.h"

namespace brivon::zelk::ops {

// A buffer for a kernel, and the kind of memory that it lies in.
struct PlacedBuffer {
  cl_mem buffer;
  MemoryType kind;

  operator cl_mem() const { return buffer; }
};

class MappedMemory {
 public:
  MappedMemory() = default;
  explicit MappedMemory(const MemoryObject& object) : object_(object) {}
  // The memory behind a handle; kind 0 without a host memory interface, and for internal memory
  // that was never requested.
  MappedMemory(HostMemoryInterface* memory, uint64_t memhdl, uint64_t byte_offset = 0)
      : object_(memory == nullptr || memhdl == kNoMemoryHandle
                    ? MemoryObject{}
                    : memory->MapMemoryObject(memhdl, byte_offset)) {}
  MappedMemory(MappedMemory&& other) noexcept : object_(std::exchange(other.object_, {})) {}
  MappedMemory& operator=(MappedMemory&& other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~MappedMemory();

  MemoryType kind() const { return object_.memory_type; }
  bool InL1() const { return kind() == kL1Memory; }
  // In either of the larger memories.
  bool InDram() const { return kind() == kL2Memory || kind() == kDramMemory; }
  // As programs call it that tell these two apart: "none", "l1", "l2" or "dram".
  const char* place() const {
    constexpr const char* kPlaces[] = {"none", "l1", "l2", "dram"};
    return kPlaces[kind() < std::size(kPlaces) ? kind() : 0];
  }
  const MemoryObject& object() const { return object_; }
  // The general buffer; null for kNoMemory.
  PlacedBuffer general() const {
    return {kind() == kNoMemory ? nullptr : object_.global_mem, kind()};
  }
  // The L1 buffer for memory in L1, otherwise the general one.
  PlacedBuffer placed() const {
    return InL1() ? PlacedBuffer{object_.fast_mem, kL1Memory} : general();
  }

 private:
  MemoryObject object_;
};

// Where all of these operands lie, as the names of programs say it. No program is for "elsewhere".
template <class... Memories>
const char* PlaceWord(const Memories&... operands) {
  if ((operands.InL1() && ...)) return "l1";
  return (operands.InDram() && ...) ? "dram" : "elsewhere";
}

// The same for kernels that need all of these operands. Where one has no memory any program will
// do: its kernel can't take the argument, which ends the process.
template <class... Memories>
const char* NeededPlaceWord(const Memories&... operands) {
  return ((operands.kind() == kNoMemory) || ...) ? "dram" : PlaceWord(operands...);
}

// The same for operators that only tell L1 from anything else. No program is for "mixed".
template <class... Memories>
const char* LevelWord(const Memories&... operands) {
  if ((operands.InL1() && ...)) return "l1";
  return (operands.InL1() || ...) ? "mixed" : "dram";
}

// The same for operators that also have programs from one level to the other: "dram_l1".
inline const char* RouteWord(const MappedMemory& input, const MappedMemory& output) {
  if (input.InL1()) return output.InL1() ? "l1" : "l1_dram";
  return output.InL1() ? "dram_l1" : "dram";
}

}  // namespace brivon::zelk::ops
