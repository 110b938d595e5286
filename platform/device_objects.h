// The objects behind the device runtime's handles, and the frame of its entry points.
#pragma once

#define CL_TARGET_OPENCL_VERSION 120
#define CL_USE_DEPRECATED_OPENCL_1_1_APIS
#include <CL/opencl.h>

#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelk_platform {

// Thrown where a call can't be carried out; its entry point answers the status.
struct Refusal {
  cl_int status;
};

inline void Require(bool condition, cl_int status) {
  if (!condition) throw Refusal{status};
}

struct Object {
  virtual ~Object() = default;
  virtual const char* Kind() const = 0;
  void* handle = nullptr;
  int references = 1;  // the host's; objects that need each other share ownership besides
};

template <class Type>
struct ObjectOf : Object {
  const char* Kind() const override { return Type::kKind; }
};

struct Platform : ObjectOf<Platform> {
  static constexpr const char* kKind = "platform";
  static constexpr cl_int kInvalid = CL_INVALID_PLATFORM;
};

struct Device : ObjectOf<Device> {
  static constexpr const char* kKind = "device";
  static constexpr cl_int kInvalid = CL_INVALID_DEVICE;
  unsigned profiling_buffer_size = 0;
};

struct Context : ObjectOf<Context> {
  static constexpr const char* kKind = "context";
  static constexpr cl_int kInvalid = CL_INVALID_CONTEXT;
};

struct Queue : ObjectOf<Queue> {
  static constexpr const char* kKind = "queue";
  static constexpr cl_int kInvalid = CL_INVALID_COMMAND_QUEUE;
  std::shared_ptr<Context> context;
  cl_command_queue_properties properties = 0;
};

struct Event : ObjectOf<Event> {  // work is done by the time its event exists
  static constexpr const char* kKind = "event";
  static constexpr cl_int kInvalid = CL_INVALID_EVENT;
};

struct Memory {
  std::unique_ptr<std::byte, void (*)(void*)> bytes;
  std::string name = "unnamed";
};

struct Buffer : ObjectOf<Buffer> {
  static constexpr const char* kKind = "buffer";
  static constexpr cl_int kInvalid = CL_INVALID_MEM_OBJECT;

  std::byte* At(std::size_t position) const { return memory->bytes.get() + offset + position; }
  // The start of a range that must lie inside the buffer.
  std::byte* Range(std::size_t position, std::size_t count) const {
    Require(count > 0 && position <= size && count <= size - position, CL_INVALID_VALUE);
    return At(position);
  }
  std::string Name(std::size_t position = 0) const {
    return memory->name + "+" + std::to_string(offset + position);
  }

  std::shared_ptr<Context> context;
  std::shared_ptr<Buffer> parent;
  std::shared_ptr<Memory> memory;
  std::size_t offset = 0;
  std::size_t size = 0;
  cl_mem_flags flags = 0;
};

struct Program : ObjectOf<Program> {
  static constexpr const char* kKind = "program";
  static constexpr cl_int kInvalid = CL_INVALID_PROGRAM;

  std::shared_ptr<Context> context;
  std::string name = "?";
  std::optional<std::vector<std::string>> kernels;  // none: a program this device can't look into
  std::optional<std::string> source;
  std::string options;
  std::string log;
  cl_build_status status = CL_BUILD_NONE;
};

struct Argument {
  std::string text;
  std::shared_ptr<Buffer> buffer;  // stays usable when the host has released its handle
};

struct Kernel : ObjectOf<Kernel> {
  static constexpr const char* kKind = "kernel";
  static constexpr cl_int kInvalid = CL_INVALID_KERNEL;

  bool TakesArguments() const { return name != "empty"; }

  std::shared_ptr<Program> program;
  std::string name;
  std::vector<std::optional<Argument>> arguments;
};

