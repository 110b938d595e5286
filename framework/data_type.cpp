/*
 * Looks up names and sizes of element types in one table indexed by the type's code. The public
 * functions each return one column, and two of them adjust the program word for other naming
 * schemes.
 */
#include "framework/data_type.h"

#include <array>

namespace brivon::zelk::ops {
namespace {

struct ElementType {
  const char* name;
  const char* kernel_name;
  const char* program_word;
  uint32_t size;
};

// The position of a row is the code of its type, so rows must keep the order of the codes. The
// first row also answers for codes outside the table.
constexpr std::array<ElementType, 14> kElementTypes = {{
    {"", "", "", 0},
    {"bool", "uchar", "bool", 1},
    {"Int8", "char", "i8", 1},
    {"Int16", "short", "i16", 2},
    {"Int32", "int", "i32", 4},
    {"Int64", "long", "", 8},
    {"UInt8", "uchar", "u8", 1},
    {"UInt16", "ushort", "u16", 2},
    {"UInt32", "uint", "u32", 4},
    {"UInt64", "ulong", "", 8},
    {"Float16", "half", "f16", 2},
    {"Float32", "float", "f32", 4},
    {"Double", "double", "", 8},
    {"Bfloat16", "short", "bf16", 2},
}};

const ElementType& Describe(TensorDataType type) {
  // As unsigned, a negative code becomes a large one and fails the same bounds check.
  const auto code = static_cast<uint32_t>(type);
  return kElementTypes[code < kElementTypes.size() ? code : 0];
}

}  // namespace

std::string TensorTypeToString(TensorDataType type) { return Describe(type).name; }

std::string TensorTypeToCLDataType(TensorDataType type) { return Describe(type).kernel_name; }

std::string TensorTypeToProgramWord(TensorDataType type) { return Describe(type).program_word; }

std::string TensorTypeToLongWord(TensorDataType type) {
  std::string word = TensorTypeToProgramWord(type);
  // "f16" becomes "fp16"; "bf16" starts with another letter and stays.
  if (word.starts_with('f')) word.insert(1, "p");
  return word;
}

std::string TensorTypeToSignWord(TensorDataType type) {
  return type == TensorDataType::Int8 ? "s8" : TensorTypeToProgramWord(type);
}

uint32_t ElementSize(TensorDataType type) { return Describe(type).size; }

}  // namespace brivon::zelk::ops
