#include "framework/tile_position.h"

#include <algorithm>

namespace brivon::zelk::ops {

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

}  // namespace brivon::zelk::ops
