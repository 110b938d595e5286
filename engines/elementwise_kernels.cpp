// Device work: the program for a tile, its arguments and its launch.
#include <algorithm>

#include "engines/elementwise_extents.h"
#include "engines/elementwise_template.h"
#include "framework/broadcast.h"
#include "framework/option_text.h"
#include "framework/tile_position.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {
namespace {

constexpr KernelWords WordsFor(const char* reused, const char* refused_launch) {
  return {.argument = "<opname>::<group>: <argument> = <value>",
          .shows_arguments_last = true,
          .created = "<opname>::CreateKernelForTarget: use pre-build kernel binary:<variant>",
          .reused = reused,
          .no_program =
              "<kernel>::CreateKernelForTarget: kernel Unsupported build combination!: "
              "Run empty kernel!",
          .refused_launch = {refused_launch}};
}
constexpr KernelWords kWords = WordsFor("<opname>::GenKernels: Kernel has been created",
                                        "<opname>::GenKernels() enqueue failed, err: ");
constexpr KernelWords kBroadcastWords =
    WordsFor("<opname>::GenKernelsBroadcast: Kernel has been created",
             "<opname>::GenKernelsBroadcast() enqueue failed, err: ");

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

// One word for operands that share a memory, otherwise a word for each, as in "l1_l1_dram". Most
// mixtures have no program, and none has one that reads constants outside L1.
std::string PlacementWords(const MappedTile& tile) {
  const auto is_shared = [&](const MappedMemory& memory) {
    return memory.kind() == tile.inputs[0].kind();
  };
  std::string words = tile.inputs[0].place();
  if (!std::all_of(tile.inputs.begin(), tile.inputs.end(), is_shared) ||
      !std::all_of(tile.outputs.begin(), tile.outputs.end(), is_shared)) {
    for (size_t i = 1; i < tile.inputs.size(); ++i) {
      words.append("_") += tile.inputs[i].place();
    }
    for (const MappedMemory& output : tile.outputs) words.append("_") += output.place();
  }
  for (const MappedMemory& constant : tile.constants) {
    if (!constant.InL1()) words.append("_constant_in_") += constant.place();
  }
  return words;
}

// The channel of the whole tensor with which the memory of a tile begins.
uint64_t FirstChannel(const TileTensorInfo_V2_0& operand) {
  const std::vector<uint32_t>& from = operand.src_offset.offsets;
  const uint32_t own = operand.offset.offsets.back();
  return from.empty() || from.back() < own ? 0 : from.back() - own;
}

}  // namespace

std::string WidePointerOptions(const MappedTile& tile, const std::string& pointer,
                               const std::string& element) {
  return UniPointerOption("SRC1" + pointer, tile.inputs[0].kind(), element) +
         UniPointerOption("SRC2" + pointer, tile.inputs[1].kind(), element) +
         UniPointerOption("DST" + pointer, tile.outputs[0].kind(), element);
}

bool ElementwiseTemplate::Generate(const Tile& tile) {
  if (is_broadcast_) {
    tile.log("<opname>::GenKernelsBroadcast: ",
             {{"", [&] { return TextOf(TileIndex(tile.job), "/", TileCount(tile.job), "]"); }}});
  }
  if (!InputsFillOutput(tile, is_broadcast_)) return false;
  const bool is_padded = !is_broadcast_ && IsPadded(tile);
  if (!(is_broadcast_ ? InputsHoldOutput(tile) : InputsFollowOutput(tile, is_padded))) return false;
  const MappedTile mapped = MapOperands(tile);
  tile.log(is_broadcast_ ? "<opname>::GenKernelsBroadcast: " : "<opname>::GenKernels: ",
           {{"cl_flags = ", [&] { return BuildOptions(mapped); }}});
  KernelLaunch launch =
      CreateKernelForTarget(tile, mapped, {SetKernelName(mapped), is_padded ? "_4d" : ""});
  const ArgumentList arguments = MakeArguments(mapped, is_padded);
  launch.arguments = arguments;
  return tile.Launch(launch);
}

MappedTile ElementwiseTemplate::MapOperands(const Tile& tile) const {
  const auto map = [&](const std::vector<TileTensorInfo_V2_0>& operands,
                       const std::vector<Tensor_V2_0>& tensors) {
    std::vector<MappedMemory> memories;
    memories.reserve(tensors.size());
    for (size_t i = 0; i < tensors.size(); ++i) {
      memories.push_back(tile.MapAtOffset(operands[i], tensors[i].type));
    }
    return memories;
  };
  MappedTile mapped{
      tile.job, map(tile.job.inputs, op_info.inputs), map(tile.job.outputs, op_info.outputs), {}};
  for (size_t i = op_info.inputs.size(); i < tile.job.inputs.size(); ++i) {
    const uint64_t begin = FirstChannel(tile.job.inputs[0]) * sizeof(float);
    mapped.constants.push_back(tile.Map(tile.job.inputs[i], begin));
  }
  return mapped;
}

ArgumentList ElementwiseTemplate::MakeArguments(const MappedTile& tile, bool is_padded) const {
  ArgumentList arguments;
  arguments.BeginGroup(is_broadcast_ ? "GenKernelsBroadcast" : "GenKernels");
  for (const MappedMemory& input : tile.inputs) {
    arguments.Add("tilejob.inputs.at(input_index)", input.general());
  }
  for (const MappedMemory& output : tile.outputs) {
    arguments.Add("tilejob.outputs.at(output_index)", output.general());
  }
  SetTmpBufArgs(tile, arguments);
  const auto add_extents = is_broadcast_ ? AddBroadcastExtents
                           : is_padded   ? AddPaddedExtents
                                         : AddRowExtents;
  add_extents(op_info, tile.job, arguments);
  arguments.BeginGroup("SetExtraArgs");
  SetExtraArgs(tile, arguments);
  return arguments;
}

KernelLaunch ElementwiseTemplate::CreateKernelForTarget(const Tile& tile, const MappedTile& mapped,
                                                        const JoinedText& kernelName) const {
  const JoinedText program = {name(), "_", ProgramVariant(), is_broadcast_ ? "_broadcast_" : "_",
                              PlacementWords(mapped)};
  return {.program = {program, "_bin"},
          .kernel = kernelName,
          .arguments = {},
          .work = OneWorkGroup(tile.device()),
          .name = tile.JobName(op_info.custom_opname),
          .words = is_broadcast_ ? &kBroadcastWords : &kWords,
          .variant = tile.log.is_on() ? LoggedProgram(program) : ""};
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

}  // namespace brivon::zelk::ops
