#include "ops/conversion/quantised_conversion.h"

#include <algorithm>

#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/support_check.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

const Tensor_V2_0& QuantisedTensor(const ZelkOpInfo_V2_0& info) {
  return kQuantisedIntegers.Has(info.inputs[0].type) ? info.inputs[0] : info.outputs[0];
}

bool CheckQuantisation(const Tensor_V2_0& tensor, SupportCheck& check) {
  const QuantParams_V2_0& quantisation = tensor.quant_params;
  if (!quantisation.per_channel_quant && HasOneScaleAndZeroPoint(tensor)) return true;
  const size_t channels = tensor.shape.dims.back();
  return check.RequireQuietly(
             quantisation.zero_point.size() == channels || quantisation.scale.size() == channels,
             "size of zero points and scales in Per-channel dequantization"
             "must be same size as lenth of channel") &&
         check.Require(!quantisation.scale.empty(), "The quantised tensor has no scale");
}

}  // namespace

bool QuantisedConversion::IsSupported(SupportCheck& check, TypeSet input_types,
                                      TypeSet output_types, const char* no_program_for_types) {
  const auto is_16bit = [](const Tensor_V2_0& tensor) { return ElementSize(tensor.type) == 2; };
  const ZelkOpInfo_V2_0& info = check.info();
  return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) && check.OutputRank(0) &&
         check.InputType(0, input_types) && check.OutputType(0, output_types) &&
         check.RequireQuietly(!is_16bit(info.inputs[0]) || !is_16bit(info.outputs[0]),
                              no_program_for_types) &&
         check.InputDimensions(0) && check.OutputDimensions(0) && check.SameShape(0, 0) &&
         CheckQuantisation(QuantisedTensor(info), check);
}

bool QuantisedConversion::is_per_channel() const {
  return !HasOneScaleAndZeroPoint(QuantisedTensor(op_info));
}

void QuantisedConversion::CustomInitialize() {
  if (!is_per_channel()) return;
  log("<opname>::CustomInitialize: ", {{"", op_info}});
  QuantParams_V2_0 quantisation = QuantisedTensor(op_info).quant_params;
  if (quantisation.zero_point.empty()) quantisation.zero_point = {0};
  // A kernel reads 64 neighbouring channels at once, and goes on with the first after the last.
  const size_t count = std::max(quantisation.zero_point.size(), quantisation.scale.size()) + 63;
  const auto add_repeated = [&](const char* name, const auto& values) {
    auto repeated = values;
    for (size_t i = values.size(); i < count; ++i) repeated.push_back(values[i % values.size()]);
    AddConstant(name, repeated.data(), count * sizeof repeated[0]);
  };
  const bool is_source = kQuantisedIntegers.Has(op_info.inputs[0].type);
  add_repeated(is_source ? "i_src_zero_point_vector" : "i_dst_zero_point_vector",
               quantisation.zero_point);
  add_repeated(is_source ? "f_src_scale_vector" : "f_dst_scale_vector", quantisation.scale);
}

std::string QuantisedConversion::ProgramVariant() const {
  return (is_per_channel() ? "per_channel_" : "") +
         TensorTypeToProgramWord(op_info.inputs[0].type) +
         TensorTypeToProgramWord(op_info.outputs[0].type);
}

void QuantisedConversion::AddExtraFlags(const MappedTile& tile, std::string& buildOptions) const {
  if (!is_per_channel()) return;
  const MemoryType zero_points = tile.constants[0].kind(), scales = tile.constants[1].kind();
  buildOptions += " -DIS_PER_CHANNEL" + AddressSpaceOption("I_ZERO_POINT_VECTOR", zero_points) +
                  AddressSpaceOption("F_SCALE_VECTOR", scales) +
                  UniPointerOption("ZERO_POINT_VECTOR_PTR", zero_points, "int") +
                  UniPointerOption("SCALE_VECTOR_PTR", scales, "float");
}

void QuantisedConversion::SetExtraArgs(const MappedTile& tile, ArgumentList& args) const {
  if (!is_per_channel()) return AddSharedValues(args);
  args.Add("ZeroPointVectorMemObj", tile.constants[0].general());
  args.Add("ScaleVectorMemObj", tile.constants[1].general());
  args.Add("ui_offset", LinearOffset(tile.job.inputs[0]));
}

}  // namespace brivon::zelk::ops
