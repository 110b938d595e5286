#include "zelk/op_base.h"

#include <algorithm>
#include <span>

#include "framework/completed_tile.h"
#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/tile_position.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

bool IsWhole(const Shape_V2_0& tile, const Shape_V2_0& tensor) {
  const std::span<const uint32_t> dims = WithoutAddedOnes(tile.dims, tensor.dims.size());
  return std::equal(dims.begin(), dims.end(), tensor.dims.begin(), tensor.dims.end());
}

// The tile of a tensor on one side of an operator, told from those the host chose for the other
// side: the whole tensor when the host's tiles are whole, otherwise the host's first tile. A host
// that adds outer dimensions of 1 gets them, too.
ShapeOffset FollowTiles(const std::vector<ShapeOffset>& given,
                        const std::vector<Tensor_V2_0>& given_tensors, const Tensor_V2_0& tensor,
                        bool may_be_dynamic) {
  const auto shape_of = [=](const Tensor_V2_0& t) -> const Shape_V2_0& {
    return may_be_dynamic ? KnownShape(t) : t.shape;
  };
  bool whole = given.size() <= given_tensors.size();
  for (size_t i = 0; whole && i < given.size(); ++i) {
    // Also by what stands in for open sizes.
    const Shape_V2_0& shape = given[i].first;
    whole = IsWhole(shape, given_tensors[i].shape) || IsWhole(shape, shape_of(given_tensors[i]));
  }
  if (!whole) return given.front();
  std::vector<uint32_t> dims = shape_of(tensor).dims;
  const size_t given_rank = given.empty() ? 0 : given[0].first.dims.size();
  if (given_rank > dims.size() && given_rank > shape_of(given_tensors[0]).dims.size()) {
    dims.insert(dims.begin(), given_rank - dims.size(), 1);
  }
  const size_t rank = dims.size();
  return {{{std::move(dims)}}, {{std::vector<uint32_t>(rank)}}};
}

// Whether the elements of the input repeat along the output, and fill it.
bool RepeatsAlong(const Shape_V2_0& input, const Shape_V2_0& output) {
  const auto size = [](const std::vector<uint32_t>& dims, size_t back) {
    return back <= dims.size() ? dims[dims.size() - back] : 1;
  };
  bool repeats = false;
  for (size_t back = 1; back <= std::max(input.dims.size(), output.dims.size()); ++back) {
    const uint32_t from = size(input.dims, back), to = size(output.dims, back);
    if (from != to && from != 1) return false;
    repeats |= from != to;
  }
  return repeats;
}

// The part of such an input that an output tile needs. Offsets that the host leaves out are 0.
ShapeOffset InputTile(const Shape_V2_0& input, const ShapeOffset& output_tile) {
  const std::vector<uint32_t>& shape = output_tile.first.dims;
  const std::vector<uint32_t>& offsets = output_tile.second.offsets;
  ShapeOffset tile(input, {{std::vector<uint32_t>(input.dims.size())}});
  for (size_t back = 1; back <= std::min(input.dims.size(), shape.size()); ++back) {
    const size_t d = input.dims.size() - back;
    if (input.dims[d] == 1) continue;
    tile.first.dims[d] = shape[shape.size() - back];
    if (back <= offsets.size()) tile.second.offsets[d] = offsets[offsets.size() - back];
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
  std::vector<ShapeOffset> outputs;
  outputs.reserve(op_info.outputs.size());
  for (const Tensor_V2_0& output : op_info.outputs) {
    outputs.push_back(FollowTiles(inputs, op_info.inputs, output, may_be_dynamic));
  }
  return outputs;
}

std::vector<ShapeOffset> ZelkOpBase::GetInputShapeOffset(const std::vector<ShapeOffset>& outputs) {
  const auto repeats = [&](const Tensor_V2_0& input) {
    // The present size of a dynamic input doesn't tell.
    return !outputs.empty() && !op_info.outputs.empty() &&
           !(may_be_dynamic && HasDynamicShape(input)) &&
           RepeatsAlong(input.shape, op_info.outputs[0].shape);
  };
  std::vector<ShapeOffset> inputs;
  inputs.reserve(op_info.inputs.size());
  for (const Tensor_V2_0& input : op_info.inputs) {
    inputs.push_back(repeats(input) ? InputTile(input.shape, outputs[0])
                                    : FollowTiles(outputs, op_info.outputs, input, may_be_dynamic));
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
