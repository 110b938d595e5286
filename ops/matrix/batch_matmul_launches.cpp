/*
 * Computes one tile of a quantised matrix product piece by piece: inputs are copied in, a kernel
 * launch multiplies them, and the result is copied out once its sum over K is complete. Two sets
 * of buffers can take turns, so that one set is refilled while the kernel works on the other.
 * Multiply drives this and keeps, for each set, the events after which its buffers may be
 * overwritten. Tables, accumulator and fixup buffers are shared by all launches, which therefore
 * run one after another.
 */
#include "ops/matrix/batch_matmul_launches.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

namespace brivon::zelk::ops {
namespace {

constexpr KernelWords kWords{
    .created = "<name>::kernel New a kernel",
    .reused = "<name>::kernel with same arg already exist",
    .refused_argument = {"<name>::<group>: setArg(<argument>) fail, err: "},
    .refused_launch = {"<name>::GenKernels: addNDRange failed, err: "}};

// Keeps the low byte and repeats it four times: -3 becomes 0xFD and then 0xFDFDFDFD. Values
// outside one byte lose their upper half.
uint32_t InEveryByte(int16_t value) { return static_cast<uint8_t>(value) * 0x01010101u; }

void Add(BatchEvents& events, const BatchEvents& more) {
  events.insert(events.end(), more.begin(), more.end());
}

}  // namespace

MatMulOperands::MatMulOperands(const Tile& tile)
    : x{tile.Map(tile.job.inputs[0]), TileExtents(tile.job.inputs[0])},
      y{tile.Map(tile.job.inputs[1]), TileExtents(tile.job.inputs[1])},
      table_x(tile.Map(tile.job.inputs[2])),
      table_y(tile.Map(tile.job.inputs[3])),
      output{tile.Map(tile.job.outputs[0]), TileExtents(tile.job.outputs[0])} {}

// All five must be mapped, whatever their size; MatMulMemory::is_complete, by contrast, passes
// over buffers requested with size 0.
bool MatMulOperands::HaveMemory() const {
  const auto all = {&x.memory, &y.memory, &table_x, &table_y, &output.memory};
  return std::all_of(all.begin(), all.end(),
                     [](const MappedMemory* memory) { return memory->kind() != kNoMemory; });
}

bool MatMulTile::Multiply() const {
  const BatchEvents before = tile.target.CopyWaits();
  // Checked before any copy is enqueued. Without a program, the single launch with no arguments
  // decides the result.
  if (!FindProgram(program)) return Launch({}, before, *tile.target.events);
  LogPieces();

  // Only events order the commands on the device. Whatever uses a buffer waits for these:
  struct Turn {
    BatchEvents inputs_free;  // the host's own, then the last launch on this set of buffers
    BatchEvents output_free;  // the last copy out of it
  };
  std::array<Turn, 2> turns = {Turn{before, {}}, Turn{before, {}}};
  BatchEvents tables;
  if (!TransferTable(tile, operands.table_x, memory.table_x, turns[0].inputs_free, tables,
                     "CopySelectTableX") ||
      !TransferTable(tile, operands.table_y, memory.table_y, turns[0].inputs_free, tables,
                     "CopySelectTableY")) {
    return false;
  }

  cl::BatchEventVLX last_copy;
  MatMulExtents at;
  size_t count = 0;
  do {
    // Counts 0, 1, 2 use sets 0, 1, 0. With one set, `turn` and `other` are the same object; such
    // a plan has a single piece, so the loop runs once.
    const size_t i = count % plan.buffer_sets;
    Turn& turn = turns[i];
    const Turn& other = turns[(count + 1) % plan.buffer_sets];
    const std::string number = std::to_string(count++);
    // NextPiece advances K first, so the steps that add to one piece of the output follow each
    // other directly. With K = 10000 cut into pieces of 7616, the lengths are 7616 and 2384; the
    // first step has is_first, the second is_last. Where K is not cut, both hold at once.
    const Step step{memory.sets[i], std::min(plan.piece.k, whole.k - at.k), at.k == 0,
                    at.k + plan.piece.k >= whole.k};
    const auto log_offset = [&](const char* operand, const RecordExtents& offset) {
      tile.log(
          "flagPingPong = ",
          {{"", [&] { return TextOf(i, ", ", operand, " offset = [", TextOfAll(offset), "]"); }}});
    };

    if (step.is_first) {
      tile.log("tile index = ",
               {{"", [&] { return "[" + TextOfAll(layout.Output(plan.PiecesIn(at))) + "]"; }}});
    }
    // Only the first launch waits for the tables by itself. Later ones are covered, as each waits
    // for the launch before it.
    BatchEvents ready = std::exchange(tables, {});
    const auto transfer_in = [&](const char* name, const MatrixOperand& operand,
                                 const TSubTile& piece) {
      log_offset(name, piece.position);
      return TransferIn(tile, operand, piece, turn.inputs_free, ready,
                        std::string("CopySrc") + name + "_" + number);
    };
    if (!transfer_in("X", operands.x, {step.buffers.x, layout.X(plan.piece), layout.X(at)}) ||
        !transfer_in("Y", operands.y, {step.buffers.y, layout.Y(plan.piece), layout.Y(at)})) {
      return false;
    }
    Add(ready, other.inputs_free);  // launches share scratch memory
    Add(ready, turn.output_free);
    // The copies above have taken these events as their waits. From here on the inputs are in use
    // until the new launch ends, so its event replaces them; the next copies into this set wait
    // for it.
    turn.inputs_free.clear();
    if (!Launch(SetKernelArg(step), ready, turn.inputs_free)) return false;
    // In a do-while loop this jumps to the condition, so NextPiece still advances. The partial sum
    // stays on the device and nothing is copied out yet.
    if (!step.is_last) continue;

    // If K is cut into an even number of pieces, every copy out comes from set 1 and `other` has
    // none to offer. The chain still holds: this launch waited for the set's previous copy through
    // turn.output_free. That list may be cleared only after both uses.
    BatchEvents written = turn.inputs_free;
    Add(written, other.output_free);  // so that the last copy's event covers all of them
    turn.output_free.clear();
    log_offset("Dst", layout.Output(at));
    if (!TransferOut(tile, {step.buffers.output, layout.Output(plan.piece), layout.Output(at)},
                     operands.output, written, turn.output_free, "CopyDst_" + number)) {
      return false;
    }
    last_copy = turn.output_free.back();
  } while (NextPiece(plan, whole, at));
  tile.log("", {"Enqueue Kernel end"});
  // The host gets this one event for the whole tile. It is always set, because the loop ends on a
  // piece that is last along K too.
  tile.target.events->push_back(last_copy);
  return true;
}

void MatMulTile::LogPieces() const {
  if (plan.buffer_sets == 1) return tile.log("<name>::", {"Host No Tile"});
  const MatMulExtents counts = plan.PiecesIn(whole);
  tile.log("<name>::", {" Host tiling with ping-pong buffer."});
  tile.log("<opname>::<method>: ", {{"mNumTiles4DX[<i>] = ", layout.X(counts)},
                                    {"mNumTiles4DY[<i>] = ", layout.Y(counts)},
                                    {"mNumTiles4DOutput[<i>] = ", layout.Output(counts)},
                                    {"partialSumNum = ", counts.k}});
}

bool MatMulTile::Launch(const Arguments& arguments, const BatchEvents& waits,
                        BatchEvents& events) const {
  return tile.With(waits, events)
      .Launch({.program = program,
               .kernel = "batch_matmul",
               .arguments = arguments,
               .work = work,
               .name = "",
               .words = &kWords});
}

ArgumentList MatMulTile::SetKernelArg(const Step& step) const {
  const MatMulQuantisation& q = quantisation;
  // Expanding (x - zero_point_x) * (y - zero_point_y) and summing over K leaves this constant.
  // Zeros in the padding add nothing to the other terms, so the length must leave the padding out
  // here as well. Length 100 with zero points 3 and -5 gives -1500; the terms of several steps add
  // up to that of the whole K.
  const int64_t fixup_term = step.length * q.zero_point_x * q.zero_point_y;
  tile.log("<name>::SetkernelArg: ", {{"n=", step.length}});
  tile.log("<opname>::SetKernelArg: ",
           {{"mInputZeroPtX = ", q.zero_point_x}, {"mInputZeroPtY = ", q.zero_point_y}});
  tile.log("<name>::SetkernelArg: ", {{"InputX zero_point=", q.zero_point_x},
                                      {"InputY zero_point=", q.zero_point_y},
                                      {"Output zero_point=", q.zero_point_output},
                                      {"FxiupZeroTerm=", fixup_term},
                                      {"QuantizedScale=", q.multiplier},
                                      {"Output shift=", q.right_shift},
                                      {"adj_x =", layout.adj_x},
                                      {"adj_y =", layout.adj_y},
                                      {"firstTileForAcc =", step.is_first},
                                      {"lastTileForAcc =", step.is_last}});

  ArgumentList arguments;
  arguments.BeginGroup("SetKernelArg");
  const auto add_buffer = [&](const char* index, const MappedMemory& buffer) {
    arguments.Add(Argument::Nullable(index, buffer.placed()));  // one without a size may be absent
  };
  // The indices put X and Y before their adjusted forms, unlike the order of members in
  // MatMulMemory::Set.
  add_buffer("0", step.buffers.x);
  add_buffer("1", step.buffers.y);
  add_buffer("2", step.buffers.x_adjusted);
  add_buffer("3", step.buffers.y_adjusted);
  add_buffer("4", memory.table_x);
  add_buffer("5", memory.table_y);
  add_buffer("6", memory.fixup_x);
  add_buffer("7", memory.fixup_y);
  add_buffer("8", step.buffers.output);
  add_buffer("9", memory.accumulator);
  const auto add = [&](const char* indices, auto... values) {
    (arguments.Add(indices, values), ...);
  };
  // One count of slices and three pairs of rows and columns fill the seven indices 10 to 16. They
  // describe the full piece with its padding, even at the edge of the operands, and each row or
  // column count must fit 16 bits.
  add("10~16", static_cast<uint32_t>(plan.piece.d0 * plan.piece.d1));
  for (const RecordExtents& piece :
       {layout.X(plan.piece), layout.Y(plan.piece), layout.Output(plan.piece)}) {
    add("10~16", static_cast<uint16_t>(piece[2]), static_cast<uint16_t>(piece[3]));
  }
  arguments.BeginGroup("SetkernelArg");
  // Ten values for indices 17 to 26. The fold in `add` runs from left to right, so their order
  // here is the order of the arguments.
  add("17~26", InEveryByte(q.zero_point_x), InEveryByte(q.zero_point_y), q.zero_point_output,
      static_cast<int32_t>(fixup_term), q.multiplier, q.right_shift, layout.adj_x, layout.adj_y,
      step.is_first, step.is_last);
  return arguments;
}

}  // namespace brivon::zelk::ops
