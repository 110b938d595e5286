// One value in every element of the output, which the kernels see as a dense box of bytes.
#include <algorithm>
#include <array>
#include <optional>

#include "framework/description.h"
#include "framework/kernel_args.h"
#include "framework/kernel_launch.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "framework/tile_position.h"
#include "zelk/kernel_creation.h"

namespace brivon::zelk::ops {
namespace {

constexpr const char* kPrefix = "[VLX NN] Fill";
constexpr int32_t kDescriptorSize = 64;

constexpr TypeSet kShapeTypes{TensorDataType::Int8,   TensorDataType::Int16,
                              TensorDataType::Int32,  TensorDataType::UInt8,
                              TensorDataType::UInt16, TensorDataType::UInt32};
constexpr TypeSet kValueTypes{TensorDataType::Int8,    TensorDataType::Int16,
                              TensorDataType::Int32,   TensorDataType::UInt8,
                              TensorDataType::UInt16,  TensorDataType::UInt32,
                              TensorDataType::Float16, TensorDataType::Float32};

// Kernels only know how wide an element is: floating-point values travel as their bits.
struct ElementWidth {
  uint32_t bytes;
  uint8_t pixel_size;  // its logarithm to base 2
  const char* type_option;
  DeviceProgram l1;    // value and output both in L1
  DeviceProgram dram;  // neither in L1
};
constexpr ElementWidth kWidths[] = {
    {1, 0, " -DSRC1_DATA_TYPE=uchar", ZELK_PROGRAM(fill_u8_l1_bin), ZELK_PROGRAM(fill_u8_dram_bin)},
    {2, 1, " -DSRC1_DATA_TYPE=ushort", ZELK_PROGRAM(fill_u16_l1_bin),
     ZELK_PROGRAM(fill_u16_dram_bin)},
    {4, 2, " -DSRC1_DATA_TYPE=uint", ZELK_PROGRAM(fill_u32_l1_bin),
     ZELK_PROGRAM(fill_u32_dram_bin)},
};

// Null for a type that isn't supported.
const ElementWidth* FindWidth(TensorDataType type) {
  if (!kValueTypes.Has(type)) return nullptr;
  return std::find_if(std::begin(kWidths), std::end(kWidths),
                      [&](const ElementWidth& width) { return width.bytes == ElementSize(type); });
}

// Four extents, the last of them in bytes. Neighbouring dimensions share one as long as it fits 16
// bits; nothing when four are not enough.
using Box = std::array<uint16_t, 4>;
std::optional<Box> GroupExtentsTo4D(uint32_t element_size, const std::vector<uint32_t>& dims) {
  Box box = {1, 1, 1, 1};
  size_t slot = 3;
  uint64_t extent = element_size;
  for (size_t i = 0; i < dims.size();) {
    if (extent * dims[i] <= UINT16_MAX) {
      extent *= dims[i++];
    } else {
      if (slot == 0) return std::nullopt;
      box[slot--] = static_cast<uint16_t>(extent);
      extent = 1;
    }
  }
  box[slot] = static_cast<uint16_t>(extent);
  return box;
}

// Nothing beyond 64 bits.
std::optional<uint64_t> SizeInBytes(uint32_t element_size, const std::vector<uint32_t>& dims) {
  uint64_t size = element_size;
  for (uint32_t dim : dims) {
    if (__builtin_mul_overflow(size, static_cast<uint64_t>(static_cast<int32_t>(dim)), &size)) {
      return std::nullopt;
    }
  }
  return size;
}

std::string BuildCLFlags(bool dynamic, const ElementWidth& width, TensorDataType shape_type,
                         const MappedMemory& shape, const MappedMemory& value,
                         const MappedMemory& output) {
  std::string options = dynamic ? " -DDYNSHAPE" : "";
  options += " -DMULT_DESC_SRC_IDX_MASK=7 -lvlx_glsu_desc";
  options += width.type_option;
  options += " -DSHAPE_DATA_TYPE=" + TensorTypeToCLDataType(shape_type);
  const auto add_space = [&](const char* option, const MappedMemory& memory, const char* name) {
    if (memory.InL1()) ZELK_LOG(DEBUG) << kPrefix << "::" << name << " is on L1";
    options += option;
    options += AddressSpace(memory.kind());
  };
  add_space(" -DSRC0_SPACE=", shape, "shapeSettingMemObj");
  add_space(" -DSRC1_SPACE=", value, "fillValueMemObj");
  add_space(" -DDST_SPACE=", output, "outputMemObj");
  return options += " -DDMA_SPACE=__fast_global";
}

// Ends the process when the runtime refused an argument.
void RequireTaken(int status, const char* failure) {
  if (status == CL_SUCCESS) return;
  ZELK_LOG(FATAL) << kPrefix << "::GenKernels: " << failure << ", err: " << status;
}

// The bytes of a dense row, slice and cube.
std::array<uint32_t, 3> Pitches(const Box& size) {
  const uint32_t row = size[3], slice = row * size[2];
  return {row, slice, slice * size[1]};
}

void LogBox(const ElementWidth& width, const Box& size, size_t rank) {
  ZELK_LOG(DEBUG) << kPrefix << "::  uc_pattern_size=" << width.bytes;
  for (size_t i = 0; i < size.size(); ++i) {
    ZELK_LOG(DEBUG) << kPrefix << "::       us_size[" << i << "]=" << size[i];
  }
  const auto [row_pitch, slice_pitch, cube_pitch] = Pitches(size);
  ZELK_LOG(DEBUG) << kPrefix << "::     ui_row_pitch=" << row_pitch;
  ZELK_LOG(DEBUG) << kPrefix << "::   ui_slice_pitch=" << slice_pitch;
  ZELK_LOG(DEBUG) << kPrefix << "::    ui_cube_pitch=" << cube_pitch;
  ZELK_LOG(DEBUG) << kPrefix << "::output_shape_rank=" << rank;
}

void AddBox(KernelArgs& args, const ElementWidth& width, const Box& size) {
  const auto [row_pitch, slice_pitch, cube_pitch] = Pitches(size);
  RequireTaken(args.Add(width.pixel_size), "setArg(uc_pixel_size) failed");
  RequireTaken(args.Add(uint32_t{size[3]}), "setArg(us_size_x) failed");
  RequireTaken(args.Add(uint32_t{size[2]}), "setArg(us_size_y) failed");
  RequireTaken(args.Add(size[1]), "setArg(us_size_z) failed");
  RequireTaken(args.Add(size[0]), "setArg(us_size_w) failed");
  RequireTaken(args.Add(row_pitch), "setArg(ui_row_pitch) failed");
  RequireTaken(args.Add(slice_pitch), "setArg(ui_slice_pitch) failed");
  RequireTaken(args.Add(cube_pitch), "setArg(ui_cube_pitch) failed");
  RequireTaken(args.Add(uint32_t{0}), "setArg(ui_o_offset) failed");
  RequireTaken(args.Add(uint8_t{1}), "setArg(same_bit) failed");
  RequireTaken(args.Add(uint8_t{0}), "setArg(ext_mode) failed");
}

bool HoldsKernel(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                 const std::string& kernel_name) {
  return ProgramHoldsKernel(clinfo.context, clinfo.device,
                            reinterpret_cast<const char*>(program.bytes), program.size,
                            kernel_name);
}

void LogKernelChoice(const OperatorKernel& kernel, bool is_new, const DeviceProgram& program) {
  if (!is_new) {
    ZELK_LOG(DEBUG) << kPrefix << "::GenKernels: kernel created before";
    if (kernel.empty) ZELK_LOG(DEBUG) << kPrefix << "::Not support fill data type.";
  } else if (kernel.empty) {
    ZELK_LOG(ERROR) << kPrefix << "::kernel Unsupported build combination! Run empty kernel!";
  } else {
    ZELK_LOG(DEBUG) << kPrefix << "::CreateKernelWithCLBinary: " << program.name;
  }
}

}  // namespace

class Fill : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  // No device program holds "wrapper_fill" yet, the kernel for dynamic shapes.
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return false; }
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* wait_events, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  // What a kernel for dynamic shapes takes on top.
  void AddOutputShape(KernelArgs& args, const TileTensorInfo_V2_0& output) const;

  OldKernelCache kernels_;
  const unsigned char* dynamic_program_ = nullptr;  // known to hold the kernel for dynamic shapes
  uint64_t descriptor_handle_ = kNoMemoryHandle;
};

