// One step of an LSTM cell with 8-bit weights and a 16-bit state, always on whole tensors.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>
#include <string>
#include <string_view>

#include "engines/halide_common.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {
namespace {

using enum TensorDataType;

// One table row ties an operand to its kernel argument, the suffix of its build option and the
// type it must have. HaveTypes, BuildCLFlags and Generate all read the same row, so that an
// operand is described in one place.
struct Role {
  const char* argument;
  const char* option;
  TensorDataType type;

  // Cuts off the six characters of "memObj" and what begins at the last "Tensor":
  // "memObjInputGateBiasTensor" has that at 19, so the 13 characters from 6 on remain,
  // "InputGateBias". The view points into the literal of the table and needs no owner.
  std::string_view name() const {  // "Input"
    const std::string_view text = argument;
    return text.substr(6, text.rfind("Tensor") - 6);
  }
};
// Positions of the operands. Loops run from one of these to the next: 1 to 4 are weights for the
// input, 5 to 8 for the previous output, 9 to 12 biases. Moving one means moving the rows of
// kRoles with it.
constexpr size_t kInputs = 15, kOutputs = 2;
constexpr size_t kInputWeights = 1, kRecurrentWeights = 5, kBiases = 9;
constexpr size_t kPrevCellState = 13, kPrevOutput = 14;
// Inputs in the order in which the operator lists them, then the outputs: row 15 is output 0 and
// row 16 is output 1.
constexpr Role kRoles[kInputs + kOutputs] = {
    {"memObjInputTensor", "INPUT", UInt8},
    {"memObjInputToInputWeightsTensor", "INPUT_TO_INPUT_WEIGHT", UInt8},
    {"memObjInputToForgetWeightsTensor", "INPUT_TO_FORGET_WEIGHT", UInt8},
    {"memObjInputToCellWeightsTensor", "INPUT_TO_CELL_WEIGHT", UInt8},
    {"memObjInputToOutputWeightsTensor", "INPUT_TO_OUTPUT_WEIGHT", UInt8},
    {"memObjRecurrentToInputWeightsTensor", "RECUR_TO_INPUT_WEIGHT", UInt8},
    {"memObjRecurrentToForgetWeightsTensor", "RECUR_TO_FORGET_WEIGHT", UInt8},
    {"memObjRecurrentToCellWeightsTensor", "RECUR_TO_CELL_WEIGHT", UInt8},
    {"memObjRecurrentToOutputWeightsTensor", "RECUR_TO_OUTPUT_WEIGHT", UInt8},
    {"memObjInputGateBiasTensor", "INPUT_GATE_BIAS", Int32},
    {"memObjForgetGateBiasTensor", "FORGET_GATE_BIAS", Int32},
    {"memObjCellGateBiasTensor", "CELL_GATE_BIAS", Int32},
    {"memObjOutputGateBiasTensor", "OUTPUT_GATE_BIAS", Int32},
    {"memObjPrevCellStateTensor", "PREV_CELL_STATE", Int16},
    {"memObjPrevOutputTensor", "PREV_OUTPUT", UInt8},
    {"memObjCellStateOutTensor", "CELL_STATE_OUT", Int16},
    {"memObjOutputTensor", "OUTPUT", UInt8},
};

// With the zero point of 128, a byte stands for values from (0 - 128) / 128 = -1 to (255 - 128) /
// 128, just below 1.
constexpr float kActivationScale = 1.0f / 128;
constexpr int32_t kActivationZeroPoint = 128;
// Of the 16 bits, one is the sign and 11 are the fraction, which leaves the 4 integer bits that
// HaveState names in its message. The state so reaches from -16 to just below 16.
constexpr float kStateExponent = -11;  // the state's scale is 2 to this power

// From the scale of the biases to the 12 fractional bits that the gates work with.
double AccumulatorMultiplier(const ZelkOpInfo_V2_0& info) {
  // 4096 is 2 to the power of 12. Weights with a scale of 1/256 give biases one of 1/256 * 1/128 =
  // 1/32768, and the multiplier is 4096 / 32768 = 0.125.
  return 4096.0 * FirstScale(info.inputs[kBiases]);
}

// The rules of the support check. The log says which one doesn't hold; few give the host a reason.
class CellRules {
 public:
  explicit CellRules(SupportCheck& check) : check_(check), info_(check.info()) {}

