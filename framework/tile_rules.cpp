#include "framework/tile_rules.h"

#include <algorithm>
#include <span>
#include <vector>

#include "framework/extents.h"
#include "framework/log.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

bool FitsFourDimensions(size_t rank, std::string_view name) {
  if (rank <= 4) return true;
  ZELK_LOG(ERROR) << name << ": no kernel computes a tile of " << rank << " dimensions";
  return false;
}

bool ReportUnfilled(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                    std::string_view name) {
  ZELK_LOG(ERROR) << name << ": an input tile of " << input.shape.DebugStr()
                  << " doesn't fill an output tile of " << output.shape.DebugStr();
  return false;
}

bool ReportRearranged(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                      std::string_view name) {
  ZELK_LOG(ERROR) << name << ": the kernel can't rearrange a tile of " << input.shape.DebugStr()
                  << " into " << output.shape.DebugStr();
  return false;
}

// A single element repeats only beside an input that has more.
bool ReachesAll(const TileTensorInfo_V2_0& input, std::span<const TileTensorInfo_V2_0> inputs,
                const TileTensorInfo_V2_0& output) {
  const RecordExtents needed = FourEntries(output.shape.dims, 1);
  const RecordExtents own = FourEntries(input.shape.dims, 1);
  for (size_t d = 0; d < needed.size(); ++d) {
    const auto has_enough = [&](const TileTensorInfo_V2_0& operand) {
      return FourEntries(operand.shape.dims, 1)[d] >= needed[d];
    };
    if (own[d] >= needed[d]) continue;
    if (own[d] != 1 || std::none_of(inputs.begin(), inputs.end(), has_enough)) return false;
  }
  return true;
}

}  // namespace

bool HaveSizes(const std::vector<TileTensorInfo_V2_0>& operands, size_t count,
               std::string_view name) {
  for (size_t i = 0; i < count; ++i) {
    const std::vector<uint32_t>& dims = operands[i].shape.dims;
    if (!dims.empty() && std::count(dims.begin(), dims.end(), kDynamicDimension) == 0) continue;
    ZELK_LOG(ERROR) << name << ": operand " << i << " of the tile job has no size";
    return false;
  }
  return true;
}

bool IsReached(const TileTensorInfo_V2_0& operand, bool is_reached, std::string_view name) {
  if (is_reached) return true;
  ZELK_LOG(ERROR) << name << "::GenKernels: no kernel reaches across a pitch of "
                  << operand.pitch.DebugStr() << " in a tile of " << operand.shape.DebugStr();
  return false;
}

bool HasWholeOperands(const TileJob_V2_0& job, const ZelkOpInfo_V2_0& info, std::string_view name) {
  const auto is_whole = [](const Tensor_V2_0& tensor, const TileTensorInfo_V2_0& operand) {
    return ElementCount(operand.shape) == ElementCount(tensor.shape) && IsDense(operand);
  };
  if (std::equal(info.inputs.begin(), info.inputs.end(), job.inputs.begin(), is_whole) &&
      std::equal(info.outputs.begin(), info.outputs.end(), job.outputs.begin(), is_whole)) {
    return true;
  }
  ZELK_LOG(ERROR) << name << "::GenKernels: the kernels only take whole tensors without padding";
  return false;
}

bool HaveEqualSize(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                   std::string_view name) {
  return ElementCount(input.shape) == ElementCount(output.shape) ||
         ReportUnfilled(input, output, name);
}

bool HaveEqualExtents(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                      std::string_view name) {
  return FourEntries(input.shape.dims, 1) == FourEntries(output.shape.dims, 1) ||
         ReportRearranged(input, output, name);
}

bool FitsFourDimensions(const TileJob_V2_0& job, std::string_view name) {
  const auto fits = [name](const TileTensorInfo_V2_0& operand) {
    return FitsFourDimensions(operand.shape.dims.size(), name);
  };
  return std::all_of(job.inputs.begin(), job.inputs.end(), fits) &&
         std::all_of(job.outputs.begin(), job.outputs.end(), fits);
}

bool FitsKernel(const TileJob_V2_0& job, const MergedTile& tile, std::string_view name) {
  const TileTensorInfo_V2_0 &input = job.inputs[0], &output = job.outputs[0];
  return HaveEqualSize(input, output, name) &&
         (tile.source_shape.dims == tile.destination_shape.dims ||
          ReportRearranged(input, output, name)) &&
         FitsFourDimensions(tile.rank, name);
}

bool FitsKernel(const TileJob_V2_0& job, bool broadcasts, std::string_view name, size_t constants) {
  const TileTensorInfo_V2_0& output = job.outputs[0];
  const std::span inputs(job.inputs.data(), job.inputs.size() - constants);
  return FitsFourDimensions(job, name) &&
         std::all_of(inputs.begin(), inputs.end(), [&](const TileTensorInfo_V2_0& input) {
           return broadcasts
                      ? ReachesAll(input, inputs, output) || ReportUnfilled(input, output, name)
                      : HaveEqualSize(input, output, name);
         });
}

}  // namespace brivon::zelk::ops
