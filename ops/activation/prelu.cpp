// Parametric ReLU on 8-bit tensors: what is negative is multiplied by its slope, alpha.
#include <algorithm>
#include <optional>

#include "framework/extents.h"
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

constexpr char kName[] = "[VLX NN] PRelu";

// What the kernels know of a tile.
struct PReluTile {
  Extents4 input_extents;
  Extents4 output_extents;
  Extents4 alpha_extents;
  Extents4 alpha_strides;
  Extents4 input_strides;
  Extents4 output_strides;
};
static_assert(sizeof(PReluTile) == 96);

struct Programs {
  DeviceProgram l1;
  DeviceProgram dram;
  DeviceProgram dram_alpha_l1;
};

constexpr Programs kPrograms[2][2] = {
    // by whether alpha is a single value, then by whether the tensors are unsigned
    {{ZELK_PROGRAM(prelu_i8_l1_bin), ZELK_PROGRAM(prelu_i8_dram_bin),
      ZELK_PROGRAM(prelu_i8_dram_alpha_l1_bin)},
     {ZELK_PROGRAM(prelu_u8_l1_bin), ZELK_PROGRAM(prelu_u8_dram_bin),
      ZELK_PROGRAM(prelu_u8_dram_alpha_l1_bin)}},
    {{ZELK_PROGRAM(prelu_leaky_i8_l1_bin), ZELK_PROGRAM(prelu_leaky_i8_dram_bin),
      ZELK_PROGRAM(prelu_leaky_i8_dram_alpha_l1_bin)},
     {ZELK_PROGRAM(prelu_leaky_u8_l1_bin), ZELK_PROGRAM(prelu_leaky_u8_dram_bin),
      ZELK_PROGRAM(prelu_leaky_u8_dram_alpha_l1_bin)}},
};

// Alpha is a single value, has a slope for each element, or one for each element of its own row.
bool IsAlphaShapeSupported(const Shape_V2_0& input, const Shape_V2_0& alpha) {
  const uint64_t count = ElementCount(alpha);
  return count < 2 || count == ElementCount(input) || count == alpha.dims.back();
}

// 0 when alpha has the input's shape, 1 when their rows differ in length, 2 when a row of slopes
// repeats.
int8_t BroadcastMode(const Shape_V2_0& input, const Shape_V2_0& alpha) {
  const Extents4 a = InnermostFirst(input), b = InnermostFirst(alpha);
  if (a == b) return 0;
  return a[0] == b[0] ? 2 : 1;
}

// Where the slopes of the input's tile begin in the tile of an alpha that stayed longer, in bytes.
// Nothing, after an ERROR line, when they aren't all there.
std::optional<uint64_t> AlphaStart(const TileTensorInfo_V2_0& input,
                                   const TileTensorInfo_V2_0& alpha) {
  const Extents4 extents = InnermostFirst(input.shape), slopes = InnermostFirst(alpha.shape);
  const Extents4 from = InnermostFirst(input.src_offset), own = InnermostFirst(alpha.src_offset);
  const Extents4 strides = Strides(alpha.pitch);
  uint64_t start = 0;
  for (size_t i = 0; i < 4; ++i) {
    if (slopes[i] <= extents[i]) continue;
    const uint32_t skipped = from[i] - own[i];
    if (skipped > slopes[i] - extents[i]) {
      ZELK_LOG(ERROR) << kName << "::GenKernels: alpha's tile doesn't reach all of the input's";
      return std::nullopt;
    }
    start += uint64_t{skipped} * strides[i];
  }
  return start;
}

}  // namespace

class PRelu : public ZelkOpBase {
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
  // Nothing, after an ERROR line, for a tile that the kernels don't compute whole.
  std::optional<PReluTile> DescribeTile(const TileJob_V2_0& job) const;
  std::string BuildCLFlags(MemoryType input, MemoryType alpha, MemoryType output) const;
  void LogArguments(uint32_t pairs_of_rows, uint32_t row_blocks, uint8_t row_rest) const;

  OldKernelCache kernels_;
  TensorDataType type_ = TensorDataType::Invalid;
  int32_t positive_multiplier_ = 0;
  int32_t negative_multiplier_ = 0;
  int16_t input_zero_point_ = 0;
  int16_t output_zero_point_ = 0;
  int16_t alpha_zero_point_ = 0;
  int8_t positive_shift_ = 0;  // to the right, as the next one
  int8_t negative_shift_ = 0;
  int8_t broadcast_mode_ = 0;
  bool is_leaky_ = false;  // alpha is a single value
};

