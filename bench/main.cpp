// Shows side by side what a step costs through the library and what it costs without, then the heap
// memory behind it.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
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
  double operator[](const std::string& benchmark) const { return times_.at(benchmark); }

 private:
  bool ReportContext(const Context&) override { return true; }
  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      if (run.run_type != Run::RT_Iteration) continue;
      const double time = run.GetAdjustedCPUTime();
      const auto [fastest, is_first] = times_.emplace(run.run_name.function_name, time);
      fastest->second = std::min(fastest->second, time);
    }
  }

  std::map<std::string, double> times_;
};

struct Comparison {
  const char* step;
  const char* library;  // the names of both benchmarks
  const char* without;
  double most_times = 1;  // the goal, compared to the time without the library
  double most_more = 0;   // nanoseconds
};
constexpr Comparison kComparisons[] = {
    {"calling the device runtime", "CallThroughForwarder", "CallThroughPointer", 1, 2},
    {"decoding a tile job", "DeserializeNextTileJob", "ReadEveryField", 3},
    {"a tile of Add", "AppendThroughLibrary/Add", "AppendDirectly/Add", 3},
    {"a tile of Greater", "AppendThroughLibrary/Greater", "AppendDirectly/Greater", 3},
    {"a tile of Activation", "AppendThroughLibrary/Activation", "AppendDirectly/Activation", 3},
};

void PrintTimes(const FastestTimes& times) {
  std::printf("%-28s %10s %10s %7s %10s\n", "Time in nanoseconds", "library", "without", "times",
              "at most");
  for (const Comparison& c : kComparisons) {
    const double library = times[c.library], without = times[c.without];
    std::printf("%-28s %10.1f %10.1f %7.2f %10.1f\n", c.step, library, without, library / without,
                without * c.most_times + c.most_more);
  }
}

// How the heap changes when a step is repeated.
template <class Step>
Heap Growth(size_t repetitions, Step step) {
  const Heap before = heap;
  for (size_t i = 0; i < repetitions; ++i) step();
  return {heap.allocations - before.allocations, heap.bytes - before.bytes};
}

template <class Measure>
void PrintHeapLine(const char* label, Measure measure) {
  std::printf("%-28s", label);
  for (const TiledOperator& op : {kAdd, kGreater, kActivation}) {
    Tile tile(op);
    std::printf(" %10zu", measure(tile));
  }
  std::printf("\n");
}

size_t AllocationsOf(Tile& tile, void (Tile::*append)()) {
  (tile.*append)();  // the device runtime makes room for the arguments of a new kernel
  tile.RenewBatch();
  return Growth(1, [&] { (tile.*append)(); }).allocations;
}

void PrintHeap() {
  std::printf("\n%-28s %10s %10s %10s\n", "Heap", kAdd.name, kGreater.name, kActivation.name);
  PrintHeapLine("allocations for a tile", [](Tile& tile) {  // not those of the device runtime
    return AllocationsOf(tile, &Tile::AppendThroughLibrary) -
           AllocationsOf(tile, &Tile::AppendDirectly);
  });

  std::printf("\n%-28s %10s %10s %10s\n", "Bytes kept", kAdd.name, kGreater.name, kActivation.name);
  PrintHeapLine("an operator",
                [](Tile& tile) { return Growth(100, [&] { tile.CreateOperator(); }).bytes / 100; });
  PrintHeapLine("10,000 tiles generated", [](Tile& tile) {
    tile.RenewBatch();
    const Heap growth = Growth(1, [&] {
      for (int i = 0; i < 10'000; ++i) tile.AppendThroughLibrary();
      tile.RenewBatch();
    });
    return growth.bytes;
  });
  PrintHeapLine("  planned: the context's",
                [](Tile& tile) { return Growth(10'000, [&] { tile.AskForOutputTile(); }).bytes; });
  PrintHeapLine("  described: the host's",
                [](Tile& tile) { return Growth(10'000, [&] { tile.SerializeJob(); }).bytes; });
}

}  // namespace
}  // namespace brivon::zelk::ops::bench

using namespace brivon::zelk::ops::bench;

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 1;
  FastestTimes times;
  benchmark::RunSpecifiedBenchmarks(&times);
  PrintTimes(times);
  PrintHeap();
}
