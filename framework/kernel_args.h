// The arguments of one kernel, bound one after the other at the width of their C++ type. The empty
// kernel takes none: whatever is added for it is left out.
#pragma once

#include <cstddef>
#include <string_view>
#include <type_traits>
#include <utility>

#include "framework/kernel_cache.h"
#include "framework/log.h"
#include "framework/mapped_memory.h"

namespace brivon::zelk::ops {

class KernelArgs {
 public:
  explicit KernelArgs(const OperatorKernel& kernel)
      : kernel_(kernel.kernel()), is_empty_(kernel.empty) {}

  // Each returns the runtime's status, 0 when the argument was taken.
  template <class T>
  int Add(const T& value) {
    static_assert(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>,
                  "buffers go through AddBuffer");
    return Bind(sizeof value, &value);
  }
  // The value at the width of T, refused when it doesn't fit.
  template <class T, class Value>
  int AddAs(Value value) {
    return std::in_range<T>(value) ? Add(static_cast<T>(value)) : Keep(CL_INVALID_ARG_VALUE);
  }
  // The buffer is one of the memory's own two. Memory of kind 0 has none to bind.
  int AddBuffer(const MappedMemory& memory, cl_mem buffer) {
    return memory.kind() == kNoMemory ? Keep(CL_INVALID_MEM_OBJECT) : Bind(sizeof buffer, &buffer);
  }
  // The same, but memory of kind 0 leaves the null handle in its place: for internal memory that
  // may be absent.
  int AddOptionalBuffer(cl_mem buffer) { return Bind(sizeof buffer, &buffer); }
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
  // The same, naming the last of those by its number.
  void RequireLastTaken(std::string_view operator_name, std::string_view method = "GenKernels") {
    if (const int status = TakeStatus()) {
      ZELK_LOG(FATAL) << operator_name << "::" << method << ": setArg(" << index_ - 1
                      << ") fail, err: " << status;
    }
  }

 private:
  int Bind(size_t size, const void* value) {
    if (is_empty_) return Keep(CL_SUCCESS);
    return Keep(clSetKernelArgJSTD_SYS(kernel_, static_cast<cl_uint>(index_), size, value));
  }
  int Keep(int status) {
    ++index_;
    if (is_empty_) return CL_SUCCESS;
    status_ |= status;
    return status;
  }

  cl_kernel kernel_;
  bool is_empty_;
  int index_ = 0;
  int status_ = 0;
};

}  // namespace brivon::zelk::ops
