// The rules that many support checks share, with their reasons. An operator joins them with &&, so
// that its own order stays visible:
//
//   return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) && ...;
//
// Hosts may look for the words of these reasons: keep them, misspelt ones too.
#pragma once

#include <cstddef>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "framework/call_log.h"
#include "framework/data_type.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

class SupportCheck {
 public:
  static constexpr int32_t kLargestDimension = 131072;

  SupportCheck(const ZelkOpInfo_V2_0& info, std::string& reason, const CallLog& call_log)
      : log(call_log), is_asked(true), info_(info), reason_(reason) {}
  // For an operator that checks its own description: nothing but the reason tells of the answer.
  SupportCheck(const ZelkOpInfo_V2_0& info, std::string& reason)
      : is_asked(false), info_(info), reason_(reason) {}

  const CallLog log;
  // By the host, which may get lines that aren't DEBUG, too. It asks about dynamic shapes apart:
  // some operators refuse them here and serve them all the same.
  const bool is_asked;
  const ZelkOpInfo_V2_0& info() const { return info_; }

  bool InputCount(size_t count);
  bool OutputCount(size_t count);
  bool InputRank(size_t i, size_t lowest = 1, size_t highest = 4);
  bool OutputRank(size_t i, size_t lowest = 1, size_t highest = 4);
  bool InputType(size_t i, TypeSet allowed);
  bool OutputType(size_t i, TypeSet allowed);
  // Every dimension is dynamic or lies between 1 and the largest.
  bool InputDimensions(size_t i, int32_t largest = kLargestDimension);
  bool OutputDimensions(size_t i, int32_t largest = kLargestDimension);
  // The same for a single dimension, of which a kernel takes less.
  bool InputExtent(size_t i, size_t dimension, int32_t largest);
  bool OutputExtent(size_t i, size_t dimension, int32_t largest);
  bool SameShape(size_t input, size_t output);  // in rank and every dimension
  bool SameType(size_t input, size_t output);
  bool SameQuantisation(size_t input, size_t output);
  // The same for two operands of one side.
  bool SameInputShapes(size_t a, size_t b) { return SameShapes("Input", info_.inputs, a, b); }
  bool SameOutputShapes(size_t a, size_t b) { return SameShapes("Output", info_.outputs, a, b); }
  bool SameInputTypes(size_t a, size_t b) { return SameTypes("Input", info_.inputs, a, b); }
  bool SameOutputTypes(size_t a, size_t b) { return SameTypes("Output", info_.outputs, a, b); }
  // One input and one output, of the same shape and of one of these types.
  bool KeepsShapeAndType(TypeSet types);
  // All operands together take less than 2^32 bytes.
  bool OperandsAreAddressable();
  // Every 8-bit operand has a scale; a missing zero point is 0. Operators that compute with them
  // test this last, so that a more telling reason comes first.
  bool EightBitOperandsAreQuantised();
  // For kernels that bring inputs 0 and 1 to one scale. Other inputs and types may have any.
  bool NoScaleIsNegative();
  // Zero points that kernels take, whole: in a byte of the tensor's type, or the inputs' negated in
  // 32 bits.
  template <class Argument>
  bool InputZeroPointFits(size_t i) {
    using Limits = std::numeric_limits<Argument>;
    return ZeroPoint("Input", i, info_.inputs[i], Limits::min(), Limits::max());
  }
  template <class Argument>
  bool OutputZeroPointFits(size_t i) {
    using Limits = std::numeric_limits<Argument>;
    return ZeroPoint("Output", i, info_.outputs[i], Limits::min(), Limits::max());
  }
  bool InputZeroPointsFitNegated();  // of inputs 0 and 1
  bool InputZeroPointFitsByte(size_t i);
  bool OutputZeroPointFitsByte(size_t i);
  // For operators that divide by the scale.
  bool OutputScaleIsNotZero(size_t i);
  // Output 0 has the shape and rank that the inputs broadcast to, and each input reaches all of it.
  bool BroadcastRule();

  // "Filter height(129) is not between 1 and 128"
  bool Within(std::string_view what, int32_t value, int32_t lowest, int32_t highest) {
    return Require(value >= lowest && value <= highest, what, "(", value, ") is not between ",
                   lowest, " and ", highest);
  }

  // A rule of the operator's own. The pieces make the reason, which is also logged; the quiet form
  // only hands it back.
  template <class... Pieces>
  bool Require(bool holds, const Pieces&... pieces) {
    return holds || Refuse(pieces...);
  }
  template <class... Pieces>
  bool RequireQuietly(bool holds, const Pieces&... pieces) {
    return holds || RefuseQuietly(pieces...);
  }
  template <class... Pieces>
  bool Refuse(const Pieces&... pieces) {
    RefuseQuietly(pieces...);
    log("", {reason_.c_str()});
    return false;
  }
  template <class... Pieces>
  bool RefuseQuietly(const Pieces&... pieces) {
    reason_ = TextOf(pieces...);
    return false;
  }

 private:
  bool Rank(const char* side, const Tensor_V2_0& tensor, size_t lowest, size_t highest);
  bool Type(const char* side, const Tensor_V2_0& tensor, TypeSet allowed);
  bool Dimensions(const char* side, size_t i, const Tensor_V2_0& tensor, int32_t largest);
  bool Extent(const char* side, size_t i, const Tensor_V2_0& tensor, size_t dimension,
              int32_t largest);
  bool SameShapes(const char* side, const std::vector<Tensor_V2_0>& operands, size_t a, size_t b);
  bool SameTypes(const char* side, const std::vector<Tensor_V2_0>& operands, size_t a, size_t b);
  bool ZeroPoint(const char* side, size_t i, const Tensor_V2_0& tensor, int32_t lowest,
                 int32_t highest);

  const ZelkOpInfo_V2_0& info_;
  std::string& reason_;
};

}  // namespace brivon::zelk::ops
