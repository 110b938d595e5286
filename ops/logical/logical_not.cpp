// The opposite of each truth value.
#include "framework/registration.h"
#include "ops/logical/logical_operator.h"

namespace brivon::zelk::ops {

// Inverts a tensor of truth values with a single generated kernel, which gets the buffers and
// geometry of one input and one output. IsSupported limits the op to equal shapes of truth values,
// so no broadcasting or rescaling is needed.
class LogicalNot : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[Halide] LogicalNot";
  static constexpr bool kLogsActivationQuestion = true;

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // The counts come first because the test of outer dimensions reads input 0, and && stops at
    // the first failure. A shape of {2, 1, 1, 1, 1} fails that test, since its leading 2 lies
    // outside the last four.
    return check.InputCount(1) && check.OutputCount(1) && HasSingleOuterDimensions(check, info) &&
           check.InputRank(0) && check.OutputRank(0) && check.InputType(0, kTruthValues) &&
           check.OutputType(0, kTruthValues) && check.InputDimensions(0) &&
           check.OutputDimensions(0) && check.SameShape(0, 0);
  }

 private:
  void ProposeFusion() override { fusion_info.type = kTileFusion; }
  // The qualifier is needed: without it the name would find this member, which hides the free
  // function.
  void ProposeTiles() override { ops::ProposeTiles({}, op_info.inputs, false, log, tile_info); }

  bool Generate(const Tile& tile) override {
    const std::optional<UnaryOperands> operands = UnaryOperands::Describe(tile);
    if (!operands) return false;
    // These names refer into operands, which must live until the launch.
    const auto& [input_memory, output_memory, input, output] = *operands;

    constexpr GeneratedKernel kKernel{
        .name = "_kernel_nn_LogicalNot_output_s0_b_bx___block_id_x_597850",
        .tag = "nn_LogicalNot",
        .only_in_l1 = true};
    GeneratedArguments arguments;
    arguments.Add(kInput1.buffer, input_memory);
    arguments.Add(kOutput.buffer, output_memory);
    arguments.AddDimensions(kInput1.origin, input.origin);
    arguments.AddDimensions(kInput1.strides, input.strides, 1);
    arguments.AddDimensions(kOutput.extents, output.extents);
    arguments.AddDimensions(kOutput.origin, output.origin);
    arguments.AddDimensions(kOutput.strides, output.strides, 1);
    return LaunchGenerated(tile, kKernel, arguments.FinishWithWorkGroupIds());
  }
};

static const ZelkOpRegistry<LogicalNot> registry(BuiltinOperator::LOGICAL_NOT);

}  // namespace brivon::zelk::ops
