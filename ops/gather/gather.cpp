#include "ops/gather/gather.h"

#include <algorithm>
#include <utility>

#include "framework/dynamic_shape.h"
#include "framework/options_of.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "framework/tile_geometry.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] Gather";
constexpr TypeSet kTypes(TensorDataType::Int8, TensorDataType::UInt8, TensorDataType::Float16,
                         TensorDataType::Float32);
constexpr TypeSet kIndexTypes(TensorDataType::Int16, TensorDataType::Int32);

// Counted from the outermost dimension; nothing when the options name no axis of the data.
std::optional<size_t> AxisOf(const ZelkOpInfo_V2_0& info) {
  const auto* options = OptionsOf<GatherOptions>(info);
  if (options == nullptr || info.inputs.empty() || options->mAxis < 0) return std::nullopt;
  const auto axis = static_cast<size_t>(options->mAxis);
  return axis < info.inputs[0].shape.dims.size() ? std::optional(axis) : std::nullopt;
}

}  // namespace

bool Gather::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  if (!info.inputs.empty() && HasDynamicShape(info.inputs[0])) {
    ZELK_LOG(ERROR) << "Gather input0 should not be dynamic";
    return false;  // without a reason
  }
  SupportCheck check(info, reason);
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) && check.InputRank(1) &&
        check.OutputRank(0) && check.InputType(0, kTypes) && check.InputType(1, kIndexTypes) &&
        check.OutputType(0, kTypes) && check.SameType(0, 0))) {
    return false;
  }
  const Tensor_V2_0 &data = info.inputs[0], &indices = info.inputs[1];
  const bool holds_bytes = kQuantised8Bit.Has(data.type);
  const std::optional<size_t> axis = AxisOf(info);
  if (!(check.RequireQuietly(!holds_bytes || indices.type == TensorDataType::Int32,
                             "U8, I8 input only support casting to Int32") &&
        check.OperandsAreAddressable() &&
        check.Require(OptionsOf<GatherOptions>(info) != nullptr,
                      "The description has no gather options") &&
        check.RequireQuietly(axis.has_value(), "Axis should be smaller than input rank"))) {
    return false;
  }
  if (!holds_bytes) {
    return check.RequireQuietly(*axis == 0,
                                "Only support axis = 0, if input data type is float32 or float16");
  }
  return check.RequireQuietly(!NeedsRequantisation(info),
                              "I/O must be in the same scale and zero point") &&
         check.EightBitOperandsAreQuantised() &&
         (*axis == 0 ||
          (check.Require(KernelAxis(info).has_value(), "No kernel gathers along axis ", *axis,
                         " with indices of ", indices.shape.dims.size(), " dimensions") &&
           check.OutputScaleIsNotZero(0) && check.OutputZeroPointFitsByte(0)));
}

std::optional<size_t> Gather::KernelAxis(const ZelkOpInfo_V2_0& info) {
  const std::optional<size_t> axis = AxisOf(info);
  if (!axis || info.inputs.size() < 2 || !kQuantised8Bit.Has(info.inputs[0].type)) {
    return std::nullopt;
  }
  const size_t rank = info.inputs[0].shape.dims.size();
  const size_t index_rank = info.inputs[1].shape.dims.size();
  const size_t kernel_axis = rank - 1 - *axis;
  const bool has_kernel = rank <= 4 && index_rank >= 1 && kernel_axis + index_rank <= 4;
  return has_kernel ? std::optional(kernel_axis) : std::nullopt;
}

bool Gather::UsesHandWrittenKernels() const {
  if (op_info.inputs.empty()) return false;
  const TensorDataType type = op_info.inputs[0].type;
  return kFloats.Has(type) || (kQuantised8Bit.Has(type) && AxisOf(op_info) == size_t{0});
}

void Gather::Initialize() { ZELK_LOG(DEBUG) << kName << "::Initialize: opinfo=" << op_info; }

FusionInfo_V2_0& Gather::GetFusionInfo() {
  const bool stays_whole = UsesHandWrittenKernels();
  fusion_info.type = stays_whole ? kNoFusion : kTileFusion;
  if (stays_whole) fusion_info.io_to_l1 = false;
  return fusion_info;
}

