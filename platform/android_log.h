// What the log call kept, for tests. The call itself is the one that Android's log library has.
#pragma once

#include <string>
#include <vector>

extern "C" int __android_log_write(int priority, const char* tag, const char* text);

namespace zelk_platform {

struct LogLine {
  int priority;
  std::string tag;
  std::string text;
};

// From now on lines are kept instead of written to standard error.
void KeepLog(bool keep);
// The kept lines, oldest first; the store is empty afterwards.
std::vector<LogLine> TakeLog();

}  // namespace zelk_platform
