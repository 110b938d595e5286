// What this process holds on its heap, in the library, the device runtime and the host alike.
#pragma once

#include <cstddef>

struct Heap {
  size_t allocations = 0;  // ever made
  size_t bytes = 0;        // still held
};

extern Heap heap;
