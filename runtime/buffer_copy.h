// Copies of whole buffers, appended to the host's batch.
#pragma once

#include <cstdint>
#include <string>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Copies that many bytes from the start of one memory to the start of the other, after the waits if
// there are any. Gives the runtime's status; a refused copy also leaves a message on standard
// output and the event as it was. The event may be null.
int32_t AddCopyBufferVLX(const cl::BatchVLX& batch, const MemoryObject& src,
                         const MemoryObject& dst, const BatchEvents* waits,
                         cl::BatchEventVLX* event, uint64_t size, const std::string& name);

}  // namespace brivon::zelk::ops
