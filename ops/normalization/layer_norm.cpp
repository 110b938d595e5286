// Every row normalised along the last axis.
#include <algorithm>
#include <string>

#include "framework/description.h"
#include "framework/extents.h"
#include "framework/registration.h"
#include "ops/normalization/affine_norm.h"

namespace brivon::zelk::ops {
namespace {

constexpr NormKernel kKernel{
    .name = "layer_norm",
    .gamma = "tilejob.inputs.at(2)",
    .beta = "tilejob.inputs.at(3)",
    .names_output_last = false,
    .words = {
        .no_program = "[VLX NN] Layernorm::no suitable prebuilt kernel, run empty kernel!",
        .refused_launch = "ERROR: <name>::GenKernels: failed to addNDRangeKernelVLX, err_code="}};

}  // namespace

class LayerNorm : public AffineNorm {
 public:
  using AffineNorm::AffineNorm;
  static constexpr char kName[] = "[VLX NN] LayerNorm";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (!(check.InputCount(4) && check.OutputCount(1) && check.InputRank(0, 3) &&
          check.InputRank(1, 1, 1) && check.InputRank(2, 1, 1) && check.InputRank(3, 1, 1) &&
          check.OutputRank(0, 3) && check.InputType(0, kNormTypes) &&
          check.OutputType(0, kNormTypes) && check.SameType(0, 0) && check.SameType(2, 0) &&
          check.SameType(3, 0) && check.InputDimensions(0) && check.InputDimensions(1) &&
          check.InputDimensions(2) && check.InputDimensions(3) && check.OutputDimensions(0) &&
          check.SameShape(0, 0))) {
      return false;
    }
    const std::optional<int32_t> axis = ConstantValue<int32_t>(info.inputs[1]);
    const size_t last = info.inputs[0].shape.dims.size() - 1;
    return check.Require(axis.has_value(), "Input 1 is no constant axis") &&
           check.Require(*axis == -1 || *axis == static_cast<int32_t>(last), "axis(", *axis,
                         ") is not supported!") &&
           HasValueForEachChannel(check, info, 2) && HasValueForEachChannel(check, info, 3) &&
           check.InputExtent(0, last, kLargestNormExtent) &&
           check.Require(OptionsOf<LayerNormOptions>(info) != nullptr,
                         "LayerNorm options are missing");
  }

 private:
  void ProposeTiles() override {
    Shape_V2_0 row = op_info.inputs[0].shape;
    std::fill(row.dims.begin(), row.dims.end() - 1, 1);
    ProposeNormTiles(std::move(row), 1);
  }

  bool Generate(const Tile& tile) override {
    if (!HasNormLayout(tile.job)) return false;
    const TensorDataType type = op_info.inputs[0].type;
    const RecordExtents extents = FourEntries(tile.job.inputs[0].shape.dims, 1);
    const size_t last = tile.job.inputs[0].shape.dims.size() - 1;
    const NormTile norm{
        .input = tile.MapAtOffset(tile.job.inputs[0], type),
        .output = tile.MapAtOffset(tile.job.outputs[0], type),
        .gamma = tile.MapAtOffset(tile.job.inputs[2], type),
        .beta = tile.MapAtOffset(tile.job.inputs[3], type),
        .epsilon = OptionsOf<LayerNormOptions>(op_info)->mEpsilon,
        .sizes = {{{"batch", extents[0]},
                   {"height", extents[1]},
                   {"width", extents[2]},
                   {"channel", extents[3]},
                   {"pitch_input", tile.job.inputs[0].pitch.dims[last]},
                   {"pitch_output", tile.job.outputs[0].pitch.dims[last]}}},
    };
    const std::string word = TensorTypeToProgramWord(type);
    const char* place = PlaceWord(norm.input, norm.output, norm.gamma, norm.beta);
    ZELK_LOG(DEBUG) << "[VLX NN] " << place << " & " << word;
    return Launch(kKernel, {"layer_norm_", word, "_", place, "_bin"}, norm, tile);
  }
};

static const ZelkOpRegistry<LayerNorm> registry(OwnOperator::LAYER_NORM);

}  // namespace brivon::zelk::ops
