// What SoftMax and LogSoftmax have in common: both work along the last axis of one tensor and start
// one work group a tile. The prefix is what an operator's messages begin with.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "framework/old_launch.h"
#include "framework/support_check.h"

namespace brivon::zelk::ops {

// One tensor in, one of the same shape and type out.
bool HasSoftmaxTensors(SupportCheck& check, TypeSet types);
// A beta above 0 and the last axis.
bool HasSoftmaxOptions(SupportCheck& check, const ZelkOpInfo_V2_0& info, float beta, int32_t axis,
                       const char* prefix);

// Proposes tiles that keep the last axis whole.
void ProposeWholeRows(TileInfo_V2_0& tile_info, const ZelkOpInfo_V2_0& info, const char* prefix);

// Counts a negative axis from the end, for good, and reads its size. False when the first shape has
// no such axis, or none of a known size.
bool PlanAxis(const std::vector<Shape_V2_0>& shapes, int32_t& axis, uint32_t& axis_size,
              const char* prefix);

// The elements of a tile before, along and after the axis.
struct AxisSplit {
  uint32_t outer;
  uint32_t length;
  uint32_t inner;
};
// Nothing, after an ERROR line, when a size doesn't fit its argument or the axis isn't there.
std::optional<AxisSplit> SplitAtAxis(const Shape_V2_0& tile, int32_t axis, const char* prefix);

struct SoftmaxPrograms {
  TensorDataType type;
  const char* type_option;
  DeviceProgram l1;    // input and output both in L1
  DeviceProgram dram;  // neither in L1
};

// Null for a type without programs.
const SoftmaxPrograms* FindPrograms(std::span<const SoftmaxPrograms> table,
                                    const ZelkOpInfo_V2_0& info);
// None when only one of input and output is in L1.
DeviceProgram ChooseProgram(const SoftmaxPrograms& programs, const MappedMemory& input,
                            const MappedMemory& output);
inline constexpr char kNoSoftmaxProgram[] =
    "::GenKernels: Unsupported build combination! Run empty kernel!";
void LogKernelChoice(const TileLaunch& launch, const MappedMemory& input, const char* prefix);

// Binds arguments by name, buffers where their memory lies, and reports on them together.
class NamedArgs {
 public:
  explicit NamedArgs(KernelArgs& args) : args_(args) {}

  template <class T>
  int Add(const char* name, const T& value) {
    return Keep(name, args_.Add(value));
  }
  // The value at the width of T, refused when it doesn't fit.
  template <class T>
  int AddAs(const char* name, uint32_t value) {
    return std::in_range<T>(value) ? Add(name, static_cast<T>(value))
                                   : Keep(name, CL_INVALID_ARG_VALUE);
  }
  int AddBuffer(const char* name, const MappedMemory& memory) {
    return Keep(name, args_.AddBuffer(memory, memory.placed()));
  }
  int next_index() const { return args_.next_index(); }

  // Whether the runtime took every argument; an ERROR line names each that it refused.
  bool Report(const char* prefix) const;

 private:
  int Keep(const char* name, int status) {
    results_.at(count_++) = {name, status};
    return status;
  }

  KernelArgs& args_;
  std::array<std::pair<const char*, int>, 6> results_{};
  size_t count_ = 0;
};

// What a tile's launch follows from, as pairs of name and value. For DEBUG alone.
template <class... Values>
void LogInit(const std::string& options, const char* prefix,
             const std::pair<const char*, Values>&... values) {
  ZELK_LOG(DEBUG) << kLogRuler;
  ((ZELK_LOG(DEBUG) << prefix << "::GenKernels: Init: " << values.first << values.second), ...);
  ZELK_LOG(DEBUG) << kLogRuler;
  ZELK_LOG(DEBUG) << "clFlags = " << options;
  ZELK_LOG(DEBUG) << kLogRuler;
}

}  // namespace brivon::zelk::ops
