// Whole slices of the outermost axis. The kernels copy bytes, whatever the slices hold; only those
// for a row of single values know its type.
#include <algorithm>
#include <iterator>
#include <string>

#include "framework/description.h"
#include "framework/extents.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"
#include "ops/gather/gather.h"

namespace brivon::zelk::ops {
namespace {

constexpr KernelWords kWords{
    .argument = "<opname>::GenKernelsForCL: <argument> = <value>",
    .created = "<name>::binary build",
    .reused = "<opname>::GenKernelsForCL: Kernel has been created",
    .refused_buffer =
        "FATAL: <opname>::GenKernelsForCL::GenKernels: setArg(<argument>) failed, err: ",
    .refused_value = "FATAL: <opname>::GenKernelsForCL() setArg(<argument>) failed, err: ",
    .refused_launch = "FATAL: <opname>::GenKernelsForCL() enqueue failed, err: ",
};

struct Buffers {
  MappedMemory table;
  MappedMemory indices;
  MappedMemory pool;
  MappedMemory output;
  // Where dynamic kernels read extents; none for others.
  MappedMemory index_shape;
  MappedMemory output_shape;
};

constexpr MappedMemory Buffers::*kPlacedBuffers[] = {&Buffers::table, &Buffers::indices,
                                                     &Buffers::pool, &Buffers::output};

// The type in names of programs, which don't tell signed integers from others: "int8", "float16".
std::string ProgramWord(TensorDataType type) {
  return (kFloats.Has(type) ? "float" : "int") + std::to_string(8 * ElementSize(type));
}

JoinedText ProgramFor(const ZelkOpInfo_V2_0& info, bool is_row, const Buffers& buffers) {
  const char* places[4];
  std::transform(std::begin(kPlacedBuffers), std::end(kPlacedBuffers), places,
                 [&](auto buffer) { return (buffers.*buffer).InL1() ? "_l1" : "_dram"; });
  const auto name = [&](const char* start, const std::string& type) {
    return JoinedText{start, type, places[0], places[1], places[2], places[3], "_bin"};
  };
  if (is_row) return name("gather_1d_", ProgramWord(info.inputs[0].type));
  const JoinedText program = name("gather_", ProgramWord(info.inputs[1].type));
  // For one placement there is a single program, which takes the size of an index as well.
  return FindProgram(program) ? program : name("gather_", "int32");
}

std::string BuildCLFlags(const ZelkOpInfo_V2_0& info, bool is_row, bool is_dynamic,
                         const Buffers& buffers) {
  const MemoryType table = buffers.table.kind(), indices = buffers.indices.kind();
  const MemoryType pool = buffers.pool.kind(), output = buffers.output.kind();
  const std::string index_type = TensorTypeToCLDataType(info.inputs[1].type);
  const std::string table_type = is_row ? TensorTypeToCLDataType(info.inputs[0].type) : "char";
  const std::string output_type = is_row ? TensorTypeToCLDataType(info.outputs[0].type) : "char";
  std::string options = is_dynamic ? " -DDYNSHAPE" : "";
  options += " -DGATHER_TABLE_DATA_TYPE=" + table_type + " -DDST_DATA_TYPE=" + output_type +
             UniPointerOption("GATHER_TABLE", table, table_type) +
             UniPointerOption("DST", output, output_type) +
             UniPointerOption("TEMP_BUFF", pool, is_row ? table_type : index_type) +
             " -DINDEX_DATA_TYPE=" + index_type + AddressSpaceOption("SRC", table) +
             AddressSpaceOption("INDEX", indices) + AddressSpaceOption("TEMP_BUFF", pool) +
             AddressSpaceOption("DST", output) + UniPointerOption("TEMP_INT_BUFF", pool, "int") +
             UniPointerOption("INDEX", indices, index_type);
  if (buffers.table.InL1()) options += " -DTABLE_IN_L1";
  if (buffers.indices.InL1()) options += " -DINDICE_IN_L1";
  if (!is_row) options += " -DUSE_GLSU";
  return options += " -cl-restrict-access";
}

ArgumentList MakeArguments(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job,
                           const Buffers& buffers, bool is_dynamic) {
  const Tensor_V2_0 &table = info.inputs[0], &indices = info.inputs[1], &output = info.outputs[0];
  ArgumentList arguments;
  const auto add_byte = [&](const char* name, size_t value) {
    arguments.Add(name, static_cast<uint8_t>(value));
  };
  arguments.Add("tilejob.inputs.at(0)", buffers.table.general());
  arguments.Add("tilejob.inputs.at(1)", buffers.indices.general());
  arguments.Add("tilejob.outputs.at(0)", buffers.output.general());
  arguments.Add(Argument::Nullable("tmpBufMemObj", buffers.pool.general()));
  arguments.Add("static_cast<uint32_t>(GetMemoryObject(mLocalMemPool).mem_size)",
                static_cast<uint32_t>(buffers.pool.object().mem_size));
  arguments.Add({"ui_table_n", "ui_table_h", "ui_table_w", "ui_table_c"},
                FourEntries(job.inputs[0].shape.dims, 1));
  if (!is_dynamic) {
    arguments.Add({"ui_indice_n", "ui_indice_h", "ui_indice_w", "ui_indice_c"},
                  FourEntries(job.inputs[1].shape.dims, 1));
    arguments.Add({"ui_dst_pitch_n", "ui_dst_pitch_h", "ui_dst_pitch_w", "ui_dst_pitch_c"},
                  FourEntries(job.outputs[0].pitch.dims, 1));
  }
  add_byte("uc_table_rank", table.shape.dims.size());
  add_byte("uc_data_size", ElementSize(table.type));
  add_byte("uc_indice_data_size", ElementSize(indices.type));
  add_byte("uc_is_table_in_L1", buffers.table.InL1());
  add_byte("uc_is_indice_in_L1", buffers.indices.InL1());
  if (is_dynamic) {
    arguments.Add("tilejob.inputs.at(1).shapeinfo_memhdl", buffers.index_shape.general());
    arguments.Add("tilejob.outputs.at(0).shapeinfo_memhdl", buffers.output_shape.general());
    add_byte("uc_index_rank", indices.shape.dims.size());
    add_byte("tilejob.outputs.at(0).shape.Rank()", job.outputs[0].shape.dims.size());
    arguments.Add("opinfo.outputs.at(0).HasDynamicPitch()", output.dynamic_pitch);
  }
  return arguments;
}

}  // namespace

bool Gather::GenKernelsForCL(const Tile& tile) {
  const TileTensorInfo_V2_0 &table = tile.job.inputs[0], &indices = tile.job.inputs[1];
  const TileTensorInfo_V2_0& output = tile.job.outputs[0];
  const bool is_dynamic = IsDynamic(op_info);
  // The kernels know the extents of the inputs but no pitch.
  if (!HasExtents(table, kName) || !IsReached(table, IsDense(table), kName) ||
      (!is_dynamic && !IsReached(indices, IsDense(indices), kName))) {
    return false;
  }
  if (memory_pool_ == kNoMemoryHandle && MemoryInterface() != nullptr) {
    return tile.Refuse("the host requested no internal memory");
  }
  const auto map_shape = [&](const TileTensorInfo_V2_0& operand) {
    return is_dynamic ? tile.Map(operand.shapeinfo_memhdl) : MappedMemory();
  };
  const Buffers buffers{tile.MapAtOffset(table, op_info.inputs[0].type),
                        tile.MapAtOffset(indices, op_info.inputs[1].type),
                        tile.Map(memory_pool_),
                        tile.MapAtOffset(output, op_info.outputs[0].type),
                        map_shape(indices),
                        map_shape(output)};

  const bool is_row = IsRow(op_info.inputs[0]);
  tile.log("<opname>::GenKernelsForCL: ",
           {{"cl_flags = ", [&] { return BuildCLFlags(op_info, is_row, is_dynamic, buffers); }}});
  const JoinedText program = ProgramFor(op_info, is_row, buffers);
  return tile.Launch(
      {.program = program,
       .kernel = is_dynamic ? "wrapper_gather" : "gather",
       .arguments = MakeArguments(op_info, tile.job, buffers, is_dynamic),
       .work = FindProgram(program) ? OneWorkGroup(tile.device()) : AllComputeUnits(tile.device()),
       .name = tile.JobName(op_info.custom_opname),
       .words = &kWords});
}

}  // namespace brivon::zelk::ops
