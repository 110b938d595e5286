// Appending a tile whose kernel is there already.
#include <benchmark/benchmark.h>

#include "bench/tile.h"

namespace brivon::zelk::ops::bench {
namespace {

// Creating the tile isn't timed, but renewing the batch is: it happens before appends 0, 256, 512
// and so on, so each append bears a small share of it.
void Repeat(benchmark::State& state, const TiledOperator& op, void (Tile::*append)()) {
  constexpr int kBatchSize = 256;
  Tile tile(op);
  for (int appended = 0; auto _ : state) {
    if (appended++ % kBatchSize == 0) tile.RenewBatch();
    (tile.*append)();
  }
}

void AppendThroughLibrary(benchmark::State& state, const TiledOperator& op) {
  Repeat(state, op, &Tile::AppendThroughLibrary);
}
// Registers as AppendThroughLibrary/Add, the name by which the time goals in bench/main.cpp look
// up the result.
BENCHMARK_CAPTURE(AppendThroughLibrary, Add, kAdd);
BENCHMARK_CAPTURE(AppendThroughLibrary, Greater, kGreater);
BENCHMARK_CAPTURE(AppendThroughLibrary, Activation, kActivation);

void AppendDirectly(benchmark::State& state, const TiledOperator& op) {
  Repeat(state, op, &Tile::AppendDirectly);
}
BENCHMARK_CAPTURE(AppendDirectly, Add, kAdd);
BENCHMARK_CAPTURE(AppendDirectly, Greater, kGreater);
BENCHMARK_CAPTURE(AppendDirectly, Activation, kActivation);

}  // namespace
}  // namespace brivon::zelk::ops::bench
