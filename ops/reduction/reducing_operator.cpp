#include "ops/reduction/reducing_operator.h"

#include <utility>

#include "framework/log.h"
#include "framework/tile_geometry.h"

namespace brivon::zelk::ops {

bool ReducingOperator::IsServed(const TileJob_V2_0& job, uint64_t largest_stride) const {
  if (!IsServed() || !HasOperandCount(job, 1, 1, name_)) return false;
  for (const TileTensorInfo_V2_0* operand : {&job.inputs[0], &job.outputs[0]}) {
    if (!HasExtents(*operand, name_)) return false;
    const RecordExtents pitch = FourEntries(operand->pitch.dims, 1);
    bool is_reached = operand->pitch.dims.size() <= pitch.size();
    uint64_t stride = 1;
    for (size_t d = 3; is_reached && d > 0; --d) {
      stride *= pitch[d];
      is_reached = stride <= largest_stride;
    }
    if (is_reached) continue;
    ZELK_LOG(ERROR) << name_ << "::GenKernels: no kernel reaches across a pitch of "
                    << operand->pitch.DebugStr();
    return false;
  }
  return true;
}

bool ReducingOperator::HasInputTile(const std::vector<ShapeOffset>& inputs) const {
  if (!inputs.empty()) return true;
  ZELK_LOG(ERROR) << name_ << "::GetOutputShapeOffset: there is no input tile";
  return false;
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
