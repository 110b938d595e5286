#include "framework/merged_tile.h"

#include <algorithm>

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
  MergedTile tile{source.shape, source.pitch, destination.shape, destination.pitch};
  const auto lists = {&tile.source_shape.dims, &tile.source_pitch.dims,
                      &tile.destination_shape.dims, &tile.destination_pitch.dims};
  for (auto* list : lists) list->erase(list->begin(), list->end() - rank);
  for (size_t d = rank; d-- > 1;) {
    const uint32_t extent = tile.source_shape.dims[d];
    const bool is_dense = std::all_of(lists.begin(), lists.end(),
                                      [&](const auto* list) { return (*list)[d] == extent; });
    if (!is_dense || uint64_t{tile.source_shape.dims[d - 1]} * extent > kLargestExtent) continue;
    for (auto* list : lists) {
      (*list)[d - 1] *= extent;
      list->erase(list->begin() + d);
    }
  }
  tile.rank = static_cast<uint8_t>(tile.source_shape.dims.size());
  return tile;
}

}  // namespace brivon::zelk::ops
