// The largest elements of each row, and where they stand in it.
#include <algorithm>
#include <bit>
#include <limits>
#include <optional>

#include "framework/custom_options.h"
#include "framework/extents.h"
#include "framework/kernel_extents.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/required_args.h"
#include "framework/support_check.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] TopK";
constexpr char kNoProgram[] = "::kernel Unsupported build combination! Run empty kernel!";
constexpr char kRefusedLaunch[] = "[VLX NN] TopK::addNDRangeKernelVLX";
constexpr TypeSet kTypes{TensorDataType::Int8, TensorDataType::UInt8, TensorDataType::Float16};
constexpr TypeSet kPositions{TensorDataType::Int32};
constexpr uint32_t kLargestExtent = std::numeric_limits<uint16_t>::max();  // that a kernel takes
constexpr uint32_t kMemoryPoolSize = 435000;                               // in bytes

bool IsCustom(const ZelkOpInfo_V2_0& info) { return info.opcode == kCustomOpcode; }

// Floats are sorted in a pool of L1 memory, as whole tensors. Bytes are searched, tile by tile.
bool IsSorted(const ZelkOpInfo_V2_0& info) {
  return !info.inputs.empty() && info.inputs[0].type == TensorDataType::Float16;
}

// The elements that sorting a row takes; 0 when 32 bits don't hold them, as for a dynamic row.
uint32_t SortedLength(uint32_t row) { return row > 1u << 31 ? 0 : std::bit_ceil(row); }

}  // namespace

class TopK : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  OldKernelCache kernels_;
  uint64_t memory_pool_ = kNoMemoryHandle;
};

namespace {

bool HasCustomK(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  int k = 0;
  const bool is_given = GetCustOpt(ParseCustomOptions(info), "k", k);
  // Only images have channels: a matrix counts as one, a vector as less.
  const std::vector<uint32_t>& dims = info.outputs[0].shape.dims;
  const int32_t channels = dims.size() > 2    ? static_cast<int32_t>(dims.back())
                           : dims.size() == 2 ? 1
                                              : -1;
  return check.Require(is_given, "The custom options hold no integer \"k\"") &&
         check.Within("k", k, 1, channels);
}

bool FitsMemoryPool(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const uint64_t length = SortedLength(info.inputs[0].shape.dims.back());
  return check.RequireQuietly(
      length * (sizeof(int32_t) + ElementSize(info.inputs[0].type)) <= kMemoryPoolSize,
      "Input channel too big can't fit memery pool size, currently not support. Limitation: "
      "next_power_of_2(input C) x sizeof(data type) + next_power_of_2(input C) x sizeof(int) < "
      "430,000 byte");
}

// Whether kernels take what no tile cuts: the rows, and of sorted tensors every dimension.
bool HasShortRows(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const auto is_short = [&](const char* side, const std::vector<uint32_t>& dims) {
    for (size_t d = IsSorted(info) ? 0 : dims.size() - 1; d < dims.size(); ++d) {
      if (dims[d] == kDynamicDimension || dims[d] <= kLargestExtent) continue;
      return check.Refuse("Dim ", d, " of ", side, " 0(", dims[d], ") is not between 1 and ",
                          kLargestExtent);
    }
    return true;
  };
  return is_short("Input", info.inputs[0].shape.dims) &&
         is_short("Output", info.outputs[0].shape.dims);
}

}  // namespace

bool TopK::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  const bool is_custom = IsCustom(info);
  if (!(check.InputCount(is_custom ? 1 : 2) && check.OutputCount(2) && check.InputRank(0) &&
        check.OutputRank(0) && check.InputType(0, kTypes) &&
        (is_custom || check.InputType(1, kPositions)) && check.OutputType(0, kTypes) &&
        check.OutputType(1, kPositions) && check.SameType(0, 0))) {
    return false;
  }
  const Shape_V2_0 &values = info.outputs[0].shape, &positions = info.outputs[1].shape;
  return check.Require(values.dims == positions.dims, "Output shape 0(", values.DebugStr(),
                       ") is not equal to Output shape1(", positions.DebugStr(), ")") &&
         (!is_custom || HasCustomK(check, info)) &&
         (!IsSorted(info) || FitsMemoryPool(check, info)) && check.SameQuantisation(0, 0) &&
         HasShortRows(check, info) &&
         (IsSorted(info) || check.OutputRank(0, info.inputs[0].shape.dims.size())) &&
         check.Require(!is_custom, "No device program serves VLX_TopK");
}

FusionInfo_V2_0& TopK::GetFusionInfo() {
  fusion_info.type = IsSorted(op_info) ? kNoFusion : kTileFusion;
  if (IsSorted(op_info)) fusion_info.io_to_l1 = false;
  return fusion_info;
}

