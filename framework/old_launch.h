// To go once every operator stands on the frame.
#pragma once

#include <algorithm>
#include <list>
#include <string>
#include <string_view>
#include <utility>

#include "framework/kernel_launch.h"
#include "framework/mapped_memory.h"
#include "zelk/kernel_binaries.h"

namespace brivon::zelk::ops {

#define ZELK_PROGRAM(array) \
  ::brivon::zelk::ops::DeviceProgram { #array, array, sizeof(array) }

inline constexpr const char* kLogRuler = "<---------------------------------------------------->";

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
class OldKernelCache {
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

inline constexpr int kLaunchWithoutEvent = CL_INVALID_EVENT;

// Appends the launch after the wait events and its event to `events`. Any status but 0 means that
// nothing was appended. The runtime gets no name when the name is empty.
int AppendLaunch(const OpenCLInfo_V2_0& clinfo, const cl::Kernel& kernel, const WorkSize& work,
                 const BatchEvents* wait_events, BatchEvents* events, const std::string& name);

// The answer of an operator without a text of its own for a refused launch: whether the status says
// that it happened, with an ERROR line if it didn't.
bool WasLaunched(int status, std::string_view operator_name, std::string_view kernel_name);
// The same in the words of some operators, whose log also tells of a launch that happened.
bool ReportLaunch(int status, std::string_view operator_name);

// One launch of a hand-written kernel: found in the operator's cache or created, then given its
// arguments, then appended.
//
//   TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, program, "pow",
//                     Placement(base, result));
//   launch.args.AddBuffer(base, base.placed());
//   launch.args.RequireTaken("[VLX NN] setArg(0) fail");
//   return launch.Append(AllComputeUnits(clinfo.device), GetJobName("Pow", job));
//
// Where there is no program the empty kernel runs. An ERROR line says so once for each placement.
class TileLaunch {
 public:
  static constexpr const char* kNoProgram = "::no suitable prebuilt kernel, run empty kernel!";

  TileLaunch(const char* operator_name, const LaunchTarget& target, OldKernelCache& cache,
             const DeviceProgram& program, const char* kernel_name, Placement placement,
             const char* no_program = kNoProgram);
  // A kernel that is made anew for each tile.
  TileLaunch(const char* operator_name, const LaunchTarget& target, const DeviceProgram& program,
             const char* kernel_name, const char* no_program = kNoProgram);

  bool is_new() const { return is_new_; }
  bool is_empty() const { return kernel_.empty; }

  KernelArgs args;

  // False, after an ERROR line, when the runtime refused the launch or, before, an argument. With a
  // text of the operator's own, a refused launch ends the process.
  bool Append(const WorkSize& work, const std::string& job_name, const char* refused = nullptr);
  // Only gives the status, for operators that report refusals of every kind themselves.
  int TryAppend(const WorkSize& work, const std::string& job_name);

 private:
  TileLaunch(const char* operator_name, const LaunchTarget& target, const char* kernel_name,
             const FoundKernel& found, const char* no_program);

  const char* operator_name_;
  LaunchTarget target_;
  const char* kernel_name_;
  OperatorKernel kernel_;
  bool is_new_;
};

// Both as the DEBUG lines at the start of a tile.
void LogTilePosition(const TileJob_V2_0& job, std::string_view name);

// Whether the job has the operands that an operator reads, each with a size and a pitch for every
// dimension; an ERROR line in the operator's name says what is missing.
bool HasOperands(const TileJob_V2_0& job, size_t inputs, size_t outputs, std::string_view name);

// Its two parts, for operators that don't read the extents of every operand.
bool HasOperandCount(const TileJob_V2_0& job, size_t inputs, size_t outputs, std::string_view name);
bool HasExtents(const TileTensorInfo_V2_0& operand, std::string_view name);

// Whether a description has the tensors that an operator reads, with an ERROR line if not.
bool HasOperands(const ZelkOpInfo_V2_0& info, size_t inputs, size_t outputs, std::string_view name);

}  // namespace brivon::zelk::ops
