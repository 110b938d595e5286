#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    ZELK_COMPARISON_VARIANTS("notequal", "d21c8c", "957047", kEqualityOfBools)};

constexpr BinaryOperatorTable kNotEqual =
    ComparisonTable("NotEqual", kVariants, [](BinarySupportCheck& check) {
      return CanCompare(check, "Only support casting to the same type");
    });

const ZelkOpRegistry<BinaryOperator<kNotEqual>> registry(BuiltinOperator::NOT_EQUAL);

}  // namespace
}  // namespace brivon::zelk::ops