TileInfo_V2_0& TopK::GetTileInfo() {
  tile_info.type = IsSorted(op_info) ? kPlainTiles : kBasicTiles;
  if (IsSorted(op_info) || !HasOperands(op_info, 1, 2, kName)) return tile_info;
  tile_info.data_format = kChannelsLast;
  tile_info.tile_axis = static_cast<int32_t>(op_info.inputs[0].shape.dims.size()) - 1;
  for (const Tensor_V2_0& input : op_info.inputs) {
    Shape_V2_0 row = input.shape;
    if (!row.dims.empty()) std::fill(row.dims.begin(), row.dims.end() - 1, 1);
    tile_info.basic_tile_shape.push_back(std::move(row));
  }
  return tile_info;
}

std::vector<ShapeOffset> TopK::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) {
  if (IsSorted(op_info)) return ZelkOpBase::GetOutputShapeOffset({});
  if (!HasOperands(op_info, 1, 2, kName)) return {};
  const std::vector<uint32_t>& values = op_info.outputs[0].shape.dims;
  const size_t rank = op_info.inputs[0].shape.dims.size();
  if (rank == 0 || values.size() < rank || inputs.empty() || inputs[0].first.dims.size() != rank) {
    ZELK_LOG(ERROR) << kName << "::GetOutputShapeOffset: there is no input tile of " << rank
                    << " dimensions, or no output tile for it";
    return {};
  }
  ShapeOffset tile = inputs[0];
  tile.first.dims.back() = values[rank - 1];
  tile.second.offsets.resize(rank);
  tile.second.offsets.back() = 0;
  return {tile, tile};
}

bool TopK::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  if (!IsSorted(op_info)) return true;
  ZELK_LOG(DEBUG) << op_info.custom_opname << "::RequestInternalMemory: Require memory with size"
                  << kMemoryPoolSize;
  memory_pool_ = RequestMemory(kMemoryPoolSize, kL1Memory, 0, true, "local_mem_pool");
  return true;
}

namespace {

// What the kernels know of a tile, from the innermost dimension on.
struct TileInfo4D {
  std::array<uint16_t, 4> input_extents;
  std::array<uint16_t, 4> output_extents;
  std::array<uint32_t, 4> input_pitches;
  std::array<uint32_t, 4> value_pitches;
  std::array<uint32_t, 4> position_pitches;
};
static_assert(sizeof(TileInfo4D) == 64);

// Nothing, after an ERROR line, for a tile that the record can't hold.
std::optional<TileInfo4D> DescribeTile(const TileJob_V2_0& job) {
  const TileTensorInfo_V2_0 &input = job.inputs[0], &values = job.outputs[0],
                            &positions = job.outputs[1];
  const Extents4 from = InnermostFirst(input.shape), to = InnermostFirst(values.shape);
  TileInfo4D tile{
      {}, {}, OuterStrides(input.pitch), OuterStrides(values.pitch), OuterStrides(positions.pitch)};
  // Each row has its values and its positions, though kernels aren't told how many positions.
  const auto rows = [](const Extents4& extents) {
    return uint64_t{extents[1]} * extents[2] * extents[3];
  };
  bool fits = rows(from) == rows(to) && to == InnermostFirst(positions.shape);
  for (const TileTensorInfo_V2_0* operand : {&input, &values, &positions}) {
    fits = fits && operand->pitch.dims.size() <= 4 && BoundedElementCount(operand->pitch.dims);
  }
  for (size_t d = 0; d < 4; ++d) {
    fits = fits && from[d] <= kLargestExtent && to[d] <= kLargestExtent;
    tile.input_extents[d] = static_cast<uint16_t>(from[d]);
    tile.output_extents[d] = static_cast<uint16_t>(to[d]);
  }
  if (fits) return tile;
  ZELK_LOG(ERROR) << kName << "::GenKernels: no kernel ranks a tile of " << input.shape.DebugStr()
                  << " into one of " << values.shape.DebugStr();
  return std::nullopt;
}

const char* ChooseKernel(bool is_sorted, uint32_t row) {
  if (!is_sorted) return row > 64 ? "top_k" : "top_k_c64";
  const bool is_big = uint64_t{12} * SortedLength(row) > kMemoryPoolSize;
  return is_big ? "top_k_sort_big_size" : "top_k_sort";
}

struct Operands {
  MappedMemory input;
  MappedMemory values;
  MappedMemory positions;
  MappedMemory k;  // none for the custom operator
};

// None for outputs apart, for an input in a larger memory than theirs, and for k elsewhere than the
// program expects it.
DeviceProgram ChooseProgram(const ZelkOpInfo_V2_0& info, const Operands& operands,
                            const char* kernel_name, bool requantises) {
  const bool from_l1 = operands.input.InL1(), to_l1 = operands.values.InL1();
  const bool expects_k_in_l1 = to_l1 || !IsSorted(info);
  if (IsCustom(info) || operands.positions.InL1() != to_l1 || (to_l1 && !from_l1) ||
      operands.k.InL1() != expects_k_in_l1) {
    return {};
  }
  const TensorDataType type = info.inputs[0].type;
  std::string name = IsSorted(info) ? "top_k_sort" : kernel_name;
  name += type == TensorDataType::Int8 ? "_s8" : "_" + TensorTypeToProgramWord(type);
  name += to_l1 ? "_l1" : from_l1 ? "_l1_dram" : "_dram";
  if (requantises) name += "_requant";
  return FindProgram(name + "_bin");
}

std::string BuildCLFlags(const ZelkOpInfo_V2_0& info, const Operands& operands, bool requantises) {
  const auto space = [](const std::string& operand, const MappedMemory& memory) {
    return AddressSpaceOption(operand, memory.kind());
  };
  const MemoryType source = operands.input.kind();
  const std::string element = TensorTypeToCLDataType(info.inputs[0].type);
  std::string options = " -lvlx_glsu_desc";
  if (requantises) options += " -DDO_REQUANT";
  if (info.inputs[0].type == TensorDataType::Int8) options += " -DSIGNED ";
  if (IsSorted(info)) options += " -DDATA_TYPE=" + element + " -DUNI_SRC_REG=uni_half_t ";
  options += space("SRC", operands.input) + space("DST0", operands.values) +
             space("DST1", operands.positions) + UniPointerOption("SRC", source, element) +
             UniPointerOption("SRC_UINT", source, "uint") +
             UniPointerOption("DST0", operands.values.kind(), element) +
             UniPointerOption("DST1", operands.positions.kind(), "int");
  if (IsCustom(info)) return options + " -DCUSTOM_OP";
  return options + space("K", operands.k) + UniPointerOption("K", operands.k.kind(), "int");
}

}  // namespace

