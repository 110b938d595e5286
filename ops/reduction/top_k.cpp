// The largest elements of each row, and where they stand in it.
#include <algorithm>
#include <bit>
#include <limits>
#include <optional>

#include "engines/rescaling.h"
#include "framework/completed_tile.h"
#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/kernel_extents.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "ops/reduction/reduction_rules.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Int8, TensorDataType::UInt8, TensorDataType::Float16};
constexpr TypeSet kPositions{TensorDataType::Int32};
constexpr int32_t kLargestExtent = std::numeric_limits<uint16_t>::max();  // that a kernel takes
constexpr uint32_t kPoolSize = 435000;                                    // in bytes

// Floats are sorted in a pool of L1 memory, as whole tensors. Bytes are searched, tile by tile.
bool IsSorted(const ZelkOpInfo_V2_0& info) {
  return info.inputs[0].type == TensorDataType::Float16;
}

// A host that asks hears no where the quantisation differs. An operator that it makes all the same
// computes: floats are sorted as they are.
bool FitsQuantisation(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (check.SameQuantisation(0, 0)) return true;
  if (check.is_asked) return false;
  return IsSorted(info) ||
         (FitsQuantParms(check, info) &&
          check.Require(HasOneQuantisation(info.inputs[0]) && HasOneQuantisation(info.outputs[0]),
                        "Not support per channel quant"));
}

// The elements that sorting a row takes; 0 when 32 bits don't hold them, as for a dynamic row.
uint32_t SortedLength(uint32_t row) { return row > 1u << 31 ? 0 : std::bit_ceil(row); }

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
      length * (sizeof(int32_t) + ElementSize(info.inputs[0].type)) <= kPoolSize,
      "Input channel too big can't fit memery pool size, currently not support. Limitation: "
      "next_power_of_2(input C) x sizeof(data type) + next_power_of_2(input C) x sizeof(int) < "
      "430,000 byte");
}

// Whether there is something to rank, and kernels take what no tile cuts: the rows, and of sorted
// tensors every dimension.
bool HasShortRows(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const int32_t largest = IsSorted(info) ? kLargestExtent : std::numeric_limits<int32_t>::max();
  return check.InputDimensions(0, largest) && check.OutputDimensions(0, largest) &&
         check.InputExtent(0, info.inputs[0].shape.dims.size() - 1, kLargestExtent) &&
         check.OutputExtent(0, info.outputs[0].shape.dims.size() - 1, kLargestExtent);
}

// What the kernels know of a tile, from the innermost dimension on.
struct TileInfo4D {
  std::array<uint16_t, 4> input_extents;
  std::array<uint16_t, 4> output_extents;
  std::array<uint32_t, 4> input_pitches;
  std::array<uint32_t, 4> value_pitches;
  std::array<uint32_t, 4> position_pitches;
};
static_assert(sizeof(TileInfo4D) == 64);

// Nothing for a tile that the record can't hold.
std::optional<TileInfo4D> DescribeTile(const TileJob_V2_0& job) {
  const TileTensorInfo_V2_0 &input = job.inputs[0], &values = job.outputs[0],
                            &positions = job.outputs[1];
  const KernelExtents from = InnermostFirst(input.shape), to = InnermostFirst(values.shape);
  TileInfo4D tile{
      {}, {}, OuterStrides(input.pitch), OuterStrides(values.pitch), OuterStrides(positions.pitch)};
  // Each row has its values and its positions, though kernels aren't told how many positions.
  const auto rows = [](const KernelExtents& extents) {
    return uint64_t{extents[1]} * extents[2] * extents[3];
  };
  bool fits = rows(from) == rows(to) && to == InnermostFirst(positions.shape);
  for (const TileTensorInfo_V2_0* operand : {&input, &values, &positions}) {
    fits = fits && operand->pitch.dims.size() <= 4 && BoundedElementCount(operand->pitch.dims);
  }
  for (size_t d = 0; d < 4; ++d) {
    fits = fits && std::max(from[d], to[d]) <= uint32_t{kLargestExtent};
    tile.input_extents[d] = static_cast<uint16_t>(from[d]);
    tile.output_extents[d] = static_cast<uint16_t>(to[d]);
  }
  return fits ? std::optional(tile) : std::nullopt;
}