  // The order matters. HaveActivations proves that input and previous output have two dimensions,
  // and the three rules behind it read their sizes without asking again. The first rule that fails
  // ends the check.
  bool AllHold() const {
    return HaveActivations() && HaveWeights() && HaveBiases() && HaveState() && HaveTypes();
  }

 private:
  template <class T>
  bool AreEqual(std::string_view what, const T& actual, const T& expected) const {
    // Compares exactly, scales too: a scale that is off by one rounding step fails.
    return actual == expected || Fail(what, " ", actual, " == ", expected, " is fail");
  }
  bool Holds(std::string_view what, bool rule) const { return rule || Fail(what, " check fail"); }
  // Names the input in a second line, behind the one that AreEqual wrote for the rule itself. The
  // first letter becomes a small one, as in "inputToInputWeights Shape check fail", and the text
  // says "Shape" even if it was the scale or the zero point that differed.
  bool HoldsForShape(size_t input, bool rule) const {
    if (rule) return true;
    const std::string_view name = kRoles[input].name();
    return Fail(static_cast<char>(name[0] - 'A' + 'a'), name.substr(1), " Shape check fail");
  }
  // Returns false whatever it logs, so that it can end a chain of || and be the result of the
  // rule.
  template <class... Pieces>
  bool Fail(const Pieces&... pieces) const {
    check_.log("<name>::<method> ", {{"", [&] { return TextOf(pieces...); }}});
    return false;
  }

  bool HaveActivations() const {
    const Tensor_V2_0 &input = info_.inputs[0], &output = info_.inputs[kPrevOutput];
    const std::vector<uint32_t>&from = input.shape.dims, &to = output.shape.dims;
    // A dynamic size passes, as nothing is known of it yet. A size too large for int32_t turns
    // negative in the cast and so fails the lower bound of 1.
    const auto has_size = [this](const char* what, uint32_t size) {
      return size == kDynamicDimension ||
             check_.Within(what, static_cast<int32_t>(size), 1, SupportCheck::kLargestDimension);
    };
    // The number of dimensions comes before the sizes in both halves, since && stops there and
    // dims[0] or dims[1] of a shorter shape would be read out of bounds.
    return AreEqual("input Dim Num", from.size(), size_t{2}) &&
           AreEqual("input Scale", FirstScale(input), kActivationScale) &&
           AreEqual("input Zero", FirstZeroPoint(input), kActivationZeroPoint) &&
           has_size("batch of input", from[0]) && has_size("size of input", from[1]) &&
           AreEqual("prevOutput Dims Num", to.size(), size_t{2}) &&
           AreEqual("prevOutput Dim", to[0], from[0]) &&
           AreEqual("prevOutput Scale", FirstScale(output), kActivationScale) &&
           AreEqual("prevOutput Zero", FirstZeroPoint(output), kActivationZeroPoint);
  }