bool TopK::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                      const TileJob_V2_0& job) {
  const size_t inputs = IsCustom(op_info) ? 1 : 2;
  if (!HasOperands(op_info, inputs, 2, kName) || !HasOperands(job, inputs, 2, kName)) return false;
  LogTilePosition(job, kName);
  const std::optional<TileInfo4D> tile = DescribeTile(job);
  if (!tile) return false;
  const auto map = [this](const TileTensorInfo_V2_0& operand, const Tensor_V2_0& tensor) {
    return MappedMemory(GetMemoryObject(operand, ElementSize(tensor.type)));
  };
  const Operands operands{
      map(job.inputs[0], op_info.inputs[0]), map(job.outputs[0], op_info.outputs[0]),
      map(job.outputs[1], op_info.outputs[1]),
      IsCustom(op_info) ? MappedMemory() : map(job.inputs[1], op_info.inputs[1])};
  const MappedMemory pool(MemoryInterface(), memory_pool_);

  const bool is_sorted = IsSorted(op_info);
  const bool requantises = !is_sorted && NeedsRequantisation(op_info);
  const char* kernel_name = ChooseKernel(is_sorted, tile->input_extents[0]);
  ZELK_LOG(DEBUG) << "clFlags = " << BuildCLFlags(op_info, operands, requantises);
  ZELK_LOG(DEBUG) << "kernel_name = " << kernel_name;
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_,
                    ChooseProgram(op_info, operands, kernel_name, requantises), kernel_name,
                    Placement(operands.input, operands.values, operands.positions, operands.k),
                    kNoProgram);
  if (!launch.is_new()) ZELK_LOG(DEBUG) << kName << "::GenKernels: kernel created before";

  RequiredArgs args(launch.args, op_info.custom_opname, "GenKernels");
  if (requantises) {
    args.Add("mQuantParams", QuantParms(op_info));
    args.Add("mScale", FirstScale(op_info.inputs[0]) / FirstScale(op_info.outputs[0]));
  }
  args.AddBuffer("tilejob.inputs.at(0)", operands.input);
  args.AddBuffer("tilejob.outputs.at(0)", operands.values);
  args.AddBuffer("tilejob.outputs.at(1)", operands.positions);
  if (is_sorted) {
    args.AddBuffer("local_mem_pool", pool);
    args.Add("kMemoryPoolSize", kMemoryPoolSize);
  }
  args.Add("mTile4D", *tile);
  args.AddBuffer("tilejob.inputs.at(1)", operands.k);
  return launch.Append(OneWorkGroup(clinfo.device), GetJobName(kernel_name, job), kRefusedLaunch);
}

namespace {
const ZelkOpRegistry<TopK> top_k(BuiltinOperator::TOPK_V2);
const ZelkOpRegistry<TopK> custom_top_k("VLX_TopK");
}  // namespace

}  // namespace brivon::zelk::ops
