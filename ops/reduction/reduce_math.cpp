// The sum or the mean along some axes.
#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "framework/kernel_extents.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/tile_position.h"
#include "framework/tile_rules.h"
#include "ops/reduction/reduced_axes.h"
#include "ops/reduction/reducing_operator.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] ReduceMath";

// The basic tile for each rank and set of reduced dimensions: all of a dimension (a), one element
// (1), or at most 256 of a row (r).
constexpr std::string_view kTileExtents[4][15] = {
    {"a"},
    {"1a", "ar", "aa"},
    {"11a", "1ar", "1aa", "a1r", "a1a", "aar", "11a"},
    {"11aa", "11aa", "11aa", "1a1a", "1a1a", "1aar", "a11a", "a11a", "a11a", "a1ar", "1a1a", "aa1r",
     "11aa", "11aa", "11aa"},
};

Shape_V2_0 BasicTile(const Shape_V2_0& input, const ReducedAxes& axes) {
  const std::string_view extents = kTileExtents[input.dims.size() - 1][axes.config() - 1];
  Shape_V2_0 tile = input;
  for (size_t d = 0; d < extents.size(); ++d) {
    if (extents[d] == '1') tile.dims[d] = 1;
    if (extents[d] == 'r') tile.dims[d] = std::min(input.dims[d], 256u);
  }
  return tile;
}

// Tiles that reduce so many dimensions hold parts of a sum, which meet in memory of the operator.
bool SumsAcrossTiles(const ReducedAxes& axes) { return axes.count() >= 3; }

// Reduced dimensions stay in an output of the same rank.
ReducedAxes AxesOf(const ZelkOpInfo_V2_0& info) {
  return {info, !info.inputs.empty() && !info.outputs.empty() &&
                    info.inputs[0].shape.dims.size() == info.outputs[0].shape.dims.size()};
}

// From a sum of stored input values to a stored output value.
float RealMultiplier(const ZelkOpInfo_V2_0& info, const ReducedAxes& axes) {
  float unit = FirstScale(info.outputs[0]);
  if (static_cast<BuiltinOperator>(info.opcode) == BuiltinOperator::MEAN) {
    unit *= static_cast<float>(*axes.ReducedCount(info.inputs[0].shape));
  }
  return FirstScale(info.inputs[0]) / unit;
}

// All that planning and the kernels rely on.
bool IsReducible(const ZelkOpInfo_V2_0& info, std::string& reason) {
  SupportCheck check(info, reason);
  constexpr int32_t kLargestAxis = 63;
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) && check.OutputRank(0) &&
        check.InputType(0, kQuantised8Bit) && check.InputType(1, TypeSet(TensorDataType::Int32)) &&
        check.OutputType(0, kQuantised8Bit) && check.SameType(0, 0) && check.InputDimensions(0) &&
        check.InputDimensions(1) && check.OutputDimensions(0) &&
        HasAxes(check, info, kLargestAxis))) {
    return false;
  }
  const ReducedAxes axes = AxesOf(info);
  const Shape_V2_0 &input = info.inputs[0].shape, &output = info.outputs[0].shape;
  // Kernels count in 31 bits.
  const auto reduced_count = static_cast<int32_t>(axes.ReducedCount(input).value_or(0));
  if (!check.Require(reduced_count > 1, kName,
                     "::IsSupported: reduced element number should > 1") ||
      !axes.HaveOutputRank(check)) {
    return false;
  }
  if (InnermostFirst(axes.AlignWithInput(output)) != axes.Reduce(InnermostFirst(input), 1)) {
    ZELK_LOG(DEBUG) << kName << "::IsSupported: inappropriate output shape.";
    return false;  // without a reason
  }
  return FitsKernel(check, BasicTile(input, axes)) && check.EightBitOperandsAreQuantised() &&
         check.OutputScaleIsNotZero(0) && check.OutputZeroPointFitsByte(0);
}

struct Buffers {
  MappedMemory source;
  MappedMemory result;
  MappedMemory accumulator;

