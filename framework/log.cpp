#include "framework/log.h"

#include <cstdlib>
#include <locale>

extern "C" int __android_log_write(int priority, const char* tag, const char* text);

namespace brivon::zelk::ops {
namespace {

int AndroidPriority(OPLogSeverity severity) {
  return severity == OPLogSeverity::FATAL ? 7 : static_cast<int>(severity) + 2;
}

}  // namespace

bool IsLogEnabled(OPLogSeverity severity) {
  const char* level = std::getenv("VLXNN_LOG_LEVEL");
  if (level == nullptr) return severity != OPLogSeverity::DEBUG;
  const auto first = static_cast<unsigned char>(level[0]);
  if (first < '0') return true;
  if (first > '6') return severity == OPLogSeverity::FATAL;
  return static_cast<unsigned>(std::atoi(level)) <= static_cast<unsigned>(severity);
}

// The host's global locale may group digits: 131.072.
template <OPLogSeverity S>
OPStderrLogger<S>::OPStderrLogger() {
  text_.imbue(std::locale::classic());
}

template <OPLogSeverity S>
std::ostream& OPStderrLogger<S>::stream() {
  static NullStream off;
  if (IsLogEnabled(S)) return text_;
  return off;
}

template <OPLogSeverity S>
OPStderrLogger<S>::~OPStderrLogger() {
  if (IsLogEnabled(S)) __android_log_write(AndroidPriority(S), "hjx2_algo", text_.str().c_str());
  if constexpr (S == OPLogSeverity::FATAL) std::abort();
}

template class OPStderrLogger<OPLogSeverity::DEBUG>;
template class OPStderrLogger<OPLogSeverity::INFO>;
template class OPStderrLogger<OPLogSeverity::WARNING>;
template class OPStderrLogger<OPLogSeverity::ERROR>;
template class OPStderrLogger<OPLogSeverity::FATAL>;

}  // namespace brivon::zelk::ops
