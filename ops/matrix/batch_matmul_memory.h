// The on-chip memory in which a matrix product is computed, and the program for where it lies.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "framework/operator.h"

namespace brivon::zelk::ops {

template <class Buffer>
struct MatMulBuffers {
  struct Set {  // for the pieces of one launch
    Buffer x, x_adjusted, y, y_adjusted, output;
  };
  std::array<Set, 2> sets;
  Buffer accumulator, fixup_x, fixup_y, table_x, table_y;  // for all launches
};

struct RequestedBuffer {
  uint64_t handle = kNoMemoryHandle;
  uint64_t size = 0;
};

struct MatMulMemory : MatMulBuffers<MappedMemory> {
  MatMulMemory(const Tile& tile, const MatMulBuffers<RequestedBuffer>& requested);

  // The name of the program; there is none where no kernel works with buffers that lie like this.
  std::string_view Program(uint32_t buffer_sets) const;
  // Shows in the log how it was chosen.
  std::string BuildCLFlags(bool adj_x) const;

  bool is_complete = true;  // whether each buffer with a size has memory
};

}  // namespace brivon::zelk::ops
