// The whole number nearest to each element.
#include "framework/dynamic_shape.h"
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Float16, TensorDataType::Float32};

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16,
     {.name = kRowKernel, .tag = "round_f16", .empty_kernel_stands_in = true}},
    {TensorDataType::Float32,
     {.name = kRowKernel, .tag = "round_float32", .empty_kernel_stands_in = true}},
};

constexpr UnaryOperatorTable kRound{
    .name = "ROUND",
    .types = kTypes,
    .is_supported =
        [](SupportCheck& check, const ZelkOpInfo_V2_0& info) {
          return check.RequireQuietly(!IsDynamic(info), "") && check.InputCount(1) &&
                 check.OutputCount(1) && check.InputRank(0) && check.OutputRank(0) &&
                 check.InputType(0, kTypes) && check.OutputType(0, kTypes) &&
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
