/*
 * Turns the opcodes in the library's own operator list into readable names for tests, keeping the
 * order of that list.
 */
#include "tests/registered_operators.h"

#include "zelk/op_api.h"

namespace brivon::zelk::ops::test {

std::string OperatorName(int32_t opcode, const std::string& custom_opname) {
  if (opcode == kCustomOpcode) return "custom_" + custom_opname;
  // The builtin names come first; an opcode counts as one of the library's own only if that lookup
  // gives an empty name.
  const std::string name = EnumName(static_cast<BuiltinOperator>(opcode));
  return name.empty() ? EnumName(static_cast<OwnOperator>(opcode)) : name;
}

std::vector<std::pair<int, std::string>> RegisteredOperators() {
  std::vector<std::tuple<int, std::string, std::string>> list;
  GetZelkOpList(&list);
  std::vector<std::pair<int, std::string>> operators;
  for (const auto& [opcode, custom_opname, version] : list) {
    std::string name = OperatorName(opcode, custom_opname);
    // An opcode that neither enum names is left out.
    if (!name.empty() && name != "custom_PROBE") operators.emplace_back(opcode, std::move(name));
  }
  return operators;
}

}  // namespace brivon::zelk::ops::test
