// The kernel of a matrix product: the memory it works in, the program for where that lies, and its
// launches.
#pragma once

#include <array>
#include <string>

#include "framework/old_launch.h"
#include "ops/matrix/batch_matmul_layout.h"

namespace brivon::zelk::ops {

template <class Buffer>
struct MatMulBuffers {
  struct Set {  // for the pieces of one launch
    Buffer x, x_adjusted, y, y_adjusted, output;
  };
  std::array<Set, 2> sets;
  Buffer accumulator, fixup_x, fixup_y, table_x, table_y;  // for all launches
};

struct RequestedBuffer {
  uint64_t handle = kNoMemoryHandle;
  int64_t size = 0;
};

struct MatMulMemory : MatMulBuffers<MappedMemory> {
  MatMulMemory(HostMemoryInterface* memory, const MatMulBuffers<RequestedBuffer>& requested);

  Placement placement() const;

  bool is_complete = true;  // whether each buffer with a size has memory
};

inline constexpr char kMatMulKernel[] = "batch_matmul";

// None when no program serves buffers that lie like this.
DeviceProgram ChooseProgram(const MatMulMemory& memory, uint32_t buffer_sets);

// Shows in the log how the program was chosen.
std::string BuildCLFlags(const MatMulMemory& memory, bool adj_x);

struct MatMulQuantisation {
  int16_t zero_point_x = 0;
  int16_t zero_point_y = 0;
  int16_t zero_point_output = 0;
  int32_t multiplier = 0;
  int8_t right_shift = 0;
};

// What a launch adds to the sums of its output piece.
struct MatMulStep {
  size_t buffer_set;
  int64_t length;  // along K, without the padding
  bool is_first;
  bool is_last;
};

// What the launches of a tile have in common.
struct MatMulLauncher {
  const OpenCLInfo_V2_0& clinfo;
  OldKernelCache& kernels;
  const DeviceProgram& program;
  const MatMulMemory& memory;
  const MatMulPlan& plan;
  const MatMulLayout& layout;
  const MatMulQuantisation& quantisation;
  WorkSize work = AllComputeUnits(clinfo.device);

  // A refused argument or launch ends the process.
  void Append(const MatMulStep& step, const BatchEvents& waits, BatchEvents& events) const;

 private:
  void SetKernelArg(KernelArgs& args, const MatMulStep& step) const;
};

}  // namespace brivon::zelk::ops
