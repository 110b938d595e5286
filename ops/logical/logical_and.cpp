#include "framework/registration.h"
#include "ops/logical/logical_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    {TensorDataType::Bool,
     true,
     {"_nn_LogicalAnd_true_kernel_output_s0_b_bx___block_id_x_085f40", "nn_LogicalAnd_true"},
     kLogicalBlocks},
    {TensorDataType::Bool,
     false,
     {"_nn_LogicalAnd_false_kernel_output_s0___outermost___block_id_x_085f40",
      "nn_LogicalAnd_false"},
     kLogicalRuns},
};

constexpr BinaryOperatorTable kLogicalAnd = LogicalTable("LogicalAnd", kVariants);

const ZelkOpRegistry<BinaryOperator<kLogicalAnd>> registry(BuiltinOperator::LOGICAL_AND);

}  // namespace
}  // namespace brivon::zelk::ops
