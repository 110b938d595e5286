// The activations without parameters of their own: ReLU and its bounded forms, logistic, hard-swish
// and tanh.
#include <algorithm>
#include <cmath>

#include "framework/kernel_args.h"
#include "framework/kernel_extents.h"
#include "framework/kernel_launch.h"
#include "framework/merged_tile.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "framework/tile_rules.h"
#include "ops/activation/elementwise_tile.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] Activation";

constexpr auto kLogistic = static_cast<int32_t>(BuiltinOperator::LOGISTIC);
constexpr auto kRelu = static_cast<int32_t>(BuiltinOperator::RELU);
constexpr auto kReluN1To1 = static_cast<int32_t>(BuiltinOperator::RELU_N1_TO_1);
constexpr auto kRelu6 = static_cast<int32_t>(BuiltinOperator::RELU6);
constexpr auto kTanh = static_cast<int32_t>(BuiltinOperator::TANH);
constexpr auto kHardSwish = static_cast<int32_t>(BuiltinOperator::HARD_SWISH);

constexpr TypeSet kTanhTypes(TensorDataType::Int8, TensorDataType::UInt8, TensorDataType::Float16,
                             TensorDataType::Float32);

bool IsRelu(int32_t opcode) { return opcode == kRelu || opcode == kReluN1To1 || opcode == kRelu6; }

struct Variant {
  int32_t opcode;  // kRelu stands for the bounded forms too: their bounds are arguments
  TensorDataType type;
  const char* kernel;
  DeviceProgram l1;
  DeviceProgram dram;
};

constexpr Variant kVariants[] = {
    {kRelu, TensorDataType::Int8, "relu", ZELK_PROGRAM(relu_i8_l1_bin),
     ZELK_PROGRAM(relu_i8_dram_bin)},
    {kRelu, TensorDataType::UInt8, "relu", ZELK_PROGRAM(relu_u8_l1_bin),
     ZELK_PROGRAM(relu_u8_dram_bin)},
    {kLogistic, TensorDataType::Int8, "logistic", ZELK_PROGRAM(logistic_i8_l1_bin),
     ZELK_PROGRAM(logistic_i8_dram_bin)},
    {kLogistic, TensorDataType::UInt8, "logistic", ZELK_PROGRAM(logistic_u8_l1_bin),
     ZELK_PROGRAM(logistic_u8_dram_bin)},
    {kHardSwish, TensorDataType::Int8, "hardSwish", ZELK_PROGRAM(hardSwish_i8_l1_bin),
     ZELK_PROGRAM(hardSwish_i8_dram_bin)},
    {kHardSwish, TensorDataType::UInt8, "hardSwish", ZELK_PROGRAM(hardSwish_u8_l1_bin),
     ZELK_PROGRAM(hardSwish_u8_dram_bin)},
    {kTanh, TensorDataType::Int8, "tanh", ZELK_PROGRAM(tanh_i8_l1_bin),
     ZELK_PROGRAM(tanh_i8_dram_bin)},
    {kTanh, TensorDataType::UInt8, "tanh", ZELK_PROGRAM(tanh_u8_l1_bin),
     ZELK_PROGRAM(tanh_u8_dram_bin)},
    {kTanh, TensorDataType::Float16, "tanh_fp", ZELK_PROGRAM(tanh_fp_fp16_l1_bin),
     ZELK_PROGRAM(tanh_fp_fp16_dram_bin)},
    {kTanh, TensorDataType::Float32, "tanh_fp", ZELK_PROGRAM(tanh_fp_fp32_l1_bin),
     ZELK_PROGRAM(tanh_fp_fp32_dram_bin)},
};

// Null when no kernel computes the activation on the type.
const Variant* FindVariant(int32_t opcode, TensorDataType type) {
  const int32_t kernel_opcode = IsRelu(opcode) ? kRelu : opcode;
  const Variant* found =
      std::find_if(std::begin(kVariants), std::end(kVariants), [&](const Variant& variant) {
        return variant.opcode == kernel_opcode && variant.type == type;
      });
  return found == std::end(kVariants) ? nullptr : found;
}

// The kernels of logistic and tanh have their output quantisation built in.
bool FitsOutputQuantisation(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const bool is_unsigned = info.outputs[0].type == TensorDataType::UInt8;
  const float scale = FirstScale(info.outputs[0]);
  const int32_t zero_point = FirstZeroPoint(info.outputs[0]);
  if (IsRelu(info.opcode)) return check.SameQuantisation(0, 0);
  if (info.opcode == kLogistic) {
    return check.Require(scale == 1.0f / 256, "outputScale is not equal to 1.f/256") &&
           (is_unsigned
                ? check.Require(zero_point == 0, "outputZeroPoint is not equal to 0")
                : check.Require(zero_point == -128, "outputZeroPoint is not equal to -128"));
  }
  if (info.opcode == kTanh && kQuantised8Bit.Has(info.outputs[0].type)) {
    return check.Require(scale == 1.0f / 128, "outputScale is not equal to 1.f/128") &&
           (is_unsigned ? check.Require(zero_point == 128, "outputZeroPoint is not equal to 128")
                        : check.Require(zero_point == 0, "outputZeroPoint is not equal to 0"));
  }
  return true;
}

