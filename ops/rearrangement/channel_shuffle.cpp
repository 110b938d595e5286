// The entries along one axis in another order: they lie in groups of equal size, and the output
// takes the first of each group, then the second of each, and so on.
#include <array>
#include <optional>
#include <utility>

#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/rearrangement/shuffled_tile.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kKernel[] = "channelShuffle";
// Entries of the table, one byte each. An axis of up to 128 entries has indices up to 127, which
// fit a byte; a larger limit would have to keep them below 256.
constexpr size_t kTableSize = 128;

// The values as the description has them: the axis may still be negative and the group count zero
// until IsSupported has checked both.
struct ShuffleOptions {
  int32_t group_count;
  int32_t axis;
};

// Nothing unless the description has both.
std::optional<ShuffleOptions> ReadOptions(const ZelkOpInfo_V2_0& info) {
  ShuffleOptions read{};
  // The operator is registered twice, and the opcode tells where its options are: in the custom
  // text, or in the structure of the built-in form. Both end up as the same signed pair, so the
  // callers need not know the difference.
  if (info.opcode == kCustomOpcode) {
    const nlohmann::json options = ParseCustomOptions(info);
    if (!GetCustOpt(options, "mNumGroups", read.group_count) ||
        !GetCustOpt(options, "mAxis", read.axis)) {
      return std::nullopt;
    }
    return read;
  }
  const auto* options = OptionsOf<ChannelShuffleOptions>(info);
  if (options == nullptr) return std::nullopt;
  return ShuffleOptions{static_cast<int32_t>(options->mNumGroups),
                        static_cast<int32_t>(options->mAxis)};
}

}  // namespace

