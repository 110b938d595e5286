/*
 * Tells whether a tile's operands are complete, free of padding and of matching size, and works
 * out the strides, offsets and merged extents that describe them. Lists run from the outermost
 * dimension to the innermost; InnermostFirst, Strides and OuterStrides turn that order round.
 * Checks that take a name log an ERROR line when they refuse. HasOperands belongs before the
 * functions that read operand 0 or pair shapes with pitches, as those don't test the sizes of the
 * lists again.
 */
#include "framework/tile_geometry.h"

#include <algorithm>

#include "framework/log.h"

namespace brivon::zelk::ops {
namespace {

Extents4 Reversed(const RecordExtents& extents) {
  return {extents[3], extents[2], extents[1], extents[0]};
}

bool FitsFourDimensions(size_t rank, std::string_view name) {
  if (rank <= 4) return true;
  ZELK_LOG(ERROR) << name << ": no kernel computes a tile of " << rank << " dimensions";
  return false;
}

// In so many dimensions, from the outermost on.
bool IsDense(const TileTensorInfo_V2_0& operand, size_t dimensions) {
  const std::vector<uint32_t>&shape = operand.shape.dims, &pitch = operand.pitch.dims;
  bool repeats = false;  // padding matters once something follows it
  for (size_t i = 0; i < std::min(dimensions, pitch.size()); ++i) {
    // Padding in a dimension only matters if one further out repeats it: shape {1, 3, 4} in pitch
    // {1, 5, 4} is dense, shape {2, 3, 4} in pitch {2, 5, 4} isn't.
    if (repeats && pitch[i] != shape[i]) return false;
    repeats = repeats || shape[i] > 1;
  }
  return true;
}

bool ReportUnfilled(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                    std::string_view name) {
  ZELK_LOG(ERROR) << name << ": an input tile of " << input.shape.DebugStr()
                  << " doesn't fill an output tile of " << output.shape.DebugStr();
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
    // For an output of {2, 3}, an input of {3} will do beside one of {2, 3}; two inputs of {3} are
    // refused, since neither supplies the 2. An extent in between, such as 2 where 4 are needed,
    // is refused in any case.
    if (own[d] != 1 || std::none_of(inputs.begin(), inputs.end(), has_enough)) return false;
  }
  return true;
}

}  // namespace

// Numbers the tiles with the last id running fastest: ids {1, 2} in counts {3, 4} give 1 * 4 + 2 =
// 6. A missing count weighs as 1.
uint32_t TileIndex(const TileJob_V2_0& job) {
  uint32_t index = 0;
  for (size_t i = 0; i < job.vec_tile_id.size(); ++i) {
    uint32_t weight = job.vec_tile_id[i];
    for (size_t j = i + 1; j < std::min(job.vec_tile_id.size(), job.vec_tile_cnt.size()); ++j) {
      weight *= job.vec_tile_cnt[j];
    }
    index += weight;
  }
  return index;
}

uint32_t TileCount(const TileJob_V2_0& job) {
  uint32_t count = 1;
  for (uint32_t n : job.vec_tile_cnt) count *= n;
  return count;
}

void LogTilePosition(const TileJob_V2_0& job, std::string_view name) {
  ZELK_LOG(DEBUG) << name << "::GenKernels: [" << TileIndex(job) << "/" << TileCount(job) << "]";
}

bool HasOperandCount(const TileJob_V2_0& job, size_t inputs, size_t outputs,
                     std::string_view name) {
  if (job.inputs.size() >= inputs && job.outputs.size() >= outputs) return true;
  ZELK_LOG(ERROR) << name << ": the tile job has " << job.inputs.size() << " inputs and "
                  << job.outputs.size() << " outputs, not " << inputs << " and " << outputs;
  return false;
}

