#include "ops/template/generated_kernel.h"

#include <string>

#include "framework/option_text.h"
#include "ops/template/generated_arguments.h"

namespace brivon::zelk::ops {
namespace {

constexpr WorkSize kOneGroup{3, {64, 1, 1}, {64, 1, 1}};

constexpr KernelWords kWords{
    .argument = nullptr,  // shown here, with the options
    .created = "CreateKernelWithCLBinary!",
    .reused = "[Halide] <kernel>::GenKernels: kernel created before",
    .no_program = "[Halide] Unsupported build combination! Run empty kernel!",
    .refused_buffer = "FATAL: [Halide] <kernel>::GenKernels: setArg <argument> fail, err: ",
    .refused_value = "FATAL: [Halide] <kernel>::GenKernels: setArg <argument> fail, err: ",
};

KernelWords WordsFor(const GeneratedKernel& kernel, const CallLog& log) {
  KernelWords words = kWords;
  if (log.is_on() && FindProgram(JoinedText{kernel.name, "_L1_bin"})) {
    words.created = "[Halide] CreateKernelWithCLBinary!";
  }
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
  for (const auto& [name, memory] : arguments.buffers()) placement += PlacementOption(name, memory);
  log("", {{"clFlags = ", options}, {"kernelFlags = -DBUILD_", kernel.name + placement}});
}

// The program of the full name, or the one that serves operands in L1 only.
DeviceProgram FindGeneratedProgram(std::string_view program, std::string_view kernel) {
  if (const DeviceProgram found = FindProgram(program)) return found;
  const size_t places = program.find("_L1", kernel.size());
  if (places == program.npos || program.find("_L2", kernel.size()) != program.npos) return {};
  const DeviceProgram found = FindProgram(JoinedText{program.substr(0, places), "_L1_bin"});
  return found ? found : FindProgram(JoinedText{kernel, "_L1_bin"});
}

}  // namespace

bool LaunchGenerated(const Tile& tile, const GeneratedKernel& kernel,
                     const GeneratedArguments& arguments, const char* options) {
  if (tile.log.is_on()) LogKernel(tile.log, kernel, options, arguments);
  JoinedText program{kernel.name, "_", kernel.tag};
  for (const auto& [name, memory] : arguments.buffers()) {
    program.Add(memory == kL1Memory ? "_L1" : "_L2");
  }
  program.Add("_bin");
  const KernelWords words = WordsFor(kernel, tile.log);
  if (!tile.Launch({.program = program,
                    .kernel = kernel.name,
                    .arguments = arguments,
                    .work = kOneGroup,
                    .name = tile.JobName(kernel.name),
                    .words = &words,
                    .find_program = FindGeneratedProgram,
                    .empty_stands_in = kernel.empty_kernel_stands_in})) {
    return false;
  }
  tile.log("[Halide] ",
           {{kernel.name, "::global_dim=64x1x1"}, {kernel.name, "::local_dim=64x1x1"}});
  return true;
}

}  // namespace brivon::zelk::ops
