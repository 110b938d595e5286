#include "framework/tile_storage.h"

#include <algorithm>
#include <vector>

namespace brivon::zelk::ops {

bool IsDense(std::span<const uint32_t> shape, std::span<const uint32_t> pitch) {
  bool repeats = false;  // a gap matters once something follows it
  for (size_t i = 0; i < std::min(shape.size(), pitch.size()); ++i) {
    if (repeats && pitch[i] != shape[i]) return false;
    repeats = repeats || shape[i] > 1;
  }
  return true;
}

bool HasDenseRows(const TileTensorInfo_V2_0& operand) {
  const std::span<const uint32_t> shape = operand.shape.dims;
  return shape.empty() || IsDense(shape.first(shape.size() - 1), operand.pitch.dims);
}

uint64_t StorageOffset(const TileTensorInfo_V2_0& operand) {
  const std::vector<uint32_t>&offsets = operand.offset.offsets, &pitch = operand.pitch.dims;
  uint64_t start = 0, stride = 1;
  for (size_t i = std::max(offsets.size(), pitch.size()); i-- > 0;) {
    if (i < offsets.size()) start += static_cast<int32_t>(offsets[i]) * stride;
    if (i < pitch.size()) stride *= static_cast<int32_t>(pitch[i]);
  }
  return start;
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
