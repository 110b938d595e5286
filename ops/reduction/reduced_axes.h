// The dimensions that Reduce and ReduceMath turn into one element each, and what that makes of a
// tile.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <optional>

#include "framework/kernel_extents.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

// Whether input 1 is a constant that lists axes of input 0, counted from either end. A larger axis
// than that of the last dimension has no effect.
bool HasAxes(SupportCheck& check, const ZelkOpInfo_V2_0& info, int32_t largest);

// What kernels know of a tile of input 0 and of its part of output 0, innermost dimension first.
struct ReducedTile {
  std::array<uint16_t, 4> input_extents;
  std::array<uint16_t, 4> output_extents;
  KernelExtents input_strides;
  KernelExtents output_strides;
};

// Dimensions count from the innermost one.
class ReducedAxes {
 public:
  ReducedAxes() = default;
  // Those of a description that HasAxes. Reduced dimensions stay in the output with an extent of 1,
  // or disappear from it.
  ReducedAxes(const ZelkOpInfo_V2_0& info, bool stay);

  bool Has(size_t dimension) const { return (config_ >> dimension & 1) != 0; }
  uint8_t config() const { return config_; }  // a bit for each, as kernels take it
  size_t count() const { return static_cast<size_t>(std::popcount(config_)); }

  // Whether the output has room for every dimension that the reduction leaves.
  bool HaveOutputRank(SupportCheck& check) const;
  // The elements of input 0 that make one of the output; nothing beyond 32 bits.
  std::optional<uint32_t> ReducedCount(const Shape_V2_0& input) const;
  // The elements that remain; the largest number there is beyond 32 bits.
  uint32_t RemainingCount(const Shape_V2_0& input) const;

  // Extents or offsets of input 0 with this value in place of the reduced ones.
  KernelExtents Reduce(KernelExtents input, uint32_t value) const;
  ShapeOffset OutputTile(const ShapeOffset& input) const;
  // Extents or pitches of output 0 where input 0 has the dimensions that they belong to.
  Shape_V2_0 AlignWithInput(const Shape_V2_0& output) const;
  // Nothing, after an ERROR line, for a tile that the kernels can't be told about.
  std::optional<ReducedTile> Describe(const Tile& tile) const;

 private:
  size_t RemainingRank() const { return input_rank_ - count(); }

  bool stay_ = false;
  uint8_t config_ = 0;
  size_t input_rank_ = 0;
  size_t output_rank_ = 0;
};

// Whether the kernels take every extent of the tile that an operator proposes for input 0.
bool HasShortExtents(SupportCheck& check, const Shape_V2_0& tile);

}  // namespace brivon::zelk::ops
