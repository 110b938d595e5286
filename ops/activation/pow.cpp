// Every element raised to one exponent, which stays on the device.
#include "framework/kernel_args.h"
#include "framework/kernel_cache.h"
#include "framework/kernel_launch.h"
#include "framework/option_text.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "ops/activation/elementwise_tile.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] Pow";
constexpr TypeSet kTypes(TensorDataType::Float16, TensorDataType::Float32);

}  // namespace

class Pow : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  KernelCache kernels_;
  TensorDataType type_ = TensorDataType::Invalid;  // of the base; the exponent may differ
};

bool Pow::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!check.InputCount(2) || !check.OutputCount(1)) return false;
  const size_t rank = info.inputs[0].shape.dims.size();
  return check.InputRank(0) && check.InputRank(1, 1, 1) && check.OutputRank(0, rank, rank) &&
         check.Require(info.inputs[1].shape.dims[0] == 1, "input 1 shape is not equal to 1") &&
         check.InputType(0, kTypes) && check.InputType(1, kTypes) && check.SameType(0, 0) &&
         check.InputDimensions(0) && check.InputDimensions(1) && check.OutputDimensions(0);
}

void Pow::Initialize() {
  ZELK_LOG(DEBUG) << kName << "::Initialize: opinfo=" << op_info;
  if (HasOperands(op_info, 2, 1, kName)) type_ = op_info.inputs[0].type;
}

FusionInfo_V2_0& Pow::GetFusionInfo() {
  fusion_info.type = FusionTypeByRow(op_info);
  return fusion_info;
}

TileInfo_V2_0& Pow::GetTileInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetTileInfo";
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  if (!HasOperands(op_info, 2, 1, kName)) return tile_info;
  tile_info.basic_tile_shape.push_back(BasicTile(op_info.inputs[0].shape, 1, 64));
  tile_info.basic_tile_shape.push_back(op_info.inputs[1].shape);
  return tile_info;
}

std::vector<ShapeOffset> Pow::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) {
  ZELK_LOG(DEBUG) << kName << "::GetOutputShapeOffset:";
  return FirstTile(inputs);
}

bool Pow::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                     const TileJob_V2_0& job) {
  ZELK_LOG(DEBUG) << kName << "::GenKernels";
  // Of the exponent, the kernels read only the value.
  if (!HasOperandCount(job, 2, 1, kName) || !HasExtents(job.inputs[0], kName) ||
      !HasExtents(job.outputs[0], kName)) {
    return false;
  }
  if (!kTypes.Has(type_)) {
    ZELK_LOG(ERROR) << kName << "::GenKernels: no kernel for data type " << static_cast<int>(type_);
    return false;
  }
  const MappedMemory base(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory result(MemoryInterface(), job.outputs[0].memhdl);
  const MappedMemory exponent(MemoryInterface(), job.inputs[1].memhdl);
  const MergedTile tile = MergeTileShapes(job.inputs[0], job.outputs[0]);
  if (!FitsKernel(job, tile, kName)) return false;
  const TileBlock block{InnermostFirst(tile.source_shape), Strides(tile.source_pitch),
                        Strides(tile.destination_pitch)};

  const bool in_l1 = base.InL1() && result.InL1() && exponent.InL1();
  const bool in_dram = base.InDram() && result.InDram() && exponent.InDram();  // in any mixture
  const bool is_f32 = type_ == TensorDataType::Float32;
  DeviceProgram program;
  if (in_l1) program = is_f32 ? ZELK_PROGRAM(pow_f32_l1_bin) : ZELK_PROGRAM(pow_f16_l1_bin);
  if (in_dram) program = is_f32 ? ZELK_PROGRAM(pow_f32_dram_bin) : ZELK_PROGRAM(pow_f16_dram_bin);
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, program, "pow",
                    Placement(base, result, exponent));
  if (!launch.is_new()) {
    ZELK_LOG(DEBUG) << kName << "::kernel with same arg already exist";
  } else {
    ZELK_LOG(DEBUG) << kName << "::binary build";
    if (program) {
      ZELK_LOG(DEBUG) << "[VLX NN] " << (in_l1 ? "l1" : "dram") << " & "
                      << (is_f32 ? "f32" : "f16");
    }
    ZELK_LOG(DEBUG) << kName << "::new a kernel";
  }

  launch.args.AddBuffer(base, base.placed());
  launch.args.RequireTaken("[VLX NN] setArg(0) fail");
  launch.args.AddBuffer(result, result.placed());
  launch.args.RequireTaken("[VLX NN] setArg(1) fail");
  launch.args.AddBuffer(exponent, exponent.placed());
  launch.args.RequireTaken("[VLX NN] setArg(2) fail");
  const uint32_t row = block.extents[0];
  launch.args.AddAll(block, row >> 6, static_cast<uint8_t>(row & 63), LinearOffset(job.inputs[0]),
                     LinearOffset(job.outputs[0]));
  launch.args.RequireTaken("[VLX NN] setArg (3 - 8) fail");
  return launch.Append(AllComputeUnits(clinfo.device), GetJobName("Pow", job));
}

static const ZelkOpRegistry<Pow> registry(BuiltinOperator::POW);

}  // namespace brivon::zelk::ops
