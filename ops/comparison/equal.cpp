// Whether two tensors are equal, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    ZELK_COMPARISON_VARIANTS("equal", "2fa2bd", "1e7143", kEqualityOfBools)};

constexpr BinaryTable kTable = ComparisonTable(kVariants);

}  // namespace

class Equal : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] Equal";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) { return CanCompare(check); }

 private:
  const BinaryTable& table() const override { return Checked<kTable>(); }
};

static const ZelkOpRegistry<Equal> registry(BuiltinOperator::EQUAL);

}  // namespace brivon::zelk::ops
