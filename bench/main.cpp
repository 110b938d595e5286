// Shows what the steps of a host cost through the library, side by side with the same without it,
// and the heap memory behind them.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "bench/heap.h"
#include "bench/tile.h"

namespace brivon::zelk::ops::bench {
namespace {

ptrdiff_t AllocationsForTile(Tile& tile) {
  const auto allocations_of = [&](void (Tile::*append)()) {
    (tile.*append)();  // the device runtime makes room for the arguments of a new kernel
    tile.RenewBatch();
    const size_t before = heap.allocations;
    (tile.*append)();
    return static_cast<ptrdiff_t>(heap.allocations - before);
  };
  return allocations_of(&Tile::AppendThroughLibrary) - allocations_of(&Tile::AppendDirectly);
}

// Each time that a host takes the step.
template <void (Tile::*step)()>
ptrdiff_t BytesKept(Tile& tile) {
  constexpr ptrdiff_t kRepetitions = 1000;
  tile.RenewBatch();
  const size_t before = heap.bytes;
  for (ptrdiff_t i = 0; i < kRepetitions; ++i) (tile.*step)();
  tile.RenewBatch();
  return static_cast<ptrdiff_t>(heap.bytes - before) / kRepetitions;  // it may shrink
}

// The goals, close to what the library costs today.
struct TimeGoal {
  const char* step;
  const char* library;  // the names of both benchmarks
  const char* without;
  double most;  // a multiple of the time without the library
};
constexpr TimeGoal kTimeGoals[] = {
    {"call of the device runtime", "CallThroughForwarder", "CallThroughPointer", 1.6},
    {"decoded tile job", "DeserializeTileJob", "ReadEveryField", 1.7},
    {"tile of Add", "AppendThroughLibrary/Add", "AppendDirectly/Add", 1.5},
    {"tile of Greater", "AppendThroughLibrary/Greater", "AppendDirectly/Greater", 2.2},
    {"tile of Activation", "AppendThroughLibrary/Activation", "AppendDirectly/Activation", 1.9},
    {"launch in a large BatchMatMul", "MultiplyThroughLibrary", "MultiplyDirectly", 1.3},
};

constexpr TiledOperator kOperators[] = {kAdd, kGreater, kActivation};
struct HeapGoal {
  const char* figure;
  ptrdiff_t (*measure)(Tile&);
  ptrdiff_t most[std::size(kOperators)];
};
constexpr HeapGoal kHeapGoals[] = {
    {"allocations for a tile", AllocationsForTile, {5, 2, 5}},
    {"bytes kept for an operator", BytesKept<&Tile::CreateOperator>, {2400, 2400, 2300}},
    {"bytes kept for a tile", BytesKept<&Tile::AppendThroughLibrary>, {0, 0, 0}},
    {"  its output tile, in the context", BytesKept<&Tile::AskForOutputTile>, {190, 190, 190}},
    {"  its job, in the host's serializer", BytesKept<&Tile::SerializeJob>, {820, 820, 610}},
};

// The fastest of each benchmark's repetitions, in nanoseconds: whatever else runs on the machine
// only ever adds to a time.
class FastestTimes : public benchmark::BenchmarkReporter {
 public:
  // NaN for a benchmark that didn't run.
  double Of(const std::string& benchmark) const {
    return times_.contains(benchmark) ? times_.at(benchmark) : NAN;
  }

 private:
  bool ReportContext(const Context&) override { return true; }
  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      if (run.run_type != Run::RT_Iteration) continue;
      const double time = run.GetAdjustedCPUTime();
      double& fastest = times_.emplace(run.run_name.function_name, time).first->second;
      fastest = std::min(fastest, time);
    }
  }

  std::map<std::string, double> times_;
};

void EndRow(bool is_missed) { std::printf("%s\n", is_missed ? "  missed" : ""); }

void PrintTimes(const FastestTimes& times) {
  std::printf("\n%-42s %10s %10s %10s\n", "Nanoseconds for a", "library", "without", "at most");
  for (const TimeGoal& goal : kTimeGoals) {
    const double library = times.Of(goal.library), without = times.Of(goal.without);
    if (std::isnan(library) && std::isnan(without)) continue;
    const double most = without * goal.most;
    std::printf("  %-40s %10.1f %10.1f %10.1f", goal.step, library, without, most);
    EndRow(library > most);
  }
  std::printf(
      "  (without the library: a function pointer, FlatBuffers reading each field, and the same\n"
      "  calls of the device runtime with every value ready)\n");
}

// Tells whether all goals are met.
bool PrintHeap() {
  std::printf("%-42s", "Heap (of at most)");
  for (const TiledOperator& op : kOperators) std::printf(" %14s", op.name);
  std::printf("\n");
  bool are_met = true;
  for (const HeapGoal& goal : kHeapGoals) {
    std::printf("  %-40s", goal.figure);
    bool is_missed = false;
    for (size_t i = 0; i < std::size(kOperators); ++i) {
      Tile tile(kOperators[i]);
      const ptrdiff_t figure = goal.measure(tile);
      std::printf(" %6td of %-4td", figure, goal.most[i]);
      is_missed |= figure > goal.most[i];
    }
    EndRow(is_missed);
    are_met &= !is_missed;
  }
  return are_met;
}

}  // namespace
}  // namespace brivon::zelk::ops::bench

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  // First, since a list that the benchmarks have filled has room left and wouldn't seem to grow.
  const bool are_heap_goals_met = brivon::zelk::ops::bench::PrintHeap();
  brivon::zelk::ops::bench::FastestTimes times;
  benchmark::RunSpecifiedBenchmarks(&times);
  brivon::zelk::ops::bench::PrintTimes(times);
  if (are_heap_goals_met) return 0;
  std::printf("\nThe library takes more heap memory than bench/main.cpp allows.\n");
  return 1;
}
