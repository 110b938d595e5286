// The smaller of two tensors, element by element.
#include "framework/registration.h"
#include "ops/broadcast_arithmetic/extremum.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    Broadcasting(TensorDataType::Int8,
                 "_kernel_nn_Min_int8_t_true_output_s0_b_bx___block_id_x_921c36",
                 "nn_Min_int8_t_true", kExtremumBlocks),
    Plain(TensorDataType::Int8,
          "_kernel_nn_Min_int8_t_false_output_s0___outermost___block_id_x_921c36", kExtremumRuns),
    Broadcasting(TensorDataType::UInt8,
                 "_kernel_nn_Min_uint8_t_true_output_s0_b_bx___block_id_x_921c36",
                 "nn_Min_uint8_t_true", kExtremumBlocks),
    Plain(TensorDataType::UInt8,
          "_kernel_nn_Min_uint8_t_false_output_s0___outermost___block_id_x_921c36", kExtremumRuns),
};

constexpr BinaryTable kTable = Checked({
    .input_types = kQuantised8Bit,
    .variants = kVariants,
    .tile = {.largest = {1, 16, 16, 1}},
    .logs_values_last = true,
    .options = " -g ",
});

}  // namespace

class Minimum : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] Minimum";

  static bool IsSupported(SupportCheck& rules, const ZelkOpInfo_V2_0&) {
    return HasExtremum(rules);
  }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<Minimum> registry(BuiltinOperator::MINIMUM);

}  // namespace brivon::zelk::ops
