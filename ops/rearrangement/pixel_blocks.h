// What the operators share that move data between the channels of one pixel and a square block of
// pixels: planning, and the rules for their tensors and tiles.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "framework/data_type.h"
#include "framework/old_launch.h"
#include "framework/support_check.h"
#include "zelk/op_base.h"

namespace brivon::zelk::ops {

// What most of these kernels were compiled with.
inline constexpr char kTuningOptions[] =
    " -cl-restrict-access -cl-hw-loop=4  -cl-opt-vp-ring-assign-limit=4";

class PixelBlockOperator : public ZelkOpBase {
 public:
  FusionInfo_V2_0& GetFusionInfo() override;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) override;

 protected:
  struct Design {
    const char* name;  // messages begin with it
    bool spreads;      // each pixel over a block; otherwise blocks become pixels
    TypeSet types;
    size_t lowest_rank;
  };

  PixelBlockOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const Design& design,
                     int32_t block_size)
      : ZelkOpBase(info, std::move(delegate)), design_(design), block_size_(block_size) {}

  // The rules that come first in each support check: one output with the elements of one input.
  static bool KeepsElements(SupportCheck& check, const ZelkOpInfo_V2_0& info, const Design& design);

  // Whether the description can be planned for; an ERROR line says why not.
  bool IsServed() const;
  // The same for a tile, whose output has to be just what becomes of the input.
  bool IsServed(const TileJob_V2_0& job) const;

  // Of all channels.
  void ProposeTile(uint32_t rows, uint32_t columns);

  // Where the operands lie, in the words of program names: "dram" for both, "l1_dram". What isn't
  // in L1 counts as DRAM.
  static std::string LevelWords(const MappedMemory& input, const MappedMemory& output);
  void LogChoice(const TileLaunch& launch, const MappedMemory& input,
                 const MappedMemory& output) const;

  const Design& design_;
  const int32_t block_size_;  // in pixels along each side
};

}  // namespace brivon::zelk::ops
