// Every channel of an image normalised over its height and width.
#include <algorithm>
#include <span>
#include <string>

#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "ops/normalization/affine_norm.h"

namespace brivon::zelk::ops {
namespace {

constexpr uint32_t kChannelBlock = 8;  // that a kernel reads at once

// Mapped once in Generate, so that the arguments and the logged options speak of the same memory.
struct Buffers {
  MappedMemory input, output, gamma, beta;
};

}  // namespace

// Tiles divide an image by channels, the last dimension, and keep height and width whole. The
// object carries a position from one Generate to the next, because a tile alone doesn't tell which
// part of gamma and beta belongs to it.
class InstanceNorm : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] InstanceNorm";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // Ranks are checked in this first chain since the rules behind it read dims[0] of inputs 0 and
    // 1.
    if (!(check.InputCount(3) && check.OutputCount(1) && check.InputRank(0, 4) &&
          check.InputRank(1, 1, 1) && check.InputRank(2, 1, 1) && check.OutputRank(0, 4) &&
          check.InputType(0, kFloats) && check.InputType(1, kFloats) &&
          check.InputType(2, kFloats) && check.OutputType(0, kFloats) && check.SameType(0, 0) &&
          check.SameType(1, 0) && check.SameType(2, 0) && check.InputDimensions(0) &&
          check.InputDimensions(1) && check.InputDimensions(2) && check.OutputDimensions(0))) {
      return false;
    }
    // The kernel is given a height, a width and channels but no batch, so only one image at a time
    // will do.
    const auto batch = static_cast<int32_t>(info.inputs[0].shape.dims[0]);
    // Beta needs no rule of its own for the channels: it has the shape of gamma, which has either
    // one value for all or enough for each. Height and width are limited because they are passed
    // in 16 bits. Generate reads mEpsilon through the pointer to the options without a test, so
    // they must exist.
    return check.Within("Input batch size (N)", batch, 1, 1) && check.SameShape(0, 0) &&
           check.SameInputShapes(1, 2) &&
           (info.inputs[1].shape.dims[0] == 1 || HasValueForEachChannel(check, info, 1)) &&
           check.InputExtent(0, 1, kLargestNormExtent) &&
           check.InputExtent(0, 2, kLargestNormExtent) &&
           check.Require(OptionsOf<InstanceNormOptions>(info) != nullptr,
                         "InstanceNorm options are missing");
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::binary build\n<name> <variant>\n<name>::GenKernels: set args",
      .reused = "<name>::GenKernels: kernel created before\n<name>::GenKernels: set args",
      .launched =
          "<name>::GenKernels addNDRangeKernelVLX Done\n"
          "NDrange enqueue instancenorm success",
      .no_program = "[VLX NN] InstanceNnorm::no suitable prebuilt kernel, run empty kernel!",
      .refused_launch = {"<name>::GenKernels: failed to addNDRangeKernelVLX, err_code=",
                         Refusal::kFails}};

  // The first tile starts at channel 0 again, wherever an earlier run stopped.
  void Prepare() override { channel_offset_ = 0; }

  void Pad(std::vector<Shape_V2_0>& pitches, bool) const override {
    if (pitches.empty() || pitches[0].dims.empty()) return;
    uint32_t& channels = pitches[0].dims.back();
    if (channels != kDynamicDimension) {
      // Rounds up to whole blocks: 20 channels become (20 + 7) / 8 * 8 = 24, and 24 stay 24.
      channels = (channels + kChannelBlock - 1) / kChannelBlock * kChannelBlock;
    }
    // Gamma and beta are read in whole blocks too, from any channel on.
    for (size_t i = 1; i < std::min<size_t>(pitches.size(), 3); ++i) {
      // Adds a whole block where rounding up would not be enough. Of 20 values, a block that
      // begins at the last one covers 19 to 26; a pitch of 24 would end before that, while 28
      // holds it. The loop stops before index 3, so that only gamma and beta grow.
      std::vector<uint32_t>& dims = pitches[i].dims;
      if (!dims.empty() && dims.back() != kDynamicDimension) dims.back() += kChannelBlock;
    }
  }

  // The smallest tile is one channel in its full height and width, because a channel is normalised
  // over both and can't be divided there. Gamma and beta are proposed in their whole shapes.
  void ProposeTiles() override {
    Shape_V2_0 channel = op_info.inputs[0].shape;
    channel.dims[3] = 1;
    log({{"Basic Shape of input is ", channel}});
    ProposeBasicTiles({channel, op_info.inputs[1].shape, op_info.inputs[2].shape}, 3);
  }

  // Checks come first, as the mapping and the arguments rely on them. The channel offset moves
  // only after a launch that succeeded, so a refused tile leaves it where it was.
  bool Generate(const Tile& tile) override {
    if (!HasWholeRows(tile) || !ServesAllChannels(tile, 1) || !ServesAllChannels(tile, 2)) {
      return false;
    }
    const TileTensorInfo_V2_0 &image = tile.job.inputs[0], &result = tile.job.outputs[0];
    const TensorDataType type = op_info.inputs[0].type;
    const uint32_t element_size = ElementSize(type), row = image.pitch.dims[3];
    // Of gamma and beta, a host hands over all values or those of the tile.
    const auto map_values = [&](size_t i) {
      // More values than the tile has channels means that the host gave the whole tensor, and the
      // tile's part must be found by the channel offset. For the third tile of 8 channels with 32
      // values of two bytes, that is 16 * 2 = 32 bytes in. With 8 values, the offset of the
      // operand alone counts.
      const TileTensorInfo_V2_0& values = tile.job.inputs[i];
      const bool has_others = values.shape.dims[0] > image.shape.dims[3];
      const uint64_t first = values.offset.offsets[0] + (has_others ? channel_offset_ : 0);
      return tile.Map(values, first * element_size);
    };
    // Judged by what the host hands over for this tile, not by the tensor of the operator.
    const auto is_scalar = [&](size_t i) {
      return static_cast<uint16_t>(ElementCount(tile.job.inputs[i].shape) == 1);
    };
    const Buffers buffers{tile.MapAtOffset(image, type), tile.MapAtOffset(result, type),
                          map_values(1), map_values(2)};
    // LogValues counts on the four buffers being first. Both "channel" and "load_stride" describe
    // the row with its padding, the latter in units of 16 bytes: 24 channels of two bytes give 24
    // * 2 / 16 = 3. Rows padded to a multiple of 8 such channels divide without a rest.
    const ArgumentList arguments = {{"tilejob.inputs.at(0)", buffers.input.general()},
                                    {"tilejob.outputs.at(0)", buffers.output.general()},
                                    Argument::Nullable("gammaMemObj", buffers.gamma.general()),
                                    Argument::Nullable("betaMemObj", buffers.beta.general()),
                                    {"mEpsilon", OptionsOf<InstanceNormOptions>(op_info)->mEpsilon},
                                    Argument::As<uint16_t>("height_size", image.shape.dims[1]),
                                    Argument::As<uint16_t>("width_size", image.shape.dims[2]),
                                    Argument::As<uint16_t>("channel", row),
                                    Argument::As<uint16_t>("load_stride", row * element_size / 16),
                                    {"is_weight_scalar", is_scalar(1)},
                                    {"is_bias_scalar", is_scalar(2)}};
    LogValues(tile, buffers, arguments);
    const std::string word = TensorTypeToProgramWord(type);
    // The places of image and result are part of the program's name, so each combination is a
    // program of its own. Those of gamma and beta don't count here.
    const char *from = NeededPlaceWord(buffers.input), *to = NeededPlaceWord(buffers.output);
    if (!tile.Launch({.program = {"instance_norm_", word, "_", from, "_", to, "_bin"},
                      .kernel = "instance_norm",
                      .arguments = arguments,
                      .work = OneWorkGroup(tile.device()),
                      .name = tile.JobName("instance_norm"),
                      .words = &kWords,
                      .variant = {from, " ", to, " & ", word}})) {
      return false;
    }
    // With 20 channels in tiles of 8, the offset goes 8, 16 and then back to 0. The comparison is
    // >= because the last tile may count its padding and bring the sum to 24.
    channel_offset_ += image.shape.dims[3];
    if (channel_offset_ >= op_info.inputs[0].shape.dims[3]) channel_offset_ = 0;
    return true;
  }

  // A kernel takes the whole of each row, and can't tell that it enters one in the middle.
  static bool HasWholeRows(const Tile& tile) {
    // Has to be first: it proves the four dimensions of both shapes and that they are equal.
    if (!HasNormLayout(tile, 4)) return false;
    const TileTensorInfo_V2_0 &image = tile.job.inputs[0], &result = tile.job.outputs[0];
    // One argument gives the row length for reading and writing alike, so the two can't differ.
    const uint32_t read = image.pitch.dims[3], written = result.pitch.dims[3];
    if (read != written) {
      return tile.Refuse("no kernel reads rows of ", read, " channels and writes rows of ",
                         written);
    }
    return (image.offset.offsets[3] == 0 && result.offset.offsets[3] == 0) ||
           tile.Refuse("no kernel begins inside of a row: at ", image.offset, " into ",
                       result.offset);
  }

  // Gamma or beta has a value for each channel of a tile. One serves all of them only where the
  // tensor has no others.
  bool ServesAllChannels(const Tile& tile, size_t i) const {
    // A host may count the padding of a row as channels.
    const uint32_t channels =
        std::min(tile.job.inputs[0].shape.dims[3], op_info.inputs[0].shape.dims[3]);
    // If the tensor has 32 values and the host hands over one, a tile of one channel is served,
    // but a tile of 8 is refused: the single value belongs to one channel and must not be spread
    // over the others. If the tensor itself has one value, both tiles pass.
    const uint64_t values = ElementCount(tile.job.inputs[i].shape);
    const uint32_t all_values = op_info.inputs[i].shape.dims[0];
    const bool repeats = values == 1 && (all_values == 1 || all_values == kDynamicDimension);
    return values >= channels || repeats ||
           tile.Refuse("input ", i, " has ", values, " values for ", channels, " channels");
  }

  void LogValues(const Tile& tile, const Buffers& buffers,
                 std::span<const Argument> arguments) const {
    tile.log("", {"Use CL kernel code"});
    // The first four arguments are memory and are skipped by subspan(4); another buffer in front
    // of the numbers would have to change that count. The build options are made for the log only.
    tile.log("<opname>::GenKernels: ",
             {{"cuWorkItems = ", [&] { return OneWorkGroup(tile.device()).global[0]; }},
              {"workItems = ", [&] { return AllComputeUnits(tile.device()).global[0]; }},
              {"", arguments.subspan(4)},  // the numbers
              {"clFlags = ", [&] {
                 return BuildCLFlags(op_info.inputs[0].type, {{"SRC", buffers.input.kind()},
                                                              {"WEIGHT", buffers.gamma.kind()},
                                                              {"BIAS", buffers.beta.kind()},
                                                              {"DST", buffers.output.kind()}});
               }}});
  }

  // The first channel of the next tile: hosts generate each once, in the order of the channels.
  uint32_t channel_offset_ = 0;
};

static const ZelkOpRegistry<InstanceNorm> registry(OwnOperator::INSTANCE_NORM);

}  // namespace brivon::zelk::ops
