// Kernel generation of the operators with two inputs.
#include "framework/log.h"
#include "framework/tile_geometry.h"
#include "ops/template/binary_operator.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {
namespace {

struct Rescalings {
  Rescaling input1, input2, output;
};

Rescalings RescaleOperands(const ZelkOpInfo_V2_0& info, const BinaryOperatorTable& table) {
  Rescalings result;
  result.input1 = RescaleInput(info, 0);
  result.input2 = RescaleInput(info, 1);
  if (table.subtracts) result.input2.multiplier = -result.input2.multiplier;
  if (!table.compares) result.output = RescaleOutput(info);
  return result;
}

void LogRescaling(const char* operator_name, const OperandNames& names,
                  const Rescaling& rescaling) {
  const std::string prefix = std::string("[Halide] ") + operator_name + "::";
  if (&names == &kOutput) {
    ZELK_LOG(DEBUG) << prefix << names.zero_point
                    << "_32 = " << static_cast<uint32_t>(rescaling.offset);
  } else {
    ZELK_LOG(DEBUG) << prefix << names.zero_point << "_32 = " << rescaling.offset;
  }
  ZELK_LOG(DEBUG) << prefix << names.multiplier << "_32 = " << rescaling.multiplier;
  ZELK_LOG(DEBUG) << prefix << names.shift
                  << "_32 = " << static_cast<uint32_t>(rescaling.right_shift);
}

void LogRescalings(const BinaryOperatorTable& table, const Rescalings& rescalings) {
  LogRescaling(table.name, kInput1, rescalings.input1);
  LogRescaling(table.name, kInput2, rescalings.input2);
  if (!table.compares) LogRescaling(table.name, kOutput, rescalings.output);
}

void LogStrides(const BinaryOperatorTable& table, const OperandNames& names,
                const FourValues& strides) {
  for (size_t k = 0; k < 4; ++k) {
    if (!table.logs_values_last) {
      ZELK_LOG(DEBUG) << "[Halide] " << table.name << "::" << names.broadcast_strides[k]
                      << "_32 = " << strides[k];
    } else {
      ZELK_LOG(DEBUG) << "[Halide] " << table.name << "::" << names.buffer << "_stride[" << k
                      << "] = " << strides[k];
    }
  }
}

}  // namespace

// The kernel for the element types of the description; ends the process when there is none.
const BinaryVariant& BinaryOperatorBase::FindVariant() const {
  const TensorDataType type = op_info.inputs[0].type;
  const TensorDataType output_type = table_.compares ? TensorDataType::Bool : type;
  const BinaryVariant* found = nullptr;
  for (const BinaryVariant& variant : table_.variants) {
    if (variant.type == type && variant.broadcasts == broadcasts_) found = &variant;
  }
  if (found == nullptr || !table_.input_types.Has(type) || op_info.inputs[1].type != type ||
      op_info.outputs[0].type != output_type) {
    ZELK_LOG(FATAL) << "Unspecified kernel for current model: opinfo=" << op_info;
  }
  return *found;
}

bool BinaryOperatorBase::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                                    BatchEvents* events, const TileJob_V2_0& job) {
  if (!HasOperands(op_info, 2, 1, table_.name) || !HasOperands(job, 2, 1, table_.name) ||
      !FitsKernel(job, broadcasts_, table_.name)) {
    return false;
  }
  if (!HasQuantisation(op_info, table_.name)) return false;
  const MappedMemory memory1(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory memory2(MemoryInterface(), job.inputs[1].memhdl);
  const MappedMemory output_memory(MemoryInterface(), job.outputs[0].memhdl);

  const bool is_logged = IsLogEnabled(OPLogSeverity::DEBUG);
  if (is_logged) LogTilePosition(job, std::string("[Halide] ") + table_.name);

  // Kernels for other types don't take these values; the log shows them all the same.
  const bool is_rescaled = kQuantised8Bit.Has(op_info.inputs[0].type);
  const bool logs_rescalings = is_logged && table_.input_types.Has(TensorDataType::Int8);
  Rescalings rescalings;
  if (is_rescaled || logs_rescalings) rescalings = RescaleOperands(op_info, table_);
  if (logs_rescalings && !table_.logs_values_last) LogRescalings(table_, rescalings);

  const std::vector<TileExtents> tile = HalideCommon::FlattenTile(job);
  const OperandGeometry input1(tile[0]), input2(tile[1]), output(tile[job.inputs.size()]);
  const auto follows_output = [&](size_t i, const OperandGeometry& input) {
    return input.extents == output.extents ||
           HaveEqualExtents(job.inputs[i], job.outputs[0], table_.name);
  };
  if (!broadcasts_ && !(follows_output(0, input1) && follows_output(1, input2))) return false;
  const FourValues strides1 = input1.BroadcastStrides(input2);
  const FourValues strides2 = input2.BroadcastStrides(input1);
  if (logs_rescalings && table_.logs_values_last) LogRescalings(table_, rescalings);
  if (is_logged) {
    LogStrides(table_, kInput1, strides1);
    LogStrides(table_, kInput2, strides2);
  }

  const BinaryVariant& variant = FindVariant();
  ArgumentList arguments;
  arguments.Add(kInput1.buffer, GeneralBuffer(memory1));
  arguments.Add(kInput2.buffer, GeneralBuffer(memory2));
  arguments.Add(kOutput.buffer, GeneralBuffer(output_memory));
  if (is_rescaled) arguments.AddRescaling<int32_t>(kInput1, rescalings.input1);
  if (broadcasts_) arguments.AddDimensions(kInput1.broadcast_strides, strides1);
  if (is_rescaled) arguments.AddRescaling<int32_t>(kInput2, rescalings.input2);
  if (broadcasts_) arguments.AddDimensions(kInput2.broadcast_strides, strides2);
  if (is_rescaled && !table_.compares) {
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

  return kernels_.Launch(variant.kernel, arguments.Finish(), {clinfo, waitEvents, events},
                         GetJobName(variant.kernel.name, job));
}

}  // namespace brivon::zelk::ops
