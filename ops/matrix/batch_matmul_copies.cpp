#include "ops/matrix/batch_matmul_copies.h"

#include <algorithm>
#include <utility>

#include "framework/log.h"
#include "zelk/rectangle_copy.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] BatchMatMul::";
constexpr cl_uint kFillRectangleCommand = 0x214F;
constexpr uint64_t kElementSize = 1;

struct ZeroFillDescriptor {
  uint32_t kind = 0x2174;
  uint32_t mode = 2;
  cl_mem buffer;
  const uint64_t* position;  // innermost first, like the region
  const uint64_t* region;
  uint64_t row_pitch, slice_pitch, cube_pitch;
  const char* pattern = "";  // one zero
  uint64_t pattern_size = 1;
};
static_assert(sizeof(ZeroFillDescriptor) == 72);

// The part of a piece that lies inside its operand.
RecordExtents ValidPart(const TSubTile& tile, const RecordExtents& operand) {
  RecordExtents valid;
  for (size_t i = 0; i < valid.size(); ++i) {
    valid[i] = std::min(tile.extents[i], operand[i] - tile.position[i]);
  }
  return valid;
}

Shape_V2_0 AsShape(const RecordExtents& block) { return {{{block.begin(), block.end()}}}; }
Offset_V2_0 AsOffset(const RecordExtents& block) { return {{{block.begin(), block.end()}}}; }

void LogTransfer(const char* method, const TSubTile& tile, const RecordExtents& valid) {
  const auto log = [&](const char* label, const RecordExtents& b) {
    ZELK_LOG(DEBUG) << kName << method << ": " << label << " = [" << b[0] << ", " << b[1] << ", "
                    << b[2] << ", " << b[3] << " ] ";
  };
  log("targetShape4D", tile.extents);
  log("dstOffset", tile.position);
  log("cpySize", valid);
}

bool Keep(cl::BatchEventVLX event, const std::string& name, BatchEvents& events) {
  if (event() == nullptr) {
    ZELK_LOG(ERROR) << kName << "GenKernels: " << name << " was not appended";
    return false;
  }
  events.push_back(std::move(event));
  return true;
}

// Zeros in the columns to the right of the valid part, then in the rows below it.
bool PadZero_RightDown(const cl::BatchVLX& batch, const TSubTile& tile, const RecordExtents& valid,
                       const BatchEvents& waits, BatchEvents& events, const std::string& name) {
  const auto& [d0, d1, rows, columns] = tile.extents;
  const uint64_t row_pitch = columns, slice_pitch = row_pitch * rows;
  const struct {
    const char* suffix;
    const char* failure;
    uint64_t position[4], region[4];
  } margins[] = {
      {"_padZero_Right",
       "PadZero region A fail",
       {valid[3], 0, 0, 0},
       {columns - valid[3], valid[2], d1, d0}},
      {"_padZero_Down",
       "PadZero region B fail",
       {0, valid[2], 0, 0},
       {columns, rows - valid[2], d1, d0}},
  };
  for (const auto& margin : margins) {
    if (margin.region[0] == 0 || margin.region[1] == 0) continue;
    const ZeroFillDescriptor fill{.buffer = tile.memory.placed(),
                                  .position = margin.position,
                                  .region = margin.region,
                                  .row_pitch = row_pitch,
                                  .slice_pitch = slice_pitch,
                                  .cube_pitch = slice_pitch * d1};
    const std::string fill_name = name + margin.suffix;
    cl::BatchEventVLX event;
    const int status = clBatchCopyBufferAdvanceVLXJEXT_SYS(
        batch(), kFillRectangleCommand, &fill, static_cast<cl_uint>(waits.size()),
        waits.empty() ? nullptr : &waits.front()(), &event(), fill_name.c_str());
    if (status != CL_SUCCESS) ZELK_LOG(FATAL) << kName << margin.failure << ", err: " << status;
    if (!Keep(std::move(event), fill_name, events)) return false;
  }
  return true;
}

// Where a block lies in memory.
struct Place {
  const MappedMemory& memory;
  const RecordExtents& pitch;
  RecordExtents position;
};

bool Copy(const cl::BatchVLX& batch, const Place& from, const Place& to,
          const RecordExtents& region, BatchEvents& waits, BatchEvents& events,
          const std::string& name) {
  MemoryObject source = from.memory.object(), destination = to.memory.object();
  cl::BatchEventVLX event;
  CopyRectWithPitch(batch, source, destination, waits, event, AsShape(from.pitch),
                    AsOffset(from.position), AsShape(from.pitch), AsShape(to.pitch),
                    AsOffset(to.position), AsShape(to.pitch), AsShape(region), kElementSize, name,
                    true);
  return Keep(std::move(event), name, events);
}

}  // namespace

bool TransferIn(const cl::BatchVLX& batch, const MatrixOperand& from, const TSubTile& to,
                BatchEvents& waits, BatchEvents& events, const std::string& name) {
  const RecordExtents valid = ValidPart(to, from.extents.shape);
  if (IsLogEnabled(OPLogSeverity::DEBUG)) {
    ZELK_LOG(DEBUG) << "<[DMA_JOB]==================" << name << "==================>";
    LogTransfer("TransferIn", to, valid);
  }
  BatchEvents fills;
  return PadZero_RightDown(batch, to, valid, waits, fills, name) &&
         Copy(batch, {from.memory, from.extents.pitch, to.position}, {to.memory, to.extents, {}},
              valid, fills.empty() ? waits : fills, events, name);
}

bool TransferOut(const cl::BatchVLX& batch, const TSubTile& from, const MatrixOperand& to,
                 BatchEvents& waits, BatchEvents& events, const std::string& name) {
  const RecordExtents valid = ValidPart(from, to.extents.shape);
  if (IsLogEnabled(OPLogSeverity::DEBUG)) {
    ZELK_LOG(DEBUG) << "<[DMA_JOB]--------------------" << name
                    << "------------------------------->";
    LogTransfer("TransferOut", from, valid);
  }
  return Copy(batch, {from.memory, from.extents, {}}, {to.memory, to.extents.pitch, from.position},
              valid, waits, events, name);
}

bool TransferTable(const cl::BatchVLX& batch, const MappedMemory& from, const MappedMemory& to,
                   uint32_t size, BatchEvents& waits, BatchEvents& events,
                   const std::string& name) {
  const Shape_V2_0 shape{{{size, 1}}};
  const Offset_V2_0 start{{{0, 0}}};
  MemoryObject source = from.object(), destination = to.object();
  cl::BatchEventVLX event;
  CopyRectVLX(batch, source, destination, waits, event, shape, start, shape, start, shape,
              kElementSize, name);
  return Keep(std::move(event), name, events);
}

}  // namespace brivon::zelk::ops
