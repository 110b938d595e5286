// Logarithm of the softmax along the last axis, in floating point.
#include "framework/description.h"
#include "framework/kernel_launch.h"
#include "framework/old_launch.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/activation/softmax_common.h"

namespace brivon::zelk::ops {
namespace {

constexpr const char* kPrefix = "[VLX NN] LogSoftmax";

constexpr TypeSet kTypes{TensorDataType::Float16, TensorDataType::Float32};

// Each program holds a kernel for the last axis, logSoftmaxFL, and one for any other, logSoftmaxFR.
constexpr SoftmaxPrograms kPrograms[] = {
    {TensorDataType::Float16, "-DFP16=1 ", ZELK_PROGRAM(logSoftmaxFL_fp16_l1_bin),
     ZELK_PROGRAM(logSoftmaxFL_fp16_dram_bin)},
    {TensorDataType::Float32, "-DFP32=1 ", ZELK_PROGRAM(logSoftmaxFL_fp32_l1_bin),
     ZELK_PROGRAM(logSoftmaxFL_fp32_dram_bin)},
};

std::string BuildCLFlags(const SoftmaxPrograms& programs, const MappedMemory& input,
                         const MappedMemory& output) {
  std::string options = programs.type_option;
  if (input.InL1()) options += "-DFAST_GLOBAL_SRC=1 ";
  if (output.InL1()) options += "-DFAST_GLOBAL_DST=1 ";
  return options;
}

}  // namespace

class LogSoftmax : public ZelkOpBase {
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
  float beta_ = 1;
  int32_t axis_ = -1;
  uint32_t axis_size_ = 0;
  OldKernelCache kernels_;
};

bool LogSoftmax::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kPrefix << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!HasSoftmaxTensors(check, kTypes)) return false;
  if (info.opcode == kCustomOpcode) return true;  // the custom operator has no options
  const auto* options = OptionsOf<LogSoftmaxOptions>(info);
  return check.RequireQuietly(options != nullptr, kPrefix,
                              "::IsSupported: LogSoftmax option not exist.") &&
         HasSoftmaxOptions(check, info, options->mBeta, static_cast<int32_t>(options->mAxis),
                           kPrefix);
}

void LogSoftmax::Initialize() {
  ZELK_LOG(DEBUG) << kPrefix << "::Initialize: opinfo=" << op_info;
  if (op_info.opcode == kCustomOpcode) return;
  if (const auto* options = OptionsOf<LogSoftmaxOptions>(op_info)) {
    beta_ = options->mBeta;
    axis_ = static_cast<int32_t>(options->mAxis);
  } else {
    ZELK_LOG(ERROR) << kPrefix << "::Initialize: option loss, beta & axis option";
  }
}

FusionInfo_V2_0& LogSoftmax::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  return fusion_info;
}

TileInfo_V2_0& LogSoftmax::GetTileInfo() {
  ProposeWholeRows(tile_info, op_info, kPrefix);
  return tile_info;
}

bool LogSoftmax::RequestInternalMemory(std::vector<Shape_V2_0>& shapes) {
  return PlanAxis(shapes, axis_, axis_size_, kPrefix);
}

bool LogSoftmax::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* wait_events,
                            BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, kPrefix);
  if (!HasOperandCount(job, 1, 1, kPrefix)) return false;
  const MappedMemory input(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output(MemoryInterface(), job.outputs[0].memhdl);

  const SoftmaxPrograms* programs = FindPrograms(kPrograms, op_info);
  if (programs == nullptr) {
    ZELK_LOG(ERROR) << kPrefix << "::GenKernels: Unsupported binary combination! (not matching "
                    << (input.InL1() ? "L1" : "DRAM") << " + data type)";
    return false;
  }
  const std::optional<AxisSplit> tile = SplitAtAxis(job.inputs[0].shape, axis_, kPrefix);
  if (!tile || !HaveEqualSize(job.inputs[0], job.outputs[0], kPrefix)) return false;

  const bool last_axis = tile->inner == 1;
  const char* kernel_name = last_axis ? "logSoftmaxFL" : "logSoftmaxFR";
  ZELK_LOG(DEBUG) << kPrefix << "::GenKernels: kernel_name=" << kernel_name;
  if (IsLogEnabled(OPLogSeverity::DEBUG)) {
    LogInit(BuildCLFlags(*programs, input, output), kPrefix, std::pair{"beta=", beta_},
            std::pair{"axis=", axis_}, std::pair{"outer_size=", tile->outer},
            std::pair{"axis_size=", axis_size_});
  }
  const DeviceProgram program = ChooseProgram(*programs, input, output);
  TileLaunch launch(kPrefix, {clinfo, wait_events, events}, kernels_, program, kernel_name,
                    Placement(input, output), kNoSoftmaxProgram);
  LogKernelChoice(launch, input, kPrefix);
  if (launch.is_new() && program) {
    ZELK_LOG(DEBUG) << kPrefix << "::GenKernels: binary file=" << program.name;
  }

  if (!launch.is_empty()) {
    NamedArgs args(launch.args);
    args.Add("beta", beta_);
    args.Add("outer_size", tile->outer);
    args.Add("axis_size", axis_size_ != 0 ? axis_size_ : tile->length);  // 0 before planning
    if (!last_axis) args.Add("inner_size", tile->inner);
    args.AddBuffer("inputMemObj", input);
    args.AddBuffer("outputMemObj", output);
    if (!args.Report(kPrefix)) return false;
  }

  // Unlike other job names, this one keeps its capitals.
  const int status =
      launch.TryAppend(OneWorkGroup(clinfo.device), kernel_name + GetJobName("", job));
  if (!ReportLaunch(status, kPrefix)) return false;
  ZELK_LOG(DEBUG) << kPrefix << "NDrange enqueue LogSoftmax success";
  return true;
}

namespace {
const ZelkOpRegistry<LogSoftmax> log_softmax(BuiltinOperator::LOG_SOFTMAX);
const ZelkOpRegistry<LogSoftmax> custom_log_softmax("qzr_LogSoftmax");
}  // namespace

}  // namespace brivon::zelk::ops
