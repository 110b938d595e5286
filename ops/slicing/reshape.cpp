// The same elements in the same order under a new shape: one copy from the start of one memory to
// the start of the other.
#include <algorithm>
#include <set>

#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_storage.h"
#include "ops/slicing/copying_operator.h"
#include "runtime/buffer_copy.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Bool,    TensorDataType::Int8,    TensorDataType::Int16,
                         TensorDataType::Int32,   TensorDataType::Int64,   TensorDataType::UInt8,
                         TensorDataType::UInt16,  TensorDataType::UInt32,  TensorDataType::UInt64,
                         TensorDataType::Float16, TensorDataType::Float32, TensorDataType::Double};

struct Run {
  uint64_t count;
  uint64_t distance;  // from one to the next
  bool operator==(const Run&) const = default;
};

// How the elements of a tile are spaced, innermost first. Dimensions without a gap between them are
// one run, so that tiles of different shape can be alike.
std::vector<Run> SpacingOf(const TileTensorInfo_V2_0& operand) {
  const std::vector<uint32_t>&shape = operand.shape.dims, &pitch = operand.pitch.dims;
  std::vector<Run> runs;
  uint64_t distance = 1;
  for (size_t i = std::min(shape.size(), pitch.size()); i-- > 0; distance *= pitch[i]) {
    if (shape[i] == 1) continue;
    if (!runs.empty() && distance == runs.back().count * runs.back().distance) {
      runs.back().count *= shape[i];
    } else {
      runs.push_back({shape[i], distance});
    }
  }
  return runs;
}

// Whether the tile lies in the memory of its whole tensor, which has no gaps.
bool LiesInItsWholeTensor(const MappedMemory& memory, const TileTensorInfo_V2_0& operand,
                          const Tensor_V2_0& tensor) {
  const std::vector<uint32_t>&pitch = operand.pitch.dims, &shape = tensor.shape.dims;
  const auto inner = static_cast<std::ptrdiff_t>(std::min(pitch.size() - 1, shape.size()));
  return std::equal(pitch.end() - inner, pitch.end(), shape.end() - inner) &&
         memory.object().mem_size >= ElementCount(tensor.shape) * ElementSize(tensor.type);
}

}  // namespace

class Reshape : public CopyingOperator {
 public:
  using CopyingOperator::CopyingOperator;
  static constexpr char kName[] = "[VLX NN] Reshape";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) &&
           check.OutputRank(0) && check.InputType(0, kTypes) && check.OutputType(0, kTypes) &&
           check.SameType(0, 0) && check.InputDimensions(0) && check.OutputDimensions(0) &&
           check.Require(ElementCount(info.inputs[0].shape) == ElementCount(info.outputs[0].shape),
                         "Input Total Size is not equal to Output Total Size") &&
           check.Require(AreQuantisedAlike(info.inputs[0], info.outputs[0]),
                         "Tensor A quant params is not equal to Tensor B quant params");
  }

 private:
  void ProposeFusion() override {
    fusion_info.type = kReshapeFusion;
    fusion_info.io_to_l1 = false;
  }

  bool MayLackSizes() const override { return true; }
  bool ReadsSize(bool, size_t) const override { return false; }  // a copy takes whole memories

  bool Generate(const Tile& tile) override {
    tile.log("Reshape::GenKernels: ", {{"tilejob=", tile.job}});
    const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
    const MappedMemory source = tile.Map(input), destination = tile.Map(output);
    const bool moves_in_one = (IsDense(input) && IsDense(output)) ||
                              (LiesInItsWholeTensor(source, input, op_info.inputs[0]) &&
                               LiesInItsWholeTensor(destination, output, op_info.outputs[0])) ||
                              SpacingOf(input) == SpacingOf(output);
    if (!moves_in_one) return tile.Refuse("padding keeps the tile from moving in one piece");
    if (input.memhdl == output.memhdl && source.kind() != kNoMemory) return StaysInPlace(tile);

    const uint64_t size = std::min(source.object().mem_size, destination.object().mem_size);
    tile.log("Reshape copy ", {{"mem_size=", size}});
    cl::BatchEventVLX copied;
    const int32_t status =
        AddCopyBufferVLX(tile.target.clinfo.batch, source.object(), destination.object(),
                         tile.target.wait_events, &copied, size, GetJobNameString("Reshape"));
    if (status != CL_SUCCESS) {
      ZELK_LOG(FATAL) << kName << "::GenKernels: AddCopyBufferVLX:, err: " << status;
    }
    return HandOver(copied, tile.target);
  }

  // For a tile within one memory, which no copy takes for both of its ends. The elements are there
  // when what they wait for is done.
  static bool StaysInPlace(const Tile& tile) {
    if (StorageOffset(tile.job.inputs[0]) != StorageOffset(tile.job.outputs[0])) {
      return tile.Refuse("no copy moves a tile within its memory");
    }
    if (tile.target.wait_events == tile.target.events) return true;  // the host has them
    std::set<cl_batch_event_vlx> known;  // a host that waits for all it has may name some twice
    for (const cl::BatchEventVLX& wait : tile.target.CopyWaits()) {
      if (known.insert(wait()).second) tile.target.events->push_back(wait);
    }
    return true;
  }
};

static const ZelkOpRegistry<Reshape> registry(BuiltinOperator::RESHAPE);

}  // namespace brivon::zelk::ops
