#include "framework/tile_position.h"

namespace brivon::zelk::ops {

uint32_t TileIndex(const TileJob_V2_0& job) {
  uint32_t index = 0;
  for (size_t i = 0; i < job.vec_tile_id.size(); ++i) {
    if (i < job.vec_tile_cnt.size()) index *= job.vec_tile_cnt[i];
    index += job.vec_tile_id[i];
  }
  return index;
}

uint32_t TileCount(const TileJob_V2_0& job) {
  uint32_t count = 1;
  for (uint32_t n : job.vec_tile_cnt) count *= n;
  return count;
}

}  // namespace brivon::zelk::ops
