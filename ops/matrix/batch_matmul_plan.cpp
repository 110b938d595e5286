#include "ops/matrix/batch_matmul_plan.h"

#include <algorithm>

namespace brivon::zelk::ops {
namespace {

constexpr int64_t kBudget = 366592;    // bytes of L1 memory for one operator
constexpr int64_t kTables = 2 * 64;    // those that tell the kernel how to rearrange blocks
constexpr int64_t kScratchFactor = 4;  // scratch memory is larger than the budget counts it

constexpr int64_t PartsOf(int64_t value, int64_t part) { return (value + part - 1) / part; }
constexpr int64_t AlignUp(int64_t value, int64_t step) { return PartsOf(value, step) * step; }

}  // namespace

MatMulExtents MatMulPlan::PiecesIn(const MatMulExtents& extents) const {
  return {PartsOf(extents.d0, piece.d0), PartsOf(extents.d1, piece.d1), PartsOf(extents.m, piece.m),
          PartsOf(extents.k, piece.k), PartsOf(extents.n, piece.n)};
}

MatMulPlan PlanMatMul(const MatMulExtents& whole, bool adj_x) {
  // Kernels work on whole blocks.
  const MatMulExtents block{1, 1, adj_x ? 16 : 8, AlignUp(whole.k, 32), 16};
  const int64_t m = AlignUp(whole.m, block.m), k = block.k, n = AlignUp(whole.n, block.n);
  const int64_t copies_of_x = adj_x ? 2 : 1;
  const auto cut = [&](const char* note, uint32_t buffer_sets, const MatMulExtents& piece) {
    const int64_t slices = piece.d0 * piece.d1, x = slices * piece.m * piece.k;
    return MatMulPlan{.note = note,
                      .buffer_sets = buffer_sets,
                      .whole = {whole.d0, whole.d1, m, k, n},
                      .block = block,
                      .piece = piece,
                      .x = x,
                      .x_adjusted = adj_x ? x : 0,
                      .y = slices * piece.k * piece.n,
                      .output = slices * piece.m * piece.n,
                      .fixup_x = kScratchFactor * slices * 4 * piece.m,
                      .fixup_y = kScratchFactor * slices * AlignUp(4 * piece.n, 128)};
  };

  const int64_t slice = copies_of_x * m * k + 2 * k * n + m * n;
  const int64_t fixups = 4 * m + AlignUp(4 * n, 128);
  if (whole.d0 * whole.d1 <= (kBudget - kTables - 1) / (slice + fixups)) {
    return cut("no host tiling.", 1, {whole.d0, whole.d1, m, k, n});
  }

  // As many whole matrices as fit twice.
  const int64_t room = kBudget - kTables - fixups;
  if (2 * slice < room) {
    const int64_t slices = room / (2 * slice), d1 = std::min(slices, whole.d1);
    return cut("one or multiple slices.", 2, {std::min(slices / d1, whole.d0), d1, m, k, n});
  }

  // A multiple of 8 rows of M and 16 columns of N, over all of K.
  const auto need = [&](int64_t multiple) {
    const int64_t inputs = (8 * copies_of_x + 16 * 2) * multiple * k;
    return 2 * (inputs + 8 * 16 * multiple * multiple) + 96 * multiple + kTables;
  };
  if (need(1) < kBudget) {
    int64_t multiple = 1;
    while (need(multiple + 1) <= kBudget) ++multiple;
    MatMulPlan plan = cut("one or multiple row/cols.", 2, {1, 1, 8 * multiple, k, 16 * multiple});
    plan.multiple = multiple;
    plan.fixup_y = kScratchFactor * AlignUp(32 * multiple, 128);
    return plan;
  }

  // Small squares of the output, each the sum of what parts of K add to it.
  constexpr int64_t kAccumulator = 512, kOutputs = 2 * 128;
  const int64_t inputs = kBudget - kTables - kAccumulator - kOutputs;
  const int64_t chunk = inputs / (2 * 8 * (copies_of_x + 2)) / 32 * 32;
  MatMulPlan plan = cut("ACC temp buffer needed.", 2, {1, 1, 8, chunk, 8});
  plan.output = kOutputs / 2;
  plan.accumulator = kScratchFactor * kAccumulator;
  // The one program for this plan wants an adjusted X in L1, even if it has nothing to adjust.
  if (!adj_x) plan.x_adjusted = 64;
  return plan;
}

bool NextPiece(const MatMulPlan& plan, const MatMulExtents& whole, MatMulExtents& position) {
  for (auto dimension : {&MatMulExtents::k, &MatMulExtents::n, &MatMulExtents::m,
                         &MatMulExtents::d1, &MatMulExtents::d0}) {
    position.*dimension += plan.piece.*dimension;
    if (position.*dimension < whole.*dimension) return true;
    position.*dimension = 0;
  }
  return false;
}

}  // namespace brivon::zelk::ops
