#include "ops/rearrangement/shuffled_tile.h"

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>
#include <span>

#include "framework/option_text.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

constexpr size_t kLastAxis = 3;
constexpr uint64_t kLanes = 64;  // bytes that kernels move at once

// Of the dimensions from the first to before the end.
uint64_t CountEntries(const RecordExtents& shape, size_t first, size_t end) {
  return std::accumulate(shape.begin() + first, shape.begin() + end, uint64_t{1},
                         std::multiplies<>());
}

}  // namespace

std::optional<ShuffledTile> ShuffledTile::Describe(const Tile& tile, const ShuffledAxis& axis) {
  const TileTensorInfo_V2_0 &from = tile.job.inputs[0], &to = tile.job.outputs[0];
  const Operand input(from);
  Operand output(to);
  const bool is_reshaped = output.shape != input.shape;
  if (input.shape[axis.index] != axis.size || (is_reshaped && !IsDense(to))) {
    tile.Refuse("no kernel shuffles ", axis.size, " entries of an input tile of ",
                from.shape.DebugStr(), " into an output tile of ", to.shape.DebugStr());
    return std::nullopt;
  }
  if (is_reshaped) {  // it takes the same elements in the same order
    output.offset = {0, 0, 0, static_cast<uint32_t>(Storage(output).start)};
    output.shape = output.pitch = input.shape;
  }
  return ShuffledTile(axis, input, output);
}

// Along a dimension that the tensor lacks, neighbours would follow each other without a gap.
ShuffledTile::Storage::Storage(const Operand& tile)
    : row(tile.rank > 1 ? tile.pitch[3] : tile.shape[3]),
      slice(row * (tile.rank > 2 ? tile.pitch[2] : tile.shape[2])),
      cube(slice * (tile.rank > 3 ? tile.pitch[1] : tile.shape[1])),
      start(tile.offset[0] * cube + tile.offset[1] * slice + tile.offset[2] * row +
            tile.offset[3]) {}

ShuffledTile::ShuffledTile(const ShuffledAxis& axis, const Operand& input, const Operand& output)
    : rank_(input.rank),
      axis_(axis),
      extents_(input.shape),
      source_(input),
      destination_(output),
      outer_size_(axis.index == 0 ? 1 : input.shape[axis.index - 1]),
      inner_size_(axis.index == kLastAxis ? 1 : input.shape[kLastAxis]) {
  // Dimensions before the axis only count as one where the input has no room, not even behind it.
  if (!std::equal(input.shape.begin(), input.shape.begin() + axis.index, input.pitch.begin())) {
    return;
  }
  // Along the last axis kernels know the distance of the rows.
  const size_t end = axis.index == kLastAxis ? kLastAxis : 4;
  for (const Operand& operand : {input, output}) {
    if (!IsDense(std::span(operand.shape).first(end), operand.pitch)) return;
  }
  // The dimensions before the axis are as one, and so are those behind it.
  outer_size_ = CountEntries(input.shape, 0, axis.index);
  inner_size_ = CountEntries(input.shape, axis.index + 1, 4);
  std::fill_n(extents_.begin(), axis.index, 1);
  if (axis.index > 0) extents_[axis.index - 1] = static_cast<uint32_t>(outer_size_);
  moves_in_blocks_ = !axis.has_table;
}

uint64_t ShuffledTile::InnerLoops() const { return inner_size_ / kLanes; }
bool ShuffledTile::HasInnerRest() const { return inner_size_ % kLanes != 0; }

bool ShuffledTile::IsSmall() const { return moves_in_blocks_ && BlockSize() <= kLanes; }

uint64_t ShuffledTile::InnerRest() const { return IsSmall() ? BlockSize() : inner_size_ % kLanes; }

void ShuffledTile::Show(const CallLog& log) const {
  log({{"ui_shape_dim[<i>]=", std::span(extents_).first(kLastAxis)},
       {"ui_src_pitch[<i>]=", std::array{source_.cube, source_.slice, source_.row}},
       {"ui_dst_pitch[<i>]=", std::array{destination_.cube, destination_.slice, destination_.row}},
       {"ui_src_offset  =", source_.start},
       {"ui_dst_offset  =", destination_.start},
       {"transAxis4D    =", axis_.index},
       {"dimNum=", rank_},
       {"tileSize  =", CountEntries(extents_, 0, 4)},
       {"outer_size=", outer_size_},
       {"inner_size=", inner_size_},
       {"rest_outer=", OuterRest()},
       {"ui_loop_outer=", OuterLoops()},
       {"us_pe_for_select=", axis_.size / 2},
       {"ui_inner_loop_cnt=", InnerLoops()},
       {"us_inner_loop_rest=", InnerRest()},
       {"ui_axis_n_inner_size=", BlockSize()}});
}

