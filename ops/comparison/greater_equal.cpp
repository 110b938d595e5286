// Whether input 0 is no smaller than input 1, element by element.
#include "framework/registration.h"
#include "ops/comparison/comparison_table.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    {TensorDataType::Int8,
     true,
     {"_kernel_nn_greaterequal_int8_t_true_output_s0_b_bx___block_id_x_c67f47",
      "nn_greaterequal_int8_t_true"},
     kComparedBytes},
    {TensorDataType::Int8,
     false,
     {.name = "_kernel_nn_greaterequal_int8_t_false_output_s0___outermost___block_id_x_c67f47",
      .only_in_l1 = true},
     kInt8Runs},
    {TensorDataType::UInt8,
     true,
     {"_kernel_nn_greaterequal_uint8_t_true_output_s0_b_bx___block_id_x_c67f47",
      "nn_greaterequal_uint8_t_true"},
     kComparedBytes},
    {TensorDataType::UInt8,
     false,
     {.name = "_kernel_nn_greaterequal_uint8_t_false_output_s0___outermost___block_id_x_c67f47",
      .only_in_l1 = true},
     kUInt8Runs},
    {TensorDataType::Int32,
     true,
     {"_kernel_nn_greaterequal_int32_t_true_output_s0_b_bx___block_id_x_97e4a4",
      "nn_greaterequal_int32_t_true"},
     kComparedWords},
    {TensorDataType::Int32,
     false,
     {.name = "_kernel_nn_greaterequal_int32_t_false_output_s0___outermost___block_id_x_97e4a4",
      .only_in_l1 = true},
     {}},
    {TensorDataType::Bool,
     true,
     {"_kernel_nn_greaterequal_bool_true_output_s0_b_bx___block_id_x_97e4a4",
      "nn_greaterequal_bool_true"},
     kComparedWords},
    {TensorDataType::Bool,
     false,
     {.name = "_kernel_nn_greaterequal_bool_false_output_s0___outermost___block_id_x_97e4a4",
      .only_in_l1 = true},
     kOrderedBoolRuns},
};

constexpr BinaryTable kTable = ComparisonTable(kVariants);

}  // namespace

class GreaterEqual : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] GreaterEqual";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) { return CanCompare(check); }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<GreaterEqual> registry(BuiltinOperator::GREATER_EQUAL);

}  // namespace brivon::zelk::ops