bool PRelu::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!check.InputCount(2) || !check.OutputCount(1)) return false;
  const Tensor_V2_0 &input = info.inputs[0], &alpha = info.inputs[1];
  const size_t rank = std::max(input.shape.dims.size(), alpha.shape.dims.size());
  return check.InputRank(0) && check.InputRank(1) && check.OutputRank(0, rank, rank) &&
         check.InputType(0, kQuantised8Bit) &&
         check.Require(alpha.type == input.type, "Input", 0, " data type is not equal to Input", 1,
                       " data type") &&
         check.SameType(0, 0) && check.InputDimensions(0) && check.InputDimensions(1) &&
         check.OutputDimensions(0) &&
         check.RequireQuietly(IsAlphaShapeSupported(input.shape, alpha.shape), kName,
                              ":: Not support 2/3/4D alpha with boradcast for now.") &&
         check.RequireQuietly(!input.quant_params.per_channel_quant, kName,
                              ":: Not support per-channel quant for now.") &&
         check.EightBitOperandsAreQuantised() && check.InputZeroPointFits<int16_t>(0) &&
         check.InputZeroPointFits<int16_t>(1) && check.OutputZeroPointFits<int16_t>(0) &&
         check.OutputScaleIsNotZero(0);
}

void PRelu::Initialize() {
  ZELK_LOG(DEBUG) << kName << "::Initialize: opinfo=" << op_info;
  if (!HasOperands(op_info, 2, 1, kName)) return;
  const Tensor_V2_0 &input = op_info.inputs[0], &alpha = op_info.inputs[1];
  const Tensor_V2_0& output = op_info.outputs[0];
  type_ = input.type;
  input_zero_point_ = static_cast<int16_t>(FirstZeroPoint(input));
  alpha_zero_point_ = static_cast<int16_t>(FirstZeroPoint(alpha));
  output_zero_point_ = static_cast<int16_t>(FirstZeroPoint(output));

  const double positive = double{FirstScale(input)} / double{FirstScale(output)};
  int exponent = 0;
  HalideCommon::QuantizeMultiplier(positive, &positive_multiplier_, &exponent);
  positive_shift_ = static_cast<int8_t>(-exponent);
  HalideCommon::QuantizeMultiplier(positive * FirstScale(alpha), &negative_multiplier_, &exponent);
  negative_shift_ = static_cast<int8_t>(-exponent);

  is_leaky_ = ElementCount(alpha.shape) == 1;
  ZELK_LOG(DEBUG) << kName << "::Initialize: inputShape=" << FourDimensional(input.shape);
  ZELK_LOG(DEBUG) << kName << "::Initialize: alphaShape=" << FourDimensional(alpha.shape);
  broadcast_mode_ = BroadcastMode(input.shape, alpha.shape);
  ZELK_LOG(DEBUG) << kName << "::Initialize: mBroadCastMode=" << int{broadcast_mode_};
}

FusionInfo_V2_0& PRelu::GetFusionInfo() {
  fusion_info.type = kTileFusion;
  return fusion_info;
}

TileInfo_V2_0& PRelu::GetTileInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetTileInfo";
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  if (!HasOperands(op_info, 2, 1, kName)) return tile_info;
  tile_info.basic_tile_shape.push_back(BasicTile(op_info.inputs[0].shape, 2, 64));
  tile_info.basic_tile_shape.push_back(op_info.inputs[1].shape);
  return tile_info;
}

std::string PRelu::BuildCLFlags(MemoryType input, MemoryType alpha, MemoryType output) const {
  const char* wide = type_ == TensorDataType::UInt8 ? "ushort" : "short";
  std::string options = " -DADDR_SPACE_SRC=";
  options += AddressSpace(input);
  options += " -DADDR_SPACE_ALPHA=";
  options += AddressSpace(alpha);
  options += " -DADDR_SPACE_DST=";
  options += AddressSpace(output);
  options += " -DSRC_UNI_PTR_T=" + UniPointerType(input, type_);
  options += " -DALPHA_UNI_PTR_T=" + UniPointerType(alpha, type_);
  options += " -DDST_UNI_PTR_T=" + UniPointerType(output, type_);
  options += " -DSRC_UNI_US_PTR_T=" + UniPointerType(input, wide);
  options += " -DDST_UNI_US_PTR_T=" + UniPointerType(output, wide);
  options += TypeFlag(type_);
  if (is_leaky_) options += " -DIsLeakyRELU";
  return options += " -cl-restrict-access";
}

// Alpha takes part in the merge unless it is a single value: then it keeps its own tile. One that
// is tiled otherwise than the input keeps all three from merging.
std::optional<PReluTile> PRelu::DescribeTile(const TileJob_V2_0& job) const {
  const TileTensorInfo_V2_0 &input = job.inputs[0], &alpha = job.inputs[1];
  const TileTensorInfo_V2_0& output = job.outputs[0];
  const bool alike = alpha.shape.dims == input.shape.dims && alpha.pitch.dims == input.pitch.dims;
  if (!is_leaky_ && !alike) {
    ZELK_LOG(WARNING) << "Cannot merge successfully due to different srcShape for input " << 1;
    if (!HaveEqualSize(input, output, kName) || !FitsKernel(job, true, kName)) return std::nullopt;
    return PReluTile{InnermostFirst(input.shape), InnermostFirst(output.shape),
                     InnermostFirst(alpha.shape), Strides(alpha.pitch),
                     Strides(input.pitch),        Strides(output.pitch)};
  }
  const MergedTile tile = MergeTileShapes(input, output);
  if (!FitsKernel(job, tile, kName)) return std::nullopt;
  const Shape_V2_0& alpha_shape = is_leaky_ ? alpha.shape : tile.source_shape;
  const Shape_V2_0& alpha_pitch = is_leaky_ ? alpha.pitch : tile.source_pitch;
  return PReluTile{InnermostFirst(tile.source_shape), InnermostFirst(tile.destination_shape),
                   InnermostFirst(alpha_shape),       Strides(alpha_pitch),
                   Strides(tile.source_pitch),        Strides(tile.destination_pitch)};
}

