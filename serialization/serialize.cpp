#include <algorithm>
#include <iterator>

#include "serialization/option_tables.h"
#include "serialization/wire.h"
#include "zelk/serializer.h"

namespace brivon::zelk::ops::flatbuf {
namespace {

using flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;

template <class Object>
uint64_t AddressOf(const Object* object) {
  return reinterpret_cast<uintptr_t>(object);
}

// Hosts count the fusion types through: 4 and 5 travel as 100 and 101, as do these themselves.
ZelkSchema::FusionType ToFusionType(int32_t value) {
  const auto& listed = ZelkSchema::EnumValuesFusionType();
  if (value >= 0 && value < static_cast<int32_t>(std::size(listed))) return listed[value];
  const auto* same = std::find_if(std::begin(listed), std::end(listed),
                                  [&](auto type) { return static_cast<int32_t>(type) == value; });
  return same != std::end(listed) ? *same : ZelkSchema::FusionType{};
}

// Dimensions and offsets travel as signed values of the same 32 bits.
auto CreateSigned(FlatBufferBuilder& builder, const std::vector<uint32_t>& values) {
  return builder.CreateVector(reinterpret_cast<const int32_t*>(values.data()), values.size());
}

Offset<ZelkSchema::Shape> Create(FlatBufferBuilder& builder, const Shape_V2_0& shape) {
  return ZelkSchema::CreateShape(builder, CreateSigned(builder, shape.dims));
}

Offset<ZelkSchema::Offset> Create(FlatBufferBuilder& builder, const Offset_V2_0& offset) {
  return ZelkSchema::CreateOffset(builder, CreateSigned(builder, offset.offsets));
}

Offset<ZelkSchema::ShapeOffsetPair> Create(FlatBufferBuilder& builder, const ShapeOffset& pair) {
  const auto shape = Create(builder, pair.first);
  const auto offset = Create(builder, pair.second);
  return ZelkSchema::CreateShapeOffsetPair(builder, shape, offset);
}

Offset<ZelkSchema::PadInfo> Create(FlatBufferBuilder& builder, const PadInfo_V2_0& info) {
  return ZelkSchema::CreatePadInfo(builder, CreatePads(builder, info.pad_size),
                                   ToListed<ZelkSchema::PadMode>(info.mode), info.constant);
}

Offset<ZelkSchema::FilterOpConfig> Create(FlatBufferBuilder& builder,
                                          const FilterOpConfig_V1_0& config) {
  return ZelkSchema::CreateFilterOpConfig(builder, config.filter_h, config.filter_w,
                                          config.stride_h, config.stride_w);
}

Offset<ZelkSchema::QuantParams> Create(FlatBufferBuilder& builder, const QuantParams_V2_0& params) {
  const auto scale = builder.CreateVector(params.scale);
  const auto zero_point = builder.CreateVector(params.zero_point);
  return ZelkSchema::CreateQuantParams(builder, params.per_channel_quant, scale, zero_point);
}

Offset<ZelkSchema::Tensor> Create(FlatBufferBuilder& builder, const Tensor_V2_0& tensor) {
  const auto shape = Create(builder, tensor.shape);
  const auto original_shape = Create(builder, tensor.original_shape);
  const auto quant_params = Create(builder, tensor.quant_params);
  return ZelkSchema::CreateTensor(
      builder, shape, ToListed<ZelkSchema::TensorDataType>(static_cast<int32_t>(tensor.type)),
      ToListed<ZelkSchema::TensorLifeTime>(tensor.lifetime), quant_params, AddressOf(tensor.data),
      static_cast<uint32_t>(tensor.data_size), original_shape, tensor.dynamic_pitch);
}

Offset<ZelkSchema::TileTensorInfo> Create(FlatBufferBuilder& builder,
                                          const TileTensorInfo_V2_0& info) {
  const auto shape = Create(builder, info.shape);
  const auto pitch = Create(builder, info.pitch);
  const auto offset = Create(builder, info.offset);
  const auto padding = Create(builder, info.padding);
  const auto src_shape = Create(builder, info.src_shape);
  const auto src_offset = Create(builder, info.src_offset);
  return ZelkSchema::CreateTileTensorInfo(builder, info.memhdl, shape, pitch, offset, padding,
                                          info.backendpad, src_shape, info.src_memhdl, src_offset,
                                          info.shapeinfo_memhdl);
}

// A missing object becomes a table without an address, which reads as a missing object again.
Offset<ZelkSchema::TiledLayerInfoBase> Create(FlatBufferBuilder& builder,
                                              const TiledLayerInfoBase* info) {
  if (!info) return ZelkSchema::CreateTiledLayerInfoBase(builder);
  return ZelkSchema::CreateTiledLayerInfoBase(builder, static_cast<uint32_t>(info->value0),
                                              info->value1, AddressOf(info));
}

Offset<ZelkSchema::OpRegistry> Create(FlatBufferBuilder& builder, const OpListEntry& entry) {
  const auto& [opcode, name, version] = entry;
  const auto wire_name = builder.CreateString(name);
  const auto wire_version = builder.CreateString(version);
  return ZelkSchema::CreateOpRegistry(builder, opcode, wire_name, wire_version);
}

template <class Element>
auto CreateAll(FlatBufferBuilder& builder, const std::vector<Element>& elements) {
  return CreateTables(builder, elements,
                      [&](const Element& element) { return Create(builder, element); });
}

}  // namespace

// A builder of its own for every buffer: nothing of an earlier one can reach the bytes.
template <class CreateRoot>
unsigned char* ZelkOpSerializer::Finish(CreateRoot create_root) {
  FlatBufferBuilder builder;
  builder.Finish(create_root(builder));
  const unsigned char* bytes = builder.GetBufferPointer();  // a small part of the builder's storage
  const auto buffer =
      std::make_shared<std::vector<unsigned char>>(bytes, bytes + builder.GetSize());
  kept_.push_back(buffer);
  return buffer->data();
}

unsigned char* ZelkOpSerializer::SerializeTileInfo(const TileInfo_V2_0& info) {
  return Finish([&](FlatBufferBuilder& builder) {
    const auto shapes = CreateAll(builder, info.basic_tile_shape);
    const auto backward_shapes = CreateAll(builder, info.basic_tile_shape_backward);
    const auto filter_config = Create(builder, info.filter_cfg);
    const auto padinfo = Create(builder, info.padinfo);
    return ZelkSchema::CreateTileInfo(
        builder, ToListed<ZelkSchema::TileType>(info.type),
        ToListed<ZelkSchema::DataFormat>(info.data_format), filter_config,
        static_cast<int8_t>(info.tile_axis), info.need_bepad, info.io_shift, info.fixed_tile,
        shapes, backward_shapes, padinfo,
        ToListed<ZelkSchema::UniTilingStatus>(info.uni_tiling_status));
  });
}

unsigned char* ZelkOpSerializer::SerializeFusionInfo(const FusionInfo_V2_0& info) {
  return Finish([&](FlatBufferBuilder& builder) {
    return ZelkSchema::CreateFusionInfo(builder, ToFusionType(info.type), info.io_to_l1,
                                        info.const_to_l1);
  });
}

unsigned char* ZelkOpSerializer::SerializeZelkOpInfo(const ZelkOpInfo_V2_0& info) {
  return Finish([&](FlatBufferBuilder& builder) {
    const auto inputs = CreateAll(builder, info.inputs);
    const auto outputs = CreateAll(builder, info.outputs);
    const auto tiled_layer_info = CreateAll(builder, info.tiled_layer_info);
    const auto custom_opname = builder.CreateString(info.custom_opname);
    const EncodedOptions option = EncodeOptions(builder, info.option);
    return ZelkSchema::CreateZelkOpInfo(builder, info.opcode, custom_opname, inputs, outputs,
                                        option.tag, option.table, AddressOf(info.custom_option),
                                        info.custom_option_size, info.reserved_u64,
                                        tiled_layer_info);
  });
}

unsigned char* ZelkOpSerializer::SerializeOpenCLInfo(const OpenCLInfo_V2_0& info) {
  return Finish([&](FlatBufferBuilder& builder) {
    return ZelkSchema::CreateOpenCLInfo(builder, AddressOf(&info.context), AddressOf(&info.device),
                                        AddressOf(&info.command_queue), AddressOf(&info.batch));
  });
}

unsigned char* ZelkOpSerializer::SerializeShapes(const std::vector<Shape_V2_0>& shapes) {
  return Finish([&](FlatBufferBuilder& builder) {
    return ZelkSchema::CreateShapes(builder, CreateAll(builder, shapes));
  });
}

unsigned char* ZelkOpSerializer::SerializeShapeOffsets(const std::vector<ShapeOffset>& pairs) {
  return Finish([&](FlatBufferBuilder& builder) {
    return ZelkSchema::CreateShapeOffsets(builder, CreateAll(builder, pairs));
  });
}

unsigned char* ZelkOpSerializer::SerializeTileJob(const TileJob_V2_0& job) {
  return Finish([&](FlatBufferBuilder& builder) {
    const auto inputs = CreateAll(builder, job.inputs);
    const auto outputs = CreateAll(builder, job.outputs);
    const auto tile_id = builder.CreateVector(job.vec_tile_id);
    const auto tile_cnt = builder.CreateVector(job.vec_tile_cnt);
    return ZelkSchema::CreateTileJob(builder, inputs, outputs, tile_id, tile_cnt,
                                     static_cast<int8_t>(job.tile_direction));
  });
}

unsigned char* ZelkOpSerializer::SerializeTiledLayerInfos(
    std::vector<std::unique_ptr<TiledLayerInfoBase>> infos) {
  return Finish([&](FlatBufferBuilder& builder) {
    const auto tables =
        CreateTables(builder, infos, [&](const auto& info) { return Create(builder, info.get()); });
    for (auto& info : infos) info.release();
    return ZelkSchema::CreateTiledLayerInfos(builder, tables);
  });
}

unsigned char* ZelkOpSerializer::SerializeOpList(std::vector<OpListEntry> entries) {
  return Finish([&](FlatBufferBuilder& builder) {
    return ZelkSchema::CreateOpList(builder, CreateAll(builder, entries));
  });
}

}  // namespace brivon::zelk::ops::flatbuf
