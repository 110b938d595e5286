// The smallest whole number that is no smaller than each element.
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16,
     RowKernel("ceil_f16",
               "[Halide] _kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255"
               "::GenKernels: Unsuppported build combination! Run empty kernel!")},
    {TensorDataType::Float32,
     RowKernel("ceil_float32",
               "[Halide] _kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255"
               "::GenKernels: Unsupported build combination!Run empty kernel!")},
};

constexpr UnaryTable kTable = RowTable(kVariants);

}  // namespace

class CEIL : public UnaryOperator {
 public:
  using UnaryOperator::UnaryOperator;
  static constexpr char kName[] = "[Halide] CEIL";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return HasOperandsOf(kFloats, check) && check.SameType(0, 0) && check.InputDimensions(0) &&
           check.OutputDimensions(0) && check.SameShape(0, 0);
  }

 private:
  const UnaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<CEIL> custom_registry("CEIL");
static const ZelkOpRegistry<CEIL> registry(BuiltinOperator::CEIL);

}  // namespace brivon::zelk::ops
