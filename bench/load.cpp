// Loads the library that is named and prints how many microseconds that took. A process of its own,
// since a library that was there before loads faster.
#include <dlfcn.h>

#include <chrono>
#include <cstdio>

int main(int, char** arguments) {
  const auto start = std::chrono::steady_clock::now();
  void* library = dlopen(arguments[1], RTLD_NOW);
  const std::chrono::duration<double, std::micro> taken = std::chrono::steady_clock::now() - start;
  if (library == nullptr) {
    std::fprintf(stderr, "%s\n", dlerror());
    return 1;
  }
  std::printf("%.0f\n", taken.count());
}
