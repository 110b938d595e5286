#include "ops/reduction/reduction_rules.h"

#include "framework/extents.h"
#include "framework/log.h"

namespace brivon::zelk::ops {

bool HasShortStrides(const TileJob_V2_0& job, const char* name, uint64_t largest_stride) {
  for (const Shape_V2_0* storage : {&job.inputs[0].pitch, &job.outputs[0].pitch}) {
    const RecordExtents pitch = FourEntries(storage->dims, 1);
    bool is_reached = storage->dims.size() <= pitch.size();
    uint64_t stride = 1;
    for (size_t d = 3; is_reached && d > 0; --d) {
      stride *= pitch[d];
      is_reached = stride <= largest_stride;
    }
    if (is_reached) continue;
    ZELK_LOG(ERROR) << name << "::GenKernels: no kernel reaches across a pitch of "
                    << storage->DebugStr();
    return false;
  }
  return true;
}

bool HasInputTile(const std::vector<ShapeOffset>& inputs, const char* name) {
  if (!inputs.empty()) return true;
  ZELK_LOG(ERROR) << name << "::GetOutputShapeOffset: there is no input tile";
  return false;
}

}  // namespace brivon::zelk::ops
