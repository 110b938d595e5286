// Whether both of two truth values hold.
#include "framework/registration.h"
#include "ops/logical/logical_operator.h"

namespace brivon::zelk::ops {
namespace {

// Computes the logical and of two tensors of truth values by handing the shared binary operator a
// table of two kernels, one that broadcasts and one for plain runs. Support rules and tiling come
// from the shared logical helpers.
constexpr BinaryVariant kVariants[] = {
    Broadcasting(TensorDataType::Bool,
                 "_nn_LogicalAnd_true_kernel_output_s0_b_bx___block_id_x_085f40",
                 "nn_LogicalAnd_true", kLogicalBlocks),
    Plain(TensorDataType::Bool,
          "_nn_LogicalAnd_false_kernel_output_s0___outermost___block_id_x_085f40", kLogicalRuns),
};

// Built at compile time and kept for the whole run, so table() can return a reference to it.
constexpr BinaryTable kTable = LogicalTable(kVariants);

}  // namespace

class LogicalAnd : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] LogicalAnd";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return HasTruthValues(check);
  }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<LogicalAnd> registry(BuiltinOperator::LOGICAL_AND);

}  // namespace brivon::zelk::ops
