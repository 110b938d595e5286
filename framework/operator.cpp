#include "framework/operator.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "framework/completed_tile.h"
#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/tile_position.h"

namespace brivon::zelk::ops {
namespace {

ZelkOpInfo_V2_0 WithKnownShapes(ZelkOpInfo_V2_0 info) {
  for (Tensor_V2_0& input : info.inputs) input.shape = KnownShape(input);
  for (Tensor_V2_0& output : info.outputs) output.shape = KnownShape(output);
  return info;
}

// Where an operand stands in a list; beyond its end if it isn't there. Told by the address, since a
// tile may have thousands.
size_t IndexIn(const std::vector<TileTensorInfo_V2_0>& operands,
               const TileTensorInfo_V2_0& operand) {
  return (reinterpret_cast<uintptr_t>(&operand) - reinterpret_cast<uintptr_t>(operands.data())) /
         sizeof operand;
}

}  // namespace

bool OperatorKind::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) const {
  const CallLog log(log_name, info.custom_opname, "IsSupported");
  log({{"opinfo=", info}});
  reason.clear();
  SupportCheck check(info, reason, log);
  return is_supported(check, info);
}

bool OperatorKind::IsActivationSupported(ActivationFunctionType activation) const {
  if (logs_activation_question) {
    CallLog(log_name, "", "IsActivationSupported")("<name>::<method>:", {""});
  }
  return is_activation_supported(activation);
}

Operator::Operator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                   const OperatorKind& kind, std::string log_name)
    : ZelkOpBase(info, std::move(delegate)), kind_(kind), log_name_(std::move(log_name)) {
  may_be_dynamic = kind.is_dynamic_shape_supported(info);
}

void Operator::CheckAndPrepare() {
  const ZelkOpInfo_V2_0& info = may_be_dynamic ? WithKnownShapes(op_info) : op_info;
  SupportCheck check(info, refusal_);
  is_served_ = kind_.is_supported(check, info);
  if (*is_served_) Prepare();
}

bool Operator::IsServed() {
  if (!is_served_) CheckAndPrepare();
  if (*is_served_) return true;
  ZELK_LOG(ERROR) << name() << ": no kernel serves the operator: " << refusal_;
  return false;
}

bool Operator::Enter(const char* method) {
  log = CallLog(log_name_, op_info.custom_opname, method);
  log("<name>::<method>:", {""});
  return IsServed();
}

void Operator::Initialize() {
  log = CallLog(log_name_, op_info.custom_opname, "Initialize");
  log({{"opinfo=", op_info}});
  kernels_.Clear();
  constant_count_ = 0;
  missing_constant_ = nullptr;
  CheckAndPrepare();
}

FusionInfo_V2_0& Operator::GetFusionInfo() {
  if (Enter("GetFusionInfo")) ProposeFusion();
  return fusion_info;
}

TileInfo_V2_0& Operator::GetTileInfo() {
  if (Enter("GetTileInfo")) ProposeTiles();
  return tile_info;
}

std::vector<Shape_V2_0> Operator::GetInputShapePreferPitch(const std::vector<Shape_V2_0>& shapes) {
  std::vector<Shape_V2_0> pitches = shapes;
  if (Enter("GetInputShapePreferPitch")) Pad(pitches, true);
  return pitches;
}

std::vector<ShapeOffset> Operator::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) {
  if (!Enter("GetOutputShapeOffset")) return {};
  return OutputTiles(inputs);
}

std::vector<Shape_V2_0> Operator::GetOutputShapePreferPitch(const std::vector<Shape_V2_0>& shapes) {
  std::vector<Shape_V2_0> pitches = shapes;
  if (Enter("GetOutputShapePreferPitch")) Pad(pitches, false);
  return pitches;
}

bool Operator::RequestInternalMemory(std::vector<Shape_V2_0>& shapes) {
  if (!Enter("RequestInternalMemory")) return false;
  for (const Shape_V2_0& shape : shapes) log("    ", {{"<Input Shape> ", shape}});
  std::vector<Shape_V2_0> inputs = shapes;
  for (size_t i = 0; i < std::min(inputs.size(), op_info.inputs.size()); ++i) {
    const Tensor_V2_0& input = op_info.inputs[i];
    DropAddedOnes(inputs[i].dims, may_be_dynamic ? RankOf(input) : input.shape.dims.size());
  }
  return ReserveMemory(inputs);
}

bool Operator::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                          BatchEvents* events, const TileJob_V2_0& job) {
  // The tile's own: a host may call the operator again while it maps memory.
  const CallLog call_log(log_name_, op_info.custom_opname, "GenKernels");
  log = call_log;
  log(PositionText(), {{"", [&] { return TextOf(TileIndex(job), "/", TileCount(job), "]"); }}});
  if (!IsServed()) return false;
  const LaunchTarget target{clinfo, waitEvents, events};
  if (!HasOperands({job, target, call_log, *this})) return false;
  const std::optional<TileJob_V2_0> completed =
      CompleteTile(job, op_info, op_info.inputs.size() + constant_count_, KnownRank(),
                   may_be_dynamic, MayLackSizes());
  const Tile tile{completed ? *completed : job, target, call_log, *this};
  return HasSizes(tile) && Generate(tile);
}

bool Operator::HasOperands(const Tile& tile) const {
  const size_t inputs = TileInputCount(), outputs = op_info.outputs.size();
  if (missing_constant_ != nullptr && inputs > op_info.inputs.size()) {
    return tile.Refuse("the host gave no memory for ", missing_constant_);
  }
  const TileJob_V2_0& job = tile.job;
  return (job.inputs.size() >= inputs && job.outputs.size() >= outputs) ||
         tile.Refuse("the tile job has ", job.inputs.size(), " inputs and ", job.outputs.size(),
                     " outputs, not ", inputs, " and ", outputs);
}

