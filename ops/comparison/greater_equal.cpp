#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    ZELK_COMPARISON_VARIANTS("greaterequal", "c67f47", "97e4a4", kOrderOfBools)};

constexpr BinaryOperatorTable kGreaterEqual = ComparisonTable("GreaterEqual", kVariants);

const ZelkOpRegistry<BinaryOperator<kGreaterEqual>> registry(BuiltinOperator::GREATER_EQUAL);

}  // namespace
}  // namespace brivon::zelk::ops
