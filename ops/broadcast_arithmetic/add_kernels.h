// The kernels that add. Sub runs them too.
#pragma once

#include "engines/binary_operator.h"

namespace brivon::zelk::ops {

// For the plain kernels on bytes, signed and unsigned alike.
inline constexpr OutputBlocks kAddRuns{
    .block_bits = 8, .parts = 2, .names = {"_t105__0", "_t101", "_t102", "_t104"}};
// For the broadcasting kernels on bytes, again of either sign.
inline constexpr OutputBlocks kAddByteBlocks{.counts_unfinished = true,
                                             .names = {"_t112", "_t113__0", "_t124__0", "_t119"}};
// For the broadcasting kernels in floating point, in both widths.
inline constexpr OutputBlocks kAddFloatBlocks{.counts_unfinished = true,
                                              .names = {"_t16", "_t17__0", "_t28__0", "_t23"}};
// Differs from kAddFloatBlocks only in its names, yet the two can't be swapped: this set belongs
// to the plain kernels, the other to the broadcasting ones.
inline constexpr OutputBlocks kAddPlainFloatBlocks{.counts_unfinished = true,
                                                   .names = {"_t17", "_t18__0", "_t37__0", "_t24"}};

// Each type has two entries, a broadcasting kernel and a plain one. A type added here also has to
// be let through by the operator's own type check. The strings name existing kernels, so they must
// be kept letter by letter.
inline constexpr BinaryVariant kAddVariants[] = {
    Broadcasting(TensorDataType::Int8,
                 "_nn_add_int8_t_true_kernel_output_s0_b_bx___block_id_x_830afc",
                 "nn_add_int8_t_true", kAddByteBlocks),
    Plain(TensorDataType::Int8,
          "_nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc", kAddRuns),
    Broadcasting(TensorDataType::UInt8,
                 "_nn_add_uint8_t_true_kernel_output_s0_b_bx___block_id_x_830afc",
                 "nn_add_uint8_t_true", kAddByteBlocks),
    Plain(TensorDataType::UInt8,
          "_nn_add_uint8_t_false_kernel_output_s0___outermost___block_id_x_830afc", kAddRuns),
    Broadcasting(TensorDataType::Float16,
                 "_nn_add_float16_t_true_kernel_output_s0_b_bx___block_id_x_830afc",
                 "nn_add_float16_t_true", kAddFloatBlocks),
    Plain(TensorDataType::Float16,
          "_nn_add_float16_t_false_kernel_output_s0_b_bx___block_id_x_830afc",
          kAddPlainFloatBlocks),
    Broadcasting(TensorDataType::Float32,
                 "_nn_add_float_true_kernel_output_s0_b_bx___block_id_x_830afc",
                 "nn_add_float_true", kAddFloatBlocks),
    Plain(TensorDataType::Float32, "_nn_add_float_false_kernel_output_s0_b_bx___block_id_x_830afc",
          kAddPlainFloatBlocks),
};

}  // namespace brivon::zelk::ops
