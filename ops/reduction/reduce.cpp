// The largest or smallest element along some axes, or whether any is true.
#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <utility>

#include "framework/description.h"
#include "framework/kernel_extents.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/reduction/reduced_axes.h"
#include "ops/reduction/reducing_operator.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] Reduce";

// Completes "reduce" in the names of kernels and "Reduce" in messages.
std::string KindOf(const ZelkOpInfo_V2_0& info) {
  switch (static_cast<BuiltinOperator>(info.opcode)) {
    case BuiltinOperator::REDUCE_MAX:
      return "Max";
    case BuiltinOperator::REDUCE_MIN:
      return "Min";
    default:
      return "Any";
  }
}

bool KeepsDimensions(const ZelkOpInfo_V2_0& info) {
  const auto* options = OptionsOf<ReducerOptions>(info);
  return options != nullptr && options->mKeepDims;
}

// Truth values have no quantisation.
bool Requantises(const ZelkOpInfo_V2_0& info) {
  return info.inputs[0].type != TensorDataType::Bool && NeedsRequantisation(info);
}

// All of the reduced dimensions and a part of a row.
Shape_V2_0 BasicTile(const Shape_V2_0& input, const ReducedAxes& axes) {
  const size_t rank = input.dims.size();
  Shape_V2_0 tile = input;
  for (size_t d = 0; d < rank; ++d) {
    if (!axes.Has(rank - 1 - d)) tile.dims[d] = 1;
  }
  if (!axes.Has(0)) tile.dims[rank - 1] = std::min(input.dims[rank - 1], 256u);
  if (axes.config() == 1 && rank > 1) tile.dims[rank - 2] = std::min(input.dims[rank - 2], 2u);
  return tile;
}

// What the kernels know of a tile, from the innermost dimension on. Offsets count in the whole
// tensor.
struct TileInfo4D {
  std::array<uint16_t, 4> inShape;
  std::array<uint16_t, 4> outShape;
  std::array<uint32_t, 3> inStride;  // of all dimensions but the innermost
  std::array<uint32_t, 3> outStride;
  std::array<uint32_t, 4> inOffset;
  std::array<uint32_t, 4> outOffset;
};
static_assert(sizeof(TileInfo4D) == 72);

// Results begin with the first tile along the reduced axes and are complete after the last.
struct TilePosition {
  uint8_t firstTileInAxis = 1;
  uint8_t lastTileInAxis = 1;

  TilePosition(const TileInfo4D& tile, const ReducedAxes& axes, const Shape_V2_0& input) {
    const Extents4 whole = InnermostFirst(input);
    for (size_t d = 0; d < 4; ++d) {
      if (!axes.Has(d)) continue;
      const int64_t end = int64_t{tile.inOffset[d]} + tile.inShape[d];
      if (tile.inOffset[d] != 0) firstTileInAxis = 0;
      if (end < static_cast<int32_t>(whole[d])) lastTileInAxis = 0;
    }
  }
};

struct Buffers {
  MappedMemory source;
  MappedMemory result;
  MappedMemory temporary;

  // None for buffers of which only some are in L1.
  DeviceProgram FindProgramFor(const ZelkOpInfo_V2_0& info) const {
    const bool in_l1 = source.InL1() && result.InL1() && temporary.InL1();
    const bool in_dram = source.InDram() && result.InDram() && temporary.InDram();
    if (!in_l1 && !in_dram) return {};
    const TensorDataType type = info.inputs[0].type;
    std::string name = "reduce" + KindOf(info) + "_";
    name += type == TensorDataType::Bool ? "b8" : TensorTypeToProgramWord(type);
    name += in_l1 ? "_l1" : "_dram";
    if (Requantises(info)) name += "_requant";
    return FindProgram(name + "_bin");
  }

