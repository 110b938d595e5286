/*
 * Maps the buffers requested for a matrix product and picks the kernel program that suits where
 * they ended up. The constructor records whether anything that was asked for is missing. Program
 * then turns the placement into a string of six digits and looks it up, while BuildCLFlags spells
 * out the same placement as compiler options.
 */
#include "ops/matrix/batch_matmul_memory.h"

#include <utility>

#include "framework/option_text.h"

namespace brivon::zelk::ops {
namespace {

// Which of X, adjusted X, Y, adjusted Y, output and accumulator lie in L1.
constexpr std::pair<std::string_view, std::string_view> kPrograms[] = {
    {"111111", "batch_matmul_i8_l1_bin"},
    {"111110", "batch_matmul_i8_native_transX_bin"},
    {"101110", "batch_matmul_i8_native_bin"},
    {"000000", "batch_matmul_i8_dram_bin"},
};

}  // namespace

MatMulMemory::MatMulMemory(const Tile& tile, const MatMulBuffers<RequestedBuffer>& requested) {
  const auto map = [&](const RequestedBuffer& buffer) {
    MappedMemory mapped = tile.Map(buffer.handle);
    // A buffer of size 0 is one the plan does not use, such as an adjusted X when X is not
    // transposed, so it may stay unmapped.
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

std::string_view MatMulMemory::Program(uint32_t buffer_sets) const {
  // One digit for each buffer, in the order of the keys in kPrograms. With X, Y, adjusted Y and
  // output in L1 and the other two elsewhere this gives "101110", which selects
  // batch_matmul_i8_native_bin.
  const auto in_l1 = [&](const Set& set) {
    std::string text;
    for (const auto* buffer :
         {&set.x, &set.x_adjusted, &set.y, &set.y_adjusted, &set.output, &accumulator}) {
      text += buffer->InL1() ? '1' : '0';
    }
    return text;
  };
  const std::string first = in_l1(sets[0]);
  // One program serves all launches, so both sets must lie alike. With a single set the second is
  // not used and its placement does not count.
  const bool sets_agree = buffer_sets == 1 || in_l1(sets[1]) == first;
  // The keys say nothing about these four, so they are checked apart, even for the program whose
  // key is all zeros.
  const bool small_ones_in_l1 =
      fixup_x.InL1() && fixup_y.InL1() && table_x.InL1() && table_y.InL1();
  if (is_complete && sets_agree && small_ones_in_l1) {
    for (const auto& [placement, program] : kPrograms) {
      if (placement == first) return program;
    }
  }
  // No program is registered here for such a placement, but the name still goes to FindProgram,
  // which Multiply asks before it copies anything.
  return "batch_matmul_i8_mixed_bin";
}

std::string MatMulMemory::BuildCLFlags(bool adj_x) const {
  using enum TensorDataType;
  // The first set stands for both, which agrees with Program as long as the sets lie alike.
  const Set& set = sets[0];
  const MemoryType x = set.x.kind(), y = set.y.kind(), output = set.output.kind();
  const MemoryType x_adjusted = set.x_adjusted.kind(), y_adjusted = set.y_adjusted.kind();
  const MemoryType sums = accumulator.kind();
  std::string options;
  const auto add = [&](const char* name, const std::string& value) {
    // Each option brings its own leading space, so they can be appended in any number.
    options.append(" -D").append(name).append("=").append(value);
  };
  add("SRCX_ADDR_SPACE", AddressSpace(x));
  add("SRCY_ADDR_SPACE", AddressSpace(y));
  add("DST_ADDR_SPACE", AddressSpace(output));
  add("ACC_ADDR_SPACE", AddressSpace(sums));
  add("SRCX_ADJ_ADDR_SPACE", AddressSpace(x_adjusted));
  add("SRCY_ADJ_ADDR_SPACE", AddressSpace(y_adjusted));
  add("DATA_TYPE", TensorTypeToCLDataType(Int8));
  add("SRCX_UNI_PTR_T", UniPointerType(x, Int8));
  add("SRCY_UNI_PTR_T", UniPointerType(y, Int8));
  add("SRCX_ADJ_UNI_PTR_T", UniPointerType(x_adjusted, Int8));
  add("SRCY_ADJ_UNI_PTR_T", UniPointerType(y_adjusted, Int8));
  add("SRCY_ADJ_UNI_I_PTR_T", UniPointerType(y_adjusted, Int32));
  add("DST_UNI_PTR_T", UniPointerType(output, Int8));
  // The accumulator's memory also decides the TMP pointer types below. Several buffers appear with
  // more than one element type, as the same memory is described at different widths.
  add("ACC_UNI_I_PTR_T", UniPointerType(sums, Int32));
  if (adj_x) options += " -DTRANSPOSE_X";
  add("TMP_TYPE", "int");
  add("TMP_UNI_PTR_T", UniPointerType(sums, Int32));
  add("SRCX_UNI_I_PTR_T", UniPointerType(x, Int32));
  add("SRCY_UNI_S_PTR_T", UniPointerType(y, Int16));
  add("DST_UNI_S_PTR_T", UniPointerType(output, Int16));
  add("TMP_UNI_S_PTR_T", UniPointerType(sums, Int16));
  add("DST_TYPE", "char");
  return options + " -cl-restrict-access ";
}

}  // namespace brivon::zelk::ops
