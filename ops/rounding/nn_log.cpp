// The natural logarithm of each element.
#include "framework/description.h"
#include "framework/registration.h"
#include "ops/rounding/unary_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr UnaryVariant kVariants[] = {
    {TensorDataType::Float16, RowKernel("log_f16")},
    {TensorDataType::Float32, RowKernel("log_float32")},
};

constexpr UnaryTable kTable = RowTable(kVariants);

}  // namespace

class NnLog : public DynamicUnaryOperator {
 public:
  using DynamicUnaryOperator::DynamicUnaryOperator;
  static constexpr char kName[] = "[Halide] nn_Log";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (IsDynamic(info)) return HasDynamicOperands(check);
    return HasOperandsOf(kFloats, check) && check.SameType(0, 0) && check.InputDimensions(0) &&
           check.OutputDimensions(0) && check.SameShape(0, 0);
  }

 private:
  const UnaryTable& table() const override { return kTable; }
};

static const ZelkOpRegistry<NnLog> custom_registry("nn_Log");
static const ZelkOpRegistry<NnLog> registry(BuiltinOperator::LOG);

}  // namespace brivon::zelk::ops
