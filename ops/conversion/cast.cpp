// Converts the stored values of a tensor to another element type; quantisation plays no part.
#include "engines/elementwise_template.h"
#include "framework/option_text.h"
#include "framework/registration.h"

namespace brivon::zelk::ops {

class Cast : public ElementwiseTemplate {
 public:
  using ElementwiseTemplate::ElementwiseTemplate;
  static constexpr char kName[] = "vlxapi_tile_cast";
  static constexpr char kLogName[] = "Cast";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    constexpr TypeSet kOutputTypes{TensorDataType::Bool,    TensorDataType::Int8,
                                   TensorDataType::Int16,   TensorDataType::Int32,
                                   TensorDataType::UInt8,   TensorDataType::UInt16,
                                   TensorDataType::UInt32,  TensorDataType::Float16,
                                   TensorDataType::Float32, TensorDataType::Bfloat16};
    return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) &&
           check.OutputRank(0) && check.InputType(0, kBoolsAndNumbers) &&
           check.OutputType(0, kOutputTypes) && check.InputDimensions(0) &&
           check.OutputDimensions(0) && check.SameShape(0, 0);
  }

 private:
  std::string ProgramVariant() const override {
    const TensorDataType from = op_info.inputs[0].type, to = op_info.outputs[0].type;
    return TensorTypeToProgramWord(from) + (from == to ? "" : TensorTypeToProgramWord(to));
  }

  JoinedText LoggedProgram(std::string_view program) const override { return {" ", program}; }

  void AddExtraFlags(const MappedTile&, std::string& buildOptions) const override {
    const TensorDataType from = op_info.inputs[0].type, to = op_info.outputs[0].type;
    if (to == TensorDataType::Bfloat16) {
      buildOptions += " -DTO_BF16 ";
    } else if (from == to) {
      buildOptions += " -DSAME_TYPE ";
    } else {
      buildOptions += " -D" + TypeOptionWord(from) + "_TO_" + TypeOptionWord(to) + " ";
    }
  }
};

static const ZelkOpRegistry<Cast> registry(BuiltinOperator::CAST);

}  // namespace brivon::zelk::ops
