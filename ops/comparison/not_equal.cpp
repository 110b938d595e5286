// Whether two tensors differ, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    Broadcasting(TensorDataType::Int8,
                 "_kernel_nn_notequal_int8_t_true_output_s0_b_bx___block_id_x_d21c8c",
                 "nn_notequal_int8_t_true", kComparedBytes),
    Plain(TensorDataType::Int8,
          "_kernel_nn_notequal_int8_t_false_output_s0___outermost___block_id_x_d21c8c", kInt8Runs),
    Broadcasting(TensorDataType::UInt8,
                 "_kernel_nn_notequal_uint8_t_true_output_s0_b_bx___block_id_x_d21c8c",
                 "nn_notequal_uint8_t_true", kComparedBytes),
    Plain(TensorDataType::UInt8,
          "_kernel_nn_notequal_uint8_t_false_output_s0___outermost___block_id_x_d21c8c",
          kUInt8Runs),
    Broadcasting(TensorDataType::Int32,
                 "_kernel_nn_notequal_int32_t_true_output_s0_b_bx___block_id_x_957047",
                 "nn_notequal_int32_t_true", kComparedWords),
    Plain(TensorDataType::Int32,
          "_kernel_nn_notequal_int32_t_false_output_s0___outermost___block_id_x_957047", {}),
    Broadcasting(TensorDataType::Bool,
                 "_kernel_nn_notequal_bool_true_output_s0_b_bx___block_id_x_957047",
                 "nn_notequal_bool_true", kEqualBools),
    Plain(TensorDataType::Bool,
          "_kernel_nn_notequal_bool_false_output_s0___outermost___block_id_x_957047",
          kEqualBoolRuns),
};

constexpr BinaryTable kTable = ComparisonTable(kVariants);

}  // namespace

class NotEqual : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] NotEqual";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return CanCompare(check, "Only support casting to the same type");
  }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<NotEqual> registry(BuiltinOperator::NOT_EQUAL);

}  // namespace brivon::zelk::ops
