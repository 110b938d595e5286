/*
 * Works out how shapes and offsets change when channels and square blocks of pixels trade places.
 * The two sides decide the direction, so they must be set before tiles are proposed or converted.
 * MovePixels does the arithmetic for planning, in OutputTiles, and for the check of a real tile,
 * in OutputOf.
 */
#include "ops/rearrangement/pixel_blocks.h"

#include <utility>

#include "framework/completed_tile.h"

namespace brivon::zelk::ops {

bool PixelBlockOperator::KeepsElements(SupportCheck& check, const char* name, TypeSet types,
                                       size_t lowest_rank) {
  const ZelkOpInfo_V2_0& info = check.info();
  return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0, lowest_rank) &&
         check.OutputRank(0, lowest_rank) && check.InputType(0, types) &&
         check.OutputType(0, types) && check.SameType(0, 0) && check.InputDimensions(0) &&
         check.OutputDimensions(0) &&
         check.RequireQuietly(
             ElementCount(info.inputs[0].shape) == ElementCount(info.outputs[0].shape), name,
             "::IsSupported: input/output size is illegal.");
}

void PixelBlockOperator::ProposeTile(uint32_t columns) {
  tile_info.type = kBasicTiles;
  tile_info.tile_axis = 0;
  Shape_V2_0 tile = op_info.inputs[0].shape;
  const size_t rank = tile.dims.size();
  tile.dims[0] = 1;  // the batch, where there is one
  // This must follow the line for the batch: with rank 3 both write entry 0, and the rows have to
  // win. The rank is at least 3 after KeepsElements.
  tile.dims[rank - 3] = input_side_;
  tile.dims[rank - 2] = columns;
  tile_info.basic_tile_shape = {std::move(tile)};
}

void PixelBlockOperator::MovePixels(Pixels pixels) const {
  const auto scale = [](uint32_t& extent, int32_t from, uint32_t to) {
    extent = static_cast<int32_t>(extent) / from * to;  // an open size is negative
  };
  // Height and width are scaled once, the channels once in each round. With an output side of 2,
  // 4x4x16 becomes 8x8x4, the channels going from 16 to 8 to 4.
  for (uint32_t& side : pixels.first<2>()) {
    scale(side, input_side_, output_side_);
    scale(pixels[2], output_side_, input_side_);  // the channels, once for each side
  }
}

std::vector<ShapeOffset> PixelBlockOperator::OutputTiles(const std::vector<ShapeOffset>& inputs) {
  for (const auto& [shape, offset] : inputs) log("", {{"Shape : ", shape}, {"Offset : ", offset}});
  const size_t rank = inputs.empty() ? 0 : inputs[0].first.dims.size();
  if (rank < 3) {
    ZELK_LOG(ERROR) << name() << "::GetOutputShapeOffset: there is no input tile with height, "
                    << "width and channels";
    return {};
  }
  std::vector<ShapeOffset> outputs = {CompleteTile(inputs[0])};
  // Offsets scale as extents do: with an output side of 2, a tile that begins at row 4 yields one
  // that begins at row 8. Batch entries are left alone.
  for (auto* entries : {&outputs[0].first.dims, &outputs[0].second.offsets}) {
    MovePixels(std::span(*entries).subspan(rank - 3).first<3>());
  }
  return outputs;
}

std::optional<RecordExtents> PixelBlockOperator::OutputOf(const TileTensorInfo_V2_0& input) const {
  RecordExtents extents = FourEntries(input.shape);
  // An input side of 2 refuses a height of 5, while a side of 1 divides everything. The division
  // in MovePixels would drop the remainder without notice.
  if (extents[1] % input_side_ != 0 || extents[2] % input_side_ != 0) return std::nullopt;
  MovePixels(std::span(extents).last<3>());
  return extents;
}

bool PixelBlockOperator::RefuseOutput(const Tile& tile) const {
  return tile.Refuse("with blocks of ", block_size(), ", an input tile of ",
                     tile.job.inputs[0].shape.DebugStr(), " doesn't become an output tile of ",
                     tile.job.outputs[0].shape.DebugStr());
}

}  // namespace brivon::zelk::ops
