// Every value divided by the Euclidean length of the row along one axis that it stands in. Results
// lie between -1 and 1, in steps of 1/128.
#include <algorithm>
#include <limits>
#include <optional>

#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/served_operator.h"
#include "framework/support_check.h"
#include "framework/tile_geometry.h"
#include "ops/template/generated_arguments.h"
#include "ops/template/generated_kernel.h"
#include "ops/template/tile_proposal.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[Halide] L2Normalization";
constexpr int32_t kLargestZeroPoint = std::numeric_limits<int16_t>::max();  // kernels negate it

constexpr GeneratedKernel Kernel(const char* tag) {
  return {"_kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255", tag, true};
}
constexpr GeneratedKernel kKernels[2][3] = {
    // by whether the tensors are signed, then by the axis, from the one behind the batch on
    {Kernel("l2_normalization_uint8_t_1"), Kernel("l2_normalization_uint8_t_2"),
     Kernel("l2_normalization_uint8_t_3")},
    {Kernel("l2_normalization_int8_t_1"), Kernel("l2_normalization_int8_t_2"),
     Kernel("l2_normalization_int8_t_3")},
};

// The axis in four dimensions, of which 0 is the batch. Nothing unless input 1 is a constant.
std::optional<int64_t> NormalisedAxis(const ZelkOpInfo_V2_0& info) {
  const auto* axis = ConstantValues<int32_t>(info.inputs[1], 1);
  if (axis == nullptr) return std::nullopt;
  ZELK_LOG(DEBUG) << kName << "::axis = " << *axis;
  const auto rank = static_cast<int64_t>(info.inputs[0].shape.dims.size());
  return int64_t{*axis} + 4 - (*axis < 0 ? 0 : rank);
}

// Ends the process for types and axes that have none.
const GeneratedKernel& FindKernel(const ZelkOpInfo_V2_0& info, int64_t axis) {
  const TensorDataType type = info.inputs[0].type;
  if (!kQuantised8Bit.Has(type) || info.outputs[0].type != type || axis < 1 || axis > 3) {
    ZELK_LOG(FATAL) << "Unspecified kernel for current model: opinfo=" << info;
  }
  return kKernels[type == TensorDataType::Int8 ? 1 : 0][axis - 1];
}

// The blocks of 64 values in a row, as the kernels count them.
int32_t RowBlocks(int32_t extent, int32_t origin) {
  const int64_t values = std::min(int64_t{extent} - origin, int64_t{extent} + 63);
  return static_cast<int32_t>(std::max<int64_t>(values, 0) >> 6);
}

}  // namespace

class L2Normalization : public ServedOperator {
 public:
  L2Normalization(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ServedOperator(info, std::move(delegate), kName, IsSupported) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  GeneratedKernels kernels_{"L2Normalization", " -DHALIDE_GEN "};
};

bool L2Normalization::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  reason.clear();
  SupportCheck check(info, reason);
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) &&
        check.InputRank(1, 1, 1) && check.OutputRank(0) && check.InputType(0, kQuantised8Bit) &&
        check.OutputType(0, kQuantised8Bit) && check.SameType(0, 0) && check.InputDimensions(0) &&
        check.OutputDimensions(0) && check.SameShape(0, 0) &&
        check.Require(FirstScale(info.outputs[0]) == 1.0f / 128,
                      "Output scale is not equal to 1/128"))) {
    return false;
  }
  const Tensor_V2_0& input = info.inputs[0];
  const auto rank = static_cast<int32_t>(input.shape.dims.size());
  const std::optional<int64_t> axis = NormalisedAxis(info);
  return check.Require(axis.has_value(), "Input 1 is no constant axis") &&
         check.RequireQuietly(
             axis != 0, "[VLX NN] L2Normalization::IsSupported: axis cannot be batch dimension") &&
         check.Within("axis", *ConstantValues<int32_t>(info.inputs[1], 1), -rank, rank - 1) &&
         check.Require(!input.quant_params.zero_point.empty(), "Input 0 has no zero point") &&
         check.Within("Input 0 zero point", FirstZeroPoint(input), -kLargestZeroPoint,
                      kLargestZeroPoint);
}

