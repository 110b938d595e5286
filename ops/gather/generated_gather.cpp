// Bytes gathered along any axis but the outermost, by a kernel for each rank of the indices and
// place of the axis.
#include <string>

#include "engines/generated_arguments.h"
#include "engines/halide_common.h"
#include "engines/rescaling.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "ops/gather/gather.h"

namespace brivon::zelk::ops {
namespace {

// Picks a generated kernel by the type of the data, the gathered axis and the rank of the indices,
// and launches it on one tile. Types, ranks and zero points are read from the whole op, while
// extents, strides and origins come from the tile's own records, so the kernel's name stays the
// same from tile to tile and the geometry changes with them.
constexpr OperandNames kIndices = ZELK_OPERAND_NAMES("_input_indice");

}  // namespace

bool Gather::GenKernelsForHalide(const Tile& tile) {
  const Tensor_V2_0 &data = op_info.inputs[0], &indices = op_info.inputs[1];
  // Data of rank 4 gathered along axis 1 gives 4 - 1 - 1 = 2, and the innermost axis gives 0.
  // axis_ must already lie between 0 and the rank less one, because the result is unsigned and
  // would wrap round.
  const size_t kernel_axis = RankOf(data) - 1 - axis_;  // from the innermost
  // With kernel_axis 2 and indices of rank 1, UInt8 data gives "nn_gather_uint8_t_2_1". Other
  // types take the int8_t name.
  const std::string tag = std::string("nn_gather_") +
                          (data.type == TensorDataType::UInt8 ? "uint8_t_" : "int8_t_") +
                          std::to_string(kernel_axis) + "_" + std::to_string(RankOf(indices));
  const std::string kernel = "_kernel_" + tag + "_output_s0_x_bx___block_id_x_84fcb7";

  const TileTensorInfo_V2_0 &source = tile.job.inputs[0], &positions = tile.job.inputs[1];
  const TileTensorInfo_V2_0& result = tile.job.outputs[0];
  const MappedMemory data_memory = tile.Map(source), index_memory = tile.Map(positions);
  const MappedMemory output_memory = tile.Map(result);
  const OperandGeometry from{TileExtents(source)}, at{TileExtents(positions)},
      to{TileExtents(result)};

  const Rescaling rescaling(FirstZeroPoint(op_info.outputs[0]), ShiftedMultiplier(op_info));
  tile.log("", {{"kernel_axis=", kernel_axis}});
  tile.log("<name>::", {{"_output_offset_32 = ", static_cast<uint32_t>(rescaling.offset)},
                        {"_output_multiplier_32 = ", rescaling.multiplier},
                        {"_output_shift_32 = ", rescaling.right_shift},
                        {"_input_offset_32 = ", FirstZeroPoint(data)}});
  tile.log("", {{"Original tilejob: ", tile.job},
                {"New tilejob: ", [&] {
                   // The legalised job goes to the log alone; the arguments below describe the job
                   // as it came.
                   return HalideCommon::LegalizeTileJob(tile.job, {4, 4}, {4});
                 }}});

  GeneratedArguments arguments;
  arguments.Add(kInput.buffer, data_memory);
  arguments.Add(kIndices.buffer, index_memory);
  arguments.Add(kOutput.buffer, output_memory);
  arguments.Add(kInput.zero_point, FirstZeroPoint(data));
  arguments.AddRescaling<uint8_t>(kOutput, rescaling);
  arguments.AddDimensions(kInput.origin, from.origin);
  arguments.AddDimensions(kInput.strides, from.strides, 1);
  arguments.AddDimensions(kIndices.origin, at.origin);
  arguments.AddDimensions(kIndices.strides, at.strides, 1);
  arguments.AddDimensions(kOutput.extents, to.extents);
  arguments.AddDimensions(kOutput.origin, to.origin);
  arguments.AddDimensions(kOutput.strides, to.strides, 1);
  arguments.Add("_input_extent", static_cast<int32_t>(ElementCount(source.shape)));
  // Both names point into local strings, which live until the launch has returned.
  return LaunchGenerated(tile, {kernel.c_str(), tag.c_str()}, arguments.FinishWithWorkGroupIds());
}

}  // namespace brivon::zelk::ops
