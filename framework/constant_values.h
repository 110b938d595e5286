// What an operator reads on the host from an operand that never changes.
#pragma once

#include <cstddef>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Null when the operand isn't constant or holds fewer values than this.
template <class T>
const T* ConstantValues(const Tensor_V2_0& tensor, size_t count) {
  const bool are_there = tensor.lifetime == kConstantLifetime && tensor.data != nullptr &&
                         tensor.data_size / sizeof(T) >= count;
  return are_there ? static_cast<const T*>(tensor.data) : nullptr;
}

}  // namespace brivon::zelk::ops
