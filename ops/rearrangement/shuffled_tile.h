// What the kernels of ChannelShuffle are told of a tile.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "framework/operator.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {

struct ShuffledAxis {
  size_t index = 0;  // in four dimensions
  uint32_t size = 0;
  uint32_t group_count = 0;
  uint32_t group_size = 0;
  // A row that is short enough for a table of where its entries come from.
  bool has_table = false;
};

class ShuffledTile {
 public:
  // Nothing, after an ERROR line, for a tile that no kernel can be told about.
  static std::optional<ShuffledTile> Describe(const Tile& tile, const ShuffledAxis& axis);

  void Show(const CallLog& log) const;
  // Whether whatever lies behind the axis moves as one, without gaps. No tile with a table does.
  bool MovesInBlocks() const { return moves_in_blocks_; }
  // The last part in the names of its programs.
  std::string Variant() const;
  // Those that follow the buffers.
  void AddArguments(ArgumentList& arguments) const;
  std::string BuildCLFlags(const MappedMemory& input, const MappedMemory& output,
                           const MappedMemory& table) const;

 private:
  struct Operand : TileExtents {
    size_t rank;

    explicit Operand(const TileTensorInfo_V2_0& operand)
        : TileExtents(operand), rank(operand.shape.dims.size()) {}
  };

  // How far neighbours along the outer dimensions lie apart, and where the tile begins.
  struct Storage {
    uint64_t row;
    uint64_t slice;
    uint64_t cube;
    uint64_t start;

    explicit Storage(const Operand& tile);
  };

  ShuffledTile(const ShuffledAxis& axis, const Operand& input, const Operand& output);

  uint64_t OuterLoops() const { return outer_size_ < 4 ? 0 : outer_size_ / 4 - 1; }
  uint64_t OuterRest() const { return outer_size_ % 4; }
  uint64_t BlockSize() const { return axis_.size * inner_size_; }
  uint64_t InnerLoops() const;
  bool HasInnerRest() const;
  bool IsSmall() const;
  uint64_t InnerRest() const;  // all of a small block

  size_t rank_;
  ShuffledAxis axis_;
  bool moves_in_blocks_ = false;
  RecordExtents extents_;
  Storage source_;
  Storage destination_;
  // Entries before the axis and behind it, as many as a kernel takes as one dimension.
  uint64_t outer_size_;
  uint64_t inner_size_;
};

}  // namespace brivon::zelk::ops