class ChannelShuffle : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] ChannelShuffle";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (!check.InputCount(1) || !check.OutputCount(1) || !check.InputRank(0) ||
        !check.OutputRank(0) || !check.InputType(0, kQuantised8Bit) ||
        !check.OutputType(0, kQuantised8Bit) || !check.SameType(0, 0) ||
        !check.SameQuantisation(0, 0) || !check.InputDimensions(0) || !check.OutputDimensions(0)) {
      return false;
    }
    const Shape_V2_0& input = info.inputs[0].shape;
    const std::optional<ShuffleOptions> options = ReadOptions(info);
    // The rank is signed because its negative is the lower bound of the axis; an unsigned one
    // would wrap. With rank 4 the axis may run from -4 to 3.
    const auto rank = static_cast<int32_t>(input.dims.size());
    // The options must be known to exist before the axis is read from them, so these conditions
    // can't change places.
    if (!check.Require(ElementCount(input) == ElementCount(info.outputs[0].shape),
                       "Input size is not equal to Output size") ||
        !check.RequireQuietly(options.has_value(), kName,
                              "::IsSupported: Invalid custom option - mNumGroups/mAxis.") ||
        !check.Within("Input axis", options->axis, -rank, rank - 1)) {
      return false;
    }
    const int32_t axis = options->axis < 0 ? options->axis + rank : options->axis;
    const auto axis_size = static_cast<int32_t>(input.dims[static_cast<size_t>(axis)]);
    // The range comes before the remainder, which would otherwise divide by zero for a group count
    // of 0. An axis of 6 takes 3 groups, but 4 are refused with a remainder of 2.
    return check.Within("Group number", options->group_count, 1, axis_size) &&
           check.Require(axis_size % options->group_count == 0,
                         "The remainder of dividing Input axis by Group num(",
                         axis_size % options->group_count, ") is not supported!");
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::GenKernels:use pre-build kernel binary: <variant>",
      .no_program = "<name>::the case no pre-build: Run empty kernel!",
      .refused_argument = {"<name>::GenKernels: setArg<argument> failed, err: "},
      .refused_buffer = {"<name>::GenKernels: setArg(<argument>) fail, err: "},
      .refused_launch = {"<name>::GenKernels: addNDR failed, err: "}};

  // Runs on a description that IsSupported has accepted: it reads the options without a test and
  // divides by the group count. The tile proposal and Generate depend on the values stored here.
  void Prepare() override {
    const std::vector<uint32_t>& input = op_info.inputs[0].shape.dims;
    const ShuffleOptions options = *ReadOptions(op_info);
    // A negative axis becomes a huge unsigned number, and adding the rank wraps it back: -1 with
    // rank 4 gives 3.
    dimension_ = static_cast<size_t>(options.axis) + (options.axis < 0 ? input.size() : 0);
    // The position once the shape is seen as four entries, filled up at the front: dimension 2 of
    // a rank 3 input is index 3.
    axis_.index = dimension_ + 4 - input.size();
    axis_.size = input[dimension_];
    axis_.group_count = static_cast<uint32_t>(options.group_count);
    axis_.group_size = axis_.size / axis_.group_count;
    // A table is used where the last axis is shuffled and fits into it. Otherwise the kernel gets
    // no table argument, and Generate maps none.
    axis_.has_table = dimension_ == input.size() - 1 && axis_.size <= kTableSize;
    log("<name>::<method>:", {{"numGroups=", axis_.group_count},
                              {"inputAxis=", dimension_},
                              {"groupSize=", axis_.group_size}});
    log({axis_.has_table ? "Fast mode" : "General case"});
    AddTable();
  }

  // Where each entry of a row comes from.
  void AddTable() {
    std::array<uint8_t, kTableSize> table{};
    // The flag is part of the condition because a longer axis would run past the array. Without a
    // table in use the entries stay zero, yet the constant is added all the same, so the host's
    // list of inputs doesn't depend on the case.
    for (uint32_t i = 0; axis_.has_table && i < axis_.size; ++i) {
      // The group that output entry i comes from, times the group size, plus the place within that
      // group. For 6 entries in 2 groups of 3, the table begins 0, 3, 1, 4, 2, 5.
      table[i] =
          static_cast<uint8_t>(i % axis_.group_count * axis_.group_size + i / axis_.group_count);
    }
    if (AddConstant("shuffleTable", table.data(), table.size())) {
      log({{"shuffle_t AddProprietaryConstTensor size=", 8 * sizeof table[0]}});  // in bits
    }
  }

  // The axis stays whole.
  void ProposeTiles() override {
    log("<name>::GetTileInfo()", {""});
    // The axis to tile along is the one before the shuffled axis, and dimension 0 has none before
    // it.
    if (dimension_ == 0) return Operator::ProposeTiles();
    Shape_V2_0 tile;
    tile.dims.assign(op_info.inputs[0].shape.dims.size(), 1);
    tile.dims[dimension_] = axis_.size;
    tile_info.type = kBasicTiles;
    tile_info.data_format = kChannelsLast;
    tile_info.tile_axis = static_cast<int32_t>(dimension_) - 1;
    // This line reads the dimensions, so it has to come before the shape is moved into the
    // proposal below.
    log({{"prefer_direction=", tile_info.tile_axis}, {"preferShape[<i>]=", tile.dims}});
    tile_info.basic_tile_shape.push_back(std::move(tile));
  }

  const char* PositionText() const override { return "<name>::<method>:["; }

  // The host lists the table behind the data, but not every kernel reads it.
  size_t TileInputCount() const override { return axis_.has_table ? 2 : 1; }

  bool Generate(const Tile& tile) override {
    if (!InputsFillOutput(tile, false)) return false;
    // Turns the tile and the stored axis into what a kernel needs: the variant, the flags and the
    // further arguments. Nothing comes back for a tile that can't be described, and then no kernel
    // is launched.
    const std::optional<ShuffledTile> shuffled = ShuffledTile::Describe(tile, axis_);
    if (!shuffled) return false;

    tile.log({{"numGroups =", axis_.group_count},
              {"inputAxis =", dimension_},
              {"axisSize  =", axis_.size},
              {"groupSize =", axis_.group_size}});
    shuffled->Show(tile.log);
    const MappedMemory input = tile.Map(tile.job.inputs[0]), output = tile.Map(tile.job.outputs[0]);
    const MappedMemory table = axis_.has_table ? tile.Map(tile.job.inputs[1]) : MappedMemory();
    tile.log("", {{"clFlags = ", [&] { return shuffled->BuildCLFlags(input, output, table); }}});

    // The table counts only when the kernel reads it. With input and output in L1 but a table
    // outside, the operands are not together and the program is a "mixed" one.
    const bool is_together =
        input.InL1() == output.InL1() && (!axis_.has_table || input.InL1() == table.InL1());
    const char* place = !is_together ? "mixed" : input.InL1() ? "l1" : "dram";
    const JoinedText variant = {"u8_", place, shuffled->Variant()};
    ArgumentList arguments = {{"inputMemObj", input.placed()}, {"outputMemObj", output.placed()}};
    // The table sits between the two data operands and the arguments that the shuffled tile adds,
    // so leaving it out moves up those that follow.
    if (axis_.has_table) arguments.Add({"shuffleTblMemObj", table.placed()});
    shuffled->AddArguments(arguments);
    if (!tile.Launch({.program = {"channelShuffle_", variant, "_bin"},
                      .kernel = kKernel,
                      .arguments = arguments,
                      .work = AllComputeUnits(tile.device()),
                      .name = kKernel + tile.JobName(""),
                      .words = &kWords,
                      .variant = variant})) {
      return false;
    }
    // This adds a log line after a successful launch and has no effect on the answer.
    if (is_together && !shuffled->MovesInBlocks()) {
      tile.log("<name>::kernel.set Binary Args", {"", ": same Mem"});
    }
    return true;
  }

  size_t dimension_ = 0;  // of the input
  ShuffledAxis axis_;
};

static const ZelkOpRegistry<ChannelShuffle> registry(OwnOperator::CHANNEL_SHUFFLE);
static const ZelkOpRegistry<ChannelShuffle> custom_registry("CHANNEL_SHUFFLE");

}  // namespace brivon::zelk::ops
