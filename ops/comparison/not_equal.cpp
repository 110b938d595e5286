// Whether two tensors differ, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    {TensorDataType::Int8,
     true,
     {"_kernel_nn_notequal_int8_t_true_output_s0_b_bx___block_id_x_d21c8c",
      "nn_notequal_int8_t_true"},
     kComparedBytes},
    {TensorDataType::Int8,
     false,
     {.name = "_kernel_nn_notequal_int8_t_false_output_s0___outermost___block_id_x_d21c8c",
      .only_in_l1 = true},
     kInt8Runs},
    {TensorDataType::UInt8,
     true,
     {"_kernel_nn_notequal_uint8_t_true_output_s0_b_bx___block_id_x_d21c8c",
      "nn_notequal_uint8_t_true"},
     kComparedBytes},
    {TensorDataType::UInt8,
     false,
     {.name = "_kernel_nn_notequal_uint8_t_false_output_s0___outermost___block_id_x_d21c8c",
      .only_in_l1 = true},
     kUInt8Runs},
    {TensorDataType::Int32,
     true,
     {"_kernel_nn_notequal_int32_t_true_output_s0_b_bx___block_id_x_957047",
      "nn_notequal_int32_t_true"},
     kComparedWords},
    {TensorDataType::Int32,
     false,
     {.name = "_kernel_nn_notequal_int32_t_false_output_s0___outermost___block_id_x_957047",
      .only_in_l1 = true},
     {}},
    {TensorDataType::Bool,
     true,
     {"_kernel_nn_notequal_bool_true_output_s0_b_bx___block_id_x_957047", "nn_notequal_bool_true"},
     kEqualBools},
    {TensorDataType::Bool,
     false,
     {.name = "_kernel_nn_notequal_bool_false_output_s0___outermost___block_id_x_957047",
      .only_in_l1 = true},
     kEqualBoolRuns},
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
