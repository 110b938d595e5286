#include "engines/elementwise_extents.h"

#include <algorithm>
#include <array>

#include "framework/broadcast.h"
#include "framework/data_type.h"
#include "framework/record_extents.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

constexpr RecordExtents kSingleElement = {1, 1, 1, 1};

// The distance in bytes between neighbours along each dimension.
RecordExtents ByteStrides(const RecordExtents& pitch, TensorDataType type) {
  const uint32_t element = ElementSize(type);
  const uint32_t c = element * pitch[3];
  const uint32_t w = c * pitch[2];
  return {w * pitch[1], w, c, element};
}

// Whether all operands are dense and alike, from a dimension on inwards.
bool AreIdentical(const std::vector<TileExtents>& inputs, const TileExtents& output, size_t from) {
  for (size_t d = from; d < 4; ++d) {
    if (output.shape[d] != output.pitch[d]) return false;
    for (const TileExtents& input : inputs) {
      if (input.shape[d] != output.shape[d] || input.shape[d] != input.pitch[d]) return false;
    }
  }
  return true;
}

// Whether a single element meets a tensor of the output's shape. Storage counts for the outer
// dimensions, and for all of them in the first input.
bool ComparesWithScalar(const std::vector<TileExtents>& inputs, const TileExtents& output) {
  bool has_scalar = false;
  for (const TileExtents& input : inputs) {
    if (input.shape != output.shape && input.shape != kSingleElement) return false;
    const uint32_t innermost = &input == &inputs[0] ? input.pitch[3] : input.shape[3];
    has_scalar |= input.pitch[0] * input.pitch[1] * input.pitch[2] * innermost == 1;
  }
  return has_scalar;
}

}  // namespace

bool IsPadded(const Tile& tile) {
  for (size_t i = 0; i < tile.op.GetOpInfo().inputs.size(); ++i) {
    if (tile.job.inputs[i].shape.dims != tile.job.inputs[i].pitch.dims) return true;
  }
  return !std::all_of(tile.job.outputs.begin(), tile.job.outputs.end(), HasDenseRows);
}

bool InputsFollowOutput(const Tile& tile, bool is_padded) {
  const uint32_t row = TileExtents(tile.job.outputs[0]).shape[3];
  for (size_t i = 0; i < tile.op.GetOpInfo().inputs.size(); ++i) {
    // Dense rows of one length, or a single one, may be grouped differently.
    const TileTensorInfo_V2_0& input = tile.job.inputs[i];
    const bool has_rows = TileExtents(input).shape[3] == row || ElementCount(input.shape) == row;
    if ((is_padded || !has_rows) && !HaveEqualExtents(tile, i)) return false;
  }
  return true;
}

void AddRowExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args) {
  const auto row = [](const TileTensorInfo_V2_0& operand, TensorDataType type) {
    return ByteStrides(TileExtents(operand).pitch, type)[2];
  };
  for (size_t i = 0; i < info.inputs.size(); ++i) {
    args.Add("ui_src_stride", row(job.inputs[i], info.inputs[i].type));
  }
  for (size_t i = 0; i < info.outputs.size(); ++i) {
    args.Add("ui_dst_stride", row(job.outputs[i], info.outputs[i].type));
  }
  const RecordExtents shape = TileExtents(job.outputs[0]).shape;
  args.Add("ui_width", shape[3]);
  args.Add("ui_height", shape[0] * shape[1] * shape[2]);
}

void AddPaddedExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args) {
  const auto add_strides = [&args](const std::array<const char*, 3>& names,
                                   const TileTensorInfo_V2_0& operand, TensorDataType type) {
    const RecordExtents strides = ByteStrides(TileExtents(operand).pitch, type);
    for (size_t d = 0; d < names.size(); ++d) args.Add(names[d], strides[d]);
  };
  for (size_t i = 0; i < info.inputs.size(); ++i) {
    add_strides({"ui_src_stride_h", "ui_src_stride_w", "ui_src_stride_c"}, job.inputs[i],
                info.inputs[i].type);
  }
  for (size_t i = 0; i < info.outputs.size(); ++i) {
    add_strides({"ui_dst_stride_h", "ui_dst_stride_w", "ui_dst_stride_c"}, job.outputs[i],
                info.outputs[i].type);
  }
  args.Add({"ui_size_n", "ui_size_h", "ui_size_w", "ui_size_c"}, TileExtents(job.outputs[0]).shape);
}

void AddBroadcastExtents(const ZelkOpInfo_V2_0& info, const TileJob_V2_0& job, ArgumentList& args) {
  const std::vector<TileExtents> inputs(
      job.inputs.begin(), job.inputs.begin() + static_cast<std::ptrdiff_t>(info.inputs.size()));
  const TileExtents output(job.outputs[0]);
  args.Add({"ui_output_n", "ui_output_h", "ui_output_w", "ui_output_c"}, output.shape);
  args.Add("m_broadcast", true);

  for (size_t i = 0; i < inputs.size(); ++i) {
    const TensorDataType type = info.inputs[i].type;
    RecordExtents strides = ByteStrides(inputs[i].pitch, type);
    for (size_t d = 0; d < 4; ++d) {
      if (inputs[i].shape[d] == 1) strides[d] = 0;  // repeats along the output
    }
    args.Add(
        {"ui_input_h_stride", "ui_input_w_stride", "ui_input_c_stride", "ui_input_element_stride"},
        strides);
    args.Add("ui_input_offset", FirstElement(info, job, i));
  }
  args.Add({"ui_output_h_stride", "ui_output_w_stride", "ui_output_c_stride",
            "ui_output_element_stride"},
           ByteStrides(output.pitch, info.outputs[0].type));

  args.Add("b_hwc_identical", AreIdentical(inputs, output, 1));
  args.Add("b_wc_identical", AreIdentical(inputs, output, 2));
  args.Add("b_c_identical", AreIdentical(inputs, output, 3));
  args.Add("b_scalar_cmp", ComparesWithScalar(inputs, output));
}

}  // namespace brivon::zelk::ops
