// The sum or the mean along some axes.
#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "engines/rescaling.h"
#include "framework/completed_tile.h"
#include "framework/kernel_extents.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/tile_position.h"
#include "ops/reduction/reduced_axes.h"
#include "ops/reduction/reduction_rules.h"

namespace brivon::zelk::ops {
namespace {

// The basic tile for each rank and set of reduced dimensions: all of a dimension (a), one element
// (1), or at most 256 of a row (r).
constexpr std::string_view kTileExtents[4][15] = {
    {"a"},
    {"1a", "ar", "aa"},
    {"11a", "1ar", "1aa", "a1r", "a1a", "aar", "11a"},
    {"11aa", "11aa", "11aa", "1a1a", "1a1a", "1aar", "a11a", "a11a", "a11a", "a1ar", "1a1a", "aa1r",
     "11aa", "11aa", "11aa"},
};

Shape_V2_0 BasicTile(const Shape_V2_0& input, const ReducedAxes& axes) {
  const std::string_view extents = kTileExtents[input.dims.size() - 1][axes.config() - 1];
  Shape_V2_0 tile = input;
  for (size_t d = 0; d < extents.size(); ++d) {
    if (extents[d] == '1') tile.dims[d] = 1;
    if (extents[d] == 'r') tile.dims[d] = std::min(input.dims[d], 256u);
  }
  return tile;
}

// Tiles that reduce so many dimensions hold parts of a sum, which meet in memory of the operator.
bool SumsAcrossTiles(const ReducedAxes& axes) { return axes.count() >= 3; }

// Reduced dimensions stay in an output of the same rank.
ReducedAxes AxesOf(const ZelkOpInfo_V2_0& info) {
  return {info, info.inputs[0].shape.dims.size() == info.outputs[0].shape.dims.size()};
}

// From a sum of stored input values to a stored output value.
float RealMultiplier(const ZelkOpInfo_V2_0& info, const ReducedAxes& axes) {
  float unit = FirstScale(info.outputs[0]);
  if (static_cast<BuiltinOperator>(info.opcode) == BuiltinOperator::MEAN) {
    unit *= static_cast<float>(*axes.ReducedCount(info.inputs[0].shape));
  }
  return FirstScale(info.inputs[0]) / unit;
}

struct Buffers {
  MappedMemory source;
  MappedMemory result;
  MappedMemory accumulator;

  JoinedText ProgramFor(TensorDataType type) const {
    const bool is_apart = accumulator.InL1() != source.InL1();
    return {"reduce_math_",
            TensorTypeToProgramWord(type),
            "_",
            PlaceWord(source, result),
            !is_apart            ? ""
            : accumulator.InL1() ? "_tmp_l1"
                                 : "_tmp_dram",
            "_hwrequant_bin"};
  }

  std::string BuildCLFlags(TensorDataType type) const {
    const bool is_signed = type == TensorDataType::Int8;
    const TensorDataType wide = is_signed ? TensorDataType::Int16 : TensorDataType::UInt16;
    std::string options = " -cl-restrict-access";
    const auto add = [&](const char* option, const std::string& value) {
      options += std::string(" -D") + option + "=" + value;
    };
    add("ADDR_SPACE_SRC", AddressSpace(source.kind()));
    add("UREG_SRC_SPACE", UniPointerType(source.kind(), type));
    add("ADDR_SPACE_DST", AddressSpace(result.kind()));
    add("UREG_DST_SPACE", UniPointerType(result.kind(), type));
    add("UREG_SRC_SPACE_US", UniPointerType(source.kind(), wide));
    add("UREG_DST_SPACE_US", UniPointerType(result.kind(), wide));
    options += TypeFlag(type);
    add("UREG_ACC_SPACE", UniPointerType(accumulator.kind(), TensorDataType::Int32));
    add("ADDR_SPACE_ACC", AddressSpace(accumulator.kind()));
    return options + " -DNEED_RESCALE -DHW_REQUANT";
  }
};

// What the kernels know of a tile, from the outermost dimension on.
struct ReduceMathShapeRecord {
  std::array<uint16_t, 4> input_extents;
  std::array<uint16_t, 4> output_extents;
  std::array<uint32_t, 4> input_strides;
  std::array<uint32_t, 4> output_strides;

