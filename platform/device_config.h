// What tests tell the device's configuration library, libzelk_config.vlx.so.
#pragma once

#include <string>
#include <vector>

namespace zelk_platform {

struct ConfigRecord {
  unsigned kind;
  char other_fields[16];
  char text[36];
};

// The records that the next cfgData_load shows; none at first.
void SetConfigRecords(std::vector<ConfigRecord> records);

// How often cfgData_load ran.
int ConfigLoads();

// The chip that the library was set to. It accepts every name but the empty one.
std::string ConfigChip();

}  // namespace zelk_platform
