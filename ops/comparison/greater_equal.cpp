// Whether input 0 is no smaller than input 1, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    ZELK_COMPARISON_VARIANTS("greaterequal", "c67f47", "97e4a4", kOrderOfBools)};

constexpr BinaryTable kTable = ComparisonTable(kVariants);

}  // namespace

class GreaterEqual : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] GreaterEqual";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) { return CanCompare(check); }

 private:
  const BinaryTable& table() const override { return Checked<kTable>(); }
};

static const ZelkOpRegistry<GreaterEqual> registry(BuiltinOperator::GREATER_EQUAL);

}  // namespace brivon::zelk::ops
