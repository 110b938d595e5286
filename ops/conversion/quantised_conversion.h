// What Quantize and Dequantize have in common: one turns floats into quantised integers, the other
// turns them back. The integers share one scale and zero point, or each channel has its own.
#pragma once

#include "engines/elementwise_template.h"
#include "framework/data_type.h"

namespace brivon::zelk::ops {

inline constexpr TypeSet kQuantisedIntegers{TensorDataType::Int8, TensorDataType::Int16,
                                            TensorDataType::UInt8, TensorDataType::UInt16};

class QuantisedConversion : public ElementwiseTemplate {
 public:
  using ElementwiseTemplate::ElementwiseTemplate;

 protected:
  // The last text is the reason against Float16 together with 16-bit integers.
  static bool IsSupported(SupportCheck& check, TypeSet input_types, TypeSet output_types,
                          const char* no_program_for_types);

  std::string ProgramVariant() const override;
  void AddExtraFlags(const MappedTile& tile, std::string& buildOptions) const override;
  JoinedText LoggedProgram(std::string_view program) const override { return {" ", program}; }

 private:
  // The one scale and zero point, in the kernel's order.
  virtual void AddSharedValues(ArgumentList& args) const = 0;

  void CustomInitialize() override;
  void SetExtraArgs(const MappedTile& tile, ArgumentList& args) const override;

  bool is_per_channel() const;
};

}  // namespace brivon::zelk::ops