bool Operator::HasSizes(const Tile& tile) const {
  const auto have_sizes = [&](const std::vector<TileTensorInfo_V2_0>& operands, size_t count,
                              bool are_inputs) {
    for (size_t i = 0; i < count; ++i) {
      const std::vector<uint32_t>& dims = operands[i].shape.dims;
      const bool has_size =
          !dims.empty() && std::count(dims.begin(), dims.end(), kDynamicDimension) == 0;
      if (has_size || !ReadsSize(are_inputs, i)) continue;
      return tile.Refuse(are_inputs ? "input " : "output ", i, " of the tile job has no size");
    }
    return true;
  };
  const size_t described = std::min(TileInputCount(), op_info.inputs.size());
  return have_sizes(tile.job.inputs, described, true) &&
         have_sizes(tile.job.outputs, op_info.outputs.size(), false);
}

std::vector<ShapeOffset> Operator::GetInputShapeOffset(const std::vector<ShapeOffset>& outputs) {
  if (!Enter("GetInputShapeOffset")) return {};
  return ZelkOpBase::GetInputShapeOffset(outputs);
}

void Operator::ProposeBasicTiles(std::vector<Shape_V2_0> tiles, std::optional<int32_t> axis) {
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  if (axis) tile_info.tile_axis = *axis;
  for (size_t i = 0; i < tiles.size(); ++i) {
    log({{"Basic Shape of input ", [&] { return TextOf(i, " is ", tiles[i]); }}});
    tile_info.basic_tile_shape.push_back(std::move(tiles[i]));
  }
}

bool Operator::Reserve(uint64_t& handle, const std::string& memory_name, uint64_t size,
                       MemoryType type, bool lasts_across_layers) {
  if (!std::in_range<int32_t>(size)) {
    ZELK_LOG(ERROR) << name() << "::RequestInternalMemory: " << memory_name << " is too large";
    return false;
  }
  handle = RequestMemory(static_cast<int32_t>(size), type, 0, lasts_across_layers, memory_name);
  return true;
}

bool Operator::IsReserved(uint64_t handle) const {
  if (handle != kNoMemoryHandle || MemoryInterface() == nullptr) return true;
  ZELK_LOG(ERROR) << name() << "::GenKernels: no internal memory was requested";
  return false;
}

bool Operator::AddConstant(const char* constant_name, const void* contents, size_t size) {
  ++constant_count_;
  HostMemoryInterface* memory = MemoryInterface();
  void* constant = memory == nullptr
                       ? nullptr
                       : memory->AddProprietaryConstTensor(
                             mem_delegate->layer_id, static_cast<int32_t>(size), constant_name);
  if (constant != nullptr) {
    std::memcpy(constant, contents, size);
    return true;
  }
  ZELK_LOG(INFO) << name() << "::Initialize: Got nullptr from AddProprietaryConstTensor().";
  missing_constant_ = constant_name;
  return false;
}

MappedMemory Tile::Map(const TileTensorInfo_V2_0& operand, uint64_t byte_offset) const {
  MappedMemory memory(op.MemoryInterface(), operand.memhdl, byte_offset);
  CheckSize(memory, operand, TensorDataType::Invalid, byte_offset);
  return memory;
}

MappedMemory Tile::MapAtOffset(const TileTensorInfo_V2_0& operand, TensorDataType type) const {
  MappedMemory memory(op.GetMemoryObject(operand, ElementSize(type)));
  CheckSize(memory, operand, type);
  return memory;
}

MappedMemory Tile::Map(uint64_t handle) const { return {op.MemoryInterface(), handle}; }

void Tile::CheckSize(const MappedMemory& memory, const TileTensorInfo_V2_0& operand,
                     TensorDataType type, uint64_t byte_offset) const {
  const uint64_t size = memory.object().mem_size;  // 0 where the host doesn't say
  uint64_t count = BoundedElementCount(operand.shape.dims).value_or(0);
  const ZelkOpInfo_V2_0& info = op.GetOpInfo();
  const bool is_input = IndexIn(job.inputs, operand) < job.inputs.size();
  const size_t index = IndexIn(is_input ? job.inputs : job.outputs, operand);
  const std::vector<Tensor_V2_0>& tensors = is_input ? info.inputs : info.outputs;
  if (index < tensors.size()) {  // neither a copy nor a constant of the operator's own
    if (type == TensorDataType::Invalid) type = tensors[index].type;
    if (!op.ReadsSize(is_input, index)) {
      // A host may say anything there, but no kernel reads more than the tensor has.
      count = std::min<uint64_t>(count, BoundedElementCount(tensors[index].shape.dims).value_or(0));
    }
  }
  const uint64_t needed = count * ElementSize(type);
  // Hosts may count from that byte on, or give the largest number for an unknown size.
  if (size == 0 || needed <= size || needed - size <= byte_offset) return;
  ZELK_LOG(ERROR) << op.name() << "::GenKernels: an operand of " << operand.shape.DebugStr()
                  << " takes " << needed << " bytes of a memory that has " << size;
}

std::string Tile::JobName(const std::string& work) const { return op.GetJobName(work, job); }

void Tile::LogWorkItems() const {
  log("", {{"cuWorkItems:", [this] {
              return TextOf(OneWorkGroup(device()).global[0],
                            "         workItems:", AllComputeUnits(device()).global[0]);
            }}});
}

bool Tile::Launch(const KernelLaunch& launch) const {
  return ops::Launch(launch, target, op.kernels_, op.name(), log);
}

bool Tile::HasKernel(std::string_view program, std::string_view kernel) const {
  return op.kernels_.Has(program, kernel, target.clinfo);
}

}  // namespace brivon::zelk::ops
