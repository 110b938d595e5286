#include "framework/call_log.h"

#include <algorithm>

namespace brivon::zelk::ops {

std::string Complete(std::string text, Meanings meanings) {
  for (const auto& [mark, meaning] : meanings) {
    const size_t position = text.find(mark);
    if (position != std::string::npos) text.replace(position, mark.size(), meaning);
  }
  return text;
}

void LoggedValue::WriteLine(const std::string& line, const void*) { ZELK_LOG(DEBUG) << line; }

std::string LoggedValue::LineFor(size_t i, const std::string& line) {
  constexpr std::string_view kDimensions = "nhwc";
  return Complete(line, {{"<i>", std::to_string(i)},
                         {"<nhwc>", kDimensions.substr(std::min(i, kDimensions.size()), 1)}});
}

void CallLog::Write(const char* start, std::initializer_list<LoggedValue> values) const {
  const std::string completed = Complete(start);
  for (const LoggedValue& value : values) value.Write(completed);
}

}  // namespace brivon::zelk::ops
