// The sum of two tensors.
#include "framework/registration.h"
#include "ops/broadcast_arithmetic/add_kernels.h"

namespace brivon::zelk::ops {
namespace {

// As a constexpr, the table goes through Checked while compiling. The types listed here are the
// ones IsSupported lets through, so both have to change together.
constexpr BinaryTable kTable = Checked({
    .input_types = kBytesAndFloats,
    .variants = kAddVariants,
    .tile = {.largest = {1, 16, 16, 1}},
});

}  // namespace

// Add brings only its checks and its table; running the tiles is left to BinaryOperator, which
// gets the table through table().
class Add : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] Add";

  static bool IsSupported(SupportCheck& rules, const ZelkOpInfo_V2_0&) {
    BinarySupportCheck check(rules);
    return check.OperandCounts() && check.Ranks() &&
           check.Types(kBytesAndFloats, kBytesAndFloats) && check.OneType() && check.Dimensions() &&
           check.Shapes() &&
           check.Multipliers("[Halide][Add] _real_output_multiplier must be > 0.0 and < 1.0") &&
           check.SingleQuantisationOfTerms();
  }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<Add> registry(BuiltinOperator::ADD);

}  // namespace brivon::zelk::ops
