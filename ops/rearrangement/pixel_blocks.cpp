#include "ops/rearrangement/pixel_blocks.h"

#include <span>

#include "framework/extents.h"
#include "framework/old_launch.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {
namespace {

// Height, width and channels: of a tile, or of where it begins.
using Pixels = std::span<uint32_t, 3>;

void Spread(Pixels pixels, int32_t size) {
  const auto divided = static_cast<int32_t>(pixels[2]) / size / size;
  pixels[0] *= static_cast<uint32_t>(size);
  pixels[1] *= static_cast<uint32_t>(size);
  pixels[2] = static_cast<uint32_t>(divided);
}

void Collect(Pixels pixels, int32_t size) {
  for (uint32_t& side : pixels.first<2>()) {
    side = static_cast<uint32_t>(static_cast<int32_t>(side) / size);
  }
  pixels[2] *= static_cast<uint32_t>(size) * static_cast<uint32_t>(size);
}

}  // namespace

bool PixelBlockOperator::KeepsElements(SupportCheck& check, const ZelkOpInfo_V2_0& info,
                                       const Design& design) {
  return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0, design.lowest_rank) &&
         check.OutputRank(0, design.lowest_rank) && check.InputType(0, design.types) &&
         check.OutputType(0, design.types) && check.SameType(0, 0) && check.InputDimensions(0) &&
         check.OutputDimensions(0) &&
         check.RequireQuietly(
             ElementCount(info.inputs[0].shape) == ElementCount(info.outputs[0].shape), design.name,
             "::IsSupported: input/output size is illegal.");
}

bool PixelBlockOperator::IsServed() const {
  if (!HasOperands(op_info, 1, 1, design_.name)) return false;
  const Tensor_V2_0& input = op_info.inputs[0];
  if (block_size_ >= 1 && input.shape.dims.size() >= design_.lowest_rank &&
      design_.types.Has(input.type)) {
    return true;
  }
  ZELK_LOG(ERROR) << design_.name << ": no kernel moves blocks of " << block_size_ << " in "
                  << TensorTypeToString(input.type) << " " << input.shape.DebugStr();
  return false;
}

bool PixelBlockOperator::IsServed(const TileJob_V2_0& job) const {
  if (!IsServed() || !HasOperands(job, 1, 1, design_.name) ||
      !FitsFourDimensions(job, design_.name)) {
    return false;
  }
  const Shape_V2_0 &input = job.inputs[0].shape, &output = job.outputs[0].shape;
  RecordExtents pixels = FourEntries((design_.spreads ? input : output).dims, 1);
  Spread(std::span(pixels).last<3>(), block_size_);
  if (pixels == FourEntries((design_.spreads ? output : input).dims, 1)) return true;
  ZELK_LOG(ERROR) << design_.name << "::GenKernels: with blocks of " << block_size_
                  << ", an input tile of " << input.DebugStr()
                  << " doesn't become an output tile of " << output.DebugStr();
  return false;
}

FusionInfo_V2_0& PixelBlockOperator::GetFusionInfo() {
  fusion_info.type = kTileFusion;
  return fusion_info;
}

void PixelBlockOperator::ProposeTile(uint32_t rows, uint32_t columns) {
  ZELK_LOG(DEBUG) << design_.name << "::GetTileInfo";
  tile_info.type = kBasicTiles;
  tile_info.tile_axis = 0;
  Shape_V2_0 tile = op_info.inputs[0].shape;
  const size_t rank = tile.dims.size();
  tile.dims[0] = 1;  // the batch, where there is one
  tile.dims[rank - 3] = rows;
  tile.dims[rank - 2] = columns;
  tile_info.basic_tile_shape = {std::move(tile)};
}

std::string PixelBlockOperator::LevelWords(const MappedMemory& input, const MappedMemory& output) {
  const std::string words = input.InL1() ? "l1" : "dram";
  if (input.InL1() == output.InL1()) return words;
  return words + (output.InL1() ? "_l1" : "_dram");
}

void PixelBlockOperator::LogChoice(const TileLaunch& launch, const MappedMemory& input,
                                   const MappedMemory& output) const {
  if (!launch.is_new()) {
    ZELK_LOG(DEBUG) << design_.name << "::GenKernels: kernel created before";
  } else if (!launch.is_empty()) {
    ZELK_LOG(INFO) << design_.name
                   << "::GetKernelWithBinary: input : " << (input.InL1() ? "L1" : "Dram")
                   << ", output : " << (output.InL1() ? "L1" : "Dram");
  }
}

std::vector<ShapeOffset> PixelBlockOperator::GetOutputShapeOffset(
    const std::vector<ShapeOffset>& inputs) {
  ZELK_LOG(DEBUG) << design_.name << "::GetOutputShapeOffset";
  for (const auto& [shape, offset] : inputs) {
    ZELK_LOG(DEBUG) << "Shape : " << shape;
    ZELK_LOG(DEBUG) << "Offset : " << offset;
  }
  if (!IsServed()) return {};
  const size_t rank = inputs.empty() ? 0 : inputs[0].first.dims.size();
  if (rank < 3 || inputs[0].second.offsets.size() < rank) {
    ZELK_LOG(ERROR) << design_.name
                    << "::GetOutputShapeOffset: there is no input tile with height, "
                    << "width and channels";
    return {};
  }
  std::vector<ShapeOffset> outputs = {inputs[0]};
  for (auto* entries : {&outputs[0].first.dims, &outputs[0].second.offsets}) {
    const Pixels pixels = std::span(*entries).subspan(rank - 3).first<3>();
    (design_.spreads ? Spread : Collect)(pixels, block_size_);
  }
  return outputs;
}

}  // namespace brivon::zelk::ops