  explicit ReduceMathShapeRecord(const ReducedTile& tile)
      : input_extents(tile.input_extents),
        output_extents(tile.output_extents),
        input_strides(tile.input_strides.entries),
        output_strides(tile.output_strides.entries) {
    std::reverse(input_extents.begin(), input_extents.end());
    std::reverse(output_extents.begin(), output_extents.end());
    std::reverse(input_strides.begin(), input_strides.end());
    std::reverse(output_strides.begin(), output_strides.end());
  }
};
static_assert(sizeof(ReduceMathShapeRecord) == 48);

}  // namespace

class ReduceMath : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] ReduceMath";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    constexpr int32_t kLargestAxis = 63;
    if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) &&
          check.OutputRank(0) && check.InputType(0, kQuantised8Bit) &&
          check.InputType(1, TypeSet(TensorDataType::Int32)) &&
          check.OutputType(0, kQuantised8Bit) && check.SameType(0, 0) && check.InputDimensions(0) &&
          check.InputDimensions(1) && check.OutputDimensions(0) &&
          HasAxes(check, info, kLargestAxis))) {
      return false;
    }
    const ReducedAxes axes = AxesOf(info);
    const Shape_V2_0 &input = info.inputs[0].shape, &output = info.outputs[0].shape;
    // Kernels count in 31 bits.
    const auto reduced_count = static_cast<int32_t>(axes.ReducedCount(input).value_or(0));
    if (!check.Require(reduced_count > 1, kName,
                       "::IsSupported: reduced element number should > 1") ||
        !axes.HaveOutputRank(check)) {
      return false;
    }
    if (InnermostFirst(axes.AlignWithInput(output)) != axes.Reduce(InnermostFirst(input), 1)) {
      check.log({"inappropriate output shape."});
      return false;  // without a reason
    }
    if (!(HasShortExtents(check, BasicTile(input, axes)) && check.EightBitOperandsAreQuantised() &&
          check.OutputScaleIsNotZero(0) && check.OutputZeroPointFitsByte(0))) {
      return false;
    }
    const float multiplier = RealMultiplier(info, axes);
    return check.Require(multiplier > 0 && multiplier < 1, "The multiplier of the sum(", multiplier,
                         ") is not between 0 and 1");
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::kernel New a kernel",
      .reused = "<name>::kernel with same arg already exist",
      .refused_argument = {"<name>::GenKernels: <argument> fail, err: "},
  };

  void Prepare() override { axes_ = AxesOf(op_info); }

  void ProposeFusion() override { fusion_info.type = kTileFusion; }
  void ProposeTiles() override {
    ProposeBasicTiles({BasicTile(op_info.inputs[0].shape, axes_), op_info.inputs[1].shape});
  }

  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    if (!HasInputTile(inputs, kName)) return {};
    const size_t input_rank = op_info.inputs[0].shape.dims.size();
    const size_t output_rank = op_info.outputs[0].shape.dims.size();
    const bool has_more_dimensions = output_rank > input_rank;
    if (has_more_dimensions) {
      ZELK_LOG(ERROR) << "outputDims: " << output_rank << "should be <= inputDims: " << input_rank;
    }
    if (has_more_dimensions || SumsAcrossTiles(axes_) || axes_.count() == input_rank) {
      return Operator::OutputTiles({});  // the whole output
    }
    return {axes_.OutputTile(CompleteTile(inputs[0], input_rank))};
  }

  bool ReserveMemory(const std::vector<Shape_V2_0>&) override {
    const uint64_t sums =
        SumsAcrossTiles(axes_) ? axes_.RemainingCount(op_info.inputs[0].shape) : 0;
    return Reserve(accumulator_, "accTemp", sums * sizeof(int32_t));
  }

  size_t TileInputCount() const override { return 1; }  // kernels know the axes

  bool Generate(const Tile& tile) override {
    tile.log("", {"ReduceMath::GenKernels"});
    if (!HasShortStrides(tile)) return false;
    const std::optional<ReducedTile> reduced = axes_.Describe(tile);
    if (!reduced) return false;
    const Buffers buffers{tile.Map(tile.job.inputs[0]), tile.Map(tile.job.outputs[0]),
                          tile.Map(accumulator_)};
    const PlacedBuffer sums = buffers.accumulator.placed();
    if (SumsAcrossTiles(axes_) && sums.buffer == nullptr && MemoryInterface() != nullptr) {
      return tile.Refuse("there is no memory for sums across tiles");
    }
    const Tensor_V2_0& input = op_info.inputs[0];
    tile.log("<name>::flag:", {{"", [&] { return buffers.BuildCLFlags(input.type); }}});

    const Rescaling rescaling(FirstZeroPoint(op_info.outputs[0]), RealMultiplier(op_info, axes_));
    const uint32_t requant_offset =  // takes the zero points out of a sum
        *axes_.ReducedCount(input.shape) * static_cast<uint32_t>(NegatedZeroPoint(input));
    const ReduceMathShapeRecord shapes(*reduced);
    const uint16_t row = reduced->input_extents[0];
    const uint32_t index = TileIndex(tile.job), last = TileCount(tile.job) - 1;
    // Messages call several arguments by one name.
    return tile.Launch(
        {.program = buffers.ProgramFor(input.type),
         .kernel = "reduce_math",
         .arguments = {{"setArg(0)", buffers.source.placed()},
                       {"setArg(1)", buffers.result.placed()},
                       {"setArg(2~8)", uint16_t{axes_.config()}},
                       {"setArg(2~8)", requant_offset},
                       {"setArg(2~8)", static_cast<uint8_t>(rescaling.offset)},
                       {"setArg(2~8)", shapes},
                       {"setArg(2~8)", static_cast<uint16_t>(row >> 8)},
                       {"setArg(2~8)", static_cast<uint16_t>(row & 127)},
                       {"setArg(2~8)", static_cast<uint8_t>(row >> 7 & 1)},
                       Argument::Nullable("DO_ACC setArg", sums),
                       {"DO_ACC setArg", static_cast<uint8_t>(index != 0)},
                       {"DO_ACC setArg", static_cast<uint8_t>(index != last)},
                       {"Requant method setArg", rescaling.multiplier},
                       {"Requant method setArg", static_cast<uint8_t>(rescaling.right_shift)}},
         .work = AllComputeUnits(tile.device()),
         .name = tile.JobName("ReduceMath"),
         .words = &kWords});
  }

  ReducedAxes axes_;
  uint64_t accumulator_ = kNoMemoryHandle;
};

static const ZelkOpRegistry<ReduceMath> sum(BuiltinOperator::SUM);
static const ZelkOpRegistry<ReduceMath> mean(BuiltinOperator::MEAN);

}  // namespace brivon::zelk::ops
