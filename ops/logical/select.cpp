// Chooses between inputs 0 and 1 by input 2, element by element.
#include "engines/elementwise_template.h"
#include "engines/rescaling.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"

namespace brivon::zelk::ops {
namespace {

// Whether a chosen 8-bit value can't be stored as it is.
bool IsRequantised(const ZelkOpInfo_V2_0& info) {
  // One input stored unlike the output is enough, even if the other matches, because either may be
  // chosen for an element. Types other than the 8-bit ones give false whatever their scales.
  return kQuantised8Bit.Has(info.inputs[0].type) && !(StoreAlike(info.inputs[0], info.outputs[0]) &&
                                                      StoreAlike(info.inputs[1], info.outputs[0]));
}

bool CheckQuantisation(const ZelkOpInfo_V2_0& info, SupportCheck& check) {
  // Types that aren't 8-bit have no path for rescaling, so they must carry no quantisation, and
  // the checks further down don't concern them.
  if (!kQuantised8Bit.Has(info.outputs[0].type)) {
    return check.RequireQuietly(HasIdentityQuantisation(info),
                                "[VLX NN] SELECT::IsSupported: Only kUInt8/kInt8 support requant");
  }
  const double multiplier = RealMultipliers(info).output;
  // Both ends are excluded: 0.5 passes, 1.0 doesn't. The zero points of the inputs are tested just
  // for requantised ops, since SetExtraArgs passes rescalings in that case alone.
  return check.RequireQuietly(multiplier > 0.0 && multiplier < 1.0,
                              "real_dst_multiplier must be > 0.0 and < 1.0") &&
         check.RequireQuietly(info.inputs[0].quant_params.scale.size() == 1 &&
                                  info.inputs[1].quant_params.scale.size() == 1 &&
                                  info.outputs[0].quant_params.scale.size() == 1,
                              "Only support single scale for src and dst requant") &&
         (!IsRequantised(info) || check.InputZeroPointsFitNegated()) && check.NoScaleIsNegative();
}

}  // namespace

class Select : public ElementwiseTemplate {
 public:
  using ElementwiseTemplate::ElementwiseTemplate;
  static constexpr char kName[] = "vlxapi_tile_select";
  static constexpr char kLogName[] = "[Halide] Select";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // The counts come first so that the later checks can index three inputs. Both values must have
    // the output's type, which lets the methods below look at input 0 alone; the condition may
    // have a type of its own.
    return check.InputCount(3) && check.OutputCount(1) && check.InputRank(0) &&
           check.InputRank(1) && check.InputRank(2) && check.OutputRank(0) &&
           check.InputType(0, kNumbers) && check.InputType(1, kNumbers) &&
           check.InputType(2, kBoolsAndNumbers) && check.OutputType(0, kNumbers) &&
           check.SameType(0, 0) && check.SameType(1, 0) && check.InputDimensions(0) &&
           check.InputDimensions(1) && check.InputDimensions(2) && check.OutputDimensions(0) &&
           check.BroadcastRule() && CheckQuantisation(info, check);
  }

 private:
  // The condition's type is added when it differs from that of the values, so Int8 values chosen
  // by an Int8 condition give one word and by a Bool condition two. The suffix follows the same
  // test as SetExtraArgs, and must, because the requantising programs expect the extra arguments.
  std::string ProgramVariant() const override {
    const TensorDataType value = op_info.inputs[0].type, condition = op_info.inputs[2].type;
    return TensorTypeToProgramWord(value) +
           (condition == value ? "" : TensorTypeToProgramWord(condition)) +
           (IsRequantised(op_info) ? "_requant" : "");
  }

  void AddExtraFlags(const MappedTile&, std::string& buildOptions) const override {
    const TensorDataType value = op_info.inputs[0].type, condition = op_info.inputs[2].type;
    if (!HasIdentityQuantisation(op_info)) buildOptions += " -DREQUANT_MODE";
    if (kQuantised8Bit.Has(value)) {
      buildOptions += " -DDST_" + TypeOptionWord(value);
    } else {
      // This goes to the log and stops nothing: such a type goes on without a DST_ option.
      log("<opname>::AddExtraFlags: ", {"Not support output type"});
    }
    if (kFloats.Has(condition)) buildOptions += " -DFLOAT_COND ";
  }

  void SetExtraArgs(const MappedTile&, ArgumentList& args) const override {
    // Matches the "_requant" suffix of ProgramVariant; without it the program gets no rescaling
    // arguments.
    if (!IsRequantised(op_info)) return;
    // The inputs' rescalings go in before the output's, and the order has to stay as the kernel
    // takes it.
    AddInputRescalings(op_info, args);
    const Rescaling output = RescaleOutput(op_info);
    args.Add({{"dst_offset_32", output.offset},
              {"dst_multiplier_32", output.multiplier},
              {"(uint8_t)dst_shift_32", static_cast<uint8_t>(output.right_shift)}});
  }
};

// Two builtin operators and a custom name share this class, so a change to its rules or its order
// of inputs affects all three.
static const ZelkOpRegistry<Select> registry(BuiltinOperator::SELECT);
static const ZelkOpRegistry<Select> registry_v2(BuiltinOperator::SELECT_V2);
static const ZelkOpRegistry<Select> custom_registry("VLXEXT_SELECTV2");

}  // namespace brivon::zelk::ops
