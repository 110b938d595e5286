// Appending a kernel to the host's command batch.
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "framework/kernel_args.h"
#include "framework/kernel_cache.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

struct WorkSize {
  cl_uint dimensions;
  std::array<size_t, 3> global;
  std::array<size_t, 3> local;
};

WorkSize OneWorkGroup(const cl::Device& device);     // of the device's largest size
WorkSize AllComputeUnits(const cl::Device& device);  // one such group for each unit

// What a host hands to GenKernels besides the tile.
struct LaunchTarget {
  const OpenCLInfo_V2_0& clinfo;
  const BatchEvents* wait_events;
  BatchEvents* events;
};

// The status of a launch that the runtime took without handing out its event: it did not happen.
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

  TileLaunch(const char* operator_name, const LaunchTarget& target, KernelCache& cache,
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

}  // namespace brivon::zelk::ops
