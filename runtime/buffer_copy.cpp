#include "runtime/buffer_copy.h"

#include <iostream>

namespace brivon::zelk::ops {

int32_t AddCopyBufferVLX(const cl::BatchVLX& batch, const MemoryObject& src,
                         const MemoryObject& dst, const BatchEvents* waits,
                         cl::BatchEventVLX* event, uint64_t size, const std::string& name) {
  const bool has_waits = waits != nullptr && !waits->empty();
  cl_batch_event_vlx copied = nullptr;
  const cl_int status = clBatchCopyBufferVLXJEXT_SYS(
      batch(), src.global_mem, dst.global_mem, 0, 0, size,
      has_waits ? static_cast<cl_uint>(waits->size()) : 0, has_waits ? &waits->front()() : nullptr,
      event != nullptr ? &copied : nullptr, name.empty() ? nullptr : name.c_str());
  if (status != CL_SUCCESS) {
    std::cout << "Util::AddCopyBufferVLX: addCopyBufferVLX fail " << status << std::endl;
  } else if (event != nullptr) {
    *event = copied;
  }
  return status;
}

}  // namespace brivon::zelk::ops
