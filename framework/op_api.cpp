#include "zelk/op_api.h"

#include "framework/registration.h"

using namespace brivon::zelk::ops;

void CreateZelkOp(int32_t opcode, const std::string& custom_opname, const ZelkOpInfo_V2_0& info,
                  MemDelegateHandle* delegate, OperatorHandle* op,
                  const OperatorAllocator& allocator) {
  ZELK_LOG(DEBUG) << "CreateZelkOp opcode=" << opcode;
  if (delegate == nullptr || op == nullptr) {
    ZELK_LOG(ERROR) << "CreateZelkOp opcode=" << opcode << ": no "
                    << (delegate == nullptr ? "delegate" : "place for the operator")
                    << " was given";
    return;
  }
  const OpContent* entry = RegisterationTable::Find(opcode, custom_opname);
  if (entry == nullptr) return;
  OperatorHandle created = entry->Create(info, std::move(*delegate), allocator);
  if (created) *op = std::move(created);
}

void GetZelkOpList(std::vector<std::tuple<int, std::string, std::string>>* list) {
  if (list == nullptr) {
    ZELK_LOG(ERROR) << "GetZelkOpList: no list was given";
    return;
  }
  for (const OpContent& entry : RegisterationTable::GetTable()) {
    list->emplace_back(entry.opcode, entry.name, entry.version);
  }
}

bool IsSupportedOp(const ZelkOpInfo_V2_0& info, std::string& reason) {
  const OpContent* entry = RegisterationTable::Find(info.opcode, info.custom_opname);
  return entry != nullptr && entry->is_supported(info, reason);
}

bool IsActivationSupported(const ZelkOpInfo_V2_0& info, ActivationFunctionType activation) {
  const OpContent* entry = RegisterationTable::Find(info.opcode, info.custom_opname);
  return entry != nullptr && entry->is_activation_supported(activation);
}

bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0& info) {
  const OpContent* entry = RegisterationTable::Find(info.opcode, info.custom_opname);
  return entry != nullptr && entry->is_dynamic_shape_supported(info);
}
