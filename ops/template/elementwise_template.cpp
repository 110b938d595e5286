// Planning: what the host learns before it asks for device work.
#include "ops/template/elementwise_template.h"

#include <algorithm>

#include "framework/tile_geometry.h"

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

ElementwiseTemplate::ElementwiseTemplate(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                                         const char* kernel_name, SupportFunction is_supported)
    : ZelkOpBase(info, std::move(delegate)),
      kernel_name_(kernel_name),
      is_broadcast_(info.inputs.size() >= 2 && IsBroadcastOrNot(info)),
      is_supported_(is_supported(info, refusal_)) {}

void ElementwiseTemplate::Initialize() {
  ZELK_LOG(DEBUG) << op_info.custom_opname << "::Initialize: " << op_info;
  if (is_supported_) CustomInitialize();
}

void ElementwiseTemplate::Refuse(std::string reason) {
  refusal_ = std::move(reason);
  is_supported_ = false;
}

FusionInfo_V2_0& ElementwiseTemplate::GetFusionInfo() {
  fusion_info.type = kTileFusion;
  return fusion_info;
}

TileInfo_V2_0& ElementwiseTemplate::GetTileInfo() {
  const std::vector<Tensor_V2_0>& inputs = op_info.inputs;
  if (inputs.empty() || op_info.outputs.empty()) {
    ZELK_LOG(ERROR) << kernel_name_ << "::GetTileInfo: the operator has no "
                    << (inputs.empty() ? "input" : "output");
    return tile_info;
  }
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  tile_info.tile_axis = static_cast<int32_t>(op_info.outputs[0].shape.dims.size()) - 1;

  const size_t whole = SmallestDimension(inputs[0].shape, 0);
  if (!is_broadcast_) {
    tile_info.basic_tile_shape.insert(tile_info.basic_tile_shape.end(), inputs.size(),
                                      BasicTile(inputs[0].shape, whole));
    return tile_info;
  }
  // Only the largest input is cut; the others are small enough to stay whole.
  const auto largest = std::max_element(inputs.begin(), inputs.end(),
                                        [](const Tensor_V2_0& a, const Tensor_V2_0& b) {
                                          return ElementCount(a.shape) < ElementCount(b.shape);
                                        });
  for (auto input = inputs.begin(); input != inputs.end(); ++input) {
    tile_info.basic_tile_shape.push_back(
        input == largest ? BasicTile(input->shape, SmallestDimension(input->shape, whole))
                         : input->shape);
  }
  return tile_info;
}

std::vector<ShapeOffset> ElementwiseTemplate::GetOutputShapeOffset(
    const std::vector<ShapeOffset>& inputTiles) {
  const size_t needed = is_broadcast_ ? op_info.inputs.size() : 1;
  if (inputTiles.size() < needed || op_info.outputs.empty()) {
    ZELK_LOG(ERROR) << kernel_name_ << "::GetOutputShapeOffset: " << inputTiles.size()
                    << " input tiles for " << op_info.inputs.size() << " inputs and "
                    << op_info.outputs.size() << " outputs";
    return {};
  }
  if (!is_broadcast_) return {inputTiles.front()};

  // Along each dimension the last input that is cut there decides; one that repeats there never is.
  Shape_V2_0 shape = op_info.outputs[0].shape;
  const Shape_V2_0 output = FourDimensional(shape);
  const size_t rank = shape.dims.size();
  Offset_V2_0 offset;
  offset.offsets.assign(rank, 0);
  for (size_t i = 0; i < op_info.inputs.size(); ++i) {
    const Shape_V2_0 input = FourDimensional(op_info.inputs[i].shape);
    const Shape_V2_0 tile = FourDimensional(inputTiles[i].first);
    const Offset_V2_0 tile_offset = FourDimensional(inputTiles[i].second);
    for (size_t d = 4 - std::min<size_t>(rank, 4); d < 4; ++d) {
      if (input.dims[d] == 1 || tile.dims[d] == output.dims[d]) continue;
      shape.dims[rank + d - 4] = tile.dims[d];
      offset.offsets[rank + d - 4] = tile_offset.offsets[d];
    }
  }
  return {{shape, offset}};
}

}  // namespace brivon::zelk::ops
