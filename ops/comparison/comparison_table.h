// What Equal, NotEqual, GreaterEqual and LessEqual share: all but the names of their kernels.
#pragma once

#include "ops/template/binary_operator.h"

namespace brivon::zelk::ops {

inline constexpr OutputBlocks kComparedBytes{.counts_unfinished = true,
                                             .names = {"_t68", "_t69__0", "_t80__0", "_t75"}};
inline constexpr OutputBlocks kComparedWords{.counts_unfinished = true,
                                             .names = {"_t16", "_t17__0", "_t28__0", "_t23"}};
inline constexpr OutputBlocks kInt8Runs{
    .block_bits = 8, .part_bits = 7, .names = {"_t115__0", "_t111", "_t112", "_t114"}};
inline constexpr OutputBlocks kUInt8Runs{
    .block_bits = 8, .part_bits = 7, .names = {"_t117__0", "_t113", "_t114", "_t116"}};

// The kernels for bool have other names for the same values when they ask for equality than when
// they ask for order.
struct BoolBlocks {
  OutputBlocks broadcast, plain;
};
inline constexpr BoolBlocks kEqualityOfBools{
    {.counts_unfinished = true, .names = {"_t17", "_t18__0", "_t29__0", "_t24"}},
    {.block_bits = 10,
     .part_bits = 8,
     .names = {"_t48__0", "_t42", "_t43", "_t45", "_t46", "_t47"}}};
inline constexpr BoolBlocks kOrderOfBools{
    kComparedWords,
    {.block_bits = 10,
     .part_bits = 8,
     .names = {"_t47__0", "_t41", "_t42", "_t44", "_t45", "_t46"}}};

// The variants of one comparison. The names of the kernels hold an id, which bytes have for
// themselves.
#define ZELK_COMPARISON_VARIANTS(name, byte_id, id, bool_blocks)               \
  ZELK_BROADCAST_VARIANT(Int8, name "_int8_t", byte_id, kComparedBytes),       \
      ZELK_PLAIN_VARIANT(Int8, name "_int8_t", byte_id, kInt8Runs),            \
      ZELK_BROADCAST_VARIANT(UInt8, name "_uint8_t", byte_id, kComparedBytes), \
      ZELK_PLAIN_VARIANT(UInt8, name "_uint8_t", byte_id, kUInt8Runs),         \
      ZELK_BROADCAST_VARIANT(Int32, name "_int32_t", id, kComparedWords),      \
      ZELK_PLAIN_VARIANT(Int32, name "_int32_t", id, {}),                      \
      ZELK_BROADCAST_VARIANT(Bool, name "_bool", id, bool_blocks.broadcast),   \
      ZELK_PLAIN_VARIANT(Bool, name "_bool", id, bool_blocks.plain)
#define ZELK_BROADCAST_VARIANT(type, name, id, blocks)                                           \
  BinaryVariant {                                                                                \
    TensorDataType::type, true,                                                                  \
        {"_kernel_nn_" name "_true_output_s0_b_bx___block_id_x_" id, "nn_" name "_true"}, blocks \
  }
#define ZELK_PLAIN_VARIANT(type, name, id, blocks)                                                 \
  BinaryVariant {                                                                                  \
    TensorDataType::type, false,                                                                   \
        {"_kernel_nn_" name "_false_output_s0___outermost___block_id_x_" id, "nn_" name "_false"}, \
        blocks                                                                                     \
  }

inline constexpr TypeSet kComparedTypes{TensorDataType::Bool, TensorDataType::Int8,
                                        TensorDataType::Int32, TensorDataType::UInt8};

constexpr BinaryTable ComparisonTable(std::span<const BinaryVariant> variants) {
  return {.input_types = kComparedTypes,
          .variants = variants,
          .compares = true,
          .logs_values_last = true};
}

inline bool CanCompare(const SupportCheck& rules,
                       const char* mixed_types = "Only support using the same type inputs") {
  BinarySupportCheck check(rules);
  const std::vector<Tensor_V2_0>& inputs = check.info().inputs;
  return check.OperandCounts() && check.Ranks() &&
         check.Types(kComparedTypes, TypeSet(TensorDataType::Bool)) &&
         check.RequireQuietly(inputs[0].type == inputs[1].type, mixed_types) &&
         check.Dimensions() && check.Shapes() && check.InputScales() &&
         check.SingleQuantisation() && check.ShapesMeet();
}

}  // namespace brivon::zelk::ops
