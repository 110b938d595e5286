// One step of an LSTM cell with 8-bit weights and a 16-bit state, always on whole tensors.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <string>
#include <string_view>
#include <utility>

#include "framework/extents.h"
#include "framework/kernel_launch.h"
#include "framework/old_launch.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/served_operator.h"
#include "framework/support_check.h"
#include "framework/tile_rules.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {
namespace {

using enum TensorDataType;

constexpr char kName[] = "[VLX NN] QLSTM";
constexpr char kNoProgram[] = "::GenKernels: Unsupported build combination! Run empty kernel!";

struct Role {
  const char* name;
  const char* option;
  TensorDataType type;
};
constexpr size_t kInputs = 15, kOutputs = 2;
constexpr size_t kInputWeights = 1, kRecurrentWeights = 5, kBiases = 9;
constexpr size_t kPrevCellState = 13, kPrevOutput = 14;
constexpr Role kRoles[kInputs + kOutputs] = {
    {"Input", "INPUT", UInt8},
    {"InputToInputWeights", "INPUT_TO_INPUT_WEIGHT", UInt8},
    {"InputToForgetWeights", "INPUT_TO_FORGET_WEIGHT", UInt8},
    {"InputToCellWeights", "INPUT_TO_CELL_WEIGHT", UInt8},
    {"InputToOutputWeights", "INPUT_TO_OUTPUT_WEIGHT", UInt8},
    {"RecurrentToInputWeights", "RECUR_TO_INPUT_WEIGHT", UInt8},
    {"RecurrentToForgetWeights", "RECUR_TO_FORGET_WEIGHT", UInt8},
    {"RecurrentToCellWeights", "RECUR_TO_CELL_WEIGHT", UInt8},
    {"RecurrentToOutputWeights", "RECUR_TO_OUTPUT_WEIGHT", UInt8},
    {"InputGateBias", "INPUT_GATE_BIAS", Int32},
    {"ForgetGateBias", "FORGET_GATE_BIAS", Int32},
    {"CellGateBias", "CELL_GATE_BIAS", Int32},
    {"OutputGateBias", "OUTPUT_GATE_BIAS", Int32},
    {"PrevCellState", "PREV_CELL_STATE", Int16},
    {"PrevOutput", "PREV_OUTPUT", UInt8},
    {"CellStateOut", "CELL_STATE_OUT", Int16},
    {"Output", "OUTPUT", UInt8},
};

constexpr float kActivationScale = 1.0f / 128;
constexpr int32_t kActivationZeroPoint = 128;
constexpr float kStateExponent = -11;  // the state's scale is 2 to this power

// From the scale of the biases to the 12 fractional bits that the gates work with.
double AccumulatorMultiplier(const ZelkOpInfo_V2_0& info) {
  return 4096.0 * FirstScale(info.inputs[kBiases]);
}

// Where one of the next rules doesn't hold, the log says so. The host gets no reason.
template <class T>
bool AreEqual(std::string_view what, const T& actual, const T& expected) {
  if (actual == expected) return true;
  ZELK_LOG(DEBUG) << kName << "::IsSupported " << what << " " << actual << " == " << expected
                  << " is fail";
  return false;
}

bool Holds(std::string_view what, bool rule) {
  if (!rule) ZELK_LOG(DEBUG) << kName << "::IsSupported " << what << " check fail";
  return rule;
}

bool HoldsForShape(size_t input, bool rule) {
  std::string name = kRoles[input].name;
  name[0] = static_cast<char>(name[0] - 'A' + 'a');
  return Holds(name + " Shape", rule);
}

bool HasActivations(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const Tensor_V2_0 &input = info.inputs[0], &output = info.inputs[kPrevOutput];
  const std::vector<uint32_t>&from = input.shape.dims, &to = output.shape.dims;
  const auto has_size = [&check](const char* what, uint32_t size) {
    return size == kDynamicDimension ||
           check.Within(what, static_cast<int32_t>(size), 1, SupportCheck::kLargestDimension);
  };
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
bool HasWeights(const ZelkOpInfo_V2_0& info) {
  const Tensor_V2_0& first = info.inputs[kInputWeights];
  const uint32_t input_size = info.inputs[0].shape.dims[1];
  const uint32_t output_size = info.inputs[kPrevOutput].shape.dims[1];
  if (!Holds("weightsScale", FirstScale(first) != 0)) return false;
  for (size_t i = kInputWeights; i < kBiases; ++i) {
    const Tensor_V2_0& weights = info.inputs[i];
    const std::vector<uint32_t>& dims = weights.shape.dims;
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
bool HasBiases(const ZelkOpInfo_V2_0& info) {
  const Tensor_V2_0& first = info.inputs[kBiases];
  const double scale = double{FirstScale(info.inputs[kInputWeights])} * kActivationScale;
  if (!AreEqual("inputGateBias Scale", double{FirstScale(first)}, scale) ||
      !AreEqual("inputGateBias Zero", FirstZeroPoint(first), 0)) {
    return false;
  }
  for (size_t i = kBiases; i < kPrevCellState; ++i) {
    const Tensor_V2_0& bias = info.inputs[i];
    const std::vector<uint32_t>& dims = bias.shape.dims;
    const uint32_t output_size = info.inputs[kPrevOutput].shape.dims[1];
    if (!HoldsForShape(i, AreEqual("Bias Dim Num", dims.size(), size_t{1}) &&
                              AreEqual("Bias Dim Size", dims[0], output_size) &&
                              AreEqual("Bias Scale", FirstScale(bias), FirstScale(first)) &&
                              AreEqual("Bias Zero", FirstZeroPoint(bias), 0))) {
      return false;
    }
  }
  return true;
}

// The state comes in and goes out, in step with the output.
bool HasState(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const std::vector<uint32_t>& output = info.inputs[kPrevOutput].shape.dims;
  const Tensor_V2_0& state = info.inputs[kPrevCellState];
  const std::vector<uint32_t>& dims = state.shape.dims;
  const auto has_batch = [&](size_t i) {
    const std::vector<uint32_t>& result = info.outputs[i].shape.dims;
    return !result.empty() && result[0] == output[0];
  };
  const float exponent = std::log(FirstScale(state)) * std::numbers::log2e_v<float>;
  return AreEqual("prevCellState Dim Num", dims.size(), size_t{2}) &&
         AreEqual("prevCellState Dim Size0", dims[0], output[0]) &&
         AreEqual("prevCellState Dim Size1", dims[1], output[1]) &&
         AreEqual("prevCellState Zero", FirstZeroPoint(state), 0) &&
         check.Require(has_batch(0), "cellStateOut Dim Size0 is not equal to Input0 batch") &&
         check.Require(has_batch(1), "output Dim Size0 is not equal to Input0 batch") &&
         Holds("prevCellState Scale", std::abs(exponent - std::round(exponent)) < 0.001) &&
         Holds("stateIntegerBits is not 4", std::round(exponent) == kStateExponent);
}

bool HasTypes(const ZelkOpInfo_V2_0& info) {
  for (size_t i = 0; i < std::size(kRoles); ++i) {
    const Tensor_V2_0& operand = i < kInputs ? info.inputs[i] : info.outputs[i - kInputs];
    if (!AreEqual(std::string("k") + kRoles[i].name + "Tensor data type",
                  static_cast<int32_t>(operand.type), static_cast<int32_t>(kRoles[i].type))) {
      return false;
    }
  }
  return true;
}

}  // namespace

class LSTM : public ServedOperator {
 public:
  LSTM(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ServedOperator(info, std::move(delegate), kName, IsSupported) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  OldKernelCache kernels_;
  uint64_t gates_ = kNoMemoryHandle;          // scratch memory for the gates of all batches
  uint64_t joined_inputs_ = kNoMemoryHandle;  // and for input and previous output, side by side
  uint32_t job_count_ = 0;
};

bool LSTM::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!check.RequireQuietly(info.inputs.size() == kInputs && info.outputs.size() == kOutputs, kName,
                            "::IsSupported: number of inputs/outputs are not matching as 15 inputs "
                            "and 2 outputs")) {
    return false;
  }
  for (size_t i = 0; i < kInputs; ++i) {
    if (!check.Require(HasQuantisation(info.inputs[i]), "Input ", i,
                       " has no scale or no zero point")) {
      return false;
    }
  }
  return HasActivations(check, info) && HasWeights(info) && HasBiases(info) &&
         HasState(check, info) && HasTypes(info) &&
         check.RequireQuietly(std::isfinite(AccumulatorMultiplier(info)), kName,
                              "::IsSupported: failed to quantize multiplier") &&
         check.InputZeroPointFits<uint16_t>(kInputWeights);
}

bool LSTM::RequestInternalMemory(std::vector<Shape_V2_0>& shapes) {
  if (shapes.size() < kInputs || shapes[0].dims.size() < 2 || shapes[kPrevOutput].dims.size() < 2) {
    ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: there are no shapes of all inputs";
    return false;
  }
  const uint32_t batches = shapes[0].dims[0], input_size = shapes[0].dims[1];
  const uint32_t output_size = shapes[kPrevOutput].dims[1];
  const std::array<uint32_t, 3> gates = {batches, output_size, 8};
  const uint64_t gates_size = BoundedElementCount(gates).value_or(UINT32_MAX);
  const uint64_t joined_size = 2 * (uint64_t{input_size} + output_size);
  if (!std::in_range<int32_t>(gates_size) || !std::in_range<int32_t>(joined_size)) {
    ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: the sizes are unknown or too large";
    return false;
  }
  const auto request = [this](uint64_t size, const char* buffer, const char* name) {
    constexpr uint64_t kUsualLimit = 257 * 1024;
    if (size >= kUsualLimit) {
      ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: request internal buffer(" << buffer
                      << ") > 256KB";
    }
    return RequestMemory(static_cast<int32_t>(size), kL1Memory, 0, true, name);
  };
  gates_ = request(gates_size, "active temp buffer", "request_activTemp_buffer");
  joined_inputs_ =
      request(joined_size, "concat in/out buffer", "request_concat_input_output_buffer");
  return true;
}

namespace {

using Operands = std::array<MappedMemory, kInputs + kOutputs>;

std::string BuildCLFlags(const MappedMemory& gates, const MappedMemory& joined_inputs,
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

// Scratch memory may lie anywhere.
DeviceProgram ChooseProgram(const Operands& operands) {
  const auto in_l1 = [](const MappedMemory& operand) { return operand.InL1(); };
  if (std::all_of(operands.begin(), operands.end(), in_l1)) {
    return ZELK_PROGRAM(quantized_lstm_u8_l1_bin);
  }
  if (std::none_of(operands.begin(), operands.end(), in_l1)) {
    return ZELK_PROGRAM(quantized_lstm_u8_dram_bin);
  }
  return {};
}

}  // namespace

bool LSTM::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                      const TileJob_V2_0& job) {
  LogTilePosition(job, kName);
  if (!IsServed() || !HasOperands(job, kInputs, kOutputs, kName) ||
      !HasWholeOperands(job, op_info, kName)) {
    return false;
  }
  const MappedMemory gates(MemoryInterface(), gates_);
  const MappedMemory joined_inputs(MemoryInterface(), joined_inputs_);
  Operands operands;
  Placement placement;
  for (size_t i = 0; i < operands.size(); ++i) {
    const TileTensorInfo_V2_0& operand = i < kInputs ? job.inputs[i] : job.outputs[i - kInputs];
    operands[i] = MappedMemory(MemoryInterface(), operand.memhdl);
    placement.Add(operands[i]);
  }

  ZELK_LOG(DEBUG) << kName
                  << "::GenKernels clflags: " << BuildCLFlags(gates, joined_inputs, operands);
  TileLaunch launch(kName, {clinfo, waitEvents, events}, kernels_, ChooseProgram(operands),
                    "quantized_lstm", placement, kNoProgram);
  if (!launch.is_new()) {
    ZELK_LOG(DEBUG) << kName << "::GenKernels: kernel with same arg already exist";
  }

  launch.args.AddBuffer(gates, gates.placed());
  launch.args.AddBuffer(joined_inputs, joined_inputs.placed());
  for (const MappedMemory& operand : operands) launch.args.AddBuffer(operand, operand.placed());
  const std::vector<uint32_t>& input = op_info.inputs[0].shape.dims;
  const uint32_t output_size = op_info.inputs[kPrevOutput].shape.dims[1];
  int32_t multiplier = 0, shift = 0;
  HalideCommon::QuantizeMultiplier(AccumulatorMultiplier(op_info), &multiplier, &shift);
  launch.args.AddAll(static_cast<uint16_t>(FirstZeroPoint(op_info.inputs[kInputWeights])), input[0],
                     input[1], output_size, multiplier, static_cast<int16_t>(shift));
  if (launch.args.TakeStatus() != CL_SUCCESS) {
    ZELK_LOG(ERROR) << kName << "::GenKernels: failed to set args to kernel object";
    return false;
  }
  return ReportLaunch(
      launch.TryAppend(OneWorkGroup(clinfo.device), GetJobName("QLSTM", job_count_++)), kName);
}

static const ZelkOpRegistry<LSTM> registry(BuiltinOperator::LSTM);

}  // namespace brivon::zelk::ops
