// The support rules of the operators with two inputs that broadcast, in the steps that these
// operators share.
#pragma once

#include "framework/support_check.h"

namespace brivon::zelk::ops {

class BinarySupportCheck : public SupportCheck {
 public:
  explicit BinarySupportCheck(const SupportCheck& check) : SupportCheck(check) {}

  bool OperandCounts() { return InputCount(2) && OutputCount(1); }
  bool Ranks() { return InputRank(0) && InputRank(1) && OutputRank(0); }
  bool Types(TypeSet inputs, TypeSet output) {
    return InputType(0, inputs) && InputType(1, inputs) && OutputType(0, output);
  }
  bool OneType() { return SameType(0, 0) && SameType(1, 0); }
  bool Dimensions() { return InputDimensions(0) && InputDimensions(1) && OutputDimensions(0); }
  // The inputs broadcast against each other, or both have the output's shape.
  bool Shapes();
  // No kernel reads outside of an input: counted from the last dimension, the inputs are equal or
  // one of them is 1, and the output is the larger. A dynamic dimension fits any.
  bool ShapesMeet();
  // An operator with 8-bit operands has scales that the kernels can bring together, and zero points
  // that fit their arguments. The strict form also turns away, without a reason, an input
  // multiplier of 1 or more.
  bool Multipliers(const char* reason) { return FitMultipliers(reason, false); }
  bool StrictMultipliers(const char* reason) { return FitMultipliers(reason, true); }
  // The same for 8-bit inputs whose output isn't quantised.
  bool InputScales();
  // Whether all 8-bit operands are plain bytes, which kernels that compare them take as they are.
  bool IsWithoutQuantisation() const;
  // Kernels know one scale and one zero point of an 8-bit operand. Those that compare may have
  // several that differ, as long as all operands have the same ones: which of two stored values is
  // the larger depends on neither.
  bool SingleQuantisation();
  // The same for operators that add. The zero points may not differ: the sum depends on them.
  bool SingleQuantisationOfTerms();
  // And for operators that multiply. Neither may differ: the product depends on both.
  bool SingleQuantisationOfFactors();

 private:
  bool FitMultipliers(const char* reason, bool is_strict);
};

}  // namespace brivon::zelk::ops
