#include "framework/mapped_memory.h"

namespace brivon::zelk::ops {

MappedMemory::~MappedMemory() {
  for (cl_mem buffer : {object_.global_mem, object_.fast_mem}) {
    if (buffer != nullptr) clReleaseMemObjectJSTD_SYS(buffer);
  }
}

}  // namespace brivon::zelk::ops