const char* ChooseKernel(bool is_sorted, uint32_t row) {
  if (!is_sorted) return row > 64 ? "top_k" : "top_k_c64";
  const bool is_big = uint64_t{12} * SortedLength(row) > kPoolSize;
  return is_big ? "top_k_sort_big_size" : "top_k_sort";
}

struct Operands {
  MappedMemory input;
  MappedMemory values;
  MappedMemory positions;
  MappedMemory k;

  // None for outputs apart, for an input in a larger memory than theirs, and for k elsewhere than
  // the program expects it.
  JoinedText ProgramFor(const ZelkOpInfo_V2_0& info, const char* kernel) const {
    const bool is_sorted = IsSorted(info), to_l1 = values.InL1();
    const bool is_served =
        positions.InL1() == to_l1 && (input.InL1() || !to_l1) && k.InL1() == (to_l1 || !is_sorted);
    return {is_sorted ? "top_k_sort" : kernel,
            "_",
            TensorTypeToSignWord(info.inputs[0].type),
            "_",
            is_served ? RouteWord(input, values) : "mixed",
            NeedsRequantisation(info) ? "_requant_bin" : "_bin"};
  }

  std::string BuildCLFlags(const ZelkOpInfo_V2_0& info) const {
    const auto space = [](const char* operand, const MappedMemory& memory) {
      return AddressSpaceOption(operand, memory.kind());
    };
    const std::string element = TensorTypeToCLDataType(info.inputs[0].type);
    std::string options = " -lvlx_glsu_desc";
    if (NeedsRequantisation(info)) options += " -DDO_REQUANT";
    if (info.inputs[0].type == TensorDataType::Int8) options += " -DSIGNED ";
    if (IsSorted(info)) options += " -DDATA_TYPE=" + element + " -DUNI_SRC_REG=uni_half_t ";
    return options + space("SRC", input) + space("DST0", values) + space("DST1", positions) +
           UniPointerOption("SRC", input.kind(), element) +
           UniPointerOption("SRC_UINT", input.kind(), "uint") +
           UniPointerOption("DST0", values.kind(), element) +
           UniPointerOption("DST1", positions.kind(), "int") + space("K", k) +
           UniPointerOption("K", k.kind(), "int");
  }
};

}  // namespace

