// What a forwarder adds to a call of the device runtime, seen on an entry point that does nothing.
#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include "zelk/runtime_api.h"

namespace {

void CallThroughPointer(benchmark::State& state) {
  void* runtime = dlopen("libzelk_runtime.vlx.so", RTLD_LAZY);
  auto* check_lib = reinterpret_cast<cl_int (*)()>(dlsym(runtime, "clCheckLibVLX"));
  for (auto _ : state) benchmark::DoNotOptimize(check_lib());
  dlclose(runtime);
}
BENCHMARK(CallThroughPointer);

void CallThroughForwarder(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(clCheckLibVLXJEXT_SYS());
}
BENCHMARK(CallThroughForwarder);

}  // namespace
