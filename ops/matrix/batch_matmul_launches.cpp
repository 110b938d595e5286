#include "ops/matrix/batch_matmul_launches.h"

#include <algorithm>
#include <string_view>

#include "framework/extents.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] BatchMatMul";

// Which of X, adjusted X, Y, adjusted Y, output and accumulator lie in L1.
const struct {
  std::string_view in_l1;
  DeviceProgram program;
} kPrograms[] = {
    {"111111", ZELK_PROGRAM(batch_matmul_i8_l1_bin)},
    {"111110", ZELK_PROGRAM(batch_matmul_i8_native_transX_bin)},
    {"101110", ZELK_PROGRAM(batch_matmul_i8_native_bin)},
    {"000000", ZELK_PROGRAM(batch_matmul_i8_dram_bin)},
};

uint32_t InEveryByte(int16_t value) { return static_cast<uint8_t>(value) * 0x01010101u; }

}  // namespace

MatMulMemory::MatMulMemory(HostMemoryInterface* memory,
                           const MatMulBuffers<RequestedBuffer>& requested) {
  const auto map = [&](const RequestedBuffer& buffer) {
    MappedMemory mapped(memory, buffer.handle);
    if (buffer.size > 0 && mapped.kind() == kNoMemory) is_complete = false;
    return mapped;
  };
  for (size_t i = 0; i < sets.size(); ++i) {
    const auto& set = requested.sets[i];
    sets[i] = {map(set.x), map(set.x_adjusted), map(set.y), map(set.y_adjusted), map(set.output)};
  }
  accumulator = map(requested.accumulator);
  fixup_x = map(requested.fixup_x);
  fixup_y = map(requested.fixup_y);
  table_x = map(requested.table_x);
  table_y = map(requested.table_y);
}

Placement MatMulMemory::placement() const {
  Placement all(accumulator, fixup_x, fixup_y, table_x, table_y);
  for (const Set& set : sets) {
    for (const auto* buffer : {&set.x, &set.x_adjusted, &set.y, &set.y_adjusted, &set.output}) {
      all.Add(*buffer);
    }
  }
  return all;
}

DeviceProgram ChooseProgram(const MatMulMemory& memory, uint32_t buffer_sets) {
  const auto in_l1 = [&](const MatMulMemory::Set& set) {
    std::string text;
    for (const auto* buffer :
         {&set.x, &set.x_adjusted, &set.y, &set.y_adjusted, &set.output, &memory.accumulator}) {
      text += buffer->InL1() ? '1' : '0';
    }
    return text;
  };
  const std::string first = in_l1(memory.sets[0]);
  const bool sets_agree = buffer_sets == 1 || in_l1(memory.sets[1]) == first;
  const bool small_ones_in_l1 = memory.fixup_x.InL1() && memory.fixup_y.InL1() &&
                                memory.table_x.InL1() && memory.table_y.InL1();
  if (!memory.is_complete || !sets_agree || !small_ones_in_l1) return {};
  const auto* found = std::find_if(std::begin(kPrograms), std::end(kPrograms),
                                   [&](const auto& row) { return row.in_l1 == first; });
  return found == std::end(kPrograms) ? DeviceProgram{} : found->program;
}

