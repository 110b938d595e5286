#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>
#include <unistd.h>

#include <atomic>
#include <barrier>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "platform/device_config.h"
#include "zelk/kernel_creation.h"
#include "zelk/rectangle_copy.h"
#include "zelk/runtime_control.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr char kRuntime[] = "libzelk_runtime.vlx.so";
constexpr char kConfig[] = "libzelk_config.vlx.so";
constexpr char kAbsent[] = "absent.so";

struct Opened {
  std::string file;
  int mode;
  bool operator==(const Opened&) const = default;
};

// What the library opened, and which files a device has in place of others.
std::vector<Opened> opened;
std::map<std::string, std::string> replaced;

// The dynamic loader's own lock, held while a library is opened and its initialisers run.
std::recursive_mutex loader;
std::atomic<int> calls_of_loader = 0;
std::multiset<void*> open_handles;

// What the next runtime does while it is initialised.
std::function<void()> initialise_runtime;

}  // namespace

// Stands before the C library's, so that the library under test meets devices of every kind.
// Whatever version of the runtime is asked for, it is the one there is.
extern "C" void* dlopen(const char* file, int mode) {
  static const auto real =
      reinterpret_cast<void* (*)(const char*, int)>(dlsym(RTLD_NEXT, "dlopen"));
  std::string name = file != nullptr ? file : "";
  if (!name.starts_with("libzelk_")) return real(file, mode);
  ++calls_of_loader;
  std::lock_guard lock(loader);
  opened.push_back({name, mode});
  if (name.starts_with("libzelk_runtime")) name = kRuntime;
  if (auto found = replaced.find(name); found != replaced.end()) name = found->second;
  void* handle = real(name.c_str(), mode);
  if (handle != nullptr) open_handles.insert(handle);
  if (name == kRuntime && initialise_runtime) std::exchange(initialise_runtime, nullptr)();
  return handle;
}

extern "C" int dlclose(void* handle) {
  static const auto real = reinterpret_cast<int (*)(void*)>(dlsym(RTLD_NEXT, "dlclose"));
  std::lock_guard lock(loader);
  if (auto found = open_handles.find(handle); found != open_handles.end())
    open_handles.erase(found);
  return real(handle);
}

namespace {

template <class Call>
std::string Errors(Call call) {
  testing::internal::CaptureStderr();
  call();
  return testing::internal::GetCapturedStderr();
}

cl_int AskForPlatforms() {
  cl_uint count = 0;
  return clGetPlatformIDsJSTD_SYS(0, nullptr, &count) + static_cast<cl_int>(count);
}

class RuntimeLoaderTest : public testing::Test {
 protected:
  ~RuntimeLoaderTest() override {
    CloseZELKRuntimeSO();
    replaced.clear();
    gb_fyb_dlopen_global = 0;
    zelk_platform::SetConfigRecords({});
  }

