// The JSON options of custom operators.
#pragma once

#include <nlohmann/json.hpp>
#include <string>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// What the custom options of ZelkOpBase are: nlohmann::json under a name that needs no include, and
// the text, since the host's own may be gone once the operator is created.
struct CustomOptions {
  explicit CustomOptions(const ZelkOpInfo_V2_0& info);

  const char* given_text;  // may be gone
  std::string text;
  nlohmann::json json;  // null unless the operator is custom
  operator const nlohmann::json&() const { return json; }
};

// Null when the description has none, or, after an ERROR line, when its text is malformed.
nlohmann::json ParseCustomOptions(const ZelkOpInfo_V2_0& info);

// True, and the value stored, when the options hold one under the key that fits the type: an
// integer for int, any number for float, a boolean for bool. An integer counts by its low 32 bits,
// so 4294967295 is -1.
bool GetCustOpt(const nlohmann::json& options, const std::string& key, int& value);
bool GetCustOpt(const nlohmann::json& options, const std::string& key, float& value);
bool GetCustOpt(const nlohmann::json& options, const std::string& key, bool& value);

}  // namespace brivon::zelk::ops
