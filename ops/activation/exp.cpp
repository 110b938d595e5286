// The exponential function, element by element.
#include "engines/elementwise_template.h"
#include "framework/registration.h"

namespace brivon::zelk::ops {

class EXP : public ElementwiseTemplate {
 public:
  using ElementwiseTemplate::ElementwiseTemplate;
  static constexpr char kName[] = "vlxapi_tile_exp";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) &&
           check.OutputRank(0) && check.InputType(0, kFloats) && check.OutputType(0, kFloats) &&
           check.SameType(0, 0) && check.InputDimensions(0) && check.OutputDimensions(0) &&
           check.SameShape(0, 0);
  }

 private:
  std::string ProgramVariant() const override {
    const std::string type = TensorTypeToProgramWord(op_info.inputs[0].type);
    return type + type;
  }
};

static const ZelkOpRegistry<EXP> registry(BuiltinOperator::EXP);

}  // namespace brivon::zelk::ops
