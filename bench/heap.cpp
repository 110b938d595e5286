/*
 * Replaces the global operator new and delete to count, in one global, how many allocations were
 * made and how many usable bytes are still held.
 */
#include "bench/heap.h"

#include <malloc.h>

#include <cstdlib>
#include <new>

constinit Heap heap;

void* operator new(size_t size) {
  void* memory = std::malloc(size);
  if (memory == nullptr) throw std::bad_alloc();
  ++heap.allocations;
  heap.bytes += malloc_usable_size(memory);
  return memory;
}

void operator delete(void* memory) noexcept {
  heap.bytes -= malloc_usable_size(memory);
  std::free(memory);
}

void operator delete(void* memory, size_t) noexcept { operator delete(memory); }
