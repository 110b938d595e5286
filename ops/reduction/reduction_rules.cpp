#include "ops/reduction/reduction_rules.h"

#include "framework/record_extents.h"

namespace brivon::zelk::ops {

bool HasShortStrides(const Tile& tile, uint64_t largest_stride) {
  for (const Shape_V2_0* storage : {&tile.job.inputs[0].pitch, &tile.job.outputs[0].pitch}) {
    const RecordExtents pitch = FourEntries(*storage);
    bool is_reached = storage->dims.size() <= pitch.size();
    uint64_t stride = 1;
    for (size_t d = 3; is_reached && d > 0; --d) {
      stride *= pitch[d];
      is_reached = stride <= largest_stride;
    }
    if (!is_reached) {
      return tile.Refuse("no kernel reaches across a pitch of ", storage->DebugStr());
    }
  }
  return true;
}

bool HasInputTile(const std::vector<ShapeOffset>& inputs, const char* name, size_t rank) {
  if (!inputs.empty() && inputs[0].first.dims.size() >= rank) return true;
  ZELK_LOG(ERROR) << name << "::GetOutputShapeOffset: there is no tile of input 0 with " << rank
                  << " or more dimensions";
  return false;
}

}  // namespace brivon::zelk::ops
