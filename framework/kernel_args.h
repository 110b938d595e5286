// The arguments of one kernel, bound one after the other at the width of their C++ type.
#pragma once

#include <cstddef>
#include <string_view>
#include <type_traits>
#include <utility>

#include "framework/log.h"
#include "framework/mapped_memory.h"

namespace brivon::zelk::ops {

class KernelArgs {
 public:
  explicit KernelArgs(const cl::Kernel& kernel, int first_index = 0)
      : kernel_(kernel()), index_(first_index) {}

  // Each returns the runtime's status, 0 when the argument was taken.
  template <class T>
  int Add(const T& value) {
    static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>,
                  "buffers go through AddBuffer");
    return Bind(sizeof value, &value);
  }
  // The buffer is one of the memory's own two. Memory of kind 0 has none to bind.
  int AddBuffer(const MappedMemory& memory, cl_mem buffer) {
    return memory.kind() == kNoMemory ? Keep(CL_INVALID_MEM_OBJECT) : Bind(sizeof buffer, &buffer);
  }
  int AddLocalMemory(size_t bytes) { return Bind(bytes, nullptr); }
  template <class... Values>
  void AddAll(const Values&... values) {
    (Add(values), ...);
  }

  int next_index() const { return index_; }
  // The statuses since the last call, joined: 0 when every argument was taken.
  int TakeStatus() { return std::exchange(status_, 0); }
  // Ends the process with this text when one of those was refused.
  void RequireTaken(std::string_view failure) {
    if (const int status = TakeStatus()) ZELK_LOG(FATAL) << failure << ", err: " << status;
  }

 private:
  int Bind(size_t size, const void* value) {
    return Keep(clSetKernelArgJSTD_SYS(kernel_, static_cast<cl_uint>(index_), size, value));
  }
  int Keep(int status) {
    ++index_;
    status_ |= status;
    return status;
  }

  cl_kernel kernel_;
  int index_;
  int status_ = 0;
};

}  // namespace brivon::zelk::ops