void L2Normalization::Initialize() {
  ZELK_LOG(DEBUG) << kName << "::Initialize: opinfo=" << op_info;
}

FusionInfo_V2_0& L2Normalization::GetFusionInfo() {
  fusion_info.type = kTileFusion;
  return fusion_info;
}

// The normalised axis stays whole. Input 1 only has the one element that names it.
TileInfo_V2_0& L2Normalization::GetTileInfo() {
  if (!IsServed()) return tile_info;
  const auto axis = static_cast<size_t>(*NormalisedAxis(op_info));
  TileProposal proposal{.data_format = kChannelsFirst, .axis = 3, .largest = {1, 1, 1, 64}};
  proposal.largest[axis] = static_cast<int32_t>(FourEntries(op_info.inputs[0].shape.dims, 1)[axis]);
  ZelkOpInfo_V2_0 data = op_info;
  data.inputs.resize(1);
  ProposeTiles(proposal, "L2Normalization", kQuantised8Bit, data, false, tile_info);
  tile_info.basic_tile_shape.push_back({{{1}}});
  return tile_info;
}

bool L2Normalization::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                                 BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, kName);
  if (!HasOperands(op_info, 2, 1, kName)) return false;
  const std::optional<int64_t> axis = NormalisedAxis(op_info);
  const GeneratedKernel* kernel = axis ? &FindKernel(op_info, *axis) : nullptr;
  // Kernels know the axis, whether the host lists it or not.
  if (!IsServed() || !HasOperandCount(job, 1, 1, kName) || !HasExtents(job.inputs[0], kName) ||
      !HasExtents(job.outputs[0], kName) || !FitsKernel(job, false, kName, job.inputs.size() - 1) ||
      !HaveEqualExtents(job.inputs[0], job.outputs[0], kName)) {
    return false;
  }
  const MappedMemory input_memory(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output_memory(MemoryInterface(), job.outputs[0].memhdl);
  const OperandGeometry input(TileExtents(job.inputs[0])), output(TileExtents(job.outputs[0]));
  const auto dimension = static_cast<size_t>(3 - *axis);  // counted from the innermost
  float epsilon = 1e-12f;
  if (GetCustOpt(custom_options, "epsilon", epsilon)) {
    ZELK_LOG(DEBUG) << "[Halide] Get Custom Option: epsilon = " << epsilon;
  }

  ArgumentList arguments;
  arguments.Add(kOutput.buffer, GeneralBuffer(output_memory));
  arguments.Add(kInput.buffer, GeneralBuffer(input_memory));
  arguments.AddDimensions(kInput.origin, input.origin);
  arguments.AddDimensions(kInput.strides, input.strides, 1);
  arguments.Add(kOutput.extents[2], output.extents[2]);
  arguments.Add(kOutput.extents[0], output.extents[0]);
  arguments.Add(kOutput.extents[1], output.extents[1]);
  arguments.Add("_epsilon", epsilon);
  arguments.Add(kOutput.extents[3], output.extents[3]);
  arguments.AddDimensions(kOutput.origin, output.origin);
  arguments.AddDimensions(kOutput.strides, output.strides, 1);
  arguments.Add(dimension == 0 ? "_t55__0" : "_t56__0",
                RowBlocks(output.extents[0], output.origin[0]));
  arguments.Add(kInput.extents[dimension], input.extents[dimension]);
  arguments.Add(kInput.zero_point, static_cast<int16_t>(NegatedZeroPoint(op_info.inputs[0])));
  return kernels_.Launch(*kernel, arguments.Finish(), {clinfo, waitEvents, events},
                         GetJobName(kernel->name, job));
}

static const ZelkOpRegistry<L2Normalization> registry(BuiltinOperator::L2_NORMALIZATION);

}  // namespace brivon::zelk::ops
