#include "tests/build_options.h"

#include <cstdlib>

#include "platform/android_log.h"

namespace brivon::zelk::ops::test {

std::string BuildOptions(Host& host, const Tile& tile, uint32_t op) {
  setenv("VLXNN_LOG_LEVEL", "1", 1);
  zelk_platform::KeepLog(true);
  host.Generate(tile, op);
  std::string options;
  for (const auto& line : zelk_platform::TakeLog()) {
    const size_t found = line.text.find("cl_flags = ");
    if (found != std::string::npos) options = line.text.substr(found + 11);
  }
  zelk_platform::KeepLog(false);
  unsetenv("VLXNN_LOG_LEVEL");
  return options;
}

std::string OwnBuildOptions(Host& host, const Tile& tile, uint32_t op) {
  const std::string options = BuildOptions(host, tile, op);
  const size_t last = options.find(" -DDST_PTR_UNI_PTR_T=");
  const size_t end = last == std::string::npos ? last : options.find(' ', last + 1);
  return end == std::string::npos ? "" : options.substr(end);
}

}  // namespace brivon::zelk::ops::test
