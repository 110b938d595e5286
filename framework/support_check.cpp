/*
 * Tests an operator's description one rule at a time and puts the reason for a refusal into the
 * caller's string. The public methods pick operands from the description and mostly pass them,
 * with the name of their side, to private helpers that compare and word the reason. A rule that
 * holds leaves the string alone, so a chain joined with && ends with the reason of the rule that
 * stopped it. Operand indices aren't checked here: count rules have to come before rules that take
 * an index, and rank rules before those that take a dimension.
 */
#include "framework/support_check.h"

#include <algorithm>
#include <cstdint>

#include "framework/broadcast.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {

bool SupportCheck::InputCount(size_t count) {
  return Require(info_.inputs.size() == count, "Input number(", info_.inputs.size(),
                 ") is not supported!");
}

bool SupportCheck::OutputCount(size_t count) {
  return Require(info_.outputs.size() == count, "Output number(", info_.outputs.size(),
                 ") is not supported!");
}

// The default bounds admit ranks 1 to 4, so a tensor without dimensions is refused.
bool SupportCheck::InputRank(size_t i, size_t lowest, size_t highest) {
  return Rank("Input", info_.inputs[i], lowest, highest);
}

bool SupportCheck::OutputRank(size_t i, size_t lowest, size_t highest) {
  return Rank("Output", info_.outputs[i], lowest, highest);
}

bool SupportCheck::InputType(size_t i, TypeSet allowed) {
  return Type("Input", info_.inputs[i], allowed);
}

bool SupportCheck::OutputType(size_t i, TypeSet allowed) {
  return Type("Output", info_.outputs[i], allowed);
}

bool SupportCheck::InputDimensions(size_t i, int32_t largest) {
  return Dimensions("Input", i, info_.inputs[i], largest);
}

bool SupportCheck::OutputDimensions(size_t i, int32_t largest) {
  return Dimensions("Output", i, info_.outputs[i], largest);
}

bool SupportCheck::InputExtent(size_t i, size_t dimension, int32_t largest) {
  return Extent("Input", i, info_.inputs[i], dimension, largest);
}

bool SupportCheck::OutputExtent(size_t i, size_t dimension, int32_t largest) {
  return Extent("Output", i, info_.outputs[i], dimension, largest);
}

// Compares the lists as they stand, without padding: {4} and {1, 4} differ. Both texts are built
// even when the shapes agree, because arguments are evaluated before Require runs.
bool SupportCheck::SameShape(size_t input, size_t output) {
  const Shape_V2_0 &a = info_.inputs[input].shape, &b = info_.outputs[output].shape;
  return Require(a.dims == b.dims, "Input shape", input, "(", a.DebugStr(), ") is not equal to ",
                 "output shape", output, "(", b.DebugStr(), ")");
}

bool SupportCheck::SameType(size_t input, size_t output) {
  return Require(info_.inputs[input].type == info_.outputs[output].type,
                 "Input data type is not equal to output data type");
}

bool SupportCheck::SameQuantisation(size_t input, size_t output) {
  const QuantParams_V2_0& a = info_.inputs[input].quant_params;
  const QuantParams_V2_0& b = info_.outputs[output].quant_params;
  return Require(a.per_channel_quant == b.per_channel_quant && a.zero_point == b.zero_point &&
                     a.scale == b.scale,
                 "Input ", input, " quant parms is not equal to output ", output, " quant parms");
}

// The counts come first because the other rules read operand 0 of both sides.
bool SupportCheck::KeepsShapeAndType(TypeSet types) {
  return InputCount(1) && OutputCount(1) && InputRank(0) && OutputRank(0) && InputType(0, types) &&
         OutputType(0, types) && SameType(0, 0) && InputDimensions(0) && OutputDimensions(0) &&
         SameShape(0, 0);
}

bool SupportCheck::OperandsAreAddressable() {
  double size = 0;  // no integer, so that it can't wrap
  for (const auto* operands : {&info_.inputs, &info_.outputs}) {
    for (const Tensor_V2_0& tensor : *operands) {
      double tensor_size = ElementSize(tensor.type);
      for (uint32_t d : tensor.shape.dims) tensor_size *= static_cast<int32_t>(d);  // -1: dynamic
      size += tensor_size;
    }
  }
  // The limit itself is refused: 32768 x 32768 elements of four bytes make exactly 2^32. The
  // reason goes back to the caller without a log line.
  return RequireQuietly(size < 0x1p32, "I/O size over zelk buffer size");
}

bool SupportCheck::EightBitOperandsAreQuantised() {
  const auto quantised = [this](const char* side, const std::vector<Tensor_V2_0>& operands) {
    for (size_t i = 0; i < operands.size(); ++i) {
      if (!kQuantised8Bit.Has(operands[i].type) || !operands[i].quant_params.scale.empty()) {
        continue;
      }
      return Refuse(side, " ", i, " has no scale");
    }
    return true;
  };
  return quantised("Input", info_.inputs) && quantised("Output", info_.outputs);
}

bool SupportCheck::NoScaleIsNegative() {
  const auto none_is_negative = [this](const char* side, const std::vector<Tensor_V2_0>& operands) {
    // Looks at no more than the first two operands of each side, and copes with fewer.
    for (size_t i = 0; i < std::min<size_t>(operands.size(), 2); ++i) {
      if (!kQuantised8Bit.Has(operands[i].type)) continue;
      const float scale = FirstScale(operands[i]);
      // Zero passes here; OutputScaleIsNotZero is the rule that refuses it for an output.
      if (!Require(!(scale < 0), side, " ", i, " scale(", scale, ") is negative")) return false;
    }
    return true;
  };
  return none_is_negative("Input", info_.inputs) && none_is_negative("Output", info_.outputs);
}

