// The entry points of the device runtime for the device itself, contexts, queues and events.
#include "platform/device_runtime.h"

#include <cstdio>

#include "platform/device_objects.h"

using namespace zelk_platform;

namespace {

struct Machine {
  std::shared_ptr<Platform> platform = std::make_shared<Platform>();
  std::shared_ptr<Device> device = std::make_shared<Device>();
};

// The one platform with its one device; needs the device's mutex.
const Machine& TheMachine() {
  static const Machine* machine = [] {
    auto* made = new Machine;
    Register(made->platform);
    Register(made->device);
    return made;
  }();
  return *machine;
}

void CheckDevices(cl_uint count, const cl_device_id* devices) {
  Require(count > 0 && devices, CL_INVALID_VALUE);
  for (cl_uint i = 0; i < count; ++i) Find<Device>(devices[i]);
}

template <class Handle>
void GiveList(void* handle, cl_uint entries, Handle* list, cl_uint* count) {
  Require(list ? entries > 0 : count != nullptr, CL_INVALID_VALUE);
  if (list) *list = static_cast<Handle>(handle);
  if (count) *count = 1;
}

}  // namespace

extern "C" {

cl_int clGetPlatformIDs(cl_uint entries, cl_platform_id* platforms, cl_uint* count) {
  return Answer(__func__,
                [&] { GiveList(TheMachine().platform->handle, entries, platforms, count); });
}

cl_int clGetPlatformInfo(cl_platform_id platform, cl_platform_info name, size_t size, void* value,
                         size_t* size_out) {
  return Answer(__func__, [&] {
    Find<Platform>(platform);
    Info info{size, value, size_out};
    switch (name) {
      case CL_PLATFORM_PROFILE:
        return info.Give("FULL_PROFILE");
      case CL_PLATFORM_VERSION:
        return info.Give("OpenCL 1.2 ZELK");
      case CL_PLATFORM_NAME:
        return info.Give("ZELK");
      case CL_PLATFORM_VENDOR:
        return info.Give("ZELK");
      case CL_PLATFORM_EXTENSIONS:
        return info.Give("");
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

cl_int clGetDeviceIDs(cl_platform_id platform, cl_device_type type, cl_uint entries,
                      cl_device_id* devices, cl_uint* count) {
  return Answer(__func__, [&] {
    if (platform) Find<Platform>(platform);
    Require(type & (CL_DEVICE_TYPE_ACCELERATOR | CL_DEVICE_TYPE_DEFAULT), CL_DEVICE_NOT_FOUND);
    GiveList(TheMachine().device->handle, entries, devices, count);
  });
}

cl_int clGetDeviceInfo(cl_device_id device, cl_device_info name, size_t size, void* value,
                       size_t* size_out) {
  return Answer(__func__, [&] {
    auto found = Find<Device>(device);
    Info info{size, value, size_out};
    switch (name) {
      case CL_DEVICE_TYPE:
        return info.Give(cl_device_type{CL_DEVICE_TYPE_ACCELERATOR});
      case CL_DEVICE_PLATFORM:
        return info.Give(TheMachine().platform->handle);
      case CL_DEVICE_NAME:
        return info.Give("ZELK");
      case CL_DEVICE_VENDOR:
        return info.Give("ZELK");
      case CL_DEVICE_VERSION:
        return info.Give("OpenCL 1.2 ZELK");
      case CL_DEVICE_PROFILE:
        return info.Give("FULL_PROFILE");
      case CL_DEVICE_EXTENSIONS:
        return info.Give("");
      case CL_DEVICE_MAX_COMPUTE_UNITS:
        return info.Give(cl_uint{kComputeUnits});
      case CL_DEVICE_MAX_WORK_GROUP_SIZE:
        return info.Give(size_t{kMaxWorkGroupSize});
      case CL_DEVICE_MAX_WORK_ITEM_DIMENSIONS:
        return info.Give(cl_uint{3});
      case CL_DEVICE_MEM_BASE_ADDR_ALIGN:
        return info.Give(cl_uint{8});
      case CL_DEVICE_AVAILABLE:
        return info.Give(cl_bool{CL_TRUE});
      case CL_DEVICE_REFERENCE_COUNT:
        return info.Give(cl_uint(found->references));
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

cl_int clRetainDevice(cl_device_id device) { return Retain<Device>(__func__, device); }

cl_int clReleaseDevice(cl_device_id device) {
  return Answer(__func__, [&] {
    auto found = Find<Device>(device);
    Require(found->references > 1, CL_INVALID_DEVICE);  // the last reference is the runtime's
    --found->references;
  });
}

cl_context clCreateContext(const cl_context_properties*, cl_uint count, const cl_device_id* devices,
                           void (*)(const char*, const void*, size_t, void*), void*,
                           cl_int* error) {
  return Create<cl_context>(__func__, error, [&] {
    CheckDevices(count, devices);
    return std::make_shared<Context>();
  });
}

cl_int clRetainContext(cl_context context) { return Retain<Context>(__func__, context); }
cl_int clReleaseContext(cl_context context) { return Release<Context>(__func__, context); }

cl_int clGetContextInfo(cl_context context, cl_context_info name, size_t size, void* value,
                        size_t* size_out) {
  return Answer(__func__, [&] {
    auto found = Find<Context>(context);
    Info info{size, value, size_out};
    switch (name) {
      case CL_CONTEXT_REFERENCE_COUNT:
        return info.Give(cl_uint(found->references));
      case CL_CONTEXT_NUM_DEVICES:
        return info.Give(cl_uint{1});
      case CL_CONTEXT_DEVICES:
        return info.Give(TheMachine().device->handle);
      case CL_CONTEXT_PROPERTIES:
        return info.Give(nullptr, 0);
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

cl_command_queue clCreateCommandQueue(cl_context context, cl_device_id device,
                                      cl_command_queue_properties properties, cl_int* error) {
  return Create<cl_command_queue>(__func__, error, [&] {
    auto queue = std::make_shared<Queue>();
    queue->context = Find<Context>(context);
    Find<Device>(device);
    queue->properties = properties;
    return queue;
  });
}

cl_int clRetainCommandQueue(cl_command_queue queue) { return Retain<Queue>(__func__, queue); }
cl_int clReleaseCommandQueue(cl_command_queue queue) { return Release<Queue>(__func__, queue); }

cl_int clGetCommandQueueInfo(cl_command_queue queue, cl_command_queue_info name, size_t size,
                             void* value, size_t* size_out) {
  return Answer(__func__, [&] {
    auto found = Find<Queue>(queue);
    Info info{size, value, size_out};
    switch (name) {
      case CL_QUEUE_CONTEXT:
        return info.Give(found->context->handle);
      case CL_QUEUE_DEVICE:
        return info.Give(TheMachine().device->handle);
      case CL_QUEUE_REFERENCE_COUNT:
        return info.Give(cl_uint(found->references));
      case CL_QUEUE_PROPERTIES:
        return info.Give(found->properties);
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

cl_int clFlush(cl_command_queue queue) {
  return Answer(__func__, [&] { Find<Queue>(queue); });
}
cl_int clFinish(cl_command_queue queue) {
  return Answer(__func__, [&] { Find<Queue>(queue); });
}

cl_int clRetainEvent(cl_event event) { return Retain<Event>(__func__, event); }
cl_int clReleaseEvent(cl_event event) { return Release<Event>(__func__, event); }

cl_int clWaitForEvents(cl_uint count, const cl_event* events) {
  return Answer(__func__, [&] {
    Require(count > 0 && events, CL_INVALID_VALUE);
    CheckWaits<Event>(count, events);
  });
}

cl_int clGetEventInfo(cl_event event, cl_event_info name, size_t size, void* value,
                      size_t* size_out) {
  return Answer(__func__, [&] {
    auto found = Find<Event>(event);
    Info info{size, value, size_out};
    switch (name) {
      case CL_EVENT_COMMAND_EXECUTION_STATUS:
        return info.Give(cl_int{CL_COMPLETE});
      case CL_EVENT_REFERENCE_COUNT:
        return info.Give(cl_uint(found->references));
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

cl_int clUnloadCompiler() {
  return Answer(__func__, [] {});
}

cl_int clEnqueueBatchVLX(void* queue, void* batch, cl_uint wait_count, const void* waits,
                         cl_event* event) {
  return Answer(__func__, [&] {
    Find<Queue>(queue);
    Find<Batch>(batch);
    CheckWaits<Event>(wait_count, waits);
    if (event) *event = static_cast<cl_event>(Register(std::make_shared<Event>()));
  });
}

void clVersionVLX() { std::puts("ZELK device runtime 1.0"); }
cl_int clCheckLibVLX() { return 1; }

cl_int clSetProfilingBufferSizeVLX(cl_device_id device, unsigned size) {
  return Answer(__func__, [&] { Find<Device>(device)->profiling_buffer_size = size; });
}

cl_int clGetProfilingBufferInfoVLX(cl_device_id device, size_t size, void* value,
                                   size_t* size_out) {
  return Answer(__func__, [&] {
    Info{size, value, size_out}.Give(Find<Device>(device)->profiling_buffer_size);
  });
}

}  // extern "C"