  std::string BuildCLFlags(const ZelkOpInfo_V2_0& info) const {
    const std::pair<std::string, MemoryType> spaces[] = {
        {"SRC", source.kind()}, {"DST", result.kind()}, {"TMP", temporary.kind()}};
    const TensorDataType type = info.inputs[0].type;
    const std::string element = TensorTypeToCLDataType(type);
    const bool is_signed = type == TensorDataType::Int8;
    std::string options;
    for (const auto& [buffer, kind] : spaces) {
      options += AddressSpaceOption(buffer, kind);
    }
    if (type != TensorDataType::Bool) {
      options += " -DDATA_TYPE=" + element + " -DTMP_TYPE=" + element;
    }
    for (const auto& [buffer, kind] : spaces) options += UniPointerOption(buffer, kind, element);
    if (Requantises(info)) options += " -DDO_REQUANT";
    if (is_signed) options += " -DSIGNED";
    for (const auto& [buffer, kind] : spaces) {
      options += " -D" + buffer + "_UNI_US_PTR_T=";
      options += UniPointerType(kind, is_signed ? "short" : "ushort");
    }
    return options + " -cl-restrict-access ";
  }
};

}  // namespace

class Reduce : public ReducingOperator {
 public:
  Reduce(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ReducingOperator(info, std::move(delegate), kName, IsSupported),
        axes_(info, KeepsDimensions(info)) {}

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
  TileInfo_V2_0 proposed_tiles_;  // whatever the host settles on
  uint32_t largest_result_ = 0;   // of the tiles that the host asked about, in elements
  uint64_t temporary_handle_ = kNoMemoryHandle;
  OldKernelCache kernels_;
};

bool Reduce::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  const bool is_any = KindOf(info) == "Any";
  const TypeSet types = is_any ? TypeSet(TensorDataType::Bool) : kQuantised8Bit;
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) && check.OutputRank(0) &&
        check.InputType(0, types) && check.OutputType(0, types) &&
        check.InputType(1, TypeSet(TensorDataType::Int32)) && check.SameType(0, 0) &&
        check.InputDimensions(0) && check.InputDimensions(1) && check.OutputDimensions(0) &&
        check.RequireQuietly(OptionsOf<ReducerOptions>(info) != nullptr, kName,
                             "::IsSupported: reducer option should exist but not.") &&
        HasAxes(check, info, static_cast<int32_t>(info.inputs[0].shape.dims.size()) - 1))) {
    return false;
  }
  const ReducedAxes axes(info, KeepsDimensions(info));
  return axes.HaveOutputRank(check) && FitsKernel(check, BasicTile(info.inputs[0].shape, axes)) &&
         (is_any || FitsQuantParms(check, info));
}

void Reduce::Initialize() {
  ZELK_LOG(DEBUG) << kName << KindOf(op_info) << "::Initialize: opinfo=" << op_info;
  if (axes_.count() == 0) ZELK_LOG(ERROR) << "Reduce: Axis cannot be null.";
}

FusionInfo_V2_0& Reduce::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  return fusion_info;
}

TileInfo_V2_0& Reduce::GetTileInfo() {
  if (!IsServed()) return proposed_tiles_;
  proposed_tiles_.type = kBasicTiles;
  proposed_tiles_.data_format = kChannelsLast;
  if (op_info.inputs[0].shape.dims.size() < 2) return proposed_tiles_;
  proposed_tiles_.basic_tile_shape.push_back(BasicTile(op_info.inputs[0].shape, axes_));
  proposed_tiles_.basic_tile_shape.push_back(op_info.inputs[1].shape);
  return proposed_tiles_;
}

std::vector<ShapeOffset> Reduce::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) {
  if (!HasOperands(op_info, 2, 1, kName) || !HasInputTile(inputs)) return {};
  const size_t input_rank = op_info.inputs[0].shape.dims.size();
  const size_t output_rank = op_info.outputs[0].shape.dims.size();
  const bool keeps_dimensions = KeepsDimensions(op_info);
  if (inputs[0].first.dims.size() != input_rank) {
    ZELK_LOG(FATAL) << "tileInputShape.Rank() == inputRank";
  }
  if (keeps_dimensions && input_rank != output_rank) ZELK_LOG(FATAL) << "inputRank == outputRank";
  if (!IsServed()) return {};
  if (!keeps_dimensions && output_rank + axes_.count() != input_rank &&
      axes_.count() != input_rank) {
    ZELK_LOG(ERROR) << "Reduce: difference of input/output rank not eqal to num of reduce axis("
                    << axes_.count() << ").";
  }
  largest_result_ = std::max(largest_result_, axes_.RemainingCount(inputs[0].first));
  return {axes_.OutputTile(inputs[0])};
}

