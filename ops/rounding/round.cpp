// The whole number nearest to each element.
#include "framework/description.h"
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16, RowKernel("round_f16")},
    {TensorDataType::Float32, RowKernel("round_float32")},
};

constexpr UnaryOperatorTable kRound{
    .name = "ROUND",
    .types = kRowTypes,
    .is_supported =
        [](SupportCheck& check, const ZelkOpInfo_V2_0& info) {
          return check.RequireQuietly(!IsDynamic(info), "") && HasOperandsOf(kRowTypes, check) &&
                 check.InputDimensions(0) && check.OutputDimensions(0) && check.SameType(0, 0);
        },
    .variants = kVariants,
    .add_arguments = AddRow,
    .tile = kRowTiles,
    .plans_dynamic_shapes = true,
    .insists_on_dense_tiles = true,
};

const ZelkOpRegistry<UnaryOperator<kRound>> custom_registry("ROUND");
const ZelkOpRegistry<UnaryOperator<kRound>> registry(BuiltinOperator::ROUND);

}  // namespace
}  // namespace brivon::zelk::ops
