// Kernels that a generator made: their arguments have names, and a tile runs on the program that
// was built for the memory of its operands. An operator keeps one GeneratedKernels and launches
//
//   static constexpr GeneratedKernel kernel{"_kernel_output_s0_x", "nn_Floor"};
//   const NamedArgument arguments[] = {
//       {"_output", GeneralBuffer(output)}, {"_input", GeneralBuffer(input)},
//       {"_output_extent_0", extent}, {"_t15", uint8_t{1}}, kSharedMemory};
//   return kernels_.Launch(kernel, arguments, {clinfo, waitEvents, events},
//                          GetJobName(kernel.name, job));
//
// generated_arguments.h makes such lists from a tile.
#pragma once

#include <cstdint>
#include <list>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "framework/kernel_cache.h"
#include "framework/kernel_launch.h"
#include "framework/mapped_memory.h"

namespace brivon::zelk::ops {

// Its programs are called <name>_<tag>_L1_L2_L1_bin, with the place of each buffer argument, or,
// where one program serves operands in L1 only, <name>_<tag>_L1_bin or <name>_L1_bin.
struct GeneratedKernel {
  const char* name;
  const char* tag;  // tells kernels of one name apart
  // Where the operands' placement has no program, the empty kernel runs on a single work item
  // without a job name; if this is set, it runs as the kernel itself would.
  bool empty_kernel_stands_in = false;
  // What the ERROR line for such a placement says, where an operator has words of its own.
  const char* no_program = nullptr;
};

struct BufferArgument {
  const MappedMemory* memory;
  cl_mem buffer;
};
inline BufferArgument GeneralBuffer(const MappedMemory& memory) {
  return {&memory, memory.general()};
}

struct LocalByte {};
struct WorkGroupId {};

// Bound at the width of its C++ type.
struct NamedArgument {
  const char* name;
  std::variant<BufferArgument, int32_t, int16_t, uint8_t, int8_t, float, LocalByte, WorkGroupId>
      value;
};

// The last argument of most generated kernels.
inline constexpr NamedArgument kSharedMemory{"for shared memory", LocalByte{}};
// Some have three more behind it, always 0. A program may do without them, so a refusal is ignored.
inline constexpr NamedArgument kWorkGroupId{"work_group_id", WorkGroupId{}};

class GeneratedKernels {
 public:
  // The options stand in front of the kernels' own; they only show in the log.
  GeneratedKernels(const char* operator_name, const char* options)
      : operator_name_(operator_name), options_(options) {}

  // Appends one launch. False, after an ERROR line, when it didn't happen; an argument that the
  // runtime refuses ends the process.
  bool Launch(const GeneratedKernel& kernel, std::span<const NamedArgument> arguments,
              const LaunchTarget& target, const std::string& job_name);

 private:
  const OperatorKernel& FindOrMake(const GeneratedKernel& kernel,
                                   std::span<const NamedArgument> arguments,
                                   const OpenCLInfo_V2_0& clinfo);

  const char* operator_name_;
  const char* options_;

  struct MadeKernel {
    std::string name;
    std::string tag;
    std::string places;  // of its buffers: "_L1_L2"
    OperatorKernel kernel;
  };
  std::list<MadeKernel> kernels_;  // a handful at most
};

}  // namespace brivon::zelk::ops
