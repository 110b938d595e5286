#include "framework/registration.h"
#include "ops/broadcast_arithmetic/extremum.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryVariant kVariants[] = {
    {TensorDataType::Int8,
     true,
     {"_nn_Max_int8_t_true_kernel_output_s0_b_bx___block_id_x_8bde09", "nn_Max_int8_t_true"},
     kExtremumBlocks},
    {TensorDataType::Int8,
     false,
     {"_nn_Max_int8_t_false_kernel_output_s0___outermost___block_id_x_8bde09",
      "nn_Max_int8_t_false"},
     kExtremumRuns},
    {TensorDataType::UInt8,
     true,
     {"_nn_Max_uint8_t_true_kernel_output_s0_b_bx___block_id_x_8bde09", "nn_Max_uint8_t_true"},
     kExtremumBlocks},
    {TensorDataType::UInt8,
     false,
     {"_nn_Max_uint8_t_false_kernel_output_s0___outermost___block_id_x_8bde09",
      "nn_Max_uint8_t_false"},
     kExtremumRuns},
};

constexpr BinaryOperatorTable kMaximum{
    .name = "Maximum",
    .input_types = kQuantised8Bit,
    .is_supported = HasExtremum,
    .variants = kVariants,
    .tile = {.data_format = kChannelsFirst, .largest = {1, 16, 16, 1}},
    .options = " -g ",
};

const ZelkOpRegistry<BinaryOperator<kMaximum>> registry(BuiltinOperator::MAXIMUM);

}  // namespace
}  // namespace brivon::zelk::ops
