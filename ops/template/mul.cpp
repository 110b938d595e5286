// Multiplication, element by element.
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "ops/template/elementwise_template.h"
#include "ops/template/halide_common.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Int8,    TensorDataType::Int16,  TensorDataType::Int32,
                         TensorDataType::UInt8,   TensorDataType::UInt16, TensorDataType::UInt32,
                         TensorDataType::Float16, TensorDataType::Float32};

double OutputMultiplier(const ZelkOpInfo_V2_0& info) {
  const float input_scale = FirstScale(info.inputs[0]) * FirstScale(info.inputs[1]);
  return double{input_scale} / FirstScale(info.outputs[0]);
}

bool CheckQuantisation(const ZelkOpInfo_V2_0& info, SupportCheck& check) {
  const bool is_quantised = HasQuantisation(info.inputs[0]) && HasQuantisation(info.inputs[1]) &&
                            HasQuantisation(info.outputs[0]);
  if (!kQuantised8Bit.Has(info.outputs[0].type)) {
    return check.RequireQuietly(is_quantised && HasIdentityQuantisation(info),
                                "[VLX NN] Mul::IsSupported: Only kUInt8/kInt8 support requant");
  }
  const double multiplier = OutputMultiplier(info);
  return check.RequireQuietly(is_quantised, "An 8-bit tensor has no scale or no zero point") &&
         check.RequireQuietly(
             HasIdentityQuantisation(info) || (multiplier > 0.0 && multiplier < 1.0),
             "[VLX NN] Mul::IsSupported: src2_scale * input2_scale / dst_scale "
             "must be > 0.0 and < 1.0");
}

}  // namespace

class Mul : public ElementwiseTemplate {
 public:
  Mul(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ElementwiseTemplate(info, std::move(delegate), "vlxapi_tile_mul", IsSupported) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    reason.clear();
    SupportCheck check(info, reason);
    return check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) &&
           check.InputRank(1) && check.OutputRank(0) && check.InputType(0, kTypes) &&
           check.InputType(1, kTypes) && check.OutputType(0, kTypes) &&
           check.Require(info.inputs[0].type == info.outputs[0].type &&
                             info.inputs[1].type == info.outputs[0].type,
                         "Input data type is not equal to output data type") &&
           check.InputDimensions(0) && check.InputDimensions(1) && check.OutputDimensions(0) &&
           check.BroadcastRule() && CheckQuantisation(info, check);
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

  // The kernels take the low bits of the zero points.
  void SetExtraArgs(const MappedTile&, NamedArgs& args) const override {
    if (HasIdentityQuantisation(op_info)) return;
    int multiplier = 0, right_shift = 0;
    HalideCommon::QuantizeMultiplierSmallerThanOneExp(OutputMultiplier(op_info), &multiplier,
                                                      &right_shift);
    args.Add("dst_multiplier", multiplier);
    args.Add("dst_shift", static_cast<uint8_t>(right_shift));
    args.Add("dst_offset", static_cast<int8_t>(FirstZeroPoint(op_info.outputs[0])));
    args.Add("src1_offset", static_cast<int16_t>(FirstZeroPoint(op_info.inputs[0])));
    args.Add("src2_offset", static_cast<int16_t>(FirstZeroPoint(op_info.inputs[1])));
  }
};

static const ZelkOpRegistry<Mul> registration(18);

}  // namespace brivon::zelk::ops
