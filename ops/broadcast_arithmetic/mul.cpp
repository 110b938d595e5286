// Multiplication, element by element.
#include "engines/binary_support_check.h"
#include "engines/elementwise_template.h"
#include "engines/rescaling.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"

namespace brivon::zelk::ops {
namespace {

double OutputMultiplier(const ZelkOpInfo_V2_0& info) {
  const float input_scale = FirstScale(info.inputs[0]) * FirstScale(info.inputs[1]);
  return double{input_scale} / FirstScale(info.outputs[0]);
}

bool CheckQuantisation(BinarySupportCheck& check) {
  const ZelkOpInfo_V2_0& info = check.info();
  if (!kQuantised8Bit.Has(info.outputs[0].type)) {
    return check.RequireQuietly(
        HasQuantisation(info.inputs[0]) && HasQuantisation(info.inputs[1]) &&
            HasQuantisation(info.outputs[0]) && HasIdentityQuantisation(info),
        "[VLX NN] Mul::IsSupported: Only kUInt8/kInt8 support requant");
  }
  const double multiplier = OutputMultiplier(info);
  return check.EightBitOperandsAreQuantised() &&
         check.RequireQuietly(
             HasIdentityQuantisation(info) || (multiplier > 0.0 && multiplier < 1.0),
             "[VLX NN] Mul::IsSupported: src2_scale * input2_scale / dst_scale "
             "must be > 0.0 and < 1.0") &&
         check.SingleQuantisationOfFactors() && check.InputZeroPointFits<int16_t>(0) &&
         check.InputZeroPointFits<int16_t>(1) && check.OutputZeroPointFitsByte(0) &&
         check.NoScaleIsNegative();
}

}  // namespace

class Mul : public ElementwiseTemplate {
 public:
  using ElementwiseTemplate::ElementwiseTemplate;
  static constexpr char kName[] = "vlxapi_tile_mul";

  static bool IsSupported(SupportCheck& rules, const ZelkOpInfo_V2_0&) {
    BinarySupportCheck check(rules);
    return check.OperandCounts() && check.Ranks() && check.Types(kNumbers, kNumbers) &&
           check.OneType() && check.Dimensions() && check.BroadcastRule() &&
           CheckQuantisation(check);
  }

 private:
  std::string ProgramVariant() const override {
    return TensorTypeToProgramWord(op_info.inputs[0].type) +
           (HasIdentityQuantisation(op_info) ? "" : "_requant");
  }

  void AddExtraFlags(const MappedTile& tile, std::string& buildOptions) const override {
    const TensorDataType type = op_info.inputs[0].type;
    const bool is_identity = HasIdentityQuantisation(op_info);
    buildOptions += (is_identity ? " -DDST_" : " -DREQUANT_MODE -DDST_") + TypeOptionWord(type);
    if (is_identity && kQuantised8Bit.Has(type)) {
      const char* pair = type == TensorDataType::Int8 ? "short" : "ushort";
      buildOptions += " -DSIMD_NUM=2" + WidePointerOptions(tile, "_DUAL_PTR", pair);
    }
  }

  void SetExtraArgs(const MappedTile&, ArgumentList& args) const override {
    if (HasIdentityQuantisation(op_info)) return;
    const Rescaling output(FirstZeroPoint(op_info.outputs[0]), OutputMultiplier(op_info));
    args.Add("dst_multiplier", output.multiplier);
    args.Add("dst_shift", static_cast<uint8_t>(output.right_shift));
    args.Add("dst_offset", static_cast<int8_t>(output.offset));
    args.Add("src1_offset", static_cast<int16_t>(FirstZeroPoint(op_info.inputs[0])));
    args.Add("src2_offset", static_cast<int16_t>(FirstZeroPoint(op_info.inputs[1])));
  }
};

static const ZelkOpRegistry<Mul> registry(BuiltinOperator::MUL);

}  // namespace brivon::zelk::ops
