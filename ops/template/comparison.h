// What Greater and Less have in common: all but their names.
#pragma once

#include "ops/template/elementwise_template.h"

namespace brivon::zelk::ops {

class Comparison : public ElementwiseTemplate {
 protected:
  Comparison(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const char* name,
             const char* kernel_name, SupportFunction is_supported);

  static bool IsSupported(const char* name, const ZelkOpInfo_V2_0& info, std::string& reason);

 private:
  void CustomInitialize() override;
  std::string ProgramVariant() const override;
  void AddExtraFlags(const MappedTile& tile, std::string& buildOptions) const override;
  void SetExtraArgs(const MappedTile& tile, RequiredArgs& args) const override;

  const char* name_;
};

}  // namespace brivon::zelk::ops
