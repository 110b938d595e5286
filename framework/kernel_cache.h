// Device programs with their size and name, and the kernels that an operator made from them.
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <string_view>

#include "zelk/records.h"

namespace brivon::zelk::ops {

struct DeviceProgram {
  const char* name = nullptr;
  const unsigned char* bytes = nullptr;
  uint32_t size = 0;

  explicit operator bool() const { return bytes != nullptr; }
};

// The program of this name; none for a name that isn't in the table.
DeviceProgram FindProgram(std::string_view name);

// A kernel ready for its arguments.
struct KnownKernel {
  std::string program_asked_for;
  std::string name;
  DeviceProgram program;  // none for the empty kernel, which takes no arguments
  cl::Kernel kernel;

  bool is_empty() const { return !program; }
  bool Serves(std::string_view asked_program, std::string_view kernel_name) const {
    return program_asked_for == asked_program && name == kernel_name;
  }
};

// An operator's kernels. Each is made once for the name of its program, and anew when the host
// changes to another OpenCL context; that of an executable is made for every launch. Where there is
// no program of that name, the empty kernel is kept under it.
class KernelCache {
 public:
  struct Found {
    const KnownKernel& kernel;
    bool is_new;
  };

  // The handle is null only when the device runtime is missing; a program that the runtime refuses
  // ends the process.
  Found FindOrCreate(std::string_view program, std::string_view kernel_name,
                     const OpenCLInfo_V2_0& clinfo);
  // Whether it is there already.
  bool Has(std::string_view program, std::string_view kernel_name,
           const OpenCLInfo_V2_0& clinfo) const;
  void Clear() { kernels_.clear(); }

 private:
  std::list<KnownKernel> kernels_;  // a handful at most
  cl::Context context_;             // that they belong to
};

}  // namespace brivon::zelk::ops
