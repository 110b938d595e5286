#include "framework/tile_rules.h"

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

#include "framework/record_extents.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

// Without the constants that the operator added, whose shape nobody reads.
std::span<const TileTensorInfo_V2_0> DescribedInputs(const Tile& tile) {
  const std::vector<TileTensorInfo_V2_0>& inputs = tile.job.inputs;
  return {inputs.data(), std::min(inputs.size(), tile.op.GetOpInfo().inputs.size())};
}

bool FitsFourDimensions(const Tile& tile, size_t rank) {
  return rank <= 4 || tile.Refuse("no kernel computes a tile of ", rank, " dimensions");
}

bool RefuseSize(const Tile& tile, const TileTensorInfo_V2_0& input) {
  return tile.Refuse("an input tile of ", input.shape.DebugStr(),
                     " doesn't fill an output tile of ", tile.job.outputs[0].shape.DebugStr());
}

bool RefuseExtents(const Tile& tile, const TileTensorInfo_V2_0& input) {
  return tile.Refuse("the kernel can't rearrange a tile of ", input.shape.DebugStr(), " into ",
                     tile.job.outputs[0].shape.DebugStr());
}

// Whether an input has all that the output needs. A single element repeats beside an input that has
// more, unless its tensor has others, too.
bool ReachesAll(const TileTensorInfo_V2_0& input, const Tensor_V2_0& tensor,
                std::span<const TileTensorInfo_V2_0> inputs, const TileTensorInfo_V2_0& output) {
  const RecordExtents needed = FourEntries(output.shape);
  const RecordExtents own = FourEntries(input.shape), whole = FourEntries(tensor.shape);
  // A host may join dimensions of a tile, of which those of the tensor tell nothing.
  const bool is_joined = !std::equal(own.begin(), own.end(), whole.begin(), std::less_equal());
  for (size_t d = 0; d < needed.size(); ++d) {
    const auto has_enough = [&](const TileTensorInfo_V2_0& operand) {
      return FourEntries(operand.shape)[d] >= needed[d];
    };
    if (own[d] >= needed[d]) continue;
    const bool has_others = !is_joined && whole[d] != 1 && whole[d] != kDynamicDimension;
    if (own[d] != 1 || has_others || std::none_of(inputs.begin(), inputs.end(), has_enough)) {
      return false;
    }
  }
  return true;
}

}  // namespace

bool RefusePitch(const Tile& tile, const TileTensorInfo_V2_0& operand) {
  return tile.Refuse("no kernel reaches across a pitch of ", operand.pitch.DebugStr(),
                     " in a tile of ", operand.shape.DebugStr());
}

bool HasWholeOperands(const Tile& tile) {
  const ZelkOpInfo_V2_0& info = tile.op.GetOpInfo();
  const auto is_whole = [](const Tensor_V2_0& tensor, const TileTensorInfo_V2_0& operand) {
    return ElementCount(operand.shape) == ElementCount(tensor.shape) && IsDense(operand);
  };
  return (std::equal(info.inputs.begin(), info.inputs.end(), tile.job.inputs.begin(), is_whole) &&
          std::equal(info.outputs.begin(), info.outputs.end(), tile.job.outputs.begin(),
                     is_whole)) ||
         tile.Refuse("the kernels only take whole tensors without padding");
}

bool HaveEqualSize(const Tile& tile, size_t i) {
  const TileTensorInfo_V2_0& input = tile.job.inputs[i];
  return ElementCount(input.shape) == ElementCount(tile.job.outputs[0].shape) ||
         RefuseSize(tile, input);
}

bool HaveEqualExtents(const Tile& tile, size_t i) {
  const TileTensorInfo_V2_0& input = tile.job.inputs[i];
  return FourEntries(input.shape) == FourEntries(tile.job.outputs[0].shape) ||
         RefuseExtents(tile, input);
}

bool FitsFourDimensions(const Tile& tile) {
  const auto fits = [&](const TileTensorInfo_V2_0& operand) {
    return FitsFourDimensions(tile, operand.shape.dims.size());
  };
  const std::span inputs = DescribedInputs(tile);
  return std::all_of(inputs.begin(), inputs.end(), fits) &&
         std::all_of(tile.job.outputs.begin(), tile.job.outputs.end(), fits);
}

bool MergedTileFillsOutput(const Tile& tile, const MergedTile& merged) {
  return HaveEqualSize(tile) &&
         (merged.source_shape.dims == merged.destination_shape.dims ||
          RefuseExtents(tile, tile.job.inputs[0])) &&
         FitsFourDimensions(tile, merged.rank);
}

bool InputsFillOutput(const Tile& tile, bool broadcasts) {
  if (!FitsFourDimensions(tile)) return false;
  const std::vector<Tensor_V2_0>& tensors = tile.op.GetOpInfo().inputs;
  const std::span inputs = DescribedInputs(tile);
  for (size_t i = 0; i < inputs.size(); ++i) {
    const bool fits = broadcasts ? ReachesAll(inputs[i], tensors[i], inputs, tile.job.outputs[0]) ||
                                       RefuseSize(tile, inputs[i])
                                 : HaveEqualSize(tile, i);
    if (!fits) return false;
  }
  return true;
}

}  // namespace brivon::zelk::ops
