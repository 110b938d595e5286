// How a tile of a matrix product is computed, piece by piece.
#pragma once

#include <string_view>

#include "ops/matrix/batch_matmul_copies.h"
#include "ops/matrix/batch_matmul_layout.h"
#include "ops/matrix/batch_matmul_memory.h"

namespace brivon::zelk::ops {

struct MatMulQuantisation {
  int16_t zero_point_x = 0;
  int16_t zero_point_y = 0;
  int16_t zero_point_output = 0;
  int32_t multiplier = 0;  // from the scale of the sums to that of the output
  int8_t right_shift = 0;
};

struct MatMulOperands {
  MatrixOperand x, y;
  MappedMemory table_x, table_y;
  MatrixOperand output;

  explicit MatMulOperands(const Tile& tile);
  bool HaveMemory() const;
};

struct MatMulTile {
  const Tile& tile;
  const MatMulOperands& operands;
  const MatMulExtents& whole;
  const MatMulPlan& plan;
  const MatMulLayout& layout;
  const MatMulQuantisation& quantisation;
  const MatMulMemory& memory;
  const std::string_view program = memory.Program(plan.buffer_sets);
  const WorkSize work = AllComputeUnits(tile.device());

  // Appends the copies and launches of all pieces, and gives the host the event of the last.
  bool Multiply() const;

 private:
  struct Step {
    const MatMulMemory::Set& buffers;
    int64_t length;  // along K, without the padding
    bool is_first;   // of those that add to one piece of the output
    bool is_last;
  };

  void LogPieces() const;
  bool Launch(const Arguments& arguments, const BatchEvents& waits, BatchEvents& events) const;
  ArgumentList SetKernelArg(const Step& step) const;
};

}  // namespace brivon::zelk::ops
