// Whole slices of the outermost axis. The kernels copy bytes, whatever the slices hold; only those
// for a row of single values know its type.
#include <string>

#include "framework/data_type.h"
#include "framework/dynamic_shape.h"
#include "framework/option_text.h"
#include "framework/required_args.h"
#include "framework/tile_geometry.h"
#include "ops/gather/gather.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] Gather";

struct Buffers {
  MappedMemory table;
  MappedMemory indices;
  MappedMemory pool;
  MappedMemory output;
  // Where dynamic kernels read extents; none for others.
  MappedMemory index_shape;
  MappedMemory output_shape;
};

// The type in names of programs, which don't tell signed integers from others: "int8", "float16".
std::string ProgramWord(TensorDataType type) {
  return (kFloats.Has(type) ? "float" : "int") + std::to_string(8 * ElementSize(type));
}

DeviceProgram ChooseProgram(const ZelkOpInfo_V2_0& info, bool is_row, const Buffers& buffers) {
  std::string places;
  for (const MappedMemory* buffer :
       {&buffers.table, &buffers.indices, &buffers.pool, &buffers.output}) {
    places += buffer->InL1() ? "_l1" : "_dram";
  }
  if (is_row) {
    return FindProgram("gather_1d_" + ProgramWord(info.inputs[0].type) + places + "_bin");
  }
  const TensorDataType index_type = info.inputs[1].type;
  const DeviceProgram program = FindProgram("gather_" + ProgramWord(index_type) + places + "_bin");
  // For one placement there is a single program, which takes the size of an index as well.
  if (program || index_type != TensorDataType::Int16) return program;
  return FindProgram("gather_int32" + places + "_bin");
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

// The kernels know the extents of this operand but no pitch.
bool HasNoGaps(const TileTensorInfo_V2_0& operand) {
  return HasExtents(operand, kName) && IsReached(operand, IsDense(operand), kName);
}

void AddArguments(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, const Buffers& buffers,
                  bool is_dynamic, RequiredArgs& args) {
  const Tensor_V2_0 &table = info.inputs[0], &indices = info.inputs[1], &output = info.outputs[0];
  const auto add_byte = [&args](const char* name, size_t value) {
    args.Add(name, static_cast<uint8_t>(value));
  };
  args.AddBuffer("tilejob.inputs.at(0)", buffers.table);
  args.AddBuffer("tilejob.inputs.at(1)", buffers.indices);
  args.AddBuffer("tilejob.outputs.at(0)", buffers.output);
  args.AddOptionalBuffer("tmpBufMemObj", buffers.pool);
  args.Add("static_cast<uint32_t>(GetMemoryObject(mLocalMemPool).mem_size)",
           static_cast<uint32_t>(buffers.pool.object().mem_size));
  args.Add({"ui_table_n", "ui_table_h", "ui_table_w", "ui_table_c"},
           FourEntries(job.inputs[0].shape.dims, 1));
  if (!is_dynamic) {
    args.Add({"ui_indice_n", "ui_indice_h", "ui_indice_w", "ui_indice_c"},
             FourEntries(job.inputs[1].shape.dims, 1));
    args.Add({"ui_dst_pitch_n", "ui_dst_pitch_h", "ui_dst_pitch_w", "ui_dst_pitch_c"},
             FourEntries(job.outputs[0].pitch.dims, 1));
  }
  add_byte("uc_table_rank", table.shape.dims.size());
  add_byte("uc_data_size", ElementSize(table.type));
  add_byte("uc_indice_data_size", ElementSize(indices.type));
  add_byte("uc_is_table_in_L1", buffers.table.InL1());
  add_byte("uc_is_indice_in_L1", buffers.indices.InL1());
  if (is_dynamic) {
    args.AddBuffer("tilejob.inputs.at(1).shapeinfo_memhdl", buffers.index_shape);
    args.AddBuffer("tilejob.outputs.at(0).shapeinfo_memhdl", buffers.output_shape);
    add_byte("uc_index_rank", indices.shape.dims.size());
    add_byte("tilejob.outputs.at(0).shape.Rank()", job.outputs[0].shape.dims.size());
    args.Add("opinfo.outputs.at(0).HasDynamicPitch()", output.dynamic_pitch);
  }
}

}  // namespace

bool Gather::GenKernelsForCL(const LaunchTarget& target, const TileJob_V2_0& job) {
  if (!HasOperandCount(job, 2, 1, kName)) return false;
  const TileTensorInfo_V2_0 &table = job.inputs[0], &indices = job.inputs[1];
  const TileTensorInfo_V2_0& output = job.outputs[0];
  const bool is_dynamic = IsDynamic(op_info);
  if (!HasNoGaps(table) || (!is_dynamic && (!HasNoGaps(indices) || !HasExtents(output, kName)))) {
    return false;
  }
  if (memory_pool_ == kNoMemoryHandle && MemoryInterface() != nullptr) {
    ZELK_LOG(ERROR) << kName << "::GenKernels: the host requested no internal memory";
    return false;
  }
  const auto map_tile = [this](const TileTensorInfo_V2_0& operand, const Tensor_V2_0& tensor) {
    return MappedMemory(GetMemoryObject(operand, ElementSize(tensor.type)));
  };
  const auto map_shape = [&](const TileTensorInfo_V2_0& operand) {
    return is_dynamic ? MappedMemory(MemoryInterface(), operand.shapeinfo_memhdl) : MappedMemory();
  };
  const Buffers buffers{map_tile(table, op_info.inputs[0]),
                        map_tile(indices, op_info.inputs[1]),
                        MappedMemory(MemoryInterface(), memory_pool_),
                        map_tile(output, op_info.outputs[0]),
                        map_shape(indices),
                        map_shape(output)};

  const bool is_row = IsRow(op_info.inputs[0]);
  const std::string& name = op_info.custom_opname;
  ZELK_LOG(DEBUG) << name << "::GenKernelsForCL: cl_flags = "
                  << BuildCLFlags(op_info, is_row, is_dynamic, buffers);
  TileLaunch launch(kName, target, kernels_, ChooseProgram(op_info, is_row, buffers),
                    is_dynamic ? "wrapper_gather" : "gather",
                    Placement(buffers.table, buffers.indices, buffers.pool, buffers.output));
  if (!launch.is_new()) ZELK_LOG(DEBUG) << name << "::GenKernelsForCL: Kernel has been created";

  RequiredArgs args(launch.args, name, "GenKernelsForCL");
  AddArguments(op_info, job, buffers, is_dynamic, args);
  const cl::Device& device = target.clinfo.device;
  return launch.Append(launch.is_empty() ? AllComputeUnits(device) : OneWorkGroup(device),
                       GetJobName(name, job),
                       (name + "::GenKernelsForCL() enqueue failed").c_str());
}

}  // namespace brivon::zelk::ops
