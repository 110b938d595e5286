// Diagnostics. A log site is one statement:
//
//   ZELK_LOG(DEBUG) << "tile " << job;
//
// Nothing after the macro is evaluated while the severity is off. FATAL ends the process.
#pragma once

#include <cstdio>
#include <locale>
#include <ostream>
#include <sstream>
#include <streambuf>
#include <string>

namespace brivon::zelk::ops {

enum class OPLogSeverity { DEBUG = 1, INFO = 2, WARNING = 3, ERROR = 4, FATAL = 6 };

// Whether VLXNN_LOG_LEVEL, read anew on every call, lets the severity through.
bool IsLogEnabled(OPLogSeverity severity);

// The pieces as one text, whatever the host's global locale makes of numbers.
template <class... Pieces>
std::string TextOf(const Pieces&... pieces) {
  std::ostringstream text;
  text.imbue(std::locale::classic());
  (text << ... << pieces);
  return text.str();
}

// "1 2 3", as std::to_string writes them.
template <class Values>
std::string TextOfAll(const Values& values, const char* between = " ") {
  std::string text;
  for (const auto value : values) {
    text.append(text.empty() ? "" : between).append(std::to_string(value));
  }
  return text;
}

// A line on standard output, for hosts that look there. It goes past std::cout, whose format is the
// host's, and which a host may have made unsafe for several threads.
template <class... Pieces>
void PrintLine(Pieces... pieces) {
  std::puts(TextOf(pieces...).c_str());
  std::fflush(stdout);
}

// Accepts every character and keeps none.
class NullStream : public std::ostream {
 public:
  NullStream() : std::ostream(nullptr) { rdbuf(&buffer_); }

  class NullBuffer : public std::streambuf {
   protected:
    int overflow(int c) override { return c; }
  };

 private:
  NullBuffer buffer_;
};

// Collects one message and writes it to the Android log when destroyed.
template <OPLogSeverity S>
class OPStderrLogger {
 public:
  OPStderrLogger();
  OPStderrLogger(const OPStderrLogger&) = delete;
  OPStderrLogger& operator=(const OPStderrLogger&) = delete;
  ~OPStderrLogger();

  std::ostream& stream();

 private:
  std::ostringstream text_;
};

extern template class OPStderrLogger<OPLogSeverity::DEBUG>;
extern template class OPStderrLogger<OPLogSeverity::INFO>;
extern template class OPStderrLogger<OPLogSeverity::WARNING>;
extern template class OPStderrLogger<OPLogSeverity::ERROR>;
extern template class OPStderrLogger<OPLogSeverity::FATAL>;

// Turns a finished log statement into void, so that both branches of ZELK_LOG agree.
struct LogStatement {
  void operator&(std::ostream&) const {}
};

}  // namespace brivon::zelk::ops

#define ZELK_LOG(LEVEL)                                                                      \
  (::brivon::zelk::ops::OPLogSeverity::LEVEL != ::brivon::zelk::ops::OPLogSeverity::FATAL && \
   !::brivon::zelk::ops::IsLogEnabled(::brivon::zelk::ops::OPLogSeverity::LEVEL))            \
      ? (void)0                                                                              \
      : ::brivon::zelk::ops::LogStatement() &                                                \
            ::brivon::zelk::ops::OPStderrLogger<::brivon::zelk::ops::OPLogSeverity::LEVEL>() \
                    .stream()                                                                \
                << #LEVEL ": "
