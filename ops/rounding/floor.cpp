// The largest whole number that is no larger than each element. Unlike its neighbours' kernels,
// this one follows a tile along all of its dimensions.
#include "engines/generated_arguments.h"
#include "engines/tile_proposal.h"
#include "framework/registration.h"

namespace brivon::zelk::ops {

class Floor : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[Halide] Floor";
  static constexpr bool kLogsActivationQuestion = true;

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return check.KeepsShapeAndType(TypeSet(TensorDataType::Float16));
  }

 private:
  void ProposeFusion() override { fusion_info.type = kTileFusion; }
  void ProposeTiles() override { ops::ProposeTiles({}, op_info.inputs, false, log, tile_info); }

  bool Generate(const Tile& tile) override {
    const std::optional<UnaryOperands> operands = UnaryOperands::Describe(tile);
    if (!operands) return false;
    const auto& [input_memory, output_memory, input, output] = *operands;

    constexpr GeneratedKernel kKernel{
        .name = "_kernel_output_s0___outermost___block_id_xdba3bbcc987977fa4fdc",
        .tag = "nn_Floor",
        .only_in_l1 = true,
        .empty_kernel_stands_in = true};
    GeneratedArguments arguments;
    arguments.Add(kOutput.buffer, output_memory.placed());
    arguments.Add(kInput.buffer, input_memory.placed());
    arguments.AddDimensions(kInput.origin, input.origin, 2);
    arguments.AddDimensions(kInput.strides, input.strides, 1);
    arguments.AddDimensions(kOutput.extents, output.extents);
    arguments.Add(kInput.origin[0], input.origin[0]);
    arguments.AddDimensions(kOutput.origin, output.origin, 1);
    arguments.AddDimensions(kOutput.strides, output.strides, 1);
    const int32_t row = output.extents[0];
    arguments.Add("_t14__0", int32_t{row % 256 != 0});
    arguments.Add("_t15", static_cast<int32_t>(int64_t{row} + output.origin[0]));  // wraps
    arguments.Add("_t16__0", row / 256);
    arguments.Add(kInput.origin[1], input.origin[1]);
    arguments.Add(kOutput.origin[0], output.origin[0]);
    return LaunchGenerated(tile, kKernel, arguments.Finish());
  }
};

static const ZelkOpRegistry<Floor> registry(BuiltinOperator::FLOOR);

}  // namespace brivon::zelk::ops
