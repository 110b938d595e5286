// Support checks and planning; kernel generation is in binary_generation.cpp.
#include "ops/template/binary_operator.h"

#include <algorithm>

#include "framework/custom_options.h"
#include "framework/log.h"
#include "framework/tile_geometry.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {
namespace {

// Nothing but the log reads these.
void LogStrideOptions(const char* name, const nlohmann::json& options) {
  if (!IsLogEnabled(OPLogSeverity::DEBUG)) return;
  std::vector<std::pair<std::string, int>> strides;
  for (const char* input : {"input1_stride", "input2_stride"}) {
    for (int k = 0; k < 4; ++k) strides.emplace_back(input + std::to_string(k), 0);
  }
  for (auto& [key, value] : strides) {
    if (!GetCustOpt(options, key, value)) continue;
    ZELK_LOG(DEBUG) << "[Halide] Get Custom Option for Initialize: " << key << " = " << value;
  }
  for (const auto& [key, value] : strides) {
    ZELK_LOG(DEBUG) << "[Halide] " << name << "::_" << key << " = " << value;
  }
}

}  // namespace

bool BinaryOperatorBase::IsSupported(const BinaryOperatorTable& table, const ZelkOpInfo_V2_0& info,
                                     std::string& reason) {
  ZELK_LOG(DEBUG) << "[Halide] " << table.name << "::IsSupported: opinfo=" << info;
  reason.clear();
  BinarySupportCheck check(info, reason);
  return table.is_supported(check);
}

bool BinaryOperatorBase::IsActivationSupported(const BinaryOperatorTable& table) {
  ZELK_LOG(DEBUG) << "[Halide] " << table.name << "::IsActivationSupported:";
  return false;
}

void BinaryOperatorBase::Initialize() {
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::Initialize: opinfo=" << op_info;
  if (table_.compares) LogStrideOptions(table_.name, custom_options);
  std::array<bool, 4> repeats1, repeats2;
  broadcasts_ = HalideCommon::IsBroadcast(op_info, repeats1, repeats2);
  if (!table_.logs_values_last) return;
  for (const auto& [name, flags] : {std::pair("_input1_bc", repeats1), {"_input2_bc", repeats2}}) {
    for (size_t k = 0; k < 4; ++k) {
      ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::Initialize: " << name << "[" << k
                      << "] = " << flags[k];
    }
  }
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::Initialize: broadcast = " << broadcasts_;
}

FusionInfo_V2_0& BinaryOperatorBase::GetFusionInfo() {
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::GetFusionInfo:";
  fusion_info.type = table_.fuses && !broadcasts_ ? kTileFusion : kNoFusion;
  return fusion_info;
}

TileInfo_V2_0& BinaryOperatorBase::GetTileInfo() {
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::GetTileInfo:";
  ProposeTiles(table_.tile, table_.name, table_.input_types, op_info, broadcasts_, tile_info);
  return tile_info;
}

std::vector<Shape_V2_0> BinaryOperatorBase::GetInputShapePreferPitch(
    const std::vector<Shape_V2_0>& shapes) {
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::GetInputShapePreferPitch:";
  return shapes;
}

std::vector<ShapeOffset> BinaryOperatorBase::GetOutputShapeOffset(
    const std::vector<ShapeOffset>& inputs) {
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::GetOutputShapeOffset:";
  bool is_whole = inputs.size() <= op_info.inputs.size();
  for (size_t i = 0; i < inputs.size(); ++i) {
    ZELK_LOG(DEBUG) << "[Halide] Input Shape" << inputs[i].first;
    ZELK_LOG(DEBUG) << "[Halide] Input Offset" << inputs[i].second;
    is_whole = is_whole && inputs[i].first.dims == op_info.inputs[i].shape.dims;
  }
  if (is_whole) {
    ZELK_LOG(DEBUG) << "[Halide] NoTile";
    for (const Tensor_V2_0& output : op_info.outputs) {
      ZELK_LOG(DEBUG) << "[Halide] Output Shape " << output.shape;
    }
    return ZelkOpBase::GetOutputShapeOffset({});
  }
  const ShapeOffset result = inputs.size() < 2 ? inputs[0] : MergeTiles(inputs[0], inputs[1]);
  ZELK_LOG(DEBUG) << "[Halide] Output Shape" << result.first;
  ZELK_LOG(DEBUG) << "[Halide] Output Offset" << result.second;
  return {result};
}

ShapeOffset BinaryOperatorBase::MergeTiles(const ShapeOffset& tile1,
                                           const ShapeOffset& tile2) const {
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

bool BinaryOperatorBase::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  ZELK_LOG(DEBUG) << "[Halide] " << table_.name << "::RequestInternalMemory:";
  return true;
}

}  // namespace brivon::zelk::ops
