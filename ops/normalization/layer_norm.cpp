// Every row normalised along the last axis.
#include <algorithm>
#include <string>

#include "framework/description.h"
#include "framework/registration.h"
#include "framework/tile_geometry.h"
#include "ops/normalization/affine_norm.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] LayerNorm";
constexpr NormKernel kKernel{"layer_norm", "[VLX NN] Layernorm", "tilejob.inputs.at(2)",
                             "tilejob.inputs.at(3)", false};

// None for operands apart.
DeviceProgram ChooseProgram(TensorDataType type, const NormTile& tile) {
  const std::string word = TensorTypeToProgramWord(type), place = PlaceWord(tile.input);
  for (const MappedMemory* operand : {&tile.output, &tile.gamma, &tile.beta}) {
    if (PlaceWord(*operand) != place) return {};
  }
  ZELK_LOG(DEBUG) << "[VLX NN] " << place << " & " << word;
  return FindProgram("layer_norm_" + word + "_" + place + "_bin");
}

}  // namespace

class LayerNorm : public AffineNorm {
 public:
  LayerNorm(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : AffineNorm(info, std::move(delegate), kName, IsSupported) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  TileInfo_V2_0& GetTileInfo() override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;
};

bool LayerNorm::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << " LayerNormalization::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!(check.InputCount(4) && check.OutputCount(1) && check.InputRank(0, 3) &&
        check.InputRank(1, 1, 1) && check.InputRank(2, 1, 1) && check.InputRank(3, 1, 1) &&
        check.OutputRank(0, 3) && check.InputType(0, kNormTypes) &&
        check.OutputType(0, kNormTypes) && check.SameType(0, 0) && check.SameType(2, 0) &&
        check.SameType(3, 0) && check.InputDimensions(0) && check.InputDimensions(1) &&
        check.InputDimensions(2) && check.InputDimensions(3) && check.OutputDimensions(0) &&
        check.SameShape(0, 0))) {
    return false;
  }
  const auto* axis = ConstantValues<int32_t>(info.inputs[1], 1);
  const size_t last = info.inputs[0].shape.dims.size() - 1;
  return check.Require(axis != nullptr, "Input 1 is no constant axis") &&
         check.Require(*axis == -1 || *axis == static_cast<int32_t>(last), "axis(", *axis,
                       ") is not supported!") &&
         HasValueForEachChannel(check, info, 2) && HasValueForEachChannel(check, info, 3) &&
         check.InputExtent(0, last, kLargestNormExtent) &&
         check.Require(OptionsOf<LayerNormOptions>(info) != nullptr,
                       "LayerNorm options are missing");
}

// Tiles hold whole rows.
TileInfo_V2_0& LayerNorm::GetTileInfo() {
  if (!IsServed()) return tile_info;
  Shape_V2_0 row = op_info.inputs[0].shape;
  std::fill(row.dims.begin(), row.dims.end() - 1, 1);
  ProposeTiles(std::move(row), 1);
  return tile_info;
}

bool LayerNorm::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                           BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, kName);
  if (!IsServed(job)) return false;
  const TensorDataType type = op_info.inputs[0].type;
  const auto map = [&](const TileTensorInfo_V2_0& operand) {
    return MappedMemory(GetMemoryObject(operand, ElementSize(type)));
  };
  const RecordExtents extents = FourEntries(job.inputs[0].shape.dims, 1);
  const size_t last = job.inputs[0].shape.dims.size() - 1;
  const NormTile tile{
      .input = map(job.inputs[0]),
      .output = map(job.outputs[0]),
      .gamma = map(job.inputs[2]),
      .beta = map(job.inputs[3]),
      .epsilon = OptionsOf<LayerNormOptions>(op_info)->mEpsilon,
      .sizes = {{{"batch", extents[0]},
                 {"height", extents[1]},
                 {"width", extents[2]},
                 {"channel", extents[3]},
                 {"pitch_input", job.inputs[0].pitch.dims[last]},
                 {"pitch_output", job.outputs[0].pitch.dims[last]}}},
  };
  return Launch(kKernel, ChooseProgram(type, tile), tile, {clinfo, waitEvents, events}, job);
}

static const ZelkOpRegistry<LayerNorm> registry(OwnOperator::LAYER_NORM);

}  // namespace brivon::zelk::ops
