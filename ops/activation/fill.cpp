// One value in every element of the output, which the kernels see as a dense box of bytes.
#include <algorithm>
#include <array>
#include <bit>
#include <optional>

#include "framework/description.h"
#include "framework/option_text.h"
#include "framework/registration.h"
#include "runtime/program_kernels.h"

namespace brivon::zelk::ops {
namespace {

// Fills the output with the single element of input 1, while input 0 holds the output's shape.
// Because each byte of the result is known from the element's width and bits, the output can be
// regrouped freely into four 16-bit extents: IsSupported tries this on the whole output and
// Generate repeats it for each tile. ReserveMemory has to succeed before Generate, which needs the
// descriptor memory. Generate then picks a program by element width and memory place, and takes
// another kernel with extra arguments when the host supplies a shape handle for the output.
constexpr char kDynamicKernel[] = "wrapper_fill";  // for dynamic shapes

constexpr TypeSet kShapeTypes{TensorDataType::Int8,   TensorDataType::Int16,
                              TensorDataType::Int32,  TensorDataType::UInt8,
                              TensorDataType::UInt16, TensorDataType::UInt32};

// Kernels only know how wide an element is: floating-point values travel as their bits.
struct ElementWidth {
  const char* program_word;
  const char* kernel_type;
};
// The index is the base-2 logarithm of the element size, so the order has to stay: 1 byte is entry
// 0, 2 bytes entry 1 and 4 bytes entry 2.
constexpr ElementWidth kWidths[] = {{"u8", "uchar"}, {"u16", "ushort"}, {"u32", "uint"}};

// Four extents, the last of them in bytes. Neighbouring dimensions share one as long as it fits 16
// bits; nothing when four are not enough.
using Box = std::array<uint16_t, 4>;
// Walks the dimensions from index 0 and fills the box from its last slot backwards. Their order
// doesn't matter to a constant fill, as long as the product of the extents stays the size in
// bytes. With 4-byte elements, {2, 200, 300} first gives 4 * 2 * 200 = 1600; another factor of 300
// would pass 65535, so 300 gets its own slot and the box is {1, 1, 300, 1600}.
std::optional<Box> GroupExtentsTo4D(uint32_t element_size, const std::vector<uint32_t>& dims) {
  Box box = {1, 1, 1, 1};
  size_t slot = 3;
  uint64_t extent = element_size;
  for (size_t i = 0; i < dims.size();) {
    // The product can't overflow: the extent is at most 65535 and a dimension has 32 bits, while
    // the multiplication is done in 64.
    if (extent * dims[i] <= UINT16_MAX) {
      extent *= dims[i++];
    } else {
      // A dimension above 65535 fits no slot, not even one that starts at 1. It stays current
      // while the slots run out, so the loop ends here and not in an endless retry.
      if (slot == 0) return std::nullopt;
      box[slot--] = static_cast<uint16_t>(extent);
      extent = 1;
    }
  }
  // The last extent is still pending when the dimensions are used up. Slots below it keep their 1.
  box[slot] = static_cast<uint16_t>(extent);
  return box;
}

// Nothing beyond 64 bits.
std::optional<uint64_t> SizeInBytes(uint32_t element_size, const std::vector<uint32_t>& dims) {
  uint64_t size = element_size;
  for (uint32_t dim : dims) {
    // The detour through int32_t makes a dimension of 2^31 or more negative and then almost 2^64,
    // so that multiplying it by 2 or more overflows and the output is refused.
    if (__builtin_mul_overflow(size, static_cast<uint64_t>(static_cast<int32_t>(dim)), &size)) {
      return std::nullopt;
    }
  }
  return size;
}

// Mappings of one tile. Generate holds them until Launch has returned, because the arguments are
// made from them.
struct Buffers {
  MappedMemory shape, value, output;
};

// The host was asked for L1. Where it gave other memory, the kernel has to do without.
Argument DescriptorArgument(const MappedMemory& memory) {
  static constexpr char kArgument[] = "glsu_desc_base";
  return memory.kind() == kNoMemory
             ? Argument(kArgument, memory.general())
             : Argument::Nullable(kArgument, {memory.object().fast_mem, memory.kind()});
}

}  // namespace

class Fill : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] Fill";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // Counts and ranks come first, since the lines below read dims[0] of both inputs.
    if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0, 1, 1) &&
          check.InputRank(1, 1, 1))) {
      return false;
    }
    const Tensor_V2_0 &shape = info.inputs[0], &value = info.inputs[1];
    const std::vector<uint32_t>& output = info.outputs[0].shape.dims;
    // Input 0 is a list with one entry for each output dimension, so its length is the rank of the
    // output: a shape input of {4} asks for rank 4.
    const uint32_t wanted_rank = shape.shape.dims[0];
    const auto value_count = static_cast<int32_t>(value.shape.dims[0]);
    const std::vector<int32_t>& shape_zero_points = shape.quant_params.zero_point;
    // The value has to match the output in type and quantisation because its bits are copied
    // without conversion. The zero-point rule concerns Int16 shapes alone, and a shape without
    // zero points passes it, as all_of is true for an empty range.
    if (!(check.OutputRank(0, wanted_rank, wanted_rank) && check.InputType(0, kShapeTypes) &&
          check.InputType(1, kNumbers) && check.OutputType(0, kNumbers) && check.SameType(1, 0) &&
          check.SameQuantisation(1, 0) &&
          check.RequireQuietly(
              shape.type != TensorDataType::Int16 ||
                  std::all_of(shape_zero_points.begin(), shape_zero_points.end(),
                              [](int32_t zero_point) { return zero_point == 128; }),
              kName,
              "::IsSupported: Invalid Input 0: "
              "size of output dimension should larger than 0.") &&
          check.InputDimensions(0) && check.Within("Input size", value_count, 1, 1) &&
          check.OutputDimensions(0))) {
      return false;
    }
    const auto output_rank = static_cast<uint16_t>(output.size());
    check.log({{"output_shape_rank = ", output_rank}});
    if (!check.Require(output_rank == wanted_rank,
                       "Output0 dim rank is not equal to Input0 size")) {
      return false;
    }
    const uint32_t element_size = ElementSize(value.type);
    // Only a size beyond 64 bits is refused here. The narrower limit, four extents of 16 bits,
    // follows with GroupExtentsTo4D.
    const std::optional<uint64_t> size = SizeInBytes(element_size, output);
    if (!size) {
      return check.RefuseQuietly(kName,
                                 "::IsSupported: output oversize: "
                                 "Output total size should smaller than 16^4 bytes.");
    }
    check.log({{" output_total_size=", *size}});
    // The box itself is dropped: Generate groups the extents of its own tile, which may be smaller
    // than the output.
    return check.RequireQuietly(GroupExtentsTo4D(element_size, output).has_value(), kName,
                                "::IsSupported: output oversize.\n", kName,
                                "::IsSupported: cannot reshape n-D output to 4-D.");
  }

  // No device program holds their kernel yet.
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return false; }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::CreateKernelWithCLBinary: <program>_bin",
      .launched = "<name>::set Kernel Arg done.",
      .no_program = "<name>::kernel Unsupported build combination! Run empty kernel!",
      .refused_argument = {"<name>::GenKernels: setArg(<argument>) failed, err: "},
      .refused_buffer = {"<name>::GenKernels: setArg(<argument>) fail, err: "},
      .refused_launch = {"<name>::GenKernels: addNDR failed, err: "}};

  void ProposeFusion() override { KeepOutOfL1(); }

  // The descriptor takes the same 64 bytes whatever the shapes are, so they are ignored. Generate
  // gives up when this reservation is absent.
  bool ReserveMemory(const std::vector<Shape_V2_0>&) override {
    return Reserve(descriptor_handle_, "glsu_desc_memory", 64);
  }

  // The options serve the log lines of LogPlaces; Launch gets only the program's name.
  std::string BuildCLFlags(const char* value_type, const Buffers& buffers, bool is_dynamic) const {
    std::string options = is_dynamic ? " -DDYNSHAPE" : "";
    options += " -DMULT_DESC_SRC_IDX_MASK=7 -lvlx_glsu_desc -DSRC1_DATA_TYPE=";
    options += value_type;
    options += " -DSHAPE_DATA_TYPE=" + TensorTypeToCLDataType(op_info.inputs[0].type);
    options += std::string(" -DSRC0_SPACE=") + AddressSpace(buffers.shape.kind());
    options += std::string(" -DSRC1_SPACE=") + AddressSpace(buffers.value.kind());
    options += std::string(" -DDST_SPACE=") + AddressSpace(buffers.output.kind());
    return options + " -DDMA_SPACE=__fast_global";
  }

  // Generate takes its extents from the output tile and no sizes from the inputs.
  bool ReadsSize(bool of_input, size_t) const override { return !of_input; }

  bool Generate(const Tile& tile) override {
    const Shape_V2_0& filled = tile.job.outputs[0].shape;
    const uint32_t element_size = ElementSize(op_info.inputs[1].type);
    const std::optional<Box> box = GroupExtentsTo4D(element_size, filled.dims);
    if (!box) return tile.Refuse("no kernel fills a tile of ", filled.DebugStr());
    if (!IsReserved(descriptor_handle_)) return false;
    // The slots run from the outermost to the innermost, and size_x counts bytes, not elements.
    const auto [size_w, size_z, size_y, size_x] = *box;
    // The box is dense, so each pitch is the product of the extents inside it: {1, 1, 300, 1600}
    // has a row pitch of 1600 and a slice pitch of 480000. Making row_pitch 32 bits wide first
    // keeps the product of two 16-bit extents unsigned and within range.
    const uint32_t row_pitch = size_x, slice_pitch = row_pitch * size_y;
    const uint32_t cube_pitch = slice_pitch * size_z;
    const Buffers buffers{tile.Map(tile.job.inputs[0]), tile.Map(tile.job.inputs[1]),
                          tile.Map(tile.job.outputs[0])};
    const MappedMemory descriptor = tile.Map(descriptor_handle_);

    // For a power of two, the trailing zero bits are its logarithm: 4 bytes give 2. The number
    // selects the entry of kWidths and also goes to the kernel as uc_pixel_size.
    const auto pixel_size = static_cast<uint8_t>(std::countr_zero(element_size));
    const ElementWidth& width = kWidths[pixel_size];
    // The tile's sizes count, unless the host says where the device finds others.
    const bool is_dynamic = IsDynamic(op_info) && tile.job.outputs[0].shapeinfo_memhdl != 0;
    const char* kernel = is_dynamic ? kDynamicKernel : "fill";
    const JoinedText program = {"fill_", width.program_word, "_",
                                LevelWord(buffers.value, buffers.output), "_bin"};
    tile.log("<name>::", {{"  uc_pattern_size=", element_size},
                          {"       us_size[<i>]=", *box},
                          {"     ui_row_pitch=", row_pitch},
                          {"   ui_slice_pitch=", slice_pitch},
                          {"    ui_cube_pitch=", cube_pitch},
                          {"output_shape_rank=", OutputRank()}});
    LogPlaces(tile, buffers, width.kernel_type, is_dynamic);
    tile.log({{"kernel_name=", kernel}});
    if (buffers.value.InL1() != buffers.output.InL1() && tile.HasKernel(program, kernel)) {
      tile.log("<name>::", {"Not support fill data type."});
    }
    // This comes before the arguments are built, so that a program without the dynamic kernel
    // refuses the tile instead of reaching Launch.
    if (is_dynamic && !HoldsDynamicKernel(program, tile.target.clinfo)) {
      return tile.Refuse("no kernel for dynamic shapes in ", std::string_view(program));
    }

    ArgumentList arguments;
    // The kernel for dynamic shapes takes the shape buffer in front of the common arguments and
    // the output's shape handle and rank behind them, so both additions depend on the same flag.
    if (is_dynamic) arguments.Add("src0", buffers.shape.placed());
    arguments.Add({{"src1", buffers.value.placed()},
                   {"dst", buffers.output.placed()},
                   DescriptorArgument(descriptor),
                   {"uc_pixel_size", pixel_size},
                   {"us_size_x", uint32_t{size_x}},
                   {"us_size_y", uint32_t{size_y}},
                   {"us_size_z", size_z},
                   {"us_size_w", size_w},
                   {"ui_row_pitch", row_pitch},
                   {"ui_slice_pitch", slice_pitch},
                   {"ui_cube_pitch", cube_pitch},
                   {"ui_o_offset", uint32_t{0}},
                   {"same_bit", uint8_t{1}},
                   {"ext_mode", uint8_t{0}}});
    MappedMemory output_shape;  // lasts as long as its argument
    if (is_dynamic) output_shape = AddOutputShape(tile, arguments);
    return tile.Launch({.program = program,
                        .kernel = kernel,
                        .arguments = arguments,
                        .work = AllComputeUnits(tile.device()),
                        .name = kernel + tile.JobName(""),
                        .words = &kWords});
  }

  void LogPlaces(const Tile& tile, const Buffers& buffers, const char* value_type,
                 bool is_dynamic) const {
    if (buffers.shape.InL1()) tile.log("<name>::", {"shapeSettingMemObj is on L1"});
    if (buffers.value.InL1()) tile.log("<name>::", {"fillValueMemObj is on L1"});
    if (buffers.output.InL1()) tile.log("<name>::", {"outputMemObj is on L1"});
    const auto options = [&] { return BuildCLFlags(value_type, buffers, is_dynamic); };
    tile.log("", {{"clFlags = ", options}});
    tile.log("<opname>::GenKernels: ", {{"clFlags = ", options}});
  }

  // The rank comes from the operator's record and not from the tile or the box, which always has
  // four extents.
  uint16_t OutputRank() const {
    return static_cast<uint16_t>(op_info.outputs[0].shape.dims.size());
  }

  bool HoldsDynamicKernel(std::string_view name, const OpenCLInfo_V2_0& clinfo) {
    const DeviceProgram program = FindProgram(name);
    if (!program) return false;
    // The address stands for the program, so a repeated tile skips the search. Another width or
    // memory place leads to a different address and a new search. A failed search isn't
    // remembered: the old address stays, the comparison below is false, and the next tile searches
    // again.
    if (dynamic_program_ != program.bytes &&
        ProgramHoldsKernel(clinfo.context, clinfo.device,
                           reinterpret_cast<const char*>(program.bytes), program.size,
                           kDynamicKernel)) {
      dynamic_program_ = program.bytes;
    }
    return dynamic_program_ == program.bytes;
  }

  // What that kernel takes on top.
  MappedMemory AddOutputShape(const Tile& tile, ArgumentList& arguments) const {
    // A handle of 0 doesn't get here, because is_dynamic requires another value. What is caught
    // below is a handle that maps to no memory.
    MappedMemory shape = tile.Map(tile.job.outputs[0].shapeinfo_memhdl);
    if (shape.kind() == kNoMemory) {
      ZELK_LOG(FATAL) << op_info.custom_opname
                      << "::GenKernels::GenKernels: setArg(tilejob.outputs.at(0).shapeinfo_memhdl) "
                         "failed, err: "
                      << CL_INVALID_MEM_OBJECT;
    }
    arguments.Add("tilejob.outputs.at(0).shapeinfo_memhdl", shape.general());
    arguments.Add("output_shape_rank", OutputRank());
    return shape;
  }

  const unsigned char* dynamic_program_ = nullptr;  // known to hold the kernel for dynamic shapes
  // Holds kNoMemoryHandle until ReserveMemory has run.
  uint64_t descriptor_handle_ = kNoMemoryHandle;
};

// The operator is reachable by its builtin opcode and as a custom operator by name.
static const ZelkOpRegistry<Fill> registry(BuiltinOperator::FILL);
static const ZelkOpRegistry<Fill> custom_registry("FILL");

}  // namespace brivon::zelk::ops
