// Parametric ReLU on 8-bit tensors: what is negative is multiplied by its slope, alpha.
#include <algorithm>
#include <optional>

#include "engines/binary_support_check.h"
#include "engines/halide_common.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/activation/elementwise_tile.h"

namespace brivon::zelk::ops {
namespace {

// What the kernels know of a tile.
struct PReluTile {
  KernelExtents input_extents;
  KernelExtents output_extents;
  KernelExtents alpha_extents;
  KernelExtents alpha_strides;
  KernelExtents input_strides;
  KernelExtents output_strides;
};
// Six fields of 16 bytes each, without padding. The block goes to the kernel as one argument, so a
// field added or moved here has to change in the kernel's declaration too.
static_assert(sizeof(PReluTile) == 96);

// A real factor as an integer and a shift, the form in which the kernel gets it. The exponent that
// comes back is negated: -3 becomes a right shift of 3, and a positive exponent a negative shift.
struct Multiplier {
  int32_t value = 0;
  int8_t right_shift = 0;

  Multiplier() = default;
  explicit Multiplier(double real) {
    int exponent = 0;
    HalideCommon::QuantizeMultiplier(real, &value, &exponent);
    right_shift = static_cast<int8_t>(-exponent);
  }
};

// Alpha is a single value, has a slope for each element, or one for each element of its own row.
bool IsAlphaShapeSupported(const Shape_V2_0& input, const Shape_V2_0& alpha) {
  // The last test holds when all dimensions of alpha but the last are 1: {1, 1, 1, 32} has 32
  // elements and ends in 32, whereas {1, 1, 8, 32} has 256 and passes only if the input has 256
  // elements too.
  const uint64_t count = ElementCount(alpha);
  return count < 2 || count == ElementCount(input) ||
         count == ElementCount(Shape_V2_0{{{alpha.dims.back()}}});
}

// 0 when alpha has the input's shape, 1 when their rows differ in length, 2 when a row of slopes
// repeats.
int8_t BroadcastMode(const Shape_V2_0& input, const Shape_V2_0& alpha) {
  const KernelExtents a = InnermostFirst(input), b = InnermostFirst(alpha);
  // Equality has to be tested first, as equal shapes also have equal rows. An input of {1, 4, 4,
  // 64} gives 0 with an alpha of that shape, 2 with {1, 1, 1, 64} and 1 with {1, 1, 1, 1}.
  if (a == b) return 0;
  return a[0] == b[0] ? 2 : 1;
}

// Where the slopes of the input's tile begin in the tile of an alpha that stayed longer, in bytes.
// Nothing when they aren't all there.
std::optional<uint64_t> AlphaStart(const TileTensorInfo_V2_0& input,
                                   const TileTensorInfo_V2_0& alpha) {
  const KernelExtents extents = InnermostFirst(input.shape), slopes = InnermostFirst(alpha.shape);
  const KernelExtents from = InnermostFirst(input.src_offset),
                      own = InnermostFirst(alpha.src_offset);
  const KernelExtents strides = Strides(alpha.pitch);
  uint64_t start = 0;
  for (size_t i = 0; i < 4; ++i) {
    if (slopes[i] <= extents[i]) continue;
    // When the input's tile begins before alpha's, the difference wraps to a huge number and the
    // next test turns it down. With 64 slopes from 0 and an input tile of 16 from 32, 32 are
    // skipped and up to 48 would fit.
    const uint32_t skipped = from[i] - own[i];
    if (skipped > slopes[i] - extents[i]) return std::nullopt;
    start += uint64_t{skipped} * strides[i];
  }
  return start;
}

}  // namespace

// Prepare derives from the whole tensors what holds for each tile: both multipliers, is_leaky_ and
// broadcast_mode_. Generate then handles one tile: DescribeTile gives the extents and strides,
// AlphaStart the place where its slopes begin, and the element type and mapped memories choose the
// program. Generate reads what Prepare stored, so Prepare has to come first.
class PRelu : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] PRelu";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (!check.InputCount(2) || !check.OutputCount(1)) return false;
    const Tensor_V2_0 &input = info.inputs[0], &alpha = info.inputs[1];
    const size_t rank = std::max(input.shape.dims.size(), alpha.shape.dims.size());
    // Later steps lean on these tests: Prepare divides by the output scale, and Generate narrows
    // all three zero points to 16 bits.
    return check.InputRank(0) && check.InputRank(1) && check.OutputRank(0, rank, rank) &&
           check.InputType(0, kQuantised8Bit) && check.SameInputTypes(0, 1) &&
           check.SameType(0, 0) && check.InputDimensions(0) && check.InputDimensions(1) &&
           check.OutputDimensions(0) &&
           check.RequireQuietly(IsAlphaShapeSupported(input.shape, alpha.shape), kName,
                                ":: Not support 2/3/4D alpha with boradcast for now.") &&
           check.RequireQuietly(!input.quant_params.per_channel_quant, kName,
                                ":: Not support per-channel quant for now.") &&
           check.EightBitOperandsAreQuantised() && check.InputZeroPointFits<int16_t>(0) &&
           check.InputZeroPointFits<int16_t>(1) && check.OutputZeroPointFits<int16_t>(0) &&
           check.OutputScaleIsNotZero(0) && check.NoScaleIsNegative() &&
           BinarySupportCheck(check).SingleQuantisationOfFactors();
  }

 private:
  static constexpr KernelWords kWords{
      .argument = "<name>::GenKernels: <argument><value>",
      .shows_arguments_last = true,
      .created = "<name>::kernel New a kernel",
      .reused = "<name>::kernel with same arg already exist",
      .refused_argument = {"<name>::GenKernels: setArg(<group>) fail, err: "},
      .refused_buffer = {"<name>::GenKernels: setArg(<argument>) fail, err: "}};

  void Prepare() override {
    const Tensor_V2_0 &input = op_info.inputs[0], &alpha = op_info.inputs[1];
    // A positive input needs only the ratio of input to output scale; a negative one is also
    // multiplied by alpha's scale. With scales of 0.5 for the input, 0.25 for the output and 0.5
    // for alpha the factors are 2 and 1.
    const double scale = double{FirstScale(input)} / double{FirstScale(op_info.outputs[0])};
    positive_ = Multiplier(scale);
    negative_ = Multiplier(scale * FirstScale(alpha));
    // Counted on the whole tensor, so an alpha with many slopes isn't taken for a single value
    // when one of its tiles holds just one.
    is_leaky_ = BoundedElementCount(alpha.shape.dims) == 1u;
    broadcast_mode_ = BroadcastMode(input.shape, alpha.shape);
    log({{"inputShape=", [&] { return FourDimensional(input.shape); }},
         {"alphaShape=", [&] { return FourDimensional(alpha.shape); }},
         {"mBroadCastMode=", broadcast_mode_}});
  }

  void ProposeFusion() override { fusion_info.type = kTileFusion; }
  void ProposeTiles() override {
    // The 2 and 64 are also the steps of the loops that Generate counts. Alpha is proposed whole,
    // so its tile can be longer than the input's, which is the case AlphaStart handles.
    ProposeBasicTiles({BasicTile(op_info.inputs[0].shape, 2, 64), op_info.inputs[1].shape});
  }

  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    return FirstTile(inputs);
  }

  // Alpha takes part in the merge unless it is a single value, whatever size its tile has. One that
  // is tiled otherwise than the input keeps all three from merging. Nothing, after an ERROR line,
  // for a tile that the kernels don't compute whole.
  std::optional<PReluTile> DescribeTile(const Tile& tile) const {
    const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &alpha = tile.job.inputs[1];
    const TileTensorInfo_V2_0& output = tile.job.outputs[0];
    // Pitches count as well, because the merged strides of the input are then used for alpha too.
    const bool alike = alpha.shape.dims == input.shape.dims && alpha.pitch.dims == input.pitch.dims;
    if (!is_leaky_ && !alike) {
      // Only a warning: the tile is still computed, with its axes unmerged, if the next test
      // passes.
      ZELK_LOG(WARNING) << "Cannot merge successfully due to different srcShape for input " << 1;
      const bool broadcasts = ElementCount(alpha.shape) != ElementCount(input.shape);
      if (!HaveEqualSize(tile) || !InputsFillOutput(tile, broadcasts)) return std::nullopt;
      return PReluTile{InnermostFirst(input.shape), InnermostFirst(output.shape),
                       InnermostFirst(alpha.shape), Strides(alpha.pitch),
                       Strides(input.pitch),        Strides(output.pitch)};
    }
    const MergedTile merged = MergeTileShapes(input, output);
    if (!MergedTileFillsOutput(tile, merged)) return std::nullopt;
    const KernelExtents source_extents = InnermostFirst(merged.source_shape);
    const KernelExtents alpha_extents = is_leaky_ ? KernelExtents{1, 1, 1, 1} : source_extents;
    const Shape_V2_0& alpha_pitch = is_leaky_ ? alpha.pitch : merged.source_pitch;
    return PReluTile{source_extents,
                     InnermostFirst(merged.destination_shape),
                     alpha_extents,
                     Strides(alpha_pitch),
                     Strides(merged.source_pitch),
                     Strides(merged.destination_pitch)};
  }

  std::string BuildCLFlags(MemoryType input, MemoryType alpha, MemoryType output) const {
    const TensorDataType type = op_info.inputs[0].type;
    const std::string element = TensorTypeToCLDataType(type);
    const auto space = [](const std::string& operand, MemoryType kind) {
      return " -DADDR_SPACE_" + operand + "=" + AddressSpace(kind);
    };
    return space("SRC", input) + space("ALPHA", alpha) + space("DST", output) +
           UniPointerOption("SRC", input, element) + UniPointerOption("ALPHA", alpha, element) +
           UniPointerOption("DST", output, element) + PairPointerOption("SRC", input, type) +
           PairPointerOption("DST", output, type) + TypeFlag(type) +
           (is_leaky_ ? " -DIsLeakyRELU" : "") + " -cl-restrict-access";
  }

  bool ReadsSize(bool of_input, size_t i) const override {
    // A single value needs no size, since DescribeTile then writes extents of 1 whatever the tile
    // has.
    return !of_input || i == 0 || !is_leaky_;
  }

  bool Generate(const Tile& tile) override {
    const std::optional<PReluTile> block = DescribeTile(tile);
    if (!block) return false;
    const std::optional<uint64_t> alpha_start =
        is_leaky_ ? 0 : AlphaStart(tile.job.inputs[0], tile.job.inputs[1]);
    if (!alpha_start) return tile.Refuse("alpha's tile doesn't reach all of the input's");
    const MappedMemory input = tile.Map(tile.job.inputs[0]), output = tile.Map(tile.job.outputs[0]);
    const MappedMemory alpha = tile.Map(tile.job.inputs[1], *alpha_start);
    const auto options = [&] { return BuildCLFlags(input.kind(), alpha.kind(), output.kind()); };
    tile.log("<name>::", {{"flag:", options}, "Run with prelu kernel"});

    // Arguments go in by position: buffers at 0 to 2, the block at 3, the loops at 4 to 6 and the
    // eight remaining numbers at 7 to 14. One put in between moves all behind it and makes the
    // group names, which show up in error lines, wrong.
    ArgumentList arguments = {{"0", input.placed()}, {"1", output.placed()}, {"2", alpha.placed()}};
    arguments.BeginGroup("3");
    arguments.Add("mPReluTile4D", *block);
    arguments.BeginGroup("4~6");
    // A row of 150 makes 2 blocks of 64 and leaves 22; the remainder is at most 63, so it fits 8
    // bits.
    arguments.Add({{"loopCntW=", block->input_extents[1] >> 1},
                   {"loopCntC=", block->input_extents[0] >> 6},
                   {"remainC=", static_cast<uint8_t>(block->input_extents[0] & 63)}});
    arguments.BeginGroup("7~14");
    const auto zero_point = [](const Tensor_V2_0& tensor) {
      return static_cast<int16_t>(FirstZeroPoint(tensor));
    };
    arguments.Add({{"PosMultiplier=", positive_.value},
                   {"NegMultiplier=", negative_.value},
                   {"ZeroPtInput=", zero_point(op_info.inputs[0])},
                   {"ZeroPtOutput=", zero_point(op_info.outputs[0])},
                   {"ZeroPtAlpha=", zero_point(op_info.inputs[1])},
                   {"PosOutShift=", positive_.right_shift},
                   {"NegOutShift=", negative_.right_shift},
                   {"BroadCastMode = ", broadcast_mode_}});

    const char* type = op_info.inputs[0].type == TensorDataType::UInt8 ? "u8_" : "i8_";
    // Alpha alone in L1 has a program of its own; PlaceWord names the other cases. For a single
    // slope and unsigned bytes the pieces then give prelu_leaky_u8_dram_alpha_l1_bin.
    const bool is_alpha_apart = input.InDram() && alpha.InL1() && output.InDram();
    const char* place = is_alpha_apart ? "dram_alpha_l1" : PlaceWord(input, alpha, output);
    return tile.Launch({.program = {"prelu_", is_leaky_ ? "leaky_" : "", type, place, "_bin"},
                        .kernel = "prelu",
                        .arguments = arguments,
                        .work = AllComputeUnits(tile.device()),
                        .name = tile.JobName("PRelu"),
                        .words = &kWords});
  }

  Multiplier positive_, negative_;  // for inputs of either sign
  int8_t broadcast_mode_ = 0;
  bool is_leaky_ = false;  // alpha is a single value
};

static const ZelkOpRegistry<PRelu> registry(BuiltinOperator::PRELU);

}  // namespace brivon::zelk::ops
