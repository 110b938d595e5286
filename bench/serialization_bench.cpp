// What it costs to turn a tile job into records, beside FlatBuffers reading every field of it.
#include <benchmark/benchmark.h>

#include "ZelkSchema_generated.h"
#include "zelk/serializer.h"

namespace brivon::zelk::ops::flatbuf {
namespace {

// Sets each table and vector that SumOf dereferences, and gives both benchmarks the same job, so
// that their times can be compared.
TileJob_V2_0 JobWithThreeOperands() {
  TileTensorInfo_V2_0 operand;
  operand.memhdl = 7;
  operand.shape.dims = {1, 16, 32, 64};
  operand.pitch.dims = {1, 64, 32, 64};
  operand.offset.offsets = {0, 16, 0, 0};
  operand.padding.pad_size = {{0, 0}, {1, 1}, {1, 1}, {0, 0}};
  operand.src_shape.dims = {1, 64, 32, 64};
  operand.src_memhdl = 8;
  operand.src_offset.offsets = {0, 16, 0, 0};
  TileJob_V2_0 job;
  job.inputs = {operand, operand};
  job.outputs = {operand};
  job.vec_tile_id = {0, 1, 0, 0};
  job.vec_tile_cnt = {1, 4, 1, 1};
  return job;
}

template <class Numbers>
uint64_t SumOf(const Numbers& numbers) {
  uint64_t sum = 0;
  // The cast makes signed elements wrap in unsigned arithmetic, where overflow is well defined.
  for (const auto number : numbers) sum += static_cast<uint64_t>(number);
  return sum;
}

// Needs an operand with all of its tables and vectors present, since FlatBuffers returns null for
// an absent one. Calls with an operand pick this overload over the template, as a non-template
// wins an equal match.
uint64_t SumOf(const ZelkSchema::TileTensorInfo& operand) {
  uint64_t sum = operand.memhdl() + operand.backendpad() + operand.src_memhdl() +
                 operand.shapeinfo_memhdl() + SumOf(*operand.shape()->dims()) +
                 SumOf(*operand.pitch()->dims()) + SumOf(*operand.offset()->offsets()) +
                 SumOf(*operand.src_shape()->dims()) + SumOf(*operand.src_offset()->offsets());
  const ZelkSchema::PadInfo& padding = *operand.padding();
  sum += static_cast<uint64_t>(padding.mode()) + padding.constant();
  for (const auto* pad : *padding.pad_size()) sum += pad->first() + pad->second();
  return sum;
}

void ReadEveryField(benchmark::State& state) {
  ZelkOpSerializer serializer;
  const unsigned char* buffer = serializer.SerializeTileJob(JobWithThreeOperands());
  for (auto _ : state) {
    // Makes the compiler take the buffer as changed in each turn, so that it can't move the reads
    // out of the loop. The call on sum below keeps them from being dropped.
    benchmark::DoNotOptimize(buffer);
    const auto& job = *flatbuffers::GetRoot<ZelkSchema::TileJob>(buffer);
    uint64_t sum = job.tile_direction() + SumOf(*job.vec_tile_id()) + SumOf(*job.vec_tile_cnt());
    for (const auto* operand : *job.inputs()) sum += SumOf(*operand);
    for (const auto* operand : *job.outputs()) sum += SumOf(*operand);
    benchmark::DoNotOptimize(sum);
  }
}
BENCHMARK(ReadEveryField);

void DeserializeTileJob(benchmark::State& state) {
  ZelkOpSerializer serializer;
  unsigned char* buffer = serializer.SerializeTileJob(JobWithThreeOperands());
  // Lives outside the loop, so room that its vectors got in one turn can serve the next.
  TileJob_V2_0 job;
  for (auto _ : state) {
    serializer.DeserializeTileJob(buffer, job);
    benchmark::DoNotOptimize(&job);
  }
}
BENCHMARK(DeserializeTileJob);

}  // namespace
}  // namespace brivon::zelk::ops::flatbuf
