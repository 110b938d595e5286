#include "ops/template/generated_kernel.h"

#include "framework/kernel_args.h"
#include "framework/kernel_launch.h"
#include "framework/log.h"
#include "framework/option_text.h"
#include "framework/tile_geometry.h"

namespace brivon::zelk::ops {
namespace {

constexpr WorkSize kOneGroup{3, {64, 1, 1}, {64, 1, 1}};
constexpr WorkSize kOneItem{3, {1, 1, 1}, {1, 1, 1}};

Placement PlacementOf(std::span<const NamedArgument> arguments) {
  Placement placement;
  for (const NamedArgument& argument : arguments) {
    if (const auto* buffer = std::get_if<BufferArgument>(&argument.value)) {
      placement.Add(*buffer->memory);
    }
  }
  return placement;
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
        } else if constexpr (!std::is_same_v<Value, LocalByte>) {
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

OperatorKernel MakeKernel(const GeneratedKernel& kernel, std::span<const NamedArgument> arguments,
                          const OpenCLInfo_V2_0& clinfo) {
  std::string places;
  for (const NamedArgument& argument : arguments) {
    if (const auto* buffer = std::get_if<BufferArgument>(&argument.value)) {
      places += buffer->memory->InL1() ? "_L1" : "_L2";
    }
  }
  const bool is_in_l1 = places.find("_L2") == std::string::npos;
  const std::string name = kernel.name, tagged_name = name + "_" + kernel.tag;
  DeviceProgram program = FindProgram(tagged_name + places + "_bin");
  if (!program && is_in_l1) program = FindProgram(tagged_name + "_L1_bin");
  const char* report = "CreateKernelWithCLBinary!";
  if (!program && is_in_l1) {
    program = FindProgram(name + "_L1_bin");
    report = "[Halide] CreateKernelWithCLBinary!";
  }

  if (!kernel.empty_kernel_stands_in) {
    if (program) ZELK_LOG(DEBUG) << report;
  } else if (program) {
    ZELK_LOG(DEBUG) << "[Halide] " << name << "::GenKernels: CreateWithBinary";
  } else {
    ZELK_LOG(ERROR) << "[Halide] " << name
                    << "::GenKernels: Unsupported build combination! Run empty kernel!";
  }
  return CreateKernelFrom(program, clinfo, name);
}

void BindArguments(const GeneratedKernel& kernel, const cl::Kernel& made,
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

bool GeneratedKernels::Launch(const GeneratedKernel& kernel,
                              std::span<const NamedArgument> arguments, const LaunchTarget& target,
                              const std::string& job_name) {
  const bool is_logged = IsLogEnabled(OPLogSeverity::DEBUG);
  if (is_logged) LogKernel(kernel, options_, arguments);

  OperatorKernel& made = kernels_[{&kernel, PlacementOf(arguments)}];
  const bool is_new = made.kernel() == nullptr;
  if (is_new) made = MakeKernel(kernel, arguments, target.clinfo);

  const auto append = [&](const WorkSize& work, const std::string& name) {
    const int status =
        AppendLaunch(target.clinfo, made.kernel, work, target.wait_events, target.events, name);
    return WasLaunched(status, operator_name_, made.empty ? "empty" : kernel.name);
  };
  if (made.empty && !kernel.empty_kernel_stands_in) {
    ZELK_LOG(DEBUG) << "[Halide] Unsupported build combination! Run empty kernel!";
    return append(kOneItem, "");
  }
  if (is_logged && !is_new) {
    ZELK_LOG(DEBUG) << "[Halide] " << kernel.name << "::GenKernels: kernel created before";
  }
  if (!made.empty) BindArguments(kernel, made.kernel, arguments);
  if (is_logged) LogWorkSize(kernel);
  return append(kOneGroup, job_name);
}

}  // namespace brivon::zelk::ops