  // A row for each output. All weights are quantised alike.
  bool HaveWeights() const {
    const Tensor_V2_0& first = info_.inputs[kInputWeights];
    const uint32_t input_size = info_.inputs[0].shape.dims[1];
    const uint32_t output_size = info_.inputs[kPrevOutput].shape.dims[1];
    // Without this, a scale of zero would get through: HaveBiases would expect a bias scale of
    // zero, find it, and the multiplier would be zero.
    if (!Holds("weightsScale", FirstScale(first) != 0)) return false;
    for (size_t i = kInputWeights; i < kBiases; ++i) {
      const Tensor_V2_0& weights = info_.inputs[i];
      const std::vector<uint32_t>& dims = weights.shape.dims;
      // For an input of 32 values and an output of 64, inputs 1 to 4 are [64, 32] and inputs 5 to
      // 8 are [64, 64].
      const uint32_t columns = i < kRecurrentWeights ? input_size : output_size;
      if (!HoldsForShape(
              i, AreEqual("weights Dim Num", dims.size(), size_t{2}) &&
                     AreEqual("weights Dim Size", dims[0], output_size) &&
                     AreEqual("weights Columns", dims[1], columns) &&
                     AreEqual("weights Scale", FirstScale(weights), FirstScale(first)) &&
                     AreEqual("weights Zero", FirstZeroPoint(weights), FirstZeroPoint(first)))) {
        return false;
      }
    }
    return true;
  }

  // On the scale of the products of activations and weights.
  bool HaveBiases() const {
    const Tensor_V2_0& first = info_.inputs[kBiases];
    // In double, multiplying a float by 1/128 changes only the exponent and rounds nothing, so
    // that the exact comparison below is a fair one.
    const double scale = double{FirstScale(info_.inputs[kInputWeights])} * kActivationScale;
    if (!AreEqual("inputGateBias Scale", double{FirstScale(first)}, scale) ||
        !AreEqual("inputGateBias Zero", FirstZeroPoint(first), 0)) {
      return false;
    }
    const uint32_t output_size = info_.inputs[kPrevOutput].shape.dims[1];
    // Only the first bias is held against the product of the scales. The others must equal the
    // first, which is why AccumulatorMultiplier can do with one scale for all gates.
    for (size_t i = kBiases; i < kPrevCellState; ++i) {
      const Tensor_V2_0& bias = info_.inputs[i];
      const std::vector<uint32_t>& dims = bias.shape.dims;
      if (!HoldsForShape(i, AreEqual("Bias Dim Num", dims.size(), size_t{1}) &&
                                AreEqual("Bias Dim Size", dims[0], output_size) &&
                                AreEqual("Bias Scale", FirstScale(bias), FirstScale(first)) &&
                                AreEqual("Bias Zero", FirstZeroPoint(bias), 0))) {
        return false;
      }
    }
    return true;
  }

  // It comes in and goes out, in step with the output.
  bool HaveState() const {
    const std::vector<uint32_t>& output = info_.inputs[kPrevOutput].shape.dims;
    const Tensor_V2_0& state = info_.inputs[kPrevCellState];
    const std::vector<uint32_t>& dims = state.shape.dims;
    // The rank of the outputs isn't checked before, hence the test for an empty shape. The batch
    // is taken from the previous output; HaveActivations has found it equal to that of input 0,
    // which the messages name.
    const auto has_batch = [&](size_t i) {
      const std::vector<uint32_t>& result = info_.outputs[i].shape.dims;
      return !result.empty() && result[0] == output[0];
    };
    // The binary logarithm by way of the natural one. That rounds, so the rule below allows a
    // distance of 0.001 from a whole number. A scale of zero or less gives an infinity or NaN
    // here; the difference is then NaN, the comparison is false and the cell is refused.
    const float exponent = std::log(FirstScale(state)) * std::numbers::log2e_v<float>;
    return AreEqual("prevCellState Dim Num", dims.size(), size_t{2}) &&
           AreEqual("prevCellState Dim Size0", dims[0], output[0]) &&
           AreEqual("prevCellState Dim Size1", dims[1], output[1]) &&
           AreEqual("prevCellState Zero", FirstZeroPoint(state), 0) &&
           check_.Require(has_batch(0), "cellStateOut Dim Size0 is not equal to Input0 batch") &&
           check_.Require(has_batch(1), "output Dim Size0 is not equal to Input0 batch") &&
           Holds("prevCellState Scale", std::abs(exponent - std::round(exponent)) < 0.001) &&
           Holds("stateIntegerBits is not 4", std::round(exponent) == kStateExponent);
  }