bool Reduce::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  ZELK_LOG(DEBUG) << kName << "::RequestInternalMemory:";
  if (!IsServed()) return false;
  uint32_t size = largest_result_;  // an element of any type takes a byte
  if (size == 0) size = axes_.RemainingCount(op_info.inputs[0].shape);
  return RequestResultMemory(size, "redTemp", temporary_handle_);
}

bool Reduce::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                        const TileJob_V2_0& job) {
  if (!IsServed(job)) return false;
  const std::optional<ReducedTile> tile = axes_.Describe(job, kName);
  if (!tile) return false;
  const Extents4 offset = InnermostFirst(job.inputs[0].src_offset);
  const Extents4 &in = tile->input_strides, &out = tile->output_strides;
  const TileInfo4D param4D{tile->input_extents,   tile->output_extents,
                           {in[1], in[2], in[3]}, {out[1], out[2], out[3]},
                           offset.entries,        axes_.Reduce(offset, 0).entries};
  const TilePosition position(param4D, axes_, op_info.inputs[0].shape);
  const Buffers buffers{MappedMemory(MemoryInterface(), job.inputs[0].memhdl),
                        MappedMemory(MemoryInterface(), job.outputs[0].memhdl),
                        MappedMemory(MemoryInterface(), temporary_handle_)};

  ZELK_LOG(DEBUG) << kName << KindOf(op_info) << "::flag:" << buffers.BuildCLFlags(op_info);
  const std::string kernel_name = "reduce" + KindOf(op_info);
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, buffers.FindProgramFor(op_info),
                    kernel_name.c_str(),
                    Placement(buffers.source, buffers.result, buffers.temporary));
  ZELK_LOG(DEBUG) << kName << "::kernel "
                  << (launch.is_new() ? "New a kernel" : "with same arg already exist");

  const bool is_logged = IsLogEnabled(OPLogSeverity::DEBUG);
  const auto add = [&](const char* name, auto value) {
    launch.args.Add(value);
    if (is_logged) ZELK_LOG(DEBUG) << kName << "::GenKernels: " << name << "=" << +value;
  };
  launch.args.AddBuffer(buffers.source, buffers.source.placed());
  launch.args.RequireTaken("[VLX NN] Reduce::GenKernels: setArg(0) fail");
  launch.args.AddBuffer(buffers.result, buffers.result.placed());
  launch.args.RequireTaken("[VLX NN] Reduce::GenKernels: setArg(1) fail");
  launch.args.AddBuffer(buffers.temporary, buffers.temporary.placed());
  launch.args.RequireTaken("[VLX NN] Reduce::GenKernels: setArg(2) fail");
  launch.args.Add(param4D);
  add("loopCntC", static_cast<uint16_t>(param4D.inShape[0] >> 8));
  add("remainC", static_cast<uint8_t>(param4D.inShape[0]));
  add("firstTileInAxis", position.firstTileInAxis);
  add("lastTileInAxis", position.lastTileInAxis);
  add("ReduceConfig", axes_.config());
  launch.args.RequireTaken("[VLX NN] Reduce::GenKernels: setArg(3~8) fail");
  if (Requantises(op_info)) {
    const QuantParms parameters(op_info);
    add("scale", FirstScale(op_info.inputs[0]) / FirstScale(op_info.outputs[0]));
    add("quantizedScale", parameters.outputMultiplier);
    add("outputShift", parameters.outputShift);
    add("inputZeroPt", parameters.inputZeroPt);
    add("outputZeroPt", parameters.outputZeroPt);
    add("left_shift", parameters.left_shift);
    launch.args.RequireTaken("[VLX NN] Reduce::GenKernels: setArg(9~14) fail");
  }
  return launch.Append(AllComputeUnits(clinfo.device), GetJobName("Reduce", job));
}

namespace {
const ZelkOpRegistry<Reduce> minimum(BuiltinOperator::REDUCE_MIN);
const ZelkOpRegistry<Reduce> any(BuiltinOperator::REDUCE_ANY);
const ZelkOpRegistry<Reduce> maximum(BuiltinOperator::REDUCE_MAX);
}  // namespace

}  // namespace brivon::zelk::ops
