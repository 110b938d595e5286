// The largest element under a window that moves over height and width.
#include <algorithm>
#include <limits>
#include <optional>

#include "engines/rescaling.h"
#include "framework/kernel_extents.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "ops/reduction/pooling.h"
#include "ops/reduction/reduction_rules.h"

namespace brivon::zelk::ops {
namespace {

// Signed and unsigned tiles launch the same entry point; what tells them apart is the program that
// Variant::ProgramFor names.
constexpr char kKernel[] = "max_pool_U8";
constexpr int32_t kLargestFilter = 16;
// Pad and ProposeTiles both rely on it: stored channels are rounded up to whole blocks, and a
// proposed tile is at most one block deep.
constexpr int32_t kChannelBlock = 128;  // that a kernel reads at once

// What the kernels know of a tile, from the innermost dimension on.
struct TileInfo4D {
  // The order is C, W, H, N, so entry 2 counts the rows that DescribeTile splits in half.
  std::array<uint16_t, 4> output_extents;
  // How far apart neighbours along W, H and N lie, then the pitch of N itself.
  std::array<uint32_t, 4> input_pitches;
  std::array<uint32_t, 4> output_pitches;
};
// Four 16-bit extents take 8 bytes and the two arrays of pitches 16 each, which leaves no gaps.
// Generate passes the struct to the kernel as one argument, so a change of layout has to be made
// on both sides.
static_assert(sizeof(TileInfo4D) == 40);

struct TileArguments {
  TileInfo4D param4D;
  // Where the second half of the output's rows begins in both operands.
  uint32_t group_src_offset;
  uint32_t group_dst_offset;
};

// Nothing, after an ERROR line, for a tile that the arguments can't hold.
std::optional<TileArguments> DescribeTile(const Tile& tile, int32_t stride) {
  const Shape_V2_0 &output = tile.job.outputs[0].shape, &output_pitch = tile.job.outputs[0].pitch;
  const Shape_V2_0& input_pitch = tile.job.inputs[0].pitch;
  const KernelExtents extents = InnermostFirst(output);
  TileInfo4D param4D{{}, OuterStrides(input_pitch), OuterStrides(output_pitch)};
  bool fits = true;
  // The cast drops the high bits and the comparison notices it: 65536 becomes 0, which differs
  // from 65536. The loop finishes for all four entries, and the tile is refused further down.
  for (size_t k = 0; k < 4; ++k) {
    param4D.output_extents[k] = static_cast<uint16_t>(extents[k]);
    fits = fits && param4D.output_extents[k] == extents[k];
  }
  // Rounds up, so the first half gets the odd row: 5 rows split into 3 and 2. With a single row
  // the second half is empty and its offsets lie just behind the first.
  const uint64_t first_rows = (param4D.output_extents[2] + 1) / 2;
  // Output row r reads from input row r * stride, hence the extra factor. With 5 output rows,
  // stride 2 and 1280 between input rows, the second half begins at 3 * 1280 * 2 = 7680. The
  // product is taken in 64 bits, where 32768 rows, a 32-bit pitch and a 16-bit stride can't
  // overflow, so the comparison with the 32-bit limit sees the true value.
  const uint64_t source_offset =
      first_rows * param4D.input_pitches[1] * static_cast<uint64_t>(stride);
  const uint64_t result_offset = first_rows * param4D.output_pitches[1];
  if (!fits || std::max(source_offset, result_offset) > std::numeric_limits<uint32_t>::max()) {
    tile.Refuse("no kernel computes an output tile of ", output.DebugStr(),
                " from an input pitch of ", input_pitch.DebugStr());
    return std::nullopt;
  }
  return TileArguments{param4D, static_cast<uint32_t>(source_offset),
                       static_cast<uint32_t>(result_offset)};
}

// Whether the rows of the input hold all windows, with the padding that the host put around them,
// and so do the images where one follows another.
bool HoldsWindows(const Tile& tile, const PoolingWindow& window) {
  const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
  const KernelExtents stored = InnermostFirst(input.pitch), windows = InnermostFirst(output.shape);
  const auto holds = [&](size_t d, const WindowAxis& axis) {
    // The last window starts at (count - 1) * stride and covers a filter from there: 5 windows of
    // 3 at stride 2 need 4 * 2 + 3 = 11 stored columns.
    return (int64_t{windows[d]} - 1) * axis.stride + axis.filter <= stored[d];
  };
  // Too narrow a row would let windows read into the row that follows. Too few rows matter here
  // once there is a second image for them to run into, so a lone image skips the test of the
  // height.
  return (holds(1, window.width) && (windows[3] == 1 || holds(2, window.height))) ||
         tile.Refuse("an input stored in ", input.pitch.DebugStr(), " doesn't hold the windows of ",
                     output.shape.DebugStr(), ": is a row or padding missing?");
}

// What a kernel does besides pooling.
struct Variant {
  // The three flags choose the program, and the last two also decide which optional arguments
  // Generate adds. Both have to come from the same Variant, or a kernel would get a list of
  // arguments that it wasn't built for.
  bool is_signed;
  bool requantises;
  bool activates;

