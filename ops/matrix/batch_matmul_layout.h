// How the parts of a matrix product are stored. Everything else counts in M, K and N.
#pragma once

#include <utility>

#include "framework/record_extents.h"
#include "ops/matrix/batch_matmul_plan.h"

namespace brivon::zelk::ops {

// Extents and positions of an operand: two batch dimensions, rows and columns.
struct MatMulLayout {
  bool adj_x = false;  // X is stored transposed
  bool adj_y = false;

  RecordExtents X(const MatMulExtents& part) const { return Stored(part, part.m, part.k, adj_x); }
  RecordExtents Y(const MatMulExtents& part) const { return Stored(part, part.k, part.n, adj_y); }
  RecordExtents Output(const MatMulExtents& part) const {
    return Stored(part, part.m, part.n, false);
  }
  // The product of two operands. They belong together if Y(product) gives the second one again.
  MatMulExtents Product(const RecordExtents& x, const RecordExtents& y) const {
    return {x[0], x[1], x[adj_x ? 3 : 2], x[adj_x ? 2 : 3], y[adj_y ? 2 : 3]};
  }

 private:
  static RecordExtents Stored(const MatMulExtents& part, int64_t rows, int64_t columns,
                              bool transposed) {
    if (transposed) std::swap(rows, columns);
    return {static_cast<uint32_t>(part.d0), static_cast<uint32_t>(part.d1),
            static_cast<uint32_t>(rows), static_cast<uint32_t>(columns)};
  }
};

}  // namespace brivon::zelk::ops
