// Buffers of the device runtime, and the queue's commands on them.
#include <cstdlib>

#include "platform/device_objects.h"
#include "platform/device_runtime.h"

namespace zelk_platform {

void NameBuffer(void* buffer, std::string name) {
  std::lock_guard lock(DeviceMutex());
  Find<Buffer>(buffer)->memory->name = std::move(name);
}

void CopyBytes(const Buffer& from, std::size_t from_position, const Buffer& to,
               std::size_t to_position, std::size_t count) {
  const std::byte* source = from.Range(from_position, count);
  std::byte* target = to.Range(to_position, count);
  Require(from.memory != to.memory || source + count <= target || target + count <= source,
          CL_MEM_COPY_OVERLAP);
  std::memcpy(target, source, count);
}

void FillBytes(const Buffer& buffer, const void* pattern, std::size_t pattern_size,
               std::size_t position, std::size_t count) {
  Require(pattern && pattern_size > 0 && pattern_size <= 128 &&
              (pattern_size & (pattern_size - 1)) == 0 && position % pattern_size == 0 &&
              count % pattern_size == 0,
          CL_INVALID_VALUE);
  std::byte* target = buffer.Range(position, count);
  for (std::size_t i = 0; i < count; i += pattern_size) {
    std::memcpy(target + i, pattern, pattern_size);
  }
}

namespace {

std::shared_ptr<Buffer> MakeBuffer(cl_context context, cl_mem_flags flags, std::size_t size,
                                   const void* host_memory) {
  auto buffer = std::make_shared<Buffer>();
  buffer->context = Find<Context>(context);
  Require(size > 0, CL_INVALID_BUFFER_SIZE);
  bool takes_host_memory = flags & (CL_MEM_USE_HOST_PTR | CL_MEM_COPY_HOST_PTR);
  Require(takes_host_memory == (host_memory != nullptr), CL_INVALID_HOST_PTR);
  // Zeroed memory costs nothing until it is touched, so a host can plan with huge tensors.
  void* bytes = std::calloc(size, 1);
  Require(bytes != nullptr, CL_MEM_OBJECT_ALLOCATION_FAILURE);
  buffer->memory = std::make_shared<Memory>(Memory{{static_cast<std::byte*>(bytes), std::free}});
  buffer->size = size;
  buffer->flags = flags;
  if (host_memory) std::memcpy(bytes, host_memory, size);
  return buffer;
}

std::shared_ptr<Buffer> MakeSubBuffer(cl_mem of, cl_mem_flags flags, cl_buffer_create_type type,
                                      const void* region) {
  auto parent = Find<Buffer>(of);
  Require(!parent->parent, CL_INVALID_MEM_OBJECT);
  Require(type == CL_BUFFER_CREATE_TYPE_REGION && region, CL_INVALID_VALUE);
  auto [origin, size] = *static_cast<const cl_buffer_region*>(region);
  Require(size > 0, CL_INVALID_BUFFER_SIZE);
  parent->Range(origin, size);
  auto buffer = std::make_shared<Buffer>(*parent);
  buffer->references = 1;
  buffer->parent = parent;
  buffer->offset = origin;
  buffer->size = size;
  if (flags) buffer->flags = flags;
  return buffer;
}

// The common frame of the queue's commands, which are done when the call returns.
template <class Body>
cl_int Enqueue(const char* entry_point, cl_command_queue queue, cl_uint wait_count,
               const cl_event* waits, cl_event* event, Body body) {
  return Answer(entry_point, [&] {
    Find<Queue>(queue);
    CheckWaits<Event>(wait_count, waits);
    body();
    if (event) *event = static_cast<cl_event>(Register(std::make_shared<Event>()));
  });
}

}  // namespace
}  // namespace zelk_platform

using namespace zelk_platform;