std::string ShuffledTile::Variant() const {
  if (axis_.has_table) {
    return std::string(axis_.size % 2 == 0 ? "_even" : "_odd") + (outer_size_ < 4 ? "_noloop" : "");
  }
  if (moves_in_blocks_) return IsSmall() ? "_smallin" : HasInnerRest() ? "_restin" : "";
  return HasInnerRest() ? "_restin_gnl" : "_gnl";
}

constexpr auto Word = Argument::As<uint32_t, uint64_t>;
constexpr auto Short = Argument::As<uint16_t, uint64_t>;

void ShuffledTile::AddArguments(ArgumentList& arguments) const {
  if (moves_in_blocks_) {
    return arguments.Add(
        {Word("(us_src_pitch)", source_.row), Word("(us_dst_pitch)", destination_.row),
         Word("(ui_i_offset)", source_.start), Word("(ui_o_offset)", destination_.start),
         Word("(outer_size)", outer_size_), Word("(inner_size)", inner_size_),
         Word("(ui_inner_loop_cnt)", InnerLoops()), Short("(us_inner_loop_rest)", InnerRest()),
         Word("(ui_axis_n_inner_size)", BlockSize()), Word("(groupSize)", axis_.group_size),
         Word("(numGroups)", axis_.group_count)});
  }
  arguments.Add(
      {Word("(ui_src_row_pitch)", source_.row), Word("(ui_src_slice_pitch)", source_.slice),
       Word("(ui_src_cube_pitch)", source_.cube), Word("(ui_dst_row_pitch)", destination_.row),
       Word("(ui_dst_slice_pitch)", destination_.slice),
       Word("(ui_dst_cube_pitch)", destination_.cube), Word("(ui_i_offset)", source_.start),
       Word("(ui_o_offset)", destination_.start), Short("(us_loop_dim0)", extents_[0]),
       Short("(us_loop_dim1)", extents_[1])});
  if (axis_.has_table) {
    arguments.Add({Word("(ui_loop_dim2)", OuterLoops()),
                   Short("(us_pe_for_select)", axis_.size / 2),
                   Word(":ui_loop_outer", OuterLoops()), Word(":ui_rest_outer", OuterRest())});
  } else {
    arguments.Add({Short("(us_loop_dim2)", extents_[2]), Short("(ui_dim3_loop_cnt)", InnerLoops()),
                   Short("(us_dim3_loop_rest)", InnerRest()),
                   Short("(groupSize)", axis_.group_size), Short("(numGroups)", axis_.group_count),
                   Word(":i_working_axis", axis_.index)});
  }
}

std::string ShuffledTile::BuildCLFlags(const MappedMemory& input, const MappedMemory& output,
                                       const MappedMemory& table) const {
  const std::string size = std::to_string(CountEntries(extents_, 0, 4));
  std::string options = " -DIN_TILE_SIZE=" + size + "  -DOUT_TILE_SIZE=" + size + " ";
  if (axis_.index != kLastAxis) options += " -DSHUFFLE_AT_DIM" + std::to_string(axis_.index);
  if (outer_size_ < 4) options += " -DNO_LOOP";
  if (OuterLoops() == 0 || OuterRest() != 0) options += " -DREST_OUTER";
  constexpr const char* kLoads[] = {" -DLOAD4", "", " -DLOAD2", " -DLOAD3"};
  options += kLoads[OuterRest()];
  if (axis_.size % 2 != 0) options += " -DREST_1PT";
  if (HasInnerRest()) options += " -DREST_INNER";
  if (IsSmall()) options += " -DSMALL_INNER_SIZE";
  options += " -DDATA_TYPE=uchar";
  const auto add_space = [&](const std::string& operand, const MappedMemory& memory) {
    options += " -D" + operand + "_SPACE=" + AddressSpace(memory.kind()) + " -DUREG_" + operand +
               "_SPACE_USHORT=" + UniPointerType(memory.kind(), "ushort") + " -DUREG_" + operand +
               "_SPACE_UCHAR=" + UniPointerType(memory.kind(), "uchar");
  };
  add_space("SRC", input);
  add_space("DST", output);
  if (axis_.has_table) add_space("S_T", table);
  return options;
}

}  // namespace brivon::zelk::ops
