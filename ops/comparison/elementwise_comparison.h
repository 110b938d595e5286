// What Greater and Less have in common: all but their names.
#pragma once

#include "engines/elementwise_template.h"

namespace brivon::zelk::ops {

class Comparison : public ElementwiseTemplate {
 public:
  using ElementwiseTemplate::ElementwiseTemplate;
  static constexpr bool kLogsActivationQuestion = true;
  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info);

 private:
  void CustomInitialize() override;
  std::string ProgramVariant() const override;
  void AddExtraFlags(const MappedTile& tile, std::string& buildOptions) const override;
  void SetExtraArgs(const MappedTile& tile, ArgumentList& args) const override;
};

}  // namespace brivon::zelk::ops
