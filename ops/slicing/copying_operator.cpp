#include "ops/slicing/copying_operator.h"

#include <algorithm>

#include "zelk/rectangle_copy.h"

namespace brivon::zelk::ops {
namespace {

// One end of a copy.
struct CopyEnd {
  const TileTensorInfo_V2_0& operand;
  const Offset_V2_0& offset;
  MemoryObject memory;
};

}  // namespace

bool CopyingOperator::HandOver(const cl::BatchEventVLX& copied, const LaunchTarget& target) const {
  if (copied() == nullptr) {
    ZELK_LOG(ERROR) << name() << "::GenKernels: the device runtime appended no copy";
    return false;
  }
  target.events->push_back(copied);
  return true;
}

bool PieceOperator::FitTogether(const Tile& tile, const TileTensorInfo_V2_0& whole,
                                const std::vector<TileTensorInfo_V2_0>& pieces) const {
  const size_t rank = whole.shape.dims.size();
  const auto is_rectangle = [&](const TileTensorInfo_V2_0& piece) {
    return piece.shape.dims.size() == rank && IsRectangle(piece.pitch, whole.pitch, piece.shape);
  };
  if (axis_ < rank && std::all_of(pieces.begin(), pieces.end(), is_rectangle) &&
      SizeOf(pieces) <= whole.pitch.dims.rbegin()[axis_]) {
    return true;
  }
  return tile.Refuse("no rectangle copies serve the tile");
}

uint64_t PieceOperator::SizeOf(const std::vector<TileTensorInfo_V2_0>& pieces) const {
  uint64_t size = 0;
  for (const TileTensorInfo_V2_0& piece : pieces) size += piece.shape.dims.rbegin()[axis_];
  return size;
}

bool PieceOperator::CopyPieces(const Tile& tile, const TileTensorInfo_V2_0& whole,
                               const std::vector<TileTensorInfo_V2_0>& pieces, bool joins,
                               const char* job_name) {
  BatchEvents waits = tile.target.CopyWaits();
  const MappedMemory whole_memory = tile.Map(whole);
  const Offset_V2_0 origin{{std::vector<uint32_t>(whole.shape.dims.size())}};
  Offset_V2_0 position = origin;  // of the piece in the whole
  for (const TileTensorInfo_V2_0& piece : pieces) {
    const MappedMemory piece_memory = tile.Map(piece);
    CopyEnd piece_end{piece, origin, piece_memory.object()};
    CopyEnd whole_end{whole, position, whole_memory.object()};
    CopyEnd &from = joins ? piece_end : whole_end, &to = joins ? whole_end : piece_end;
    cl::BatchEventVLX copied;
    CopyRectWithPitch(tile.target.clinfo.batch, from.memory, to.memory, waits, copied,
                      from.operand.shape, from.offset, from.operand.pitch, to.operand.shape,
                      to.offset, to.operand.pitch, piece.shape, ElementSize(op_info.inputs[0].type),
                      GetJobNameString(job_name), false);
    if (!HandOver(copied, tile.target)) return false;
    position.offsets.rbegin()[axis_] += piece.shape.dims.rbegin()[axis_];
  }
  return true;
}

bool AreQuantisedAlike(const Tensor_V2_0& input, const Tensor_V2_0& output) {
  const QuantParams_V2_0 &a = input.quant_params, &b = output.quant_params;
  return a.per_channel_quant == b.per_channel_quant && a.zero_point == b.zero_point &&
         a.scale.size() <= b.scale.size() &&
         std::equal(a.scale.begin(), a.scale.end(), b.scale.begin());
}

}  // namespace brivon::zelk::ops
