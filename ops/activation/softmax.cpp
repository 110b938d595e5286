// Softmax along the last axis, quantised or in floating point.
#include <climits>

#include "framework/description.h"
#include "framework/kernel_launch.h"
#include "framework/old_launch.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/activation/softmax_common.h"

namespace brivon::zelk::ops {
namespace {

constexpr const char* kPrefix = "[VLX NN] Softmax";
constexpr float kLog2E = 1.442695f;
// The quantised kernel takes the length of the axis in 16 bits.
constexpr int32_t kLongestQuantisedAxis = 65535;

constexpr TypeSet kTypes{TensorDataType::Int8, TensorDataType::UInt8, TensorDataType::Float16,
                         TensorDataType::Float32};

constexpr SoftmaxPrograms kPrograms[] = {
    {TensorDataType::Int8, "-DASYM_I8=1 ", ZELK_PROGRAM(softmax_asym8_i8_l1_bin),
     ZELK_PROGRAM(softmax_asym8_i8_dram_bin)},
    {TensorDataType::UInt8, "-DASYM_U8=1 ", ZELK_PROGRAM(softmax_asym8_u8_l1_bin),
     ZELK_PROGRAM(softmax_asym8_u8_dram_bin)},
    {TensorDataType::Float16, "-DFP16=1 ", ZELK_PROGRAM(softmax_fp_fp16_l1_bin),
     ZELK_PROGRAM(softmax_fp_fp16_dram_bin)},
    {TensorDataType::Float32, "-DFP32=1 ", ZELK_PROGRAM(softmax_fp_fp32_l1_bin),
     ZELK_PROGRAM(softmax_fp_fp32_dram_bin)},
};

// The quantised kernel computes with the input's scale and gives out steps of 1/256 from the lowest
// value on.
bool HasQuantisedSoftmaxTensors(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const Tensor_V2_0 &input = info.inputs[0], &output = info.outputs[0];
  const bool is_signed = input.type == TensorDataType::Int8;
  const int32_t lowest = is_signed ? -128 : 0;
  return check.InputExtent(0, input.shape.dims.size() - 1, kLongestQuantisedAxis) &&
         check.RequireQuietly(HasQuantisation(output) && FirstScale(output) == 1.0f / 256 &&
                                  FirstZeroPoint(output) == lowest,
                              kPrefix, "::IsSupported: data type of tensor is ",
                              is_signed ? "int8" : "uint8",
                              ", the zero point of output should be as ", lowest,
                              ", and the scale of output should be as 1.f/256.") &&
         check.RequireQuietly(!input.quant_params.scale.empty() && FirstScale(input) > 0, kPrefix,
                              "::IsSupported: the input has no scale");
}

std::string BuildCLFlags(const SoftmaxPrograms& programs, const MappedMemory& input,
                         const MappedMemory& output, const MappedMemory& numerator) {
  std::string options = " ";
  options += programs.type_option;
  if (input.InL1()) options += "-DFAST_GLOBAL_SRC=1 ";
  if (output.InL1()) options += "-DFAST_GLOBAL_DST=1 ";
  if (numerator.InL1()) options += "-DFAST_GLOBAL_NUMERATOR=1 ";
  return options;
}

void AddBuffer(NamedArgs& args, const char* name, const MappedMemory& memory) {
  const int index = args.next_index();
  const int status = args.AddBuffer(name, memory);
  if (!IsLogEnabled(OPLogSeverity::DEBUG)) return;
  ZELK_LOG(DEBUG) << kPrefix << "::set_arg: memobj is " << (memory.InL1() ? "L1" : "TCM/DRAM");
  ZELK_LOG(DEBUG) << kPrefix << "::set_arg: arg_index=" << index << " err=" << status;
}

}  // namespace

class SoftMax : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* wait_events, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  // Both stay 0 when the description doesn't give them.
  float beta_ = 0;
  float input_scale_ = 0;
  int32_t axis_ = -1;
  uint32_t axis_size_ = 0;
  uint64_t numerator_handle_ = kNoMemoryHandle;
  OldKernelCache kernels_;
};

bool SoftMax::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kPrefix << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!HasSoftmaxTensors(check, kTypes)) return false;
  if (kQuantised8Bit.Has(info.inputs[0].type) && !HasQuantisedSoftmaxTensors(check, info)) {
    return false;
  }
  const auto* options = OptionsOf<SoftmaxOptions>(info);
  return check.RequireQuietly(options != nullptr, kPrefix,
                              "::IsSupported: Softmax option not exist.") &&
         HasSoftmaxOptions(check, info, options->mBeta, static_cast<int32_t>(options->mAxis),
                           kPrefix);
}

void SoftMax::Initialize() {
  ZELK_LOG(DEBUG) << kPrefix << "::Initialize: opinfo=" << op_info;
  if (const auto* options = OptionsOf<SoftmaxOptions>(op_info)) {
    beta_ = options->mBeta;
    axis_ = static_cast<int32_t>(options->mAxis);
  }
  if (!op_info.inputs.empty() && !op_info.inputs[0].quant_params.scale.empty()) {
    input_scale_ = FirstScale(op_info.inputs[0]);
  }
}