// ReLU kernels take no zero point, but the bounds that follow from it.
bool FitsArguments(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (IsRelu(info.opcode) || !kQuantised8Bit.Has(info.inputs[0].type)) return true;
  return check.InputZeroPointFits<int16_t>(0) && check.OutputZeroPointFits<int16_t>(0) &&
         (info.opcode != kHardSwish || check.OutputScaleIsNotZero(0));
}

}  // namespace

class Activation : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) override {
    return FirstTile(inputs);
  }
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  void SetReluBounds();
  void SetTanhMultiplier();
  void SetHardSwishMultipliers();
  void AddOwnArguments(KernelArgs& args, uint32_t row, uint8_t tile_rank) const;
  std::string BuildCLFlags(MemoryType source, MemoryType destination) const;

  OldKernelCache kernels_;
  const Variant* variant_ = nullptr;
  int16_t input_zero_point_ = 0;
  int16_t output_zero_point_ = 0;
  float input_scale_ = 1;
  float output_scale_ = 1;
  uint8_t relu_lowest_ = 0;
  uint8_t relu_highest_ = 0;
  int16_t tanh_multiplier_ = 0;
  uint8_t tanh_exponent_ = 0;
  int32_t tanh_input_range_ = 0;
  int16_t hard_swish_multipliers_[2] = {};
  int32_t hard_swish_shifts_[2] = {};
};

bool Activation::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!check.InputCount(1) || !check.OutputCount(1)) return false;
  const size_t rank = info.inputs[0].shape.dims.size();
  return check.InputRank(0) && check.OutputRank(0, rank, rank) &&
         check.InputType(0, info.opcode == kTanh ? kTanhTypes : kQuantised8Bit) &&
         check.SameType(0, 0) && check.InputDimensions(0) && check.OutputDimensions(0) &&
         FitsOutputQuantisation(check, info) && check.EightBitOperandsAreQuantised() &&
         FitsArguments(check, info);
}

void Activation::Initialize() {
  ZELK_LOG(DEBUG) << kName << "::Initialize: opinfo=" << op_info;
  if (!HasOperands(op_info, 1, 1, kName)) return;
  const Tensor_V2_0 &input = op_info.inputs[0], &output = op_info.outputs[0];
  variant_ = FindVariant(op_info.opcode, input.type);
  input_zero_point_ = static_cast<int16_t>(FirstZeroPoint(input));
  output_zero_point_ = static_cast<int16_t>(FirstZeroPoint(output));
  input_scale_ = FirstScale(input);
  output_scale_ = FirstScale(output);
  if (IsRelu(op_info.opcode)) SetReluBounds();
  if (op_info.opcode == kTanh) SetTanhMultiplier();
  if (op_info.opcode == kHardSwish) SetHardSwishMultipliers();
}

void Activation::SetReluBounds() {
  ActivationFunctionType function = ActivationFunctionType::RELU;
  if (op_info.opcode == kReluN1To1) function = ActivationFunctionType::RELU_N1_TO_1;
  if (op_info.opcode == kRelu6) function = ActivationFunctionType::RELU6;
  const StoredRange range(op_info.inputs[0].type, function, double{output_scale_},
                          FirstZeroPoint(op_info.outputs[0]));
  relu_lowest_ = static_cast<uint8_t>(range.lowest);
  relu_highest_ = static_cast<uint8_t>(range.highest);
}

void Activation::SetTanhMultiplier() {
  constexpr int kIntegerBits = 4, kTotalBits = 15;
  int exponent = 0;
  const double fraction = std::frexp(double{input_scale_} * 2048, &exponent);
  long multiplier = std::lround(fraction * 32768);
  if (multiplier == 32768) {  // one more than 16 bits hold
    multiplier = 16384;
    ++exponent;
  }
  tanh_multiplier_ = static_cast<int16_t>(multiplier);
  tanh_exponent_ = static_cast<uint8_t>(exponent);
  tanh_input_range_ = CalculateInputRadius(kIntegerBits, exponent, kTotalBits);
}

void Activation::SetHardSwishMultipliers() {
  const float multipliers[] = {input_scale_ / (output_scale_ * 128.0f),
                               input_scale_ * 32768.0f / 384.0f};
  for (int i = 0; i < 2; ++i) {
    int32_t multiplier = 0;
    HalideCommon::QuantizeMultiplier(multipliers[i], &multiplier, &hard_swish_shifts_[i]);
    DownScaleInt32ToInt16Multiplier(multiplier, &hard_swish_multipliers_[i]);
  }
}

FusionInfo_V2_0& Activation::GetFusionInfo() {
  fusion_info.type = FusionTypeByRow(op_info);
  return fusion_info;
}

TileInfo_V2_0& Activation::GetTileInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetTileInfo";
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  if (!HasOperands(op_info, 1, 1, kName)) return tile_info;
  tile_info.basic_tile_shape.push_back(BasicTile(op_info.inputs[0].shape, 2, 128));
  return tile_info;
}

