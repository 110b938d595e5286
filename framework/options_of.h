// The builtin options of an operator description as the class that an operator expects.
#pragma once

#include "zelk/builtin_options.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

// Null when the description has no options or those of another class.
template <class Options>
const Options* OptionsOf(const ZelkOpInfo_V2_0& info) {
  return info.option != nullptr && info.option->mOptionsType == Options::kOptionsType
             ? static_cast<const Options*>(info.option)
             : nullptr;
}

}  // namespace brivon::zelk::ops
