// The log lines that a test caused, from a severity on. A run that has a log level of its own shows
// them, too.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <regex>
#include <string>

#include "platform/android_log.h"

namespace brivon::zelk::ops::test {

class KeptLog {
 public:
  // 1 keeps everything, 3 warnings and worse.
  explicit KeptLog(int severity) {
    if (const char* level = std::getenv(kLevel)) level_of_run_ = level;
    setenv(kLevel, std::to_string(severity).c_str(), 1);
    zelk_platform::KeepLog(true);
  }
  KeptLog(const KeptLog&) = delete;
  KeptLog& operator=(const KeptLog&) = delete;
  ~KeptLog() {
    Take();
    zelk_platform::KeepLog(false);
    unsetenv(kLevel);
    if (!level_of_run_.empty()) setenv(kLevel, level_of_run_.c_str(), 1);
  }

  // Those since the last call, every line ended. Some messages print records on further lines.
  std::string Take(bool with_records = true) {
    std::string lines;
    for (const auto& line : zelk_platform::TakeLog()) {
      lines += (with_records ? line.text : line.text.substr(0, line.text.find('\n'))) + "\n";
      if (level_of_run_.empty()) continue;
      std::fprintf(stderr, "%s: %s\n", line.tag.c_str(), line.text.c_str());
    }
    return lines;
  }
  // The same without the program and the memory that an ERROR line ends with where none serves.
  std::string TakeWithoutProgram() {
    static const std::regex program(" No program [^\n]*");
    return std::regex_replace(Take(), program, "");
  }

 private:
  static constexpr char kLevel[] = "VLXNN_LOG_LEVEL";
  std::string level_of_run_;
};

}  // namespace brivon::zelk::ops::test
