// Kernel arguments that an operator insists on: a refused one ends the process with its name.
#pragma once

#include <string>

#include "framework/kernel_args.h"
#include "framework/log.h"

namespace brivon::zelk::ops {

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
