// The library's list of operators, by names that people know.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace brivon::zelk::ops::test {

// "ADD", or "custom_CEIL" for a custom operator.
std::string OperatorName(int32_t opcode, const std::string& custom_opname);

// Their opcodes and names in the order in which hosts see them, without those that tests register.
std::vector<std::pair<int, std::string>> RegisteredOperators();

}  // namespace brivon::zelk::ops::test
