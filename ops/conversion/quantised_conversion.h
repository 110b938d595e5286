// What Quantize and Dequantize have in common: one turns floats into quantised integers, the other
// turns them back. The integers share one scale and zero point, or each channel has its own.
#pragma once

#include "framework/data_type.h"
#include "ops/template/elementwise_template.h"

namespace brivon::zelk::ops {

inline constexpr TypeSet kQuantisedIntegers{TensorDataType::Int8, TensorDataType::Int16,
                                            TensorDataType::UInt8, TensorDataType::UInt16};

class QuantisedConversion : public ElementwiseTemplate {
 protected:
  // By these names the host knows the values of the channels.
  struct ConstantNames {
    const char* zero_points;
    const char* scales;
  };

  QuantisedConversion(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                      const char* kernel_name, SupportFunction is_supported,
                      const ConstantNames& constant_names);

  // The last text is the reason against Float16 together with 16-bit integers.
  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason, TypeSet input_types,
                          TypeSet output_types, const char* no_program_for_types);

  std::string ProgramVariant() const override;
  void AddExtraFlags(const MappedTile& tile, std::string& buildOptions) const override;

 private:
  // The one scale and zero point, in the kernel's order.
  virtual void AddSharedValues(RequiredArgs& args) const = 0;

  void CustomInitialize() override;
  size_t ConstantCount() const override { return is_per_channel() ? 2 : 0; }
  void SetExtraArgs(const MappedTile& tile, RequiredArgs& args) const override;

  bool is_per_channel() const;

  const ConstantNames constant_names_;
};

}  // namespace brivon::zelk::ops
