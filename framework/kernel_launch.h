// Kernel launches as operators describe them: a program by its name, a kernel, a list of arguments.
#pragma once

#include <array>
#include <cstddef>
#include <string>

#include "framework/argument.h"
#include "framework/call_log.h"
#include "framework/joined_text.h"
#include "framework/kernel_cache.h"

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
  const BatchEvents* wait_events;  // may be null
  BatchEvents* events;

  BatchEvents CopyWaits() const { return wait_events ? *wait_events : BatchEvents(); }
};

// What the log says when the runtime refuses a call, in front of its status.
struct Refusal {
  const char* text = nullptr;
  enum { kEndsProcess, kFails } consequence = kEndsProcess;
};

// What the log says about an operator's kernels. Logs are searched for these words, so operators
// keep those they have; a new one takes its engine's or the usual ones. "<name>" and "<opname>"
// stand for the operator's name here and in the description, "<kernel>", "<program>" and
// "<argument>" for theirs, "<group>" for that of the arguments, and "<variant>" for what the launch
// says of its program.
struct KernelWords {
  // DEBUG lines, in the order in which they are written; null for none, and "\n" between several.
  // The first is for each number among the arguments.
  const char* argument = nullptr;
  bool shows_arguments_last = false;  // behind the next two
  const char* created = nullptr;
  const char* reused = "<name>::GenKernels: kernel created before";
  // For each argument, with its "<index>", the "<status>" or the "<outcome>", and, behind a number,
  // "< = value>".
  const char* bound = nullptr;
  const char* launched = nullptr;
  const char* chosen = nullptr;  // an INFO line behind that of a kernel created
  // An ERROR line, which goes on with the program's name and the kinds of memory.
  const char* no_program = "<name>::no suitable prebuilt kernel, run empty kernel!";
  Refusal refused_argument = {};  // the usual words, unless it has a text
  Refusal refused_buffer = {};    // the same as for other arguments
  Refusal refused_launch = {"<name>::GenKernels: failed to launch kernel <kernel>, err: ",
                            Refusal::kFails};
};
inline constexpr KernelWords kUsualWords;

struct KernelLaunch {
  JoinedText program;  // where there is none of this name, the empty kernel runs without arguments
  JoinedText kernel;
  Arguments arguments;
  WorkSize work;
  std::string name;           // of the launch; the runtime gets none if it is empty
  uint32_t* count = nullptr;  // of launches whose arguments were taken
  const KernelWords* words = &kUsualWords;
  JoinedText variant = "";      // of the program, for the words
  bool empty_stands_in = true;  // otherwise the empty kernel runs on one work item, without a name
};

// Appends the launch after the wait events, and its event to the others. False, after an ERROR
// line, when nothing was appended.
bool Launch(const KernelLaunch& launch, const LaunchTarget& target, KernelCache& kernels,
            const char* operator_name, const CallLog& log);

}  // namespace brivon::zelk::ops
