#include "ops/gather/gather.h"

#include <optional>
#include <utility>

#include "engines/rescaling.h"
#include "framework/completed_tile.h"
#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kIndexTypes(TensorDataType::Int16, TensorDataType::Int32);

// Counted from the outermost dimension; nothing when the options name no axis of the data.
std::optional<size_t> AxisOf(const ZelkOpInfo_V2_0& info) {
  const auto* options = OptionsOf<GatherOptions>(info);
  if (options == nullptr || options->mAxis < 0) return std::nullopt;
  const auto axis = static_cast<size_t>(options->mAxis);
  return axis < RankOf(info.inputs[0]) ? std::optional(axis) : std::nullopt;
}

// Hand-written kernels copy whole slices of the outermost axis.
bool MovesSlices(const ZelkOpInfo_V2_0& info) {
  return !info.inputs.empty() && AxisOf(info) == size_t{0};
}

// Whether a generated kernel serves the ranks. Each knows one, and the axis from the innermost on.
bool HasGeneratedKernel(const ZelkOpInfo_V2_0& info, size_t axis) {
  return RankOf(info.inputs[0]) - 1 - axis + RankOf(info.inputs[1]) <= 4;
}

}  // namespace

Gather::Gather(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const OperatorKind& kind)
    : Operator(info, std::move(delegate), kind, MovesSlices(info) ? kind.name : "[Halide] Gather") {
}

bool Gather::IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (check.is_asked && !info.inputs.empty() && HasDynamicShape(info.inputs[0])) {
    ZELK_LOG(ERROR) << "Gather input0 should not be dynamic";
    return false;  // without a reason
  }
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) && check.InputRank(1) &&
        check.OutputRank(0) && check.InputType(0, kBytesAndFloats) &&
        check.InputType(1, kIndexTypes) && check.OutputType(0, kBytesAndFloats) &&
        check.SameType(0, 0))) {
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
         (*axis == 0 ||  // bytes move as they are
          (check.EightBitOperandsAreQuantised() &&
           check.Require(HasGeneratedKernel(info, *axis), "No kernel gathers along axis ", *axis,
                         " with indices of ", indices.shape.dims.size(), " dimensions") &&
           check.OutputScaleIsNotZero(0) && check.OutputZeroPointFitsByte(0)));
}

void Gather::Prepare() {
  axis_ = *AxisOf(op_info);
  if (axis_ == 0) log({{"b_use_glsu:", !IsRow(op_info.inputs[0])}});
}

void Gather::ProposeFusion() {
  if (axis_ == 0) return KeepOutOfL1();
  fusion_info.type = kTileFusion;
}

void Gather::ProposeTiles() {
  if (axis_ == 0) return Operator::ProposeTiles();
  // Channels stay whole, and batches of images. Of the rest a tile has a single element, but for
  // the width of images.
  const auto cut = [](Shape_V2_0 tile, int32_t width) {
    std::vector<uint32_t>& dims = tile.dims;
    const size_t rank = dims.size();
    for (size_t d = rank == 4 ? 1 : 0; d < (rank > 2 ? rank - 1 : rank); ++d) {
      dims[d] = AtMost(d == 2 ? width : 1, dims[d]);
    }
    return tile;
  };
  const Shape_V2_0 &data = KnownShape(op_info.inputs[0]), &indices = KnownShape(op_info.inputs[1]);
  const size_t rank = data.dims.size();
  const int32_t width = axis_ == rank - 1 && indices.dims.size() > 1 ? 64 : 1;
  ProposeBasicTiles({cut(data, width), cut(indices, 1)}, static_cast<int32_t>(rank) - 2);
}

// The data's tile with that of the indices in place of the gathered axis.
std::vector<ShapeOffset> Gather::OutputTiles(const std::vector<ShapeOffset>& inputs) {
  if (axis_ == 0) return Operator::OutputTiles(inputs);
  if (inputs.size() < 2 || inputs[0].first.dims.size() <= axis_) {
    ZELK_LOG(ERROR) << kName << "::GetOutputShapeOffset: there are no input tiles with an axis to "
                    << "gather along";
    return {};
  }
  ShapeOffset output = CompleteTile(inputs[0], RankOf(op_info.inputs[0]));
  ShapeOffset indices = CompleteTile(inputs[1], RankOf(op_info.inputs[1]));
  const size_t rank = output.first.dims.size();
  // A single index may take the axis away.
  if (indices.first.dims.size() == 1 && RankOf(op_info.outputs[0]) != rank) indices = {};
  const auto replace_axis = [this](std::vector<uint32_t>& all, const std::vector<uint32_t>& part) {
    const auto behind = all.erase(all.begin() + static_cast<std::ptrdiff_t>(axis_));
    all.insert(behind, part.begin(), part.end());
  };
  replace_axis(output.first.dims, indices.first.dims);
  replace_axis(output.second.offsets, indices.second.offsets);
  return {output};
}

// Hand-written kernels keep an entry for each index, or for each value of a row.
bool Gather::ReserveMemory(const std::vector<Shape_V2_0>& inputs) {
  if (axis_ != 0) return true;
  const size_t counted = IsRow(op_info.inputs[0]) ? 0 : 1;
  std::optional<uint32_t> count;
  if (counted < inputs.size()) count = BoundedElementCount(inputs[counted].dims);
  if (!count) {
    ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: the size of input " << counted
                    << " is unknown or too large";
    return false;
  }
  const uint32_t element_size = ElementSize(op_info.inputs[counted].type);
  const uint64_t size = uint64_t{*count} * element_size;
  log("<name>::", {{"ui_input_<nhwc>:", FourEntries(inputs[counted])},
                   {"uc_input_data_size:", element_size},
                   {"RequestInternalMemory:", size}});
  return Reserve(memory_pool_, "local_mem_pool", size);
}

// Whether the output has room for the data's elements, with one for each index along the axis: a
// hand-written kernel writes all of them. A generated one needs inputs that are cut like the
// output.
bool Gather::FitsOutput(const Tile& tile) const {
  const Shape_V2_0 &data = tile.job.inputs[0].shape, &indices = tile.job.inputs[1].shape;
  const Shape_V2_0& output = tile.job.outputs[0].shape;
  const size_t back = RankOf(op_info.inputs[0]) - axis_;
  const uint64_t gathered = back <= data.dims.size() ? data.dims[data.dims.size() - back] : 1;
  const uint64_t room = ElementCount(output) * gathered;
  const uint64_t made = ElementCount(data) * ElementCount(indices);
  return made == room || (axis_ == 0 && made < room) ||
         tile.Refuse("indices of ", indices.DebugStr(), " don't fit data of ", data.DebugStr(),
                     " and an output of ", output.DebugStr());
}

bool Gather::Generate(const Tile& tile) {
  if (!FitsFourDimensions(tile)) return false;
  // The device reads the sizes of a dynamic tile.
  if ((axis_ != 0 || !IsDynamic(op_info)) && !FitsOutput(tile)) return false;
  return axis_ == 0 ? GenKernelsForCL(tile) : GenKernelsForHalide(tile);
}

static const ZelkOpRegistry<Gather> registry(BuiltinOperator::GATHER);

}  // namespace brivon::zelk::ops
