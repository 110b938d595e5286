/*
 * Carries out one kernel launch: checks the numbers, gets the kernel from the cache, binds its
 * arguments and appends it to the batch, logging along the way in the operator's own words.
 * LaunchLog fills the placeholders of those words and turns refusals into a false answer or the
 * end of the process. Where a program is missing, the empty kernel is launched in its place, so
 * the caller still gets an event.
 */
#include "framework/kernel_launch.h"

#include <sstream>
#include <utility>

#include "framework/log.h"
#include "runtime/wait_list.h"

namespace brivon::zelk::ops {
namespace {

// The status of a launch that the runtime took without handing out its event: it did not happen.
constexpr int kLaunchWithoutEvent = CL_INVALID_EVENT;

// The answer stays 0 when the query fails, since its status isn't looked at.
template <class T>
T DeviceNumber(const cl::Device& device, cl_device_info what) {
  T value = 0;
  clGetDeviceInfoJSTD_SYS(device(), what, sizeof value, &value, nullptr);
  return value;
}

// The global size is a multiple of the local one by construction: 4 groups on a device with a
// limit of 256 give 1024 items in groups of 256.
WorkSize WorkGroups(const cl::Device& device, size_t groups) {
  const auto size = DeviceNumber<size_t>(device, CL_DEVICE_MAX_WORK_GROUP_SIZE);
  return {1, {groups * size, 1, 1}, {size, 1, 1}};
}

// Any status but 0 means that nothing was appended.
int Append(const cl::Kernel& kernel, const WorkSize& work, const std::string& name,
           const LaunchTarget& target) {
  // Named so that it outlives the call below, which reads its events.
  const WaitList wait_list(target.wait_events);
  cl::BatchEventVLX event;
  const int status = clBatchNDRangeKernelVLXJEXT_SYS(
      target.clinfo.batch(), kernel(), work.dimensions, nullptr, work.global.data(),
      work.local.data(), wait_list.count, wait_list.events, &event(),
      name.empty() ? nullptr : name.c_str());
  if (status != CL_SUCCESS) return status;
  if (event() == nullptr) return kLaunchWithoutEvent;
  // Reached only with a real event, so the list of events never gains a null one.
  target.events->push_back(std::move(event));
  return CL_SUCCESS;
}

// Fills in what the words of a launch mention, and writes them.
class LaunchLog {
 public:
  // Keeps references to the launch and the log and the bare pointer to the name, so it must not
  // outlive the call that made it.
  LaunchLog(const KernelLaunch& launch, const char* operator_name, const CallLog& log)
      : launch_(launch), operator_name_(operator_name), log_(log) {}

  bool Shows(const char* words) const { return log_.is_on() && words != nullptr; }
  void Debug(const char* words, Meanings meanings) const {
    if (!Shows(words)) return;
    // Words may span several lines; each becomes a log line of its own.
    std::istringstream lines(words);
    for (std::string line; std::getline(lines, line);) ZELK_LOG(DEBUG) << Fill(line, meanings);
  }
  void Info(const char* words) const {
    if (words != nullptr) ZELK_LOG(INFO) << Fill(words, {});
  }
  void Error(const std::string& words, Meanings meanings) const {
    ZELK_LOG(ERROR) << FillForHost(words, meanings);
  }
  // Answers false, unless it ends the process: then a line before tells who it was, since not all
  // operators' own words do.
  bool Refuse(const std::string& what, const Refusal& refusal, Meanings meanings,
              int status) const {
    // Filled before the branch because both consequences end with the same text and status.
    const std::string text = FillForHost(refusal.text, meanings);
    if (refusal.consequence == Refusal::kEndsProcess) {
      ZELK_LOG(ERROR) << operator_name_ << "::GenKernels: the device refuses " << what << " of "
                      << std::string_view(launch_.program) << ", err: " << status;
      ZELK_LOG(FATAL) << text << status;
    }
    ZELK_LOG(ERROR) << text << status;
    return false;
  }

 private:
  // Lines that aren't DEBUG know the operator by one name alone.
  std::string FillForHost(const std::string& words, Meanings meanings) const {
    return Fill(Complete(words, {{"<name>", operator_name_}}), meanings);
  }
  std::string Fill(std::string words, Meanings meanings) const {
    // The innermost call goes first, so the caller's meanings win over the launch's own: Launch
    // can pass "empty" for <kernel> although launch_.kernel has another name. The call log
    // completes what is left.
    return log_.Complete(Complete(Complete(std::move(words), meanings),
                                  {{"<kernel>", launch_.kernel}, {"<variant>", launch_.variant}}));
  }

