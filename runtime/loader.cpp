#include "runtime/loader.h"

#include <dlfcn.h>

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>

#include "zelk/runtime_control.h"

uint8_t gb_fyb_dlopen_global = 0;

namespace brivon::zelk::runtime {

constinit std::atomic<void*> entry_points[kEntryPointCount] = {};

namespace {

constexpr const char* kEntryPointNames[] = {
#define ZELK_STD(name, ...) #name,
#define ZELK_EXT(name, ...) #name,
#define ZELK_OWN(name, ...) #name,
#define ZELK_CPP(name, ...) #name,
#include "zelk/forwarders.def"
};

constexpr char kConfigLibrary[] = "libzelk_config.vlx.so";
constexpr char kVersionMark[] = "SW_LIB_VER";

// One record of the configuration library.
struct ConfigRecord {
  uint32_t kind;
  char other_fields[16];
  char text[36];
};
static_assert(sizeof(ConfigRecord) == 56);
constexpr uint32_t kVersionKind = 5;

std::mutex mutex;  // guards everything below
void* runtime_library = nullptr;
void* config_library = nullptr;
int runtime_version = 0;
bool was_open_or_closed = false;

[[gnu::format(printf, 1, 2)]] void PrintError(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int written = std::vfprintf(stderr, format, arguments);
  va_end(arguments);
  if (written < 0) std::printf("fprintf error = %d\n", written);
}

bool OpenConfigLibrary() {
  if (config_library == nullptr) config_library = dlopen(kConfigLibrary, RTLD_LAZY);
  if (config_library == nullptr)
    PrintError("zelk_config_api error: dlopen failed! %s\n", dlerror());
  return config_library != nullptr;
}

// Null, after a message in the name of the caller, when the configuration library lacks the symbol.
void* ConfigSymbol(const char* caller, const char* name) {
  void* symbol = dlsym(config_library, name);
  if (symbol == nullptr) PrintError("[%s] %s() is NULL\n", caller, name);
  return symbol;
}

// What the configuration library puts into the runtime's file name; nothing when it is broken.
std::optional<std::string> ConfiguredSuffix() {
  if (!OpenConfigLibrary()) return "";
  void* symbols[3] = {};
  const char* const names[] = {"cfgData_load", "g_cfgNumData", "g_cfgCtrlData"};
  for (int i = 0; i < 3; ++i) {
    symbols[i] = ConfigSymbol("operator()", names[i]);
    if (symbols[i] == nullptr) return std::nullopt;
  }
  reinterpret_cast<void (*)()>(symbols[0])();
  const int count = *static_cast<const int*>(symbols[1]);
  const auto* records = static_cast<const ConfigRecord*>(symbols[2]);

  constexpr size_t mark_length = sizeof kVersionMark - 1;
  std::string suffix;
  for (int i = 0; i < count; ++i) {  // the last version record counts
    const ConfigRecord& record = records[i];
    if (record.kind != kVersionKind || std::strncmp(record.text, kVersionMark, mark_length) != 0)
      continue;
    suffix.assign(record.text + mark_length,
                  strnlen(record.text, sizeof record.text) - mark_length);
  }
  return suffix;
}

std::string RuntimeFileName() {
  std::optional<std::string> suffix;
  switch (runtime_version) {
    case 0:
      suffix = ConfiguredSuffix();
      break;
    case 20:
      suffix = "_pub";
      break;
    case 25:
      suffix = "_25_pub";
      break;
    default:
      suffix = "_" + std::to_string(runtime_version);
  }
  return suffix ? "libzelk_runtime" + *suffix + ".vlx.so" : "";
}

// The mutex is held by the caller.
void LoadZELKRuntimeSO() {
  if (runtime_library != nullptr) return;
  const std::string file = RuntimeFileName();
  if (file.empty()) {
    PrintError("zelk_runtime_api error: unexpexted zelk runtime library name %s\n", file.c_str());
    return;
  }
  runtime_library =
      dlopen(file.c_str(), gb_fyb_dlopen_global ? RTLD_LAZY | RTLD_GLOBAL : RTLD_LAZY);
  if (runtime_library == nullptr) {
    PrintError("zelk_runtime_api error: dlopen %s failed! %s\n", file.c_str(), dlerror());
    return;
  }
  was_open_or_closed = true;
}

}  // namespace

void* ResolveEntryPoint(EntryPoint entry_point) {
  std::lock_guard lock(mutex);
  LoadZELKRuntimeSO();
  void* address = nullptr;
  if (runtime_library != nullptr) address = dlsym(runtime_library, kEntryPointNames[entry_point]);
  entry_points[entry_point].store(address, std::memory_order_release);
  // Until a runtime was found once, a host without one reads the loader's message alone. Asking for
  // platforms is how a host finds out, so that call always says what is missing.
  if (address == nullptr && (was_open_or_closed || entry_point == k_clGetPlatformIDs)) {
    PrintError("zelk_runtime_api error: unable to open function %s\n",
               kEntryPointNames[entry_point]);
  }
  return address;
}

}  // namespace brivon::zelk::runtime

using namespace brivon::zelk::runtime;

bool ZELK_RUNTIME_APIExists() {
  std::lock_guard lock(mutex);
  LoadZELKRuntimeSO();
  return runtime_library != nullptr;
}

void CloseZELKRuntimeSO() {
  std::lock_guard lock(mutex);
  for (auto& entry_point : entry_points) entry_point.store(nullptr, std::memory_order_relaxed);
  for (void** library : {&config_library, &runtime_library}) {
    if (*library != nullptr) dlclose(*library);
    *library = nullptr;
  }
  was_open_or_closed = true;
}

int SetZELKRuntimeVersion(int version) {
  std::lock_guard lock(mutex);
  if (version == 0) {
    PrintError("zelk_runtime_api error: wrong zelk version %d!\n", version);
    return -1;
  }
  runtime_version = version;
  return 0;
}

int SetZELKConfigChip(const char* chip) {
  std::lock_guard lock(mutex);
  if (!OpenConfigLibrary()) return -1;
  auto* set_chip = reinterpret_cast<int (*)(const char*)>(ConfigSymbol(__func__, "setConfigChip"));
  if (set_chip == nullptr) return -1;
  if (chip != nullptr && set_chip(chip) == 0) return 0;
  PrintError("[%s] failed to setConfigChip(%s)\n", __func__, chip != nullptr ? chip : "(null)");
  return -1;
}
