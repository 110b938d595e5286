// The average of the elements under a window that moves over height and width.
#include <algorithm>
#include <limits>
#include <tuple>

#include "engines/generated_arguments.h"
#include "engines/halide_common.h"
#include "engines/rescaling.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "ops/reduction/pooling.h"
#include "ops/reduction/reduction_rules.h"

namespace brivon::zelk::ops {
namespace {

constexpr int32_t kLargestFilter = 128;
constexpr int32_t kLargestStride = 16;

constexpr GeneratedKernel Kernel(const char* tag) {
  return {.name = "_kernel_output_s0___outermost___block_id_x4521cda1adbc3d926eda",
          .tag = tag,
          .only_in_l1 = true,
          .no_program = "[Halide] AveragePool2D: Unsupported build combination! Run empty kernel!"};
}
constexpr GeneratedKernel kInt8Kernel = Kernel("nn_averagepool2d_int8_t");
constexpr GeneratedKernel kUInt8Kernel = Kernel("nn_averagepool2d_uint8_t");

// Whether the window is as high or as wide as the input, so that it moves in one direction at most.
bool SpansInput(const Pool2DOptions& options, const Shape_V2_0& input) {
  const size_t rank = input.dims.size();
  if (rank < 2) return false;
  const size_t height = rank == 4 ? 1 : 0;
  return options.mFilterHeight == static_cast<int32_t>(input.dims[height]) ||
         options.mFilterWidth == static_cast<int32_t>(input.dims[height + 1]);
}

// What the host says that it put around a tile.
struct Margins {
  int32_t top, bottom, left, right;

