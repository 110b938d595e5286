// The debug text of records, as log lines carry it.
#include <ostream>

#include "framework/description.h"
#include "framework/log.h"
#include "zelk/builtin_options.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {
namespace {

// One line of a block: four spaces and ".type = 1" for Line(os, 4, ".type", 1).
template <class Value>
void Line(std::ostream& os, int indentation, const char* label, const Value& value) {
  for (int i = 0; i < indentation; ++i) os << ' ';
  os << label << " = " << value << std::endl;
}

// The same where the value is a block, which brings its own line breaks.
template <class Value>
void BlockLine(std::ostream& os, int indentation, const char* label, const Value& value) {
  for (int i = 0; i < indentation; ++i) os << ' ';
  // Ends no line itself: the block starts with a line break that closes the label's line, and
  // closes its own last line. A value that prints on a single line belongs in Line instead.
  os << label << " = " << value;
}

// Dimensions and offsets are stored unsigned. Copying them to int shows 0xFFFFFFFF as -1, the mark
// of a dynamic dimension, rather than as 4294967295.
std::string SignedList(const std::vector<uint32_t>& values) {
  return TextOfAll(std::vector<int>(values.begin(), values.end()));
}

template <class Shapes>
void ShapeLines(std::ostream& os, const char* label, const Shapes& shapes) {
  // An empty list leaves no line at all, not even the label.
  for (size_t i = 0; i < shapes.size(); ++i) {
    os << "    " << label << "[" << i << "] = " << shapes[i] << std::endl;
  }
}

// Takes the V1_0 record by reference, so that the tensors of both versions share it. Tensors that
// aren't constants get neither line.
void DataLines(std::ostream& os, const Tensor_V1_0& tensor) {
  if (tensor.lifetime != kConstantLifetime) return;
  Line(os, 6, ".data", tensor.data);
  Line(os, 6, ".data_size", tensor.data_size);
}

template <class TileInfo>
void TileInfoLines(std::ostream& os, const TileInfo& info) {
  // Closes the line on which the caller wrote the label, so the fields start on a line of their
  // own.
  os << std::endl;
  Line(os, 4, ".type", info.type);
  Line(os, 4, ".data_format", info.data_format);
  // The filter configuration shows for window tiles alone. It is a block with its own line breaks,
  // hence BlockLine.
  if (info.type == kWindowTiles) BlockLine(os, 4, ".filter_cfg", info.filter_cfg);
  ShapeLines(os, ".basic_tile_shape", info.basic_tile_shape);
  // The branch is dropped when this is instantiated for V1_0, so that record needs no such member.
  // A plain if would have to compile for both.
  if constexpr (std::is_same_v<TileInfo, TileInfo_V2_0>) {
    ShapeLines(os, ".basic_tile_shape_backward", info.basic_tile_shape_backward);
  }
  Line(os, 4, ".need_bepad", info.need_bepad);
  Line(os, 4, ".padinfo", info.padinfo);
  Line(os, 4, ".io_shift", info.io_shift);
  Line(os, 4, ".fixed_tile", info.fixed_tile);
}

// Unlike the other blocks, this one starts without a line break, because TileJobLines already ends
// the line after each operand's label. Adding one here would leave a blank line in front of every
// operand.
template <class Operand>
void OperandLines(std::ostream& os, const Operand& operand) {
  Line(os, 16, ".memhdl", operand.memhdl);
  Line(os, 16, ".shape", operand.shape);
  Line(os, 16, ".pitch", operand.pitch);
  Line(os, 16, ".offset", operand.offset);
  Line(os, 16, ".padding", operand.padding);
  Line(os, 16, ".backendpad", operand.backendpad);
  Line(os, 16, ".src_shape", operand.src_shape);
  Line(os, 16, ".src_memhdl", operand.src_memhdl);
  Line(os, 16, ".src_offset", operand.src_offset);
}

template <class TileJob>
void TileJobLines(std::ostream& os, const TileJob& job) {
  // Twelve spaces put the job's fields one step outside those of its operands, which OperandLines
  // indents by sixteen. The two widths should change together.
  const std::string margin(12, ' ');
  os << std::endl;
  os << margin << ".vec_tile_id = [ " << TextOfAll(job.vec_tile_id) << "]" << std::endl;
  os << margin << ".vec_tile_cnt = [ " << TextOfAll(job.vec_tile_cnt) << "]" << std::endl;
  os << margin << ".tile_direction = " << job.tile_direction << std::endl;
  for (size_t i = 0; i < job.inputs.size(); ++i) {
    os << margin << ".inputs[" << i << "] = " << std::endl << job.inputs[i];
  }
  for (size_t i = 0; i < job.outputs.size(); ++i) {
    os << margin << ".outputs[" << i << "] = " << std::endl << job.outputs[i];
  }
}

template <class OpInfo>
void OpInfoLines(std::ostream& os, const OpInfo& info) {
  // The heading prints the opcode as a BuiltinOperator, while the line after it prints the field
  // as it is stored.
  os << std::endl << "[" << static_cast<BuiltinOperator>(info.opcode) << "]" << std::endl;
  Line(os, 2, ".opcode", info.opcode);
  os << "  .custom_opname = \"" << info.custom_opname << "\"" << std::endl;
  for (size_t i = 0; i < info.inputs.size(); ++i) {
    // No " = " here: the tensor's text begins with a line break, so its fields follow below the
    // label.
    os << "  .inputs[" << i << "]" << info.inputs[i];
  }
  for (size_t i = 0; i < info.outputs.size(); ++i) {
    os << "  .outputs[" << i << "]" << info.outputs[i];
  }
  // The null test has to come before the dereference. The option's line is left open here, and the
  // V2_0 operator ends it under this same condition, so the two tests must stay equal.
  if (info.opcode != kCustomOpcode && info.option != nullptr) {
    os << "  .option = " << *info.option;
  }
}

}  // namespace

