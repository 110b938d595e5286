// Whether input 0 is no larger than input 1, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    ZELK_COMPARISON_VARIANTS("lessequal", "0915a3", "d83217", kOrderOfBools)};

constexpr BinaryTable kTable = ComparisonTable(kVariants);

}  // namespace

class LessEqual : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] LessEqual";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) { return CanCompare(check); }

 private:
  const BinaryTable& table() const override { return Checked<kTable>(); }
};

static const ZelkOpRegistry<LessEqual> registry(BuiltinOperator::LESS_EQUAL);

}  // namespace brivon::zelk::ops