  // There is none for an input in L1 whose output isn't.
  JoinedText ProgramFor(const MappedMemory& input, const MappedMemory& output) const {
    // An Int8 pool that requantises without an activation gives "max_pool_U8_s8_", the word for
    // the route, then "_requant" and "_bin".
    return {is_signed ? "max_pool_U8_s8_" : "max_pool_U8_u8_", RouteWord(input, output),
            requantises ? "_requant" : "", activates ? "_activate" : "", "_bin"};
  }

  // Generate writes this text to the log. The program itself is chosen by name in ProgramFor, so a
  // new option needs a change there as well.
  std::string BuildCLFlags(const MappedMemory& input, const MappedMemory& output) const {
    std::string options;
    if (activates) options += " -DDO_ACTIVATION";
    if (requantises) options += " -DDO_REQUANT";
    if (is_signed) options += " -DSIGNED";
    options += input.InL1() ? " -DSRC_SPACE=fast_global" : " -DSRC_SPACE=global";
    options += output.InL1() ? " -DDST_SPACE=fast_global" : " -DDST_SPACE=global";
    return options;
  }
};

}  // namespace

// Prepare has to come before the planning methods and Generate, as they read the options_ and
// window_ that it fills. Planning works on the whole operator, whereas Generate sees one tile at a
// time and refuses it before anything is launched if the kernel's arguments or the stored input
// don't suit it.
class MaxPool2D : public Pooling {
 public:
  using Pooling::Pooling;
  static constexpr char kName[] = "[VLX NN] MaxPool2D";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    const auto has_equal = [&](size_t dimension) {
      return info.inputs[0].shape.dims[dimension] == info.outputs[0].shape.dims[dimension];
    };
    // The order matters: the ranks are tested before has_equal indexes dimensions 0 and 3, and the
    // options are tested before the code below dereferences them.
    if (!(check.InputCount(1) && check.OutputCount(1) && check.InputRank(0, 4) &&
          check.OutputRank(0, 4) && check.InputType(0, kQuantised8Bit) && check.SameType(0, 0) &&
          HasPoolingDimensions(check, "Input", info.inputs[0].shape) &&
          HasPoolingDimensions(check, "Output", info.outputs[0].shape) &&
          check.Require(has_equal(0), "Input N is not equal to Output N") &&
          check.Require(has_equal(3), "Input C is not equal to Output C") &&
          HasPoolingOptions(check, info))) {
      return false;
    }
    const auto& options = *OptionsOf<Pool2DOptions>(info);
    // Once both strides are equal, the limits on strideH hold for strideW too. The lower limit of
    // 1 also keeps PoolTiles from dividing by zero, and the upper one lets Generate narrow strides
    // to 16 bits without loss.
    return check.Require(options.mStrideH == options.mStrideW, "strideH is not equal to strideW") &&
           check.Within("strideH", options.mStrideH, 1, SupportCheck::kLargestDimension) &&
           check.Within("filterHeight", options.mFilterHeight, 1, kLargestFilter) &&
           check.Within("filterWidth", options.mFilterWidth, 1, kLargestFilter) &&
           // What the arguments of the kernels hold.
           check.Within("strideH", options.mStrideH, 1, std::numeric_limits<uint16_t>::max()) &&
           FitsQuantParms(check, info) &&
           // A fused activation has its bounds in the scale of the output.
           (!Fuses(options.mFusedActivationFunction) ||
            (check.EightBitOperandsAreQuantised() && check.OutputScaleIsNotZero(0)));
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::kernel New a kernel with binary header",
      .no_program = "<name>::kernel Unsupported build combination! Run empty kernel!",
      .refused_argument = {"<name>::GenKernels: setArg(<argument>) fail, err: "},
      .refused_launch = {"<name>::addNDRangeKernelVLX, err: "}};

  // The base class goes first because the log below reads the window and the options that it
  // stores.
  void Prepare() override {
    Pooling::Prepare();
    // Indexed by the value of the enumerator, so the order must follow that of
    // ActivationFunctionType. Activations that Fuses rejects show as "None" instead of indexing
    // past the end.
    constexpr const char* kActivations[] = {"None", "RELU", "RELU1", "RELU6"};
    const ActivationFunctionType activation = options_->mFusedActivationFunction;
    const Tensor_V2_0 &input = op_info.inputs[0], &output = op_info.outputs[0];
    log({{"mScaleInput0 = ", FirstScale(input)},
         {"mScaleOutput0 = ", FirstScale(output)},
         {"mZeroPntInput0 = ", FirstZeroPoint(input)},
         {"mZeroPntOutput0 = ", FirstZeroPoint(output)},
         {"strideH = ", window_.height.stride},
         {"strideW = ", window_.width.stride},
         {"filterHeight = ", window_.height.filter},
         {"filterWidth = ", window_.width.filter},
         {"", options_->mPadding},
         {"fused_activation_function = ",
          kActivations[Fuses(activation) ? static_cast<int>(activation) : 0]}});
  }

