// The log lines that a test caused, from a severity on. A run that has a log level of its own keeps
// it, and shows these lines, too.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <optional>
#include <regex>
#include <string>
#include <vector>

#include "framework/log.h"
#include "platform/android_log.h"

namespace brivon::zelk::ops::test {

class KeptLog {
 public:
  // 1 keeps everything, 3 warnings and worse.
  explicit KeptLog(int severity) : severity_(severity) {
    if (const char* level = std::getenv(kLevel)) {
      level_of_run_ = level;
      shown_ = 1;
      while (shown_ < kNone && !IsLogEnabled(OPLogSeverity{shown_})) ++shown_;
    }
    if (severity_ < shown_) setenv(kLevel, std::to_string(severity_).c_str(), 1);
    zelk_platform::KeepLog(true);
  }
  KeptLog(const KeptLog&) = delete;
  KeptLog& operator=(const KeptLog&) = delete;
  ~KeptLog() {
    TakeLines();
    zelk_platform::KeepLog(false);
    unsetenv(kLevel);
    if (level_of_run_) setenv(kLevel, level_of_run_->c_str(), 1);
  }

  // Those since the last call.
  std::vector<std::string> TakeLines() {
    std::vector<std::string> lines;
    for (const auto& [priority, tag, text] : zelk_platform::TakeLog()) {
      const int severity = priority - 2;
      if (severity >= shown_) std::fprintf(stderr, "%s: %s\n", tag.c_str(), text.c_str());
      if (severity >= severity_) lines.push_back(text);
    }
    return lines;
  }
  // The same as one text, every line ended. Some messages print records on further lines.
  std::string Take(bool with_records = true) {
    std::string text;
    for (const std::string& line : TakeLines()) {
      text += (with_records ? line : line.substr(0, line.find('\n'))) + "\n";
    }
    return text;
  }
  // The same without the program and the memory that an ERROR line ends with where none serves.
  std::string TakeWithoutProgram() {
    static const std::regex program(" No program [^\n]*");
    return std::regex_replace(Take(), program, "");
  }

 private:
  static constexpr char kLevel[] = "VLXNN_LOG_LEVEL";
  static constexpr int kNone = 5;  // above ERROR

  int severity_;
  int shown_ = kNone;  // the least severe lines that the run asked for
  std::optional<std::string> level_of_run_;
};

}  // namespace brivon::zelk::ops::test