  // None for a source and a result of which only one is in L1.
  DeviceProgram FindProgramFor(TensorDataType type) const {
    std::string name = "reduce_math_" + TensorTypeToProgramWord(type);
    if (source.InL1() && result.InL1()) {
      name += accumulator.InL1() ? "_l1" : "_l1_tmp_dram";
    } else if (source.InDram() && result.InDram()) {
      name += accumulator.InL1() ? "_dram_tmp_l1" : "_dram";
    } else {
      return {};
    }
    return FindProgram(name + "_hwrequant_bin");
  }

  std::string BuildCLFlags(TensorDataType type, float multiplier) const {
    const bool is_signed = type == TensorDataType::Int8;
    const TensorDataType wide = is_signed ? TensorDataType::Int16 : TensorDataType::UInt16;
    std::string options;
    const auto add = [&](const char* option, const std::string& value) {
      options += std::string(" -D") + option + "=" + value;
    };
    add("ADDR_SPACE_SRC", AddressSpace(source.kind()));
    add("UREG_SRC_SPACE", UniPointerType(source.kind(), type));
    add("ADDR_SPACE_DST", AddressSpace(result.kind()));
    add("UREG_DST_SPACE", UniPointerType(result.kind(), type));
    add("UREG_SRC_SPACE_US", UniPointerType(source.kind(), wide));
    add("UREG_DST_SPACE_US", UniPointerType(result.kind(), wide));
    options += TypeFlag(type);
    add("UREG_ACC_SPACE", UniPointerType(accumulator.kind(), TensorDataType::Int32));
    add("ADDR_SPACE_ACC", AddressSpace(accumulator.kind()));
    if (multiplier != 1) options += " -DNEED_RESCALE";
    if (multiplier != 1) options += multiplier < 1 ? " -DHW_REQUANT" : " -DSW_REQUANT";
    return options;
  }
};

// What the kernels know of a tile, from the outermost dimension on.
struct ReduceMathShapeRecord {
  std::array<uint16_t, 4> input_extents;
  std::array<uint16_t, 4> output_extents;
  std::array<uint32_t, 4> input_strides;
  std::array<uint32_t, 4> output_strides;

  explicit ReduceMathShapeRecord(const ReducedTile& tile)
      : input_extents(tile.input_extents),
        output_extents(tile.output_extents),
        input_strides(tile.input_strides.entries),
        output_strides(tile.output_strides.entries) {
    std::reverse(input_extents.begin(), input_extents.end());
    std::reverse(output_extents.begin(), output_extents.end());
    std::reverse(input_strides.begin(), input_strides.end());
    std::reverse(output_strides.begin(), output_strides.end());
  }
};
static_assert(sizeof(ReduceMathShapeRecord) == 48);

}  // namespace

class ReduceMath : public ReducingOperator {
 public:
  ReduceMath(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ReducingOperator(info, std::move(delegate), kName, IsReducible), axes_(AxesOf(info)) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  const ReducedAxes axes_;
  uint64_t accumulator_handle_ = kNoMemoryHandle;
  OldKernelCache kernels_;
};

bool ReduceMath::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  if (!IsReducible(info, reason)) return false;
  const float multiplier = RealMultiplier(info, AxesOf(info));
  return SupportCheck(info, reason)
      .Require(multiplier > 0 && multiplier < 1, "The multiplier of the sum(", multiplier,
               ") is not between 0 and 1");
}

void ReduceMath::Initialize() { ZELK_LOG(DEBUG) << kName << "::Initialize: opinfo=" << op_info; }

FusionInfo_V2_0& ReduceMath::GetFusionInfo() {
  fusion_info.type = kTileFusion;
  return fusion_info;
}

TileInfo_V2_0& ReduceMath::GetTileInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetTileInfo";
  if (!IsServed()) return tile_info;
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  tile_info.basic_tile_shape.push_back(BasicTile(op_info.inputs[0].shape, axes_));
  tile_info.basic_tile_shape.push_back(op_info.inputs[1].shape);
  return tile_info;
}