bool HasExtents(const TileTensorInfo_V2_0& operand, std::string_view name) {
  const std::vector<uint32_t>& dims = operand.shape.dims;
  const bool has_size = std::find(dims.begin(), dims.end(), kDynamicDimension) == dims.end();
  if (has_size && operand.pitch.dims.size() >= dims.size()) return true;
  ZELK_LOG(ERROR) << name << ": the tile job has an operand without a "
                  << (has_size ? "pitch" : "size") << " for each dimension";
  return false;
}

bool HasOperands(const TileJob_V2_0& job, size_t inputs, size_t outputs, std::string_view name) {
  const auto has_extents = [name](const auto& operand) { return HasExtents(operand, name); };
  return HasOperandCount(job, inputs, outputs, name) &&
         std::all_of(job.inputs.begin(), job.inputs.end(), has_extents) &&
         std::all_of(job.outputs.begin(), job.outputs.end(), has_extents);
}

bool HasOperands(const ZelkOpInfo_V2_0& info, size_t inputs, size_t outputs,
                 std::string_view name) {
  if (info.inputs.size() >= inputs && info.outputs.size() >= outputs) return true;
  ZELK_LOG(ERROR) << name << ": the description has " << info.inputs.size() << " inputs and "
                  << info.outputs.size() << " outputs, not " << inputs << " and " << outputs;
  return false;
}

bool IsDense(const TileTensorInfo_V2_0& operand) {
  return IsDense(operand, operand.shape.dims.size());
}

bool HasDenseRows(const TileTensorInfo_V2_0& operand) {
  // Leaves out the innermost dimension, so padding at the end of each row is allowed: shape {2, 3,
  // 4} passes in pitch {2, 3, 8} but not in {2, 5, 4}.
  return operand.shape.dims.empty() || IsDense(operand, operand.shape.dims.size() - 1);
}

bool IsReached(const TileTensorInfo_V2_0& operand, bool is_reached, std::string_view name) {
  if (is_reached) return true;
  ZELK_LOG(ERROR) << name << "::GenKernels: no kernel reaches across a pitch of "
                  << operand.pitch.DebugStr() << " in a tile of " << operand.shape.DebugStr();
  return false;
}

bool HasWholeOperands(const TileJob_V2_0& job, const ZelkOpInfo_V2_0& info, std::string_view name) {
  // Also keeps std::equal below, which walks the description's operands, from running past the end
  // of the job's.
  if (!HasOperands(job, info.inputs.size(), info.outputs.size(), name)) return false;
  const auto is_whole = [](const Tensor_V2_0& tensor, const TileTensorInfo_V2_0& operand) {
    // Counts elements, not dimensions: a dense tile of {2, 3} is whole for a tensor of {6}.
    return ElementCount(operand.shape) == ElementCount(tensor.shape) && IsDense(operand);
  };
  if (std::equal(info.inputs.begin(), info.inputs.end(), job.inputs.begin(), is_whole) &&
      std::equal(info.outputs.begin(), info.outputs.end(), job.outputs.begin(), is_whole)) {
    return true;
  }
  ZELK_LOG(ERROR) << name << "::GenKernels: the kernels only take whole tensors without padding";
  return false;
}

uint64_t ElementCount(const Shape_V2_0& shape) {
  uint64_t count = 1;
  // Sign extension turns a dynamic -1 into 2^64 - 1, and the product wraps modulo 2^64. A shape
  // without dimensions counts as one element.
  for (uint32_t d : shape.dims) count *= static_cast<uint64_t>(int64_t{static_cast<int32_t>(d)});
  return count;
}

std::optional<uint32_t> BoundedElementCount(std::span<const uint32_t> extents) {
  uint64_t count = 1;
  for (uint32_t extent : extents) {
    count *= static_cast<uint64_t>(static_cast<int32_t>(extent));
    // Tested after each factor, before the 64-bit product can wrap unnoticed: {65536, 65536} stops
    // at 2^32. A dynamic extent, sign-extended, exceeds the limit too, unless a 0 came before it.
    if (count > UINT32_MAX) return std::nullopt;
  }
  return static_cast<uint32_t>(count);
}

