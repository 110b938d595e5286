#include "framework/broadcast.h"

#include <algorithm>

#include "framework/extents.h"
#include "framework/log.h"

namespace brivon::zelk::ops {
namespace {

// Where a tile begins in its tensor. A host may leave that out while the tile lies in the memory of
// the whole tensor.
RecordExtents PositionIn(const Tensor_V2_0& tensor, const TileTensorInfo_V2_0& operand) {
  const RecordExtents position = FourEntries(operand.src_offset.offsets, 0);
  const TileExtents tile(operand);
  const bool lies_in_tensor = tile.pitch == FourEntries(tensor.shape.dims, 1);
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

Shape_V2_0 BroadcastShape(const std::vector<Tensor_V2_0>& inputs) {
  Shape_V2_0 largest = FourDimensional(Shape_V2_0{});
  for (const Tensor_V2_0& input : inputs) {
    const Shape_V2_0 shape = FourDimensional(input.shape);
    for (size_t i = 0; i < 4; ++i) {
      if (static_cast<int32_t>(shape.dims[i]) > static_cast<int32_t>(largest.dims[i])) {
        largest.dims[i] = shape.dims[i];
      }
    }
  }
  return largest;
}

bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info) {
  const Shape_V2_0 largest = BroadcastShape(info.inputs);
  return std::any_of(info.inputs.begin(), info.inputs.end(), [&](const Tensor_V2_0& input) {
    const Shape_V2_0 shape = FourDimensional(input.shape);
    for (size_t i = 0; i < 4; ++i) {
      const bool differs = shape.dims[i] != largest.dims[i];
      if (differs && (shape.dims[i] == 1 || largest.dims[i] == 1)) return true;
    }
    return false;
  });
}

bool HoldOutput(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, std::string_view name) {
  const RecordExtents output = TileExtents(job.outputs[0]).shape;
  for (size_t i = 0; i < info.inputs.size(); ++i) {
    const RecordExtents input = TileExtents(job.inputs[i]).shape;
    const RecordExtents start = OutputStart(info, job, i);
    for (size_t d = 0; d < 4; ++d) {
      if (input[d] <= output[d] || start[d] <= input[d] - output[d]) continue;
      ZELK_LOG(ERROR) << name << ": the tile of input " << i
                      << " doesn't hold all that the output tile is made of";
      return false;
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
