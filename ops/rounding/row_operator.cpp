#include "ops/rounding/row_operator.h"

#include <algorithm>
#include <span>

#include "engines/generated_arguments.h"
#include "engines/tile_proposal.h"
#include "framework/description.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

// Whether an operand is one row from the start of its memory.
bool IsRow(const OperandGeometry& operand) {
  return operand.origin == FourValues{} &&
         std::all_of(operand.extents.begin() + 1, operand.extents.end(),
                     [](int32_t extent) { return extent == 1; });
}

}  // namespace

void RowOperator::ProposeTiles() {
  Tensor_V2_0 input = op_info.inputs[0];
  if (may_be_dynamic) input.shape = KnownShape(input);
  ops::ProposeTiles({.largest = {1, 1, 64, 256}, .aligns_to_first = true}, {input}, false, log,
                    tile_info);
}

bool RowOperator::Generate(const Tile& tile) {
  const std::optional<UnaryOperands> operands = UnaryOperands::Describe(tile, true);
  if (!operands) return false;
  const auto& [input_memory, output_memory, input, output] = *operands;
  if (!(IsRow(input) && IsRow(output)) && input_memory.InL1() && output_memory.InL1()) {
    const TileTensorInfo_V2_0& refused = IsRow(input) ? tile.job.outputs[0] : tile.job.inputs[0];
    return tile.Refuse("the kernel takes one row from the start of its memory, not ",
                       refused.shape.DebugStr(), " at ", refused.offset);
  }

  GeneratedArguments arguments;
  arguments.Add(kInput.buffer, input_memory);
  arguments.Add(kOutput.buffer, output_memory);
  arguments.Add(kOutput.extents[0], output.extents[0]);
  arguments.AddBlocks({.block_bits = 8, .names = {"_t25__0", "_t23"}}, output.extents);
  const bool is_half = op_info.inputs[0].type == TensorDataType::Float16;
  return LaunchGenerated(tile, KernelFor(is_half), arguments.Finish());
}

bool DynamicRowOperator::HasDynamicOperands(SupportCheck& check) {
  return !check.is_asked && check.InputCount(1) && check.OutputCount(1) && check.InputRank(0, 0) &&
         check.OutputRank(0, 0) && check.InputType(0, kFloats) && check.OutputType(0, kFloats) &&
         check.SameType(0, 0);
}

void DynamicRowOperator::RequireDense(const char* side, const TileTensorInfo_V2_0& operand) const {
  if (IsDense(operand)) return;
  const std::span<const uint32_t> shape = operand.shape.dims;
  size_t padded = 1;
  while (IsDense(shape.first(padded + 1), operand.pitch.dims)) ++padded;
  ZELK_LOG(FATAL) << side << " tensor cannot be reshaped to 1D!\ndim: " << padded
                  << "\nopinfo=" << op_info;
}

std::vector<ShapeOffset> DynamicRowOperator::OutputTiles(const std::vector<ShapeOffset>& inputs) {
  if (!IsDynamic(op_info) || inputs.empty()) return Operator::OutputTiles(inputs);
  return {inputs.front()};  // the output may not know its size
}

bool DynamicRowOperator::ReserveMemory(const std::vector<Shape_V2_0>&) {
  if (!IsDynamic(op_info)) return true;
  const uint32_t size = 1024 * ElementSize(op_info.inputs[0].type);
  log({{"", [&] { return TextOf(size, " bytes for shared"); }}});
  return Reserve(shared_memory_, "shared", size, kL1Memory, false);
}

bool DynamicRowOperator::Generate(const Tile& tile) {
  // No kernel reads it, but the host sees that it is in use.
  const MappedMemory shared_memory = tile.Map(shared_memory_);
  if (!HaveEqualSize(tile)) return false;
  RequireDense("Input", tile.job.inputs[0]);
  RequireDense("Output", tile.job.outputs[0]);
  return RowOperator::Generate(tile);
}

}  // namespace brivon::zelk::ops
