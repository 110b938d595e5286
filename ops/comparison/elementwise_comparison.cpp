#include "ops/comparison/elementwise_comparison.h"

#include "engines/binary_support_check.h"
#include "engines/rescaling.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kInputTypes{TensorDataType::Bool,    TensorDataType::Int8,
                              TensorDataType::Int32,   TensorDataType::UInt8,
                              TensorDataType::Float16, TensorDataType::Float32,
                              TensorDataType::Bfloat16};

// Otherwise stored values compare like the real ones.
bool IsRequantised(const ZelkOpInfo_V2_0& info) {
  return kQuantised8Bit.Has(info.inputs[0].type) && !StoreAlike(info.inputs[0], info.inputs[1]);
}

}  // namespace

bool Comparison::IsSupported(SupportCheck& rules, const ZelkOpInfo_V2_0& info) {
  BinarySupportCheck check(rules);
  return check.OperandCounts() && check.Ranks() &&
         check.Types(kInputTypes, TypeSet(TensorDataType::Bool)) &&
         check.RequireQuietly(info.inputs[0].type == info.inputs[1].type,
                              "Only support using the same type inputs") &&
         check.Dimensions() && check.BroadcastRule() &&
         check.RequireQuietly(HasOneScaleAndZeroPoint(info.inputs[0]) &&
                                  HasOneScaleAndZeroPoint(info.inputs[1]) &&
                                  HasOneScaleAndZeroPoint(info.outputs[0]),
                              "Not support per channel quant") &&
         check.RequireQuietly(
             kQuantised8Bit.Has(info.inputs[0].type) || StoreAlike(info.inputs[0], info.inputs[1]),
             "Only support int8/ uint8 requant") &&
         (!IsRequantised(info) || check.InputZeroPointsFitNegated()) && check.NoScaleIsNegative();
}

void Comparison::CustomInitialize() {
  log("", {{kind().log_name, [&] { return TextOf("::CustomInitialize: opinfo=", op_info); }}});
}

std::string Comparison::ProgramVariant() const {
  return TensorTypeToProgramWord(op_info.inputs[0].type) +
         (IsRequantised(op_info) ? "_requant" : "");
}

void Comparison::AddExtraFlags(const MappedTile& tile, std::string& buildOptions) const {
  const TensorDataType type = op_info.inputs[0].type;
  if (type == TensorDataType::Bool) {
    buildOptions += " -DBOOLEAN_INPUT -DSIMD_NUM=4" + WidePointerOptions(tile, "_QUAT_PTR", "int") +
                    " -DSRC1_QUAT_TYPE=uchar4 -DSRC2_QUAT_TYPE=uchar4 -DDST_QUAT_TYPE=uchar4"
                    " -DAS_SRC1_QUAT_TYPE=as_uchar4 -DAS_SRC2_QUAT_TYPE=as_uchar4"
                    " -DAS_DST_QUAT_PTR_TYPE=as_int";
  }
  if (type == TensorDataType::Bfloat16) buildOptions += " -DBF16_INPUT";
  if (IsRequantised(op_info)) buildOptions += " -DREQUANT_MODE ";
}

void Comparison::SetExtraArgs(const MappedTile&, ArgumentList& args) const {
  if (IsRequantised(op_info)) AddInputRescalings(op_info, args);
}

}  // namespace brivon::zelk::ops
