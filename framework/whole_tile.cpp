#include "framework/whole_tile.h"

#include <algorithm>
#include <vector>

namespace brivon::zelk::ops {
namespace {

bool IsWhole(const TileTensorInfo_V2_0& operand, const Tensor_V2_0& tensor) {
  const size_t rank = operand.shape.dims.size();
  return rank <= tensor.shape.dims.size() && operand.pitch.dims.size() == rank &&
         operand.offset.offsets.size() == rank;
}

void MakeWhole(TileTensorInfo_V2_0& operand, const Tensor_V2_0& tensor) {
  std::vector<uint32_t>& shape = operand.shape.dims;
  std::vector<uint32_t>&pitch = operand.pitch.dims, &offsets = operand.offset.offsets;
  const auto keep_innermost = [](std::vector<uint32_t>& values, size_t count) {
    values.erase(values.begin(), values.end() - static_cast<std::ptrdiff_t>(count));
  };
  if (pitch.size() < shape.size()) {
    pitch.insert(pitch.begin(), shape.begin(), shape.end() - std::ssize(pitch));
  }
  if (offsets.size() < shape.size()) {
    offsets.insert(offsets.begin(), shape.size() - offsets.size(), 0);
  }
  keep_innermost(pitch, shape.size());
  keep_innermost(offsets, shape.size());
  while (shape.size() > tensor.shape.dims.size() && shape[0] == 1 && offsets[0] == 0) {
    for (std::vector<uint32_t>* values : {&shape, &pitch, &offsets}) values->erase(values->begin());
  }
  std::vector<uint32_t>& source_offsets = operand.src_offset.offsets;
  keep_innermost(source_offsets, std::min(source_offsets.size(), shape.size()));
}

}  // namespace

std::optional<TileJob_V2_0> MakeWhole(const TileJob_V2_0& job, const ZelkOpInfo_V2_0& info,
                                      size_t known_inputs) {
  const auto are_whole = [](const std::vector<TileTensorInfo_V2_0>& operands,
                            const std::vector<Tensor_V2_0>& tensors) {
    for (size_t i = 0; i < std::min(operands.size(), tensors.size()); ++i) {
      if (!IsWhole(operands[i], tensors[i])) return false;
    }
    return true;
  };
  if (job.inputs.size() <= known_inputs && are_whole(job.inputs, info.inputs) &&
      are_whole(job.outputs, info.outputs)) {
    return std::nullopt;
  }
  TileJob_V2_0 whole = job;
  if (whole.inputs.size() > known_inputs) whole.inputs.resize(known_inputs);
  const auto make_whole = [](std::vector<TileTensorInfo_V2_0>& operands,
                             const std::vector<Tensor_V2_0>& tensors) {
    for (size_t i = 0; i < std::min(operands.size(), tensors.size()); ++i) {
      MakeWhole(operands[i], tensors[i]);
    }
  };
  make_whole(whole.inputs, info.inputs);
  make_whole(whole.outputs, info.outputs);
  return whole;
}

}  // namespace brivon::zelk::ops