namespace V1_0 {

std::ostream& operator<<(std::ostream& os, const Shape_V1_0& shape) {
  return os << "[ " << SignedList(shape.dims) << " ]";
}

std::ostream& operator<<(std::ostream& os, const Offset_V1_0& offset) {
  return os << "[ " << SignedList(offset.offsets) << " ]";
}

// Stays on one line, which is why its users print it with Line. The pairs (1, 2) and (0, 0) give
// "[[1,2][0,0]]", followed by mode and constant.
std::ostream& operator<<(std::ostream& os, const PadInfo_V1_0& padding) {
  os << "[";
  for (const auto& [before, after] : padding.pad_size) os << "[" << before << "," << after << "]";
  return os << "], mode=" << padding.mode << ", constant=" << padding.constant;
}

// Indented by eight to nest under the tile info's four. The leading line break closes the label
// that BlockLine wrote.
std::ostream& operator<<(std::ostream& os, const FilterOpConfig_V1_0& config) {
  os << std::endl;
  Line(os, 8, ".stride_w", config.stride_w);
  Line(os, 8, ".stride_h", config.stride_h);
  Line(os, 8, ".filter_w", config.filter_w);
  Line(os, 8, ".filter_h", config.filter_h);
  return os;
}

// Nests under the fields of a tensor, which have six spaces. Scales and zero points are joined
// into one line each, however many channels they cover.
std::ostream& operator<<(std::ostream& os, const QuantParams_V1_0& params) {
  os << std::endl;
  Line(os, 10, ".per_channel_quant", params.per_channel_quant);
  Line(os, 10, ".scale", TextOfAll(params.scale));
  Line(os, 10, ".zero_point", TextOfAll(params.zero_point));
  return os;
}

std::ostream& operator<<(std::ostream& os, const Tensor_V1_0& tensor) {
  os << std::endl;
  Line(os, 6, ".shape", tensor.shape);
  // The cast shows the type as its number, not through any text the enumeration may have.
  Line(os, 6, ".type", static_cast<int32_t>(tensor.type));
  Line(os, 6, ".lifetime", tensor.lifetime);
  BlockLine(os, 6, ".quant_params", tensor.quant_params);
  DataLines(os, tensor);
  return os;
}

std::ostream& operator<<(std::ostream& os, const TileInfo_V1_0& info) {
  TileInfoLines(os, info);
  return os;
}

std::ostream& operator<<(std::ostream& os, const TileTensorInfo_V1_0& operand) {
  OperandLines(os, operand);
  return os;
}

std::ostream& operator<<(std::ostream& os, const TileJob_V1_0& job) {
  TileJobLines(os, job);
  return os;
}

std::ostream& operator<<(std::ostream& os, const FusionInfo_V1_0& info) {
  os << std::endl;
  Line(os, 4, ".type", info.type);
  Line(os, 4, ".io_to_l1", info.io_to_l1);
  Line(os, 4, ".const_to_l1", info.const_to_l1);
  return os;
}

std::ostream& operator<<(std::ostream& os, const ZelkOpInfo_V1_0& info) {
  OpInfoLines(os, info);
  return os;
}

}  // namespace V1_0

