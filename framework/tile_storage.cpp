#include "framework/tile_storage.h"

#include <algorithm>
#include <vector>

namespace brivon::zelk::ops {
namespace {

// In so many dimensions, from the outermost on.
bool IsDense(const TileTensorInfo_V2_0& operand, size_t dimensions) {
  const std::vector<uint32_t>&shape = operand.shape.dims, &pitch = operand.pitch.dims;
  bool repeats = false;  // padding matters once something follows it
  for (size_t i = 0; i < std::min(dimensions, pitch.size()); ++i) {
    if (repeats && pitch[i] != shape[i]) return false;
    repeats = repeats || shape[i] > 1;
  }
  return true;
}

}  // namespace

bool IsDense(const TileTensorInfo_V2_0& operand) {
  return IsDense(operand, operand.shape.dims.size());
}

bool HasDenseRows(const TileTensorInfo_V2_0& operand) {
  return operand.shape.dims.empty() || IsDense(operand, operand.shape.dims.size() - 1);
}

uint32_t LinearOffset(const TileTensorInfo_V2_0& operand) {
  const std::vector<uint32_t>&shape = operand.shape.dims, &offsets = operand.offset.offsets;
  uint32_t index = 0, stride = 1;
  for (size_t back = 1; back <= std::min(shape.size(), offsets.size()); ++back) {
    index += offsets[offsets.size() - back] * stride;
    stride *= shape[shape.size() - back];
  }
  return index;
}

}  // namespace brivon::zelk::ops