std::string BuildCLFlags(const MatMulMemory& memory, bool adj_x) {
  using enum TensorDataType;
  const MatMulMemory::Set& set = memory.sets[0];
  const MemoryType x = set.x.kind(), y = set.y.kind(), output = set.output.kind();
  const MemoryType x_adjusted = set.x_adjusted.kind(), y_adjusted = set.y_adjusted.kind();
  const MemoryType accumulator = memory.accumulator.kind();
  std::string options;
  const auto add = [&](const char* name, const std::string& value) {
    options.append(" -D").append(name).append("=").append(value);
  };
  add("SRCX_ADDR_SPACE", AddressSpace(x));
  add("SRCY_ADDR_SPACE", AddressSpace(y));
  add("DST_ADDR_SPACE", AddressSpace(output));
  add("ACC_ADDR_SPACE", AddressSpace(accumulator));
  add("SRCX_ADJ_ADDR_SPACE", AddressSpace(x_adjusted));
  add("SRCY_ADJ_ADDR_SPACE", AddressSpace(y_adjusted));
  add("DATA_TYPE", TensorTypeToCLDataType(Int8));
  add("SRCX_UNI_PTR_T", UniPointerType(x, Int8));
  add("SRCY_UNI_PTR_T", UniPointerType(y, Int8));
  add("SRCX_ADJ_UNI_PTR_T", UniPointerType(x_adjusted, Int8));
  add("SRCY_ADJ_UNI_PTR_T", UniPointerType(y_adjusted, Int8));
  add("SRCY_ADJ_UNI_I_PTR_T", UniPointerType(y_adjusted, Int32));
  add("DST_UNI_PTR_T", UniPointerType(output, Int8));
  add("ACC_UNI_I_PTR_T", UniPointerType(accumulator, Int32));
  if (adj_x) options += " -DTRANSPOSE_X";
  add("TMP_TYPE", "int");
  add("TMP_UNI_PTR_T", UniPointerType(accumulator, Int32));
  add("SRCX_UNI_I_PTR_T", UniPointerType(x, Int32));
  add("SRCY_UNI_S_PTR_T", UniPointerType(y, Int16));
  add("DST_UNI_S_PTR_T", UniPointerType(output, Int16));
  add("TMP_UNI_S_PTR_T", UniPointerType(accumulator, Int16));
  add("DST_TYPE", "char");
  return options + " -cl-restrict-access ";
}

void MatMulLauncher::Append(const MatMulStep& step, const BatchEvents& waits,
                            BatchEvents& events) const {
  TileLaunch launch(kName, {clinfo, &waits, &events}, kernels, program, kMatMulKernel,
                    memory.placement());
  SetKernelArg(launch.args, step);
  launch.Append(work, "", "[VLX NN] BatchMatMul::GenKernels: addNDRange failed");
}

void MatMulLauncher::SetKernelArg(KernelArgs& args, const MatMulStep& step) const {
  const MatMulMemory::Set& set = memory.sets[step.buffer_set];
  for (cl_mem buffer :
       {set.x.placed(), set.y.placed(), set.x_adjusted.placed(), set.y_adjusted.placed(),
        memory.table_x.placed(), memory.table_y.placed(), memory.fixup_x.placed(),
        memory.fixup_y.placed(), set.output.placed(), memory.accumulator.placed()}) {
    // A buffer without a size may have no memory.
    if (const int status = args.AddOptionalBuffer(buffer)) {
      ZELK_LOG(FATAL) << kName << "::SetKernelArg: setArg(" << args.next_index() - 1
                      << ") fail, err: " << status;
    }
  }

  args.AddAs<uint32_t>(plan.piece.d0 * plan.piece.d1);
  for (const RecordExtents& block :
       {layout.X(plan.piece), layout.Y(plan.piece), layout.Output(plan.piece)}) {
    args.AddAs<uint16_t>(block[2]);
    args.AddAs<uint16_t>(block[3]);
  }
  args.RequireTaken("[VLX NN] BatchMatMul::SetKernelArg: setArg(10~16) fail");

  const MatMulQuantisation& q = quantisation;
  const int64_t fixup_term = step.length * q.zero_point_x * q.zero_point_y;
  args.AddAll(InEveryByte(q.zero_point_x), InEveryByte(q.zero_point_y), q.zero_point_output,
              static_cast<int32_t>(fixup_term), q.multiplier, q.right_shift, layout.adj_x,
              layout.adj_y, step.is_first, step.is_last);
  args.RequireTaken("[VLX NN] BatchMatMul::SetkernelArg: setArg(17~26) fail");
  if (!IsLogEnabled(OPLogSeverity::DEBUG)) return;
  ZELK_LOG(DEBUG) << kName << "::SetkernelArg: n=" << step.length;
  ZELK_LOG(DEBUG) << kName << "::SetkernelArg: FxiupZeroTerm=" << fixup_term;
  ZELK_LOG(DEBUG) << kName << "::SetkernelArg: firstTileForAcc =" << step.is_first;
  ZELK_LOG(DEBUG) << kName << "::SetkernelArg: lastTileForAcc =" << step.is_last;
}

}  // namespace brivon::zelk::ops
