// The smallest whole number that is no smaller than each element.
#include "framework/registration.h"
#include "ops/rounding/row_operator.h"

namespace brivon::zelk::ops {

class CEIL : public RowOperator {
 public:
  using RowOperator::RowOperator;
  static constexpr char kName[] = "[Halide] CEIL";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return check.KeepsShapeAndType(kFloats);
  }

 private:
  GeneratedKernel KernelFor(bool is_half) const override {
    return is_half ? RowKernel("ceil_f16",
                               "[Halide] <kernel>::GenKernels: Unsuppported build combination! "
                               "Run empty kernel!")
                   : RowKernel("ceil_float32",
                               "[Halide] <kernel>::GenKernels: Unsupported build combination!"
                               "Run empty kernel!");
  }
};

static const ZelkOpRegistry<CEIL> custom_registry("CEIL");
static const ZelkOpRegistry<CEIL> registry(BuiltinOperator::CEIL);

}  // namespace brivon::zelk::ops
