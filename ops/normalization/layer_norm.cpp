// Every row normalised along the last axis.
#include <algorithm>
#include <string>
#include <utility>

#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "ops/normalization/affine_norm.h"

namespace brivon::zelk::ops {

// Input 0 holds the data, input 1 the axis, and inputs 2 and 3 hold gamma and beta. IsSupported
// settles the axis and the options beforehand, ProposeTiles asks for tiles that keep rows whole,
// and Generate launches one kernel for a tile without looking at the axis again.
class LayerNorm : public Operator {
 public:
  LayerNorm(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const OperatorKind& kind)
      : Operator(info, std::move(delegate), kind, kName) {}
  static constexpr char kName[] = "[VLX NN] LayerNorm";
  static constexpr char kLogName[] = " LayerNormalization";  // the support check's

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // Counts and ranks must hold before the code below indexes four inputs and subtracts one from
    // a rank; the chain stops at its first failure. Gamma and beta are tied to the output's type,
    // and the output to input 0's, which lets Generate use one element type for all four operands.
    if (!(check.InputCount(4) && check.OutputCount(1) && check.InputRank(0, 3) &&
          check.InputRank(1, 1, 1) && check.InputRank(2, 1, 1) && check.InputRank(3, 1, 1) &&
          check.OutputRank(0, 3) && check.InputType(0, kFloats) && check.OutputType(0, kFloats) &&
          check.SameType(0, 0) && check.SameType(2, 0) && check.SameType(3, 0) &&
          check.InputDimensions(0) && check.InputDimensions(1) && check.InputDimensions(2) &&
          check.InputDimensions(3) && check.OutputDimensions(0) && check.SameShape(0, 0))) {
      return false;
    }
    const std::optional<int32_t> axis = ConstantValue<int32_t>(info.inputs[1]);
    const size_t last = info.inputs[0].shape.dims.size() - 1;
    // The test for a value must stay in front, since the next condition reads *axis. With rank 4
    // the axis may be -1 or 3, while 2 is refused. The options are tested here because Generate
    // follows their pointer without a test.
    return check.Require(axis.has_value(), "Input 1 is no constant axis") &&
           check.Require(*axis == -1 || *axis == static_cast<int32_t>(last), "axis(", *axis,
                         ") is not supported!") &&
           HasValueForEachChannel(check, info, 2) && HasValueForEachChannel(check, info, 3) &&
           check.InputExtent(0, last, kLargestNormExtent) &&
           check.Require(OptionsOf<LayerNormOptions>(info) != nullptr,
                         "LayerNorm options are missing");
  }

 private:
  static constexpr KernelWords kWords{
      .argument = "<opname>::<group>: <argument> = <value>",
      .created = "<name>::binary build\n[VLX NN] <variant>\n<name>::GenKernels: set args",
      .reused = "<name>::GenKernels: kernel created before\n<name>::GenKernels: set args",
      .launched =
          "<name>::GenKernels addNDRangeKernelVLX Done\n"
          "NDrange enqueue layernorm success",
      .no_program = "[VLX NN] Layernorm::no suitable prebuilt kernel, run empty kernel!",
      .refused_launch = {"<name>::GenKernels: failed to addNDRangeKernelVLX, err_code=",
                         Refusal::kFails}};

  void ProposeTiles() override {
    Shape_V2_0 row = op_info.inputs[0].shape;
    // The fill stops before the last entry, so an input of 2x8x16x64 gives 1x1x1x64. Cutting the
    // last axis would leave a tile with part of the values that a row's mean and variance need.
    std::fill(row.dims.begin(), row.dims.end() - 1, 1);
    log({{"Basic Shape of input is ", row}});
    ProposeBasicTiles(
        {row, op_info.inputs[1].shape, op_info.inputs[2].shape, op_info.inputs[3].shape}, 1);
  }

  // Generate takes extents and pitches from input 0 and the output alone, so the axis, gamma and
  // beta answer false here.
  bool ReadsSize(bool of_input, size_t i) const override { return !of_input || i == 0; }

  bool Generate(const Tile& tile) override {
    // A tile with a refused layout ends here, before any memory is mapped or a kernel launched.
    if (!HasNormLayout(tile, op_info.inputs[0].shape.dims.size())) return false;
    const TileTensorInfo_V2_0 &rows = tile.job.inputs[0], &result = tile.job.outputs[0];
    const TensorDataType type = op_info.inputs[0].type;
    const MappedMemory input = tile.MapAtOffset(rows, type);
    const MappedMemory output = tile.MapAtOffset(result, type);
    const MappedMemory gamma = tile.MapAtOffset(tile.job.inputs[2], type);
    const MappedMemory beta = tile.MapAtOffset(tile.job.inputs[3], type);
    // These flags go to the log and nowhere else. What Launch gets is the name of a program, put
    // together from the type word and the place word below.
    tile.log("", {"Use CL kernel code", {"clFlags = ", [&] {
                                           return BuildCLFlags(type, {{"SRC", input.kind()},
                                                                      {"DST", output.kind()},
                                                                      {"WEIGHT", gamma.kind()},
                                                                      {"BIAS", beta.kind()}});
                                         }}});
    const std::string word = TensorTypeToProgramWord(type);
    const char* place = NeededPlaceWord(input, output, gamma, beta);
    // Tiles of rank 3 and 4 both become four entries, so the kernel takes the same arguments for
    // either and the channels stay at index 3.
    const RecordExtents extents = FourEntries(rows.shape);
    // Input 1 is left out, as the kernel works along the last axis anyway. Extents and pitches are
    // passed as 16 bit values, unlike mEpsilon, and of the pitches just the last entry goes along.
    // Place and type word appear twice: joined in the program's name, and as the variant for the
    // log.
    return tile.Launch(
        {.program = {"layer_norm_", word, "_", place, "_bin"},
         .kernel = "layer_norm",
         .arguments = {{"tilejob.inputs.at(0)", input.general()},
                       {"tilejob.outputs.at(0)", output.general()},
                       {"tilejob.inputs.at(2)", gamma.general()},
                       {"tilejob.inputs.at(3)", beta.general()},
                       {"mEpsilon", OptionsOf<LayerNormOptions>(op_info)->mEpsilon},
                       Argument::As<uint16_t>("batch", extents[0]),
                       Argument::As<uint16_t>("height", extents[1]),
                       Argument::As<uint16_t>("width", extents[2]),
                       Argument::As<uint16_t>("channel", extents[3]),
                       Argument::As<uint16_t>("pitch_input", rows.pitch.dims.back()),
                       Argument::As<uint16_t>("pitch_output", result.pitch.dims.back())},
         .work = OneWorkGroup(tile.device()),
         .name = tile.JobName("layer_norm"),
         .words = &kWords,
         .variant = {place, " & ", word}});
  }
};

// Registration happens while static objects are initialised, so no other code has to call it.
static const ZelkOpRegistry<LayerNorm> registry(OwnOperator::LAYER_NORM);

}  // namespace brivon::zelk::ops
