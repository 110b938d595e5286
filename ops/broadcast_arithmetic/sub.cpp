// The difference of two tensors.
#include "framework/registration.h"
#include "ops/broadcast_arithmetic/add_kernels.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryTable kTable = Checked({
    .input_types = kQuantised8Bit,
    .variants = kAddVariants,
    .tile = {.data_format = kChannelsFirst,
             .largest = {1, 16, 16, 1},
             .plain_when_broadcast = true},
    .subtracts = true,
    .options = " -g ",
});

}  // namespace

class Sub : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] Sub";

  static bool IsSupported(SupportCheck& rules, const ZelkOpInfo_V2_0&) {
    BinarySupportCheck check(rules);
    return check.OperandCounts() && check.Ranks() && check.Types(kQuantised8Bit, kQuantised8Bit) &&
           check.OneType() && check.Dimensions() && check.Shapes() &&
           check.StrictMultipliers(
               "[Halide][Sub] _real_output_multiplier must be > 0.0 and < 1.0") &&
           check.SingleQuantisationOfTerms();
  }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<Sub> registry(BuiltinOperator::SUB);

}  // namespace brivon::zelk::ops