TileInfo_V2_0& Gather::GetTileInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetTileInfo:";
  tile_info.type = kPlainTiles;
  if (UsesHandWrittenKernels() || !HasOperands(op_info, 2, 1, kName)) return tile_info;
  const std::optional<size_t> kernel_axis = KernelAxis(op_info);
  if (!kernel_axis) {
    ZELK_LOG(FATAL) << "Unspecified prefer size for current model: opinfo=" << op_info;
  }
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  tile_info.tile_axis = static_cast<int32_t>(op_info.inputs[0].shape.dims.size()) - 2;

  // Channels stay whole, and batches of images. Of the rest a tile has a single element, but for
  // the width of images.
  const auto propose = [this](Shape_V2_0 tile, int32_t width) {
    std::vector<uint32_t>& dims = tile.dims;
    const size_t rank = dims.size();
    for (size_t d = rank == 4 ? 1 : 0; d < (rank > 2 ? rank - 1 : rank); ++d) {
      dims[d] = static_cast<uint32_t>(std::min(static_cast<int32_t>(dims[d]), d == 2 ? width : 1));
    }
    ZELK_LOG(DEBUG) << "[Halide] Gather::GetTileInfo: Basic Shape of input "
                    << tile_info.basic_tile_shape.size() << " is " << tile;
    tile_info.basic_tile_shape.push_back(std::move(tile));
  };
  const Shape_V2_0 &data = op_info.inputs[0].shape, &indices = op_info.inputs[1].shape;
  const bool has_single_indices = *kernel_axis == 0 && indices.dims.size() > 1;
  propose(data, has_single_indices ? 64 : 1);
  propose(indices, has_single_indices ? 1 : 64);
  return tile_info;
}

// The data's tile with that of the indices in place of the gathered axis.
std::vector<ShapeOffset> Gather::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) {
  if (UsesHandWrittenKernels()) return ZelkOpBase::GetOutputShapeOffset(inputs);
  const std::optional<size_t> axis = AxisOf(op_info);
  if (!axis || op_info.outputs.empty() || inputs.size() < 2 ||
      inputs[0].first.dims.size() <= *axis) {
    ZELK_LOG(ERROR) << kName << "::GetOutputShapeOffset: there are no input tiles with an axis to "
                    << "gather along";
    return {};
  }
  ShapeOffset output = inputs[0], indices = inputs[1];
  const size_t rank = output.first.dims.size();
  output.second.offsets.resize(rank);
  indices.second.offsets.resize(indices.first.dims.size());
  // A single index may take the axis away.
  if (indices.first.dims.size() == 1 && op_info.outputs[0].shape.dims.size() != rank) indices = {};
  const auto replace_axis = [&axis](std::vector<uint32_t>& all, const std::vector<uint32_t>& part) {
    const auto behind = all.erase(all.begin() + static_cast<std::ptrdiff_t>(*axis));
    all.insert(behind, part.begin(), part.end());
  };
  replace_axis(output.first.dims, indices.first.dims);
  replace_axis(output.second.offsets, indices.second.offsets);
  return {output};
}

// Hand-written kernels keep an entry for each index, or for each value of a row.
bool Gather::RequestInternalMemory(std::vector<Shape_V2_0>& shapes) {
  if (!UsesHandWrittenKernels()) return true;
  if (!HasOperands(op_info, 2, 1, kName)) return false;
  const size_t counted = IsRow(op_info.inputs[0]) ? 0 : 1;
  std::optional<uint32_t> count;
  if (counted < shapes.size()) count = BoundedElementCount(shapes[counted].dims);
  const uint64_t size = uint64_t{count.value_or(0)} * ElementSize(op_info.inputs[counted].type);
  if (!count || !std::in_range<int32_t>(size)) {
    ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: the size of input " << counted
                    << " is unknown or too large";
    return false;
  }
  ZELK_LOG(DEBUG) << kName << "::RequestInternalMemory:" << size;
  memory_pool_ = RequestMemory(static_cast<int32_t>(size), kL1Memory, 0, true, "local_mem_pool");
  return true;
}

bool Gather::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                        const TileJob_V2_0& job) {
  if (!HasOperands(op_info, 2, 1, kName) || !FitsKernel(job, true, kName)) return false;
  const LaunchTarget target{clinfo, waitEvents, events};
  return UsesHandWrittenKernels() ? GenKernelsForCL(target, job) : GenKernelsForHalide(target, job);
}

static const ZelkOpRegistry<Gather> registry(BuiltinOperator::GATHER);

}  // namespace brivon::zelk::ops
