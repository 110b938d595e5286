// Planning: what the host learns before it asks for device work.
#include "engines/elementwise_template.h"

#include <algorithm>
#include <utility>

#include "framework/broadcast.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {
namespace {

// The search moves on from `start` only for a smaller dimension. Shapes of another rank than four
// have none to offer.
size_t SmallestDimension(const Shape_V2_0& shape, size_t start) {
  if (shape.dims.size() != 4) return 0;
  size_t smallest = start;
  for (size_t i = 0; i < 4; ++i) {
    if (static_cast<int32_t>(shape.dims[i]) < static_cast<int32_t>(shape.dims[smallest])) {
      smallest = i;
    }
  }
  return smallest;
}

// A single element, stretched along one dimension of a four-dimensional shape.
Shape_V2_0 BasicTile(const Shape_V2_0& shape, size_t whole_dimension) {
  Shape_V2_0 tile;
  tile.dims.assign(shape.dims.size(), 1);
  if (shape.dims.size() == 4) tile.dims[whole_dimension] = shape.dims[whole_dimension];
  return tile;
}

}  // namespace

void ElementwiseTemplate::Prepare() {
  is_broadcast_ = op_info.inputs.size() >= 2 && IsBroadcastOrNot(op_info);
  CustomInitialize();
}

void ElementwiseTemplate::ProposeTiles() {
  const std::vector<Tensor_V2_0>& inputs = op_info.inputs;
  const auto axis = static_cast<int32_t>(op_info.outputs[0].shape.dims.size()) - 1;
  const size_t whole = SmallestDimension(inputs[0].shape, 0);
  if (!is_broadcast_) {
    return ProposeBasicTiles(std::vector(inputs.size(), BasicTile(inputs[0].shape, whole)), axis);
  }
  // Only the largest input is cut; the others are small enough to stay whole.
  const auto largest = std::max_element(inputs.begin(), inputs.end(),
                                        [](const Tensor_V2_0& a, const Tensor_V2_0& b) {
                                          return ElementCount(a.shape) < ElementCount(b.shape);
                                        });
  std::vector<Shape_V2_0> tiles;
  for (auto input = inputs.begin(); input != inputs.end(); ++input) {
    tiles.push_back(input == largest
                        ? BasicTile(input->shape, SmallestDimension(input->shape, whole))
                        : input->shape);
  }
  ProposeBasicTiles(std::move(tiles), axis);
}

std::vector<ShapeOffset> ElementwiseTemplate::OutputTiles(const std::vector<ShapeOffset>& inputs) {
  const size_t needed = is_broadcast_ ? op_info.inputs.size() : 1;
  if (inputs.size() < needed) {
    ZELK_LOG(ERROR) << name() << "::GetOutputShapeOffset: " << inputs.size() << " input tiles for "
                    << op_info.inputs.size() << " inputs";
    return {};
  }
  if (!is_broadcast_) return {inputs.front()};

  // Along each dimension the last input that is cut there decides; one that repeats there never is.
  Shape_V2_0 shape = op_info.outputs[0].shape;
  const RecordExtents output = FourEntries(shape);
  const size_t rank = shape.dims.size();
  Offset_V2_0 offset;
  offset.offsets.assign(rank, 0);
  for (size_t i = 0; i < op_info.inputs.size(); ++i) {
    const RecordExtents input = FourEntries(op_info.inputs[i].shape);
    const RecordExtents tile = FourEntries(inputs[i].first);
    const RecordExtents tile_offset = FourEntries(inputs[i].second);
    for (size_t d = 4 - std::min<size_t>(rank, 4); d < 4; ++d) {
      if (input[d] == 1 || tile[d] == output[d]) continue;
      shape.dims[rank + d - 4] = tile[d];
      offset.offsets[rank + d - 4] = tile_offset[d];
    }
  }
  return {{shape, offset}};
}

}  // namespace brivon::zelk::ops
