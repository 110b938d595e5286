// Stands in for a device's configuration library where there is none.
#include "platform/device_config.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kCapacity = 16;

std::vector<zelk_platform::ConfigRecord> stored;
std::string current_chip;
int loads = 0;

}  // namespace

namespace zelk_platform {

void SetConfigRecords(std::vector<ConfigRecord> records) { stored = std::move(records); }

int ConfigLoads() { return loads; }

std::string ConfigChip() { return current_chip; }

}  // namespace zelk_platform

extern "C" {

int g_cfgNumData = 0;
zelk_platform::ConfigRecord g_cfgCtrlData[kCapacity];

void cfgData_load() {
  ++loads;
  g_cfgNumData = std::min<int>(kCapacity, stored.size());
  std::copy_n(stored.begin(), g_cfgNumData, g_cfgCtrlData);
}

int setConfigChip(const char* chip) {
  if (*chip == '\0') return 1;
  current_chip = chip;
  return 0;
}

}  // extern "C"
