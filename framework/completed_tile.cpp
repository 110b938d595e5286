/*
 * Fills in what a host left out of a job's tiles, so that shape, pitch and offsets agree in rank
 * once a shape is known. The job's version first asks whether anything is left to do and copies
 * the job only then, trimming surplus operands before it completes each one against the tensor of
 * the same index. Within an operand the order is fixed: shape, pitch, offsets, and last the
 * removal of outer dimensions, since each step reads what earlier ones settled.
 */
#include "framework/completed_tile.h"

#include <algorithm>
#include <vector>

#include "framework/description.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {
namespace {

// The most dimensions that a tile has.
size_t LargestRank(const Tensor_V2_0& tensor, size_t known_rank) {
  return std::max(tensor.shape.dims.size(), known_rank);
}

bool HasOneElement(const Tensor_V2_0& tensor, bool may_be_dynamic) {
  const std::vector<uint32_t>& dims = tensor.shape.dims;
  // A tensor without dimensions passes too, since all_of holds for an empty list.
  return !(may_be_dynamic && HasDynamicShape(tensor)) &&
         std::all_of(dims.begin(), dims.end(), [](uint32_t d) { return d == 1; });
}

// A host may write a pitch that it leaves out as zeros, and put ones in front for further
// dimensions. Ones alone are a pitch only where the tile has no more elements.
bool LacksPitch(const TileTensorInfo_V2_0& operand) {
  const std::vector<uint32_t>&shape = operand.shape.dims, &pitch = operand.pitch.dims;
  const bool is_one =
      !pitch.empty() && std::count(pitch.begin(), pitch.end(), 1u) == std::ssize(pitch);
  const auto has_more = [](uint32_t d) { return d > 1 && d != kDynamicDimension; };
  // Pitch {1, 1, 1} is missing for shape {1, 4, 4} but real for {1, 1, 1}. An empty one and {1, 0,
  // 0} are missing whatever the shape, {0, 0, 64} never is.
  return is_one ? std::any_of(shape.begin(), shape.end(), has_more)
                : std::all_of(pitch.begin(), pitch.end(), [](uint32_t d) { return d <= 1; });
}

bool IsComplete(const TileTensorInfo_V2_0& operand, const Tensor_V2_0& tensor, size_t known_rank) {
  const size_t rank = operand.shape.dims.size();
  return rank > 0 && rank <= LargestRank(tensor, known_rank) && operand.pitch.dims.size() == rank &&
         operand.offset.offsets.size() == rank && !LacksPitch(operand);
}

// The count must not exceed the size, or the erased range would end before it starts.
void KeepInnermost(std::vector<uint32_t>& values, size_t count) {
  values.erase(values.begin(), values.end() - static_cast<std::ptrdiff_t>(count));
}

void CompleteTile(TileTensorInfo_V2_0& operand, const Tensor_V2_0& tensor, size_t known_rank,
                  bool may_be_dynamic, bool may_lack_sizes) {
  const size_t largest_rank = LargestRank(tensor, known_rank);
  std::vector<uint32_t>& shape = operand.shape.dims;
  std::vector<uint32_t>&pitch = operand.pitch.dims, &offsets = operand.offset.offsets;
  if (shape.empty() && (may_lack_sizes || tensor.lifetime == kConstantLifetime ||
                        HasOneElement(tensor, may_be_dynamic))) {
    // Set before LacksPitch is asked below, which weighs a pitch of ones against this shape.
    shape = tensor.shape.dims;
    if (shape.empty()) shape = {1};
    // A memory without room for all of it holds a part.
    if (may_lack_sizes && !LacksPitch(operand) &&
        ElementCount(operand.pitch) < ElementCount(operand.shape)) {
      shape = pitch;
    }
  }
  if (LacksPitch(operand)) pitch.clear();
  // Pitch and offsets may know more dimensions. The tile has a single element along them.
  const size_t rank_elsewhere =
      std::max(std::min(pitch.size(), largest_rank), std::min(offsets.size(), known_rank));
  // Shape {4, 4} with pitch {2, 4, 4} on a tensor of rank 3 becomes {1, 4, 4}. A missing shape
  // stays missing.
  if (!shape.empty() && shape.size() < rank_elsewhere) {
    shape.insert(shape.begin(), rank_elsewhere - shape.size(), 1);
  }
  if (pitch.size() < shape.size()) {
    // Only the outer entries come from the shape: {2, 3, 4} with pitch {8} gives {2, 3, 8}.
    pitch.insert(pitch.begin(), shape.begin(), shape.end() - std::ssize(pitch));
  }
  if (offsets.size() < shape.size()) {
    offsets.insert(offsets.begin(), shape.size() - offsets.size(), 0);
  }
  // From here on the pitch has at least as many entries as the offsets, which the index below
  // relies on.
  if (pitch.size() < offsets.size()) pitch.insert(pitch.begin(), offsets.size() - pitch.size(), 1);
  DropAddedOnes(shape, largest_rank);
  const size_t rank = shape.size();
  // What lies before the tile along an outer dimension does so along the next, too.
  while (offsets.size() > std::max<size_t>(rank, 1)) {
    // With rank 2, offsets {2, 3, 0} and pitch {4, 8, 16}, the second offset becomes 3 + 2 * 8 =
    // 19, which leaves {19, 0}. The pitch is indexed from its end because it may be longer than
    // the offsets. The loop keeps one offset even for rank 0, so offsets[1] exists.
    offsets[1] += offsets[0] * pitch[pitch.size() - (offsets.size() - 1)];
    offsets.erase(offsets.begin());
  }
  // Cut only now, since the loop above may read entries that go here.
  KeepInnermost(pitch, rank);
  std::vector<uint32_t>& source_offsets = operand.src_offset.offsets;
  KeepInnermost(source_offsets, std::min(source_offsets.size(), std::max(rank, largest_rank)));
}

}  // namespace