bool Fill::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  ZELK_LOG(DEBUG) << kPrefix << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0, 1, 1) &&
        check.InputRank(1, 1, 1))) {
    return false;
  }
  const Tensor_V2_0 &shape = info.inputs[0], &value = info.inputs[1];
  const std::vector<uint32_t>& output = info.outputs[0].shape.dims;
  const uint32_t wanted_rank = shape.shape.dims[0];
  const auto value_count = static_cast<int32_t>(value.shape.dims[0]);
  const std::vector<int32_t>& shape_zero_points = shape.quant_params.zero_point;
  if (!(check.OutputRank(0, wanted_rank, wanted_rank) && check.InputType(0, kShapeTypes) &&
        check.InputType(1, kValueTypes) && check.OutputType(0, kValueTypes) &&
        check.SameType(1, 0) && check.SameQuantisation(1, 0) &&
        check.RequireQuietly(shape.type != TensorDataType::Int16 ||
                                 std::all_of(shape_zero_points.begin(), shape_zero_points.end(),
                                             [](int32_t zero_point) { return zero_point == 128; }),
                             kPrefix,
                             "::IsSupported: Invalid Input 0: "
                             "size of output dimension should larger than 0.") &&
        check.InputDimensions(0) &&
        check.Require(value_count == 1, "Input size(", value_count, ") is not between 1 and 1") &&
        check.OutputDimensions(0))) {
    return false;
  }
  const auto output_rank = static_cast<uint16_t>(output.size());
  ZELK_LOG(DEBUG) << kPrefix << "::IsSupported: output_shape_rank = " << output_rank;
  if (!check.Require(output_rank == wanted_rank, "Output0 dim rank is not equal to Input0 size")) {
    return false;
  }
  const uint32_t element_size = ElementSize(value.type);
  const std::optional<uint64_t> size = SizeInBytes(element_size, output);
  if (!size) {
    return check.RefuseQuietly(kPrefix,
                               "::IsSupported: output oversize: "
                               "Output total size should smaller than 16^4 bytes.");
  }
  ZELK_LOG(DEBUG) << kPrefix << "::IsSupported:  output_total_size=" << *size;
  return check.RequireQuietly(GroupExtentsTo4D(element_size, output).has_value(), kPrefix,
                              "::IsSupported: output oversize.\n", kPrefix,
                              "::IsSupported: cannot reshape n-D output to 4-D.");
}

