/*
 * Enqueues the rectangle copies and zero fills that move pieces of four-dimensional byte matrices
 * between an operand's memory and the smaller buffers of a launch. A piece is first cut down to
 * what lies inside its operand. On the way in, one that is short in rows or columns has its
 * margins filled before the data is copied; on the way out, only the cut part is written back.
 * Order on the device comes from the event lists, so each new event has to reach the list that
 * later commands wait for.
 */
#include "ops/matrix/batch_matmul_copies.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "runtime/wait_list.h"
#include "zelk/rectangle_copy.h"

namespace brivon::zelk::ops {
namespace {

constexpr cl_uint kFillRectangleCommand = 0x214F;
constexpr uint64_t kElementSize = 1;

using DeviceSizes = std::array<uint64_t, 4>;  // innermost first

// The runtime gets this through a pointer, so the layout is part of the call: two fields of 4
// bytes, then eight of 8 bytes, 8 + 64 = 72 without padding. Swapping two fields of equal size
// would still pass the assertion below and yet change what is read. The arrays behind origin and
// region are only pointed to and must outlive the call.
struct ZeroFillDescriptor {
  uint32_t kind = 0x2174;
  uint32_t mode = 2;
  cl_mem buffer;
  const uint64_t* origin;
  const uint64_t* region;
  uint64_t row_pitch, slice_pitch, cube_pitch;
  const char* pattern = "";  // one zero
  uint64_t pattern_size = 1;
};
static_assert(sizeof(ZeroFillDescriptor) == 72);

// The part of a piece that lies inside its operand.
RecordExtents ValidPart(const TSubTile& buffer, const RecordExtents& operand) {
  RecordExtents valid;
  for (size_t i = 0; i < valid.size(); ++i) {
    // With 100 rows in the operand, a piece of 8 rows at row 96 gives min(8, 100 - 96) = 4, while
    // one at row 88 keeps all 8. The position must not lie beyond the operand, or the difference
    // is no longer a count.
    valid[i] = std::min(buffer.extents[i], operand[i] - buffer.position[i]);
  }
  return valid;
}

Shape_V2_0 AsShape(const RecordExtents& block) { return {{{block.begin(), block.end()}}}; }
Offset_V2_0 AsOffset(const RecordExtents& block) { return {{{block.begin(), block.end()}}}; }

// For the log.
auto List(const RecordExtents& values) {
  return [&values] { return "[" + TextOfAll(values, ", ") + " ] "; };
}

// Each command enqueued here passes through this check. A null event is a failure even if the call
// reported none, because nothing later could wait for that command.
bool Keep(const Tile& tile, cl::BatchEventVLX event, const std::string& name, BatchEvents& events) {
  if (event() == nullptr) return tile.Refuse(name, " was not appended");
  events.push_back(std::move(event));
  return true;
}

// Zeros in the columns to the right of the valid part, then in the rows below it.
bool PadZero_RightDown(const Tile& tile, const TSubTile& buffer, const RecordExtents& valid,
                       const BatchEvents& waits, BatchEvents& events, const std::string& name) {
  // Extents run from the outermost dimension to the innermost, DeviceSizes the other way round, so
  // the margins list columns, rows, d1, d0. The buffer is packed: with d1 = 2, 8 rows and 32
  // columns the pitches are 32, 32 * 8 = 256 and 256 * 2 = 512.
  const auto& [d0, d1, rows, columns] = buffer.extents;
  const uint64_t row_pitch = columns, slice_pitch = row_pitch * rows, cube_pitch = slice_pitch * d1;
  // The two rectangles never overlap: A ends with the last valid row, B takes the full width below
  // it. In a slice of 8 rows by 32 columns with 5 by 20 valid, A is 5 rows of 12 from column 20
  // and B is 3 rows of 32 from row 5; 60 + 96 zeros and 100 copied bytes make up the 256.
  const struct {
    std::string letter, fill_name;
    const char* skipped;
    DeviceSizes origin, region;
  } margins[] = {
      {"A",
       name + "_padZero_Right",
       "Skip region A due to size 0.",
       {valid[3], 0, 0, 0},
       {columns - valid[3], valid[2], d1, d0}},
      {"B",
       name + "_padZero_Down",
       "Skip region B due to 0 size.",
       {0, valid[2], 0, 0},
       {columns, rows - valid[2], d1, d0}},
  };
  tile.log("", {{"<[SUB DMA_JOB]----------------",
                 [&] { return margins[0].fill_name + "---------------->"; }}});
  for (const auto& margin : margins) {
    const DeviceSizes& region = margin.region;
    const uint64_t size = region[0] * region[1] * region[2] * region[3];
    tile.log("<name>::PadZero_RightDown: ",
             {{"", [&] {
                 const std::string& letter = margin.letter;
                 return std::vector{"fill_region" + letter + " = [" + TextOfAll(region) + "]",
                                    "origin" + letter + " = [" + TextOfAll(margin.origin) + "]",
                                    letter + ".row_pitch = " + std::to_string(row_pitch),
                                    letter + ".slice_pitch = " + std::to_string(slice_pitch),
                                    letter + ".cube_pitch = " + std::to_string(cube_pitch),
                                    "fill_size" + letter + " = " + std::to_string(size)};
               }}});
    // One margin is empty when the piece falls short in one direction only. TransferIn calls this
    // only if at least one of them is not.
    if (size == 0) {
      tile.log("<name>::PadZero_RightDown: ", {margin.skipped});
      continue;
    }
    const ZeroFillDescriptor fill{.buffer = buffer.memory.placed(),
                                  .origin = margin.origin.data(),
                                  .region = region.data(),
                                  .row_pitch = row_pitch,
                                  .slice_pitch = slice_pitch,
                                  .cube_pitch = cube_pitch};
    // Both fills wait for the same events but not for each other, since they touch different
    // bytes.
    const WaitList wait_list(&waits);
    cl::BatchEventVLX event;
    const int status = clBatchCopyBufferAdvanceVLXJEXT_SYS(
        tile.target.clinfo.batch(), kFillRectangleCommand, &fill, wait_list.count, wait_list.events,
        &event(), margin.fill_name.c_str());
    if (status != CL_SUCCESS) {
      ZELK_LOG(FATAL) << "[VLX NN] BatchMatMul::PadZero region " << margin.letter
                      << " fail, err: " << status;
    }
    if (!Keep(tile, std::move(event), margin.fill_name, events)) return false;
  }
  return true;
}

// Where a block lies in memory.
struct Place {
  const MappedMemory& memory;
  const RecordExtents& pitch;
  RecordExtents position;
};

bool Copy(const Tile& tile, const Place& from, const Place& to, const RecordExtents& region,
          BatchEvents& waits, BatchEvents& events, const std::string& name) {
  MemoryObject source = from.memory.object(), destination = to.memory.object();
  cl::BatchEventVLX event;
  // The pitch describes the whole block around the region: for a buffer its own extents, for an
  // operand the pitch of its memory.
  CopyRectWithPitch(tile.target.clinfo.batch, source, destination, waits, event,
                    AsShape(from.pitch), AsOffset(from.position), AsShape(from.pitch),
                    AsShape(to.pitch), AsOffset(to.position), AsShape(to.pitch), AsShape(region),
                    kElementSize, name, true);
  return Keep(tile, std::move(event), name, events);
}

}  // namespace

bool TransferIn(const Tile& tile, const MatrixOperand& from, const TSubTile& to, BatchEvents& waits,
                BatchEvents& events, const std::string& name) {
  const RecordExtents valid = ValidPart(to, from.extents.shape);
  tile.log("", {{"<[DMA_JOB]==================", [&] { return name + "==================>"; }}});
  tile.log("<name>::TransferIn: ", {{"targetShape4D = ", List(to.extents)},
                                    {"dstOffset = ", List(to.position)},
                                    {"cpySize = ", List(valid)}});
  BatchEvents fills;
  const bool is_full = valid[2] == to.extents[2] && valid[3] == to.extents[3];
  // With padding, the copy waits for the fills instead of `waits`, which the fills have already
  // waited for. Only the copy's event reaches `events`, so it has to cover the fills too; were the
  // copy independent of them, a kernel could start on a buffer whose margins are still unwritten.
  return (is_full || PadZero_RightDown(tile, to, valid, waits, fills, name)) &&
         Copy(tile, {from.memory, from.extents.pitch, to.position}, {to.memory, to.extents, {}},
              valid, is_full ? waits : fills, events, name);
}

bool TransferOut(const Tile& tile, const TSubTile& from, const MatrixOperand& to,
                 BatchEvents& waits, BatchEvents& events, const std::string& name) {
  const RecordExtents valid = ValidPart(from, to.extents.shape);
  tile.log("", {{"<[DMA_JOB]--------------------",
                 [&] { return name + "------------------------------->"; }}});
  tile.log("<name>::TransferOut: ", {{"dstOffset = ", List(from.position)},
                                     {"cpySize = ", List(valid)},
                                     {"targetShape4D = ", List(from.extents)},
                                     {"dstTileShape4D(DRAM) = ", List(to.extents.shape)},
                                     {"dstTilePitch4D(DRAM) = ", List(to.extents.pitch)}});
  // The piece starts at the origin of its buffer and lands at its position in the operand. Because
  // the region is the valid part, results computed from padding stay behind in the buffer.
  return Copy(tile, {from.memory, from.extents, {}}, {to.memory, to.extents.pitch, from.position},
              valid, waits, events, name);
}

bool TransferTable(const Tile& tile, const MappedMemory& from, const MappedMemory& to,
                   BatchEvents& waits, BatchEvents& events, const std::string& name) {
  const Shape_V2_0 shape{{{64, 1}}};
  const Offset_V2_0 start{{{0, 0}}};
  MemoryObject source = from.object(), destination = to.object();
  cl::BatchEventVLX event;
  CopyRectVLX(tile.target.clinfo.batch, source, destination, waits, event, shape, start, shape,
              start, shape, kElementSize, name);
  return Keep(tile, std::move(event), name, events);
}

}  // namespace brivon::zelk::ops
