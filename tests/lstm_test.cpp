/*
 * Tests the quantised LSTM from the support check to the launch. A host must create the operator,
 * then have internal memory planned from the input shapes, and only then generate kernels; without
 * the middle step, generating is refused. Most tests start from the description that DescribeLstm
 * gives, change one thing and compare the launch text or the log. State lives in the host: its
 * requests, the placement of its buffers, and the launch number that goes on counting from one
 * Generate to the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <utility>

#include "platform/device_runtime.h"
#include "tests/kept_log.h"
#include "tests/lstm_description.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::HasSubstr;

// What Host::Refusal answers when a rule says no without a text. An empty string means that the
// description was accepted.
constexpr const char* kNoReason = "no reason";

// Asks for internal memory as a host does.
bool Plan(Host& host, const ZelkOpInfo_V2_0& info, uint32_t op = 0) {
  // The shapes must follow the order of the inputs. The op is the index that the host gave at
  // creation, so a second Create on the same host needs 1 here.
  std::vector<Shape_V2_0> shapes;
  for (const Tensor_V2_0& input : info.inputs) shapes.push_back(input.shape);
  return host.RequestInternalMemory(shapes, op);
}

// Most rules give the host no reason; the log tells them.
TEST(LstmTest, RulesOfTheSupportCheck) {
  using Change = std::function<void(ZelkOpInfo_V2_0&)>;
  // Each helper returns a change that copies its arguments, because it runs long after the
  // helper's own call has ended.
  const auto resize = [](size_t input, std::vector<uint32_t> dims) {
    return [=](ZelkOpInfo_V2_0& info) { info.inputs[input].shape.dims = dims; };
  };
  const auto scale = [](size_t input, float value) {
    return [=](ZelkOpInfo_V2_0& info) { info.inputs[input].quant_params.scale = {value}; };
  };
  const auto shift = [](size_t input, int32_t zero_point) {
    return
        [=](ZelkOpInfo_V2_0& info) { info.inputs[input].quant_params.zero_point = {zero_point}; };
  };
  const auto retype = [](size_t input, TensorDataType type) {
    return [=](ZelkOpInfo_V2_0& info) { info.inputs[input].type = type; };
  };
  // The eight weights have to share one zero point, so they change together. Changing a single one
  // would trip the comparison between weights before the range is looked at; 65536 is one more
  // than 16 bits hold.
  const auto shift_weights = [](int32_t zero_point) {
    return [=](ZelkOpInfo_V2_0& info) {
      for (size_t i = 1; i <= 8; ++i) info.inputs[i].quant_params.zero_point = {zero_point};
    };
  };
  // Weights and biases become infinite together, because a bias scale has to equal input scale
  // times weight scale. Infinity times 1/128 is still infinity, so that comparison passes and the
  // failure shows up later, in the multiplier.
  const auto endless = [](ZelkOpInfo_V2_0& info) {
    for (size_t i = 1; i <= 12; ++i) info.inputs[i].quant_params.scale = {INFINITY};
  };
  const std::string counts =
      "[VLX NN] QLSTM::IsSupported: number of inputs/outputs are not matching as 15 inputs and 2 "
      "outputs";
  // The cases for input 13 follow from its type: with a scale of 1/2048 an Int16 keeps 15 - 11 = 4
  // integer bits, which the cell needs. A scale of 1/1024 leaves 5 and is refused, and 0.0003
  // fails another rule because it is no power of two.
  const struct {
    Change change;
    std::string reason;
    const char* rule = "";     // as the log tells it
    const char* operand = "";  // the same for the one that breaks it
  } cases[] = {
      {[](auto& info) { info.outputs.push_back(info.outputs[0]); }, counts},
      {[](auto& info) { info.inputs.pop_back(); }, counts},
      {resize(0, {2, 3, 1}), kNoReason, "input Dim Num 3 == 2 is fail"},
      {scale(0, 0.0078f), kNoReason, "input Scale 0.0078 == 0.0078125 is fail"},
      {shift(0, 127), kNoReason, "input Zero 127 == 128 is fail"},
      {resize(14, {3, 4}), kNoReason, "prevOutput Dim 3 == 2 is fail"},
      {scale(1, 0), kNoReason, "weightsScale check fail"},
      {resize(2, {4, 4}), kNoReason, "weights Columns 4 == 3 is fail",
       "inputToForgetWeights Shape check fail"},
      {resize(8, {3, 4}), kNoReason, "weights Dim Size 3 == 4 is fail",
       "recurrentToOutputWeights Shape check fail"},
      {shift(5, 0), kNoReason, "weights Zero 0 == 130 is fail",
       "recurrentToInputWeights Shape check fail"},
      {scale(9, 0.5f), kNoReason, "inputGateBias Scale 0.5 == 3.05176e-05 is fail"},
      {shift(10, 1), kNoReason, "Bias Zero 1 == 0 is fail", "forgetGateBias Shape check fail"},
      {resize(13, {2, 5}), kNoReason, "prevCellState Dim Size1 5 == 4 is fail"},
      {scale(13, 1.0f / 1024), kNoReason, "stateIntegerBits is not 4 check fail"},
      {scale(13, 0.0003f), kNoReason, "prevCellState Scale check fail"},
      {scale(13, 0), kNoReason, "prevCellState Scale check fail"},
      {retype(13, TensorDataType::Int32), kNoReason,
       "kPrevCellStateTensor data type 4 == 3 is fail"},
      {retype(8, TensorDataType::Int8), kNoReason,
       "kRecurrentToOutputWeightsTensor data type 2 == 6 is fail"},
      {[](auto& info) { info.outputs[0].shape.dims[0] = 3; },
       "cellStateOut Dim Size0 is not equal to Input0 batch"},
      {[](auto& info) { info.outputs[1].shape.dims.clear(); },
       "output Dim Size0 is not equal to Input0 batch"},
      {[](auto& info) { info.inputs[7].quant_params.scale.clear(); }, "Input 7 has no scale"},
      {shift_weights(65536), "Input 1 zero point(65536) is not between 0 and 65535"},
      {endless, "[VLX NN] QLSTM::IsSupported: failed to quantize multiplier"},
      // A missing zero point is 0.
      {[](auto& info) {
         for (size_t i = 9; i <= 13; ++i) info.inputs[i].quant_params.zero_point.clear();
       },
       ""},
      // An output only has to have the batches.
      {[](auto& info) {
         info.outputs[1].shape.dims = {2, 7};
       },
       ""},
  };
  // The rules are told as DEBUG lines, so the log has to be kept from level 1 on.
  KeptLog log(1);
  for (const auto& c : cases) {
    ZelkOpInfo_V2_0 info = DescribeLstm();
    c.change(info);
    std::string lines;
    for (const std::string line : {c.rule, c.operand}) {
      // A broken operand adds its own line right after the rule. Both are joined into one text, so
      // they must stand next to each other in the log. Cases without a rule look for an empty text
      // and are decided by the reason alone.
      if (!line.empty()) lines += "DEBUG: [VLX NN] QLSTM::IsSupported " + line + "\n";
    }
    // Drops the lines of the case before, which could otherwise satisfy this one.
    log.Take();
    EXPECT_EQ(Host::Refusal(info), c.reason);
    EXPECT_THAT(log.Take(), HasSubstr(lines));
  }
}

TEST(LstmTest, SizesThatDontMakeACellAreRefused) {
  // Batches and input size may reach 131072, while an output size of 200000 passes this check.
  // Dynamic sizes are accepted here, although planning memory for them fails later on.
  const struct {
    uint32_t batches, input_size, output_size;
    const char* reason;
  } cases[] = {
      {131072, 131072, 200000, ""},
      {kDynamicDimension, kDynamicDimension, 4, ""},
      {0, 3, 4, "batch of input(0) is not between 1 and 131072"},
      {131073, 3, 4, "batch of input(131073) is not between 1 and 131072"},
      {2, 131073, 4, "size of input(131073) is not between 1 and 131072"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(DescribeLstm(c.batches, c.input_size, c.output_size)), c.reason);
  }
}

TEST(LstmTest, InternalMemoryHoldsAllBatches) {
  const std::string error = "ERROR: [VLX NN] QLSTM::RequestInternalMemory: ";
  const std::string large_gates = error + "request internal buffer(active temp buffer) > 256KB\n";
  const std::string large_inputs =
      error + "request internal buffer(concat in/out buffer) > 256KB\n";
  const std::string refused = error + "request_activTemp_buffer is too large\n";
  // The first buffer takes 8 bytes per batch and output, as in 32 * 1024 * 8 = 262144. The second
  // takes 2 bytes per joined element without the batches, as in 2 * (1 + 1024) = 2050. The limit
  // is compared in whole kilobytes: 263166 still counts as 256 and stays quiet, 263168 is 257 and
  // is logged. Such a buffer is requested all the same; a first buffer of 2^31 bytes or more, or
  // of unknown size, is refused before anything is requested.
  const struct {
    uint32_t batches, input_size, output_size;
    uint32_t gates, joined_inputs;  // 0 where nothing is requested
    std::string lines;
  } cases[] = {
      {32, 1, 1024, 262144, 2050, ""},       {32, 1, 1028, 263168, 2058, large_gates},
      {1, 131072, 511, 4088, 263166, ""},    {1, 131072, 512, 4096, 263168, large_inputs},
      {131072, 1, 2048, 0, 0, refused},  // 2^31 bytes
      {1, 4, (1u << 30) - 4, 0, 0, refused}, {kDynamicDimension, 3, 4, 0, 0, refused},
  };
  KeptLog log(4);
  for (const auto& c : cases) {
    // A new host for each case starts with an empty list of requests.
    Host host;
    const ZelkOpInfo_V2_0 info = DescribeLstm(c.batches, c.input_size, c.output_size);
    host.Create(info);
    EXPECT_EQ(Plan(host, info), c.gates != 0);
    EXPECT_EQ(host.requests, c.gates == 0
                                 ? ""
                                 : "request_activTemp_buffer 1 " + std::to_string(c.gates) +
                                       "\nrequest_concat_input_output_buffer 1 " +
                                       std::to_string(c.joined_inputs) + "\n");
    EXPECT_EQ(log.Take(), c.lines);
  }
  Host host;
  host.Create(DescribeLstm());
  // Without input shapes there is nothing to compute sizes from, so the call fails and requests
  // nothing.
  EXPECT_FALSE(host.RequestInternalMemory({}));
  EXPECT_EQ(host.requests, "");
}

TEST(LstmTest, TheOperandsChooseTheProgramWhereverInternalMemoryLies) {
  const ZelkOpInfo_V2_0 info = DescribeLstm(2, 3, 4);
  // Operands and the first internal buffer lie in opposite memories in both rounds. The program's
  // name has to follow the operands, so a choice made from the buffer would pick the wrong one.
  for (const bool is_in_l1 : {true, false}) {
    Host host;
    if (is_in_l1) host.placed["request_activTemp_buffer"] = kDram;
    host.Create(info);
    ASSERT_TRUE(Plan(host, info));
    // The suffix .fast marks a buffer that lies in L1.
    const std::string end = is_in_l1 ? ".fast+0, " : "+0, ";
    std::string buffers = is_in_l1 ? "buffer request_activTemp_buffer+0, "
                                   : "buffer request_activTemp_buffer.fast+0, ";
    buffers += "buffer request_concat_input_output_buffer.fast+0, ";
    for (int i = 0; i < 15; ++i) buffers += "buffer in" + std::to_string(i) + end;
    for (int i = 0; i < 2; ++i) buffers += "buffer out" + std::to_string(i) + end;
    Tile tile = WholeTile(info, is_in_l1 ? kL1 : kDram);
    tile.id = {5};
    tile.count = {7};
    // Two launches of the same tile count 0 and 1, although the tile's own id is 5. Among the last
    // arguments, 1073741824 is 0.5 * 2^31 and 65534 is -2 in 16 bits, so together they stand for
    // 0.5 / 4 = 0.125.
    for (const char* number : {"0", "1"}) {  // of the launch, not of the tile
      EXPECT_EQ(host.Generate(tile),
                std::string("launch quantized_lstm_u8_") + (is_in_l1 ? "l1" : "dram") +
                    "_bin:quantized_lstm 64/64 \"QLSTM_L3_Q" + number + "\" after 0\n  " + buffers +
                    "u16 130, u32 2, u32 3, u32 4, u32 1073741824, u16 65534\n");
    }
  }
}

TEST(LstmTest, MixedPlacementsRunTheEmptyKernel) {
  const ZelkOpInfo_V2_0 info = DescribeLstm();
  Host host;
  host.Create(info);
  ASSERT_TRUE(Plan(host, info));
  Tile tile = WholeTile(info, kDram);
  // A single output in the other memory is enough to leave both programs without a match. The
  // build flags in the log show it as the one fast_global operand among global ones.
  tile.outputs[1].kind = kL1;
  KeptLog log(1);
  EXPECT_EQ(host.Generate(tile), "launch empty_test_bin:empty 64/64 \"QLSTM_L3_Q0\" after 0\n");
  EXPECT_THAT(
      log.Take(),
      AllOf(HasSubstr("ERROR: [VLX NN] QLSTM::GenKernels: Unsupported build combination! Run empty "
                      "kernel!"),
            HasSubstr("clflags:  -DQLSTM -DM_ACTIV_TEMP=fast_global -DM_CONCAT_INOUT=fast_global "
                      "-DM_INPUT=global -DM_INPUT_TO_INPUT_WEIGHT=global "),
            HasSubstr("-DM_CELL_STATE_OUT=global -DM_OUTPUT=fast_global \n")));
  // The second launch finds the kernel of the first and logs no error again, but it still takes
  // the next number.
  EXPECT_EQ(host.Generate(tile), "launch empty_test_bin:empty 64/64 \"QLSTM_L3_Q1\" after 0\n");
  EXPECT_THAT(log.Take(),
              AllOf(HasSubstr("[VLX NN] QLSTM::GenKernels: kernel with same arg already exist\n"),
                    Not(HasSubstr("ERROR"))));
}

TEST(LstmTest, ARefusedLaunchUsesUpItsNumberARefusedArgumentDoesnt) {
  const ZelkOpInfo_V2_0 info = DescribeLstm();
  Host host;
  host.Create(info);
  const Tile tile = WholeTile(info);
  KeptLog log(4);
  EXPECT_EQ(host.Generate(tile), "refused");  // without internal memory
  EXPECT_EQ(log.Take(), "ERROR: [VLX NN] QLSTM::GenKernels: no internal memory was requested\n");
  ASSERT_TRUE(Plan(host, info));
  // This launch is refused after it has taken number 0, so the next one that works is Q1. The
  // refused argument further down comes before a number is taken, which makes the launch after it
  // Q2.
  zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", CL_OUT_OF_RESOURCES);
  EXPECT_EQ(host.Generate(tile), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] QLSTM::GenKernels: failed to addNDRangeKernelVLX, err_code=-5\n");
  EXPECT_THAT(host.Generate(tile), HasSubstr("\"QLSTM_L3_Q1\""));
  zelk_platform::RefuseNext("clSetKernelArg", CL_INVALID_ARG_VALUE);
  EXPECT_EQ(host.Generate(tile), "refused");
  EXPECT_THAT(host.Generate(tile), HasSubstr("\"QLSTM_L3_Q2\""));  // the last took no number
}

TEST(LstmTest, PartsOfTensorsAreRefused) {
  const ZelkOpInfo_V2_0 info = DescribeLstm();
  Host host;
  host.Create(info);
  ASSERT_TRUE(Plan(host, info));
  Tile tile = WholeTile(info);
  // The output is {2, 4}, so this tile covers one batch of two.
  tile.outputs[1].shape = {1, 4};
  KeptLog log(4);
  EXPECT_EQ(host.Generate(tile), "refused");
  EXPECT_THAT(log.Take(), HasSubstr("the kernels only take whole tensors without padding"));
  tile = WholeTile(info);
  tile.inputs[0].shape[0] = 1;
  EXPECT_EQ(host.Generate(tile), "refused");
  // Moves the shape into the pitch and leaves an empty shape behind, so the operand arrives with a
  // pitch but without dimensions.
  TileJob_V2_0 job = host.MakeJob(tile);
  job.inputs[0].pitch = std::exchange(job.inputs[0].shape, {});
  EXPECT_EQ(host.Generate(job), "refused");
}

// The support check doesn't compare the sizes of the outputs.
TEST(LstmTest, OutputsHaveRoomForTheCell) {
  // The cell writes 2 * 4 = 8 elements to an output. One output has room for 6 and the other for
  // 10, so the refusal must come from the small one, whichever place it has.
  for (const size_t small : {0, 1}) {
    ZelkOpInfo_V2_0 info = DescribeLstm();
    info.outputs[small].shape.dims = {2, 3};
    info.outputs[1 - small].shape.dims = {2, 5};
    Host host;
    host.Create(info);
    ASSERT_TRUE(Plan(host, info));
    KeptLog log(4);
    EXPECT_EQ(host.Generate(WholeTile(info)), "refused");
    EXPECT_THAT(log.Take(), HasSubstr("the cell writes past an output of "));
    // Exactly 8 elements are enough, and the larger output may stay larger. The second Create adds
    // another operator to the host, hence the index 1 below.
    info.outputs[small].shape.dims = {2, 4};
    host.Create(info);
    ASSERT_TRUE(Plan(host, info, 1));
    EXPECT_THAT(host.Generate(WholeTile(info), 1), testing::StartsWith("launch"));
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
