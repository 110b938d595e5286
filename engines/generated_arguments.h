// The arguments of generated kernels, worked out from a tile. A kernel sees each operand in four
// dimensions, counted from the innermost, and names what it is told: "_input1_min_0" is where input
// 1 begins along the innermost one.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "engines/generated_kernel.h"
#include "engines/rescaling.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {

// Innermost dimension first.
using FourNames = std::array<const char*, 4>;
using FourValues = std::array<int32_t, 4>;

// What kernels call the values of an operand.
struct OperandNames {
  const char* buffer;
  const char* zero_point;
  const char* multiplier;
  const char* shift;
  FourNames broadcast_strides;
  FourNames origin;
  FourNames extents;
  FourNames strides;
};
#define ZELK_FOUR_NAMES(start) \
  { start "0", start "1", start "2", start "3" }
#define ZELK_OPERAND_NAMES(operand)                                              \
  {                                                                              \
    operand, operand "_offset", operand "_multiplier", operand "_shift",         \
        ZELK_FOUR_NAMES(operand "_stride"), ZELK_FOUR_NAMES(operand "_min_"),    \
        ZELK_FOUR_NAMES(operand "_extent_"), ZELK_FOUR_NAMES(operand "_stride_") \
  }
inline constexpr OperandNames kInput = ZELK_OPERAND_NAMES("_input");
inline constexpr OperandNames kInput1 = ZELK_OPERAND_NAMES("_input1");
inline constexpr OperandNames kInput2 = ZELK_OPERAND_NAMES("_input2");
inline constexpr OperandNames kOutput = ZELK_OPERAND_NAMES("_output");

// Where an operand's tile lies in its buffer.
struct OperandGeometry {
  FourValues origin;  // negated
  FourValues extents;
  FourValues strides;  // in elements
  FourValues pitch;

  explicit OperandGeometry(const TileExtents& tile);
  // An input stands still along a dimension in which it has one element and the other has more.
  FourValues BroadcastStrides(const OperandGeometry& other) const;
  // A kernel takes no step along a dimension in which an input stands still, not even to where the
  // tile begins. This takes that dimension out of the origin and tells the element with which the
  // kernel's memory has to begin instead. An input that repeats there as a whole, stored as one
  // element, has no other place: an offset that the host tells is then the output's.
  uint32_t LeaveOutRepeated(const FourValues& broadcast_strides,
                            const std::array<bool, 4>& repeats);
};

// The operands of a kernel that takes each element of its one input from the place of the output's.
struct UnaryOperands {
  MappedMemory input_memory;
  MappedMemory output_memory;
  OperandGeometry input;
  OperandGeometry output;

  // Nothing, after an ERROR line, for a tile whose input doesn't fill the output. A kernel may take
  // a tile as one row, whatever its shape.
  static std::optional<UnaryOperands> Describe(const Tile& tile, bool takes_rows = false);
};

// How a kernel sees one dimension of the output: in blocks of 2^block_bits elements. It takes,
// under these names, [the last element's place in its block, the number of blocks,] the number of
// full blocks, whether one is left unfinished, [and for each of a block's equal parts whether the
// unfinished block reaches it].
struct OutputBlocks {
  size_t dimension = 0;  // 0 is the innermost
  int block_bits = 6;
  int parts = 0;
  bool counts_unfinished = false;         // whether the kernel takes the first two
  std::array<const char*, 6> names = {};  // none: the kernel takes nothing of this

  // Whether the output has that dimension, and each value a name.
  constexpr bool IsSound() const {
    int given = 0;
    while (given < std::ssize(names) && names[given] != nullptr) ++given;
    return given == 0 || (dimension < 4 && given == (counts_unfinished ? 4 : 2) + parts);
  }
};

class GeneratedArguments : public ArgumentList {
 public:
  using ArgumentList::Add;
  // Whether a kernel may do without an operand's memory is for the device runtime to say.
  void Add(const char* name, const MappedMemory& memory) {
    Add(Argument::Nullable(name, memory.general()));
  }
  // From one dimension outwards: kernels take no stride for the innermost.
  void AddDimensions(const FourNames& names, const FourValues& values, size_t first = 0) {
    for (size_t k = first; k < 4; ++k) Add(names[k], values[k]);
  }
  // The kernel's type for a zero point is the wider one for inputs and its element for the output.
  template <class ZeroPoint>
  void AddRescaling(const OperandNames& names, const Rescaling& rescaling) {
    Add(names.zero_point, static_cast<ZeroPoint>(rescaling.offset));
    Add(names.multiplier, rescaling.multiplier);
    Add(names.shift, static_cast<uint8_t>(rescaling.right_shift));
  }
  void AddBlocks(const OutputBlocks& blocks, const FourValues& output_extents);

  // The list so far, with the local memory behind it that generated kernels take.
  const GeneratedArguments& Finish() {
    Add("for shared memory", LocalMemory{1});
    return *this;
  }
  // The same for kernels that take their work group's ids behind it, always 0.
  const GeneratedArguments& FinishWithWorkGroupIds() {
    Finish();
    for (int i = 0; i < 3; ++i) Add(Argument::Optional("work_group_id", 0));
    return *this;
  }
};

}  // namespace brivon::zelk::ops