bool PRelu::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                       const TileJob_V2_0& job) {
  if (!HasOperands(job, 2, 1, kName) || !HasQuantisation(op_info, kName)) return false;
  if (!kQuantised8Bit.Has(type_)) {
    ZELK_LOG(ERROR) << kName << "::GenKernels: no kernel for data type " << static_cast<int>(type_);
    return false;
  }
  const std::optional<PReluTile> tile = DescribeTile(job);
  const std::optional<uint64_t> alpha_start = AlphaStart(job.inputs[0], job.inputs[1]);
  if (!tile || !alpha_start) return false;
  const MappedMemory input(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory alpha(MemoryInterface(), job.inputs[1].memhdl, *alpha_start);
  const MappedMemory output(MemoryInterface(), job.outputs[0].memhdl);

  ZELK_LOG(DEBUG) << kName << "::flag:" << BuildCLFlags(input.kind(), alpha.kind(), output.kind());
  ZELK_LOG(DEBUG) << kName << "::Run with prelu kernel";
  const Programs& programs = kPrograms[is_leaky_][type_ == TensorDataType::UInt8];
  DeviceProgram program;  // the larger memories may mix, and alpha may be in L1 beside them
  if (input.InL1() && alpha.InL1() && output.InL1()) program = programs.l1;
  if (input.InDram() && alpha.InDram() && output.InDram()) program = programs.dram;
  if (input.InDram() && alpha.InL1() && output.InDram()) program = programs.dram_alpha_l1;
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, program, "prelu",
                    Placement(input, alpha, output));
  ZELK_LOG(DEBUG) << kName
                  << (launch.is_new() ? "::kernel New a kernel"
                                      : "::kernel with same arg already exist");

  launch.args.AddBuffer(input, input.placed());
  launch.args.RequireTaken("[VLX NN] PRelu::GenKernels: setArg(0) fail");
  launch.args.AddBuffer(output, output.placed());
  launch.args.RequireTaken("[VLX NN] PRelu::GenKernels: setArg(1) fail");
  launch.args.AddBuffer(alpha, alpha.placed());
  launch.args.RequireTaken("[VLX NN] PRelu::GenKernels: setArg(2) fail");
  launch.args.Add(*tile);
  launch.args.RequireTaken("[VLX NN] PRelu::GenKernels: setArg(3) fail");

  const uint32_t pairs_of_rows = tile->input_extents[1] >> 1;
  const uint32_t row_blocks = tile->input_extents[0] >> 6;
  const uint8_t row_rest = tile->input_extents[0] & 63;
  if (IsLogEnabled(OPLogSeverity::DEBUG)) LogArguments(pairs_of_rows, row_blocks, row_rest);
  launch.args.AddAll(pairs_of_rows, row_blocks, row_rest);
  launch.args.RequireTaken("[VLX NN] PRelu::GenKernels: setArg(4~6) fail");
  launch.args.AddAll(positive_multiplier_, negative_multiplier_, input_zero_point_,
                     output_zero_point_, alpha_zero_point_, positive_shift_, negative_shift_,
                     broadcast_mode_);
  launch.args.RequireTaken("[VLX NN] PRelu::GenKernels: setArg(7~14) fail");
  return launch.Append(AllComputeUnits(clinfo.device), GetJobName("PRelu", job));
}

void PRelu::LogArguments(uint32_t pairs_of_rows, uint32_t row_blocks, uint8_t row_rest) const {
  ZELK_LOG(DEBUG) << kLogRuler;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: loopCntW=" << pairs_of_rows;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: loopCntC=" << row_blocks;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: remainC=" << int{row_rest};
  ZELK_LOG(DEBUG) << kLogRuler;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: PosMultiplier=" << positive_multiplier_;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: NegMultiplier=" << negative_multiplier_;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: ZeroPtInput=" << input_zero_point_;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: ZeroPtOutput=" << output_zero_point_;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: ZeroPtAlpha=" << alpha_zero_point_;
  ZELK_LOG(DEBUG) << kName << "::GenKernels: PosOutShift=" << int{positive_shift_};
  ZELK_LOG(DEBUG) << kName << "::GenKernels: NegOutShift=" << int{negative_shift_};
  ZELK_LOG(DEBUG) << kName << "::GenKernels: BroadCastMode = " << int{broadcast_mode_};
}

static const ZelkOpRegistry<PRelu> registry(BuiltinOperator::PRELU);

}  // namespace brivon::zelk::ops
