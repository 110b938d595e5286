// Descriptions for the operators with two inputs on generated kernels.
#pragma once

#include "tests/host.h"

namespace brivon::zelk::ops::test {

inline constexpr int kAdd = 0, kSub = 41, kDiv = 42, kMaximum = 55, kMinimum = 57,
                     kGreaterEqual = 62, kLessEqual = 63, kEqual = 71, kNotEqual = 72,
                     kLogicalOr = 84, kLogicalAnd = 86;

inline bool Compares(int opcode) {
  return opcode == kEqual || opcode == kNotEqual || opcode == kGreaterEqual || opcode == kLessEqual;
}

inline ZelkOpInfo_V2_0 Binary(int opcode, Type type, Dims input1, Dims input2, Dims output) {
  return Describe(
      opcode,
      {MakeTensor(type, std::move(input1), 0.3f, 3), MakeTensor(type, std::move(input2), 0.5f, -2)},
      {MakeTensor(Compares(opcode) ? Type::Bool : type, std::move(output), 0.8f, 100)});
}

}  // namespace brivon::zelk::ops::test
