// The smallest whole number that is no smaller than each element.
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Float16, TensorDataType::Float32};

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16,
     {.name = kRowKernel,
      .tag = "ceil_f16",
      .empty_kernel_stands_in = true,
      .no_program = "[Halide] _kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255"
                    "::GenKernels: Unsuppported build combination! Run empty kernel!"}},
    {TensorDataType::Float32,
     {.name = kRowKernel,
      .tag = "ceil_float32",
      .empty_kernel_stands_in = true,
      .no_program = "[Halide] _kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255"
                    "::GenKernels: Unsupported build combination!Run empty kernel!"}},
};

constexpr UnaryOperatorTable kCeil{
    .name = "CEIL",
    .types = kTypes,
    .is_supported =
        [](SupportCheck& check, const ZelkOpInfo_V2_0&) {
          return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) &&
                 check.OutputRank(0) && check.InputType(0, kTypes) && check.OutputType(0, kTypes) &&
                 check.SameType(0, 0) && check.InputDimensions(0) && check.OutputDimensions(0) &&
                 check.SameShape(0, 0);
        },
    .variants = kVariants,
    .add_arguments = AddRow,
    .tile = kRowTiles,
};

const ZelkOpRegistry<UnaryOperator<kCeil>> custom_registry("CEIL");
const ZelkOpRegistry<UnaryOperator<kCeil>> registry(BuiltinOperator::CEIL);

}  // namespace
}  // namespace brivon::zelk::ops
