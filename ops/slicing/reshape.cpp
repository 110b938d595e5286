// The same elements in the same order under a new shape: one copy from the start of one memory to
// the start of the other.
#include <algorithm>
#include <utility>

#include "framework/mapped_memory.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "framework/tile_geometry.h"
#include "ops/slicing/copying_operator.h"
#include "runtime/buffer_copy.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] Reshape";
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

}  // namespace

class Reshape : public CopyingOperator {
 public:
  Reshape(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : CopyingOperator(info, std::move(delegate), kName, "Reshape") {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  FusionInfo_V2_0& GetFusionInfo() override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;
};

bool Reshape::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) && check.OutputRank(0) &&
         check.InputType(0, kTypes) && check.OutputType(0, kTypes) && check.SameType(0, 0) &&
         check.InputDimensions(0) && check.OutputDimensions(0) &&
         check.Require(ElementCount(info.inputs[0].shape) == ElementCount(info.outputs[0].shape),
                       "Input Total Size is not equal to Output Total Size") &&
         check.Require(AreQuantisedAlike(info.inputs[0], info.outputs[0]),
                       "Tensor A quant params is not equal to Tensor B quant params");
}

FusionInfo_V2_0& Reshape::GetFusionInfo() {
  fusion_info.type = kReshapeFusion;
  fusion_info.io_to_l1 = false;
  return fusion_info;
}

bool Reshape::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                         BatchEvents* events, const TileJob_V2_0& job) {
  ZELK_LOG(DEBUG) << "Reshape::GenKernels: tilejob=" << job;
  if (!HasOperandCount(job, 1, 1, kName)) return false;
  const TileTensorInfo_V2_0 &input = job.inputs[0], &output = job.outputs[0];
  const bool are_dense = IsDense(input) && IsDense(output);
  if (!are_dense && SpacingOf(input) != SpacingOf(output)) {
    ZELK_LOG(ERROR) << kName << "::GenKernels: padding keeps the tile from moving in one piece";
    return false;
  }

  const MappedMemory source(MemoryInterface(), input.memhdl);
  const MappedMemory destination(MemoryInterface(), output.memhdl);
  const uint64_t size = std::min(source.object().mem_size, destination.object().mem_size);
  ZELK_LOG(DEBUG) << "Reshape copy mem_size=" << size;
  cl::BatchEventVLX copied;
  const int32_t status = AddCopyBufferVLX(clinfo.batch, source.object(), destination.object(),
                                          waitEvents, &copied, size, GetJobNameString());
  if (status != CL_SUCCESS) {
    ZELK_LOG(FATAL) << kName << "::GenKernels: AddCopyBufferVLX:, err: " << status;
  }
  return HandOver(copied, events);
}

static const ZelkOpRegistry<Reshape> registry(BuiltinOperator::RESHAPE);

}  // namespace brivon::zelk::ops
