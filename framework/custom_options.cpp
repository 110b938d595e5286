/*
 * Takes over an operator's option text when it is created, parses it as JSON for custom operators,
 * and looks up typed values in the result. Failures turn into null options or a false answer, so
 * callers can ask for a key without checking first whether there were options.
 */
#include "framework/custom_options.h"

#include "framework/description.h"
#include "framework/log.h"

namespace brivon::zelk::ops {
namespace {

constexpr int32_t kFirstOwnOpcode = 20000;

// No builtin operator reads a text: what a host leaves there needn't even end.
bool MayReadText(const ZelkOpInfo_V2_0& info) {
  return info.opcode == kCustomOpcode || info.opcode >= kFirstOwnOpcode;
}

}  // namespace

// The text is copied only after MayReadText agrees, because building a string from the pointer
// reads up to a terminator.
CustomOptions::CustomOptions(const ZelkOpInfo_V2_0& info)
    : given_text(info.custom_option),
      text(HasOptionText(info) && MayReadText(info) ? info.custom_option : ""),
      json(info.opcode == kCustomOpcode ? ParseCustomOptions(info) : nullptr) {}

nlohmann::json ParseCustomOptions(const ZelkOpInfo_V2_0& info) {
  if (!HasOptionText(info)) return nullptr;
  // The last argument turns exceptions off: malformed text comes back as a discarded value.
  nlohmann::json options = nlohmann::json::parse(info.custom_option, nullptr, false);
  if (options.is_discarded()) {
    ZELK_LOG(ERROR) << "Custom options of " << info.custom_opname
                    << " are not well-formed JSON and are ignored";
    return nullptr;
  }
  return options;
}

bool GetCustOpt(const nlohmann::json& options, const std::string& key, int& value) {
  const auto member = options.find(key);
  // Null options have no members, so find gives end() and the caller's value keeps its default.
  if (member == options.end() || !member->is_number_integer()) return false;
  value = member->get<int>();
  return true;
}

bool GetCustOpt(const nlohmann::json& options, const std::string& key, float& value) {
  const auto member = options.find(key);
  if (member == options.end() || !member->is_number()) return false;
  value = member->get<float>();
  return true;
}

bool GetCustOpt(const nlohmann::json& options, const std::string& key, bool& value) {
  const auto member = options.find(key);
  if (member == options.end() || !member->is_boolean()) return false;
  value = member->get<bool>();
  return true;
}

}  // namespace brivon::zelk::ops
