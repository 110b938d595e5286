// Whether input 0 is no larger than input 1, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    Broadcasting(TensorDataType::Int8,
                 "_kernel_nn_lessequal_int8_t_true_output_s0_b_bx___block_id_x_0915a3",
                 "nn_lessequal_int8_t_true", kComparedBytes),
    Plain(TensorDataType::Int8,
          "_kernel_nn_lessequal_int8_t_false_output_s0___outermost___block_id_x_0915a3", kInt8Runs),
    Broadcasting(TensorDataType::UInt8,
                 "_kernel_nn_lessequal_uint8_t_true_output_s0_b_bx___block_id_x_0915a3",
                 "nn_lessequal_uint8_t_true", kComparedBytes),
    Plain(TensorDataType::UInt8,
          "_kernel_nn_lessequal_uint8_t_false_output_s0___outermost___block_id_x_0915a3",
          kUInt8Runs),
    Broadcasting(TensorDataType::Int32,
                 "_kernel_nn_lessequal_int32_t_true_output_s0_b_bx___block_id_x_d83217",
                 "nn_lessequal_int32_t_true", kComparedWords),
    Plain(TensorDataType::Int32,
          "_kernel_nn_lessequal_int32_t_false_output_s0___outermost___block_id_x_d83217", {}),
    Broadcasting(TensorDataType::Bool,
                 "_kernel_nn_lessequal_bool_true_output_s0_b_bx___block_id_x_d83217",
                 "nn_lessequal_bool_true", kComparedWords),
    Plain(TensorDataType::Bool,
          "_kernel_nn_lessequal_bool_false_output_s0___outermost___block_id_x_d83217",
          kOrderedBoolRuns),
};

constexpr BinaryTable kTable = ComparisonTable(kVariants);

}  // namespace

class LessEqual : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] LessEqual";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) { return CanCompare(check); }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<LessEqual> registry(BuiltinOperator::LESS_EQUAL);

}  // namespace brivon::zelk::ops
