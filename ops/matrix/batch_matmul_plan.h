// How the product of two batches of 8-bit matrices, X[m, k] and Y[k, n], is cut into pieces that
// fit the on-chip memory. Plain arithmetic: it knows of no device and asks for no memory.
#pragma once

#include <cstdint>

namespace brivon::zelk::ops {

// The size of a product or of a piece of it, or a position in it. The first two count matrices.
struct MatMulExtents {
  int64_t d0 = 0;
  int64_t d1 = 0;
  int64_t m = 0;
  int64_t k = 0;
  int64_t n = 0;
};

struct MatMulPlan {
  const char* note = "";     // for the log
  uint32_t buffer_sets = 0;  // that pieces take in turn: one for a product that isn't cut
  MatMulExtents whole;       // in whole blocks, as kernels work on it
  MatMulExtents block;       // the smallest piece that has all of K
  int64_t multiple = 0;      // of 8 rows and 16 columns, where pieces are cut like that
  MatMulExtents piece;
  // What to request, in bytes. The kernel rearranges every piece of Y, and those of X if they are
  // stored transposed, so that these need a second buffer.
  int64_t x = 0;
  int64_t x_adjusted = 0;
  int64_t y = 0;  // also for the adjusted copy
  int64_t output = 0;
  int64_t accumulator = 0;  // only where K is cut
  int64_t fixup_x = 0;
  int64_t fixup_y = 0;

  // How many pieces it takes to reach this far.
  MatMulExtents PiecesIn(const MatMulExtents& extents) const;
};

MatMulPlan PlanMatMul(const MatMulExtents& whole, bool adj_x);

// Moves on to the next piece: along K first, so that the pieces of one sum follow each other. False
// behind the last one.
bool NextPiece(const MatMulPlan& plan, const MatMulExtents& whole, MatMulExtents& position);

}  // namespace brivon::zelk::ops
