#include "framework/broadcast.h"

#include <algorithm>

#include "framework/operator.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {
namespace {

// Where a tile begins in its tensor. A host may leave that out while the tile lies in the memory of
// the whole tensor.
RecordExtents PositionIn(const Tensor_V2_0& tensor, const TileTensorInfo_V2_0& operand) {
  const RecordExtents position = FourEntries(operand.src_offset);
  const TileExtents tile(operand);
  const bool lies_in_tensor = tile.pitch == FourEntries(tensor.shape);
  return position == RecordExtents{} && lies_in_tensor ? tile.offset : position;
}

// Where in an input tile the output tile starts: where the input does, along a dimension in which
// both were cut alike.
RecordExtents OutputStart(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, size_t input) {
  const TileExtents tile(job.inputs[input]), output(job.outputs[0]);
  RecordExtents start{};
  for (size_t d = 0; d < 4; ++d) {
    if (tile.shape[d] <= output.shape[d]) continue;
    start[d] = PositionIn(info.outputs[0], job.outputs[0])[d] -
               PositionIn(info.inputs[input], job.inputs[input])[d];
  }
  return start;
}

}  // namespace

RecordExtents BroadcastShape(const std::vector<Tensor_V2_0>& inputs) {
  RecordExtents largest = {1, 1, 1, 1};
  for (const Tensor_V2_0& input : inputs) {
    const RecordExtents shape = FourEntries(input.shape);
    for (size_t d = 0; d < 4; ++d) {
      if (static_cast<int32_t>(shape[d]) > static_cast<int32_t>(largest[d])) largest[d] = shape[d];
    }
  }
  return largest;
}

bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info) {
  const RecordExtents largest = BroadcastShape(info.inputs);
  return std::any_of(info.inputs.begin(), info.inputs.end(), [&](const Tensor_V2_0& input) {
    const RecordExtents shape = FourEntries(input.shape);
    for (size_t d = 0; d < 4; ++d) {
      if (shape[d] != largest[d] && (shape[d] == 1 || largest[d] == 1)) return true;
    }
    return false;
  });
}

bool InputsHoldOutput(const Tile& tile) {
  const ZelkOpInfo_V2_0& info = tile.op.GetOpInfo();
  const RecordExtents output = TileExtents(tile.job.outputs[0]).shape;
  for (size_t i = 0; i < info.inputs.size(); ++i) {
    const RecordExtents input = TileExtents(tile.job.inputs[i]).shape;
    const RecordExtents start = OutputStart(info, tile.job, i);
    for (size_t d = 0; d < 4; ++d) {
      if (input[d] <= output[d] || start[d] <= input[d] - output[d]) continue;
      return tile.Refuse("the tile of input ", i,
                         " doesn't hold all that the output tile is made of");
    }
  }
  return true;
}

uint32_t FirstElement(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, size_t input) {
  const RecordExtents start = OutputStart(info, job, input);
  const RecordExtents pitch = TileExtents(job.inputs[input]).pitch;
  return ((start[0] * pitch[1] + start[1]) * pitch[2] + start[2]) * pitch[3] + start[3];
}

}  // namespace brivon::zelk::ops
