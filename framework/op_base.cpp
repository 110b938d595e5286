#include "zelk/op_base.h"

#include <algorithm>

#include "framework/completed_tile.h"
#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/tile_position.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

bool IsWhole(Shape_V2_0 tile, const Shape_V2_0& tensor) {
  DropAddedOnes(tile.dims, tensor.dims.size());
  return tile.dims == tensor.dims;
}

// The tiles of one side of an operator, told from those the host chose for the other side: whole
// tensors when the host's tiles are whole, otherwise the host's first tile for each. A host that
// adds outer dimensions of 1 gets them, too.
std::vector<ShapeOffset> FollowTiles(const std::vector<ShapeOffset>& given,
                                     const std::vector<Tensor_V2_0>& given_tensors,
                                     const std::vector<Tensor_V2_0>& other_tensors,
                                     bool may_be_dynamic) {
  const auto shape_of = [=](const Tensor_V2_0& tensor) -> const Shape_V2_0& {
    return may_be_dynamic ? KnownShape(tensor) : tensor.shape;
  };
  bool whole = given.size() <= given_tensors.size();
  for (size_t i = 0; whole && i < given.size(); ++i) {
    // Also by what stands in for open sizes.
    const Shape_V2_0& shape = given[i].first;
    whole = IsWhole(shape, given_tensors[i].shape) || IsWhole(shape, shape_of(given_tensors[i]));
  }
  if (!whole) return std::vector<ShapeOffset>(other_tensors.size(), given.front());
  const size_t given_rank = given.empty() ? 0 : given[0].first.dims.size();
  const bool adds_ones = !given.empty() && given_rank > shape_of(given_tensors[0]).dims.size();
  std::vector<ShapeOffset> result;
  for (const Tensor_V2_0& tensor : other_tensors) {
    std::vector<uint32_t> dims = shape_of(tensor).dims;
    const size_t rank = adds_ones ? std::max(dims.size(), given_rank) : dims.size();
    dims.insert(dims.begin(), rank - dims.size(), 1);
    result.push_back({{{dims}}, {{std::vector<uint32_t>(rank)}}});
  }
  return result;
}

// Whether every element of the output has its element in the input, which may repeat.
bool BroadcastsTo(const Shape_V2_0& input, const Shape_V2_0& output) {
  const std::vector<uint32_t>&from = input.dims, &to = output.dims;
  for (size_t back = 1; back <= from.size(); ++back) {
    const uint32_t size = from[from.size() - back];
    if (size != 1 && (back > to.size() || size != to[to.size() - back])) return false;
  }
  return true;
}

// The part of such an input that an output tile needs.
ShapeOffset InputTile(const Shape_V2_0& input, const ShapeOffset& output_tile) {
  const auto [shape, offset] = CompleteTile(output_tile);
  ShapeOffset tile(input, {});
  tile.second.offsets.assign(input.dims.size(), 0);
  for (size_t back = 1; back <= input.dims.size(); ++back) {
    const size_t d = input.dims.size() - back;
    if (input.dims[d] == 1 || back > shape.dims.size()) continue;
    tile.first.dims[d] = shape.dims[shape.dims.size() - back];
    tile.second.offsets[d] = offset.offsets[offset.offsets.size() - back];
  }
  return tile;
}

}  // namespace

ZelkOpBase::ZelkOpBase(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
    : op_info(info),
      mem_delegate(std::move(delegate)),
      kept_options_(new CustomOptions(info)),
      custom_options(*kept_options_) {
  if (info.custom_option != nullptr) op_info.custom_option = kept_options_->text.c_str();
  fusion_info.op_info = op_info;
}

ZelkOpBase::~ZelkOpBase() {
  mem_delegate.reset();
  op_info.Clear();
}

void ZelkOpBase::Destroy(ZelkOpBase* op) {
  if (op != nullptr) op->~ZelkOpBase();
}

ZelkOpInfo_V2_0 ZelkOpBase::GetGivenOpInfo() const {
  ZelkOpInfo_V2_0 info = op_info;
  info.custom_option = kept_options_->given_text;
  return info;
}

std::vector<ShapeOffset> ZelkOpBase::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) {
  return FollowTiles(inputs, op_info.inputs, op_info.outputs, may_be_dynamic);
}

std::vector<ShapeOffset> ZelkOpBase::GetInputShapeOffset(const std::vector<ShapeOffset>& outputs) {
  std::vector<ShapeOffset> inputs =
      FollowTiles(outputs, op_info.outputs, op_info.inputs, may_be_dynamic);
  if (outputs.empty() || op_info.outputs.empty()) return inputs;
  for (size_t i = 0; i < inputs.size(); ++i) {
    // The present size of a dynamic input doesn't tell what repeats.
    if (may_be_dynamic && HasDynamicShape(op_info.inputs[i])) continue;
    const Shape_V2_0& input = op_info.inputs[i].shape;
    if (BroadcastsTo(input, op_info.outputs[0].shape)) inputs[i] = InputTile(input, outputs[0]);
  }
  return inputs;
}

void ZelkOpBase::SetLayerList(const std::vector<uint32_t>& layers) {
  if (mem_delegate) mem_delegate->layer_list = layers;
}

std::string ZelkOpBase::GetJobName(const std::string& name, const TileJob_V2_0& job) const {
  std::string text = name;
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return GetJobName(text, TileIndex(job));
}

std::string ZelkOpBase::GetJobName(const std::string& name, uint32_t number) const {
  const uint32_t layer_id = mem_delegate ? mem_delegate->layer_id : 0;
  return name + "_L" + std::to_string(layer_id) + "_Q" + std::to_string(number);
}

MemoryObject ZelkOpBase::GetMemoryObject(const TileTensorInfo_V2_0& operand,
                                         unsigned long element_size) const {
  HostMemoryInterface* memory = MemoryInterface();
  if (memory == nullptr) return {};
  return memory->MapMemoryObject(operand.memhdl, StorageOffset(operand) * element_size);
}

uint64_t ZelkOpBase::RequestMemory(int size, MemoryType type, MemoryMode mode, bool use_layer_range,
                                   std::string name) {
  HostMemoryInterface* memory = MemoryInterface();
  if (memory == nullptr) return kNoMemoryHandle;
  const auto layer = static_cast<int32_t>(mem_delegate->layer_id);
  std::pair<int32_t, int32_t> range(layer, layer);
  const std::vector<uint32_t>& layers = mem_delegate->layer_list;
  if (use_layer_range && !layers.empty()) {
    range = {std::min(static_cast<int32_t>(layers.front()), layer),
             std::max(static_cast<int32_t>(layers.back()), layer)};
  }
  return memory->AllocateMemory(mem_delegate->layer_id, size, range, type, mode, std::move(name),
                                0);
}

bool ZelkOpBase::IsCustomOptionExist(const ZelkOpInfo_V2_0& info, const std::string& key) {
  return ParseCustomOptions(info).contains(key);
}

template <>
bool ZelkOpBase::GetCustomOption<bool>(const ZelkOpInfo_V2_0& info, const std::string& key,
                                       bool& value) {
  return GetCustOpt(ParseCustomOptions(info), key, value);
}

}  // namespace brivon::zelk::ops
