// The log lines that a test caused, from a severity on.
#pragma once

#include <cstdlib>
#include <string>

#include "platform/android_log.h"

namespace brivon::zelk::ops::test {

class KeptLog {
 public:
  // 1 keeps everything, 3 warnings and worse.
  explicit KeptLog(int severity) {
    setenv("VLXNN_LOG_LEVEL", std::to_string(severity).c_str(), 1);
    zelk_platform::KeepLog(true);
  }
  KeptLog(const KeptLog&) = delete;
  KeptLog& operator=(const KeptLog&) = delete;
  ~KeptLog() {
    zelk_platform::KeepLog(false);
    unsetenv("VLXNN_LOG_LEVEL");
  }

  // Those since the last call, every line ended.
  std::string Take() {
    std::string lines;
    for (const auto& line : zelk_platform::TakeLog()) lines += line.text + "\n";
    return lines;
  }
};

}  // namespace brivon::zelk::ops::test
