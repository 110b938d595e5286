#include "framework/registration.h"
#include "ops/template/comparison.h"

namespace brivon::zelk::ops {

class Greater : public Comparison {
 public:
  Greater(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : Comparison(info, std::move(delegate), "Greater", "vlxapi_tile_greater", IsSupported) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    return Comparison::IsSupported("Greater", info, reason);
  }
  static bool IsActivationSupported(ActivationFunctionType) {
    ZELK_LOG(DEBUG) << "[Halide] Greater::IsActivationSupported:";
    return false;
  }
};

static const ZelkOpRegistry<Greater> registration(BuiltinOperator::GREATER);

}  // namespace brivon::zelk::ops
