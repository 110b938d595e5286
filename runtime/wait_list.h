// The events that a command waits for, as the device runtime takes them.
#pragma once

#include "zelk/records.h"

namespace brivon::zelk::ops {

struct WaitList {
  cl_uint count;
  const cl_batch_event_vlx* events;  // null for none

  explicit WaitList(const BatchEvents* waits)  // null for none, too
      : count(waits == nullptr ? 0 : static_cast<cl_uint>(waits->size())),
        events(count == 0 ? nullptr : &waits->front()()) {}
};

}  // namespace brivon::zelk::ops
