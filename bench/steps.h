// Steps that the hosts of the benchmarks share.
#pragma once

#include <cstdlib>
#include <iostream>

#include "zelk/op_api_v2.h"

namespace brivon::zelk::ops::bench {

// Nothing is measured after a failure.
inline void Check(bool succeeded, const char* step) {
  if (succeeded) return;
  std::cerr << step << " failed\n";
  std::exit(1);
}

// Goes on with an empty one.
inline void RenewBatch(OpenCLInfo_V2_0& clinfo, BatchEvents& events) {
  events.clear();  // each keeps its batch
  clinfo.batch = static_cast<cl_batch_vlx>(clCreateBatchVLXJEXT_SYS(
      clinfo.context(), clinfo.device(), clinfo.command_queue(), nullptr, nullptr));
}

inline MemoryObject MapInL1(const cl::Buffer& buffer, uint64_t size) {
  clRetainMemObject(buffer());
  clRetainMemObject(buffer());
  return {kL1Memory, size, 0, buffer(), buffer()};
}

}  // namespace brivon::zelk::ops::bench
