#include "framework/data_type.h"

#include <array>

namespace brivon::zelk::ops {
namespace {

struct ElementType {
  const char* name;
  const char* kernel_name;
  uint32_t size;
};

constexpr std::array<ElementType, 14> kElementTypes = {{
    {"", "", 0},
    {"bool", "uchar", 1},
    {"Int8", "char", 1},
    {"Int16", "short", 2},
    {"Int32", "int", 4},
    {"Int64", "long", 8},
    {"UInt8", "uchar", 1},
    {"UInt16", "ushort", 2},
    {"UInt32", "uint", 4},
    {"UInt64", "ulong", 8},
    {"Float16", "half", 2},
    {"Float32", "float", 4},
    {"Double", "double", 8},
    {"Bfloat16", "short", 2},
}};

const ElementType& Describe(TensorDataType type) {
  const auto code = static_cast<uint32_t>(type);
  return kElementTypes[code < kElementTypes.size() ? code : 0];
}

}  // namespace

std::string TensorTypeToString(TensorDataType type) { return Describe(type).name; }

std::string TensorTypeToCLDataType(TensorDataType type) { return Describe(type).kernel_name; }

uint32_t ElementSize(TensorDataType type) { return Describe(type).size; }

}  // namespace brivon::zelk::ops
