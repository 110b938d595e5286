// Kernel arguments that an operator insists on: a refused one ends the process with its name.
#pragma once

#include <array>
#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "framework/kernel_args.h"
#include "framework/log.h"

namespace brivon::zelk::ops {

// Sizes with their names, for kernels that take them in 16 bits.
using ShortSizes = std::span<const std::pair<const char*, uint32_t>>;

// Whether each fits; an ERROR line in the operator's name says which doesn't.
inline bool FitArguments(ShortSizes sizes, std::string_view operator_name) {
  for (const auto& [name, size] : sizes) {
    if (size <= std::numeric_limits<uint16_t>::max()) continue;
    ZELK_LOG(ERROR) << operator_name << "::GenKernels: no kernel takes " << size << " for " << name;
    return false;
  }
  return true;
}

class RequiredArgs {
 public:
  // Messages begin with the operator's name and the method that binds.
  RequiredArgs(const KernelArgs& args, const std::string& op_name, const char* method)
      : args_(args), op_name_(op_name), method_(method) {}

  void EnterMethod(const char* method) { method_ = method; }

  template <class T>
  void Add(const char* name, const T& value) {
    if constexpr (std::is_arithmetic_v<T>) {
      const char* end = std::is_same_v<T, bool> ? "\n" : "";  // flags stand apart in the log
      if (is_logged_) {
        ZELK_LOG(DEBUG) << op_name_ << "::" << method_ << ": " << name << " = " << +value << end;
      }
    }
    Check(args_.Add(value), "() setArg(", name);
  }
  void Add(const std::array<const char*, 4>& names, const std::array<uint32_t, 4>& values) {
    for (size_t i = 0; i < names.size(); ++i) Add(names[i], values[i]);
  }
  void Add(ShortSizes sizes) {
    for (const auto& [name, size] : sizes) Add(name, static_cast<uint16_t>(size));
  }
  // The general buffer, whatever the memory's kind.
  void AddBuffer(const char* name, const MappedMemory& memory) {
    Check(args_.AddBuffer(memory, memory.general()), "::GenKernels: setArg(", name);
  }
  // The same, but memory of kind 0 leaves the null handle in its place.
  void AddOptionalBuffer(const char* name, const MappedMemory& memory) {
    Check(args_.AddOptionalBuffer(memory.general()), "::GenKernels: setArg(", name);
  }

 private:
  void Check(int status, const char* action, const char* name) const {
    if (status == CL_SUCCESS) return;
    ZELK_LOG(FATAL) << op_name_ << "::" << method_ << action << name << ") failed, err: " << status;
  }

  KernelArgs args_;
  const std::string& op_name_;
  const char* method_;
  const bool is_logged_ = IsLogEnabled(OPLogSeverity::DEBUG);
};

}  // namespace brivon::zelk::ops
