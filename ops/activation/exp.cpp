// The exponential function, element by element.
#include "engines/elementwise_template.h"
#include "framework/registration.h"

namespace brivon::zelk::ops {

// Computes the exponential of floating-point tensors whose output keeps the input's shape and
// type. ElementwiseTemplate brings the rest of the operator; this class adds the support check and
// the program variant, the type word written twice.
class EXP : public ElementwiseTemplate {
 public:
  using ElementwiseTemplate::ElementwiseTemplate;
  static constexpr char kName[] = "vlxapi_tile_exp";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return check.KeepsShapeAndType(kFloats);
  }

 private:
  std::string ProgramVariant() const override {
    const std::string type = TensorTypeToProgramWord(op_info.inputs[0].type);
    return type + type;
  }
};

static const ZelkOpRegistry<EXP> registry(BuiltinOperator::EXP);

}  // namespace brivon::zelk::ops