  const KernelLaunch& launch_;
  const char* operator_name_;
  const CallLog& log_;
};

void ShowNumbers(const KernelLaunch& launch, const LaunchLog& log) {
  // Leaves before any value is turned into text, which spares launches that don't show them the
  // cost.
  if (!log.Shows(launch.words->argument)) return;
  for (const Argument& argument : launch.arguments) {
    if (!argument.is_number()) continue;
    log.Debug(launch.words->argument, {{"<argument>", argument.name()},
                                       {"<group>", argument.group()},
                                       {"<value>", argument.Value()}});
  }
}

// False, after an ERROR line, when a number doesn't fit the kernel.
bool FitNumbers(const KernelLaunch& launch, const LaunchLog& log) {
  for (const Argument& argument : launch.arguments) {
    if (!argument.is_too_large()) continue;
    log.Error("<name>::GenKernels: no kernel takes <value> for <argument>",
              {{"<value>", argument.Value()}, {"<argument>", argument.name()}});
    return false;
  }
  return true;
}

Refusal RefusalOf(const Argument& argument, const KernelWords& words) {
  // The most specific words win: those for a refused buffer, then those for any argument, then the
  // defaults below. A buffer without words of its own thus uses the argument's.
  if (argument.is_buffer() && words.refused_buffer.text != nullptr) return words.refused_buffer;
  if (words.refused_argument.text != nullptr) return words.refused_argument;
  return {argument.is_buffer() ? "<opname>::<group>::GenKernels: setArg(<argument>) failed, err: "
                               : "<opname>::<group>() setArg(<argument>) failed, err: "};
}

// Whether the runtime took all arguments.
bool Bind(const cl::Kernel& kernel, const KernelLaunch& launch, const LaunchLog& log) {
  for (size_t i = 0; i < launch.arguments.size(); ++i) {
    const Argument& argument = launch.arguments[i];
    // The position in the list is the kernel's argument index, so the launch must list its
    // arguments in the order of the kernel's parameters.
    const int status = argument.Bind(kernel, i);
    // Logged before the status is judged, so that the refused argument shows up as "fail", too.
    if (log.Shows(launch.words->bound)) {
      const std::string value = argument.is_number() ? " = " + argument.Value() : "";
      log.Debug(launch.words->bound, {{"<argument>", argument.name()},
                                      {"< = value>", value},
                                      {"<index>", std::to_string(i)},
                                      {"<status>", std::to_string(status)},
                                      {"<outcome>", status == CL_SUCCESS ? "success" : "fail"}});
    }
    if (status == CL_SUCCESS) continue;
    // The first refusal ends the binding; later arguments aren't tried.
    return log.Refuse("argument " + std::to_string(i), RefusalOf(argument, *launch.words),
                      {{"<argument>", argument.name()},
                       {"<group>", argument.group()},
                       {"<index>", std::to_string(i)}},
                      status);
  }
  return true;
}

// " for memory 1 3 1" tells the kinds of memory that the buffers lie in.
std::string PlacesOf(const Arguments& arguments) {
  std::string places;
  for (const Argument& argument : arguments) {
    if (!argument.is_buffer()) continue;
    places += (places.empty() ? " for memory " : " ") + std::to_string(argument.memory());
  }
  return places;
}

// Programs go by the names of their arrays without the ending.
std::string_view NameOf(const DeviceProgram& program) {
  const std::string_view name = program.name;
  // "add_bin" becomes "add". Without the ending rfind gives npos, and substr keeps the whole name.
  return name.substr(0, name.rfind("_bin"));
}

}  // namespace

WorkSize OneWorkGroup(const cl::Device& device) { return WorkGroups(device, 1); }

WorkSize AllComputeUnits(const cl::Device& device) {
  return WorkGroups(device, DeviceNumber<cl_uint>(device, CL_DEVICE_MAX_COMPUTE_UNITS));
}

bool Launch(const KernelLaunch& launch, const LaunchTarget& target, KernelCache& kernels,
            const char* operator_name, const CallLog& call_log) {
  const LaunchLog log(launch, operator_name, call_log);
  // Operators differ in whether their numbers are logged before or after the lines about the
  // kernel; just one of the two calls runs.
  if (!launch.words->shows_arguments_last) ShowNumbers(launch, log);
  // Comes before the cache is asked, so a number that doesn't fit creates no kernel and binds
  // nothing.
  if (!FitNumbers(launch, log)) return false;
  // An executable is new each time, so its launches log the words for a created kernel, not those
  // for a reused one.
  const auto [kernel, is_new] = kernels.FindOrCreate(launch.program, launch.kernel, target.clinfo);
  if (!is_new) {
    log.Debug(launch.words->reused, {});
  } else if (kernel.is_empty()) {
    // Not the end of the launch: it goes on with the empty kernel. As the cache keeps that one,
    // the line appears when the entry is made and not on each reuse.
    log.Error(launch.words->no_program + std::string(" No program <program><places>"),
              {{"<program>", launch.program}, {"<places>", PlacesOf(launch.arguments)}});
  } else {
    log.Debug(launch.words->created, {{"<program>", NameOf(kernel.program)}});
    log.Info(launch.words->chosen);
  }
  if (launch.words->shows_arguments_last) ShowNumbers(launch, log);
  // The empty kernel takes no arguments, so binding any to it would be refused.
  if (!kernel.is_empty() && !Bind(kernel.kernel, launch, log)) return false;
  // Counted once the arguments are bound and before the launch is appended, so one that Append
  // refuses counts as well.
  if (launch.count != nullptr) ++*launch.count;

  static constexpr WorkSize kOneItem{3, {1, 1, 1}, {1, 1, 1}};
  // A single unnamed item is enough for the empty kernel, unless the launch wants it to stand in
  // with its own work size and name.
  const int status = kernel.is_empty() && !launch.empty_stands_in
                         ? Append(kernel.kernel, kOneItem, "", target)
                         : Append(kernel.kernel, launch.work, launch.name, target);
  if (status == CL_SUCCESS) {
    log.Debug(launch.words->launched, {});
    return true;
  }
  // A launch that only lacks its event wasn't refused, and never ends the process.
  const Refusal& own = launch.words->refused_launch;
  const bool ends_process = own.consequence == Refusal::kEndsProcess;
  // Only the pairing of a missing event with words that end the process switches to the usual
  // words; other refusals keep the operator's own.
  const Refusal& refusal =
      ends_process && status == kLaunchWithoutEvent ? kUsualWords.refused_launch : own;
  return log.Refuse(TextOf("the launch \"", launch.name, "\""), refusal,
                    {{"<kernel>", kernel.is_empty() ? "empty" : launch.kernel}}, status);
}

}  // namespace brivon::zelk::ops
