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
  enum class Move { kPixelsToBlocks, kBlocksToPixels };

  // The rules that come first in each support check: one output with the elements of one input.
  static bool KeepsElements(SupportCheck& check, const char* name, TypeSet types,
                            size_t lowest_rank);

  void PrepareMove(Move move, int32_t block_size);

  // The fewest rows of an input that become whole pixels, and the fewest columns.
  uint32_t SmallestSide() const;
  void ProposeTile(uint32_t rows, uint32_t columns);  // of all channels

  // What becomes of an input tile; nothing where it cuts blocks.
  std::optional<RecordExtents> OutputOf(const TileTensorInfo_V2_0& input) const;
  // Answers false, after an ERROR line, for a tile whose output is something else.
  bool RefuseOutput(const Tile& tile) const;

  int32_t block_size_ = 0;  // in pixels along each side

 private:
  // Height, width and channels: of a tile, or of where it begins.
  using Pixels = std::span<uint32_t, 3>;

  void ProposeFusion() override { fusion_info.type = kTileFusion; }
  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override;
  void MovePixels(Pixels pixels) const;

  Move move_ = Move::kPixelsToBlocks;
};

// Where data moves from and to, in the words of program names. What isn't in L1 counts as DRAM.
inline const char* RouteWord(const MappedMemory& input, const MappedMemory& output) {
  if (input.InL1()) return output.InL1() ? "l1" : "l1_dram";
  return output.InL1() ? "dram_l1" : "dram";
}
// The same as the log has it.
inline JoinedText RouteText(const MappedMemory& input, const MappedMemory& output) {
  return {"input : ", input.InL1() ? "L1" : "Dram", ", output : ", output.InL1() ? "L1" : "Dram"};
}

}  // namespace brivon::zelk::ops
