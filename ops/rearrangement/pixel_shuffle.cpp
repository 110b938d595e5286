// PixelShuffle and its inverse, PixelUnshuffle. They differ in the types that they take and in the
// memories that their kernels reach.
#include <string>
#include <utility>

#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/option_text.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/rearrangement/pixel_blocks.h"

namespace brivon::zelk::ops {
namespace {

constexpr KernelWords kWords{.chosen = "<name>::GetKernelWithBinary: <variant>",
                             .no_program =
                                 "<opname>::CreateKernelForTarget: "
                                 "kernel Unsupported build combination!: Run empty kernel!",
                             .refused_launch = {"<opname>::GenKernels() enqueue failed, err: "}};

// 2 unless the custom options have another number under the key. Malformed options give 0, which is
// no size.
int32_t BlockSizeOf(const ZelkOpInfo_V2_0& info, const char* key) {
  const nlohmann::json options = ParseCustomOptions(info);
  // Hosts without options to write may write "null", which is well-formed.
  const bool is_malformed =
      HasOptionText(info) && options.is_null() && !nlohmann::json::accept(info.custom_option);
  int32_t size = is_malformed ? 0 : 2;
  // The result is ignored on purpose of the default: without the key, the size keeps the value
  // from the line above.
  GetCustOpt(options, key, size);
  return size;
}

std::string BuildCLFlags(bool is_fast, uint32_t element_size, const MappedMemory& input,
                         const MappedMemory& output) {
  // The element is chosen by its size and not its type, as data is only moved: Int16, UInt16 and
  // Float16 get the same flags.
  const std::string element = ElementBySize(element_size);
  const std::string types = " -DSRC_TYPE=" + element + " -DDST_TYPE=" + element +
                            UniPointerOption("SRC", input.kind(), element) +
                            UniPointerOption("DST", output.kind(), element);
  const std::string options =
      AddressSpaceOption("SRC", input.kind()) + AddressSpaceOption("DST", output.kind());
  if (!is_fast) return options + types + kTuningOptions;
  return options + " -cl-restrict-access -cl-opt-sw-pipeline" + types + " -DINPUT_" +
         std::to_string(8 * element_size) + "BITS";
}

// The rows of all images, and the elements in each: all that kernels know of an output.
std::pair<uint64_t, uint64_t> RowsOf(const RecordExtents& extents) {
  // The products are made in 64 bits, so large extents don't wrap. 1x8x8x3 and 2x4x8x3 both give 8
  // rows of 24 elements and count as equal.
  return {uint64_t{extents[0]} * extents[1], uint64_t{extents[2]} * extents[3]};
}

// Whether only rows lie apart.
bool HasRowsAtOneDistance(const TileExtents& tile) {
  const auto is_dense_within = [&](size_t outer) {
    return tile.shape[outer] == 1 || tile.pitch[outer + 1] == tile.shape[outer + 1];
  };
  // Images must follow each other without extra rows, and pixels without extra channels; an outer
  // extent of 1 makes the question moot. The pitch of the width is left free: 1x8x16x3 may have a
  // width pitch of 32, but a channel pitch of 4 is refused.
  return is_dense_within(0) && is_dense_within(2);
}

}  // namespace

// PixelShuffle and PixelUnshuffle each set one side in Prepare and leave the other at 1. The
// shared launch tells them apart by those sides and by the names that it is given.
class PixelOperator : public PixelBlockOperator {
 public:
  using PixelBlockOperator::PixelBlockOperator;

 protected:
  // The name of the size is that of its argument.
  bool LaunchPixels(const Tile& tile, const char* kernel, const char* size_name);

