// What a kernel is told: values, buffers and local memory, each under the name that messages use.
// Every tile has such a list, so it takes no memory from the heap.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <span>
#include <string>
#include <type_traits>
#include <utility>

#include "framework/log.h"
#include "framework/mapped_memory.h"

namespace brivon::zelk::ops {

struct LocalMemory {
  uint32_t size;
};

class Argument {
 public:
  Argument() {}  // room for one, in a list

  // Bound at the width of its C++ type.
  template <class T>
  requires std::is_arithmetic_v<T> Argument(const char* name, T number)
      : Argument(name, Kind::kValue, sizeof number) {
    std::memcpy(bytes_, &number, sizeof number);
    print_ = [](const void* bytes) {
      const char* end = std::is_same_v<T, bool> ? "\n" : "";  // flags stand apart in the log
      return TextOf(+*static_cast<const T*>(bytes), end);
    };
  }
  // Records are read when the kernel is launched, so they can't be temporary.
  template <class T>
  requires std::is_class_v<T> Argument(const char* name, const T& record)
      : Argument(name, Kind::kRecord, sizeof record) {
    static_assert(std::is_trivially_copyable_v<T>);
    record_ = &record;
  }
  template <class T>
  requires std::is_class_v<T> Argument(const char* name, const T&& record)
  = delete;
  // Null, the buffer of memory that isn't there, is refused.
  Argument(const char* name, PlacedBuffer placed)
      : Argument(name, placed.buffer == nullptr ? Kind::kMissingBuffer : Kind::kBuffer,
                 sizeof placed.buffer) {
    std::memcpy(bytes_, &placed.buffer, sizeof placed.buffer);
    memory_ = placed.kind;
  }
  Argument(const char* name, LocalMemory memory)
      : Argument(name, Kind::kLocalMemory, memory.size) {}

  // For memory that may be absent: the kernel takes the null handle.
  static Argument Nullable(const char* name, PlacedBuffer buffer) {
    Argument argument(name, buffer);
    argument.kind_ = Kind::kBuffer;
    return argument;
  }
  // For kernels that take a number in fewer bits: with one that they can't hold, the launch fails.
  template <class Taken, class Number>
  static Argument As(const char* name, Number number) {
    if (std::in_range<Taken>(number)) return {name, static_cast<Taken>(number)};
    Argument argument(name, number);
    argument.kind_ = Kind::kTooLarge;
    return argument;
  }
  // For kernels of which some do without it: a refusal is ignored, and no message shows it.
  static Argument Optional(const char* name, int32_t number) {
    Argument argument(name, number);
    argument.kind_ = Kind::kOptional;
    argument.print_ = nullptr;
    return argument;
  }

  const char* name() const { return name_; }
  const char* group() const { return group_; }  // as messages call it
  bool is_buffer() const { return kind_ == Kind::kBuffer || kind_ == Kind::kMissingBuffer; }
  MemoryType memory() const { return memory_; }  // that a buffer lies in
  bool is_number() const { return print_ != nullptr; }
  bool is_too_large() const { return kind_ == Kind::kTooLarge; }

  int Bind(const cl::Kernel& kernel, size_t index) const {  // the runtime's status
    if (kind_ == Kind::kMissingBuffer) return CL_INVALID_MEM_OBJECT;
    const void* value = kind_ == Kind::kRecord ? record_ : bytes_;
    const int status = clSetKernelArgJSTD_SYS(kernel(), static_cast<cl_uint>(index), size_,
                                              kind_ == Kind::kLocalMemory ? nullptr : value);
    return kind_ == Kind::kOptional ? CL_SUCCESS : status;
  }

  std::string Value() const {  // of a number
    return print_(bytes_);
  }
  // "height_size = 8" or "_input is a buffer"
  friend std::ostream& operator<<(std::ostream& out, const Argument& argument) {
    return out << argument.name_
               << (argument.is_number() ? " = " + argument.Value() : " is a buffer");
  }

 private:
  friend class ArgumentList;
  enum class Kind : uint8_t {
    kValue,
    kOptional,
    kTooLarge,
    kRecord,
    kBuffer,
    kMissingBuffer,
    kLocalMemory
  };

  Argument(const char* name, Kind kind, size_t size)
      : name_(name),
        group_("GenKernels"),
        print_(nullptr),
        size_(static_cast<uint32_t>(size)),
        kind_(kind) {}

  const char* name_;
  const char* group_;
  std::string (*print_)(const void* bytes);  // for numbers
  union {
    unsigned char bytes_[8];
    const void* record_;
  };
  uint32_t size_;
  MemoryType memory_ = kNoMemory;
  Kind kind_;
};

// For arguments that depend on the tile.
class ArgumentList {
 public:
  // As many as any kernel takes: a generated one for bytes whose inputs broadcast.
  static constexpr size_t kCapacity = 44;

  ArgumentList() = default;
  ArgumentList(std::initializer_list<Argument> arguments) { Add(arguments); }

  void Add(const Argument& argument) {
    Argument& added = arguments_.at(count_++) = argument;
    added.group_ = group_;
  }
  void Add(std::initializer_list<Argument> arguments) {
    for (const Argument& argument : arguments) Add(argument);
  }
  template <class Value>
  void Add(const char* name, Value&& value) {
    Add(Argument(name, std::forward<Value>(value)));
  }
  void Add(const std::array<const char*, 4>& names, const std::array<uint32_t, 4>& numbers) {
    for (size_t i = 0; i < names.size(); ++i) Add(names[i], numbers[i]);
  }
  // What messages call the arguments from here on together: the method that adds them, or "3~8".
  void BeginGroup(const char* group) { group_ = group; }

  operator std::span<const Argument>() const { return {arguments_.data(), count_}; }

 private:
  std::array<Argument, kCapacity> arguments_;
  size_t count_ = 0;
  const char* group_ = "GenKernels";
};

// The arguments of one launch, which have to last as long as the call: a list in braces does.
class Arguments : public std::span<const Argument> {
 public:
  Arguments(std::initializer_list<Argument> arguments)
      : span(arguments.begin(), arguments.size()) {}
  Arguments(const ArgumentList& arguments) : span(arguments) {}
};

}  // namespace brivon::zelk::ops
