// Descriptions for the operators with two inputs on generated kernels.
#pragma once

#include "tests/host.h"

namespace brivon::zelk::ops::test {

inline bool Compares(BuiltinOperator opcode) {
  return opcode == EQUAL || opcode == NOT_EQUAL || opcode == GREATER_EQUAL || opcode == LESS_EQUAL;
}

inline ZelkOpInfo_V2_0 Binary(BuiltinOperator opcode, Type type, Dims input1, Dims input2,
                              Dims output) {
  return Describe(
      opcode,
      {MakeTensor(type, std::move(input1), 0.3f, 3), MakeTensor(type, std::move(input2), 0.5f, -2)},
      {MakeTensor(Compares(opcode) ? Type::Bool : type, std::move(output), 0.8f, 100)});
}

}  // namespace brivon::zelk::ops::test
