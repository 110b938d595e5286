// (input 0 - input 1) squared, element by element.
#include <algorithm>

#include "framework/kernel_args.h"
#include "framework/kernel_cache.h"
#include "framework/kernel_launch.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "ops/activation/elementwise_tile.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] SquaredDifference";
constexpr TypeSet kTypes(TensorDataType::Int8, TensorDataType::UInt8, TensorDataType::Float16,
                         TensorDataType::Float32);

struct Variant {
  TensorDataType type;
  const char* kernel;
  DeviceProgram l1;
  DeviceProgram dram;
};

constexpr Variant kVariants[] = {
    {TensorDataType::Int8, "squared_difference_8", ZELK_PROGRAM(squared_difference_8_s8_l1_bin),
     ZELK_PROGRAM(squared_difference_8_s8_dram_bin)},
    {TensorDataType::UInt8, "squared_difference_8", ZELK_PROGRAM(squared_difference_8_u8_l1_bin),
     ZELK_PROGRAM(squared_difference_8_u8_dram_bin)},
    {TensorDataType::Float16, "squared_difference_fp",
     ZELK_PROGRAM(squared_difference_fp_f16_l1_bin),
     ZELK_PROGRAM(squared_difference_fp_f16_dram_bin)},
    {TensorDataType::Float32, "squared_difference_fp",
     ZELK_PROGRAM(squared_difference_fp_f32_l1_bin),
     ZELK_PROGRAM(squared_difference_fp_f32_dram_bin)},
};

// Floating-point kernels take the block as well and ignore it.
struct QuantParams {
  int32_t output_lowest;
  int32_t output_highest;
  int32_t input0_offset;
  int32_t input1_offset;
  int32_t output_offset;
  int32_t input0_multiplier;
  int32_t input1_multiplier;
  int32_t output_multiplier;
  int32_t input0_right_shift;
  int32_t input1_right_shift;
  int32_t output_right_shift;
  int32_t left_shift;
};
static_assert(sizeof(QuantParams) == 48);

// What the multipliers stand for: both inputs are brought to twice the larger input scale.
struct ScaleRatios {
  float input0, input1, output;

  ScaleRatios(const Tensor_V2_0& a, const Tensor_V2_0& b, const Tensor_V2_0& result) {
    const float common_scale = 2 * std::max(FirstScale(a), FirstScale(b));
    input0 = FirstScale(a) / common_scale;
    input1 = FirstScale(b) / common_scale;
    output = common_scale * common_scale / (FirstScale(result) * 16384.0f);
  }
};

QuantParams Quantise(const Tensor_V2_0& input0, const Tensor_V2_0& input1,
                     const Tensor_V2_0& output) {
  QuantParams params{};
  params.output_lowest = output.type == TensorDataType::UInt8 ? 0 : -128;
  params.output_highest = output.type == TensorDataType::UInt8 ? 255 : 127;
  params.input0_offset = NegatedZeroPoint(input0);
  params.input1_offset = NegatedZeroPoint(input1);
  params.output_offset = FirstZeroPoint(output);
  params.left_shift = 7;
  const ScaleRatios real(input0, input1, output);
  HalideCommon::QuantizeMultiplierSmallerThanOneExp(real.input0, &params.input0_multiplier,
                                                    &params.input0_right_shift);
  HalideCommon::QuantizeMultiplierSmallerThanOneExp(real.input1, &params.input1_multiplier,
                                                    &params.input1_right_shift);
  HalideCommon::QuantizeMultiplierSmallerThanOneExp(real.output, &params.output_multiplier,
                                                    &params.output_right_shift);
  return params;
}

bool FitsQuantisation(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (!kQuantised8Bit.Has(info.inputs[0].type)) return true;
  const float multiplier = ScaleRatios(info.inputs[0], info.inputs[1], info.outputs[0]).output;
  return check.Require(multiplier > 0 && multiplier < 1, kName,
                       "::IsSupported: the output multiplier must be > 0.0 and < 1.0") &&
         check.InputZeroPointsFitNegated(2);
}

// The kernels walk both inputs with the strides of input 0.
bool HaveOneLayout(const TileTensorInfo_V2_0& a, const TileTensorInfo_V2_0& b) {
  const auto entry = [](const Shape_V2_0& shape, size_t back) {
    return back <= shape.dims.size() ? shape.dims[shape.dims.size() - back] : 1;
  };
  uint32_t stride_a = 1, stride_b = 1;
  for (size_t back = 1; back <= std::max(a.shape.dims.size(), b.shape.dims.size()); ++back) {
    const uint32_t extent = entry(a.shape, back);
    if (entry(b.shape, back) != extent || (extent > 1 && stride_a != stride_b)) return false;
    stride_a *= entry(a.pitch, back);
    stride_b *= entry(b.pitch, back);
  }
  return true;
}

}  // namespace

class SquaredDifference : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  std::string BuildCLFlags(MemoryType input0, MemoryType input1, MemoryType output) const;

  KernelCache kernels_;
  const Variant* variant_ = nullptr;
  QuantParams quant_params_{};
};

bool SquaredDifference::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!check.InputCount(2) || !check.OutputCount(1)) return false;
  const Tensor_V2_0 &input0 = info.inputs[0], &input1 = info.inputs[1];
  const size_t rank = input0.shape.dims.size();
  return check.InputRank(0) && check.InputRank(1) && check.OutputRank(0, rank, rank) &&
         check.InputType(0, kTypes) && check.InputType(1, kTypes) && check.SameType(0, 0) &&
         check.Require(input0.type == input1.type, "Input", 0, " data type is not equal to Input",
                       1, " data type") &&
         check.InputDimensions(0) && check.InputDimensions(1) && check.OutputDimensions(0) &&
         check.Require(input0.shape.dims == input1.shape.dims, "Input shape ", 0, "(",
                       input0.shape.DebugStr(), ") is not equal to Input shape", 1, "(",
                       input1.shape.DebugStr(), ")") &&
         check.SameShape(0, 0) && check.EightBitOperandsAreQuantised() &&
         FitsQuantisation(check, info);
}

