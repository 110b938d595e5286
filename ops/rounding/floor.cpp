// The largest whole number that is no larger than each element. Unlike its neighbours' kernels,
// this one follows a tile along all of its dimensions.
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Float16};

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16,
     {.name = "_kernel_output_s0___outermost___block_id_xdba3bbcc987977fa4fdc",
      .tag = "nn_Floor",
      .only_in_l1 = true,
      .empty_kernel_stands_in = true}},
};

bool AddDimensions(const UnaryTile& tile, GeneratedArguments& arguments) {
  const OperandGeometry &input = tile.input, &output = tile.output;
  arguments.Add(kOutput.buffer, tile.output_memory.placed());
  arguments.Add(kInput.buffer, tile.input_memory.placed());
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
  return true;
}

constexpr UnaryTable kTable{.variants = kVariants, .add_arguments = AddDimensions};

}  // namespace

class Floor : public UnaryOperator {
 public:
  using UnaryOperator::UnaryOperator;
  static constexpr char kName[] = "[Halide] Floor";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return HasOperandsOf(kTypes, check) && check.InputDimensions(0) && check.OutputDimensions(0) &&
           check.SameShape(0, 0);
  }

 private:
  const UnaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<Floor> registry(BuiltinOperator::FLOOR);

}  // namespace brivon::zelk::ops