FusionInfo_V2_0& SoftMax::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  return fusion_info;
}

TileInfo_V2_0& SoftMax::GetTileInfo() {
  ProposeWholeRows(tile_info, op_info, kPrefix);
  return tile_info;
}

// The kernels keep the numerators of one row, four bytes each, in blocks of 128.
bool SoftMax::RequestInternalMemory(std::vector<Shape_V2_0>& shapes) {
  ZELK_LOG(DEBUG) << kPrefix << "::RequestInternalMemory:";
  if (!PlanAxis(shapes, axis_, axis_size_, kPrefix)) return false;
  for (const Shape_V2_0& shape : shapes) ZELK_LOG(DEBUG) << "    <Input Shape> " << shape;
  const int64_t size = 512 * ((int64_t{static_cast<int32_t>(axis_size_)} - 1) / 128 + 1);
  if (size > INT_MAX) {
    ZELK_LOG(ERROR) << kPrefix << "::RequestInternalMemory: an axis of " << axis_size_
                    << " is too long";
    return false;
  }
  numerator_handle_ =
      RequestMemory(static_cast<int>(size), kL1Memory, 0, true, "request_numerator_buffer");
  return true;
}

bool SoftMax::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* wait_events,
                         BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, kPrefix);
  ZELK_LOG(DEBUG) << "Use CL kernel code";
  ZELK_LOG(DEBUG) << kLogRuler;
  if (!HasOperandCount(job, 1, 1, kPrefix)) return false;
  const MappedMemory input(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output(MemoryInterface(), job.outputs[0].memhdl);
  const MappedMemory numerator(MemoryInterface(), numerator_handle_);

  const SoftmaxPrograms* programs = FindPrograms(kPrograms, op_info);
  if (programs == nullptr) {
    ZELK_LOG(ERROR) << kPrefix << "::GenKernels: Unsupported binary combination!"
                    << (input.InL1() ? "(not matching L1" : " (not matching DRAM")
                    << " + data type)";
    return false;
  }
  const bool quantised = kQuantised8Bit.Has(programs->type);
  if (!(beta_ > 0) || (quantised && !(input_scale_ > 0))) {
    ZELK_LOG(ERROR) << kPrefix << "::GenKernels: beta or input scale is missing";
    return false;
  }
  const std::optional<AxisSplit> tile = SplitAtAxis(job.inputs[0].shape, axis_, kPrefix);
  if (!tile || !HaveEqualSize(job.inputs[0], job.outputs[0], kPrefix)) return false;

  const char* kernel_name = quantised ? "softmax_asym8" : "softmax_fp";
  if (IsLogEnabled(OPLogSeverity::DEBUG)) {
    LogInit(BuildCLFlags(*programs, input, output, numerator), kPrefix,
            std::pair{"input_scale=", input_scale_}, std::pair{"beta=", beta_},
            std::pair{"channel=", tile->length}, std::pair{"axis=", axis_},
            std::pair{"outer_size=", tile->outer}, std::pair{"axis_size=", axis_size_});
  }
  TileLaunch launch(kPrefix, {clinfo, wait_events, events}, kernels_,
                    ChooseProgram(*programs, input, output), kernel_name, Placement(input, output),
                    kNoSoftmaxProgram);
  LogKernelChoice(launch, input, kPrefix);

  if (!launch.is_empty()) {
    NamedArgs args(launch.args);
    if (quantised) {
      ZELK_LOG(DEBUG) << kPrefix << "::GenKernels: set args of asym8";
      AddBuffer(args, "inputMemObj", input);
      AddBuffer(args, "outputMemObj", output);
      args.Add("outer_size", tile->outer);
      args.AddAs<uint16_t>("channel", tile->length);
      args.Add("beta_pl", input_scale_ * kLog2E * beta_);
      AddBuffer(args, "numeratorMemObj", numerator);
    } else {
      ZELK_LOG(DEBUG) << kPrefix << "::GenKernels: set args of fp32";
      args.Add("beta", beta_);
      args.Add("outer_size", tile->outer);
      args.Add("axis_size", axis_size_ != 0 ? axis_size_ : tile->length);  // 0 before planning
      AddBuffer(args, "inputMemObj", input);
      AddBuffer(args, "outputMemObj", output);
    }
    if (!args.Report(kPrefix)) return false;
  }

  const int status = launch.TryAppend(OneWorkGroup(clinfo.device), GetJobName(kernel_name, job));
  if (!ReportLaunch(status, kPrefix)) return false;
  ZELK_LOG(DEBUG) << "NDrange enqueue softmax success";
  return true;
}

namespace {
const ZelkOpRegistry<SoftMax> softmax(BuiltinOperator::SOFTMAX);
}  // namespace

}  // namespace brivon::zelk::ops
