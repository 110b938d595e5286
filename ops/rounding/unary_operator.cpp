#include "ops/rounding/unary_operator.h"

#include <algorithm>

#include "framework/description.h"
#include "framework/log.h"
#include "framework/tile_geometry.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {
namespace {

// Whether an operand is one row from the start of its memory.
bool IsRow(const OperandGeometry& operand) {
  return operand.origin == FourValues{} &&
         std::all_of(operand.extents.begin() + 1, operand.extents.end(),
                     [](int32_t extent) { return extent == 1; });
}

}  // namespace

bool HasOperandsOf(TypeSet types, SupportCheck& check) {
  return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) && check.OutputRank(0) &&
         check.InputType(0, types) && check.OutputType(0, types);
}

bool AddRow(const UnaryTile& tile, ArgumentList& arguments) {
  arguments.Add(kInput.buffer, GeneralBuffer(tile.input_memory));
  arguments.Add(kOutput.buffer, GeneralBuffer(tile.output_memory));
  arguments.Add(kOutput.extents[0], tile.output.extents[0]);
  arguments.AddBlocks({.block_bits = 8, .part_bits = 8, .names = {"_t25__0", "_t23"}},
                      tile.output.extents);
  return IsRow(tile.input) && IsRow(tile.output);
}

bool UnaryOperatorBase::IsSupported(const UnaryOperatorTable& table, const ZelkOpInfo_V2_0& info,
                                    std::string& reason) {
  ZELK_LOG(DEBUG) << "[Halide] " << table.name << "::IsSupported: opinfo=" << info;
  reason.clear();
  SupportCheck check(info, reason);
  return table.is_supported(check, info);
}

void UnaryOperatorBase::Initialize() {
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::Initialize: opinfo=" << op_info;
}

FusionInfo_V2_0& UnaryOperatorBase::GetFusionInfo() {
  fusion_info.type = kTileFusion;
  return fusion_info;
}

TileInfo_V2_0& UnaryOperatorBase::GetTileInfo() {
  ProposeTiles(table_.tile, table_.name, table_.types, op_info, false, tile_info);
  return tile_info;
}

bool UnaryOperatorBase::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  if (!table_.plans_dynamic_shapes || !IsDynamic(op_info)) return true;
  const auto size = static_cast<int>(1024 * ElementSize(FindVariant().type));
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::RequestInternalMemory: " << size
                  << " bytes for shared";
  shared_memory_ = RequestMemory(size, kL1Memory, 0, false, "shared");
  return true;
}

// The one for the element types of the description; ends the process when there is none.
const UnaryVariant& UnaryOperatorBase::FindVariant() const {
  const auto serves = [](const std::vector<Tensor_V2_0>& operands, const UnaryVariant& variant) {
    return !operands.empty() && operands[0].type == variant.type;
  };
  const auto found = std::find_if(
      table_.variants.begin(), table_.variants.end(), [&](const UnaryVariant& variant) {
        return serves(op_info.inputs, variant) && serves(op_info.outputs, variant);
      });
  if (found == table_.variants.end()) {
    ZELK_LOG(FATAL) << "Unspecified kernel for current model: opinfo=" << op_info;
  }
  return *found;
}

void UnaryOperatorBase::RequireDense(const char* side, const TileTensorInfo_V2_0& operand) const {
  const std::vector<uint32_t>&shape = operand.shape.dims, &pitch = operand.pitch.dims;
  const auto padded = std::mismatch(shape.begin(), shape.end(), pitch.begin()).first;
  if (padded == shape.end()) return;
  ZELK_LOG(FATAL) << side << " tensor cannot be reshaped to 1D!\ndim: " << padded - shape.begin()
                  << "\nopinfo=" << op_info;
}

bool UnaryOperatorBase::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                                   BatchEvents* events, const TileJob_V2_0& job) {
  if (!HasOperands(job, 1, 1, table_.name) || !FitsKernel(job, false, table_.name)) return false;
  const MappedMemory input_memory(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output_memory(MemoryInterface(), job.outputs[0].memhdl);
  // No kernel reads it, but the host sees that it is in use.
  const MappedMemory shared_memory(MemoryInterface(), shared_memory_);
  if (IsLogEnabled(OPLogSeverity::DEBUG)) {
    LogTilePosition(job, std::string("[Halide] ") + table_.name);
  }
  if (table_.insists_on_dense_tiles) {
    RequireDense("Input", job.inputs[0]);
    RequireDense("Output", job.outputs[0]);
  }
  const GeneratedKernel& kernel = FindVariant().kernel;

  const std::vector<TileExtents> tile = HalideCommon::FlattenTile(job);
  const OperandGeometry input(tile[0]), output(tile[job.inputs.size()]);
  if (input.extents != output.extents &&
      !HaveEqualExtents(job.inputs[0], job.outputs[0], table_.name)) {
    return false;
  }
  ArgumentList arguments;
  const bool fits = table_.add_arguments({input_memory, output_memory, input, output}, arguments);
  if (!fits && input_memory.InL1() && output_memory.InL1()) {
    ZELK_LOG(ERROR) << table_.name
                    << ": the kernel takes one row from the start of its memory, not "
                    << job.inputs[0].shape.DebugStr() << " at " << job.inputs[0].offset;
    return false;
  }
  return kernels_.Launch(kernel, arguments.Finish(), {clinfo, waitEvents, events},
                         GetJobName(kernel.name, job));
}

}  // namespace brivon::zelk::ops