std::optional<TileJob_V2_0> CompleteTile(const TileJob_V2_0& job, const ZelkOpInfo_V2_0& info,
                                         size_t known_inputs, size_t known_rank,
                                         bool may_be_dynamic, bool may_lack_sizes) {
  const auto are_complete = [=](const std::vector<TileTensorInfo_V2_0>& operands,
                                const std::vector<Tensor_V2_0>& tensors) {
    for (size_t i = 0; i < std::min(operands.size(), tensors.size()); ++i) {
      if (!IsComplete(operands[i], tensors[i], known_rank)) return false;
    }
    return true;
  };
  if (job.inputs.size() <= known_inputs && job.outputs.size() <= info.outputs.size() &&
      are_complete(job.inputs, info.inputs) && are_complete(job.outputs, info.outputs)) {
    return std::nullopt;
  }
  TileJob_V2_0 completed = job;
  // The minimum keeps resize from adding blank operands when the job has fewer.
  completed.inputs.resize(std::min(completed.inputs.size(), known_inputs));
  completed.outputs.resize(std::min(completed.outputs.size(), info.outputs.size()));
  const auto complete = [=](std::vector<TileTensorInfo_V2_0>& operands,
                            const std::vector<Tensor_V2_0>& tensors) {
    for (size_t i = 0; i < std::min(operands.size(), tensors.size()); ++i) {
      CompleteTile(operands[i], tensors[i], known_rank, may_be_dynamic, may_lack_sizes);
    }
  };
  complete(completed.inputs, info.inputs);
  complete(completed.outputs, info.outputs);
  return completed;
}

ShapeOffset CompleteTile(ShapeOffset tile, size_t rank) {
  std::vector<uint32_t>&shape = tile.first.dims, &offsets = tile.second.offsets;
  DropAddedOnes(shape, rank);
  // Without this cut the subtraction below would wrap around when there are more offsets than
  // dimensions.
  if (offsets.size() > shape.size()) KeepInnermost(offsets, shape.size());
  offsets.insert(offsets.begin(), shape.size() - offsets.size(), 0);
  return tile;
}

void DropAddedOnes(std::vector<uint32_t>& shape, size_t rank) {
  KeepInnermost(shape, WithoutAddedOnes(shape, rank).size());
}

// For rank 3, {1, 1, 4, 4} becomes {1, 4, 4}, while {2, 1, 4, 4} stays whole because its first
// entry isn't 1. The result is a view of the caller's entries and lives no longer than they do.
std::span<const uint32_t> WithoutAddedOnes(std::span<const uint32_t> shape, size_t rank) {
  while (shape.size() > rank && shape.front() == 1) shape = shape.subspan(1);
  return shape;
}

}  // namespace brivon::zelk::ops
