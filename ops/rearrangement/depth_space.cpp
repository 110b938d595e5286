#include "ops/rearrangement/depth_space.h"

#include <algorithm>
#include <limits>

#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

struct ElementKind {
  TensorDataType type;
  const char* program_word;
  const char* options;
  const char* pointer;
};
constexpr ElementKind kKinds[] = {
    {TensorDataType::UInt8, "u8", " -DQuant", "uchar"},
    {TensorDataType::Int8, "s8", " -DSIGNED -DQuant", "char"},
    {TensorDataType::Float16, "fp16", " -DFP16", "ushort"},
    {TensorDataType::Float32, "fp32", " -DFP32", "uint"},
};

std::string BuildCLFlags(const ElementKind& kind, const std::string& variant,
                         const MappedMemory& input, const MappedMemory& output) {
  std::string options = kind.options + UnlessUntuned(kTuningOptions);
  options += variant == "general" ? " -DGeneralCase" : " -DUINT_VERSION";
  if (variant == "uint_mod") options += " -DMOD_64_NOT_0";
  const std::string pointer = variant == "general" ? kind.pointer : "uint";
  const auto add_space = [&](const std::string& operand, const MappedMemory& memory) {
    options += AddressSpaceOption(operand, memory.kind()) +
               UniPointerOption(operand, memory.kind(), pointer);
  };
  add_space("SRC", input);
  add_space("DST", output);
  return options;
}

}  // namespace

bool DepthSpaceOperator::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason,
                                     const Design& design, int32_t block_size) {
  reason.clear();
  ZELK_LOG(DEBUG) << design.name << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  return KeepsElements(check, info, design) &&
         check.RequireQuietly(block_size >= 1, design.name, "::IsSupported: Block size ",
                              block_size, "< 1") &&
         (!kQuantised8Bit.Has(info.inputs[0].type) || check.SameQuantisation(0, 0)) &&
         check.Within("Block size", block_size, 1, std::numeric_limits<uint16_t>::max());
}

// Whole rows; of as many as make one row of blocks, where blocks become pixels.
TileInfo_V2_0& DepthSpaceOperator::GetTileInfo() {
  if (!IsServed()) return tile_info;
  ProposeTile(design_.spreads ? 1 : static_cast<uint32_t>(block_size_),
              op_info.inputs[0].shape.dims[2]);
  return tile_info;
}

bool DepthSpaceOperator::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                                    BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, design_.name);
  if (!IsServed(job) || !IsReached(job.inputs[0], IsDense(job.inputs[0]), design_.name) ||
      !IsReached(job.outputs[0], IsDense(job.outputs[0]), design_.name)) {
    return false;
  }
  const MappedMemory input(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output(MemoryInterface(), job.outputs[0].memhdl);

  const RecordExtents from = FourEntries(job.inputs[0].shape.dims, 1);
  const RecordExtents to = FourEntries(job.outputs[0].shape.dims, 1);
  const ElementKind& kind =
      *std::find_if(std::begin(kKinds), std::end(kKinds),
                    [&](const ElementKind& known) { return known.type == op_info.inputs[0].type; });
  const std::string variant = ChooseVariant(from, to);
  ZELK_LOG(DEBUG) << "str_cl_flags = " << BuildCLFlags(kind, variant, input, output);
  const DeviceProgram program = FindProgram(kernel_ + "_" + kind.program_word + "_" +
                                            LevelWords(input, output) + "_" + variant + "_bin");
  TileLaunch launch(design_.name, {clinfo, waitEvents, events}, kernels_, program, kernel_.c_str(),
                    Placement(input, output));
  LogChoice(launch, input, output);

  launch.args.AddBuffer(input, input.placed());
  launch.args.RequireLastTaken(design_.name);
  launch.args.AddBuffer(output, output.placed());
  launch.args.RequireLastTaken(design_.name);
  for (const uint32_t value : {from[0], from[1], from[2], from[3], to[1], to[2], to[3],
                               static_cast<uint32_t>(block_size_)}) {
    launch.args.Add(value);
    launch.args.RequireLastTaken(design_.name);
  }
  return launch.Append(OneWorkGroup(clinfo.device), kernel_ + GetJobName("", job),
                       refused_launch_.c_str());
}

}  // namespace brivon::zelk::ops