Shape_V2_0 FourDimensional(Shape_V2_0 shape) {
  shape.NormalizeTo4D();
  return shape;
}

Offset_V2_0 FourDimensional(Offset_V2_0 offset) {
  offset.NormalizeTo4D();
  return offset;
}

RecordExtents FourEntries(const std::vector<uint32_t>& values, uint32_t filler) {
  RecordExtents result;
  result.fill(filler);
  const size_t count = std::min(values.size(), result.size());
  // Fills from the back: {5, 6} becomes {filler, filler, 5, 6}. Of a longer list only the first
  // four entries remain, so the rank has to be tested where the others matter.
  std::copy_n(values.begin(), count, result.end() - static_cast<std::ptrdiff_t>(count));
  return result;
}

TileExtents::TileExtents(const TileTensorInfo_V2_0& operand)
    : shape(FourEntries(operand.shape.dims, 1)),
      pitch(FourEntries(operand.pitch.dims, 1)),
      offset(FourEntries(operand.offset.offsets, 0)) {}

// Joins neighbouring dimensions that both tiles hold without a gap, among the innermost ones that
// all four lists have. A dense source of {2, 3, 4} and a destination of the same shape in pitch
// {2, 5, 4} become {2, 12} each, with a destination pitch of {2, 20}.
MergedTile MergeTileShapes(const TileTensorInfo_V2_0& source,
                           const TileTensorInfo_V2_0& destination) {
  constexpr uint64_t kLargestExtent = 0x7ffffffe;
  const size_t rank = std::min({source.shape.dims.size(), source.pitch.dims.size(),
                                destination.shape.dims.size(), destination.pitch.dims.size()});
  const auto innermost = [rank](const Shape_V2_0& shape) {
    return std::span(shape.dims).last(rank);
  };
  const auto S = innermost(source.shape), P = innermost(source.pitch);
  const auto D = innermost(destination.shape), Q = innermost(destination.pitch);
  MergedTile tile;
  std::vector<uint32_t>&s = tile.source_shape.dims, &p = tile.source_pitch.dims;
  std::vector<uint32_t>&d = tile.destination_shape.dims, &q = tile.destination_pitch.dims;
  for (auto* list : {&s, &p, &d, &q}) list->reserve(rank);
  for (size_t j = rank; j-- > 0;) {
    const size_t i = j + 1;
    // Dimension j joins the one inside it, i, only if i has the same extent in both tiles and no
    // padding. j itself may be padded: that gap then ends the joined dimension. Testing i < rank
    // also keeps the first pass from calling back() on empty lists.
    const bool dense = i < rank && P[i] == S[i] && Q[i] == P[i] && D[i] == Q[i];
    if (dense && uint64_t{s.back()} * S[j] <= kLargestExtent) {
      s.back() *= S[j];
      p.back() *= P[j];
      d.back() *= D[j];
      q.back() *= Q[j];
    } else {
      s.push_back(S[j]);
      p.push_back(P[j]);
      d.push_back(D[j]);
      q.push_back(Q[j]);
    }
  }
  for (auto* list : {&s, &p, &d, &q}) std::reverse(list->begin(), list->end());
  tile.rank = static_cast<uint8_t>(s.size());
  return tile;
}

bool HaveEqualSize(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                   std::string_view name) {
  return ElementCount(input.shape) == ElementCount(output.shape) ||
         ReportUnfilled(input, output, name);
}

bool HaveEqualExtents(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                      std::string_view name) {
  if (FourEntries(input.shape.dims, 1) == FourEntries(output.shape.dims, 1)) return true;
  ZELK_LOG(ERROR) << name << ": the kernel can't rearrange a tile of " << input.shape.DebugStr()
                  << " into " << output.shape.DebugStr();
  return false;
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
  // Merging leaves out the dimensions that only one of the two has.
  const bool is_whole = ElementCount(tile.source_shape) == ElementCount(input.shape);
  // If merging dropped a source dimension above 1, the padded extents must match instead: {2, 3,
  // 4} into {6, 4} keeps only 3 * 4 = 12 of the 24 source elements and is refused.
  return HaveEqualSize(input, output, name) &&
         (is_whole || HaveEqualExtents(input, output, name)) && FitsFourDimensions(tile.rank, name);
}

