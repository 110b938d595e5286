#include "framework/registration.h"
#include "ops/logical/logical_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    {TensorDataType::Bool,
     true,
     {"_nn_LogicalOr_true_kernel_output_s0_b_bx___block_id_x_085f40", "nn_LogicalOr_true"},
     kLogicalBlocks},
    {TensorDataType::Bool,
     false,
     {"_nn_LogicalOr_false_kernel_output_s0___outermost___block_id_x_085f40", "nn_LogicalOr_false"},
     kLogicalRuns},
};

constexpr BinaryOperatorTable kLogicalOr = LogicalTable("LogicalOr", kVariants);

const ZelkOpRegistry<BinaryOperator<kLogicalOr>> registry(BuiltinOperator::LOGICAL_OR);

}  // namespace
}  // namespace brivon::zelk::ops
