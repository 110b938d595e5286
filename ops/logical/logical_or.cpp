// Whether one of two truth values holds.
#include "framework/registration.h"
#include "ops/logical/logical_operator.h"

namespace brivon::zelk::ops {
namespace {

// Computes the logical or of two tensors of truth values through the shared binary operator, which
// this file gives a table of two kernels, one that broadcasts and one for plain runs. It differs
// from the logical and in its kernels and names.
constexpr BinaryVariant kVariants[] = {
    Broadcasting(TensorDataType::Bool,
                 "_nn_LogicalOr_true_kernel_output_s0_b_bx___block_id_x_085f40",
                 "nn_LogicalOr_true", kLogicalBlocks),
    Plain(TensorDataType::Bool,
          "_nn_LogicalOr_false_kernel_output_s0___outermost___block_id_x_085f40", kLogicalRuns),
};

constexpr BinaryTable kTable = LogicalTable(kVariants);

}  // namespace

class LogicalOr : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] LogicalOr";

  // The description goes unnamed because the shared check takes it from the SupportCheck.
  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return HasTruthValues(check);
  }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<LogicalOr> registry(BuiltinOperator::LOGICAL_OR);

}  // namespace brivon::zelk::ops
