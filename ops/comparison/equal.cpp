#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    ZELK_COMPARISON_VARIANTS("equal", "2fa2bd", "1e7143", kEqualityOfBools)};

constexpr BinaryOperatorTable kEqual = ComparisonTable("Equal", kVariants);

const ZelkOpRegistry<BinaryOperator<kEqual>> registry(BuiltinOperator::EQUAL);

}  // namespace
}  // namespace brivon::zelk::ops
