// The whole number nearest to each element.
#include "framework/description.h"
#include "framework/registration.h"
#include "ops/rounding/row_operator.h"

namespace brivon::zelk::ops {

class ROUND : public DynamicRowOperator {
 public:
  using DynamicRowOperator::DynamicRowOperator;
  static constexpr char kName[] = "[Halide] ROUND";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (IsDynamic(info)) return HasDynamicOperands(check);
    return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) &&
           check.OutputRank(0) && check.InputType(0, kFloats) && check.OutputType(0, kFloats) &&
           check.InputDimensions(0) && check.OutputDimensions(0) && check.SameType(0, 0);
  }

 private:
  GeneratedKernel KernelFor(bool is_half) const override {
    return RowKernel(is_half ? "round_f16" : "round_float32");
  }
};

static const ZelkOpRegistry<ROUND> custom_registry("ROUND");
static const ZelkOpRegistry<ROUND> registry(BuiltinOperator::ROUND);

}  // namespace brivon::zelk::ops
