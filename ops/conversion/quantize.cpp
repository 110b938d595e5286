// Turns floats into quantised integers.
#include <string_view>

#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "ops/conversion/quantised_conversion.h"

namespace brivon::zelk::ops {

// Supplies the parts that depend on direction: which side is floating, and where the shared scale
// and zero point are found.
class Quantize : public QuantisedConversion {
 public:
  using QuantisedConversion::QuantisedConversion;
  static constexpr char kName[] = "vlxapi_tile_quantize";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return QuantisedConversion::IsSupported(check, kFloats, kQuantisedIntegers,
                                            "Float16 input cannot support casting to Int16/UInt16");
  }

 private:
  // The suffix is added to the base's variant. LoggedProgram tests for the same words, so the two
  // texts have to change together.
  std::string ProgramVariant() const override {
    return QuantisedConversion::ProgramVariant() + "_high_precision";
  }

  void AddExtraFlags(const MappedTile& tile, std::string& buildOptions) const override {
    // The base's flags stay in front, and the pair of type words follows with the input's word
    // first.
    QuantisedConversion::AddExtraFlags(tile, buildOptions);
    buildOptions += " -DTYPE_" + TypeOptionWord(op_info.inputs[0].type) + "_TO_" +
                    TypeOptionWord(op_info.outputs[0].type);
  }

  JoinedText LoggedProgram(std::string_view program) const override {
    const bool has_no_blank = program.ends_with("_f16i8_high_precision_dram");  // as logs have it
    return {has_no_blank ? "" : " ", program};
  }

  // The integers are on the output side here, so both values come from the output, the scale
  // before the zero point.
  void AddSharedValues(ArgumentList& args) const override {
    args.Add("f_dst_scale", FirstScale(op_info.outputs[0]));
    args.Add("i_dst_zero_point", FirstZeroPoint(op_info.outputs[0]));
  }
};

static const ZelkOpRegistry<Quantize> registry(BuiltinOperator::QUANTIZE);

}  // namespace brivon::zelk::ops
