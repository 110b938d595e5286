// The opposite of each truth value.
#include "framework/registration.h"
#include "ops/logical/logical_operator.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "LogicalNot";
constexpr GeneratedKernel kKernel{"_kernel_nn_LogicalNot_output_s0_b_bx___block_id_x_597850",
                                  "nn_LogicalNot"};

}  // namespace

class LogicalNot : public ZelkOpBase {
 public:
  LogicalNot(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ZelkOpBase(info, std::move(delegate)) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  GeneratedKernels kernels_{kName, " -DHALIDE_GEN "};
};

bool LogicalNot::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  ZELK_LOG(DEBUG) << "[Halide] LogicalNot::IsSupported: opinfo=" << info;
  reason.clear();
  SupportCheck check(info, reason);
  return check.InputCount(1) && check.OutputCount(1) && HasSingleOuterDimensions(check, info) &&
         check.InputRank(0) && check.OutputRank(0) && check.InputType(0, kTruthValues) &&
         check.OutputType(0, kTruthValues) && check.InputDimensions(0) &&
         check.OutputDimensions(0) && check.SameShape(0, 0);
}

void LogicalNot::Initialize() {
  ZELK_LOG(DEBUG) << "[Halide] LogicalNot::Initialize: opinfo=" << op_info;
}

FusionInfo_V2_0& LogicalNot::GetFusionInfo() {
  fusion_info.type = kTileFusion;
  return fusion_info;
}

TileInfo_V2_0& LogicalNot::GetTileInfo() {
  ProposeTiles({}, kName, kTruthValues, op_info, false, tile_info);
  return tile_info;
}

bool LogicalNot::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                            BatchEvents* events, const TileJob_V2_0& job) {
  if (!HasOperands(op_info, 1, 1, kName) || !HasOperands(job, 1, 1, kName) ||
      !FitsKernel(job, false, kName)) {
    return false;
  }
  LogTilePosition(job, "[Halide] LogicalNot");
  if (!kTruthValues.Has(op_info.inputs[0].type) || !kTruthValues.Has(op_info.outputs[0].type)) {
    ZELK_LOG(FATAL) << "Unspecified kernel for current model: opinfo=" << op_info;
  }
  const MappedMemory input_memory(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output_memory(MemoryInterface(), job.outputs[0].memhdl);
  const std::vector<TileExtents> tile = HalideCommon::FlattenTile(job);
  const OperandGeometry input(tile[0]), output(tile[job.inputs.size()]);
  if (input.extents != output.extents && !HaveEqualExtents(job.inputs[0], job.outputs[0], kName)) {
    return false;
  }

  ArgumentList arguments;
  arguments.Add(kInput1.buffer, GeneralBuffer(input_memory));
  arguments.Add(kOutput.buffer, GeneralBuffer(output_memory));
  arguments.AddDimensions(kInput1.origin, input.origin);
  arguments.AddDimensions(kInput1.strides, input.strides, 1);
  arguments.AddDimensions(kOutput.extents, output.extents);
  arguments.AddDimensions(kOutput.origin, output.origin);
  arguments.AddDimensions(kOutput.strides, output.strides, 1);
  return kernels_.Launch(kKernel, arguments.FinishWithWorkGroupIds(), {clinfo, waitEvents, events},
                         GetJobName(kKernel.name, job));
}

static const ZelkOpRegistry<LogicalNot> registry(BuiltinOperator::LOGICAL_NOT);

}  // namespace brivon::zelk::ops
