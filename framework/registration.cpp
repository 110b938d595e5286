/*
 * Keeps operator entries in one process-wide table, finds them by opcode and leaves creation to an
 * entry's creator, which can get its memory through AllocateOperator.
 */
#include "framework/registration.h"

#include <utility>

namespace brivon::zelk::ops {

OperatorHandle OpContent::Create(const ZelkOpInfo_V2_0& info, MemDelegateHandle&& delegate,
                                 const OperatorAllocator& allocator) const {
  // The opcode of a default-constructed description counts as left out; the entry then fills it in
  // on a copy.
  const bool is_named = info.opcode != ZelkOpInfo_V2_0().opcode;
  if (is_named) return creator(info, std::move(delegate), allocator);
  ZelkOpInfo_V2_0 named = info;
  named.opcode = opcode;
  if (named.custom_opname.empty()) named.custom_opname = name;
  return creator(named, std::move(delegate), allocator);
}

std::vector<OpContent>& RegisterationTable::GetTable() {
  // Built on first use, so static objects in other source files can register whatever their order.
  static std::vector<OpContent> table;
  return table;
}

const OpContent* RegisterationTable::Find(int32_t opcode, std::string_view custom_name) {
  for (const OpContent& entry : GetTable()) {
    if (entry.opcode == opcode && (opcode != kCustomOpcode || entry.name == custom_name)) {
      // Points into the vector: a later Add may reallocate it and leave this pointer dangling.
      return &entry;
    }
  }
  return nullptr;
}

void RegisterationTable::Add(OpContent content) {
  if (Find(content.opcode, content.name) == nullptr) GetTable().push_back(std::move(content));
}

void* AllocateOperator(const OperatorAllocator& allocator, size_t size, int32_t opcode) {
  void* memory = allocator ? allocator(size) : nullptr;
  if (memory == nullptr) {
    ZELK_LOG(ERROR) << "[OP_INTERFACE][Create OP] opcode=" << opcode << ": the host's allocator "
                    << (allocator ? "gave no memory" : "is empty");
  }
  return memory;
}

}  // namespace brivon::zelk::ops