  // Types are compared as numbers, and the log shows them as numbers. The scales and shapes were
  // judged before, whatever the type.
  bool HaveTypes() const {
    for (size_t i = 0; i < std::size(kRoles); ++i) {
      const Tensor_V2_0& operand = i < kInputs ? info_.inputs[i] : info_.outputs[i - kInputs];
      if (!AreEqual(TextOf("k", kRoles[i].name(), "Tensor data type"),
                    static_cast<int32_t>(operand.type), static_cast<int32_t>(kRoles[i].type))) {
        return false;
      }
    }
    return true;
  }

  // Both refer to objects of the caller, so a CellRules must not outlive the check that it was
  // made for.
  SupportCheck& check_;
  const ZelkOpInfo_V2_0& info_;
};

}  // namespace

// IsSupported settles the shapes and scales that the rest relies on. Prepare turns the scale of
// the biases into a multiplier and a shift, ReserveMemory gets two scratch buffers, and Generate
// needs all of these to launch one kernel on the whole operands.
class LSTM : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] QLSTM";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // The count comes first because all that follows picks inputs and outputs by their position.
    if (!check.RequireQuietly(info.inputs.size() == kInputs && info.outputs.size() == kOutputs,
                              kName,
                              "::IsSupported: number of inputs/outputs are not matching as 15 "
                              "inputs and 2 outputs")) {
      return false;
    }
    // CellRules reads the first scale of each input, so each must have one before any rule is
    // tried.
    for (size_t i = 0; i < kInputs; ++i) {
      if (!check.Require(!info.inputs[i].quant_params.scale.empty(), "Input ", i,
                         " has no scale")) {
        return false;
      }
    }
    // The rules stand before the multiplier, which needs a sound bias scale. The zero point must
    // fit 16 bits as Generate casts it to uint16_t; asking for the first weights is enough,
    // because HaveWeights found the others equal.
    if (!CellRules(check).AllHold() ||
        !check.RequireQuietly(std::isfinite(AccumulatorMultiplier(info)), kName,
                              "::IsSupported: failed to quantize multiplier") ||
        !check.InputZeroPointFits<uint16_t>(kInputWeights)) {
      return false;
    }
    LogQuantised(AccumulatorMultiplier(info), check.log);
    check.log({"supports the case and returns TRUE"});
    return true;
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::GenKernels: Create a new kernel with binary header(<variant>)",
      .reused = "<name>::GenKernels: kernel with same arg already exist",
      .bound = "<name>::SetArg(<index>) <outcome>, arg name: <argument>",
      .no_program = "<name>::GenKernels: Unsupported build combination! Run empty kernel!",
      .refused_argument = {"<name>::GenKernels: failed to set args to kernel object, err: ",
                           Refusal::kFails},
      .refused_launch = {"<name>::GenKernels: failed to addNDRangeKernelVLX, err_code=",
                         Refusal::kFails}};

  // How the log shows a multiplier on its way to 31 bits.
  static void LogQuantised(double multiplier, const CallLog& log) {
    // Splits the multiplier into a fraction from 0.5 to below 1 and a power of two: 0.125 is 0.5 *
    // 2^-2, logged as q_fixed 1073741824 with a shift of -2. A fraction that rounds up to 1 gives
    // 2^31, which is too much for int32_t but not for the result of llround.
    int exponent = 0;
    const double fraction = std::frexp(multiplier, &exponent);
    log("<name>::QuantizeMultiplier: ", {{"q=", fraction},
                                         {"shift=", exponent},
                                         {"q_fixed =", std::llround(std::ldexp(fraction, 31))}});
  }

  // Generate passes on the two members that are set here. LogQuantised works out its own numbers
  // and changes neither.
  void Prepare() override {
    const double multiplier = AccumulatorMultiplier(op_info);
    HalideCommon::QuantizeMultiplier(multiplier, &accumulator_multiplier_, &accumulator_shift_);
    LogQuantised(multiplier, log);
    log("<name>::<method>: Init: ", {{"biasScale=", FirstScale(op_info.inputs[kBiases])},
                                     {"realAccumMultiplier=", multiplier},
                                     {"accumMultiplier=", accumulator_multiplier_},
                                     {"accumShift=", accumulator_shift_}});
  }

  // The plan stays as the host set it.
  void ProposeFusion() override {}
  void ProposeTiles() override {}
  bool MayLackSizes() const override { return true; }

  // Sizes come from the shapes handed in and not from op_info, where the support check lets batch
  // and input size be dynamic.
  bool ReserveMemory(const std::vector<Shape_V2_0>& inputs) override {
    // The previous output is the last input, so a list that is too short lacks the one shape that
    // tells the output size.
    if (inputs.size() < kInputs || inputs[0].dims.size() < 2 ||
        inputs[kPrevOutput].dims.size() < 2) {
      ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: there are no shapes of all inputs";
      return false;
    }
    const uint32_t batches = inputs[0].dims[0], input_size = inputs[0].dims[1];
    const uint32_t output_size = inputs[kPrevOutput].dims[1];
    // Eight bytes for each output of each batch: 2 batches of 64 outputs take 2 * 64 * 8 = 1024
    // bytes.
    const std::array<uint32_t, 3> gates = {batches, output_size, 8};
    // If the count has no result, the request becomes the largest 32-bit number and not a small,
    // wrapped one. The joined buffer takes two bytes for each value of one input and one output, 2
    // * (32 + 64) = 192, whatever the number of batches. The sum is done in 64 bits, as two 32-bit
    // sizes could overflow.
    return ReserveScratch(gates_, "request_activTemp_buffer", "active temp buffer",
                          "activTempData buffer",
                          BoundedElementCount(gates).value_or(UINT32_MAX)) &&
           ReserveScratch(joined_inputs_, "request_concat_input_output_buffer",
                          "concat in/out buffer", "(input+output) concat buffer",
                          2 * (uint64_t{input_size} + output_size));
  }

  // Messages have other names for it than the host.
  bool ReserveScratch(uint64_t& handle, const char* request, const char* name_if_large,
                      const char* name_in_log, uint64_t size) {
    if (!Reserve(handle, request, size)) return false;
    // Going over this limit only writes an ERROR line. The memory is reserved by then, and the
    // method still returns true.
    constexpr uint64_t kUsualLimit = 257 * 1024;
    if (size >= kUsualLimit) {
      ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: request internal buffer("
                      << name_if_large << ") > 256KB";
    }
    log({{"memory size of ", [&] { return TextOf(name_in_log, " is ", size, " bytes"); }}});
    return true;
  }

  using Operands = std::array<MappedMemory, kInputs + kOutputs>;

  // Gives one option for each buffer, such as "-DM_PREV_OUTPUT=fast_global " in L1 and "=global "
  // elsewhere. Generate only logs the text; the program is chosen by the place word.
  static std::string BuildCLFlags(const MappedMemory& gates, const MappedMemory& joined_inputs,
                                  const Operands& operands) {
    std::string options = " -DQLSTM ";
    const auto add = [&options](const char* buffer, const MappedMemory& memory) {
      options += std::string("-DM_") + buffer + (memory.InL1() ? "=fast_global " : "=global ");
    };
    add("ACTIV_TEMP", gates);
    add("CONCAT_INOUT", joined_inputs);
    for (size_t i = 0; i < operands.size(); ++i) add(kRoles[i].option, operands[i]);
    return options;
  }

  bool Generate(const Tile& tile) override {
    tile.log("", {"LSTM::GenKernels"});
    // Both handles must be reserved before they are mapped below.
    if (!HasWholeOperands(tile) || !IsReserved(gates_) || !IsReserved(joined_inputs_)) return false;
    for (const TileTensorInfo_V2_0& output : std::span(tile.job.outputs).first(kOutputs)) {
      // The kernel is told the batches and the output size but not how large the outputs are. Both
      // the state and the output have the shape of the previous output, so that one count serves
      // for the two.
      if (ElementCount(output.shape) < ElementCount(tile.job.inputs[kPrevOutput].shape)) {
        return tile.Refuse("the cell writes past an output of ", output.shape.DebugStr());
      }
    }
    const MappedMemory gates = tile.Map(gates_), joined_inputs = tile.Map(joined_inputs_);
    Operands operands;
    for (size_t i = 0; i < operands.size(); ++i) {
      operands[i] = tile.Map(i < kInputs ? tile.job.inputs[i] : tile.job.outputs[i - kInputs]);
    }
    tile.log("<name>::<method>",
             {":", {" clflags: ", [&] { return BuildCLFlags(gates, joined_inputs, operands); }}});

    // Scratch memory may lie anywhere.
    const auto in_l1 = std::count_if(operands.begin(), operands.end(),
                                     [](const MappedMemory& operand) { return operand.InL1(); });
    // All 17 operands in L1 make it "l1", none "dram", and anything from 1 to 16 "mixed". The
    // variant in the log knows two words only, so a mixed launch appears there as "L1".
    const char* place = in_l1 == 0 ? "dram" : in_l1 == std::ssize(operands) ? "l1" : "mixed";
    // Arguments go by position: the two scratch buffers, the 17 operands in the order of kRoles,
    // then the numbers. A new row in the table shifts all numbers behind it.
    ArgumentList arguments{{"memObjActivTempData", gates.placed()},
                           {"memObjConcatInOut", joined_inputs.placed()}};
    for (size_t i = 0; i < operands.size(); ++i) {
      arguments.Add(kRoles[i].argument, operands[i].placed());
    }
    const std::vector<uint32_t>& input = op_info.inputs[0].shape.dims;
    // One zero point stands for all eight weights, which HaveWeights has found alike. The cast
    // loses nothing, since IsSupported made sure of 16 bits.
    arguments.Add(
        {{"weightZero", static_cast<uint16_t>(FirstZeroPoint(op_info.inputs[kInputWeights]))},
         {"numBatches", input[0]},
         {"inputSize", input[1]},
         {"outputSize", op_info.inputs[kPrevOutput].shape.dims[1]},
         {"accumMultiplier", accumulator_multiplier_},
         {"accumShift", static_cast<int16_t>(accumulator_shift_)}});
    const WorkSize work = OneWorkGroup(tile.device());
    if (!tile.Launch({.program = {"quantized_lstm_u8_", place, "_bin"},
                      .kernel = "quantized_lstm",
                      .arguments = arguments,
                      .work = work,
                      .name = GetJobName("QLSTM", job_count_),
                      .count = &job_count_,
                      .words = &kWords,
                      .variant = in_l1 == 0 ? "DRAM" : "L1"})) {
      return false;
    }
    tile.log("", {{"workItems = ", [&] { return AllComputeUnits(tile.device()).global[0]; }},
                  {"cuWorkItems = ", work.global[0]}});
    tile.log("<name>::<method> ", {"addNDRangeKernelVLX Done"});
    return true;
  }

  int32_t accumulator_multiplier_ = 0, accumulator_shift_ = 0;
  uint64_t gates_ = kNoMemoryHandle;          // scratch memory for the gates of all batches
  uint64_t joined_inputs_ = kNoMemoryHandle;  // and for input and previous output, side by side
  uint32_t job_count_ = 0;
};

static const ZelkOpRegistry<LSTM> registry(BuiltinOperator::LSTM);

}  // namespace brivon::zelk::ops
