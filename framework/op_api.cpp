#include "zelk/op_api.h"

#include <algorithm>

#include "framework/registration.h"

using namespace brivon::zelk::ops;

namespace {

template <class Check>
bool AnyServing(const ZelkOpInfo_V2_0& info, Check check) {
  const std::vector<OpContent>& table = RegisterationTable::GetTable();
  return std::any_of(table.begin(), table.end(), [&](const OpContent& entry) {
    return entry.Serves(info.opcode, info.custom_opname) && check(entry);
  });
}

}  // namespace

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
  for (const OpContent& entry : RegisterationTable::GetTable()) {
    if (!entry.Serves(opcode, custom_opname)) continue;
    OperatorHandle created = entry.Create(info, std::move(*delegate), allocator);
    if (created) *op = std::move(created);
  }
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
  return AnyServing(info, [&](const OpContent& entry) { return entry.is_supported(info, reason); });
}

bool IsActivationSupported(const ZelkOpInfo_V2_0& info, ActivationFunctionType activation) {
  return AnyServing(
      info, [&](const OpContent& entry) { return entry.is_activation_supported(activation); });
}

bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0& info) {
  return AnyServing(info,
                    [&](const OpContent& entry) { return entry.is_dynamic_shape_supported(info); });
}
