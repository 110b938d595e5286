// Stands in for Android's log library where there is none.
#include "platform/android_log.h"

#include <cstdio>
#include <mutex>
#include <utility>

namespace zelk_platform {
namespace {

std::mutex mutex;
bool keeping = false;
std::vector<LogLine> kept;

}  // namespace

void KeepLog(bool keep) {
  std::lock_guard lock(mutex);
  keeping = keep;
  kept.clear();
}

std::vector<LogLine> TakeLog() {
  std::lock_guard lock(mutex);
  return std::exchange(kept, {});
}

}  // namespace zelk_platform

extern "C" int __android_log_write(int priority, const char* tag, const char* text) {
  std::lock_guard lock(zelk_platform::mutex);
  if (zelk_platform::keeping) {
    zelk_platform::kept.push_back({priority, tag, text});
    return 1;
  }
  return std::fprintf(stderr, "%s: %s\n", tag, text);
}
