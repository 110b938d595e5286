#include "ops/slicing/copying_operator.h"

#include <algorithm>
#include <utility>

#include "framework/data_type.h"
#include "framework/log.h"
#include "framework/mapped_memory.h"
#include "framework/tile_geometry.h"
#include "zelk/rectangle_copy.h"

namespace brivon::zelk::ops {
namespace {

// Whether each piece can move in one copy and the whole has room for all of them.
bool FitTogether(const TileTensorInfo_V2_0& whole, const std::vector<TileTensorInfo_V2_0>& pieces,
                 uint32_t axis) {
  const size_t rank = whole.shape.dims.size();
  if (axis >= rank) return false;
  uint64_t size = 0;
  for (const TileTensorInfo_V2_0& piece : pieces) {
    if (piece.shape.dims.size() != rank || !IsRectangle(piece.pitch, whole.pitch, piece.shape)) {
      return false;
    }
    size += piece.shape.dims[axis];
  }
  return size <= whole.pitch.dims[axis];
}

// One end of a copy.
struct CopyEnd {
  const TileTensorInfo_V2_0& operand;
  const Offset_V2_0& offset;
  MemoryObject memory;
};

}  // namespace

CopyingOperator::CopyingOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                                 const char* log_name, const char* job_name)
    : ZelkOpBase(info, std::move(delegate)), log_name_(log_name), job_name_(job_name) {}

TileInfo_V2_0& CopyingOperator::GetTileInfo() {
  tile_info.type = kPlainTiles;
  return tile_info;
}

std::string CopyingOperator::GetJobNameString() { return GetJobName(job_name_, job_count_++); }

bool CopyingOperator::HandOver(const cl::BatchEventVLX& copied, BatchEvents* events) const {
  if (copied() == nullptr) {
    ZELK_LOG(ERROR) << log_name_ << "::GenKernels: the device runtime appended no copy";
    return false;
  }
  events->push_back(copied);
  return true;
}

PieceOperator::PieceOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                             const char* log_name, const char* job_name, Pieces pieces)
    : CopyingOperator(info, std::move(delegate), log_name, job_name), pieces_(pieces) {}

bool PieceOperator::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                               BatchEvents* events, const TileJob_V2_0& job) {
  ZELK_LOG(DEBUG) << log_name_ << "::GenKernels: [" << TileIndex(job) << "/" << TileCount(job)
                  << "]";
  const bool joins = pieces_ == Pieces::kInputs;
  if (!HasOperands(op_info, 1, 1, log_name_) ||
      !HasOperandCount(job, joins ? op_info.inputs.size() : 1, joins ? 1 : op_info.outputs.size(),
                       log_name_)) {
    return false;
  }
  const TileTensorInfo_V2_0& whole = joins ? job.outputs[0] : job.inputs[0];
  const std::vector<TileTensorInfo_V2_0>& pieces = joins ? job.inputs : job.outputs;
  const auto has_extents = [this](const auto& piece) { return HasExtents(piece, log_name_); };
  if (!HasExtents(whole, log_name_) || !std::all_of(pieces.begin(), pieces.end(), has_extents)) {
    return false;
  }
  const uint32_t element_size = ElementSize(op_info.inputs[0].type);
  if (element_size == 0 || !FitTogether(whole, pieces, axis_)) {
    ZELK_LOG(ERROR) << log_name_ << "::GenKernels: no rectangle copies along axis "
                    << static_cast<int32_t>(axis_) << " serve the tile";
    return false;
  }

  BatchEvents no_events;
  BatchEvents& waits = waitEvents != nullptr ? *waitEvents : no_events;
  const MappedMemory whole_memory(MemoryInterface(), whole.memhdl);
  const Offset_V2_0 origin{{std::vector<uint32_t>(whole.shape.dims.size())}};
  Offset_V2_0 position = origin;  // of the piece in the whole
  for (const TileTensorInfo_V2_0& piece : pieces) {
    const MappedMemory piece_memory(MemoryInterface(), piece.memhdl);
    CopyEnd piece_end{piece, origin, piece_memory.object()};
    CopyEnd whole_end{whole, position, whole_memory.object()};
    CopyEnd &from = joins ? piece_end : whole_end, &to = joins ? whole_end : piece_end;
    cl::BatchEventVLX copied;
    CopyRectWithPitch(clinfo.batch, from.memory, to.memory, waits, copied, from.operand.shape,
                      from.offset, from.operand.pitch, to.operand.shape, to.offset,
                      to.operand.pitch, piece.shape, element_size, GetJobNameString(), false);
    if (!HandOver(copied, events)) return false;
    position.offsets[axis_] += piece.shape.dims[axis_];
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
