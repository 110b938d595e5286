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
  return std::string_view(reinterpret_cast<const char*>(program.bytes), 4) ==
         "\x7f"
         "ELF";
}

}  // namespace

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

OperatorKernel CreateKernelFrom(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                                const std::string& kernel_name) {
  const DeviceProgram used = program ? program : ZELK_PROGRAM(::empty_test_bin);
  const auto create = IsExecutable(used) ? CreateKernelWithBinary : CreateKernelWithCLBinary;
  return {create(clinfo.context, clinfo.device, reinterpret_cast<const char*>(used.bytes),
                 used.size, program ? kernel_name : "empty"),
          !program};
}

FoundKernel KernelCache::FindOrCreate(const DeviceProgram& program, std::string_view kernel_name,
                                      Placement placement, const OpenCLInfo_V2_0& clinfo) {
  auto entry = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& known) {
    return known.program == program.bytes && known.kernel_name == kernel_name &&
           (program || known.placement == placement);
  });
  if (entry == entries_.end()) {
    entry = entries_.insert(entry, {program.bytes, std::string(kernel_name), placement, {}});
  }
  const bool is_new = entry->kernel.kernel() == nullptr;
  if (is_new) entry->kernel = CreateKernelFrom(program, clinfo, entry->kernel_name);
  return {entry->kernel, is_new};
}

}  // namespace brivon::zelk::ops
