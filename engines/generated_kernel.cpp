/*
 * Launches a generated kernel for one tile. The memory of the buffer arguments picks the program,
 * whose name is put together from the kernel's name, its tag and the placements, so the order of
 * the buffers in the argument list is part of the lookup. The arguments are logged before the
 * launch, the work sizes only after one that succeeded.
 */
#include "engines/generated_kernel.h"

#include <algorithm>
#include <string>

#include "engines/generated_arguments.h"
#include "framework/option_text.h"

namespace brivon::zelk::ops {
namespace {

// Global and local size are equal, which makes the launch a single work group. The log text in
// LaunchGenerated spells out 64x1x1 by itself and has to change along with this.
constexpr WorkSize kOneGroup{3, {64, 1, 1}, {64, 1, 1}};

constexpr KernelWords kWords{
    .created = "CreateKernelWithCLBinary!",
    .reused = "[Halide] <kernel>::GenKernels: kernel created before",
    .no_program = "[Halide] Unsupported build combination! Run empty kernel!",
    .refused_argument = {"[Halide] <kernel>::GenKernels: setArg <argument> fail, err: "},
};

// The order of the assignments matters: a kernel's own no_program replaces the text that
// empty_kernel_stands_in brings, and that flag's text for a new kernel replaces the one for a
// missing tag.
KernelWords WordsFor(const GeneratedKernel& kernel) {
  KernelWords words = kWords;
  if (kernel.tag == nullptr) words.created = "[Halide] CreateKernelWithCLBinary!";
  if (kernel.empty_kernel_stands_in) {
    words.created = "[Halide] <kernel>::GenKernels: CreateWithBinary";
    words.no_program =
        "[Halide] <kernel>::GenKernels: Unsupported build combination! Run empty kernel!";
  }
  if (kernel.no_program != nullptr) words.no_program = kernel.no_program;
  return words;
}

// " -D__address_space__input1=__fast_global -D__uni_ptr__input1_ureg=fast_global" for "_input1".
std::string PlacementOption(const std::string& operand, MemoryType memory) {
  const std::string space = AddressSpace(memory);
  return " -D__address_space_" + operand + "=" + space + " -D__uni_ptr_" + operand +
         "_ureg=" + space.substr(2);
}

void LogKernel(const CallLog& log, const GeneratedKernel& kernel, const char* options,
               const GeneratedArguments& arguments) {
  log("[Halide] kernel_0: ", {kernel.name});
  for (const Argument& argument : Arguments(arguments)) {
    if (!argument.is_number() && !argument.is_buffer()) continue;
    log("[Halide] kernel_0: argument ", {{"", argument}});
  }
  std::string placement;
  for (const Argument& argument : Arguments(arguments)) {
    if (argument.is_buffer()) placement += PlacementOption(argument.name(), argument.memory());
  }
  log("", {{"clFlags = ", options}, {"kernelFlags = -DBUILD_", kernel.name + placement}});
}

JoinedText ProgramFor(const GeneratedKernel& kernel, const GeneratedArguments& arguments) {
  const Arguments all = arguments;
  const auto lies_elsewhere = [](const Argument& argument) {
    return argument.is_buffer() && argument.memory() != kL1Memory;
  };
  JoinedText program = kernel.name;
  if (kernel.tag != nullptr) program = {kernel.name, "_", kernel.tag};
  // A list without buffers also counts as lying in L1 alone. One buffer elsewhere brings back the
  // full ending, with a part for each buffer: L1, L2 and L1 give "_L1_L2_L1". Memory other than L1
  // is named "_L2".
  if (kernel.only_in_l1 && std::none_of(all.begin(), all.end(), lies_elsewhere)) {
    program.Add("_L1");
  } else {
    for (const Argument& argument : all) {
      if (argument.is_buffer()) program.Add(lies_elsewhere(argument) ? "_L2" : "_L1");
    }
  }
  program.Add("_bin");
  return program;
}

}  // namespace

bool LaunchGenerated(const Tile& tile, const GeneratedKernel& kernel,
                     const GeneratedArguments& arguments, const char* options) {
  if (tile.log.is_on()) LogKernel(tile.log, kernel, options, arguments);
  // Launch gets the address of these words, so they need a variable that outlives the call.
  const KernelWords words = WordsFor(kernel);
  const JoinedText program = ProgramFor(kernel, arguments);
  if (!tile.Launch({.program = program,
                    .kernel = kernel.name,
                    .arguments = arguments,
                    .work = kOneGroup,
                    .name = tile.JobName(kernel.name),
                    .words = &words,
                    .empty_stands_in = kernel.empty_kernel_stands_in})) {
    return false;
  }
  // Without a program the empty kernel ran on a single work item, unless it stands in as the
  // kernel itself, so these sizes would be untrue then.
  if (tile.log.is_on() && (kernel.empty_kernel_stands_in || FindProgram(program))) {
    tile.log("[Halide] ",
             {{kernel.name, "::global_dim=64x1x1"}, {kernel.name, "::local_dim=64x1x1"}});
  }
  return true;
}

}  // namespace brivon::zelk::ops
