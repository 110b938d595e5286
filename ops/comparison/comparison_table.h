// What Equal, NotEqual, GreaterEqual and LessEqual share: all but the names of their kernels.
#pragma once

#include "engines/binary_operator.h"

namespace brivon::zelk::ops {

inline constexpr OutputBlocks kComparedBytes{.counts_unfinished = true,
                                             .names = {"_t68", "_t69__0", "_t80__0", "_t75"}};
inline constexpr OutputBlocks kComparedWords{.counts_unfinished = true,
                                             .names = {"_t16", "_t17__0", "_t28__0", "_t23"}};
inline constexpr OutputBlocks kInt8Runs{
    .block_bits = 8, .parts = 2, .names = {"_t115__0", "_t111", "_t112", "_t114"}};
inline constexpr OutputBlocks kUInt8Runs{
    .block_bits = 8, .parts = 2, .names = {"_t117__0", "_t113", "_t114", "_t116"}};

// The kernels for bool have other names for the same values when they ask for equality than when
// they ask for order; with broadcast, the latter have those for words.
inline constexpr OutputBlocks kEqualBools{.counts_unfinished = true,
                                          .names = {"_t17", "_t18__0", "_t29__0", "_t24"}};
inline constexpr OutputBlocks kEqualBoolRuns{
    .block_bits = 10, .parts = 4, .names = {"_t48__0", "_t42", "_t43", "_t45", "_t46", "_t47"}};
inline constexpr OutputBlocks kOrderedBoolRuns{
    .block_bits = 10, .parts = 4, .names = {"_t47__0", "_t41", "_t42", "_t44", "_t45", "_t46"}};

inline constexpr TypeSet kComparedTypes{TensorDataType::Bool, TensorDataType::Int8,
                                        TensorDataType::Int32, TensorDataType::UInt8};

constexpr BinaryTable ComparisonTable(std::span<const BinaryVariant> variants) {
  return Checked({.input_types = kComparedTypes,
                  .variants = variants,
                  .compares = true,
                  .logs_values_last = true});
}

inline bool CanCompare(const SupportCheck& rules,
                       const char* mixed_types = "Only support using the same type inputs") {
  BinarySupportCheck check(rules);
  const std::vector<Tensor_V2_0>& inputs = check.info().inputs;
  return check.OperandCounts() && check.Ranks() &&
         check.Types(kComparedTypes, TypeSet(TensorDataType::Bool)) &&
         check.RequireQuietly(inputs[0].type == inputs[1].type, mixed_types) &&
         check.Dimensions() && check.Shapes() &&
         (check.IsWithoutQuantisation() || check.InputScales()) && check.SingleQuantisation() &&
         check.ShapesMeet();
}

}  // namespace brivon::zelk::ops
