// Device work: the program for a tile, its arguments and its launch.
#include <algorithm>

#include "framework/kernel_launch.h"
#include "framework/option_text.h"
#include "framework/tile_geometry.h"
#include "ops/template/elementwise_extents.h"
#include "ops/template/elementwise_template.h"

namespace brivon::zelk::ops {
namespace {

std::string OperandOptions(const std::string& operand, const MappedMemory& memory,
                           TensorDataType type) {
  const std::string element = TensorTypeToCLDataType(type);
  return AddressSpaceOption(operand, memory.kind()) + " -D" + operand + "_TYPE=" + element +
         UniPointerOption(operand + "_PTR", memory.kind(), element);
}

// "uc" for uchar, "h" for half
std::string CrossSelectOption(const std::string& operand, TensorDataType type) {
  const std::string element = TensorTypeToCLDataType(type);
  return " -DVLX_CROSS_SELECT_" + operand + "_TYPE=vlx_cross_select_" +
         element.substr(0, element[0] == 'u' ? 2 : 1);
}

const char* ProgramWord(const MappedMemory& memory) {
  constexpr const char* kWords[] = {"none", "l1", "l2", "dram"};
  return kWords[memory.kind() < std::size(kWords) ? memory.kind() : 0];
}

// One word for operands that share a memory, otherwise a word for each, as in "l1_l1_dram". Most
// mixtures have no program, and none has one that reads constants outside L1.
std::string PlacementWords(const MappedTile& tile) {
  const auto is_shared = [&](const MappedMemory& memory) {
    return memory.kind() == tile.inputs[0].kind();
  };
  std::string words = ProgramWord(tile.inputs[0]);
  if (!std::all_of(tile.inputs.begin(), tile.inputs.end(), is_shared) ||
      !std::all_of(tile.outputs.begin(), tile.outputs.end(), is_shared)) {
    for (size_t i = 1; i < tile.inputs.size(); ++i) {
      words.append("_") += ProgramWord(tile.inputs[i]);
    }
    for (const MappedMemory& output : tile.outputs) words.append("_") += ProgramWord(output);
  }
  for (const MappedMemory& constant : tile.constants) {
    if (!constant.InL1()) words.append("_constant_in_") += ProgramWord(constant);
  }
  return words;
}

}  // namespace

std::string WidePointerOptions(const MappedTile& tile, const std::string& pointer,
                               const std::string& element) {
  return UniPointerOption("SRC1" + pointer, tile.inputs[0].kind(), element) +
         UniPointerOption("SRC2" + pointer, tile.inputs[1].kind(), element) +
         UniPointerOption("DST" + pointer, tile.outputs[0].kind(), element);
}

bool ElementwiseTemplate::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                                     BatchEvents* events, const TileJob_V2_0& job) {
  if (const std::optional<TileJob_V2_0> completed = WithWholeOutputPitches(job)) {
    return GenKernels(clinfo, waitEvents, events, *completed);
  }
  const std::string& name = op_info.custom_opname;
  const char* method = GenerationName();
  const auto log_position = [&](const char* step) {
    ZELK_LOG(DEBUG) << name << "::" << step << ": " << TileIndex(job) << "/" << TileCount(job)
                    << "]";
  };
  log_position("GenKernels");
  if (is_broadcast_) log_position(method);
  if (!is_supported_) {
    ZELK_LOG(ERROR) << kernel_name_ << "::" << method
                    << ": no kernel serves the operator: " << refusal_;
    return false;
  }
  if (!HasOperands(job, op_info.inputs.size() + ConstantCount(), op_info.outputs.size(),
                   kernel_name_) ||
      !FitsKernel(job, is_broadcast_, kernel_name_, ConstantCount()) ||
      (!is_broadcast_ && !FollowOutput(job, op_info.inputs.size(), kernel_name_))) {
    return false;
  }

  const MappedTile tile = Map(job);
  ZELK_LOG(DEBUG) << name << "::" << method << ": cl_flags = " << BuildOptions(tile);
  const bool is_padded = !is_broadcast_ && IsPadded(job);
  const OperatorKernel kernel = KernelForTarget(clinfo, tile, is_padded);
  if (kernel.kernel() == nullptr) {
    ZELK_LOG(ERROR) << kernel_name_ << "::" << method << ": the device runtime gave no kernel";
    return false;
  }
  if (!kernel.empty) {
    RequiredArgs args(KernelArgs(kernel), name, method);
    for (const MappedMemory& input : tile.inputs) {
      args.AddBuffer("tilejob.inputs.at(input_index)", input);
    }
    for (const MappedMemory& output : tile.outputs) {
      args.AddBuffer("tilejob.outputs.at(output_index)", output);
    }
    const auto add_extents = is_broadcast_ ? AddBroadcastExtents
                             : is_padded   ? AddPaddedExtents
                                           : AddRowExtents;
    add_extents(op_info, job, args);
    args.EnterMethod("SetExtraArgs");
    SetExtraArgs(tile, args);
  }
  const int status = AppendLaunch(clinfo, kernel.kernel, OneWorkGroup(clinfo.device), waitEvents,
                                  events, GetJobName(name, job));
  if (status == kLaunchWithoutEvent) {
    ZELK_LOG(ERROR) << kernel_name_ << "::" << method << ": the launch came back without an event";
    return false;
  }
  if (status != CL_SUCCESS) {
    ZELK_LOG(FATAL) << name << "::" << method << "() enqueue failed, err: " << status;
  }
  return true;
}

