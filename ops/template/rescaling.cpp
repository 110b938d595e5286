#include "ops/template/rescaling.h"

#include "framework/quantisation.h"
#include "ops/template/binary_support_check.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {

bool HasIdentityQuantisation(const ZelkOpInfo_V2_0& info) {
  const auto is_identity = [](const Tensor_V2_0& tensor) {
    return tensor.quant_params.scale.size() <= 1 && FirstScale(tensor) == 1.0f &&
           tensor.quant_params.zero_point.size() <= 1 && FirstZeroPoint(tensor) == 0;
  };
  return is_identity(info.inputs[0]) && is_identity(info.inputs[1]) && is_identity(info.outputs[0]);
}

void AddRescaling(const RescalingNames& names, int32_t offset, double multiplier,
                  RequiredArgs& args) {
  int fixed_point = 0, right_shift = 0;
  HalideCommon::QuantizeMultiplierSmallerThanOneExp(multiplier, &fixed_point, &right_shift);
  args.Add(names.offset, offset);
  args.Add(names.multiplier, fixed_point);
  args.Add(names.shift, static_cast<uint8_t>(right_shift));
}

void AddInputRescaling(const ZelkOpInfo_V2_0& info, RequiredArgs& args) {
  const RealMultipliers real(info);
  AddRescaling({"src1_offset_32", "src1_multiplier_32", "(uint8_t)src1_shift_32"},
               -FirstZeroPoint(info.inputs[0]), real.input1, args);
  AddRescaling({"src2_offset_32", "src2_multiplier_32", "(uint8_t)src2_shift_32"},
               -FirstZeroPoint(info.inputs[1]), real.input2, args);
}

}  // namespace brivon::zelk::ops
