/*
 * Finds device programs by name in a sorted table and keeps the kernels made from them.
 * FindOrCreate first drops kernels of another context, then looks for an entry, adds one if there
 * is none, and creates its kernel unless the entry can be reused.
 */
#include "framework/kernel_cache.h"

#include <algorithm>

#include "zelk/kernel_creation.h"

// Sorted by name; it comes with the programs. A name and its program are given by their distance
// from the table.
struct ProgramEntry {
  int32_t name, bytes;
  uint32_t size;
};
extern "C" const ProgramEntry zelk_program_table[], zelk_program_table_end[];

namespace brivon::zelk::ops {
namespace {

const char* AtDistance(int32_t distance) {
  return reinterpret_cast<const char*>(zelk_program_table) + distance;
}

// Most programs begin with a header of their own; some are ELF executables.
bool IsExecutable(const DeviceProgram& program) {
  // Checking the program first keeps the view off null bytes. The literal is split because the E
  // would otherwise count as a hexadecimal digit of the escape.
  return program && std::string_view(reinterpret_cast<const char*>(program.bytes), 4) ==
                        "\x7f"
                        "ELF";
}

cl::Kernel CreateKernelFrom(const DeviceProgram& program, const std::string& kernel_name,
                            const OpenCLInfo_V2_0& clinfo) {
  const auto create = IsExecutable(program) ? CreateKernelWithBinary : CreateKernelWithCLBinary;
  return create(clinfo.context, clinfo.device, reinterpret_cast<const char*>(program.bytes),
                program.size, kernel_name);
}

}  // namespace

// The search needs the table sorted in the order of string_view. It stops at the first name not
// below the wanted one, so equality is checked afterwards.
DeviceProgram FindProgram(std::string_view name) {
  const ProgramEntry* found =
      std::lower_bound(zelk_program_table, zelk_program_table_end, name,
                       [](const ProgramEntry& entry, std::string_view wanted) {
                         return AtDistance(entry.name) < wanted;
                       });
  if (found == zelk_program_table_end || AtDistance(found->name) != name) return {};
  return {AtDistance(found->name), reinterpret_cast<const unsigned char*>(AtDistance(found->bytes)),
          found->size};
}

// The answer refers to an entry of the list. Later insertions leave it valid, but Clear or a
// change of context ends it.
KernelCache::Found KernelCache::FindOrCreate(std::string_view program, std::string_view kernel_name,
                                             const OpenCLInfo_V2_0& clinfo) {
  if (clinfo.context() != context_()) {
    kernels_.clear();
    context_ = clinfo.context;
  }
  auto known = std::find_if(kernels_.begin(), kernels_.end(), [&](const KnownKernel& made) {
    return made.Serves(program, kernel_name);
  });
  if (known == kernels_.end()) {
    // The entry starts with a null kernel, and the code below the branches creates it.
    known = kernels_.insert(
        known, {std::string(program), std::string(kernel_name), FindProgram(program), {}});
  } else if (known->kernel() != nullptr && !IsExecutable(known->program)) {
    // An entry whose kernel is null isn't reused: creation is tried again on the next call.
    return {*known, false};
  }
  known->kernel = known->is_empty()
                      ? CreateKernelFrom(FindProgram("empty_test_bin"), "empty", clinfo)
                      : CreateKernelFrom(known->program, known->name, clinfo);
  return {*known, true};
}

bool KernelCache::Has(std::string_view program, std::string_view kernel_name,
                      const OpenCLInfo_V2_0& clinfo) const {
  return clinfo.context() == context_() &&
         std::any_of(kernels_.begin(), kernels_.end(),
                     [&](const KnownKernel& made) { return made.Serves(program, kernel_name); });
}

}  // namespace brivon::zelk::ops