namespace V2_0 {

std::ostream& operator<<(std::ostream& os, const Shape_V2_0& shape) {
  // The cast picks the V1_0 operator without copying the record. Without it the call would choose
  // this same overload again and never return. The other V2_0 operators that only forward rely on
  // the cast in the same way.
  return os << static_cast<const Shape_V1_0&>(shape);
}

std::ostream& operator<<(std::ostream& os, const Offset_V2_0& offset) {
  return os << static_cast<const Offset_V1_0&>(offset);
}

std::ostream& operator<<(std::ostream& os, const PadInfo_V2_0& padding) {
  return os << static_cast<const PadInfo_V1_0&>(padding);
}

std::ostream& operator<<(std::ostream& os, const FilterOpConfig_V2_0& config) {
  return os << static_cast<const FilterOpConfig_V1_0&>(config);
}

std::ostream& operator<<(std::ostream& os, const QuantParams_V2_0& params) {
  return os << static_cast<const QuantParams_V1_0&>(params);
}

// Doesn't forward to the V1_0 operator, because the original shape goes between shape and type. A
// line added to the V1_0 tensor text therefore has to be added here too, unless it is part of
// DataLines.
std::ostream& operator<<(std::ostream& os, const Tensor_V2_0& tensor) {
  os << std::endl;
  Line(os, 6, ".shape", tensor.shape);
  Line(os, 6, ".original_shape", tensor.original_shape);
  Line(os, 6, ".type", static_cast<int32_t>(tensor.type));
  Line(os, 6, ".lifetime", tensor.lifetime);
  BlockLine(os, 6, ".quant_params", tensor.quant_params);
  DataLines(os, tensor);
  Line(os, 6, ".dynamic_pitch", tensor.dynamic_pitch);
  // Lines that begin with # are notes for the reader, not further fields. This one is worked out
  // from the tensor, the next repeats the field above.
  os << "      # HasDynamicShape: " << HasDynamicShape(tensor) << std::endl;
  os << "      # HasDynamicPitch: " << tensor.dynamic_pitch << std::endl;
  return os;
}

std::ostream& operator<<(std::ostream& os, const TileInfo_V2_0& info) {
  TileInfoLines(os, info);
  return os;
}

std::ostream& operator<<(std::ostream& os, const TileTensorInfo_V2_0& operand) {
  OperandLines(os, operand);
  // Comes after the lines that both versions share. A V2_0 job prints its operands through this
  // operator, so each of them ends with this handle.
  Line(os, 16, ".shapeinfo_memhdl", operand.shapeinfo_memhdl);
  return os;
}

std::ostream& operator<<(std::ostream& os, const TileJob_V2_0& job) {
  TileJobLines(os, job);
  return os;
}

std::ostream& operator<<(std::ostream& os, const FusionInfo_V2_0& info) {
  // Shows the fields of the V1_0 part only. A field that V2_0 alone has would need a line of its
  // own here.
  return os << static_cast<const FusionInfo_V1_0&>(info);
}

std::ostream& operator<<(std::ostream& os, const ZelkOpInfo_V2_0& info) {
  OpInfoLines(os, info);
  // Ends the line that OpInfoLines left open after the option. Without it the next note would run
  // on behind the option's text.
  if (info.opcode != kCustomOpcode && info.option != nullptr) os << std::endl;
  // A custom operator shows its option text in place of the builtin option, which OpInfoLines
  // skips for that opcode. Without any text the line is left out.
  if (info.opcode == kCustomOpcode && HasOptionText(info)) {
    Line(os, 2, ".custom_option", info.custom_option);
  }
  return os << "  # IsDynamic: " << IsDynamic(info) << std::endl;
}

}  // namespace V2_0
}  // namespace brivon::zelk::ops
