#include "runtime/buffer_copy.h"

#include "framework/log.h"
#include "runtime/wait_list.h"

namespace brivon::zelk::ops {

int32_t AddCopyBufferVLX(const cl::BatchVLX& batch, const MemoryObject& src,
                         const MemoryObject& dst, const BatchEvents* waits,
                         cl::BatchEventVLX* event, uint64_t size, const std::string& name) {
  const WaitList wait_list(waits);
  cl_batch_event_vlx copied = nullptr;
  const cl_int status = clBatchCopyBufferVLXJEXT_SYS(
      batch(), src.global_mem, dst.global_mem, 0, 0, size, wait_list.count, wait_list.events,
      event != nullptr ? &copied : nullptr, name.empty() ? nullptr : name.c_str());
  if (status != CL_SUCCESS) {
    PrintLine("Util::AddCopyBufferVLX: addCopyBufferVLX fail ", status);
  } else if (event != nullptr) {
    *event = copied;
  }
  return status;
}

}  // namespace brivon::zelk::ops
