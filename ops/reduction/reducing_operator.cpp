#include "ops/reduction/reducing_operator.h"

#include <utility>

#include "framework/extents.h"
#include "framework/log.h"
#include "framework/old_launch.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {

bool IsReached(const TileJob_V2_0& job, uint64_t largest_stride, const char* name) {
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

bool ReducingOperator::IsServed(const TileJob_V2_0& job, uint64_t largest_stride) const {
  return IsServed() && HasOperandCount(job, 1, 1, name_) && HasExtents(job.inputs[0], name_) &&
         HasExtents(job.outputs[0], name_) && IsReached(job, largest_stride, name_);
}

bool ReducingOperator::RequestResultMemory(uint64_t size, const char* memory_name,
                                           uint64_t& handle) {
  if (!std::in_range<int32_t>(size)) {
    ZELK_LOG(ERROR) << name_ << "::RequestInternalMemory: " << memory_name << " is too large";
    return false;
  }
  handle = RequestMemory(static_cast<int32_t>(size), kL1Memory, 0, true, memory_name);
  return true;
}

}  // namespace brivon::zelk::ops
