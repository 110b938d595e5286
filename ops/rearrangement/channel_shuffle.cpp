// The entries along one axis in another order: they lie in groups of equal size, and the output
// takes the first of each group, then the second of each, and so on.
#include <algorithm>
#include <optional>

#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/kernel_launch.h"
#include "framework/registration.h"
#include "framework/served_operator.h"
#include "framework/support_check.h"
#include "ops/rearrangement/shuffled_tile.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] ChannelShuffle";
constexpr char kKernel[] = "channelShuffle";
constexpr char kNoProgram[] = "::the case no pre-build: Run empty kernel!";
constexpr char kRefusedLaunch[] = "[VLX NN] ChannelShuffle::GenKernels: addNDR failed";

constexpr int32_t kTableSize = 128;

struct ShuffleOptions {
  int32_t group_count;
  int32_t axis;
};

// Nothing unless the description has both.
std::optional<ShuffleOptions> ReadOptions(const ZelkOpInfo_V2_0& info) {
  ShuffleOptions read{};
  if (info.opcode == kCustomOpcode) {
    const nlohmann::json options = ParseCustomOptions(info);
    if (!GetCustOpt(options, "mNumGroups", read.group_count) ||
        !GetCustOpt(options, "mAxis", read.axis)) {
      return std::nullopt;
    }
    return read;
  }
  const auto* options = OptionsOf<ChannelShuffleOptions>(info);
  if (options == nullptr) return std::nullopt;
  return ShuffleOptions{static_cast<int32_t>(options->mNumGroups),
                        static_cast<int32_t>(options->mAxis)};
}

}  // namespace

class ChannelShuffle : public ServedOperator {
 public:
  ChannelShuffle(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate);

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  size_t dimension_ = 0;  // of the input
  ShuffledAxis axis_;
  KernelCache kernels_;
};

bool ChannelShuffle::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!check.InputCount(1) || !check.OutputCount(1) || !check.InputRank(0) ||
      !check.OutputRank(0) || !check.InputType(0, kQuantised8Bit) ||
      !check.OutputType(0, kQuantised8Bit) || !check.SameType(0, 0) ||
      !check.SameQuantisation(0, 0) || !check.InputDimensions(0) || !check.OutputDimensions(0)) {
    return false;
  }
  const Shape_V2_0& input = info.inputs[0].shape;
  const std::optional<ShuffleOptions> options = ReadOptions(info);
  const auto rank = static_cast<int32_t>(input.dims.size());
  if (!check.Require(ElementCount(input) == ElementCount(info.outputs[0].shape),
                     "Input size is not equal to Output size") ||
      !check.RequireQuietly(options.has_value(), kName,
                            "::IsSupported: Invalid custom option - mNumGroups/mAxis.") ||
      !check.Within("Input axis", options->axis, -rank, rank - 1)) {
    return false;
  }
  const int32_t axis = options->axis < 0 ? options->axis + rank : options->axis;
  const auto axis_size = static_cast<int32_t>(input.dims[static_cast<size_t>(axis)]);
  return check.Within("Group number", options->group_count, 1, axis_size) &&
         check.Require(axis_size % options->group_count == 0,
                       "The remainder of dividing Input axis by Group num(",
                       axis_size % options->group_count, ") is not supported!");
}

ChannelShuffle::ChannelShuffle(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
    : ServedOperator(info, std::move(delegate), kName, IsSupported) {
  if (!is_supported()) return;
  const std::vector<uint32_t>& input = info.inputs[0].shape.dims;
  const ShuffleOptions options = *ReadOptions(info);
  dimension_ = static_cast<size_t>(options.axis) + (options.axis < 0 ? input.size() : 0);
  axis_.index = dimension_ + 4 - input.size();
  axis_.size = input[dimension_];
  axis_.group_count = static_cast<uint32_t>(options.group_count);
  axis_.group_size = axis_.size / axis_.group_count;
  axis_.has_table = dimension_ == input.size() - 1 && axis_.size <= kTableSize;
}

// Hands the host the table: where each entry of a row comes from.
void ChannelShuffle::Initialize() {
  if (!IsServed()) return;
  void* constant = nullptr;
  if (MemoryInterface() != nullptr) {
    constant = MemoryInterface()->AddProprietaryConstTensor(mem_delegate->layer_id, kTableSize,
                                                            "shuffleTable");
  }
  if (constant == nullptr) {
    ZELK_LOG(INFO) << kName << "::Initialize:::Initialize: Got nullptr from "
                   << "AddProprietaryConstTensor().";
    return;
  }
  auto* table = static_cast<uint8_t*>(constant);
  std::fill_n(table, kTableSize, uint8_t{0});
  for (uint32_t i = 0; axis_.has_table && i < axis_.size; ++i) {
    table[i] =
        static_cast<uint8_t>(i % axis_.group_count * axis_.group_size + i / axis_.group_count);
  }
}

FusionInfo_V2_0& ChannelShuffle::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  return fusion_info;
}