extern "C" {

cl_mem clCreateBuffer(cl_context context, cl_mem_flags flags, size_t size, void* host_memory,
                      cl_int* error) {
  return Create<cl_mem>(__func__, error,
                        [&] { return MakeBuffer(context, flags, size, host_memory); });
}

cl_mem clCreateBufferVLX(cl_context context, cl_mem_flags flags, size_t size, void* host_memory,
                         const void* properties, cl_int* error) {
  return Create<cl_mem>(__func__, error, [&] {
    Require(!properties, CL_INVALID_PROPERTY);
    return MakeBuffer(context, flags, size, host_memory);
  });
}

cl_mem clCreateSubBuffer(cl_mem buffer, cl_mem_flags flags, cl_buffer_create_type type,
                         const void* region, cl_int* error) {
  return Create<cl_mem>(__func__, error,
                        [&] { return MakeSubBuffer(buffer, flags, type, region); });
}

cl_mem clCreateSubBufferVLX(cl_mem buffer, cl_mem_flags flags, cl_uint type, const void* region,
                            const void* properties, cl_int* error) {
  return Create<cl_mem>(__func__, error, [&] {
    Require(!properties, CL_INVALID_PROPERTY);
    return MakeSubBuffer(buffer, flags, type, region);
  });
}

cl_int clRetainMemObject(cl_mem buffer) { return Retain<Buffer>(__func__, buffer); }
cl_int clReleaseMemObject(cl_mem buffer) { return Release<Buffer>(__func__, buffer); }

cl_int clGetMemObjectInfo(cl_mem buffer, cl_mem_info name, size_t size, void* value,
                          size_t* size_out) {
  return Answer(__func__, [&] {
    auto found = Find<Buffer>(buffer);
    Info info{size, value, size_out};
    switch (name) {
      case CL_MEM_TYPE:
        return info.Give(cl_mem_object_type{CL_MEM_OBJECT_BUFFER});
      case CL_MEM_FLAGS:
        return info.Give(found->flags);
      case CL_MEM_SIZE:
        return info.Give(found->size);
      case CL_MEM_REFERENCE_COUNT:
        return info.Give(cl_uint(found->references));
      case CL_MEM_CONTEXT:
        return info.Give(found->context->handle);
      case CL_MEM_ASSOCIATED_MEMOBJECT:
        return info.Give(found->parent ? found->parent->handle : nullptr);
      case CL_MEM_OFFSET:
        return info.Give(found->offset);
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

cl_int clEnqueueReadBuffer(cl_command_queue queue, cl_mem buffer, cl_bool, size_t position,
                           size_t count, void* to, cl_uint wait_count, const cl_event* waits,
                           cl_event* event) {
  return Enqueue(__func__, queue, wait_count, waits, event, [&] {
    const std::byte* from = Find<Buffer>(buffer)->Range(position, count);
    Require(to != nullptr, CL_INVALID_VALUE);
    std::memcpy(to, from, count);
  });
}

cl_int clEnqueueWriteBuffer(cl_command_queue queue, cl_mem buffer, cl_bool, size_t position,
                            size_t count, const void* from, cl_uint wait_count,
                            const cl_event* waits, cl_event* event) {
  return Enqueue(__func__, queue, wait_count, waits, event, [&] {
    std::byte* to = Find<Buffer>(buffer)->Range(position, count);
    Require(from != nullptr, CL_INVALID_VALUE);
    std::memcpy(to, from, count);
  });
}

cl_int clEnqueueFillBuffer(cl_command_queue queue, cl_mem buffer, const void* pattern,
                           size_t pattern_size, size_t position, size_t count, cl_uint wait_count,
                           const cl_event* waits, cl_event* event) {
  return Enqueue(__func__, queue, wait_count, waits, event,
                 [&] { FillBytes(*Find<Buffer>(buffer), pattern, pattern_size, position, count); });
}

cl_int clEnqueueCopyBuffer(cl_command_queue queue, cl_mem from, cl_mem to, size_t from_position,
                           size_t to_position, size_t count, cl_uint wait_count,
                           const cl_event* waits, cl_event* event) {
  return Enqueue(__func__, queue, wait_count, waits, event, [&] {
    CopyBytes(*Find<Buffer>(from), from_position, *Find<Buffer>(to), to_position, count);
  });
}

}  // extern "C"