struct Batch : ObjectOf<Batch> {
  static constexpr const char* kKind = "batch";
  static constexpr cl_int kInvalid = CL_INVALID_VALUE;
  std::string text;
  std::vector<std::vector<std::size_t>> waits;  // of each command: the positions of others
  bool finalized = false;
};

struct BatchEvent : ObjectOf<BatchEvent> {
  static constexpr const char* kKind = "batch event";
  static constexpr cl_int kInvalid = CL_INVALID_EVENT;
  std::shared_ptr<Batch> batch;
  std::size_t command = 0;
};

// One call at a time works on the device.
std::mutex& DeviceMutex();

// The functions below need the mutex, which entry points take in Answer.

// The status that a test asked for in place of this call.
std::optional<cl_int> TakeRefusal(const char* entry_point);

// The kernels that a test added to the program of that name.
std::vector<std::string> AddedKernels(const std::string& program);

// Gives the object its handle. Handles are numbers that never return, so that a released one is
// recognised for ever.
void* Register(std::shared_ptr<Object> object);
// Whether a value has the form of a handle, be it alive or released.
bool IsHandle(const void* value);
// The living object of a handle, or null.
std::shared_ptr<Object> Find(const void* handle);
void Forget(const Object& object);

template <class Type>
std::shared_ptr<Type> Find(const void* handle) {
  auto object = std::dynamic_pointer_cast<Type>(Find(handle));
  Require(object != nullptr, Type::kInvalid);
  return object;
}

// Carries out one call: alone on the device, with every failure as a status.
template <class Body>
cl_int Answer(const char* entry_point, Body body) {
  std::lock_guard lock(DeviceMutex());
  try {
    if (auto status = TakeRefusal(entry_point)) return *status;
    body();
    return CL_SUCCESS;
  } catch (const Refusal& refusal) {
    return refusal.status;
  } catch (const std::bad_alloc&) {
    return CL_OUT_OF_HOST_MEMORY;
  }
}

// The same for a call whose body returns a new object.
template <class Handle, class Body>
Handle Create(const char* entry_point, cl_int* error, Body body) {
  void* handle = nullptr;
  cl_int status = Answer(entry_point, [&] { handle = Register(body()); });
  if (error) *error = status;
  return static_cast<Handle>(handle);
}

template <class Type>
cl_int Retain(const char* entry_point, void* handle) {
  return Answer(entry_point, [&] { ++Find<Type>(handle)->references; });
}

template <class Type>
cl_int Release(const char* entry_point, void* handle) {
  return Answer(entry_point, [&] {
    auto object = Find<Type>(handle);
    if (--object->references == 0) Forget(*object);
  });
}

// A wait list names living events, or is absent.
template <class Type>
void CheckWaits(cl_uint count, const void* events) {
  Require((count == 0) == (events == nullptr), CL_INVALID_EVENT_WAIT_LIST);
  for (cl_uint i = 0; i < count; ++i) {
    void* event = static_cast<void* const*>(events)[i];
    Require(dynamic_cast<Type*>(Find(event).get()), CL_INVALID_EVENT_WAIT_LIST);
  }
}

void CopyBytes(const Buffer& from, std::size_t from_position, const Buffer& to,
               std::size_t to_position, std::size_t count);
void FillBytes(const Buffer& buffer, const void* pattern, std::size_t pattern_size,
               std::size_t position, std::size_t count);

// Where an information query wants its answer.
struct Info {
  std::size_t size;
  void* value;
  std::size_t* size_out;

  void Give(const void* bytes, std::size_t count) const {
    Require(!value || size >= count, CL_INVALID_VALUE);
    if (value && count) std::memcpy(value, bytes, count);
    if (size_out) *size_out = count;
  }
  template <class Number>
  void Give(Number number) const {
    Give(&number, sizeof number);
  }
  void Give(const std::string& text) const { Give(text.c_str(), text.size() + 1); }
  void Give(const char* text) const { Give(text, std::strlen(text) + 1); }
};

}  // namespace zelk_platform