 private:
  // The smallest that becomes whole pixels.
  void ProposeTiles() override { ProposeTile(input_side_); }
};

bool PixelOperator::LaunchPixels(const Tile& tile, const char* kernel, const char* size_name) {
  if (!FitsFourDimensions(tile)) return false;
  const TileTensorInfo_V2_0 &from = tile.job.inputs[0], &to = tile.job.outputs[0];
  const TileExtents input(from), output(to);
  const std::optional<RecordExtents> made = OutputOf(from);
  // Rows are compared instead of all four extents, so an output tile with another split into batch
  // and height, or into width and channels, still passes. A tile that cuts blocks is refused as
  // well.
  if (!made || RowsOf(*made) != RowsOf(output.shape)) return RefuseOutput(tile);

  const TensorDataType type = op_info.inputs[0].type;
  const uint32_t element_size = ElementSize(type);
  const MappedMemory source = tile.MapAtOffset(from, type),
                     destination = tile.MapAtOffset(to, type);
  // Fast kernels exist for blocks of 2 with at most 31 input channels. This alone changes the
  // logged flags; the program differs only for the inverse direction, as decided below.
  const bool is_fast = block_size() == 2 && input.shape[3] <= 31;
  tile.LogWorkItems();
  tile.log("<opname>::GenKernels: ",
           {{"nBatch = ", input.shape[0]},
            {"input_Height = ", input.shape[1]},
            {"input_Width = ", input.shape[2]},
            {"input_Channel = ", input.shape[3]},
            {"output_Height = ", output.shape[1]},
            {"output_Width = ", output.shape[2]},
            {"output_Channel = ", output.shape[3]},
            {"", [&] { return TextOf(size_name, " = ", block_size()); }},
            {"str_cl_flags = ",
             [&] { return BuildCLFlags(is_fast, element_size, source, destination); }}});

  // An input side of 2 means unshuffling. Such a program has the size in its code, carries "_r2_"
  // in its name and takes no size argument.
  const bool has_built_in_size = is_fast && input_side_ == 2;
  // The route is asked for only when both operands have a known kind of memory; otherwise "none"
  // takes its place in the name.
  const bool has_memory = source.kind() != kNoMemory && destination.kind() != kNoMemory;
  const JoinedText program = {kernel,
                              "_i",
                              std::to_string(8 * element_size),
                              has_built_in_size ? "_r2_" : "_",
                              has_memory ? RouteWord(source, destination) : "none",
                              "_bin"};
  // Pitches matter only to a program that exists. Without one the tile is not refused for its gaps
  // but goes on to Launch, whose words for this case announce an empty kernel.
  if (!FindProgram(program)) {
    tile.log({"is_empty_kernel"});
  } else if (!HasRowsAtOneDistance(input)) {
    return RefusePitch(tile, from);
  } else if (!HasRowsAtOneDistance(output)) {
    return RefusePitch(tile, to);
  }
  // The distance from one row to the next, gaps included: a width pitch of 32 and a channel pitch
  // of 3 with 2 byte elements give 192. It is computed in 64 bits and handed on as 32.
  const auto row_pitch = [&](const TileExtents& operand) {  // in bytes
    return uint64_t{operand.pitch[2]} * operand.pitch[3] * element_size;
  };
  ArgumentList arguments = {
      {"tilejob.inputs.at(0)", source.general()},
      {"tilejob.outputs.at(0)", destination.general()},
      Argument::As<uint32_t>("input_stride", row_pitch(input)),
      Argument::As<uint32_t>("output_stride", row_pitch(output)),
      {"nBatch", input.shape[0]},
      {"input_Width", input.shape[2]},  // before the height
      {"input_Height", input.shape[1]},
      {"input_Channel", input.shape[3]},
  };
  // The size comes last, so leaving it out doesn't shift the other arguments.
  if (!has_built_in_size) arguments.Add(size_name, block_size());
  return tile.Launch({.program = program,
                      .kernel = kernel,
                      .arguments = arguments,
                      .work = AllComputeUnits(tile.device()),
                      .name = tile.JobName(op_info.custom_opname),
                      .words = &kWords,
                      .variant = RouteText(source, destination)});
}

class PixelShuffle : public PixelOperator {
 public:
  using PixelOperator::PixelOperator;
  static constexpr char kName[] = "[VLX NN] PixelShuffle";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    constexpr TypeSet kTypes(TensorDataType::Int16, TensorDataType::UInt16,
                             TensorDataType::Float16);
    if (!KeepsElements(check, kName, kTypes, 3)) return false;
    const int32_t factor = BlockSizeOf(info, kFactor);
    if (check.is_asked) ZELK_LOG(INFO) << kName << "::IsSupported: upscale_factor=" << factor;
    // Malformed options arrive here as 0 and are refused, while options without the key arrive as
    // 2 and pass.
    if (!check.RequireQuietly(factor >= 1 && factor <= 4, kName,
                              "::IsSupported: upscale_factor is illegal.")) {
      return false;
    }
    const std::vector<uint32_t>& output = info.outputs[0].shape.dims;
    if (check.is_asked) ZELK_LOG(INFO) << kName << "::IsSupported: rank=" << output.size();
    // The cast lets an open size through, which is negative and would be huge as an unsigned
    // number. Known outputs may have up to 3 channels.
    return check.RequireQuietly(static_cast<int32_t>(output.back()) < 4, kName,
                                "::IsSupported: output channel is illegal.") &&
           check.SameQuantisation(0, 0);
  }

 private:
  static constexpr char kFactor[] = "upscale_factor";

  // With a factor of 2, an input pixel with 12 channels becomes 2x2 pixels with 3. The input side
  // stays 1, so a proposed tile can be a single pixel with all its channels.
  void Prepare() override { output_side_ = BlockSizeOf(op_info, kFactor); }

  bool Generate(const Tile& tile) override {
    return LaunchPixels(tile, "vlxapi_tile_pixel_shuffle", "mOptions.upscale_factor");
  }
};

class PixelUnshuffle : public PixelOperator {
 public:
  using PixelOperator::PixelOperator;
  static constexpr char kName[] = "[VLX NN] PixelUnshuffle";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // There is no upper limit on the factor here, and none on the channels, unlike in
    // PixelShuffle.
    return KeepsElements(check, kName, kNumbers, 3) && check.SameQuantisation(0, 0) &&
           check.RequireQuietly(BlockSizeOf(info, kFactor) >= 1, kName,
                                "::IsSupported: downscale_factor is illegal.");
  }

 private:
  static constexpr char kFactor[] = "downscale_factor";

  // The block is on the input side, so proposed tiles are as high and as wide as the factor, and
  // tiles that cut a block are refused at launch.
  void Prepare() override { input_side_ = BlockSizeOf(op_info, kFactor); }

  bool Generate(const Tile& tile) override {
    return LaunchPixels(tile, "vlxapi_tile_pixel_unshuffle", "mOptions.downscale_factor");
  }
};

// Both are registered by a custom name alone, which is why their factors come from the custom
// options and their jobs are named after custom_opname.
static const ZelkOpRegistry<PixelShuffle> pixel_shuffle("VLXEXT_PIXEL_SHUFFLE");
static const ZelkOpRegistry<PixelUnshuffle> pixel_unshuffle("VLXEXT_PIXEL_UNSHUFFLE");

}  // namespace brivon::zelk::ops
