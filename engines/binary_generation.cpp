// Kernel generation of the operators with two inputs.
#include <algorithm>

#include "engines/binary_operator.h"
#include "engines/halide_common.h"
#include "framework/broadcast.h"
#include "framework/record_extents.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {
namespace {

struct Rescalings {
  Rescaling input1, input2, output;
};

// Turns a subtraction into an addition by negating the second multiplier: with multipliers of 1, 5
// and 3 give 5 * 1 + 3 * -1 = 2. A comparison has no rescaled output, so that member keeps its
// default.
Rescalings RescaleOperands(const ZelkOpInfo_V2_0& info, const BinaryTable& table) {
  Rescalings result;
  result.input1 = RescaleInput(info, 0);
  result.input2 = RescaleInput(info, 1);
  if (table.subtracts) result.input2.multiplier = -result.input2.multiplier;
  if (!table.compares) result.output = RescaleOutput(info);
  return result;
}

void LogRescaling(const CallLog& log, const OperandNames& names, const Rescaling& rescaling) {
  // The output is told apart by the address of its names, so callers must pass kOutput itself and
  // not a copy. Its offset is logged as unsigned, where -3 becomes 4294967293.
  const auto offset = static_cast<uint32_t>(rescaling.offset);
  log("<name>::", {{names.zero_point, &names == &kOutput ? TextOf("_32 = ", offset)
                                                         : TextOf("_32 = ", rescaling.offset)},
                   {names.multiplier, TextOf("_32 = ", rescaling.multiplier)},
                   {names.shift, TextOf("_32 = ", static_cast<uint32_t>(rescaling.right_shift))}});
}

void LogRescalings(const CallLog& log, const BinaryTable& table, const Rescalings& rescalings) {
  LogRescaling(log, kInput1, rescalings.input1);
  LogRescaling(log, kInput2, rescalings.input2);
  if (!table.compares) LogRescaling(log, kOutput, rescalings.output);
}

void LogStrides(const CallLog& log, const BinaryTable& table, const OperandNames& names,
                const FourValues& strides) {
  const char* end = table.logs_values_last ? "_stride[<i>] = " : "_stride<i>_32 = ";
  // The temporary string behind c_str() lives until the end of this full expression, so the log
  // call can still read it.
  log("<name>::", {{TextOf(names.buffer, end).c_str(), strides}});
}

}  // namespace

// Returns false for a tile whose shapes this operator can't take, before any memory is mapped.
// After those checks the result is that of LaunchGenerated.
bool BinaryOperator::Generate(const Tile& tile) {
  if (!InputsFillOutput(tile, broadcasts_)) return false;
  if (broadcasts_ && !InputsHoldOutput(tile)) return false;
  const BinaryTable& table = this->table();
  // Kernels for other types don't take these values; the log shows them all the same.
  const bool is_rescaled = kQuantised8Bit.Has(op_info.inputs[0].type);
  const bool logs_rescalings = tile.log.is_on() && table.input_types.Has(TensorDataType::Int8);
  Rescalings rescalings;
  if (is_rescaled || logs_rescalings) rescalings = RescaleOperands(op_info, table);
  if (logs_rescalings && !table.logs_values_last) LogRescalings(tile.log, table, rescalings);

  const std::vector<TileExtents> flattened = HalideCommon::FlattenTile(tile.job, tile.log);
  OperandGeometry input1(flattened[0]), input2(flattened[1]);
  // The flattened extents list the inputs first, so the first output comes right after them.
  const OperandGeometry output(flattened[tile.job.inputs.size()]);
  const auto follows_output = [&](size_t i, const OperandGeometry& input) {
    return input.extents == output.extents || HaveEqualExtents(tile, i);
  };
  if (!broadcasts_ && !(follows_output(0, input1) && follows_output(1, input2))) return false;
  // Both strides are worked out before map_input gets to either geometry, since each depends on
  // both inputs and LeaveOutRepeated may change the one it is called on.
  const FourValues strides1 = input1.BroadcastStrides(input2);
  const FourValues strides2 = input2.BroadcastStrides(input1);
  // FlattenTile is handed the log as well, so the flag in the table decides whether the rescalings
  // come before or after that call in the log.
  if (logs_rescalings && table.logs_values_last) LogRescalings(tile.log, table, rescalings);
  if (tile.log.is_on()) {
    LogStrides(tile.log, table, kInput1, strides1);
    LogStrides(tile.log, table, kInput2, strides2);
  }

  // The result is dereferenced at once, so the table must list a variant for each input type that
  // gets here, with and without broadcasting as needed.
  const BinaryVariant& variant =
      *std::find_if(table.variants.begin(), table.variants.end(), [&](const BinaryVariant& one) {
        return one.type == op_info.inputs[0].type && one.broadcasts == broadcasts_;
      });
  const auto map_input = [&](size_t i, OperandGeometry& input, const FourValues& strides) {
    uint32_t begin = input.LeaveOutRepeated(strides, repeats_[i]);
    if (broadcasts_) begin += FirstElement(op_info, tile.job, i);
    // Turns an element index into a byte offset: element 100 of a type of 2 bytes starts at byte
    // 200. Widening begin first keeps the product from overflowing 32 bits.
    return tile.Map(tile.job.inputs[i], uint64_t{begin} * ElementSize(op_info.inputs[i].type));
  };
  const MappedMemory memory1 = map_input(0, input1, strides1);
  const MappedMemory memory2 = map_input(1, input2, strides2);
  const MappedMemory output_memory = tile.Map(tile.job.outputs[0]);
  // Arguments are added in the order in which they reach the kernel, and the conditions follow the
  // variant. A broadcasting kernel gets an input's strides after its rescaling, any other gets
  // them after its origin. The origins have to be read after map_input, which may have moved them.
  GeneratedArguments arguments;
  arguments.Add(kInput1.buffer, memory1);
  arguments.Add(kInput2.buffer, memory2);
  arguments.Add(kOutput.buffer, output_memory);
  if (is_rescaled) arguments.AddRescaling<int32_t>(kInput1, rescalings.input1);
  if (broadcasts_) arguments.AddDimensions(kInput1.broadcast_strides, strides1);
  if (is_rescaled) arguments.AddRescaling<int32_t>(kInput2, rescalings.input2);
  if (broadcasts_) arguments.AddDimensions(kInput2.broadcast_strides, strides2);
  // A comparison adds no rescaling for its output. Otherwise the output's values are added in the
  // 8-bit type of the variant, while those of the inputs are added as int32_t.
  if (is_rescaled && !table.compares) {
    if (variant.type == TensorDataType::Int8) {
      arguments.AddRescaling<int8_t>(kOutput, rescalings.output);
    } else {
      arguments.AddRescaling<uint8_t>(kOutput, rescalings.output);
    }
  }
  arguments.AddDimensions(kInput1.origin, input1.origin);
  if (!broadcasts_) arguments.AddDimensions(kInput1.strides, input1.strides, 1);
  arguments.AddDimensions(kInput2.origin, input2.origin);
  if (!broadcasts_) arguments.AddDimensions(kInput2.strides, input2.strides, 1);
  arguments.AddDimensions(kOutput.extents, output.extents);
  arguments.AddDimensions(kOutput.origin, output.origin);
  arguments.AddDimensions(kOutput.strides, output.strides, 1);
  arguments.AddBlocks(variant.blocks, output.extents);
  return LaunchGenerated(tile, variant.kernel, arguments.Finish(), table.options);
}

}  // namespace brivon::zelk::ops
