// Planning; kernel generation is in binary_generation.cpp.
#include "engines/binary_operator.h"

#include <algorithm>

#include "engines/halide_common.h"
#include "framework/custom_options.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {

// Nothing but the log reads these options, which only custom operators have.
void BinaryOperator::ShowStrideOptions() const {
  FourValues strides[2]{};
  for (size_t i = 0; i < 8; ++i) {
    const std::string key = TextOf("input", i / 4 + 1, "_stride", i % 4);
    int32_t& stride = strides[i / 4][i % 4];
    if (!GetCustOpt(custom_options, key, stride)) continue;
    log("[Halide] Get Custom Option for Initialize: ", {{(key + " = ").c_str(), stride}});
  }
  log("<name>::", {{"_input1_stride<i> = ", strides[0]}, {"_input2_stride<i> = ", strides[1]}});
}

void BinaryOperator::Prepare() {
  if (table().compares && log.is_on()) ShowStrideOptions();
  broadcasts_ = HalideCommon::IsBroadcast(op_info, repeats_[0], repeats_[1]);
  if (!table().logs_values_last) return;
  log({{"_input1_bc[<i>] = ", repeats_[0]},
       {"_input2_bc[<i>] = ", repeats_[1]},
       {"broadcast = ", broadcasts_}});
}

void BinaryOperator::ProposeFusion() {
  fusion_info.type = table().fuses && !broadcasts_ ? kTileFusion : kNoFusion;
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

  RecordExtents shape = FourEntries(tile1.first);
  RecordExtents offset = FourEntries(tile1.second);
  const RecordExtents shape2 = FourEntries(tile2.first);
  const RecordExtents offset2 = FourEntries(tile2.second);
  for (size_t d = 0; d < 4; ++d) {
    const auto size1 = static_cast<int32_t>(shape[d]), size2 = static_cast<int32_t>(shape2[d]);
    // Where input 0 repeats, only input 1 knows which part of the output this is.
    const bool follows_tile2 =
        is_one_shape ? repeats_[0][3 - d] : size1 < size2 || (size1 == size2 && offset[d] == 0);
    if (!follows_tile2) continue;
    shape[d] = shape2[d];
    offset[d] = offset2[d];
  }
  ShapeOffset result;
  result.first.dims.assign(shape.end() - rank, shape.end());
  result.second.offsets.assign(offset.end() - rank, offset.end());
  return result;
}

}  // namespace brivon::zelk::ops
