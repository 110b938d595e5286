#include "framework/merged_tile.h"

#include <algorithm>
#include <span>
#include <vector>

#include "framework/record_extents.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {

MergedTile MergeTileShapes(const TileTensorInfo_V2_0& source,
                           const TileTensorInfo_V2_0& destination) {
  constexpr uint64_t kLargestExtent = 0x7ffffffe;
  if (source.shape.dims != destination.shape.dims && IsDense(source) && IsDense(destination)) {
    const uint64_t count = ElementCount(source.shape);
    if (count <= kLargestExtent && count == ElementCount(destination.shape)) {
      const Shape_V2_0 row{{{static_cast<uint32_t>(count)}}};
      return {row, row, row, row, 1};
    }
  }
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

}  // namespace brivon::zelk::ops
