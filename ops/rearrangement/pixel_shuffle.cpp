// PixelShuffle and its inverse, PixelUnshuffle. They differ in the types that they take and in the
// memories that their kernels reach.
#include <limits>
#include <optional>

#include "framework/custom_options.h"
#include "framework/extents.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/registration.h"
#include "framework/required_args.h"
#include "framework/tile_rules.h"
#include "ops/rearrangement/pixel_blocks.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kNoProgram[] =
    "::CreateKernelForTarget: kernel Unsupported build combination!: Run empty kernel!";

// 2 unless the custom options have another number under the key. Malformed options give 0, which is
// no size, and so does a number beyond 32 bits.
int32_t BlockSizeOf(const ZelkOpInfo_V2_0& info, const char* key) {
  const nlohmann::json options = ParseCustomOptions(info);
  const bool has_text = info.custom_option != nullptr && info.custom_option_size != 0;
  // Hosts without options to write may write "null", which is well-formed.
  const bool is_malformed =
      has_text && options.is_null() && !nlohmann::json::accept(info.custom_option);
  const bool has_number = options.contains(key) && options[key].is_number_integer();
  int32_t size = has_number || is_malformed ? 0 : 2;
  GetCustOpt(options, key, size);
  return size;
}

// The second level has no programs.
bool IsReached(const MappedMemory& memory) { return memory.InL1() || memory.kind() == 3; }

std::string BuildCLFlags(bool is_fast, uint32_t element_size, const MappedMemory& input,
                         const MappedMemory& output) {
  const std::string element = element_size == 1 ? "char" : element_size == 2 ? "short" : "int";
  const std::string types = " -DSRC_TYPE=" + element + " -DDST_TYPE=" + element +
                            UniPointerOption("SRC", input.kind(), element) +
                            UniPointerOption("DST", output.kind(), element);
  std::string options = " -DSRC_ADDR_SPACE=";
  options += AddressSpace(input.kind());
  options += " -DDST_ADDR_SPACE=";
  options += AddressSpace(output.kind());
  if (!is_fast) return options + types + kTuningOptions;
  return options + " -cl-restrict-access -cl-opt-sw-pipeline" + types + " -DINPUT_" +
         std::to_string(8 * element_size) + "BITS";
}

}  // namespace

class PixelOperator : public PixelBlockOperator {
 public:
  TileInfo_V2_0& GetTileInfo() override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 protected:
  PixelOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const Design& design,
                const char* block_size_key)
      : PixelBlockOperator(info, std::move(delegate), design, BlockSizeOf(info, block_size_key)),
        block_size_argument_(std::string("mOptions.") + block_size_key),
        refused_launch_(info.custom_opname + "::GenKernels() enqueue failed") {}

 private:
  // How many bytes lie between neighbours along the height, the only distance that kernels are
  // told. Nothing, after an ERROR line, for a tile that needs another.
  std::optional<uint32_t> RowPitch(const TileTensorInfo_V2_0& operand) const;

  const std::string block_size_argument_;
  const std::string refused_launch_;
  OldKernelCache kernels_;
};

// The smallest that becomes whole pixels.
TileInfo_V2_0& PixelOperator::GetTileInfo() {
  if (!IsServed()) return tile_info;
  const uint32_t side = design_.spreads ? 1 : static_cast<uint32_t>(block_size_);
  ProposeTile(side, side);
  return tile_info;
}

std::optional<uint32_t> PixelOperator::RowPitch(const TileTensorInfo_V2_0& operand) const {
  const TileExtents tile(operand);
  const auto is_dense_within = [&](size_t outer) {
    return tile.shape[outer] == 1 || tile.pitch[outer + 1] == tile.shape[outer + 1];
  };
  const uint64_t bytes =
      uint64_t{tile.pitch[2]} * tile.pitch[3] * ElementSize(op_info.inputs[0].type);
  const bool is_reached =
      is_dense_within(0) && is_dense_within(2) && bytes <= std::numeric_limits<uint32_t>::max();
  if (!IsReached(operand, is_reached, design_.name)) return std::nullopt;
  return static_cast<uint32_t>(bytes);
}

