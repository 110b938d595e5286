#include "platform/device_objects.h"

#include <cstdint>
#include <map>

#include "platform/device_runtime.h"

namespace zelk_platform {
namespace {

// Upper half of every handle: no address, so a host that looks behind a handle fails at once.
constexpr std::uintptr_t kHandleMark = 0x5A454C4B;

struct PlannedRefusal {
  int status;
  int after;
};

struct State {
  std::mutex mutex;
  std::map<const void*, std::shared_ptr<Object>> objects;
  std::uintptr_t handles = 0;
  std::multimap<std::string, PlannedRefusal, std::less<>> refusals;
  std::map<std::string, std::vector<std::string>, std::less<>> added_kernels;  // by program
};

State& TheState() {
  static State& state = *new State;  // never destroyed: hosts release handles from static objects
  return state;
}

}  // namespace

std::mutex& DeviceMutex() { return TheState().mutex; }

std::optional<cl_int> TakeRefusal(const char* entry_point) {
  auto& refusals = TheState().refusals;
  auto planned = refusals.find(entry_point);
  if (planned == refusals.end() || planned->second.after-- > 0) return std::nullopt;
  cl_int status = planned->second.status;
  refusals.erase(planned);
  return status;
}

std::vector<std::string> AddedKernels(const std::string& program) {
  const auto& added = TheState().added_kernels;
  auto found = added.find(program);
  return found == added.end() ? std::vector<std::string>() : found->second;
}

void* Register(std::shared_ptr<Object> object) {
  State& state = TheState();
  void* handle = reinterpret_cast<void*>((kHandleMark << 32) + ++state.handles);
  object->handle = handle;
  state.objects[handle] = std::move(object);
  return handle;
}

bool IsHandle(const void* value) {
  return reinterpret_cast<std::uintptr_t>(value) >> 32 == kHandleMark;
}

std::shared_ptr<Object> Find(const void* handle) {
  const auto& objects = TheState().objects;
  auto found = objects.find(handle);
  return found == objects.end() ? nullptr : found->second;
}

void Forget(const Object& object) { TheState().objects.erase(object.handle); }

void RefuseNext(std::string_view entry_point, int status, int after) {
  std::lock_guard lock(DeviceMutex());
  TheState().refusals.emplace(entry_point, PlannedRefusal{status, after});
}

void AddKernel(std::string_view program, std::string kernel) {
  std::lock_guard lock(DeviceMutex());
  TheState().added_kernels[std::string(program)].push_back(std::move(kernel));
}

std::string LiveObjects() {
  std::lock_guard lock(DeviceMutex());
  State& state = TheState();
  std::map<std::string, int> counts;
  for (const auto& [handle, object] : state.objects) {
    // The platform and the device belong to the runtime, which holds one reference itself.
    bool own = dynamic_cast<Platform*>(object.get()) || dynamic_cast<Device*>(object.get());
    if (!own || object->references > 1) ++counts[object->Kind()];
  }
  for (const auto& [entry_point, planned] : state.refusals)
    ++counts["unmet refusal of " + entry_point];
  state.refusals.clear();
  state.added_kernels.clear();
  std::string lines;
  for (const auto& [kind, count] : counts) lines += kind + " " + std::to_string(count) + "\n";
  return lines;
}

}  // namespace zelk_platform
