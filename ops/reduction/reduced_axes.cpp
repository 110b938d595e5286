#include "ops/reduction/reduced_axes.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "framework/description.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {
namespace {

constexpr uint32_t kLargestExtent = std::numeric_limits<uint16_t>::max();

// None unless input 1 is a constant that holds them all.
std::vector<int32_t> ListedAxes(const ZelkOpInfo_V2_0& info) {
  const std::optional<uint32_t> count = BoundedElementCount(info.inputs[1].shape.dims);
  return count ? ConstantValues<int32_t>(info.inputs[1], *count).value_or(std::vector<int32_t>())
               : std::vector<int32_t>();
}

}  // namespace

bool HasAxes(SupportCheck& check, const ZelkOpInfo_V2_0& info, int32_t largest) {
  const std::vector<int32_t> axes = ListedAxes(info);
  const auto rank = static_cast<int32_t>(info.inputs[0].shape.dims.size());
  return check.Require(!axes.empty(), "Input 1 is no constant list of axes") &&
         std::all_of(axes.begin(), axes.end(),
                     [&](int32_t axis) { return check.Within("axis", axis, -rank, largest); });
}

ReducedAxes::ReducedAxes(const ZelkOpInfo_V2_0& info, bool stay)
    : stay_(stay),
      input_rank_(info.inputs[0].shape.dims.size()),
      output_rank_(info.outputs[0].shape.dims.size()) {
  const auto rank = static_cast<int32_t>(input_rank_);
  for (const int32_t axis : ListedAxes(info)) {
    const int32_t dimension = axis < 0 ? -1 - axis : rank - 1 - axis;
    if (dimension >= 0) config_ |= 1 << dimension;
  }
}

bool ReducedAxes::HaveOutputRank(SupportCheck& check) const {
  return stay_ ? check.OutputRank(0, input_rank_, input_rank_)
               : check.OutputRank(0, RemainingRank());
}

std::optional<uint32_t> ReducedAxes::ReducedCount(const Shape_V2_0& input) const {
  KernelExtents extents = InnermostFirst(input);
  for (size_t d = 0; d < 4; ++d) {
    if (!Has(d)) extents.entries[d] = 1;
  }
  return BoundedElementCount(extents.entries);
}

uint32_t ReducedAxes::RemainingCount(const Shape_V2_0& input) const {
  return BoundedElementCount(Reduce(InnermostFirst(input), 1).entries)
      .value_or(std::numeric_limits<uint32_t>::max());
}

KernelExtents ReducedAxes::Reduce(KernelExtents input, uint32_t value) const {
  for (size_t d = 0; d < 4; ++d) {
    if (Has(d)) input.entries[d] = value;
  }
  return input;
}

ShapeOffset ReducedAxes::OutputTile(const ShapeOffset& input) const {
  const KernelExtents extents = Reduce(InnermostFirst(input.first), 1);
  const KernelExtents offsets = Reduce(InnermostFirst(input.second), 0);
  ShapeOffset output;
  for (size_t d = input_rank_; d-- > 0;) {
    if (Has(d) && !stay_) continue;
    output.first.dims.push_back(extents[d]);
    output.second.offsets.push_back(offsets[d]);
  }
  output.first.dims.resize(output_rank_, 1);
  output.second.offsets.resize(output_rank_, 0);
  return output;
}

Shape_V2_0 ReducedAxes::AlignWithInput(const Shape_V2_0& output) const {
  if (stay_) return FourDimensional(output);
  Shape_V2_0 aligned = FourDimensional(Shape_V2_0());
  auto next = output.dims.begin();
  for (size_t d = input_rank_; d-- > 0 && next != output.dims.end();) {
    if (!Has(d)) aligned.dims[3 - d] = *next++;
  }
  return aligned;
}

std::optional<ReducedTile> ReducedAxes::Describe(const Tile& tile) const {
  const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
  const KernelExtents extents = InnermostFirst(input.shape);
  const KernelExtents remaining = Reduce(extents, 1);
  if (*std::max_element(extents.entries.begin(), extents.entries.end()) > kLargestExtent ||
      InnermostFirst(AlignWithInput(output.shape)) != remaining ||
      (!stay_ && output.pitch.dims.size() < RemainingRank())) {
    tile.Refuse("no kernel reduces a tile of ", input.shape.DebugStr(), " to one of ",
                output.shape.DebugStr());
    return std::nullopt;
  }
  ReducedTile reduced{{}, {}, Strides(input.pitch), Strides(AlignWithInput(output.pitch))};
  for (size_t d = 0; d < 4; ++d) {
    reduced.input_extents[d] = static_cast<uint16_t>(extents[d]);
    reduced.output_extents[d] = static_cast<uint16_t>(remaining[d]);
  }
  return reduced;
}

bool HasShortExtents(SupportCheck& check, const Shape_V2_0& tile) {
  for (size_t d = 0; d < tile.dims.size(); ++d) {
    // Only a dimension that stays whole can be longer: the reason names it.
    if (tile.dims[d] > kLargestExtent && !check.InputExtent(0, d, kLargestExtent)) return false;
  }
  return true;
}

}  // namespace brivon::zelk::ops
