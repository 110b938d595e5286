// The natural logarithm of each element.
#include "framework/description.h"
#include "framework/registration.h"
#include "ops/rounding/row_operator.h"

namespace brivon::zelk::ops {

class NnLog : public DynamicRowOperator {
 public:
  using DynamicRowOperator::DynamicRowOperator;
  static constexpr char kName[] = "[Halide] nn_Log";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return IsDynamic(info) ? HasDynamicOperands(check) : check.KeepsShapeAndType(kFloats);
  }

 private:
  GeneratedKernel KernelFor(bool is_half) const override {
    return RowKernel(is_half ? "log_f16" : "log_float32");
  }
};

static const ZelkOpRegistry<NnLog> custom_registry("nn_Log");
static const ZelkOpRegistry<NnLog> registry(BuiltinOperator::LOG);

}  // namespace brivon::zelk::ops
