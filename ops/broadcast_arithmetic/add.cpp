#include "framework/registration.h"
#include "ops/broadcast_arithmetic/add_kernels.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Int8, TensorDataType::UInt8, TensorDataType::Float16,
                         TensorDataType::Float32};

constexpr BinaryOperatorTable kAdd{
    .name = "Add",
    .input_types = kTypes,
    .is_supported =
        [](BinarySupportCheck& check) {
          return check.OperandCounts() && check.Ranks() && check.Types(kTypes, kTypes) &&
                 check.OneType() && check.Dimensions() && check.Shapes() &&
                 check.Multipliers("[Halide][Add] _real_output_multiplier must be > 0.0 and < 1.0");
        },
    .variants = kAddVariants,
    .tile = {.largest = {1, 16, 16, 1}},
};

const ZelkOpRegistry<BinaryOperator<kAdd>> registry(BuiltinOperator::ADD);

}  // namespace
}  // namespace brivon::zelk::ops
