#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    ZELK_COMPARISON_VARIANTS("lessequal", "0915a3", "d83217", kOrderOfBools)};

constexpr BinaryOperatorTable kLessEqual = ComparisonTable("LessEqual", kVariants);

const ZelkOpRegistry<BinaryOperator<kLessEqual>> registry(BuiltinOperator::LESS_EQUAL);

}  // namespace
}  // namespace brivon::zelk::ops
