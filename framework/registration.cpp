#include "framework/registration.h"

#include <algorithm>

namespace brivon::zelk::ops {

std::vector<OpContent>& RegisterationTable::GetTable() {
  static std::vector<OpContent> table;
  return table;
}

void RegisterationTable::Add(OpContent content) {
  std::vector<OpContent>& table = GetTable();
  const bool taken = std::any_of(table.begin(), table.end(), [&](const OpContent& entry) {
    return entry.opcode == content.opcode && entry.name == content.name;
  });
  if (!taken) table.push_back(std::move(content));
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
