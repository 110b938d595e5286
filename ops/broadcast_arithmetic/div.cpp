// The quotient of two tensors.
#include "engines/binary_operator.h"
#include "framework/registration.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Float16};

constexpr char kKernel[] = "_kernel_output_s0__0_bx___block_id_xda39a3ee5e6b4b0d3255";
constexpr BinaryVariant kVariants[] = {
    Broadcasting(TensorDataType::Float16, kKernel, "div_true", {.names = {"_t23__0", "_t18"}}),
    {TensorDataType::Float16,
     false,
     {.name = kKernel, .tag = "div_false", .only_in_l1 = true, .empty_kernel_stands_in = true},
     {.names = {"_t33__0", "_t20"}}},
};

constexpr BinaryTable kTable = Checked({
    .input_types = kTypes,
    .variants = kVariants,
    .tile = {.cuts_every_axis = true},
});

}  // namespace

class Div : public BinaryOperator {
 public:
  using BinaryOperator::BinaryOperator;
  static constexpr char kName[] = "[Halide] Div";

  static bool IsSupported(SupportCheck& rules, const ZelkOpInfo_V2_0&) {
    BinarySupportCheck check(rules);
    return check.OperandCounts() && check.Ranks() && check.Types(kTypes, kTypes) &&
           check.Dimensions() && check.Shapes() && check.ShapesMeet();
  }

 private:
  const BinaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<Div> registry(BuiltinOperator::DIV);

}  // namespace brivon::zelk::ops