bool FitsKernel(const TileJob_V2_0& job, bool broadcasts, std::string_view name, size_t constants) {
  const TileTensorInfo_V2_0& output = job.outputs[0];
  // Leaves out the last inputs, as many as constants says. The job must have at least that many,
  // or the unsigned difference wraps.
  const std::span inputs(job.inputs.data(), job.inputs.size() - constants);
  return FitsFourDimensions(job, name) &&
         std::all_of(inputs.begin(), inputs.end(), [&](const TileTensorInfo_V2_0& input) {
           return broadcasts
                      ? ReachesAll(input, inputs, output) || ReportUnfilled(input, output, name)
                      : HaveEqualSize(input, output, name);
         });
}

Extents4 InnermostFirst(const Shape_V2_0& shape) { return Reversed(FourEntries(shape.dims, 1)); }
Extents4 InnermostFirst(const Offset_V2_0& offset) {
  return Reversed(FourEntries(offset.offsets, 0));
}

Extents4 Strides(const Shape_V2_0& pitch) {
  const Extents4 p = InnermostFirst(pitch);
  // Pitch {2, 3, 4, 5} gives {1, 5, 20, 60}: the outermost entry, 2, enters no stride.
  return {1, p[0], p[0] * p[1], p[0] * p[1] * p[2]};
}

std::array<uint32_t, 4> OuterStrides(const Shape_V2_0& pitch) {
  const Extents4 strides = Strides(pitch);
  // Drops the innermost stride, 1, and ends with the outermost pitch itself: {5, 20, 60, 2} for
  // pitch {2, 3, 4, 5}.
  return {strides[1], strides[2], strides[3], InnermostFirst(pitch)[3]};
}

uint32_t LinearOffset(const TileTensorInfo_V2_0& operand) {
  const std::vector<uint32_t>&shape = operand.shape.dims, &offsets = operand.offset.offsets;
  uint32_t index = 0, stride = 1;
  // Pairs the lists from the back, so entries that only the longer one has are ignored. Offsets
  // {1, 2} in shape {3, 4} give 2 * 1 + 1 * 4 = 6.
  for (size_t back = 1; back <= std::min(shape.size(), offsets.size()); ++back) {
    index += offsets[offsets.size() - back] * stride;
    stride *= shape[shape.size() - back];
  }
  return index;
}

Shape_V2_0 BroadcastShape(const std::vector<Tensor_V2_0>& inputs) {
  Shape_V2_0 largest = FourDimensional(Shape_V2_0{});
  for (const Tensor_V2_0& input : inputs) {
    const Shape_V2_0 shape = FourDimensional(input.shape);
    for (size_t i = 0; i < 4; ++i) {
      // Compared as signed, so a dynamic -1 never beats a known extent. Whether the inputs agree
      // isn't tested: {2} and {3} give 3.
      if (static_cast<int32_t>(shape.dims[i]) > static_cast<int32_t>(largest.dims[i])) {
        largest.dims[i] = shape.dims[i];
      }
    }
  }
  return largest;
}

bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info) {
  const Shape_V2_0 largest = BroadcastShape(info.inputs);
  return std::any_of(info.inputs.begin(), info.inputs.end(), [&](const Tensor_V2_0& input) {
    const Shape_V2_0 shape = FourDimensional(input.shape);
    for (size_t i = 0; i < 4; ++i) {
      const bool differs = shape.dims[i] != largest.dims[i];
      // A mismatch counts as broadcasting only where one side is 1: 2 against 3 doesn't, while a
      // dynamic extent against a largest of 1 does.
      if (differs && (shape.dims[i] == 1 || largest.dims[i] == 1)) return true;
    }
    return false;
  });
}

}  // namespace brivon::zelk::ops
