// The larger of two tensors, element by element.
#include "framework/registration.h"
#include "ops/broadcast_arithmetic/extremum.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    Broadcasting(TensorDataType::Int8,
                 "_nn_Max_int8_t_true_kernel_output_s0_b_bx___block_id_x_8bde09",
                 "nn_Max_int8_t_true", kExtremumBlocks),
    Plain(TensorDataType::Int8,
          "_nn_Max_int8_t_false_kernel_output_s0___outermost___block_id_x_8bde09", kExtremumRuns),
    Broadcasting(TensorDataType::UInt8,
                 "_nn_Max_uint8_t_true_kernel_output_s0_b_bx___block_id_x_8bde09",
                 "nn_Max_uint8_t_true", kExtremumBlocks),
    Plain(TensorDataType::UInt8,
          "_nn_Max_uint8_t_false_kernel_output_s0___outermost___block_id_x_8bde09", kExtremumRuns),
};

constexpr BinaryTable kTable = Checked({
    .input_types = kQuantised8Bit,
    .variants = kVariants,
    .tile = {.data_format = kChannelsFirst, .largest = {1, 16, 16, 1}},
    .options = " -g ",
});

}  // namespace

class Maximum : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] Maximum";
  static constexpr bool kLogsActivationQuestion = false;

  static bool IsSupported(SupportCheck& rules, const ZelkOpInfo_V2_0&) {
    return HasExtremum(rules);
  }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<Maximum> registry(BuiltinOperator::MAXIMUM);

}  // namespace brivon::zelk::ops