std::string Activation::BuildCLFlags(MemoryType source, MemoryType destination) const {
  std::string options = OperandSpaceOptions("SRC", source, variant_->type) +
                        OperandSpaceOptions("DST", destination, variant_->type);
  if (variant_->opcode == kRelu) {
    const char* wide = variant_->type == TensorDataType::UInt8 ? "ushort" : "short";
    options += " -DSRC_UNI_US_PTR_T=" + UniPointerType(source, wide);
    options += " -DDST_UNI_US_PTR_T=" + UniPointerType(destination, wide);
  }
  options += TypeFlag(variant_->type);
  return options += " -cl-restrict-access";
}

bool Activation::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                            BatchEvents* events, const TileJob_V2_0& job) {
  if (!HasOperands(job, 1, 1, kName) || !HasQuantisation(op_info, kName)) return false;
  if (variant_ == nullptr) {
    ZELK_LOG(ERROR) << "Unsupported opCode: " << op_info.opcode;
    return false;
  }
  const MergedTile tile = MergeTileShapes(job.inputs[0], job.outputs[0]);
  if (!FitsKernel(job, tile, kName)) return false;
  const MappedMemory input(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output(MemoryInterface(), job.outputs[0].memhdl);
  const TileBlock block{InnermostFirst(tile.source_shape), {1, 1, 1, 1}, {1, 1, 1, 1}};

  ZELK_LOG(DEBUG) << kName << "::flag:" << BuildCLFlags(input.kind(), output.kind());
  DeviceProgram program;  // the larger memories may mix
  if (input.InL1() && output.InL1()) program = variant_->l1;
  if (input.InDram() && output.InDram()) program = variant_->dram;
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, program, variant_->kernel,
                    Placement(input, output));
  ZELK_LOG(DEBUG) << kName
                  << (launch.is_new() ? "::kernel New a kernel"
                                      : "::kernel with same arg already exist");

  launch.args.AddBuffer(input, input.placed());
  launch.args.RequireTaken("[VLX NN] Activation::GenKernels: setArg(0) fail");
  launch.args.AddBuffer(output, output.placed());
  launch.args.RequireTaken("[VLX NN] Activation::GenKernels: setArg(1) fail");
  launch.args.Add(block);
  launch.args.RequireTaken("[VLX NN] Activation::GenKernels: setArg(2) fail");
  AddOwnArguments(launch.args, block.extents[0], tile.rank);
  return launch.Append(AllComputeUnits(clinfo.device), GetJobName("Activation", job));
}

// What follows the buffers and the tile block.
void Activation::AddOwnArguments(KernelArgs& args, uint32_t row, uint8_t tile_rank) const {
  if (variant_->opcode == kRelu) {
    args.AddAll(row >> 7, static_cast<uint8_t>(row & 127));
    args.RequireTaken("[VLX NN] Activation:: RELU GenKernels: setArg(3~4) fail");
    // The kernel compares pairs of bytes as well.
    args.AddAll(relu_lowest_, relu_highest_, static_cast<uint16_t>(relu_lowest_ * 257),
                static_cast<uint16_t>(relu_highest_ * 257));
    args.RequireTaken("[VLX NN] Activation:: RELU GenKernels: setArg(5~8) fail");
    return;
  }
  args.AddAll(row >> 6, static_cast<uint8_t>(row & 63));
  if (variant_->opcode == kLogistic) {
    args.AddAll(input_zero_point_, output_zero_point_, input_scale_, 1.0f / output_scale_,
                tile_rank);
    ZELK_LOG(DEBUG) << kName << "::GenKernels: tileRank=" << int{tile_rank};
    args.RequireTaken("[VLX NN] Activation::GenKernels: LOGISTIC setArg(3~9) fail");
  } else if (variant_->opcode == kHardSwish) {
    args.AddAll(input_zero_point_, output_zero_point_, hard_swish_multipliers_[0],
                hard_swish_multipliers_[1], hard_swish_shifts_[0], hard_swish_shifts_[1],
                tile_rank);
    args.RequireTaken("[VLX NN] Activation::GenKernels: HardSwish setArg(3~11) fail");
  } else {
    args.RequireTaken("[VLX NN] Activation::GenKernels: TANH setArg(3~4) fail");
    if (kQuantised8Bit.Has(variant_->type)) {
      args.AddAll(input_zero_point_, output_zero_point_, tanh_input_range_, tanh_exponent_,
                  tanh_multiplier_, tile_rank);
      args.RequireTaken("[VLX NN] Activation::GenKernels: TANH setArg(5~10) fail");
    } else {
      args.Add(tile_rank);
      args.RequireTaken("[VLX NN] Activation::GenKernels: TANH setArg(5) tileRank fail");
    }
  }
}

namespace {
const ZelkOpRegistry<Activation> relu(kRelu);
const ZelkOpRegistry<Activation> relu_n1_to_1(kReluN1To1);
const ZelkOpRegistry<Activation> relu6(kRelu6);
const ZelkOpRegistry<Activation> logistic(kLogistic);
const ZelkOpRegistry<Activation> hard_swish(kHardSwish);
const ZelkOpRegistry<Activation> tanh(kTanh);
}  // namespace

}  // namespace brivon::zelk::ops
