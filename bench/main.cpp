// Shows what the steps of a host cost through the library, side by side with the same without it,
// and the heap memory behind them.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "bench/heap.h"
#include "bench/tile.h"

namespace brivon::zelk::ops::bench {
namespace {

// The fastest of each benchmark's repetitions, in nanoseconds: whatever else runs on the machine
// only ever adds to a time.
class FastestTimes : public benchmark::BenchmarkReporter {
 public:
  // Nothing for a benchmark that didn't run.
  std::optional<double> Of(const std::string& benchmark) const {
    const auto found = times_.find(benchmark);
    if (found == times_.end()) return std::nullopt;
    return found->second;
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

struct Comparison {
  const char* step;
  const char* library;  // the names of both benchmarks
  const char* without;
  // The goal: the time without the library, multiplied, and so many nanoseconds more.
  double most_times;
  double most_more;
};
constexpr Comparison kComparisons[] = {
    {"call of the device runtime", "CallThroughForwarder", "CallThroughPointer", 1, 2},
    {"decoded tile job", "DeserializeTileJob", "ReadEveryField", 3, 0},
    {"tile of Add", "AppendThroughLibrary/Add", "AppendDirectly/Add", 3, 0},
    {"tile of Greater", "AppendThroughLibrary/Greater", "AppendDirectly/Greater", 3, 0},
    {"tile of Activation", "AppendThroughLibrary/Activation", "AppendDirectly/Activation", 3, 0},
    {"launch in a large BatchMatMul", "MultiplyThroughLibrary", "MultiplyDirectly", 3, 0},
};

void PrintTime(std::optional<double> time) {
  if (time) {
    std::printf(" %10.1f", *time);
  } else {
    std::printf(" %10s", "-");
  }
}

void PrintTimes(const FastestTimes& times) {
  std::printf("%-42s %10s %10s %10s\n", "Nanoseconds for a", "library", "without", "at most");
  for (const Comparison& c : kComparisons) {
    const std::optional<double> library = times.Of(c.library), without = times.Of(c.without);
    if (!library && !without) continue;
    std::optional<double> most;
    if (without) most = *without * c.most_times + c.most_more;
    std::printf("  %-40s", c.step);
    for (const std::optional<double> time : {library, without, most}) PrintTime(time);
    std::printf("%s\n", library && most && *library > *most ? "  missed" : "");
  }
  std::printf(
      "  (without the library: a function pointer, FlatBuffers reading each field, and the same\n"
      "  calls of the device runtime with every value ready)\n");
}

// How the heap changes when a step is repeated.
template <class Step>
Heap Growth(size_t repetitions, Step step) {
  const Heap before = heap;
  for (size_t i = 0; i < repetitions; ++i) step();
  return {heap.allocations - before.allocations, heap.bytes - before.bytes};
}

size_t AllocationsOf(Tile& tile, void (Tile::*append)()) {
  (tile.*append)();  // the device runtime makes room for the arguments of a new kernel
  tile.RenewBatch();
  return Growth(1, [&] { (tile.*append)(); }).allocations;
}

template <class Measure>
void PrintForEachOperator(const char* label, Measure measure) {
  std::printf("  %-40s", label);
  for (const TiledOperator& op : {kAdd, kGreater, kActivation}) {
    Tile tile(op);
    std::printf(" %10td", static_cast<ptrdiff_t>(measure(tile)));  // it may shrink
  }
  std::printf("\n");
}

void PrintHeap() {
  constexpr size_t kOperators = 100, kTiles = 10'000;
  std::printf("\n%-42s %10s %10s %10s\n", "Heap", kAdd.name, kGreater.name, kActivation.name);
  PrintForEachOperator("allocations for a tile (at most 40)", [](Tile& tile) {
    return AllocationsOf(tile, &Tile::AppendThroughLibrary) -
           AllocationsOf(tile, &Tile::AppendDirectly);  // those of the device runtime
  });
  PrintForEachOperator("bytes kept for an operator", [](Tile& tile) {
    return Growth(kOperators, [&] { tile.CreateOperator(); }).bytes / kOperators;
  });
  PrintForEachOperator("bytes kept for 10,000 tiles", [](Tile& tile) {
    tile.RenewBatch();
    const size_t before = heap.bytes;
    for (size_t i = 0; i < kTiles; ++i) tile.AppendThroughLibrary();
    tile.RenewBatch();
    return heap.bytes - before;
  });
  PrintForEachOperator("  their output tiles, in the context", [](Tile& tile) {
    return Growth(kTiles, [&] { tile.AskForOutputTile(); }).bytes;
  });
  PrintForEachOperator("  their tile jobs, in the host's serializer", [](Tile& tile) {
    return Growth(kTiles, [&] { tile.SerializeJob(); }).bytes;
  });
}

}  // namespace
}  // namespace brivon::zelk::ops::bench

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  brivon::zelk::ops::bench::FastestTimes times;
  benchmark::RunSpecifiedBenchmarks(&times);
  brivon::zelk::ops::bench::PrintTimes(times);
  brivon::zelk::ops::bench::PrintHeap();
}
