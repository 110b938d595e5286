// Whether two tensors are equal, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    {TensorDataType::Int8,
     true,
     {"_kernel_nn_equal_int8_t_true_output_s0_b_bx___block_id_x_2fa2bd", "nn_equal_int8_t_true"},
     kComparedBytes},
    {TensorDataType::Int8,
     false,
     {.name = "_kernel_nn_equal_int8_t_false_output_s0___outermost___block_id_x_2fa2bd",
      .only_in_l1 = true},
     kInt8Runs},
    {TensorDataType::UInt8,
     true,
     {"_kernel_nn_equal_uint8_t_true_output_s0_b_bx___block_id_x_2fa2bd", "nn_equal_uint8_t_true"},
     kComparedBytes},
    {TensorDataType::UInt8,
     false,
     {.name = "_kernel_nn_equal_uint8_t_false_output_s0___outermost___block_id_x_2fa2bd",
      .only_in_l1 = true},
     kUInt8Runs},
    {TensorDataType::Int32,
     true,
     {"_kernel_nn_equal_int32_t_true_output_s0_b_bx___block_id_x_1e7143", "nn_equal_int32_t_true"},
     kComparedWords},
    {TensorDataType::Int32,
     false,
     {.name = "_kernel_nn_equal_int32_t_false_output_s0___outermost___block_id_x_1e7143",
      .only_in_l1 = true},
     {}},
    {TensorDataType::Bool,
     true,
     {"_kernel_nn_equal_bool_true_output_s0_b_bx___block_id_x_1e7143", "nn_equal_bool_true"},
     kEqualBools},
    {TensorDataType::Bool,
     false,
     {.name = "_kernel_nn_equal_bool_false_output_s0___outermost___block_id_x_1e7143",
      .only_in_l1 = true},
     kEqualBoolRuns},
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
