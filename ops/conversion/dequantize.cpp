// Turns quantised integers back into floats.
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "ops/conversion/quantised_conversion.h"

namespace brivon::zelk::ops {

class Dequantize : public QuantisedConversion {
 public:
  Dequantize(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : QuantisedConversion(info, std::move(delegate), "vlxapi_tile_dequantize", IsSupported,
                            {"i_src_zero_point_vector", "f_src_scale_vector"}) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    return QuantisedConversion::IsSupported(info, reason, kQuantisedIntegers, kFloats,
                                            "Int16/UInt16 input cannot support casting to Float16");
  }

 private:
  void AddSharedValues(RequiredArgs& args) const override {
    args.Add("i_src_zero_point", FirstZeroPoint(op_info.inputs[0]));
    args.Add("f_src_scale", FirstScale(op_info.inputs[0]));
  }
};

static const ZelkOpRegistry<Dequantize> registration(BuiltinOperator::DEQUANTIZE);

}  // namespace brivon::zelk::ops
