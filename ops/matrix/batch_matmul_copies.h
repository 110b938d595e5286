// How pieces of the operands reach the buffers that the kernel works on, and how results leave
// them. Each function appends its commands after the waits and the event that covers them to
// `events`. False, after an ERROR line, when the runtime handed out no event; what it refuses
// outright ends the process.
#pragma once

#include <string>

#include "framework/operator.h"
#include "framework/record_extents.h"

namespace brivon::zelk::ops {

// A matrix operand of a tile, from the start of its memory on.
struct MatrixOperand {
  MappedMemory memory;
  TileExtents extents;
};

// A buffer that holds one piece of an operand at a time.
struct TSubTile {
  const MappedMemory& memory;
  RecordExtents extents;
  RecordExtents position;  // of the piece, in its operand
};

// Fills the buffer with zeros where the piece reaches beyond the operand: the kernel works on all
// of it.
bool TransferIn(const Tile& tile, const MatrixOperand& from, const TSubTile& to, BatchEvents& waits,
                BatchEvents& events, const std::string& name);

// Copies what belongs to the operand and leaves the rest.
bool TransferOut(const Tile& tile, const TSubTile& from, const MatrixOperand& to,
                 BatchEvents& waits, BatchEvents& events, const std::string& name);

// Of the 64 bytes that tell the kernel how to rearrange a block.
bool TransferTable(const Tile& tile, const MappedMemory& from, const MappedMemory& to,
                   BatchEvents& waits, BatchEvents& events, const std::string& name);

}  // namespace brivon::zelk::ops