// INT32_MIN is left out because its negation, 2147483648, doesn't fit in 32 signed bits. Reads
// inputs 0 and 1, so at least two must exist.
bool SupportCheck::InputZeroPointsFitNegated() {
  return ZeroPoint("Input", 0, info_.inputs[0], -INT32_MAX, INT32_MAX) &&
         ZeroPoint("Input", 1, info_.inputs[1], -INT32_MAX, INT32_MAX);
}

// Any type but Int8 gets the unsigned range, so the type rule belongs before this one. A zero
// point of 200 passes for an unsigned byte and is refused for Int8, which ends at 127.
bool SupportCheck::InputZeroPointFitsByte(size_t i) {
  return info_.inputs[i].type == TensorDataType::Int8 ? InputZeroPointFits<int8_t>(i)
                                                      : InputZeroPointFits<uint8_t>(i);
}

bool SupportCheck::OutputZeroPointFitsByte(size_t i) {
  return info_.outputs[i].type == TensorDataType::Int8 ? OutputZeroPointFits<int8_t>(i)
                                                       : OutputZeroPointFits<uint8_t>(i);
}

bool SupportCheck::OutputScaleIsNotZero(size_t i) {
  return Require(FirstScale(info_.outputs[i]) != 0, "Output ", i, " scale is 0");
}

bool SupportCheck::BroadcastRule() {
  const Shape_V2_0& output = info_.outputs[0].shape;
  const RecordExtents whole = FourEntries(output);
  // Once padded, {2, 3} and {1, 2, 3} look alike, so the rank is compared too: inputs {2, 3} and
  // {3} need an output of rank 2.
  size_t rank = 0;
  for (const Tensor_V2_0& input : info_.inputs) rank = std::max(rank, input.shape.dims.size());
  if (!Require(whole == BroadcastShape(info_.inputs) && output.dims.size() == rank,
               "Output shape does not follow the rule of brroadcast!")) {
    return false;
  }
  const bool broadcasts = IsBroadcastOrNot(info_);
  const auto fits = [&](const Tensor_V2_0& input) {
    // Without broadcasting the unpadded lists must agree: beside {1, 3}, an input of {3} is
    // refused for an output of {1, 3}, though the missing dimension would only be 1.
    if (!broadcasts) return input.shape.dims == output.dims;
    const RecordExtents dims = FourEntries(input.shape);
    // Each dimension must span the output, be a single element that can repeat, or be dynamic and
    // so not known yet.
    return std::equal(dims.begin(), dims.end(), whole.begin(), [](uint32_t d, uint32_t all) {
      return d == all || d == 1 || d == kDynamicDimension;
    });
  };
  return Require(std::all_of(info_.inputs.begin(), info_.inputs.end(), fits),
                 "Input shape does not follow the rule of brroadcast!");
}

bool SupportCheck::Rank(const char* side, const Tensor_V2_0& tensor, size_t lowest,
                        size_t highest) {
  const size_t rank = tensor.shape.dims.size();
  return Require(rank >= lowest && rank <= highest, side, " shape dimension(", rank,
                 ") is not supported!");
}

bool SupportCheck::Type(const char* side, const Tensor_V2_0& tensor, TypeSet allowed) {
  return Require(allowed.Has(tensor.type), side, " data type(", TensorTypeToString(tensor.type),
                 ") is not supported!");
}

bool SupportCheck::Dimensions(const char* side, size_t i, const Tensor_V2_0& tensor,
                              int32_t largest) {
  // Stops at the first dimension out of range, so the reason names the outermost such one.
  for (size_t d = 0; d < tensor.shape.dims.size(); ++d) {
    if (!Extent(side, i, tensor, d, largest)) return false;
  }
  return true;
}

bool SupportCheck::Extent(const char* side, size_t i, const Tensor_V2_0& tensor, size_t dimension,
                          int32_t largest) {
  // Extents are stored unsigned: 0xffffffff reads as -1 and passes as dynamic, while other values
  // from 2^31 up turn negative and are refused, as is 0.
  const auto value = static_cast<int32_t>(tensor.shape.dims[dimension]);
  return Require(value == -1 || (value >= 1 && value <= largest), "Dim ", dimension, " of ", side,
                 " ", i, "(", value, ") is not between ", 1, " and ", largest);
}

bool SupportCheck::SameShapes(const char* side, const std::vector<Tensor_V2_0>& operands, size_t a,
                              size_t b) {
  const Shape_V2_0 &first = operands[a].shape, &second = operands[b].shape;
  return Require(first.dims == second.dims, side, " shape ", a, "(", first.DebugStr(),
                 ") is not equal to ", side, " shape", b, "(", second.DebugStr(), ")");
}

bool SupportCheck::SameTypes(const char* side, const std::vector<Tensor_V2_0>& operands, size_t a,
                             size_t b) {
  return Require(operands[a].type == operands[b].type, side, a, " data type is not equal to ", side,
                 b, " data type");
}

bool SupportCheck::ZeroPoint(const char* side, size_t i, const Tensor_V2_0& tensor, int32_t lowest,
                             int32_t highest) {
  // Judges a single value per tensor, the one that FirstZeroPoint gives.
  const int32_t value = FirstZeroPoint(tensor);
  return Require(value >= lowest && value <= highest, side, " ", i, " zero point(", value,
                 ") is not between ", lowest, " and ", highest);
}

}  // namespace brivon::zelk::ops
