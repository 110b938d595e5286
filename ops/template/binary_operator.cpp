// Planning; kernel generation is in binary_generation.cpp.
#include "ops/template/binary_operator.h"

#include <algorithm>

#include "framework/extents.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {

void BinaryOperator::Prepare() {
  if (table().compares) {
    // The log shows options that only a custom operator could have.
    constexpr FourValues kNone{};
    log("<name>::", {{"_input1_stride<i> = ", kNone}, {"_input2_stride<i> = ", kNone}});
  }
  std::array<bool, 4> repeats1, repeats2;
  broadcasts_ = HalideCommon::IsBroadcast(op_info, repeats1, repeats2);
  fusion_info.type = table().fuses && !broadcasts_ ? kTileFusion : kNoFusion;
  if (!table().logs_values_last) return;
  log({{"_input1_bc[<i>] = ", repeats1},
       {"_input2_bc[<i>] = ", repeats2},
       {"broadcast = ", broadcasts_}});
}

void BinaryOperator::ProposeTiles() {
  ops::ProposeTiles(table().tile, op_info.inputs, broadcasts_, log, tile_info);
}

std::vector<ShapeOffset> BinaryOperator::OutputTiles(const std::vector<ShapeOffset>& inputs) {
  bool is_whole = inputs.size() <= op_info.inputs.size();
  for (size_t i = 0; i < inputs.size(); ++i) {
    log("[Halide] Input ", {{"Shape", inputs[i].first}, {"Offset", inputs[i].second}});
    is_whole = is_whole && inputs[i].first.dims == op_info.inputs[i].shape.dims;
  }
  if (is_whole) {
    log("[Halide] ", {"NoTile", {"Output Shape ", op_info.outputs[0].shape}});
    return Operator::OutputTiles({});
  }
  const ShapeOffset result = inputs.size() < 2 ? inputs[0] : MergeTiles(inputs[0], inputs[1]);
  log("[Halide] Output ", {{"Shape", result.first}, {"Offset", result.second}});
  return {result};
}

ShapeOffset BinaryOperator::MergeTiles(const ShapeOffset& tile1, const ShapeOffset& tile2) const {
  const size_t rank =
      std::min<size_t>(std::max(tile1.first.dims.size(), tile2.first.dims.size()), 4);
  const bool is_one_shape = tile1.first.dims == tile2.first.dims;
  std::array<bool, 4> repeats1, repeats2;
  HalideCommon::IsBroadcast(op_info, repeats1, repeats2);

  Shape_V2_0 shape = FourDimensional(tile1.first);
  Offset_V2_0 offset = FourDimensional(tile1.second);
  const Shape_V2_0 shape2 = FourDimensional(tile2.first);
  const Offset_V2_0 offset2 = FourDimensional(tile2.second);
  for (size_t d = 0; d < 4; ++d) {
    const auto size1 = static_cast<int32_t>(shape.dims[d]);
    const auto size2 = static_cast<int32_t>(shape2.dims[d]);
    // Where input 0 repeats, only input 1 knows which part of the output this is.
    const bool follows_tile2 = is_one_shape
                                   ? repeats1[3 - d]
                                   : size1 < size2 || (size1 == size2 && offset.offsets[d] == 0);
    if (!follows_tile2) continue;
    shape.dims[d] = shape2.dims[d];
    offset.offsets[d] = offset2.offsets[d];
  }
  const auto missing = static_cast<std::ptrdiff_t>(4 - rank);
  shape.dims.erase(shape.dims.begin(), shape.dims.begin() + missing);
  offset.offsets.erase(offset.offsets.begin(), offset.offsets.begin() + missing);
  return {shape, offset};
}

}  // namespace brivon::zelk::ops
