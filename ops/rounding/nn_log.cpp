// The natural logarithm of each element.
#include "framework/dynamic_shape.h"
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Float16, TensorDataType::Float32};

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16,
     {.name = kRowKernel, .tag = "log_f16", .empty_kernel_stands_in = true}},
    {TensorDataType::Float32,
     {.name = kRowKernel, .tag = "log_float32", .empty_kernel_stands_in = true}},
};

constexpr UnaryOperatorTable kNnLog{
    .name = "nn_Log",
    .types = kTypes,
    .is_supported =
        [](SupportCheck& check, const ZelkOpInfo_V2_0& info) {
          return check.RequireQuietly(!IsDynamic(info), "") && check.InputCount(1) &&
                 check.OutputCount(1) && check.InputRank(0) && check.OutputRank(0) &&
                 check.InputType(0, kTypes) && check.OutputType(0, kTypes) &&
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
