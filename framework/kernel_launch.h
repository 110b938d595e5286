// Appending a kernel to the host's command batch.
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "zelk/records.h"

namespace brivon::zelk::ops {

struct WorkSize {
  cl_uint dimensions;
  std::array<size_t, 3> global;
  std::array<size_t, 3> local;
};

WorkSize OneWorkGroup(const cl::Device& device);     // of the device's largest size
WorkSize AllComputeUnits(const cl::Device& device);  // one such group for each unit

// The status of a launch that the runtime took without handing out its event: it did not happen.
inline constexpr int kLaunchWithoutEvent = CL_INVALID_EVENT;

// Appends the launch after the wait events and its event to `events`. Any status but 0 means that
// nothing was appended. The runtime gets no name when the name is empty.
int AppendLaunch(const OpenCLInfo_V2_0& clinfo, const cl::Kernel& kernel, const WorkSize& work,
                 const BatchEvents* wait_events, BatchEvents* events, const std::string& name);

// The answer of an operator without a text of its own for a refused launch: whether the status says
// that it happened, with an ERROR line if it didn't.
bool WasLaunched(int status, std::string_view operator_name, std::string_view kernel_name);

}  // namespace brivon::zelk::ops
