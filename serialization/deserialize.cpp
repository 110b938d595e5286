#include <utility>

#include "framework/log.h"
#include "serialization/option_tables.h"
#include "serialization/wire.h"
#include "zelk/serializer.h"

namespace brivon::zelk::ops::flatbuf {
namespace {

// Tells whether a part of a buffer is there, and reports one that isn't.
struct PartCheck {
  const char* function;

  bool operator()(const char* path, const void* part) const {
    if (part) [[likely]]
      return true;
    return Report(function, path);
  }

 private:
  [[gnu::cold, gnu::noinline]] static bool Report(const char* function, const char* path) {
    PrintLine("ERROR: ZELKOpSerializer::", function, ": pointer to ", path,
              " is nullptr. Return object from default constructor.");
    return false;
  }
};

template <class Table>
const Table* Root(const unsigned char* buffer) {
  return buffer ? flatbuffers::GetRoot<Table>(buffer) : nullptr;
}

template <class Object>
Object* AtAddress(uint64_t address) {
  return reinterpret_cast<Object*>(static_cast<uintptr_t>(address));
}

void ReadPadInfo(const ZelkSchema::PadInfo& from, PadInfo_V2_0& to) {
  ReadPads(from.pad_size(), to.pad_size);
  to.mode = static_cast<int32_t>(from.mode());
  to.constant = from.constant();
}

std::vector<Shape_V2_0> ReadShapes(const TableVector<ZelkSchema::Shape>& from) {
  std::vector<Shape_V2_0> shapes(from.size());
  for (flatbuffers::uoffset_t i = 0; i < from.size(); ++i)
    ReadVector(OrEmpty(TableAt(from, i)).dims(), shapes[i].dims);
  return shapes;
}

void Read(const ZelkSchema::Tensor* tensor, Tensor_V2_0& to) {
  constexpr PartCheck has{"operator()"};
  if (!has("tensor", tensor)) return;
  const ZelkSchema::QuantParams* quant_params = tensor->quant_params();
  if (!has("tensor->quant_params()", quant_params) ||
      !has("tensor->quant_params()->scale()", quant_params->scale()) ||
      !has("tensor->quant_params()->zero_point()", quant_params->zero_point()) ||
      !has("tensor->shape()", tensor->shape()))
    return;
  ReadVector(tensor->shape()->dims(), to.shape.dims);
  to.type = static_cast<TensorDataType>(tensor->type());
  to.lifetime = static_cast<int32_t>(tensor->lifetime());
  to.quant_params.per_channel_quant = quant_params->per_channel_quant();
  ReadVector(quant_params->scale(), to.quant_params.scale);
  ReadVector(quant_params->zero_point(), to.quant_params.zero_point);
  to.data = AtAddress<const void>(tensor->data());
  to.data_size = tensor->data_size();
  if (const ZelkSchema::Shape* original_shape = tensor->original_shape()) {
    if (!has("tensor->original_shape()->dims()", original_shape->dims())) return;
    ReadVector(original_shape->dims(), to.original_shape.dims);
  }
  to.dynamic_pitch = tensor->dynamic_pitch();
}

// Gives every field its default; the lists keep their storage for the next tile.
void Reset(TileTensorInfo_V2_0& info) {
  info.memhdl = info.src_memhdl = info.shapeinfo_memhdl = 0;
  info.backendpad = false;
  info.padding.mode = info.padding.constant = 0;
  info.padding.pad_size.clear();
  for (auto* list : {&info.shape.dims, &info.pitch.dims, &info.src_shape.dims, &info.offset.offsets,
                     &info.src_offset.offsets})
    list->clear();
}

void Read(const ZelkSchema::TileTensorInfo* info, TileTensorInfo_V2_0& to) {
  constexpr PartCheck has{"operator()"};
  const auto read_shape = [&](const char* path, const char* dims_path,
                              const ZelkSchema::Shape* from, Shape_V2_0& shape) {
    if (!has(path, from) || !has(dims_path, from->dims())) return false;
    ReadVector(from->dims(), shape.dims);
    return true;
  };
  const auto read_offset = [&](const char* path, const char* offsets_path,
                               const ZelkSchema::Offset* from, Offset_V2_0& offset) {
    if (!has(path, from) || !has(offsets_path, from->offsets())) return false;
    ReadVector(from->offsets(), offset.offsets);
    return true;
  };

  Reset(to);
  if (!has("flatInfo", info)) return;
  to.memhdl = info->memhdl();
  if (!read_shape("flatInfo->shape()", "flatInfo->shape()->dims()", info->shape(), to.shape) ||
      !read_shape("flatInfo->pitch()", "flatInfo->pitch()->dims()", info->pitch(), to.pitch) ||
      !read_offset("flatInfo->offset()", "flatInfo->offset()->offsets()", info->offset(),
                   to.offset))
    return;
  const ZelkSchema::PadInfo* padding = info->padding();
  if (!has("flatPadding", padding) || !has("flatPadding->pad_size()", padding->pad_size())) return;
  ReadPadInfo(*padding, to.padding);
  to.backendpad = info->backendpad();
  if (!read_shape("flatInfo->src_shape()", "flatInfo->src_shape()->dims()", info->src_shape(),
                  to.src_shape))
    return;
  to.src_memhdl = info->src_memhdl();
  if (!read_offset("flatInfo->src_offset()", "flatInfo->src_offset()->offsets()",
                   info->src_offset(), to.src_offset))
    return;
  to.shapeinfo_memhdl = info->shapeinfo_memhdl();
}

// Every element is read on its own: one that lacks a part doesn't stop the others.
template <class Table, class Record>
void ReadAll(const TableVector<Table>& from, std::vector<Record>& to) {
  to.resize(from.size());
  for (flatbuffers::uoffset_t i = 0; i < from.size(); ++i) Read(TableAt(from, i), to[i]);
}

// The host's object with the buffer's values written into it, or null.
TiledLayerInfoBase* UpdateObject(const ZelkSchema::TiledLayerInfoBase& from) {
  auto* object = AtAddress<TiledLayerInfoBase>(from.object());
  if (!object) return nullptr;
  object->value0 = static_cast<int32_t>(from.value0());
  object->value1 = from.value1();
  return object;
}

// Takes a reference of its own on the handle inside the caller's wrapper object. Without one the
// handle is left out: releasing it later would take the caller's.
template <class Wrapper>
bool Retain(const char* part, uint64_t address, Wrapper& to) {
  using Handle = typename Wrapper::cl_type;
  const Handle handle = address ? (*AtAddress<const Wrapper>(address))() : nullptr;
  const cl_int status = handle ? cl::detail::ReferenceHandler<Handle>::retain(handle) : CL_SUCCESS;
  if (status == CL_SUCCESS) {
    to = handle;
    return true;
  }
  ZELK_LOG(ERROR) << "ZELKOpSerializer::DeserializeOpenCLInfo: the " << part
                  << " can't be retained, err: " << status;
  return false;
}

}  // namespace

TileInfo_V2_0 ZelkOpSerializer::DeserializeTileInfo(unsigned char* buffer) {
  constexpr PartCheck has{"DeserializeTileInfo"};
  TileInfo_V2_0 info;
  const auto* root = Root<ZelkSchema::TileInfo>(buffer);
  if (!has("orc", root)) return info;
  info.fixed_tile = root->fixed_tile();
  info.type = static_cast<int32_t>(root->type());
  info.data_format = static_cast<int32_t>(root->data_format());
  info.uni_tiling_status = static_cast<uint8_t>(root->uni_tiling_status());
  info.io_shift = root->io_shift();
  info.need_bepad = root->need_bepad();
  info.tile_axis = root->tile_axis();

  const ZelkSchema::PadInfo* padinfo = root->padinfo();
  if (!has("decoded_pad_info", padinfo) ||
      !has("decoded_pad_info->pad_size()", padinfo->pad_size()))
    return info;
  ReadPadInfo(*padinfo, info.padinfo);

  const ZelkSchema::FilterOpConfig* filter_config = root->filter_config();
  if (!has("orc->filter_config()", filter_config) ||
      !has("orc->basic_tile_shape()", root->basic_tile_shape()) ||
      !has("orc->basic_tile_shape_backward()", root->basic_tile_shape_backward()))
    return info;
  info.filter_cfg.stride_w = filter_config->stride_w();
  info.filter_cfg.stride_h = filter_config->stride_h();
  info.filter_cfg.filter_w = filter_config->filter_w();
  info.filter_cfg.filter_h = filter_config->filter_h();
  info.basic_tile_shape = ReadShapes(*root->basic_tile_shape());
  info.basic_tile_shape_backward = ReadShapes(*root->basic_tile_shape_backward());
  return info;
}

FusionInfo_V2_0 ZelkOpSerializer::DeserializeFusionInfo(unsigned char* buffer) {
  constexpr PartCheck has{"DeserializeFusionInfo"};
  FusionInfo_V2_0 info;
  const auto* root = Root<ZelkSchema::FusionInfo>(buffer);
  if (!has("orc", root)) return info;
  info.type = static_cast<int32_t>(root->type());
  info.io_to_l1 = root->io_to_l1();
  info.const_to_l1 = root->const_to_l1();
  return info;
}

ZelkOpInfo_V2_0 ZelkOpSerializer::DeserializeZelkOpInfo(unsigned char* buffer) {
  constexpr PartCheck has{"DeserializeZelkOpInfo"};
  ZelkOpInfo_V2_0 info;
  const auto* root = Root<ZelkSchema::ZelkOpInfo>(buffer);
  if (!has("orc", root)) return info;
  info.opcode = root->opcode();
  if (!has("orc->custom_opname()", root->custom_opname()) ||
      !has("orc->inputs()", root->inputs()) || !has("orc->outputs()", root->outputs()))
    return info;
  info.custom_opname = root->custom_opname()->str();
  ReadAll(*root->inputs(), info.inputs);
  ReadAll(*root->outputs(), info.outputs);

  const auto* tiled_layer_info = root->tiled_layer_info();
  if (!has("orc->tiled_layer_info()", tiled_layer_info)) return info;
  if (const auto option = DecodeOptions(*root)) {
    info.option = option.get();
    kept_.push_back(option);
  }
  info.custom_option = AtAddress<const char>(root->custom_option());
  info.custom_option_size = root->custom_option_size();
  info.reserved_u64 = root->reserved_u64();
  for (flatbuffers::uoffset_t i = 0; i < tiled_layer_info->size(); ++i)
    info.tiled_layer_info.push_back(UpdateObject(OrEmpty(TableAt(*tiled_layer_info, i))));
  return info;
}

OpenCLInfo_V2_0 ZelkOpSerializer::DeserializeOpenCLInfo(unsigned char* buffer) {
  OpenCLInfo_V2_0 info;
  DeserializeOpenCLInfo(buffer, info);
  return info;
}

bool ZelkOpSerializer::DeserializeOpenCLInfo(unsigned char* buffer, OpenCLInfo_V2_0& info) {
  constexpr PartCheck has{"DeserializeOpenCLInfo"};
  info = {};
  const auto* root = Root<ZelkSchema::OpenCLInfo>(buffer);
  return has("orc", root) && Retain("context", root->context(), info.context) &&
         Retain("command queue", root->command_queue(), info.command_queue) &&
         Retain("device", root->device(), info.device) &&
         Retain("batch", root->batch(), info.batch);
}

std::vector<Shape_V2_0> ZelkOpSerializer::DeserializeShapes(unsigned char* buffer) {
  constexpr PartCheck has{"DeserializeShapes"};
  const auto* root = Root<ZelkSchema::Shapes>(buffer);
  if (!has("orc", root) || !has("orc->shapes()", root->shapes())) return {};
  std::vector<Shape_V2_0> shapes(root->shapes()->size());
  for (flatbuffers::uoffset_t i = 0; i < shapes.size(); ++i) {
    const auto* dims = OrEmpty(TableAt(*root->shapes(), i)).dims();
    if (!has("orc->shapes()->Get(shapeIdx)->dims()", dims)) break;
    ReadVector(dims, shapes[i].dims);
  }
  return shapes;
}

std::vector<ShapeOffset> ZelkOpSerializer::DeserializeShapeOffsets(unsigned char* buffer) {
  constexpr PartCheck has{"DeserializeShapeOffsets"};
  const auto* root = Root<ZelkSchema::ShapeOffsets>(buffer);
  if (!has("orc", root) || !has("orc->shapeoffsets()", root->shapeoffsets())) return {};
  std::vector<ShapeOffset> pairs(root->shapeoffsets()->size());
  for (flatbuffers::uoffset_t i = 0; i < pairs.size(); ++i) {
    const ZelkSchema::ShapeOffsetPair& pair = OrEmpty(TableAt(*root->shapeoffsets(), i));
    const ZelkSchema::Shape* shape = pair.shape();
    const ZelkSchema::Offset* offset = pair.offset();
    if (!has("orc->shapeoffsets()->Get(i)->shape()", shape) ||
        !has("orc->shapeoffsets()->Get(i)->shape()->dims()", shape->dims()) ||
        !has("orc->shapeoffsets()->Get(i)->offset()", offset) ||
        !has("orc->shapeoffsets()->Get(i)->offset()->offsets()", offset->offsets()))
      break;
    ReadVector(shape->dims(), pairs[i].first.dims);
    ReadVector(offset->offsets(), pairs[i].second.offsets);
  }
  return pairs;
}

TileJob_V2_0 ZelkOpSerializer::DeserializeTileJob(unsigned char* buffer) {
  TileJob_V2_0 job;
  DeserializeTileJob(buffer, job);
  return job;
}

void ZelkOpSerializer::DeserializeTileJob(unsigned char* buffer, TileJob_V2_0& job) {
  constexpr PartCheck has{"DeserializeTileJob"};
  TileJob_V2_0 storage = std::exchange(job, {});  // each list returns when its turn comes
  const auto* root = Root<ZelkSchema::TileJob>(buffer);
  if (!has("orc", root) || !has("orc->inputs()", root->inputs())) return;
  job.inputs.swap(storage.inputs);
  ReadAll(*root->inputs(), job.inputs);
  if (!has("orc->outputs()", root->outputs())) return;
  job.outputs.swap(storage.outputs);
  ReadAll(*root->outputs(), job.outputs);
  if (!has("orc->vec_tile_id()", root->vec_tile_id())) return;
  job.vec_tile_id.swap(storage.vec_tile_id);
  ReadVector(root->vec_tile_id(), job.vec_tile_id);
  if (!has("orc->vec_tile_cnt()", root->vec_tile_cnt())) return;
  job.vec_tile_cnt.swap(storage.vec_tile_cnt);
  ReadVector(root->vec_tile_cnt(), job.vec_tile_cnt);
  job.tile_direction = root->tile_direction();
}

std::vector<std::unique_ptr<TiledLayerInfoBase>> ZelkOpSerializer::DeserializeTiledLayerInfos(
    unsigned char* buffer) {
  constexpr PartCheck has{"DeserializeTiledLayerInfos"};
  const auto* root = Root<ZelkSchema::TiledLayerInfos>(buffer);
  if (!has("orc", root) || !has("orc->tiled_layer_infos()", root->tiled_layer_infos())) return {};
  std::vector<std::unique_ptr<TiledLayerInfoBase>> infos(root->tiled_layer_infos()->size());
  for (flatbuffers::uoffset_t i = 0; i < infos.size(); ++i)
    infos[i].reset(UpdateObject(OrEmpty(TableAt(*root->tiled_layer_infos(), i))));
  return infos;
}

std::vector<OpListEntry> ZelkOpSerializer::DeserializeOpList(unsigned char* buffer) {
  constexpr PartCheck has{"DeserializeOpList"};
  const auto* root = Root<ZelkSchema::OpList>(buffer);
  if (!has("orc", root) || !has("orc->list()", root->list())) return {};
  std::vector<OpListEntry> entries(root->list()->size());
  for (flatbuffers::uoffset_t i = 0; i < entries.size(); ++i) {
    const ZelkSchema::OpRegistry& entry = OrEmpty(TableAt(*root->list(), i));
    if (!has("orc->list()->Get(i)->custom_op_name()", entry.custom_op_name()) ||
        !has("orc->list()->Get(i)->op_version()", entry.op_version()))
      break;
    entries[i] = {entry.opcode(), entry.custom_op_name()->str(), entry.op_version()->str()};
  }
  return entries;
}

}  // namespace brivon::zelk::ops::flatbuf
