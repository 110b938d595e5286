// Boxes cut out of images, all brought to one size.
#include <utility>

#include "framework/custom_options.h"
#include "framework/extents.h"
#include "framework/kernel_launch.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/registration.h"
#include "framework/required_args.h"
#include "framework/served_operator.h"
#include "framework/support_check.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] CropAndResize";
constexpr char kNoProgram[] =
    "::GenKernels::kernel Unsupported build combination! Run empty kernel!";
constexpr char kRefusedLaunch[] = "[VLX NN] CropAndResize::GenKernels: addNDR failed";
constexpr char kKernel[] = "crop_and_resize";
constexpr TypeSet kBytes(TensorDataType::UInt8);
constexpr uint32_t kMemoryPoolSize = 350000;  // in bytes

// The kernels sample bilinearly unless the option text asks for another method. Builtin options
// don't count.
bool TakesNearest(const ZelkOpInfo_V2_0& info) {
  int method = 0;
  return GetCustOpt(ParseCustomOptions(info), "method", method) && method != 0;
}

struct Buffers {
  MappedMemory images;
  MappedMemory boxes;
  MappedMemory image_indices;  // of the boxes
  MappedMemory crops;
  MappedMemory pool;
};

std::string BuildCLFlags(const Buffers& buffers, bool takes_nearest) {
  const auto add_operand = [](const char* name, const MappedMemory& memory, const char* element) {
    return AddressSpaceOption(name, memory.kind()) + UniPointerOption(name, memory.kind(), element);
  };
  return UnlessUntuned(
             " -cl-restrict-access -cl-hw-loop=4  -cl-opt-vp-ring-assign-limit=5"
             " -cl-gather-load-latency=11 -cl-sel-sched=src -cl-opt-sw-pipeline"
             " -lvlx_glsu_desc  -lvlx_ate_desc") +
         add_operand("SRC", buffers.images, "uchar") + add_operand("ROI", buffers.boxes, "uchar") +
         add_operand("BATCH", buffers.image_indices, "ushort") +
         add_operand("DST", buffers.crops, "uchar") +
         AddressSpaceOption("TMP_BUF", buffers.pool.kind()) +
         (takes_nearest ? " -DNEAREST" : " -DBINLINEAR") + " -DOUT_8";
}

}  // namespace

class CropAndResize : public ServedOperator {
 public:
  CropAndResize(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ServedOperator(info, std::move(delegate), kName, IsSupported),
        takes_nearest_(TakesNearest(info)) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override { kernels_ = {}; }
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  const bool takes_nearest_;
  uint64_t memory_pool_ = kNoMemoryHandle;
  OldKernelCache kernels_;
};

bool CropAndResize::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  return check.InputCount(3) && check.OutputCount(1) && check.InputRank(0, 4) &&
         check.InputRank(1, 2, 2) && check.InputRank(2, 1, 1) && check.OutputRank(0, 4) &&
         check.InputType(0, kBytes) && check.InputType(1, TypeSet(TensorDataType::Float32)) &&
         check.InputType(2, TypeSet(TensorDataType::Int32)) && check.OutputType(0, kBytes) &&
         check.InputDimensions(0) && check.OutputDimensions(0);
}

FusionInfo_V2_0& CropAndResize::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  fusion_info.io_to_l1 = false;
  return fusion_info;
}

TileInfo_V2_0& CropAndResize::GetTileInfo() {
  tile_info.type = kPlainTiles;
  return tile_info;
}

bool CropAndResize::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  memory_pool_ = RequestMemory(kMemoryPoolSize, kL1Memory, 0, true, "Loacl_memory_pool");
  return true;
}

bool CropAndResize::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                               BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, kName);
  if (!IsServed() || !HasOperands(job, 3, 1, kName) || !FitsFourDimensions(job, kName))
    return false;
  for (const TileTensorInfo_V2_0* operand :
       {&job.inputs[0], &job.inputs[1], &job.inputs[2], &job.outputs[0]}) {
    if (!IsReached(*operand, IsDense(*operand), kName)) return false;
  }
  const RecordExtents images = FourEntries(job.inputs[0].shape.dims, 1);
  const RecordExtents crops = FourEntries(job.outputs[0].shape.dims, 1);
  const std::pair<const char*, uint32_t> sizes[] = {
      {"height", images[1]},     {"width", images[2]},
      {"crop_height", crops[1]}, {"crop_width", crops[2]},
      {"depth", crops[3]},       {"roi_num", FourEntries(job.inputs[2].shape.dims, 1)[3]},
      {"batch_num", images[0]},
  };
  if (!FitArguments(sizes, kName)) return false;

  const auto map = [this](uint64_t handle) { return MappedMemory(MemoryInterface(), handle); };
  const Buffers buffers{map(job.inputs[0].memhdl), map(job.inputs[1].memhdl),
                        map(job.inputs[2].memhdl), map(job.outputs[0].memhdl), map(memory_pool_)};
  ZELK_LOG(DEBUG) << "str_cl_flags = " << BuildCLFlags(buffers, takes_nearest_);
  DeviceProgram program;
  if (buffers.images.InDram() && buffers.crops.InDram()) {
    program = takes_nearest_ ? ZELK_PROGRAM(crop_and_resize_u8_dram_nearest_bin)
                             : ZELK_PROGRAM(crop_and_resize_u8_dram_bilinear_bin);
  }
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, program, kKernel,
                    Placement(buffers.images, buffers.crops), kNoProgram);
  if (!launch.is_new()) ZELK_LOG(DEBUG) << kName << "::GenKernels: kernel created before";

  for (const MappedMemory* buffer :
       {&buffers.images, &buffers.boxes, &buffers.image_indices, &buffers.crops, &buffers.pool}) {
    launch.args.AddBuffer(*buffer, buffer->placed());
    launch.args.RequireLastTaken(kName);
  }
  RequiredArgs args(launch.args, op_info.custom_opname, "GenKernels");
  args.Add("m_memory_pool_size", kMemoryPoolSize);
  args.Add("extra_value", 0.0f);
  args.Add(sizes);
  return launch.Append(OneWorkGroup(clinfo.device), GetJobName(kKernel, job), kRefusedLaunch);
}

namespace {
const ZelkOpRegistry<CropAndResize> crop_and_resize(OwnOperator::CROP_AND_RESIZE);
const ZelkOpRegistry<CropAndResize> custom_crop_and_resize("CropAndResize");
}  // namespace

}  // namespace brivon::zelk::ops
