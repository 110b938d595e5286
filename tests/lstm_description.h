// The description of a quantised LSTM cell.
#pragma once

#include "tests/host.h"

namespace brivon::zelk::ops::test {

// Input 0 is the input, 1 to 4 are its weights, 5 to 8 the recurrent weights, 9 to 12 the biases,
// 13 the cell state and 14 the previous output. Tests change operands by these places.
inline ZelkOpInfo_V2_0 DescribeLstm(uint32_t batches = 2, uint32_t input_size = 3,
                                    uint32_t output_size = 4) {
  using enum TensorDataType;
  const auto activations = [&](uint32_t size) {
    return MakeTensor(UInt8, {batches, size}, 1.0f / 128, 128);
  };
  const auto weights = [&](uint32_t columns) {
    return MakeTensor(UInt8, {output_size, columns}, 1.0f / 256, 130);
  };
  // Biases need the product of the other scales: 1/128 * 1/256 = 1/32768.
  const Tensor_V2_0 bias = MakeTensor(Int32, {output_size}, 1.0f / 32768, 0);
  const Tensor_V2_0 state = MakeTensor(Int16, {batches, output_size}, 1.0f / 2048, 0);
  Tensors inputs = {activations(input_size)};
  inputs.insert(inputs.end(), 4, weights(input_size));
  inputs.insert(inputs.end(), 4, weights(output_size));
  inputs.insert(inputs.end(), 4, bias);
  inputs.insert(inputs.end(), {state, activations(output_size)});
  return Describe(LSTM, inputs, {state, activations(output_size)});
}

}  // namespace brivon::zelk::ops::test