  // The runtime file that a new load opens.
  static std::string Load() {
    CloseZELKRuntimeSO();
    EXPECT_TRUE(ZELK_RUNTIME_APIExists());
    return opened.back().file;
  }
};

TEST_F(RuntimeLoaderTest, WithoutARuntimeEveryCallGivesTheLoadersReason) {
  if (!opened.empty()) GTEST_SKIP() << "needs a process that never opened a runtime";
  replaced = {{kRuntime, kAbsent}, {kConfig, kAbsent}};
  const auto loader_errors =
      AllOf(HasSubstr("zelk_config_api error: dlopen failed! "),
            HasSubstr("zelk_runtime_api error: dlopen libzelk_runtime.vlx.so "
                      "failed! "));
  const char unable[] = "unable to open function clGetPlatformIDs\n";
  EXPECT_THAT(Errors([] { EXPECT_FALSE(ZELK_RUNTIME_APIExists()); }), loader_errors);
  EXPECT_THAT(Errors([] { EXPECT_EQ(clFlushJSTD_SYS(nullptr), 0); }),
              AllOf(loader_errors, Not(HasSubstr("unable"))));
  EXPECT_THAT(Errors([] { EXPECT_EQ(AskForPlatforms(), 0); }),
              AllOf(loader_errors, HasSubstr(unable)));
  replaced.clear();
  EXPECT_EQ(AskForPlatforms(), 1);
}

TEST_F(RuntimeLoaderTest, AClosedRuntimeIsNotCalledAgain) {
  EXPECT_EQ(AskForPlatforms(), 1);
  CloseZELKRuntimeSO();
  CloseZELKRuntimeSO();
  replaced[kRuntime] = kAbsent;
  cl_int status = 5;
  for (int call = 0; call < 2; ++call) {
    EXPECT_THAT(Errors([&] { EXPECT_EQ(clCreateKernelJSTD_SYS(nullptr, "", &status), nullptr); }),
                HasSubstr("zelk_runtime_api error: unable to open function clCreateKernel\n"));
  }
  EXPECT_EQ(status, 5);
  EXPECT_EQ(AskForPlatforms(), 0);
  replaced.clear();
  EXPECT_EQ(AskForPlatforms(), 1);
}

TEST_F(RuntimeLoaderTest, WithoutARuntimeNothingIsTakenForDone) {
  using namespace brivon::zelk::ops;
  replaced[kRuntime] = kAbsent;
  const OpenCLInfo_V2_0 clinfo;
  EXPECT_EQ(CreateKernelWithCLBinary(clinfo.context, clinfo.device, "", 0, "kernel")(), nullptr);
  EXPECT_EQ(CreateKernelWithBinary(clinfo.context, clinfo.device, "", 0, "kernel")(), nullptr);

  testing::internal::CaptureStdout();
  EXPECT_EQ(CreateKernel(clinfo.context, clinfo.device, "", "", "kernel", false)(), nullptr);
  MemoryObject memory;
  BatchEvents waits;
  cl::BatchEventVLX event(reinterpret_cast<cl_batch_event_vlx>(&memory));
  CopyRectVLX(clinfo.batch, memory, memory, waits, event, {{{4}}}, {{{0}}}, {{{4}}}, {{{0}}},
              {{{4}}}, 1, "");
  EXPECT_EQ(event(), nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "CreateKernel: Create program fail -2\n"
            "CopyRectVLX fail: nothing was appended\n");
}

TEST_F(RuntimeLoaderTest, TheHostChoosesWhoSeesTheRuntimesSymbols) {
  gb_fyb_dlopen_global = 1;
  Load();
  EXPECT_EQ(opened.back(), (Opened{kRuntime, RTLD_LAZY | RTLD_GLOBAL}));
  gb_fyb_dlopen_global = 0;
  Load();
  EXPECT_EQ(opened.back(), (Opened{kRuntime, RTLD_LAZY}));
}

TEST_F(RuntimeLoaderTest, TheConfigurationNamesTheRuntime) {
  EXPECT_EQ(Load(), kRuntime);
  zelk_platform::SetConfigRecords({{5, {}, "SW_LIB_VER_1"},
                                   {5, {}, "SW_LIB_VER_2"},
                                   {4, {}, "SW_LIB_VER_3"},
                                   {5, {}, "SW_LIB_VE_4"}});
  EXPECT_EQ(Load(), "libzelk_runtime_2.vlx.so");
  zelk_platform::SetConfigRecords({{5, {}, "SW_LIB_VER"}});
  EXPECT_EQ(Load(), kRuntime);

  CloseZELKRuntimeSO();
  replaced[kConfig] = "liblog.so";  // a library without the configuration's symbols
  opened.clear();
  EXPECT_EQ(Errors([] { EXPECT_FALSE(ZELK_RUNTIME_APIExists()); }),
            "[operator()] cfgData_load() is NULL\n"
            "zelk_runtime_api error: unexpexted zelk runtime library name \n");
  EXPECT_EQ(Errors([] { EXPECT_EQ(SetZELKConfigChip("chip"), -1); }),
            "[SetZELKConfigChip] setConfigChip() is NULL\n");
  EXPECT_THAT(opened, ElementsAre(Opened{kConfig, RTLD_LAZY}));
}

TEST_F(RuntimeLoaderTest, AFailedLoadDoesntSettleTheName) {
  CloseZELKRuntimeSO();
  zelk_platform::SetConfigRecords({{5, {}, "SW_LIB_VER_1"}});
  replaced[kRuntime] = kAbsent;
  EXPECT_FALSE(ZELK_RUNTIME_APIExists());
  zelk_platform::SetConfigRecords({{5, {}, "SW_LIB_VER_2"}});
  replaced.clear();
  EXPECT_TRUE(ZELK_RUNTIME_APIExists());
  EXPECT_EQ(opened.back().file, "libzelk_runtime_2.vlx.so");
}

// A runtime reads the configuration, too, and a thread that began to load before it was open may
// get to its name only then.
TEST_F(RuntimeLoaderTest, LoadsThatOverlapReadTheConfigurationOnce) {
  zelk_platform::SetConfigRecords({{5, {}, "SW_LIB_VER_2"}});
  for (const bool changes_chip : {false, true}) {
    CloseZELKRuntimeSO();
    opened.clear();
    const int loads = zelk_platform::ConfigLoads();
    initialise_runtime = [&] {
      *static_cast<int*>(dlsym(RTLD_DEFAULT, "g_cfgNumData")) = 0;  // it has only begun
      if (changes_chip) {
        EXPECT_EQ(SetZELKConfigChip("chip"), 0);
      }
      EXPECT_EQ(AskForPlatforms(), 1);
    };
    EXPECT_EQ(AskForPlatforms(), 1);
    EXPECT_EQ(zelk_platform::ConfigLoads() - loads, changes_chip ? 2 : 1);
    const Opened runtime{"libzelk_runtime_2.vlx.so", RTLD_LAZY};
    EXPECT_THAT(opened, ElementsAre(Opened{kConfig, RTLD_LAZY}, runtime, runtime));
  }
}

TEST_F(RuntimeLoaderTest, ASetVersionNamesTheRuntimeOfTheNextLoad) {
  auto set_versions = [] {  // in a process of its own: there is no way back to no version
    const std::pair<int, const char*> versions[] = {{20, "libzelk_runtime_pub.vlx.so"},
                                                    {25, "libzelk_runtime_25_pub.vlx.so"},
                                                    {7, "libzelk_runtime_7.vlx.so"},
                                                    {-3, "libzelk_runtime_-3.vlx.so"}};
    AskForPlatforms();
    for (const auto& [version, file] : versions) {
      opened.clear();
      EXPECT_EQ(SetZELKRuntimeVersion(version), 0);
      EXPECT_EQ(AskForPlatforms(), 1);
      EXPECT_THAT(opened, IsEmpty());
      CloseZELKRuntimeSO();
      EXPECT_EQ(AskForPlatforms(), 1);
      EXPECT_THAT(opened, ElementsAre(Opened{file, RTLD_LAZY}));
    }
    EXPECT_EQ(SetZELKRuntimeVersion(0), -1);
    EXPECT_EQ(Load(), "libzelk_runtime_-3.vlx.so");
    std::exit(HasFailure());
  };
  EXPECT_EXIT(set_versions(), testing::ExitedWithCode(0),
              "^zelk_runtime_api error: wrong zelk version 0!\n$");
}

TEST_F(RuntimeLoaderTest, TheConfigurationIsToldTheChip) {
  EXPECT_EQ(SetZELKConfigChip("chip 1"), 0);
  EXPECT_EQ(zelk_platform::ConfigChip(), "chip 1");
  EXPECT_EQ(Errors([] { EXPECT_EQ(SetZELKConfigChip(""), -1); }),
            "[SetZELKConfigChip] failed to setConfigChip()\n");
  CloseZELKRuntimeSO();
  replaced[kConfig] = kAbsent;
  EXPECT_THAT(Errors([] { EXPECT_EQ(SetZELKConfigChip("chip 2"), -1); }),
              HasSubstr("zelk_config_api error: dlopen failed! "));
}

TEST_F(RuntimeLoaderTest, APluginMayCallForwardersWhileItIsOpened) {
  auto open_plugin = [] {  // in a process of its own, since the threads may hang each other
    alarm(20);
    std::unique_lock initialising(loader);  // the plugin, in this thread
    std::thread other([] { EXPECT_EQ(AskForPlatforms(), 1); });
    while (calls_of_loader == 0) std::this_thread::yield();
    EXPECT_EQ(clFlushJSTD_SYS(nullptr), CL_INVALID_COMMAND_QUEUE);
    initialising.unlock();
    other.join();
    std::exit(HasFailure());
  };
  CloseZELKRuntimeSO();
  calls_of_loader = 0;
  EXPECT_EXIT(open_plugin(), testing::ExitedWithCode(0), "");
}

TEST_F(RuntimeLoaderTest, NothingIsLockedWhileAMessageIsWritten) {
  auto read_messages = [] {  // in a process of its own, which may hang itself
    alarm(20);
    const auto read = [](void*, const char*, size_t size) {
      EXPECT_TRUE(ZELK_RUNTIME_APIExists());
      EXPECT_EQ(SetZELKConfigChip("chip"), 0);
      return static_cast<ssize_t>(size);
    };
    stderr = fopencookie(nullptr, "w", {nullptr, read, nullptr, nullptr});
    std::setvbuf(stderr, nullptr, _IONBF, 0);
    EXPECT_TRUE(ZELK_RUNTIME_APIExists());
    EXPECT_EQ(clEnqueueBarrierJSTD_SYS(nullptr), 0);  // the runtime of platform/ lacks it
    EXPECT_EQ(SetZELKConfigChip(""), -1);
    std::exit(HasFailure());
  };
  EXPECT_EXIT(read_messages(), testing::ExitedWithCode(0), "");
}

TEST_F(RuntimeLoaderTest, LoadingAndUnloadingTheLibraryLeavesNoMemoryBehind) {
  // A copy, since the tests hold the library itself.
  Dl_info library;
  ASSERT_NE(dladdr(dlsym(RTLD_DEFAULT, "version_string"), &library), 0);
  const std::string copy = testing::TempDir() + "zelk_ops_" + std::to_string(getpid()) + ".so";
  std::filesystem::copy_file(library.dli_fname, copy);
  const auto used_after = [&](int rounds) {
    for (int round = 0; round < rounds; ++round) {
      void* handle = dlopen(copy.c_str(), RTLD_NOW);
      EXPECT_NE(handle, nullptr) << dlerror();
      EXPECT_EQ(dlclose(handle), 0);
      EXPECT_EQ(dlopen(copy.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
    }
    return mallinfo2().uordblks;
  };
  const size_t used = used_after(16);  // by then the C library has filled its caches
  EXPECT_EQ(used_after(16), used);
  std::filesystem::remove(copy);
}

TEST_F(RuntimeLoaderTest, ThreadsOpenTheRuntimeTogetherAndOnce) {
  constexpr int kThreads = 8;
  std::barrier start(kThreads);
  auto run = [&](auto body) {
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) {
      threads.emplace_back([&, i] {
        start.arrive_and_wait();
        body(i);
      });
    }
    for (std::thread& thread : threads) thread.join();
  };
  for (int round = 0; round < 20; ++round) {
    CloseZELKRuntimeSO();
    opened.clear();
    const int loads = zelk_platform::ConfigLoads();
    run([](int) { EXPECT_EQ(AskForPlatforms(), 1); });
    EXPECT_EQ(open_handles.size(), 2u);  // the configuration and the runtime
    EXPECT_EQ(zelk_platform::ConfigLoads(), loads + 1);
  }
  // The tests keep the runtime in memory, so here even a call may meet the close.
  run([](int i) {
    for (int call = 0; call < 100; ++call) {
      switch (i) {
        case 0:
          CloseZELKRuntimeSO();
          break;
        case 1:
          EXPECT_EQ(SetZELKConfigChip("chip"), 0);
          break;
        case 2:
          EXPECT_TRUE(ZELK_RUNTIME_APIExists());
          break;
        default:
          EXPECT_EQ(AskForPlatforms(), 1);
      }
    }
  });
}

}  // namespace