// The axis stays whole.
TileInfo_V2_0& ChannelShuffle::GetTileInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetTileInfo()";
  if (!IsServed() || dimension_ == 0) {
    tile_info.type = kPlainTiles;
    return tile_info;
  }
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  tile_info.tile_axis = static_cast<int32_t>(dimension_) - 1;
  Shape_V2_0 tile;
  tile.dims.assign(op_info.inputs[0].shape.dims.size(), 1);
  tile.dims[dimension_] = axis_.size;
  tile_info.basic_tile_shape.push_back(std::move(tile));
  return tile_info;
}

bool ChannelShuffle::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                                BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, kName);
  // The host lists the table behind the data, but not every kernel reads it.
  if (!IsServed() || !HasOperandCount(job, axis_.has_table ? 2 : 1, 1, kName) ||
      !HasExtents(job.inputs[0], kName) || !HasExtents(job.outputs[0], kName) ||
      !FitsKernel(job, false, kName, job.inputs.size() - 1)) {
    return false;
  }
  const std::optional<ShuffledTile> tile = ShuffledTile::Describe(job, axis_, kName);
  if (!tile) return false;
  const std::vector<ShuffleArgument> arguments = tile->Arguments();
  for (const ShuffleArgument& argument : arguments) {
    ZELK_LOG(DEBUG) << kName << "::GenKernels: " << argument.name << " = " << argument.value;
    if (argument.Fits()) continue;
    ZELK_LOG(ERROR) << kName << "::GenKernels: no kernel takes " << argument.value << " for "
                    << argument.name;
    return false;
  }

  const MappedMemory input(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output(MemoryInterface(), job.outputs[0].memhdl);
  const MappedMemory table =
      axis_.has_table ? MappedMemory(MemoryInterface(), job.inputs[1].memhdl) : MappedMemory();
  ZELK_LOG(DEBUG) << "clFlags = " << tile->BuildCLFlags(input, output, table);
  DeviceProgram program;
  if (input.InL1() == output.InL1() && (!axis_.has_table || input.InL1() == table.InL1())) {
    program = FindProgram(std::string("channelShuffle_u8_") + (input.InL1() ? "l1" : "dram") +
                          tile->Variant() + "_bin");
  }
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, program, kKernel,
                    Placement(input, output, table), kNoProgram);
  if (!launch.is_new()) ZELK_LOG(DEBUG) << kName << "::GenKernels: kernel created before";

  launch.args.AddBuffer(input, input.placed());
  launch.args.RequireTaken("[VLX NN] ChannelShuffle::GenKernels: setArg(inputMemObj) fail");
  launch.args.AddBuffer(output, output.placed());
  launch.args.RequireTaken("[VLX NN] ChannelShuffle::GenKernels: setArg(outputMemObj) fail");
  if (axis_.has_table) launch.args.AddBuffer(table, table.placed());
  launch.args.RequireTaken("[VLX NN] ChannelShuffle::GenKernels: setArg(shuffleTblMemObj) fail");
  for (const ShuffleArgument& argument : arguments) {
    const int status = argument.is_short ? launch.args.Add(static_cast<uint16_t>(argument.value))
                                         : launch.args.Add(static_cast<uint32_t>(argument.value));
    if (status == CL_SUCCESS) continue;
    ZELK_LOG(FATAL) << kName << "::GenKernels: setArg" << argument.name
                    << " failed, err: " << status;
  }
  return launch.Append(AllComputeUnits(clinfo.device), kKernel + GetJobName("", job),
                       kRefusedLaunch);
}

namespace {
const ZelkOpRegistry<ChannelShuffle> channel_shuffle(OwnOperator::CHANNEL_SHUFFLE);
const ZelkOpRegistry<ChannelShuffle> custom_channel_shuffle("CHANNEL_SHUFFLE");
}  // namespace

}  // namespace brivon::zelk::ops
