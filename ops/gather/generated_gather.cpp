// Bytes gathered along any axis but the outermost, by a kernel for each rank of the indices and
// place of the axis.
#include <string>

#include "framework/quantisation.h"
#include "framework/tile_geometry.h"
#include "ops/gather/gather.h"
#include "ops/template/generated_arguments.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[Halide] Gather";
constexpr OperandNames kIndices = ZELK_OPERAND_NAMES("_input_indice");

}  // namespace

bool Gather::GenKernelsForHalide(const LaunchTarget& target, const TileJob_V2_0& job) {
  LogTilePosition(job, kName);
  if (!HasOperands(job, 2, 1, kName)) return false;
  const std::optional<size_t> kernel_axis = KernelAxis(op_info);
  if (!kernel_axis) {
    ZELK_LOG(FATAL) << "Unspecified kernel for current model: opinfo=" << op_info;
  }
  const Tensor_V2_0 &data = op_info.inputs[0], &indices = op_info.inputs[1];
  const std::string tag =
      std::string("nn_gather_") + (data.type == TensorDataType::UInt8 ? "uint8_t_" : "int8_t_") +
      std::to_string(*kernel_axis) + "_" + std::to_string(indices.shape.dims.size());
  const std::string name = "_kernel_" + tag + "_output_s0_x_bx___block_id_x_84fcb7";

  const MappedMemory data_memory(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory index_memory(MemoryInterface(), job.inputs[1].memhdl);
  const MappedMemory output_memory(MemoryInterface(), job.outputs[0].memhdl);
  const OperandGeometry from{TileExtents(job.inputs[0])}, at{TileExtents(job.inputs[1])},
      to{TileExtents(job.outputs[0])};

  ArgumentList arguments;
  arguments.Add(kInput.buffer, GeneralBuffer(data_memory));
  arguments.Add(kIndices.buffer, GeneralBuffer(index_memory));
  arguments.Add(kOutput.buffer, GeneralBuffer(output_memory));
  arguments.Add(kInput.zero_point, FirstZeroPoint(data));
  arguments.AddRescaling<uint8_t>(
      kOutput, Rescaling(FirstZeroPoint(op_info.outputs[0]), ShiftedMultiplier(op_info)));
  arguments.AddDimensions(kInput.origin, from.origin);
  arguments.AddDimensions(kInput.strides, from.strides, 1);
  arguments.AddDimensions(kIndices.origin, at.origin);
  arguments.AddDimensions(kIndices.strides, at.strides, 1);
  arguments.AddDimensions(kOutput.extents, to.extents);
  arguments.AddDimensions(kOutput.origin, to.origin);
  arguments.AddDimensions(kOutput.strides, to.strides, 1);
  arguments.Add("_input_extent", static_cast<int32_t>(ElementCount(job.inputs[0].shape)));
  return generated_kernels_.Launch({name.c_str(), tag.c_str()}, arguments.FinishWithWorkGroupIds(),
                                   target, GetJobName(name, job));
}

}  // namespace brivon::zelk::ops
