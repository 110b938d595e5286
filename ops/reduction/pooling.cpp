/*
 * Holds the planning that operators with a pooling window share: it checks shapes and options,
 * stores the window, proposes input tiles and maps them to output tiles. Prepare has to run first,
 * since it fills the options_ and window_ that the planning methods read. Padding takes two paths.
 * ProposeWindowTiles passes it to the host along with the proposal, while PoolTiles adds it to
 * tiles that touch an edge of the tensor, because their shapes arrive without it.
 */
#include "ops/reduction/pooling.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "framework/completed_tile.h"
#include "framework/record_extents.h"
#include "ops/reduction/reduction_rules.h"

namespace brivon::zelk::ops {

std::pair<int32_t, int32_t> PaddingOf(size_t dimension,
                                      const std::vector<std::pair<int32_t, int32_t>>& pad_size) {
  return dimension < pad_size.size() ? pad_size[dimension] : std::pair(0, 0);
}

bool HasPoolingDimensions(SupportCheck& check, const std::string& side, const Shape_V2_0& shape) {
  const auto is_within = [&](size_t dimension, const char* name) {
    // An extent above the range of int32_t turns negative in the cast and so fails the lower limit
    // of 1.
    return check.Within(side + name, static_cast<int32_t>(shape.dims[dimension]), 1,
                        SupportCheck::kLargestDimension);
  };
  const size_t rank = shape.dims.size();
  if (rank == 1) return is_within(0, " channel size");
  if (rank == 2) return is_within(1, " width size (W)");  // the height is free
  // Counting from the end serves both ranks: H is dimension 0 of three and dimension 1 of four.
  // Callers must have ruled out rank 0, for which these indices would wrap around.
  return (rank == 3 || is_within(0, " batch size (N)")) &&
         is_within(rank - 3, " height size (H)") && is_within(rank - 2, " width size (W)") &&
         is_within(rank - 1, " channel size (C)");
}

bool HasPoolingOptions(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  return check.Require(OptionsOf<Pool2DOptions>(info) != nullptr, "Pooling options are missing");
}

bool Pooling::IsActivationSupported(ActivationFunctionType activation) {
  ZELK_LOG(DEBUG) << "ActivationFunctionType: " << static_cast<int32_t>(activation);
  return Fuses(activation);
}

bool Pooling::Fuses(ActivationFunctionType activation) {
  return activation == ActivationFunctionType::RELU ||
         activation == ActivationFunctionType::RELU_N1_TO_1 ||
         activation == ActivationFunctionType::RELU6;
}

// Dereferences the options at once, so HasPoolingOptions must have passed.
void Pooling::Prepare() {
  options_ = OptionsOf<Pool2DOptions>(op_info);
  auto& [height, width] = window_;
  height = {options_->mFilterHeight, options_->mStrideH};
  width = {options_->mFilterWidth, options_->mStrideW};
  // The assignments above reset before and after to 0, so the padding has to be stored after them.
  // Entries 1 and 2 of the list are H and W.
  std::tie(height.before, height.after) = PaddingOf(1, options_->mPadding.pad_size);
  std::tie(width.before, width.after) = PaddingOf(2, options_->mPadding.pad_size);
}

void Pooling::ProposeWindowTiles(const std::array<int32_t, 4>& largest, int32_t axis,
                                 int32_t padding_value) {
  tile_info.filter_cfg = {.stride_w = window_.width.stride,
                          .stride_h = window_.height.stride,
                          .filter_w = window_.width.filter,
                          .filter_h = window_.height.filter};
  tile_info.need_bepad = true;
  tile_info.padinfo.mode = 0;
  tile_info.padinfo.constant = padding_value;
  // Appends to the list, so a second call would repeat the pads unless the list were emptied in
  // between.
  for (const auto& pad : options_->mPadding.pad_size) tile_info.padinfo.pad_size.push_back(pad);
  log({{"tile_info_.padinfo=", tile_info.padinfo}});

  Shape_V2_0 tile = op_info.inputs[0].shape;
  for (size_t d = 0; d < tile.dims.size(); ++d) tile.dims[d] = AtMost(largest[d], tile.dims[d]);
  ProposeBasicTiles({std::move(tile)}, axis);
  // Set after ProposeBasicTiles so that this type is the one that remains.
  tile_info.type = kWindowTiles;
}

std::vector<ShapeOffset> Pooling::PoolTiles(const std::vector<ShapeOffset>& inputs,
                                            Rounding rounding) const {
  if (!HasInputTile(inputs, name())) return {};
  const RecordExtents input = FourEntries(op_info.inputs[0].shape);
  const RecordExtents output = FourEntries(op_info.outputs[0].shape);
  auto [shape, offset] = CompleteTile(inputs[0], 4);
  shape.NormalizeTo4D();
  offset.NormalizeTo4D();
  const std::pair<size_t, const WindowAxis&> axes[] = {{1, window_.height}, {2, window_.width}};
  for (const auto& [d, axis] : axes) {
    // Must be taken before the shape grows, or the padding in front would count as rows of the
    // tensor.
    const bool reaches_end = uint64_t{offset.offsets[d]} + shape.dims[d] >= input[d];
    if (offset.offsets[d] == 0) shape.dims[d] += static_cast<uint32_t>(axis.before);
    if (reaches_end) shape.dims[d] += static_cast<uint32_t>(axis.after);
  }
  log("<name>::<method>:", {{"input_shape = ", shape}, {"input_offset = ", offset}});

  for (const auto& [d, axis] : axes) {
    const int64_t start = static_cast<int32_t>(offset.offsets[d]);
    const int64_t padded = static_cast<int32_t>(shape.dims[d]);
    // For 10 rows padded by 1 on both sides, filter 3 and stride 2, a tile of rows 4 to 9 grows to
    // 7 and holds (7 - 3) / 2 + 1 = 3 windows. A tile smaller than the filter counts as one.
    const int64_t windows = padded < axis.filter ? 1 : (padded - axis.filter) / axis.stride + 1;

    const double position = static_cast<double>(start + axis.before) / axis.stride;
    const double first = rounding == Rounding::kDown ? std::floor(position) : std::ceil(position);
    // The same tile starts at (4 + 1) / 2 = 2.5, so at window 2 or 3 depending on the rounding. A
    // tile at 0 stays at 0, as its padding belongs to it and mustn't shift it.
    const int64_t output_start = start == 0 ? 0 : static_cast<int64_t>(first);
    offset.offsets[d] = static_cast<uint32_t>(output_start);
    // Cuts off windows past the end of the output, and gives 0 for a tile that begins there.
    shape.dims[d] =
        static_cast<uint32_t>(std::clamp<int64_t>(output[d] - output_start, 0, windows));
  }

  // An output of rank 3 loses the leading entry that the normalisation added. N and C pass through
  // from the input tile.
  const auto missing = static_cast<std::ptrdiff_t>(4 - op_info.outputs[0].shape.dims.size());
  shape.dims.erase(shape.dims.begin(), shape.dims.begin() + missing);
  offset.offsets.erase(offset.offsets.begin(), offset.offsets.begin() + missing);
  log("<name>::<method>:", {{"output_shape = ", shape}, {"output_offset = ", offset}});
  return {{shape, offset}};
}

}  // namespace brivon::zelk::ops
