// The whole number nearest to each element.
#include "framework/description.h"
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16, RowKernel("round_f16")},
    {TensorDataType::Float32, RowKernel("round_float32")},
};

constexpr UnaryTable kTable = RowTable(kVariants);

}  // namespace

class ROUND : public DynamicUnaryOperator {
 public:
  using DynamicUnaryOperator::DynamicUnaryOperator;
  static constexpr char kName[] = "[Halide] ROUND";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (IsDynamic(info)) return HasDynamicOperands(check);
    return HasOperandsOf(kFloats, check) && check.InputDimensions(0) && check.OutputDimensions(0) &&
           check.SameType(0, 0);
  }

 private:
  const UnaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<ROUND> custom_registry("ROUND");
static const ZelkOpRegistry<ROUND> registry(BuiltinOperator::ROUND);

}  // namespace brivon::zelk::ops