class TopK : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] TopK";
  static const uint32_t kMemoryPoolSize;  // hosts see it

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    const bool is_custom = info.opcode == kCustomOpcode;
    return check.InputCount(is_custom ? 1 : 2) && check.OutputCount(2) && check.InputRank(0) &&
           check.OutputRank(0) && check.InputType(0, kTypes) &&
           (is_custom || check.InputType(1, kPositions)) && check.OutputType(0, kTypes) &&
           check.OutputType(1, kPositions) && check.SameType(0, 0) &&
           check.SameOutputShapes(0, 1) && (!is_custom || HasCustomK(check, info)) &&
           (!IsSorted(info) || FitsMemoryPool(check, info)) && FitsQuantisation(check, info) &&
           HasShortRows(check, info) && (is_custom || check.InputDimensions(1)) &&
           (IsSorted(info) || check.OutputRank(0, info.inputs[0].shape.dims.size())) &&
           check.Require(!is_custom, "No device program serves VLX_TopK");
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::kernel New a kernel with binary header",
      .no_program = "<name>::kernel Unsupported build combination! Run empty kernel!",
      .refused_launch = {"<name>::addNDRangeKernelVLX, err: "},
  };

  void Prepare() override {
    log({{"k = ", [&] { return ConstantValue<int32_t>(op_info.inputs[1]).value_or(0); }}});
  }

  void ProposeFusion() override {
    if (IsSorted(op_info)) return KeepOutOfL1();
    fusion_info.type = kTileFusion;
  }

  // Rows stay whole.
  void ProposeTiles() override {
    if (IsSorted(op_info)) return Operator::ProposeTiles();
    std::vector<Shape_V2_0> rows;
    for (const Tensor_V2_0& input : op_info.inputs) {
      rows.push_back(input.shape);
      std::vector<uint32_t>& dims = rows.back().dims;
      if (!dims.empty()) std::fill(dims.begin(), dims.end() - 1, 1);
    }
    ProposeBasicTiles(std::move(rows),
                      static_cast<int32_t>(op_info.inputs[0].shape.dims.size()) - 1);
  }

  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    if (IsSorted(op_info)) return Operator::OutputTiles({});
    if (!HasInputTile(inputs, kName, op_info.inputs[0].shape.dims.size())) return {};
    ShapeOffset tile = CompleteTile(inputs[0]);
    tile.first.dims.back() = op_info.outputs[0].shape.dims.back();
    tile.second.offsets.back() = 0;
    return {tile, tile};
  }

  bool ReserveMemory(const std::vector<Shape_V2_0>&) override {
    if (!IsSorted(op_info)) return true;
    log("<opname>::<method>: Require memory with size", {{"", kMemoryPoolSize}});
    return Reserve(memory_pool_, "local_mem_pool", kMemoryPoolSize);
  }

  bool ReadsSize(bool of_input, size_t i) const override { return !of_input || i == 0; }

  bool Generate(const Tile& tile) override {
    const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &values = tile.job.outputs[0];
    const std::optional<TileInfo4D> described = DescribeTile(tile.job);
    if (!described) {
      return tile.Refuse("no kernel ranks a tile of ", input.shape.DebugStr(), " into one of ",
                         values.shape.DebugStr());
    }
    if (IsSorted(op_info) && !IsReserved(memory_pool_)) return false;
    const auto four = [](const Shape_V2_0& shape) {
      return [&] { return FourDimensional(shape); };
    };
    tile.log({{"tileInputShape = ", four(input.shape)},
              {"tileOutputShape = ", four(values.shape)},
              {"tileInputPitch4D = ", four(input.pitch)},
              {"tileOutputPitch4D = ", four(values.pitch)},
              {"tileOutput1Pitch4D = ", four(tile.job.outputs[1].pitch)}});
    const Operands operands{tile.MapAtOffset(input, op_info.inputs[0].type),
                            tile.MapAtOffset(values, op_info.outputs[0].type),
                            tile.MapAtOffset(tile.job.outputs[1], op_info.outputs[1].type),
                            tile.MapAtOffset(tile.job.inputs[1], op_info.inputs[1].type)};
    const char* kernel = ChooseKernel(IsSorted(op_info), described->input_extents[0]);
    ArgumentList arguments;
    std::optional<Requantisation> requantisation;
    if (NeedsRequantisation(op_info)) {
      requantisation.emplace(op_info).Show(tile.log);
      arguments.Add(
          {{"mQuantParams", requantisation->parameters}, {"mScale", requantisation->scale}});
    }
    tile.log("", {{"clFlags = ", [&] { return operands.BuildCLFlags(op_info); }},
                  {"kernel_name = ", kernel}});

    arguments.Add({{"tilejob.inputs.at(0)", operands.input.general()},
                   {"tilejob.outputs.at(0)", operands.values.general()},
                   {"tilejob.outputs.at(1)", operands.positions.general()}});
    const MappedMemory pool = tile.Map(memory_pool_);
    if (IsSorted(op_info)) {
      arguments.Add({{"local_mem_pool", pool.general()}, {"kMemoryPoolSize", kMemoryPoolSize}});
    }
    arguments.Add({{"mTile4D", *described}, {"tilejob.inputs.at(1)", operands.k.general()}});
    return tile.Launch({.program = operands.ProgramFor(op_info, kernel),
                        .kernel = kernel,
                        .arguments = arguments,
                        .work = OneWorkGroup(tile.device()),
                        .name = tile.JobName(kernel),
                        .words = &kWords});
  }

  uint64_t memory_pool_ = kNoMemoryHandle;
};

const uint32_t TopK::kMemoryPoolSize = kPoolSize;

static const ZelkOpRegistry<TopK> registry(BuiltinOperator::TOPK_V2);
static const ZelkOpRegistry<TopK> custom_registry("VLX_TopK");

}  // namespace brivon::zelk::ops
