#include "framework/registration.h"
#include "ops/template/comparison.h"

namespace brivon::zelk::ops {

class Less : public Comparison {
 public:
  Less(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : Comparison(info, std::move(delegate), "Less", "vlxapi_tile_less", IsSupported) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    return Comparison::IsSupported("Less", info, reason);
  }
  static bool IsActivationSupported(ActivationFunctionType) {
    ZELK_LOG(DEBUG) << "[Halide] Less::IsActivationSupported:";
    return false;
  }
};

static const ZelkOpRegistry<Less> registration(BuiltinOperator::LESS);

}  // namespace brivon::zelk::ops
