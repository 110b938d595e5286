// Whether two tensors are equal, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    Broadcasting(TensorDataType::Int8,
                 "_kernel_nn_equal_int8_t_true_output_s0_b_bx___block_id_x_2fa2bd",
                 "nn_equal_int8_t_true", kComparedBytes),
    Plain(TensorDataType::Int8,
          "_kernel_nn_equal_int8_t_false_output_s0___outermost___block_id_x_2fa2bd", kInt8Runs),
    Broadcasting(TensorDataType::UInt8,
                 "_kernel_nn_equal_uint8_t_true_output_s0_b_bx___block_id_x_2fa2bd",
                 "nn_equal_uint8_t_true", kComparedBytes),
    Plain(TensorDataType::UInt8,
          "_kernel_nn_equal_uint8_t_false_output_s0___outermost___block_id_x_2fa2bd", kUInt8Runs),
    Broadcasting(TensorDataType::Int32,
                 "_kernel_nn_equal_int32_t_true_output_s0_b_bx___block_id_x_1e7143",
                 "nn_equal_int32_t_true", kComparedWords),
    Plain(TensorDataType::Int32,
          "_kernel_nn_equal_int32_t_false_output_s0___outermost___block_id_x_1e7143", {}),
    Broadcasting(TensorDataType::Bool,
                 "_kernel_nn_equal_bool_true_output_s0_b_bx___block_id_x_1e7143",
                 "nn_equal_bool_true", kEqualBools),
    Plain(TensorDataType::Bool,
          "_kernel_nn_equal_bool_false_output_s0___outermost___block_id_x_1e7143", kEqualBoolRuns),
};

constexpr BinaryTable kTable = ComparisonTable(kVariants);

}  // namespace

class Equal : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] Equal";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) { return CanCompare(check); }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<Equal> registry(BuiltinOperator::EQUAL);

}  // namespace brivon::zelk::ops
