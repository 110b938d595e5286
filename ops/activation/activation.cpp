// The activations without parameters of their own: ReLU and its bounded forms, logistic, hard-swish
// and tanh.
#include <cmath>

#include "engines/halide_common.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/activation/elementwise_tile.h"

namespace brivon::zelk::ops {
namespace {

// Runs six builtin activations through one operator class. IsSupported accepts the quantisations
// that the chosen kernel can work with, Prepare turns scales and zero points into kernel arguments
// once, and Generate puts those behind the extents of each tile and launches the kernel that
// KernelFor picks. The checks, KernelFor and the argument helpers each branch on the opcode, so
// they have to agree on what an activation needs. Kernels know their arguments by position, so the
// order in which the helpers append them matters.
constexpr auto kLogistic = static_cast<int32_t>(BuiltinOperator::LOGISTIC);
constexpr auto kRelu = static_cast<int32_t>(BuiltinOperator::RELU);
constexpr auto kReluN1To1 = static_cast<int32_t>(BuiltinOperator::RELU_N1_TO_1);
constexpr auto kRelu6 = static_cast<int32_t>(BuiltinOperator::RELU6);
constexpr auto kTanh = static_cast<int32_t>(BuiltinOperator::TANH);
constexpr auto kHardSwish = static_cast<int32_t>(BuiltinOperator::HARD_SWISH);

// These three share a kernel and differ only in the bounds that ReluBounds gives it.
bool IsRelu(int32_t opcode) { return opcode == kRelu || opcode == kReluN1To1 || opcode == kRelu6; }

// The numbers in the group texts are argument indices and have to agree with what Generate adds.
// Logistic, for one, has the row counts at 3 and 4, zero points and scales at 5 to 8 and the rank
// at 9.
struct ActivationKernel {
  const char* name;
  uint32_t lanes;  // of a row that it computes at once
  // What messages call the arguments that tell the length of a row, and those behind them.
  const char* row_group;
  const char* last_group;
};
constexpr ActivationKernel kReluKernel{"relu", 128, " RELU GenKernels: setArg(3~4)",
                                       " RELU GenKernels: setArg(5~8)"};
constexpr ActivationKernel kLogisticKernel{"logistic", 64, "GenKernels: LOGISTIC setArg(3~9)",
                                           "GenKernels: LOGISTIC setArg(3~9)"};
constexpr ActivationKernel kHardSwishKernel{"hardSwish", 64, "GenKernels: HardSwish setArg(3~11)",
                                            "GenKernels: HardSwish setArg(3~11)"};
constexpr ActivationKernel kTanhKernel{"tanh", 64, "GenKernels: TANH setArg(3~4)",
                                       "GenKernels: TANH setArg(5~10)"};
constexpr ActivationKernel kRealTanhKernel{"tanh_fp", 64, "GenKernels: TANH setArg(3~4)",
                                           "GenKernels: TANH setArg(5) tileRank"};

// Whatever matches no earlier case counts as tanh. Only tanh looks at the type, because
// IsSupported holds the other opcodes to kQuantised8Bit.
const ActivationKernel& KernelFor(const ZelkOpInfo_V2_0& info) {
  if (IsRelu(info.opcode)) return kReluKernel;
  if (info.opcode == kLogistic) return kLogisticKernel;
  if (info.opcode == kHardSwish) return kHardSwishKernel;
  return kQuantised8Bit.Has(info.inputs[0].type) ? kTanhKernel : kRealTanhKernel;
}

// The kernels of logistic and tanh have their output quantisation built in.
bool FitsOutputQuantisation(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const Tensor_V2_0& output = info.outputs[0];
  // The scales are compared exactly, which works because 1/256 and 1/128 are powers of two and
  // carry no rounding error as floats.
  const auto has_steps = [&](float steps, int32_t above_lowest) {
    // Counting from the lowest stored value lets one rule serve signed and unsigned types: 128
    // above a lowest value of -128 is 0, and 128 above 0 is 128.
    const int32_t zero_point = StoredRange(output.type).lowest + above_lowest;
    return check.Require(FirstScale(output) == 1 / steps, "outputScale is not equal to 1.f/",
                         steps) &&
           check.Require(FirstZeroPoint(output) == zero_point, "outputZeroPoint is not equal to ",
                         zero_point);
  };
  // ReLU has no scale among its arguments, so the kernel couldn't convert from one quantisation to
  // another.
  if (IsRelu(info.opcode)) return check.SameQuantisation(0, 0);
  if (info.opcode == kLogistic) return has_steps(256, 0);
  if (info.opcode == kTanh && kQuantised8Bit.Has(output.type)) return has_steps(128, 128);
  // Hard-swish is told its output scale through multipliers and floating-point tanh needs none, so
  // neither is tied to a fixed scale.
  return true;
}

// ReLU kernels take no zero point, but the bounds that follow from it.
bool FitsArguments(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (IsRelu(info.opcode) || !kQuantised8Bit.Has(info.inputs[0].type)) return true;
  // QuantisationArguments narrows both zero points to int16_t and divides by the output scale for
  // logistic and hard-swish. These checks keep the casts exact and the divisor away from zero.
  return check.InputZeroPointFits<int16_t>(0) && check.OutputZeroPointFits<int16_t>(0) &&
         check.OutputScaleIsNotZero(0);
}

std::vector<Argument> ReluBounds(const ZelkOpInfo_V2_0& info) {
  const auto function = info.opcode == kReluN1To1 ? ActivationFunctionType::RELU_N1_TO_1
                        : info.opcode == kRelu6   ? ActivationFunctionType::RELU6
                                                  : ActivationFunctionType::RELU;
  const StoredRange range(info.inputs[0].type, function, double{FirstScale(info.outputs[0])},
                          FirstZeroPoint(info.outputs[0]));
  // The cast has to come before the multiplication by 257, which repeats a byte: -128 becomes 128,
  // and 128 * 257 is 0x8080. Multiplying -128 itself would end in 0x7F80, which is no pair of
  // equal bytes.
  const auto lowest = static_cast<uint8_t>(range.lowest);
  const auto highest = static_cast<uint8_t>(range.highest);
  return {{"lowest", lowest},
          {"highest", highest},
          // The kernel compares pairs of bytes as well.
          {"lowest pair", static_cast<uint16_t>(lowest * 257)},
          {"highest pair", static_cast<uint16_t>(highest * 257)}};
}

// Splits the input scale into a 16-bit multiplier and a power of two. 2048 is 2 to the power of
// kTotalBits - kIntegerBits, so the product is one input step in fixed point with 4 integer bits.
// A scale of 0.05 gives 102.4, which is 0.8 * 2^7: the multiplier is 26214 and the exponent 7.
void AddTanhMultiplier(float input_scale, std::vector<Argument>& arguments) {
  constexpr int kIntegerBits = 4, kTotalBits = 15;
  int exponent = 0;
  const double fraction = std::frexp(double{input_scale} * 2048, &exponent);
  long multiplier = std::lround(fraction * 32768);
  if (multiplier == 32768) {  // one more than 16 bits hold
    // Half the multiplier with the next exponent is the same value. This has to happen before the
    // input range is calculated, which depends on the exponent.
    multiplier = 16384;
    ++exponent;
  }
  arguments.emplace_back("input range", CalculateInputRadius(kIntegerBits, exponent, kTotalBits));
  arguments.emplace_back("exponent", static_cast<uint8_t>(exponent));
  arguments.emplace_back("multiplier", static_cast<int16_t>(multiplier));
}

void AddHardSwishMultipliers(float input_scale, float output_scale,
                             std::vector<Argument>& arguments) {
  // 384 is 3 * 128, so the second ratio is input_scale / 128 measured in steps of 3 / 32768.
  // Scales of 0.1 and 0.05 give ratios of 0.015625 and about 8.53.
  const float real[] = {input_scale / (output_scale * 128.0f), input_scale * 32768.0f / 384.0f};
  int32_t shifts[2];
  for (int i = 0; i < 2; ++i) {
    int32_t multiplier = 0;
    int16_t short_multiplier = 0;
    HalideCommon::QuantizeMultiplier(real[i], &multiplier, &shifts[i]);
    DownScaleInt32ToInt16Multiplier(multiplier, &short_multiplier);
    arguments.emplace_back("multiplier", short_multiplier);
  }
  // The shifts wait in their array until both multipliers are in, because the kernel takes them in
  // that order: multipliers at 7 and 8, shifts at 9 and 10.
  for (const int32_t shift : shifts) arguments.emplace_back("shift", shift);
}

// What kernels are told of the quantisation.
std::vector<Argument> QuantisationArguments(const ZelkOpInfo_V2_0& info) {
  if (IsRelu(info.opcode)) return ReluBounds(info);
  // Floating-point tanh gets no quantisation at all, so that only the rank follows its row counts.
  if (!kQuantised8Bit.Has(info.inputs[0].type)) return {};
  const float input_scale = FirstScale(info.inputs[0]), output_scale = FirstScale(info.outputs[0]);
  std::vector<Argument> arguments = {
      {"input zero point", static_cast<int16_t>(FirstZeroPoint(info.inputs[0]))},
      {"output zero point", static_cast<int16_t>(FirstZeroPoint(info.outputs[0]))}};
  if (info.opcode == kLogistic) {
    arguments.emplace_back("input scale", input_scale);
    // This is 256 whenever FitsOutputQuantisation has accepted the operator.
    arguments.emplace_back("steps of the output", 1.0f / output_scale);
  } else if (info.opcode == kHardSwish) {
    AddHardSwishMultipliers(input_scale, output_scale, arguments);
  } else {
    AddTanhMultiplier(input_scale, arguments);
  }
  return arguments;
}

// Generate only logs this text. Launch is given the name of a program and not these options.
std::string BuildCLFlags(const ZelkOpInfo_V2_0& info, MemoryType source, MemoryType destination) {
  const TensorDataType type = info.inputs[0].type;
  std::string options =
      OperandSpaceOptions("SRC", source, type) + OperandSpaceOptions("DST", destination, type);
  if (IsRelu(info.opcode)) {
    options += PairPointerOption("SRC", source, type) + PairPointerOption("DST", destination, type);
  }
  return options + TypeFlag(type) + " -cl-restrict-access";
}

}  // namespace

class Activation : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] Activation";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // Leaving early guarantees that inputs[0] exists before its rank is read.
    if (!check.InputCount(1) || !check.OutputCount(1)) return false;
    const size_t rank = info.inputs[0].shape.dims.size();
    return check.InputRank(0) && check.OutputRank(0, rank, rank) &&
           check.InputType(0, info.opcode == kTanh ? kBytesAndFloats : kQuantised8Bit) &&
           check.SameType(0, 0) && check.InputDimensions(0) && check.OutputDimensions(0) &&
           FitsOutputQuantisation(check, info) && check.EightBitOperandsAreQuantised() &&
           FitsArguments(check, info);
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::kernel New a kernel",
      .reused = "<name>::kernel with same arg already exist",
      .refused_argument = {"<name>::<group> fail, err: "},
      .refused_buffer = {"<name>::GenKernels: setArg(<argument>) fail, err: "}};

  // The arguments depend on the operator's record alone, so they are worked out once and not for
  // every tile.
  void Prepare() override { quantisation_ = QuantisationArguments(op_info); }

  void ProposeFusion() override { fusion_info.type = FusionTypeByRow(op_info); }
  // A shape of {1, 56, 56, 24} gets a basic tile of {1, 1, 2, 24}; a last dimension of 300 would
  // be cut to 128.
  void ProposeTiles() override { ProposeBasicTiles({BasicTile(op_info.inputs[0].shape, 2, 128)}); }

  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    return FirstTile(inputs);
  }

  bool Generate(const Tile& tile) override {
    const MergedTile merged = MergeTileShapes(tile.job.inputs[0], tile.job.outputs[0]);
    if (!MergedTileFillsOutput(tile, merged)) return false;
    // Only the extents differ from tile to tile. The innermost comes first, which makes extents[0]
    // the length of a row.
    const TileBlock block{InnermostFirst(merged.source_shape), {1, 1, 1, 1}, {1, 1, 1, 1}};
    const uint32_t row = block.extents[0];
    const MappedMemory input = tile.Map(tile.job.inputs[0]), output = tile.Map(tile.job.outputs[0]);
    tile.log("<name>::",
             {{"flag:", [&] { return BuildCLFlags(op_info, input.kind(), output.kind()); }}});
    if (op_info.opcode == kLogistic) tile.log({{"tileRank=", merged.rank}});

    const TensorDataType type = op_info.inputs[0].type;
    const ActivationKernel& kernel = KernelFor(op_info);
    ArgumentList arguments = {{"0", input.placed()}, {"1", output.placed()}};
    arguments.BeginGroup("GenKernels: setArg(2)");
    arguments.Add("mTile4D", block);
    arguments.BeginGroup(kernel.row_group);
    // A row of 300 elements is 2 full steps and a rest of 44 for ReLU with its 128 lanes, and 4
    // steps and 44 for a kernel with 64. The rest is at most 127, so it fits uint8_t.
    arguments.Add("loopCntC", row / kernel.lanes);
    arguments.Add("remainC", static_cast<uint8_t>(row % kernel.lanes));
    arguments.BeginGroup(kernel.last_group);
    for (const Argument& argument : quantisation_) arguments.Add(argument);
    if (!IsRelu(op_info.opcode)) arguments.Add("tileRank", merged.rank);
    return tile.Launch({.program = {kernel.name, "_", TensorTypeToLongWord(type), "_",
                                    PlaceWord(input, output), "_bin"},
                        .kernel = kernel.name,
                        .arguments = arguments,
                        .work = AllComputeUnits(tile.device()),
                        .name = tile.JobName("Activation"),
                        .words = &kWords});
  }

  std::vector<Argument> quantisation_;
};

// An opcode registered here also needs its own case in KernelFor and QuantisationArguments, or it
// runs as tanh.
static const ZelkOpRegistry<Activation> relu(kRelu);
static const ZelkOpRegistry<Activation> relu_n1_to_1(kReluN1To1);
static const ZelkOpRegistry<Activation> relu6(kRelu6);
static const ZelkOpRegistry<Activation> logistic(kLogistic);
static const ZelkOpRegistry<Activation> hard_swish(kHardSwish);
static const ZelkOpRegistry<Activation> tanh(kTanh);

}  // namespace brivon::zelk::ops
