// Where a tile lies, and how its operands relate to each other.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Row-major, among all tiles of the operator.
uint32_t TileIndex(const TileJob_V2_0& job);
uint32_t TileCount(const TileJob_V2_0& job);
// Both as the DEBUG lines at the start of a tile.
void LogTilePosition(const TileJob_V2_0& job, std::string_view name);

// Whether the job has the operands that an operator reads, each with a size and a pitch for every
// dimension; an ERROR line in the operator's name says what is missing.
bool HasOperands(const TileJob_V2_0& job, size_t inputs, size_t outputs, std::string_view name);

// Its two parts, for operators that don't read the extents of every operand.
bool HasOperandCount(const TileJob_V2_0& job, size_t inputs, size_t outputs, std::string_view name);
bool HasExtents(const TileTensorInfo_V2_0& operand, std::string_view name);

// A dynamic dimension counts -1.
uint64_t ElementCount(const Shape_V2_0& shape);
// Nothing for a count beyond 32 bits, as that of a dynamic dimension always is.
std::optional<uint32_t> BoundedElementCount(std::span<const uint32_t> extents);

// Whether a description has the tensors that an operator reads, with an ERROR line if not.
bool HasOperands(const ZelkOpInfo_V2_0& info, size_t inputs, size_t outputs, std::string_view name);

// Whether the elements of an operand follow each other without a gap.
bool IsDense(const TileTensorInfo_V2_0& operand);
// Whether its rows do: then the innermost pitch is the distance between any two neighbours.
bool HasDenseRows(const TileTensorInfo_V2_0& operand);
// Passes on whether a kernel reaches every element of an operand, though it isn't told the whole
// pitch. An ERROR line in the operator's name says if not.
bool IsReached(const TileTensorInfo_V2_0& operand, bool is_reached, std::string_view name);
// For kernels that know neither tiles nor pitches: whether the job has every tensor of the
// description, whole and without gaps. An ERROR line says if not.
bool HasWholeOperands(const TileJob_V2_0& job, const ZelkOpInfo_V2_0& info, std::string_view name);

// Four entries, outermost first, whatever the rank.
Shape_V2_0 FourDimensional(Shape_V2_0 shape);
Offset_V2_0 FourDimensional(Offset_V2_0 offset);

// Four entries as the records order them: outermost first.
using RecordExtents = std::array<uint32_t, 4>;
// The filler stands for missing outer entries.
RecordExtents FourEntries(const std::vector<uint32_t>& values, uint32_t filler);

// One tile operand in four dimensions.
struct TileExtents {
  RecordExtents shape;
  RecordExtents pitch;
  RecordExtents offset;

  explicit TileExtents(const TileTensorInfo_V2_0& operand);
};

// A tile with every dimension that is dense on both sides folded into its outer neighbour. Operands
// of different rank meet at their innermost dimension.
struct MergedTile {
  Shape_V2_0 source_shape;
  Shape_V2_0 source_pitch;
  Shape_V2_0 destination_shape;
  Shape_V2_0 destination_pitch;
  uint8_t rank = 0;
};
MergedTile MergeTileShapes(const TileTensorInfo_V2_0& source,
                           const TileTensorInfo_V2_0& destination);

// Whether an input tile has an element for each of the output's. An ERROR line says if not, as with
// the next functions.
bool HaveEqualSize(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                   std::string_view name);
// The same for kernels that follow the output's dimensions in the input.
bool HaveEqualExtents(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output,
                      std::string_view name);
bool FitsFourDimensions(const TileJob_V2_0& job, std::string_view name);
// Whether kernels compute all of a tile made from input 0, in the four dimensions that they know.
bool FitsKernel(const TileJob_V2_0& job, const MergedTile& tile, std::string_view name);
// The same for kernels that take every operand as it is. Inputs that broadcast may have a single
// element where another has more, and constants that the operator added stand last, of any size.
bool FitsKernel(const TileJob_V2_0& job, bool broadcasts, std::string_view name,
                size_t constants = 0);

// Four entries as kernels take them: innermost first. Neither order converts to the other, except
// by the next functions.
struct Extents4 {
  std::array<uint32_t, 4> entries;

  uint32_t operator[](size_t dimension) const { return entries[dimension]; }
  bool operator==(const Extents4&) const = default;
};
Extents4 InnermostFirst(const Shape_V2_0& shape);
Extents4 InnermostFirst(const Offset_V2_0& offset);
// The distance in elements between neighbours along each dimension.
Extents4 Strides(const Shape_V2_0& pitch);
// The same without the innermost dimension, whose neighbours touch, and with the outermost pitch
// behind it: the order of some kernels' records.
std::array<uint32_t, 4> OuterStrides(const Shape_V2_0& pitch);
// The row-major index of an operand's offset, counted in the tile's own shape.
uint32_t LinearOffset(const TileTensorInfo_V2_0& operand);

// The four-dimensional shape that the inputs broadcast to.
Shape_V2_0 BroadcastShape(const std::vector<Tensor_V2_0>& inputs);

// Whether some input repeats along a dimension of another.
bool IsBroadcastOrNot(const ZelkOpInfo_V2_0& info);

}  // namespace brivon::zelk::ops
