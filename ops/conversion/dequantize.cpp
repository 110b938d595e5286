// Turns quantised integers back into floats.
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "ops/conversion/quantised_conversion.h"

namespace brivon::zelk::ops {

class Dequantize : public QuantisedConversion {
 public:
  using QuantisedConversion::QuantisedConversion;
  static constexpr char kName[] = "vlxapi_tile_dequantize";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return QuantisedConversion::IsSupported(check, kQuantisedIntegers, kFloats,
                                            "Int16/UInt16 input cannot support casting to Float16");
  }

 private:
  void AddSharedValues(ArgumentList& args) const override {
    args.Add("i_src_zero_point", FirstZeroPoint(op_info.inputs[0]));
    args.Add("f_src_scale", FirstScale(op_info.inputs[0]));
  }
};

static const ZelkOpRegistry<Dequantize> registry(BuiltinOperator::DEQUANTIZE);

}  // namespace brivon::zelk::ops
