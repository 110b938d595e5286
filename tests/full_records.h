// Records in which every field that travels differs from its default.
#pragma once

#include <vector>

#include "framework/log.h"
#include "zelk/records.h"

namespace brivon::zelk::ops::test {

// Takes the list by value so that it can move into the record. The inner braces build the record's
// vector member and the outer ones the record, which must therefore be an aggregate that starts
// with that vector.
template <class Record>
Record Dims(std::vector<uint32_t> values) {
  return {{std::move(values)}};
}

// Pointers to the two instances of the template. Their parameter type is fixed, so a braced list
// such as {1, 3} converts to the vector at the call.
inline const auto Shape = Dims<Shape_V2_0>;
inline const auto Offset = Dims<Offset_V2_0>;

inline Tensor_V2_0 FullTensor() {
  // Static, since the returned tensor keeps a pointer to it. Its 12 bytes are what a shape of {1,
  // 3} needs with 4 bytes per Int32.
  static const char data[12] = {};
  Tensor_V2_0 tensor;
  tensor.shape = Shape({1, 3});
  tensor.type = TensorDataType::Int32;
  tensor.lifetime = kConstantLifetime;
  tensor.quant_params.per_channel_quant = true;
  tensor.quant_params.scale = {0.5f, 0.25f};
  tensor.quant_params.zero_point = {-7, 9};
  tensor.data = data;
  tensor.data_size = sizeof(data);
  tensor.original_shape = Shape({kDynamicDimension, 3});
  tensor.dynamic_pitch = true;
  return tensor;
}

// The caller chooses the handle, so that the operands of one job stay distinguishable, as 1, 2 and
// 3 do in FullJob.
inline TileTensorInfo_V2_0 FullOperand(uint64_t memhdl) {
  TileTensorInfo_V2_0 operand;
  operand.memhdl = memhdl;
  operand.shape = Shape({1, 2, 3, 4});
  operand.pitch = Shape({5, 6});
  operand.offset = Offset({7});
  operand.padding.pad_size = {{1, -2}, {0, 0}};
  operand.padding.mode = 3;
  operand.padding.constant = -4;
  operand.backendpad = true;
  operand.src_shape = Shape({8, 9});
  // Fills the upper 32 bits too, so a handle cut to half its width would not compare equal.
  operand.src_memhdl = 0xAABBCCDDEEFF0011;
  operand.src_offset = Offset({10, 11});
  operand.shapeinfo_memhdl = 12;
  return operand;
}

inline TileJob_V2_0 FullJob() {
  TileJob_V2_0 job;
  job.inputs = {FullOperand(1), FullOperand(2)};
  job.outputs = {FullOperand(3)};
  job.vec_tile_id = {1, 2};
  job.vec_tile_cnt = {3, 4};
  job.tile_direction = 5;
  return job;
}

inline TileInfo_V2_0 FullTileInfo() {
  TileInfo_V2_0 info;
  info.type = 2;
  info.data_format = 1;
  info.filter_cfg = {2, 3, 4, 5};
  info.tile_axis = 3;
  // One list is empty between filled ones, so the number of shapes and the length of each have to
  // travel separately.
  info.basic_tile_shape = {Shape({1, 2}), Shape({})};
  info.basic_tile_shape_backward = {Shape({3})};
  info.need_bepad = true;
  info.padinfo.pad_size = {{1, 2}};
  info.padinfo.mode = 6;
  info.padinfo.constant = 7;
  // More than one byte can hold, unlike the small numbers around it.
  info.io_shift = 300;
  info.fixed_tile = true;
  info.uni_tiling_status = 3;
  return info;
}

}  // namespace brivon::zelk::ops::test
