// Whether two tensors differ, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    ZELK_COMPARISON_VARIANTS("notequal", "d21c8c", "957047", kEqualityOfBools)};

constexpr BinaryTable kTable = ComparisonTable(kVariants);

}  // namespace

class NotEqual : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] NotEqual";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return CanCompare(check, "Only support casting to the same type");
  }

 private:
  const BinaryTable& table() const override { return Checked<kTable>(); }
};

static const ZelkOpRegistry<NotEqual> registry(BuiltinOperator::NOT_EQUAL);

}  // namespace brivon::zelk::ops
