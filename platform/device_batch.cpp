// Command batches of the device runtime: what is appended is carried out at once and kept as text.
#include "platform/device_objects.h"
#include "platform/device_rectangles.h"
#include "platform/device_runtime.h"

namespace zelk_platform {

std::string BatchText(void* batch) {
  std::lock_guard lock(DeviceMutex());
  return Find<Batch>(batch)->text;
}

std::vector<std::vector<std::size_t>> BatchWaits(void* batch) {
  std::lock_guard lock(DeviceMutex());
  return Find<Batch>(batch)->waits;
}

namespace {

constexpr cl_uint kCopyRectangle = 0x214E;
constexpr cl_uint kFillRectangle = 0x214F;

struct CopyRectangleDescriptor {
  static constexpr std::uint32_t kKind = 0x2172;
  std::uint32_t kind;
  std::uint32_t mode;
  void* from;
  void* to;
  const std::uint64_t* from_position;
  const std::uint64_t* to_position;
  const std::uint64_t* region;
  std::uint64_t from_pitch_1, from_pitch_2, to_pitch_1, to_pitch_2, from_pitch_3, to_pitch_3;
};
static_assert(sizeof(CopyRectangleDescriptor) == 96);

struct FillRectangleDescriptor {
  static constexpr std::uint32_t kKind = 0x2174;
  std::uint32_t kind;
  std::uint32_t mode;
  void* to;
  const std::uint64_t* position;
  const std::uint64_t* region;
  std::uint64_t pitch[3];
  const void* pattern;
  std::uint64_t pattern_size;
};
static_assert(sizeof(FillRectangleDescriptor) == 72);

struct Waits {
  cl_uint count;
  const void* events;
};

// The common frame of everything that is appended. The body carries the command out and returns its
// text: the line, and the lines below it if there are any.
struct Command {
  std::string line;
  std::string details = "";
};

template <class Body>
cl_int Append(const char* entry_point, void* batch, Waits waits, void** event, const char* name,
              Body body) {
  return Answer(entry_point, [&] {
    auto found = Find<Batch>(batch);
    Require(!found->finalized, CL_INVALID_OPERATION);
    CheckWaits<BatchEvent>(waits.count, waits.events);
    std::vector<std::size_t> waited_commands;
    for (cl_uint i = 0; i < waits.count; ++i) {
      auto waited = Find<BatchEvent>(static_cast<void* const*>(waits.events)[i]);
      Require(waited->batch == found, CL_INVALID_EVENT_WAIT_LIST);
      waited_commands.push_back(waited->command);
    }
    Command command = body();
    found->text += command.line + (name ? " \"" + std::string(name) + "\"" : "") + " after " +
                   std::to_string(waits.count) + "\n" + command.details;
    found->waits.push_back(std::move(waited_commands));
    if (event) {
      auto made = std::make_shared<BatchEvent>();
      made->batch = found;
      made->command = found->waits.size() - 1;
      *event = Register(made);
    }
  });
}

std::string PatternText(const void* pattern, std::size_t size) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (std::size_t i = 0; i < size; ++i) {
    unsigned char byte = static_cast<const unsigned char*>(pattern)[i];
    text += {kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return text;
}

void CheckWorkSizes(cl_uint dimensions, const size_t* global, const size_t* local) {
  Require(dimensions >= 1 && dimensions <= 3, CL_INVALID_WORK_DIMENSION);
  size_t group = 1;
  for (cl_uint i = 0; i < dimensions; ++i) {
    Require(global && global[i] > 0, CL_INVALID_GLOBAL_WORK_SIZE);
    if (!local) continue;
    Require(local[i] > 0 && local[i] <= kMaxWorkGroupSize && global[i] % local[i] == 0,
            CL_INVALID_WORK_GROUP_SIZE);
    group *= local[i];
  }
  Require(group <= kMaxWorkGroupSize, CL_INVALID_WORK_GROUP_SIZE);
}

std::string ArgumentsText(const Kernel& kernel) {
  if (!kernel.TakesArguments()) return "";
  Require(!kernel.arguments.empty(), CL_INVALID_KERNEL_ARGS);
  std::string text;
  for (const auto& argument : kernel.arguments) {
    Require(argument.has_value(), CL_INVALID_KERNEL_ARGS);
    text += (text.empty() ? "  " : ", ") + argument->text;
  }
  return text + "\n";
}

Command Copy(const CopyRectangleDescriptor& copy) {
  Require(copy.kind == copy.kKind && (copy.mode == 1 || copy.mode == 2), CL_INVALID_VALUE);
  Placement from{Find<Buffer>(copy.from),
                 copy.from_position,
                 {copy.from_pitch_1, copy.from_pitch_2, copy.from_pitch_3}};
  Placement to{
      Find<Buffer>(copy.to), copy.to_position, {copy.to_pitch_1, copy.to_pitch_2, copy.to_pitch_3}};
  CopyRectangle(from, to, copy.region);
  return {"copy rectangle " + from.buffer->Name() + " -> " + to.buffer->Name() + " mode " +
              std::to_string(copy.mode),
          "  region " + SizesText(copy.region, 4, 'x') + ", from " + from.Text() + ", to " +
              to.Text() + "\n"};
}

Command Fill(const FillRectangleDescriptor& fill) {
  Require(fill.kind == fill.kKind && fill.mode == 2, CL_INVALID_VALUE);
  Placement to{Find<Buffer>(fill.to), fill.position, {fill.pitch[0], fill.pitch[1], fill.pitch[2]}};
  FillRectangle(to, fill.region, fill.pattern, fill.pattern_size);
  return {"fill rectangle " + to.buffer->Name() + " mode 2 with " +
              PatternText(fill.pattern, fill.pattern_size),
          "  region " + SizesText(fill.region, 4, 'x') + ", at " + to.Text() + "\n"};
}

}  // namespace
}  // namespace zelk_platform

using namespace zelk_platform;

extern "C" {

void* clCreateBatchVLX(cl_context context, cl_device_id device, cl_command_queue queue,
                       const void* properties, cl_int* error) {
  return Create<void*>(__func__, error, [&] {
    Find<Context>(context);
    Find<Device>(device);
    Find<Queue>(queue);
    Require(!properties, CL_INVALID_PROPERTY);
    return std::make_shared<Batch>();
  });
}

cl_int clRetainBatchVLX(void* batch) { return Retain<Batch>(__func__, batch); }
cl_int clReleaseBatchVLX(void* batch) { return Release<Batch>(__func__, batch); }
cl_int clRetainBatchEventVLX(void* event) { return Retain<BatchEvent>(__func__, event); }
cl_int clReleaseBatchEventVLX(void* event) { return Release<BatchEvent>(__func__, event); }

cl_int clFinalizeBatchVLX(void* batch) {
  return Answer(__func__, [&] {
    auto found = Find<Batch>(batch);
    Require(!found->finalized, CL_INVALID_OPERATION);
    found->finalized = true;
  });
}

cl_int clGetBatchInfoVLX(void* batch, cl_uint what, size_t size, void* value, size_t* size_out) {
  return Answer(__func__, [&] {
    Require(what == zelk_platform::kBatchTextInfo, CL_INVALID_VALUE);
    Info{size, value, size_out}.Give(Find<Batch>(batch)->text.c_str());
  });
}

cl_int clBatchNDRangeKernelVLX(void* batch, cl_kernel kernel, cl_uint dimensions,
                               const size_t* offset, const size_t* global, const size_t* local,
                               cl_uint wait_count, const void* waits, void** event,
                               const char* name) {
  return Append(__func__, batch, {wait_count, waits}, event, name, [&]() -> Command {
    auto found = Find<Kernel>(kernel);
    CheckWorkSizes(dimensions, global, local);
    Require(event != nullptr, CL_INVALID_VALUE);
    std::string line = "launch " + found->program->name + ":" + found->name + " " +
                       SizesText(global, dimensions, 'x');
    if (local) line += "/" + SizesText(local, dimensions, 'x');
    if (offset) line += " from " + SizesText(offset, dimensions, 'x');
    return {line, ArgumentsText(*found)};
  });
}

cl_int clBatchCopyBufferVLX(void* batch, cl_mem from, cl_mem to, size_t from_position,
                            size_t to_position, size_t count, cl_uint wait_count, const void* waits,
                            void** event, const char* name) {
  return Append(__func__, batch, {wait_count, waits}, event, name, [&]() -> Command {
    auto source = Find<Buffer>(from), target = Find<Buffer>(to);
    CopyBytes(*source, from_position, *target, to_position, count);
    return {"copy " + source->Name(from_position) + " -> " + target->Name(to_position) + " " +
            std::to_string(count) + " bytes"};
  });
}

cl_int clBatchFillBufferVLX(void* batch, cl_mem buffer, const void* pattern, size_t pattern_size,
                            size_t position, size_t count, cl_uint wait_count, const void* waits,
                            void** event, const char* name) {
  return Append(__func__, batch, {wait_count, waits}, event, name, [&]() -> Command {
    auto target = Find<Buffer>(buffer);
    Require(event != nullptr, CL_INVALID_VALUE);
    FillBytes(*target, pattern, pattern_size, position, count);
    return {"fill " + target->Name(position) + " " + std::to_string(count) + " bytes with " +
            PatternText(pattern, pattern_size)};
  });
}

cl_int clBatchCopyBufferAdvanceVLX(void* batch, cl_uint kind, const void* descriptor,
                                   cl_uint wait_count, const void* waits, void** event,
                                   const char* name) {
  return Append(__func__, batch, {wait_count, waits}, event, name, [&]() -> Command {
    Require(descriptor && event, CL_INVALID_VALUE);
    switch (kind) {
      case kCopyRectangle:
        return Copy(*static_cast<const CopyRectangleDescriptor*>(descriptor));
      case kFillRectangle:
        return Fill(*static_cast<const FillRectangleDescriptor*>(descriptor));
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

cl_int clBatchCopyBufferRectVLX(void* batch, cl_mem from, cl_mem to, const size_t* from_origin,
                                const size_t* to_origin, const size_t* region,
                                size_t from_row_pitch, size_t from_slice_pitch, size_t to_row_pitch,
                                size_t to_slice_pitch, cl_uint wait_count, const void* waits,
                                void** event, const char* name) {
  return Append(__func__, batch, {wait_count, waits}, event, name, [&]() -> Command {
    Require(from_origin && to_origin && region, CL_INVALID_VALUE);
    FourSizes from_position = {from_origin[0], from_origin[1], from_origin[2], 0};
    FourSizes to_position = {to_origin[0], to_origin[1], to_origin[2], 0};
    FourSizes extents = {region[0], region[1], region[2], 1};
    CopyRectangleDescriptor copy{CopyRectangleDescriptor::kKind,
                                 1,
                                 from,
                                 to,
                                 from_position,
                                 to_position,
                                 extents,
                                 from_row_pitch,
                                 from_slice_pitch,
                                 to_row_pitch,
                                 to_slice_pitch,
                                 0,
                                 0};
    return Copy(copy);
  });
}

}  // extern "C"