FusionInfo_V2_0& Fill::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  fusion_info.io_to_l1 = false;
  return fusion_info;
}

TileInfo_V2_0& Fill::GetTileInfo() {
  ZELK_LOG(DEBUG) << kPrefix << "::GetTileInfo()";
  tile_info.type = kPlainTiles;
  return tile_info;
}

bool Fill::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  descriptor_handle_ = RequestMemory(kDescriptorSize, kL1Memory, 0, true, "glsu_desc_memory");
  return true;
}

bool Fill::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* wait_events, BatchEvents* events,
                      const TileJob_V2_0& job) {
  ZELK_LOG(DEBUG) << kPrefix << "::GenKernels: [" << TileIndex(job) << "/" << TileCount(job) << "]";
  if (!HasOperands(op_info, 2, 1, kPrefix) || !HasOperandCount(job, 2, 1, kPrefix)) return false;
  const ElementWidth* width = FindWidth(op_info.inputs[1].type);
  const Shape_V2_0& filled = job.outputs[0].shape;
  const size_t rank = op_info.outputs[0].shape.dims.size();
  std::optional<Box> box;
  if (width != nullptr && filled.dims.size() >= rank) {
    box = GroupExtentsTo4D(width->bytes, filled.dims);
  }
  if (!box) {
    ZELK_LOG(ERROR) << kPrefix << "::GenKernels: no kernel fills a tile of " << filled.DebugStr()
                    << " with " << TensorTypeToString(op_info.inputs[1].type);
    return false;
  }
  const MappedMemory shape(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory value(MemoryInterface(), job.inputs[1].memhdl);
  const MappedMemory output(MemoryInterface(), job.outputs[0].memhdl);
  const MappedMemory descriptor(MemoryInterface(), descriptor_handle_);

  if (IsLogEnabled(OPLogSeverity::DEBUG)) LogBox(*width, *box, rank);
  const bool dynamic = IsDynamic(op_info);
  const char* kernel_name = dynamic ? "wrapper_fill" : "fill";
  std::string options;
  if (IsLogEnabled(OPLogSeverity::DEBUG)) {
    options = BuildCLFlags(dynamic, *width, op_info.inputs[0].type, shape, value, output);
    ZELK_LOG(DEBUG) << "clFlags = " << options;
  }
  ZELK_LOG(DEBUG) << kPrefix << "::GenKernels: kernel_name=" << kernel_name;
  const DeviceProgram& program = value.InL1() ? width->l1 : width->dram;
  if (dynamic && dynamic_program_ != program.bytes) {
    if (!HoldsKernel(program, clinfo, kernel_name)) {
      ZELK_LOG(ERROR) << kPrefix << "::GenKernels: no kernel for dynamic shapes in "
                      << program.name;
      return false;
    }
    dynamic_program_ = program.bytes;
  }
  const bool mixed = value.InL1() != output.InL1();  // no program serves that
  const auto [kernel, is_new] = kernels_.FindOrCreate(
      mixed ? DeviceProgram{} : program, kernel_name, Placement(shape, value, output), clinfo);
  LogKernelChoice(kernel, is_new, program);
  if (kernel.kernel() == nullptr) {
    ZELK_LOG(ERROR) << kPrefix << "::GenKernels: no device runtime";
    return false;
  }

  if (!kernel.empty) {
    KernelArgs args(kernel);
    if (dynamic) RequireTaken(args.AddBuffer(shape, shape.placed()), "setArg(src0) fail");
    RequireTaken(args.AddBuffer(value, value.placed()), "setArg(src1) fail");
    RequireTaken(args.AddBuffer(output, output.placed()), "setArg(dst) fail");
    RequireTaken(args.AddBuffer(descriptor, descriptor.object().fast_mem),
                 "setArg(glsu_desc_base) fail");
    AddBox(args, *width, *box);
    if (dynamic) AddOutputShape(args, job.outputs[0]);
  }
  ZELK_LOG(DEBUG) << kPrefix << "::set Kernel Arg done.";
  ZELK_LOG(DEBUG) << op_info.custom_opname << "::GenKernels: clFlags = " << options;

  const int status = AppendLaunch(clinfo, kernel.kernel, AllComputeUnits(clinfo.device),
                                  wait_events, events, GetJobName(kernel_name, job));
  if (status != CL_SUCCESS) {
    ZELK_LOG(FATAL) << kPrefix << "::GenKernels: addNDR failed, err: " << status;
  }
  return true;
}

void Fill::AddOutputShape(KernelArgs& args, const TileTensorInfo_V2_0& output) const {
  const MappedMemory shape(MemoryInterface(), output.shapeinfo_memhdl);
  if (const int status = args.AddBuffer(shape, shape.general())) {
    ZELK_LOG(FATAL) << op_info.custom_opname
                    << "::GenKernels::GenKernels: setArg(tilejob.outputs.at(0).shapeinfo_memhdl) "
                       "failed, err: "
                    << status;
  }
  const auto rank = static_cast<uint16_t>(op_info.outputs[0].shape.dims.size());
  if (const int status = args.Add(rank)) {
    ZELK_LOG(FATAL) << op_info.custom_opname
                    << "::GenKernels() setArg(output_shape_rank) failed, err: " << status;
  }
}

namespace {
const ZelkOpRegistry<Fill> fill(BuiltinOperator::FILL);
const ZelkOpRegistry<Fill> custom_fill("FILL");
}  // namespace

}  // namespace brivon::zelk::ops
