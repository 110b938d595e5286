/*
 * Gets the build options of a tile by generating it while the log is being kept, then cutting the
 * text out of the log line that shows them.
 */
#include "tests/build_options.h"

#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {

// The log has to be kept before Generate runs. Without the label in it the result is empty.
std::string BuildOptions(Host& host, const Tile& tile, uint32_t op) {
  KeptLog log(1);
  host.Generate(tile, op);
  const std::string lines = log.Take(), label = "cl_flags = ";
  const size_t begin = lines.find(label);
  if (begin == std::string::npos) return "";
  return lines.substr(begin + label.size(), lines.find('\n', begin) - begin - label.size());
}

std::string OwnBuildOptions(Host& host, const Tile& tile, uint32_t op) {
  const std::string options = BuildOptions(host, tile, op);
  // The operator's part starts at the space that ends this option's value, and that space stays in
  // the result. If the option or the space is missing, end is npos and the result is empty.
  const size_t last = options.find(" -DDST_PTR_UNI_PTR_T=");
  const size_t end = last == std::string::npos ? last : options.find(' ', last + 1);
  return end == std::string::npos ? "" : options.substr(end);
}

}  // namespace brivon::zelk::ops::test
