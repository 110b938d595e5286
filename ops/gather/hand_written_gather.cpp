// Whole slices of the outermost axis. The kernels copy bytes, whatever the slices hold; only those
// for a row of single values know its type.
#include <string>
#include <vector>

#include "framework/description.h"
#include "framework/option_text.h"
#include "framework/record_extents.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"
#include "ops/gather/gather.h"

namespace brivon::zelk::ops {
namespace {

// Gathers slices of the outermost axis with a program chosen by name from the element or index
// type and from which memories lie in L1. GenKernelsForCL refuses operands the kernels can't
// describe, then maps the memories into one GatherTile. The program's name, the logged options and
// the arguments are derived from that record, so they agree on the kind of gather and on where its
// memories lie. Whether the named program is found decides how the work is divided at launch. A
// dynamic shape takes another kernel, which reads extents from memory instead of arguments.
constexpr KernelWords kWords{
    .reused = "<opname>::GenKernelsForCL: Kernel has been created",
    .refused_argument = {"<opname>::GenKernelsForCL() setArg(<argument>) failed, err: "},
    .refused_buffer = {"<opname>::GenKernelsForCL::GenKernels: setArg(<argument>) failed, err: "},
    .refused_launch = {"<opname>::GenKernelsForCL() enqueue failed, err: "},
};

// What the helpers below need to know of one launch. It refers to the tile and the op's
// description without owning them, so it must not outlive the call that built it.
struct GatherTile {
  const Tile& tile;
  const ZelkOpInfo_V2_0& info;
  // Decides whether values keep their type or are handled as char, and which of the two families
  // of programs is used.
  bool is_row;
  // When set, the two shape memories at the end are mapped and MakeArguments passes them on.
  bool is_dynamic;
  MappedMemory table;
  MappedMemory indices;
  // Working memory that belongs to the operator, not to the tile's job; it has to be reserved
  // before this is built.
  MappedMemory pool;
  MappedMemory output;
  // Where dynamic kernels read extents; none for others.
  MappedMemory index_shape;
  MappedMemory output_shape;
};

// The type in names of programs, which don't tell signed integers from others: "int8", "float16".
std::string ProgramWord(TensorDataType type) {
  // Float16 has 2 bytes, so 8 * 2 gives "float16"; Int8 and UInt8 both give "int8".
  return (kFloats.Has(type) ? "float" : "int") + std::to_string(8 * ElementSize(type));
}

JoinedText ProgramFor(const GatherTile& gather) {
  // The places follow in a fixed order: table, indices, pool, output. A row of float16 values with
  // its table and pool in L1 gives "gather_1d_float16_l1_dram_l1_dram_bin".
  const auto place = [](const MappedMemory& memory) { return memory.InL1() ? "_l1" : "_dram"; };
  const auto name = [&](const char* start, const std::string& type) {
    return JoinedText{start,
                      type,
                      place(gather.table),
                      place(gather.indices),
                      place(gather.pool),
                      place(gather.output),
                      "_bin"};
  };
  // A row's program is named by the type of its values and leaves the type of the indices out; for
  // slices it is the other way round.
  if (gather.is_row) return name("gather_1d_", ProgramWord(gather.info.inputs[0].type));
  // Where only the pool lies in L1, one program serves indices of either size.
  const bool is_shared =
      gather.pool.InL1() && !gather.table.InL1() && !gather.indices.InL1() && !gather.output.InL1();
  // Int16 indices with just the pool in L1 therefore also get
  // "gather_int32_dram_dram_l1_dram_bin". The kernel still learns the true size of an index from
  // the argument uc_indice_data_size.
  return name("gather_", is_shared ? "int32" : ProgramWord(gather.info.inputs[1].type));
}

// Puts the types and memory kinds into the form of compiler options. The text ends in the log of
// LogValues; the launch below is given a program's name and no options.
std::string BuildCLFlags(const GatherTile& gather) {
  const MemoryType table = gather.table.kind(), indices = gather.indices.kind();
  const MemoryType pool = gather.pool.kind(), output = gather.output.kind();
  const ZelkOpInfo_V2_0& info = gather.info;
  const bool is_row = gather.is_row;
  const std::string index_type = TensorTypeToCLDataType(info.inputs[1].type);
  // Slices are moved as bytes, so float32 and int8 tables both appear as "char" here; a row keeps
  // the real types of its table and output.
  const std::string table_type = is_row ? TensorTypeToCLDataType(info.inputs[0].type) : "char";
  const std::string output_type = is_row ? TensorTypeToCLDataType(info.outputs[0].type) : "char";
  std::string options = gather.is_dynamic ? " -DDYNSHAPE" : "";
  // The pool is typed by what it holds in each case: values of the table for a row, indices for
  // slices. It is described a second time as "int" under TEMP_INT_BUFF.
  options += " -DGATHER_TABLE_DATA_TYPE=" + table_type + " -DDST_DATA_TYPE=" + output_type +
             UniPointerOption("GATHER_TABLE", table, table_type) +
             UniPointerOption("DST", output, output_type) +
             UniPointerOption("TEMP_BUFF", pool, is_row ? table_type : index_type) +
             " -DINDEX_DATA_TYPE=" + index_type + AddressSpaceOption("SRC", table) +
             AddressSpaceOption("INDEX", indices) + AddressSpaceOption("TEMP_BUFF", pool) +
             AddressSpaceOption("DST", output) + UniPointerOption("TEMP_INT_BUFF", pool, "int") +
             UniPointerOption("INDEX", indices, index_type);
  if (gather.table.InL1()) options += " -DTABLE_IN_L1";
  if (gather.indices.InL1()) options += " -DINDICE_IN_L1";
  if (!is_row) options += " -DUSE_GLSU";
  return options += " -cl-restrict-access";
}

// Logs both possible divisions of the work, though the launch uses just one of them. The callables
// put off the costlier values to the logger.
void LogValues(const GatherTile& gather) {
  const Tile& tile = gather.tile;
  const std::vector<Tensor_V2_0>& inputs = gather.info.inputs;
  tile.log("<opname>::GenKernelsForCL: ",
           {{"cuWorkItems = ", [&] { return OneWorkGroup(tile.device()).global[0]; }},
            {"workItems = ", [&] { return AllComputeUnits(tile.device()).global[0]; }},
            {"ui_table_<nhwc> = ", FourEntries(tile.job.inputs[0].shape)},
            {"ui_indice_<nhwc> = ", FourEntries(tile.job.inputs[1].shape)},
            {"ui_dst_pitch_<nhwc> = ", FourEntries(tile.job.outputs[0].pitch)},
            {"uc_table_rank = ", RankOf(inputs[0])},
            {"uc_data_size = ", ElementSize(inputs[0].type)},
            {"uc_indice_data_size = ", ElementSize(inputs[1].type)},
            {"uc_is_table_in_L1 = ", gather.table.InL1()},
            {"uc_is_indice_in_L1 = ", gather.indices.InL1()},
            {"b_use_glsu = ", !gather.is_row},
            {"cl_flags = ", [&] { return BuildCLFlags(gather); }}});
}

// "1d float16 input0 l1 & input1 dram & tmp l1 & output0 dram", or, of slices, "input0 L1 & int32
// input1 dram & tmp L1 & output0 dram"
std::string DescribeProgram(const GatherTile& gather) {
  // The two families of messages differ in case as well: "l1" for a row, "L1" for slices.
  const auto place = [&](const MappedMemory& memory) {
    return !memory.InL1() ? "dram" : gather.is_row ? "l1" : "L1";
  };
  const std::vector<Tensor_V2_0>& inputs = gather.info.inputs;
  const std::string type = gather.is_row ? "1d " + ProgramWord(inputs[0].type) + " " : "";
  // This names the real type of the indices, so a program shared by both sizes may be called int32
  // while the message says int16.
  const std::string index_type = gather.is_row ? "" : ProgramWord(inputs[1].type) + " ";
  return TextOf(type, "input0 ", place(gather.table), " & ", index_type, "input1 ",
                place(gather.indices), " & tmp ", place(gather.pool), " & output0 ",
                place(gather.output));
}

// Records why a program was picked: the types and the four places that ProgramFor puts into its
// name, whether or not such a program was found.
void LogChoice(const GatherTile& gather, const char* kernel, bool has_program) {
  const TensorDataType type = gather.info.inputs[0].type;
  const TensorDataType index_type = gather.info.inputs[1].type;
  const CallLog& log = gather.tile.log;
  log("<name>::", {"binary build",
                   {"b_use_glsu:", !gather.is_row},
                   {"b_src_float32:", type == TensorDataType::Float32},
                   {"b_src_float16:", type == TensorDataType::Float16},
                   {"b_src_int8:", kQuantised8Bit.Has(type)},
                   {"b_index_int32:", index_type == TensorDataType::Int32},
                   {"b_index_int16:", index_type == TensorDataType::Int16},
                   {"b_mem_src_l1:", gather.table.InL1()},
                   {"b_mem_index_l1:", gather.indices.InL1()},
                   {"b_mem_tmp_l1:", gather.pool.InL1()},
                   {"b_mem_dst_l1:", gather.output.InL1()},
                   {"kernel_name:", kernel}});
  // The sentence describes a program that was found, so it is left out when there is none.
  if (has_program) log("[VLX NN] ", {{"", [&] { return DescribeProgram(gather); }}});
}

// Builds the list in the order the kernel is given it. A static shape makes 22 arguments: 5 for
// memories and the pool's size, 4 extents of the table, 4 of the indices, 4 output pitches and 5
// bytes. A dynamic one drops the 8 values in the middle and adds 5 at the end, which makes 19, so
// the two kernels can't share a list.
ArgumentList MakeArguments(const GatherTile& gather) {
  const TileJob_V2_0& job = gather.tile.job;
  const Tensor_V2_0 &table = gather.info.inputs[0], &indices = gather.info.inputs[1];
  ArgumentList arguments;
  // Ranks, element sizes and flags go in as single bytes; a flag becomes 0 or 1. A value above 255
  // would lose its upper bits.
  const auto add_byte = [&](const char* name, size_t value) {
    arguments.Add(name, static_cast<uint8_t>(value));
  };
  arguments.Add("tilejob.inputs.at(0)", gather.table.general());
  arguments.Add("tilejob.inputs.at(1)", gather.indices.general());
  arguments.Add("tilejob.outputs.at(0)", gather.output.general());
  arguments.Add(Argument::Nullable("tmpBufMemObj", gather.pool.general()));
  arguments.Add("static_cast<uint32_t>(GetMemoryObject(mLocalMemPool).mem_size)",
                static_cast<uint32_t>(gather.pool.object().mem_size));
  // The table's extents alone are enough, as GenKernelsForCL refuses a table whose pitch differs
  // from its shape. The output may be padded, so its pitch is passed further down.
  arguments.Add({"ui_table_n", "ui_table_h", "ui_table_w", "ui_table_c"},
                FourEntries(job.inputs[0].shape));
  if (!gather.is_dynamic) {
    arguments.Add({"ui_indice_n", "ui_indice_h", "ui_indice_w", "ui_indice_c"},
                  FourEntries(job.inputs[1].shape));
    arguments.Add({"ui_dst_pitch_n", "ui_dst_pitch_h", "ui_dst_pitch_w", "ui_dst_pitch_c"},
                  FourEntries(job.outputs[0].pitch));
  }
  add_byte("uc_table_rank", RankOf(table));
  add_byte("uc_data_size", ElementSize(table.type));
  add_byte("uc_indice_data_size", ElementSize(indices.type));
  add_byte("uc_is_table_in_L1", gather.table.InL1());
  add_byte("uc_is_indice_in_L1", gather.indices.InL1());
  // These stand in for the extents and pitches left out above: the kernel reads them from the two
  // shape records, and the ranks tell it how many dimensions to expect there.
  if (gather.is_dynamic) {
    arguments.Add("tilejob.inputs.at(1).shapeinfo_memhdl", gather.index_shape.general());
    arguments.Add("tilejob.outputs.at(0).shapeinfo_memhdl", gather.output_shape.general());
    // It is the rank of the indices, whatever messages call it.
    add_byte("tilejob.inputs.at(0).shape.Rank()", RankOf(indices));
    add_byte("tilejob.outputs.at(0).shape.Rank()", RankOf(gather.info.outputs[0]));
    arguments.Add("opinfo.outputs.at(0).HasDynamicPitch()", gather.info.outputs[0].dynamic_pitch);
  }
  return arguments;
}

}  // namespace

bool Gather::GenKernelsForCL(const Tile& tile) {
  const TileTensorInfo_V2_0 &table = tile.job.inputs[0], &indices = tile.job.inputs[1];
  const TileTensorInfo_V2_0& output = tile.job.outputs[0];
  const bool is_dynamic = IsDynamic(op_info);
  if (is_dynamic) tile.log("<name>", {" is DynShape"});
  // The kernels know the extents of the inputs but no pitch.
  if (!IsDense(table)) return RefusePitch(tile, table);
  // With a dynamic shape the extents of the indices come from their shape record, so the job's own
  // extents aren't held to this rule.
  if (!is_dynamic && !IsDense(indices)) return RefusePitch(tile, indices);
  // The pool is mapped below, so a launch can't go on without its reservation.
  if (!IsReserved(memory_pool_)) return false;
  // The empty memory is a placeholder for static shapes; MakeArguments reads these two fields for
  // dynamic ones alone.
  const auto map_shape = [&](const TileTensorInfo_V2_0& operand) {
    return is_dynamic ? tile.Map(operand.shapeinfo_memhdl) : MappedMemory();
  };
  // The mapped memories belong to this local record and so stay mapped until after the launch. The
  // initialisers must keep the order in which the fields are declared.
  const GatherTile gather{.tile = tile,
                          .info = op_info,
                          .is_row = IsRow(op_info.inputs[0]),
                          .is_dynamic = is_dynamic,
                          .table = tile.MapAtOffset(table, op_info.inputs[0].type),
                          .indices = tile.MapAtOffset(indices, op_info.inputs[1].type),
                          .pool = tile.Map(memory_pool_),
                          .output = tile.MapAtOffset(output, op_info.outputs[0].type),
                          .index_shape = map_shape(indices),
                          .output_shape = map_shape(output)};
  LogValues(gather);
  const JoinedText program = ProgramFor(gather);
  const char* kernel = is_dynamic ? "wrapper_gather" : "gather";
  const bool has_program{FindProgram(program)};
  // Asked before the launch, so that the choice is logged while the tile doesn't have this kernel
  // yet and isn't repeated for later tiles that reuse it.
  if (tile.log.is_on() && !tile.HasKernel(program, kernel)) {
    LogChoice(gather, kernel, has_program);
  }
  // A program that was found runs as one work group; otherwise the work is spread over the compute
  // units. Changing one side of this choice alone would give a kernel a range it wasn't written
  // for.
  if (!tile.Launch(
          {.program = program,
           .kernel = kernel,
           .arguments = MakeArguments(gather),
           .work = has_program ? OneWorkGroup(tile.device()) : AllComputeUnits(tile.device()),
           .name = tile.JobName(op_info.custom_opname),
           .words = &kWords})) {
    return false;
  }
  // The ranks matter to the dynamic kernel alone, and are logged once the launch has succeeded.
  if (is_dynamic) {
    tile.log("<opname>::GenKernelsForCL: ", {{"uc_index_rank = ", RankOf(op_info.inputs[1])},
                                             {"uc_dst_rank = ", RankOf(op_info.outputs[0])}});
  }
  return true;
}

}  // namespace brivon::zelk::ops