  explicit Margins(const TileTensorInfo_V2_0& tile) {
    std::tie(top, bottom) = PaddingOf(1, tile.padding.pad_size);
    std::tie(left, right) = PaddingOf(2, tile.padding.pad_size);
  }
};

// Moves the start of a tile forward to where a window begins. Its end stays where it is.
void StartAtWindow(const WindowAxis& axis, size_t dimension, TileTensorInfo_V2_0& tile) {
  uint32_t &offset = tile.offset.offsets[dimension], &extent = tile.shape.dims[dimension];
  const uint32_t source_offset = FourEntries(tile.src_offset)[dimension];
  const int64_t start = int64_t{static_cast<int32_t>(offset)} + static_cast<int32_t>(source_offset);
  if (start == 0) return;
  const int64_t last = axis.stride - 1;
  const int64_t skipped = last - (axis.stride + start + axis.before - 1) % axis.stride;
  offset += static_cast<uint32_t>(skipped);
  extent = static_cast<uint32_t>(std::max<int64_t>(int64_t{extent} - skipped, 0));
}

}  // namespace

class AveragePool2D : public Pooling {
 public:
  using Pooling::Pooling;
  static constexpr char kName[] = "[Halide] AveragePool2D";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    const auto* options = OptionsOf<Pool2DOptions>(info);
    if (options != nullptr) {
      check.log({{"kernel_height=", options->mFilterHeight},
                 {"kernel_width=", options->mFilterWidth},
                 {"kernel_strideH=", options->mStrideH},
                 {"kernel_strideW=", options->mStrideW}});
    }
    if (!(check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) &&
          check.OutputRank(0) && check.InputType(0, kQuantised8Bit) &&
          check.OutputType(0, kQuantised8Bit) && check.SameType(0, 0) &&
          HasPoolingDimensions(check, "Input", info.inputs[0].shape) &&
          HasPoolingDimensions(check, "Output", info.outputs[0].shape) &&
          HasPoolingOptions(check, info))) {
      return false;
    }
    const double multiplier = ShiftedMultiplier(info);
    const int32_t largest_stride = SpansInput(*options, info.inputs[0].shape)
                                       ? std::numeric_limits<int32_t>::max()
                                       : kLargestStride;
    return check.Within("Filter height", options->mFilterHeight, 1, kLargestFilter) &&
           check.Within("Filter width", options->mFilterWidth, 1, kLargestFilter) &&
           check.Require(options->mStrideH == options->mStrideW,
                         "Stride height is not equal to stride width") &&
           check.RequireQuietly(multiplier > 0 && multiplier < 1,
                                "_real_output_multiplier must be > 0.0 and < 1.0") &&
           check.Within("Stride height", options->mStrideH, 1, largest_stride) &&
           check.EightBitOperandsAreQuantised() && check.InputZeroPointFitsByte(0) &&
           check.OutputZeroPointFitsByte(0);
  }

 private:
  void ProposeTiles() override {
    log({{"kernel_size[0]=", window_.height.filter}, {"kernel_size[1]=", window_.width.filter}});
    const int32_t width = static_cast<int32_t>(op_info.inputs[0].shape.dims.size()) - 2;
    ProposeWindowTiles({1, window_.height.stride, window_.width.stride, 64}, width, 0);
  }

  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    return PoolTiles(inputs, Rounding::kUp);
  }

  bool Generate(const Tile& tile) override {
    if (!HasShortStrides(tile, std::numeric_limits<int32_t>::max())) return false;
    const Tensor_V2_0 &source = op_info.inputs[0], &result = op_info.outputs[0];
    const Rescaling rescaling(FirstZeroPoint(result), ShiftedMultiplier(op_info));
    const StoredRange range(result.type, options_->mFusedActivationFunction, FirstScale(result),
                            rescaling.offset);
    const Margins margins(tile.job.inputs[0]);
    LogValues(tile, rescaling, margins);
    const TileJob_V2_0 aligned = AlignWithWindows(tile);
    tile.log("<name>::",
             {{"_activation_min_32 = ", range.lowest}, {"_activation_max_32 = ", range.highest}});

    const MappedMemory input_memory = tile.MapAtOffset(aligned.inputs[0], source.type);
    const MappedMemory output_memory = tile.MapAtOffset(aligned.outputs[0], result.type);
    OperandGeometry input(TileExtents(aligned.inputs[0])), output(TileExtents(aligned.outputs[0]));
    input.origin = output.origin = {};  // the buffers begin with the tile
    const auto byte = [](int32_t value) { return static_cast<uint8_t>(value); };
    GeneratedArguments arguments;
    arguments.Add("_output", output_memory);
    arguments.Add("_input", input_memory);
    arguments.Add("_filterH", window_.height.filter);
    arguments.Add("_filterW", window_.width.filter);
    arguments.Add("_input_extent_1", input.extents[1]);
    arguments.Add("_input_extent_2", input.extents[2]);
    arguments.AddDimensions(kInput.origin, input.origin);
    arguments.AddDimensions(kInput.strides, input.strides, 1);
    arguments.Add("_strideW", window_.width.stride);
    arguments.AddDimensions(kOutput.extents, output.extents);
    arguments.AddDimensions(kOutput.origin, output.origin);
    arguments.AddDimensions(kOutput.strides, output.strides, 1);
    arguments.Add("_output_multiplier", rescaling.multiplier);
    arguments.Add("_strideH", window_.height.stride);
    arguments.Add("_pad_top", margins.top);
    arguments.Add("_pad_bottom", margins.bottom);
    arguments.Add("_pad_left", margins.left);
    arguments.Add("_pad_right", margins.right);
    arguments.Add("_output_shift", byte(rescaling.right_shift));
    arguments.Add("_output_offset", byte(rescaling.offset));
    arguments.Add("_input_offset", byte(FirstZeroPoint(source)));
    arguments.Add("_activation_min", byte(range.lowest));
    arguments.Add("_activation_max", byte(range.highest));
    return LaunchGenerated(tile, source.type == TensorDataType::Int8 ? kInt8Kernel : kUInt8Kernel,
                           arguments.Finish());
  }

  // The tile in four dimensions, from the first window on that begins in it.
  TileJob_V2_0 AlignWithWindows(const Tile& tile) const {
    TileJob_V2_0 aligned = HalideCommon::LegalizeTileJob(tile.job, {4}, {4});
    tile.log("", {{"Original tilejob: ", tile.job}, {"New tilejob: ", aligned}});
    StartAtWindow(window_.height, 1, aligned.inputs[0]);
    StartAtWindow(window_.width, 2, aligned.inputs[0]);
    tile.log("", {{"final tilejob: ", aligned}});
    return aligned;
  }

  void LogValues(const Tile& tile, const Rescaling& rescaling, const Margins& margins) const {
    const int32_t input_offset = FirstZeroPoint(op_info.inputs[0]);
    tile.log("<name>::", {{"_input_offset_32 = ", input_offset},
                          {"_output_offset_32 = ", rescaling.offset},
                          {"_output_multiplier_32 = ", rescaling.multiplier},
                          {"_output_shift_32 = ", rescaling.right_shift},
                          {"_input_offset_32 = ", input_offset},
                          "_activation_min_32 = 0",
                          "_activation_max_32 = 0",
                          {"_filterW_32 = ", window_.width.filter},
                          {"_filterH_32 = ", window_.height.filter},
                          {"_strideW_32 = ", window_.width.stride},
                          {"_strideH_32 = ", window_.height.stride},
                          {"_pad_left_32 = ", margins.left},
                          {"_pad_right_32 = ", margins.right},
                          {"_pad_top_32 = ", margins.top},
                          {"_pad_bottom_32 = ", margins.bottom}});
  }
};

static const ZelkOpRegistry<AveragePool2D> registry(BuiltinOperator::AVERAGE_POOL_2D);

}  // namespace brivon::zelk::ops