MappedTile ElementwiseTemplate::Map(const TileJob_V2_0& job) const {
  const auto map = [this](const std::vector<TileTensorInfo_V2_0>& operands,
                          const std::vector<Tensor_V2_0>& tensors) {
    std::vector<MappedMemory> memories;
    memories.reserve(tensors.size());
    for (size_t i = 0; i < tensors.size(); ++i) {
      memories.emplace_back(GetMemoryObject(operands[i], ElementSize(tensors[i].type)));
    }
    return memories;
  };
  MappedTile tile{job, map(job.inputs, op_info.inputs), map(job.outputs, op_info.outputs), {}};
  for (size_t i = 0; i < ConstantCount(); ++i) {
    tile.constants.emplace_back(MemoryInterface(), job.inputs[op_info.inputs.size() + i].memhdl);
  }
  return tile;
}

std::string ElementwiseTemplate::BuildOptions(const MappedTile& tile) const {
  const auto operand = [](const char* side, size_t i, bool is_numbered) {
    return side + (is_numbered ? std::to_string(i + 1) : "");
  };
  std::string options = " -cl-opt-sw-pipeline -cl-unroll-convergent-loop";
  if (!is_broadcast_) options += " ";
  for (size_t i = 0; i < tile.inputs.size(); ++i) {
    const std::string source = operand("SRC", i, is_broadcast_ || tile.inputs.size() > 1);
    const TensorDataType type = op_info.inputs[i].type;
    options += OperandOptions(source, tile.inputs[i], type);
    if (is_broadcast_) options += CrossSelectOption(source, type);
  }
  for (size_t i = 0; i < tile.outputs.size(); ++i) {
    options += OperandOptions(operand("DST", i, tile.outputs.size() > 1), tile.outputs[i],
                              op_info.outputs[i].type);
  }
  AddExtraFlags(tile, options);
  return options;
}

OperatorKernel ElementwiseTemplate::KernelForTarget(const OpenCLInfo_V2_0& clinfo,
                                                    const MappedTile& tile, bool is_padded) {
  Placement placement;
  for (const MappedMemory& input : tile.inputs) placement.Add(input);
  for (const MappedMemory& output : tile.outputs) placement.Add(output);
  for (const MappedMemory& constant : tile.constants) placement.Add(constant);
  OperatorKernel& kernel = kernels_[{is_padded, placement}];
  if (kernel.kernel() != nullptr) {
    ZELK_LOG(DEBUG) << op_info.custom_opname << "::" << GenerationName()
                    << ": Kernel has been created";
  } else {
    kernel = CreateKernelForTarget(clinfo, tile, kernel_name_ + (is_padded ? "_4d" : ""));
  }
  return kernel;
}

OperatorKernel ElementwiseTemplate::CreateKernelForTarget(const OpenCLInfo_V2_0& clinfo,
                                                          const MappedTile& tile,
                                                          const std::string& kernel_name) const {
  const std::string program = kernel_name_ + "_" + ProgramVariant() +
                              (is_broadcast_ ? "_broadcast_" : "_") + PlacementWords(tile) + "_bin";
  const DeviceProgram found = FindProgram(program);
  if (found) {
    ZELK_LOG(DEBUG) << op_info.custom_opname
                    << "::CreateKernelForTarget: use pre-build kernel binary: " << program;
  } else {
    ZELK_LOG(ERROR) << kernel_name_
                    << "::CreateKernelForTarget: kernel Unsupported build combination!: Run empty "
                       "kernel! No program "
                    << program;
  }
  return CreateKernelFrom(found, clinfo, kernel_name);
}

}  // namespace brivon::zelk::ops
