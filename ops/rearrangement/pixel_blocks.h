// What the operators share that move data between the channels of one pixel and a square block of
// pixels: planning, and the rules for their tensors and tiles.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "framework/operator.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {

// What most of these kernels were compiled with.
inline constexpr char kTuningOptions[] =
    " -cl-restrict-access -cl-hw-loop=4  -cl-opt-vp-ring-assign-limit=4";

class PixelBlockOperator : public Operator {
 public:
  using Operator::Operator;

 protected:
  // The rules that come first in each support check: one output with the elements of one input.
  static bool KeepsElements(SupportCheck& check, const char* name, TypeSet types,
                            size_t lowest_rank);

  // Of as many rows as become whole pixels, and all channels.
  void ProposeTile(uint32_t columns);

  // What becomes of an input tile; nothing where it cuts blocks.
  std::optional<RecordExtents> OutputOf(const TileTensorInfo_V2_0& input) const;
  // Answers false, after an ERROR line, for a tile whose output is something else.
  bool RefuseOutput(const Tile& tile) const;

  // Squares of pixels in the input become squares in the output. One of them is the block, whose
  // side Prepare sets; the other stays a single pixel.
  uint32_t input_side_ = 1;
  uint32_t output_side_ = 1;
  int32_t block_size() const { return static_cast<int32_t>(input_side_ * output_side_); }

 private:
  // Height, width and channels: of a tile, or of where it begins.
  using Pixels = std::span<uint32_t, 3>;

  void ProposeFusion() override { fusion_info.type = kTileFusion; }
  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override;
  void MovePixels(Pixels pixels) const;
};

// Where data moves from and to, as the log has it.
inline JoinedText RouteText(const MappedMemory& input, const MappedMemory& output) {
  return {"input : ", input.InL1() ? "L1" : "Dram", ", output : ", output.InL1() ? "L1" : "Dram"};
}

}  // namespace brivon::zelk::ops
