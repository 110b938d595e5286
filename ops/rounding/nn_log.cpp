// The natural logarithm of each element.
#include "framework/description.h"
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16, RowKernel("log_f16")},
    {TensorDataType::Float32, RowKernel("log_float32")},
};

constexpr UnaryOperatorTable kNnLog{
    .name = "nn_Log",
    .types = kRowTypes,
    .is_supported =
        [](SupportCheck& check, const ZelkOpInfo_V2_0& info) {
          return check.RequireQuietly(!IsDynamic(info), "") && HasOperandsOf(kRowTypes, check) &&
                 check.SameType(0, 0) && check.InputDimensions(0) && check.OutputDimensions(0) &&
                 check.SameShape(0, 0);
        },
    .variants = kVariants,
    .add_arguments = AddRow,
    .tile = kRowTiles,
    .plans_dynamic_shapes = true,
    .insists_on_dense_tiles = true,
};

const ZelkOpRegistry<UnaryOperator<kNnLog>> custom_registry("nn_Log");
const ZelkOpRegistry<UnaryOperator<kNnLog>> registry(BuiltinOperator::LOG);

}  // namespace
}  // namespace brivon::zelk::ops