  // Rounds up the innermost pitch of the input, so that a kernel reading whole blocks stays within
  // the channels of one position: 130 becomes 256, and 128 stays. Outputs keep their pitch, as do
  // an empty list and a shape without dimensions.
  void Pad(std::vector<Shape_V2_0>& pitches, bool are_inputs) const override {
    if (!are_inputs || pitches.empty() || pitches[0].dims.empty()) return;
    uint32_t& channels = pitches[0].dims.back();
    channels = (channels + kChannelBlock - 1) / kChannelBlock * kChannelBlock;
  }

  void ProposeTiles() override {
    // With a stride above 1 the limit is out of reach, so tiles keep the full width. A 3 x 3
    // filter on 1 x 224 x 224 x 256 proposes 1 x 3 x 3 x 128 at stride 1, but 1 x 3 x 224 x 128 at
    // stride 2.
    const int32_t columns =
        window_.width.stride > 1 ? std::numeric_limits<int32_t>::max() : window_.width.filter;
    // Axis 3 is the channels, which pooling doesn't mix. The padding is the lowest value that the
    // type stores, so it can't exceed an element and change a maximum.
    ProposeWindowTiles({1, window_.height.filter, columns, kChannelBlock}, 3,
                       StoredRange(op_info.inputs[0].type).lowest);
  }

  // Rounding down gives a tile that begins between two windows to the earlier one: without
  // padding, row 5 at stride 2 maps to output row 2.
  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    return PoolTiles(inputs, Rounding::kDown);
  }

  bool Generate(const Tile& tile) override {
    // The tests run from here to HoldsWindows before any memory is mapped, so a refused tile
    // leaves nothing behind.
    if (!HasShortStrides(tile)) return false;
    const std::optional<TileArguments> described = DescribeTile(tile, window_.height.stride);
    if (!described || !HoldsWindows(tile, window_)) return false;
    const MappedMemory input = tile.Map(tile.job.inputs[0]), output = tile.Map(tile.job.outputs[0]);
    const Tensor_V2_0& result = op_info.outputs[0];
    const ActivationFunctionType activation = options_->mFusedActivationFunction;
    const Variant variant{.is_signed = result.type == TensorDataType::Int8,
                          .requantises = NeedsRequantisation(op_info),
                          .activates = Fuses(activation)};
    const StoredRange range(result.type, activation, double{FirstScale(result)},
                            FirstZeroPoint(result));
    // Declared outside the branch because two later steps need it: the log shows it, and the
    // arguments take its parameters and scale. It stays empty when the quantisation of input and
    // output calls for no change.
    std::optional<Requantisation> requantisation;
    LogShapes(tile);
    if (variant.activates) tile.log({{"reluMin = ", range.lowest}, {"reluMax = ", range.highest}});
    if (variant.requantises) requantisation.emplace(op_info).Show(tile.log);
    tile.log("", {{"clFlags = ", [&] { return variant.BuildCLFlags(input, output); }}});

    ArgumentList arguments;
    // The casts keep the bits of signed bounds: -128 travels as the byte 128, which a signed
    // kernel has to read back as signed.
    if (variant.activates) {
      arguments.Add(
          {{"", static_cast<uint8_t>(range.lowest)}, {"", static_cast<uint8_t>(range.highest)}});
    }
    if (requantisation) {
      arguments.Add({{"", requantisation->parameters}, {"", requantisation->scale}});
    }
    // Optional arguments come first, so with both an activation and requantisation four of them
    // precede the input, though its label remains "0". The casts lose nothing, since IsSupported
    // limits filters to 16 and strides to 16 bits.
    arguments.Add({{"0", input.placed()},
                   {"1", output.placed()},
                   {"2", described->param4D},
                   {"", static_cast<uint16_t>(window_.height.filter)},
                   {"", static_cast<uint16_t>(window_.width.filter)},
                   {"", static_cast<uint16_t>(window_.height.stride)},
                   {"", static_cast<uint16_t>(window_.width.stride)},
                   {"", described->group_src_offset},
                   {"", described->group_dst_offset}});
    return tile.Launch({.program = variant.ProgramFor(input, output),
                        .kernel = kKernel,
                        .arguments = arguments,
                        .work = OneWorkGroup(tile.device()),
                        .name = kKernel + tile.JobName(""),
                        .words = &kWords});
  }

  static void LogShapes(const Tile& tile) {
    const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
    tile.log({{"tileInputShape = ", [&] { return FourDimensional(input.shape); }},
              {"tileOutputShape = ", [&] { return FourDimensional(output.shape); }},
              {"tileInputPitch4D = ", [&] { return FourDimensional(input.pitch); }},
              {"tileOutputPitch4D = ", [&] { return FourDimensional(output.pitch); }}});
  }
};

static const ZelkOpRegistry<MaxPool2D> registry(BuiltinOperator::MAX_POOL_2D);

}  // namespace brivon::zelk::ops