std::vector<ShapeOffset> ReduceMath::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) {
  if (!IsServed() || !HasInputTile(inputs)) return {};
  const size_t input_rank = op_info.inputs[0].shape.dims.size();
  const Shape_V2_0& output = op_info.outputs[0].shape;
  const bool has_more_dimensions = output.dims.size() > input_rank;
  if (has_more_dimensions) {
    ZELK_LOG(ERROR) << "outputDims: " << output.dims.size()
                    << "should be <= inputDims: " << input_rank;
  }
  if (has_more_dimensions || SumsAcrossTiles(axes_) || axes_.count() == input_rank) {
    ShapeOffset whole(output, {});
    whole.second.offsets.resize(output.dims.size());
    return {whole};
  }
  return {axes_.OutputTile(inputs[0])};
}

bool ReduceMath::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  ZELK_LOG(DEBUG) << kName << "::RequestInternalMemory:";
  if (!IsServed()) return false;
  const uint64_t sums = SumsAcrossTiles(axes_) ? axes_.RemainingCount(op_info.inputs[0].shape) : 0;
  return RequestResultMemory(sums * sizeof(int32_t), "accTemp", accumulator_handle_);
}

bool ReduceMath::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                            BatchEvents* events, const TileJob_V2_0& job) {
  if (!IsServed(job)) return false;
  const std::optional<ReducedTile> tile = axes_.Describe(job, kName);
  if (!tile) return false;
  const Buffers buffers{MappedMemory(MemoryInterface(), job.inputs[0].memhdl),
                        MappedMemory(MemoryInterface(), job.outputs[0].memhdl),
                        MappedMemory(MemoryInterface(), accumulator_handle_)};

  const Tensor_V2_0& input = op_info.inputs[0];
  const float multiplier = RealMultiplier(op_info, axes_);
  const bool has_program = multiplier < 1;
  ZELK_LOG(DEBUG) << kName << "::flag: -cl-restrict-access"
                  << buffers.BuildCLFlags(input.type, multiplier);
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_,
                    has_program ? buffers.FindProgramFor(input.type) : DeviceProgram{},
                    "reduce_math", Placement(buffers.source, buffers.result, buffers.accumulator));
  ZELK_LOG(DEBUG) << kName << "::kernel "
                  << (launch.is_new() ? "New a kernel" : "with same arg already exist");

  const Rescaling rescaling =
      has_program ? Rescaling(FirstZeroPoint(op_info.outputs[0]), multiplier) : Rescaling();
  const uint32_t requant_offset =  // takes the zero points out of a sum
      *axes_.ReducedCount(input.shape) * static_cast<uint32_t>(NegatedZeroPoint(input));
  const uint16_t row = tile->input_extents[0];
  const uint32_t index = TileIndex(job);
  KernelArgs& args = launch.args;
  args.AddBuffer(buffers.source, buffers.source.placed());
  args.RequireTaken("[VLX NN] ReduceMath::GenKernels: setArg(0) fail");
  args.AddBuffer(buffers.result, buffers.result.placed());
  args.RequireTaken("[VLX NN] ReduceMath::GenKernels: setArg(1) fail");
  args.AddAll(uint16_t{axes_.config()}, requant_offset, static_cast<uint8_t>(rescaling.offset),
              ReduceMathShapeRecord(*tile), static_cast<uint16_t>(row >> 8),
              static_cast<uint16_t>(row & 127), static_cast<uint8_t>(row >> 7 & 1));
  args.RequireTaken("[VLX NN] ReduceMath::GenKernels: setArg(2~8) fail");
  if (SumsAcrossTiles(axes_)) {
    args.AddBuffer(buffers.accumulator, buffers.accumulator.placed());
  } else {
    args.AddOptionalBuffer(buffers.accumulator.placed());
  }
  args.AddAll(static_cast<uint8_t>(index != 0), static_cast<uint8_t>(index != TileCount(job) - 1));
  args.RequireTaken("[VLX NN] ReduceMath::GenKernels: DO_ACC setArg fail");
  args.AddAll(rescaling.multiplier, static_cast<uint8_t>(rescaling.right_shift));
  args.RequireTaken("[VLX NN] ReduceMath::GenKernels: Requant method setArg fail");
  return launch.Append(AllComputeUnits(clinfo.device), GetJobName("ReduceMath", job));
}

namespace {
const ZelkOpRegistry<ReduceMath> sum(BuiltinOperator::SUM);
const ZelkOpRegistry<ReduceMath> mean(BuiltinOperator::MEAN);
}  // namespace

}  // namespace brivon::zelk::ops
