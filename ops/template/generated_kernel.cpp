#include "ops/template/generated_kernel.h"

#include <algorithm>

#include "framework/kernel_args.h"
#include "framework/kernel_launch.h"
#include "framework/log.h"
#include "framework/option_text.h"
#include "framework/tile_geometry.h"

namespace brivon::zelk::ops {
namespace {

constexpr WorkSize kOneGroup{3, {64, 1, 1}, {64, 1, 1}};
constexpr WorkSize kOneItem{3, {1, 1, 1}, {1, 1, 1}};
constexpr char kNoProgram[] = "Unsupported build combination! Run empty kernel!";

// "_L1_L2" for two buffers of which only the first lies in L1.
std::string PlacesOf(std::span<const NamedArgument> arguments) {
  std::string places;
  for (const NamedArgument& argument : arguments) {
    if (const auto* buffer = std::get_if<BufferArgument>(&argument.value)) {
      places += buffer->memory->InL1() ? "_L1" : "_L2";
    }
  }
  return places;
}

// " -D__address_space__input1=__fast_global -D__uni_ptr__input1_ureg=fast_global" for "_input1".
std::string PlacementOption(const char* argument, const MappedMemory& memory) {
  const std::string operand = argument + 1;
  const std::string space = AddressSpace(memory.kind());
  return " -D__address_space__" + operand + "=" + space + " -D__uni_ptr__" + operand +
         "_ureg=" + space.substr(2);
}

void LogArgument(const NamedArgument& argument) {
  std::visit(
      [&](const auto& value) {
        using Value = std::decay_t<decltype(value)>;
        if constexpr (std::is_same_v<Value, BufferArgument>) {
          ZELK_LOG(DEBUG) << "[Halide] kernel_0: argument " << argument.name << " is a buffer";
        } else if constexpr (std::is_arithmetic_v<Value>) {
          ZELK_LOG(DEBUG) << "[Halide] kernel_0: argument " << argument.name << " = " << +value;
        }
      },
      argument.value);
}

void LogKernel(const GeneratedKernel& kernel, const char* options,
               std::span<const NamedArgument> arguments) {
  ZELK_LOG(DEBUG) << kLogRuler;
  ZELK_LOG(DEBUG) << "[Halide] kernel_0: " << kernel.name;
  ZELK_LOG(DEBUG) << kLogRuler;
  std::string kernel_options = std::string("-DBUILD_") + kernel.name;
  for (const NamedArgument& argument : arguments) {
    LogArgument(argument);
    if (const auto* buffer = std::get_if<BufferArgument>(&argument.value)) {
      kernel_options += PlacementOption(argument.name, *buffer->memory);
    }
  }
  ZELK_LOG(DEBUG) << kLogRuler;
  ZELK_LOG(DEBUG) << "clFlags = " << options;
  ZELK_LOG(DEBUG) << "kernelFlags = " << kernel_options;
  ZELK_LOG(DEBUG) << kLogRuler;
}

void LogWorkSize(const GeneratedKernel& kernel) {
  ZELK_LOG(DEBUG) << kLogRuler;
  ZELK_LOG(DEBUG) << "[Halide] " << kernel.name << "::global_dim=64x1x1";
  ZELK_LOG(DEBUG) << "[Halide] " << kernel.name << "::local_dim=64x1x1";
  ZELK_LOG(DEBUG) << kLogRuler;
}

OperatorKernel MakeKernel(const GeneratedKernel& kernel, const std::string& places,
                          const OpenCLInfo_V2_0& clinfo) {
  const bool is_in_l1 = places.find("_L2") == std::string::npos;
  const std::string name = kernel.name, tagged_name = name + "_" + kernel.tag;
  DeviceProgram program = FindProgram(tagged_name + places + "_bin");
  if (!program && is_in_l1) program = FindProgram(tagged_name + "_L1_bin");
  const char* report = "CreateKernelWithCLBinary!";
  if (!program && is_in_l1) {
    program = FindProgram(name + "_L1_bin");
    report = "[Halide] CreateKernelWithCLBinary!";
  }

  const std::string prefix = "[Halide] " + name + "::GenKernels: ";
  if (!program && kernel.no_program != nullptr) {
    ZELK_LOG(ERROR) << kernel.no_program;
  } else if (!program) {
    ZELK_LOG(ERROR) << (kernel.empty_kernel_stands_in ? prefix : "[Halide] ") << kNoProgram;
  } else if (kernel.empty_kernel_stands_in) {
    ZELK_LOG(DEBUG) << prefix << "CreateWithBinary";
  } else {
    ZELK_LOG(DEBUG) << report;
  }
  return CreateKernelFrom(program, clinfo, name);
}

void BindArguments(const GeneratedKernel& kernel, const OperatorKernel& made,
                   std::span<const NamedArgument> arguments) {
  KernelArgs bound(made);
  for (const NamedArgument& argument : arguments) {
    const int status = std::visit(
        [&](const auto& value) {
          using Value = std::decay_t<decltype(value)>;
          if constexpr (std::is_same_v<Value, BufferArgument>) {
            return bound.AddBuffer(*value.memory, value.buffer);
          } else if constexpr (std::is_same_v<Value, LocalByte>) {
            return bound.AddLocalMemory(1);
          } else if constexpr (std::is_same_v<Value, WorkGroupId>) {
            bound.Add(int32_t{0});
            return CL_SUCCESS;
          } else {
            return bound.Add(value);
          }
        },
        argument.value);
    if (status == CL_SUCCESS) continue;
    ZELK_LOG(FATAL) << "[Halide] " << kernel.name << "::GenKernels: setArg " << argument.name
                    << " fail, err: " << status;
  }
}

}  // namespace

const OperatorKernel& GeneratedKernels::FindOrMake(const GeneratedKernel& kernel,
                                                   std::span<const NamedArgument> arguments,
                                                   const OpenCLInfo_V2_0& clinfo) {
  const std::string places = PlacesOf(arguments);
  auto made = std::find_if(kernels_.begin(), kernels_.end(), [&](const MadeKernel& known) {
    return known.places == places && known.tag == kernel.tag && known.name == kernel.name;
  });
  if (made == kernels_.end()) made = kernels_.insert(made, {kernel.name, kernel.tag, places, {}});
  if (made->kernel.kernel() == nullptr) {
    made->kernel = MakeKernel(kernel, places, clinfo);
  } else {
    ZELK_LOG(DEBUG) << "[Halide] " << kernel.name << "::GenKernels: kernel created before";
  }
  return made->kernel;
}

bool GeneratedKernels::Launch(const GeneratedKernel& kernel,
                              std::span<const NamedArgument> arguments, const LaunchTarget& target,
                              const std::string& job_name) {
  const bool is_logged = IsLogEnabled(OPLogSeverity::DEBUG);
  if (is_logged) LogKernel(kernel, options_, arguments);

  const OperatorKernel& made = FindOrMake(kernel, arguments, target.clinfo);

  const auto append = [&](const WorkSize& work, const std::string& name) {
    const int status =
        AppendLaunch(target.clinfo, made.kernel, work, target.wait_events, target.events, name);
    return WasLaunched(status, operator_name_, made.empty ? "empty" : kernel.name);
  };
  if (made.empty && !kernel.empty_kernel_stands_in) {
    return append(kOneItem, "");
  }
  BindArguments(kernel, made, arguments);
  if (is_logged) LogWorkSize(kernel);
  return append(kOneGroup, job_name);
}

}  // namespace brivon::zelk::ops
