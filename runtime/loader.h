// The entry points of the open device runtime, looked up once each.
#pragma once

#include <atomic>
#include <cstddef>

namespace brivon::zelk::runtime {

enum EntryPoint : std::size_t {
#define ZELK_STD(name, ...) k_##name,
#define ZELK_EXT(name, ...) k_##name,
#define ZELK_OWN(name, ...) k_##name,
#define ZELK_CPP(name, ...) k_##name,
#include "zelk/forwarders.def"
  kEntryPointCount
};

// Null until the entry point was looked up in the runtime that is open now. Hidden, so that a
// forwarder reads it without a detour.
[[gnu::visibility("hidden")]] extern std::atomic<void*> entry_points[kEntryPointCount];

// Opens the runtime if none is open and looks the entry point up; null, after a message, when
// either is missing.
void* ResolveEntryPoint(EntryPoint entry_point);

}  // namespace brivon::zelk::runtime
