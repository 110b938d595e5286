#include "runtime/loader.h"

#include <dlfcn.h>

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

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

// A shared library, closed by its last user: it may be in use while another thread closes it.
using Library = std::shared_ptr<void>;

struct Opened {
  Library runtime, config;
  // What the configuration puts into the runtime's file name, once it was read. Threads may load
  // together, and the runtime that the first one opened uses the configuration, too: so it isn't
  // touched again unless a load fails or the chip changes.
  std::optional<std::string> suffix;
};

// Never destroyed: hosts release device objects while the process ends, and Android ends it at once
// when a destroyed mutex is locked.
template <class T>
union Kept {
  T value;
  constexpr Kept() : value() {}
  ~Kept() {}
};
constinit Kept<Opened> kept_opened;
constinit Kept<std::mutex> kept_mutex, kept_config_mutex;

// Guards what is opened and was_closed. The dynamic loader has a lock of its own and holds it while
// a library initialises, which may call a forwarder: so the mutex is never held while the loader
// runs.
constexpr std::mutex& mutex = kept_mutex.value;
constexpr Opened& opened = kept_opened.value;
bool was_closed = false;

std::atomic<int> runtime_version = 0;
// Serialises the configuration library's own functions.
constexpr std::mutex& config_mutex = kept_config_mutex.value;

[[gnu::format(printf, 1, 2)]] void PrintError(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int written = std::vfprintf(stderr, format, arguments);
  va_end(arguments);
  if (written < 0) std::printf("fprintf error = %d\n", written);
}

template <class T>
T Current(const T& value) {
  std::lock_guard lock(mutex);
  return value;
}

// Keeps a newly opened library as the current one. Of two threads that opened it, the second closes
// his and gets the other's.
Library Keep(Library library, Library& current) {
  std::lock_guard lock(mutex);
  if (current == nullptr) current = library;
  return current;
}

void ForgetSuffix() {
  std::lock_guard lock(mutex);
  opened.suffix.reset();
}

Library OpenConfigLibrary() {
  if (Library library = Current(opened.config)) return library;
  void* handle = dlopen(kConfigLibrary, RTLD_LAZY);
  if (handle != nullptr) return Keep(Library(handle, dlclose), opened.config);
  PrintError("zelk_config_api error: dlopen failed! %s\n", dlerror());
  return nullptr;
}

// Null, after a message in the name of the caller, when the configuration library lacks the symbol.
void* ConfigSymbol(const Library& library, const char* caller, const char* name) {
  void* symbol = dlsym(library.get(), name);
  if (symbol == nullptr) PrintError("[%s] %s() is NULL\n", caller, name);
  return symbol;
}

// What the configuration library puts into the runtime's file name; nothing when it is broken.
std::optional<std::string> ConfiguredSuffix() {
  const Library library = OpenConfigLibrary();
  if (library == nullptr) return "";
  void* symbols[3] = {};
  const char* const names[] = {"cfgData_load", "g_cfgNumData", "g_cfgCtrlData"};
  for (int i = 0; i < 3; ++i) {
    symbols[i] = ConfigSymbol(library, "operator()", names[i]);
    if (symbols[i] == nullptr) return std::nullopt;
  }
  std::lock_guard config_lock(config_mutex);
  if (std::optional<std::string> known = Current(opened.suffix)) return known;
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
  std::lock_guard lock(mutex);
  if (library == opened.config) opened.suffix = suffix;  // not closed meanwhile
  return suffix;
}

std::string RuntimeFileName() {
  std::optional<std::string> suffix;
  switch (const int version = runtime_version) {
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
      suffix = "_" + std::to_string(version);
  }
  return suffix ? "libzelk_runtime" + *suffix + ".vlx.so" : "";
}

Library LoadZELKRuntimeSO() {
  if (Library library = Current(opened.runtime)) return library;
  const std::string file = RuntimeFileName();
  if (file.empty()) {
    PrintError("zelk_runtime_api error: unexpexted zelk runtime library name \n");
    return nullptr;
  }
  void* handle = dlopen(file.c_str(), gb_fyb_dlopen_global ? RTLD_LAZY | RTLD_GLOBAL : RTLD_LAZY);
  if (handle != nullptr) return Keep(Library(handle, dlclose), opened.runtime);
  ForgetSuffix();
  PrintError("zelk_runtime_api error: dlopen %s failed! %s\n", file.c_str(), dlerror());
  return nullptr;
}

}  // namespace

void* ResolveEntryPoint(EntryPoint entry_point) {
  const Library library = LoadZELKRuntimeSO();
  void* address = nullptr;
  if (library != nullptr) address = dlsym(library.get(), kEntryPointNames[entry_point]);
  std::unique_lock lock(mutex);
  if (library == opened.runtime) {  // not closed meanwhile
    entry_points[entry_point].store(address, std::memory_order_release);
  }
  // Until it first closes the runtime, a host without one reads the loader's message alone. Asking
  // for platforms is how it finds out, so that call always says what is missing.
  const bool is_told = library != nullptr || was_closed || entry_point == k_clGetPlatformIDs;
  lock.unlock();  // writing may take long, and a process forked meanwhile would stay locked
  if (address == nullptr && is_told) {
    PrintError("zelk_runtime_api error: unable to open function %s\n",
               kEntryPointNames[entry_point]);
  }
  return address;
}

}  // namespace brivon::zelk::runtime

using namespace brivon::zelk::runtime;

bool ZELK_RUNTIME_APIExists() { return LoadZELKRuntimeSO() != nullptr; }

void CloseZELKRuntimeSO() {
  Opened closed;  // at the end, when the mutex is free again
  std::lock_guard lock(mutex);
  for (auto& entry_point : entry_points) entry_point.store(nullptr, std::memory_order_relaxed);
  std::swap(closed, opened);
  was_closed = true;
}

int SetZELKRuntimeVersion(int version) {
  if (version == 0) {
    PrintError("zelk_runtime_api error: wrong zelk version %d!\n", version);
    return -1;
  }
  runtime_version = version;
  return 0;
}

int SetZELKConfigChip(const char* chip) {
  const Library library = OpenConfigLibrary();
  if (library == nullptr) return -1;
  void* symbol = ConfigSymbol(library, __func__, "setConfigChip");
  if (symbol == nullptr) return -1;
  if (chip != nullptr) {
    std::lock_guard lock(config_mutex);
    ForgetSuffix();
    if (reinterpret_cast<int (*)(const char*)>(symbol)(chip) == 0) return 0;
  }
  PrintError("[%s] failed to setConfigChip(%s)\n", __func__, chip != nullptr ? chip : "(null)");
  return -1;
}