void SquaredDifference::Initialize() {
  ZELK_LOG(DEBUG) << kName << "::Initialize: opinfo=" << op_info;
  if (!HasOperands(op_info, 2, 1, kName)) return;
  const TensorDataType type = op_info.inputs[0].type;
  for (const Variant& variant : kVariants) {
    if (variant.type == type) variant_ = &variant;
  }
  if (kQuantised8Bit.Has(type)) {
    quant_params_ = Quantise(op_info.inputs[0], op_info.inputs[1], op_info.outputs[0]);
  }
}

FusionInfo_V2_0& SquaredDifference::GetFusionInfo() {
  fusion_info.type = FusionTypeByRow(op_info);
  return fusion_info;
}

TileInfo_V2_0& SquaredDifference::GetTileInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetTileInfo";
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  if (!HasOperands(op_info, 2, 1, kName)) return tile_info;
  tile_info.basic_tile_shape.insert(tile_info.basic_tile_shape.end(), 2,
                                    BasicTile(op_info.inputs[0].shape, 1, 64));
  return tile_info;
}

std::string SquaredDifference::BuildCLFlags(MemoryType input0, MemoryType input1,
                                            MemoryType output) const {
  return "-cl-restrict-access" + OperandSpaceOptions("SRC0", input0, variant_->type) +
         OperandSpaceOptions("SRC1", input1, variant_->type) +
         OperandSpaceOptions("DST", output, variant_->type) + TypeFlag(variant_->type);
}

bool SquaredDifference::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                                   BatchEvents* events, const TileJob_V2_0& job) {
  ZELK_LOG(DEBUG) << kName << "::GenKernels";
  if (!HasOperands(job, 2, 1, kName) || !HasQuantisation(op_info, kName)) return false;
  if (variant_ == nullptr) {
    ZELK_LOG(ERROR) << kName << "::GenKernels: no kernel for the data type of input 0";
    return false;
  }
  if (!HaveOneLayout(job.inputs[0], job.inputs[1])) {
    ZELK_LOG(ERROR) << kName << "::GenKernels: the tiles of both inputs need one shape and pitch";
    return false;
  }
  const MergedTile tile = MergeTileShapes(job.inputs[0], job.outputs[0]);
  if (!FitsKernel(job, tile, kName)) return false;
  // Unlike its neighbours, this operator binds memory from the tile's own offset on.
  const uint32_t element_size = ElementSize(variant_->type);
  const MappedMemory input0(GetMemoryObject(job.inputs[0], element_size));
  const MappedMemory input1(GetMemoryObject(job.inputs[1], element_size));
  const MappedMemory output(GetMemoryObject(job.outputs[0], element_size));
  const TileBlock block{InnermostFirst(tile.source_shape), Strides(tile.source_pitch),
                        Strides(tile.destination_pitch)};

  DeviceProgram program;  // all operands lie in one kind of memory: the larger ones may not mix
  if (input0.kind() == input1.kind() && input0.kind() == output.kind()) {
    if (input0.InL1()) program = variant_->l1;
    if (input0.InDram()) program = variant_->dram;
  }
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, program, variant_->kernel,
                    Placement(input0, input1, output), "::run empty kernel!");
  if (!launch.is_new()) {
    ZELK_LOG(DEBUG) << kName << "::kernel with same arg already exist";
  } else {
    ZELK_LOG(DEBUG) << kName << "::binary build";
    ZELK_LOG(DEBUG) << kName << "::new a kernel";
  }
  const std::string& name = op_info.custom_opname;
  ZELK_LOG(DEBUG) << name << "::GenKernels: clFlags = "
                  << BuildCLFlags(input0.kind(), input1.kind(), output.kind());

  const auto add_buffer = [&](const MappedMemory& memory, const char* argument) {
    // Missing memory is never just another placement, whatever kernel runs.
    const int status = memory.kind() == kNoMemory ? CL_INVALID_MEM_OBJECT
                                                  : launch.args.AddBuffer(memory, memory.general());
    if (status != CL_SUCCESS) {
      ZELK_LOG(FATAL) << name << "::GenKernels::GenKernels: setArg(" << argument
                      << ") failed, err: " << status;
    }
  };
  add_buffer(input0, "tilejob.inputs.at(0)");
  add_buffer(input1, "tilejob.inputs.at(1)");
  add_buffer(output, "tilejob.outputs.at(0)");
  const auto add = [&](const auto& value, const char* argument) {
    if (const int status = launch.args.Add(value)) {
      ZELK_LOG(FATAL) << name << "::GenKernels() setArg(" << argument
                      << ") failed, err: " << status;
    }
  };
  add(block, "mTile4D");
  add(block.extents[0] >> 6, "loopCntC");
  add(static_cast<uint8_t>(block.extents[0] & 63), "remainC");
  add(tile.rank, "tileRank");
  add(LinearOffset(job.inputs[0]), "inOffset0");
  add(LinearOffset(job.inputs[1]), "inOffset1");
  add(LinearOffset(job.outputs[0]), "outOffset");
  add(quant_params_, "mQuantParams");
  return launch.Append(AllComputeUnits(clinfo.device), GetJobName("SquaredDifference", job));
}

static const ZelkOpRegistry<SquaredDifference> registry(BuiltinOperator::SQUARED_DIFFERENCE);

}  // namespace brivon::zelk::ops