bool PixelOperator::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                               BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, design_.name);
  if (!IsServed(job)) return false;
  const std::optional<uint32_t> input_stride = RowPitch(job.inputs[0]);
  const std::optional<uint32_t> output_stride = RowPitch(job.outputs[0]);
  if (!input_stride || !output_stride) return false;
  const uint32_t element_size = ElementSize(op_info.inputs[0].type);
  const MappedMemory input(GetMemoryObject(job.inputs[0], element_size));
  const MappedMemory output(GetMemoryObject(job.outputs[0], element_size));

  const RecordExtents tile = FourEntries(job.inputs[0].shape.dims, 1);
  const bool is_fast = block_size_ == 2 && tile[3] <= 31;
  const bool has_built_in_size = is_fast && !design_.spreads;
  const std::string& name = op_info.custom_opname;
  ZELK_LOG(DEBUG) << name << "::GenKernels: str_cl_flags = "
                  << BuildCLFlags(is_fast, element_size, input, output);
  const std::string kernel_name =
      design_.spreads ? "vlxapi_tile_pixel_shuffle" : "vlxapi_tile_pixel_unshuffle";
  DeviceProgram program;
  if (IsReached(input) && IsReached(output)) {
    program = FindProgram(kernel_name + "_i" + std::to_string(8 * element_size) +
                          (has_built_in_size ? "_r2_" : "_") + LevelWords(input, output) + "_bin");
  }
  TileLaunch launch(name.c_str(), {clinfo, waitEvents, events}, kernels_, program,
                    kernel_name.c_str(), Placement(input, output), kNoProgram);
  LogChoice(launch, input, output);

  RequiredArgs args(launch.args, name, "GenKernels");
  args.AddBuffer("tilejob.inputs.at(0)", input);
  args.AddBuffer("tilejob.outputs.at(0)", output);
  args.Add("input_stride", *input_stride);
  args.Add("output_stride", *output_stride);
  args.Add("nBatch", tile[0]);
  args.Add("input_Width", tile[2]);  // before the height
  args.Add("input_Height", tile[1]);
  args.Add("input_Channel", tile[3]);
  if (!has_built_in_size) args.Add(block_size_argument_.c_str(), block_size_);
  return launch.Append(AllComputeUnits(clinfo.device), GetJobName(name, job),
                       refused_launch_.c_str());
}

class PixelShuffle : public PixelOperator {
 public:
  PixelShuffle(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : PixelOperator(info, std::move(delegate), kDesign, "upscale_factor") {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);

 private:
  static constexpr Design kDesign{
      .name = "[VLX NN] PixelShuffle",
      .spreads = true,
      .types = TypeSet(TensorDataType::Int16, TensorDataType::UInt16, TensorDataType::Float16),
      .lowest_rank = 3};
};

bool PixelShuffle::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kDesign.name << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!KeepsElements(check, info, kDesign)) return false;
  const int32_t factor = BlockSizeOf(info, "upscale_factor");
  ZELK_LOG(INFO) << kDesign.name << "::IsSupported: upscale_factor=" << factor;
  const std::vector<uint32_t>& output = info.outputs[0].shape.dims;
  if (!check.RequireQuietly(factor >= 1 && factor <= 4, kDesign.name,
                            "::IsSupported: upscale_factor is illegal.")) {
    return false;
  }
  ZELK_LOG(INFO) << kDesign.name << "::IsSupported: rank=" << output.size();
  return check.RequireQuietly(static_cast<int32_t>(output.back()) < 4, kDesign.name,
                              "::IsSupported: output channel is illegal.") &&
         check.SameQuantisation(0, 0);
}

class PixelUnshuffle : public PixelOperator {
 public:
  PixelUnshuffle(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : PixelOperator(info, std::move(delegate), kDesign, "downscale_factor") {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);

 private:
  static constexpr Design kDesign{
      .name = "[VLX NN] PixelUnshuffle",
      .spreads = false,
      .types = TypeSet(TensorDataType::Int8, TensorDataType::Int16, TensorDataType::Int32,
                       TensorDataType::UInt8, TensorDataType::UInt16, TensorDataType::UInt32,
                       TensorDataType::Float16, TensorDataType::Float32),
      .lowest_rank = 3};
};

bool PixelUnshuffle::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kDesign.name << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  return KeepsElements(check, info, kDesign) && check.SameQuantisation(0, 0) &&
         check.RequireQuietly(BlockSizeOf(info, "downscale_factor") >= 1, kDesign.name,
                              "::IsSupported: downscale_factor is illegal.");
}

namespace {
const ZelkOpRegistry<PixelShuffle> pixel_shuffle("VLXEXT_PIXEL_SHUFFLE");
const ZelkOpRegistry<PixelUnshuffle> pixel_unshuffle("VLXEXT_PIXEL_UNSHUFFLE");
}  // namespace

}  // namespace brivon::zelk::ops
