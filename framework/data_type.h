// Names and sizes of element types.
#pragma once

#include <cstdint>
#include <string>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Each gives the empty text for a code without a name.
std::string TensorTypeToString(TensorDataType type);       // for reasons: "Float16"
std::string TensorTypeToCLDataType(TensorDataType type);   // what kernels call it: "half"
std::string TensorTypeToProgramWord(TensorDataType type);  // in names of device programs: "f16"
std::string TensorTypeToLongWord(TensorDataType type);     // in those of others: "fp16"
std::string TensorTypeToSignWord(TensorDataType type);     // and where Int8 is "s8"

// In bytes; 0 for a code that is no type.
uint32_t ElementSize(TensorDataType type);

// A set of element types that fits a constant: TypeSet(TensorDataType::Int8, ...).
class TypeSet {
 public:
  template <class... Types>
  constexpr explicit TypeSet(Types... types) : bits_(((1u << static_cast<int32_t>(types)) | ...)) {}

  constexpr bool Has(TensorDataType type) const {
    const auto code = static_cast<uint32_t>(type);
    return code < 32 && (bits_ >> code & 1) != 0;
  }

 private:
  uint32_t bits_;
};

inline constexpr TypeSet kQuantised8Bit{TensorDataType::Int8, TensorDataType::UInt8};
inline constexpr TypeSet kBytesAndFloats{TensorDataType::Int8, TensorDataType::UInt8,
                                         TensorDataType::Float16, TensorDataType::Float32};
inline constexpr TypeSet kFloats{TensorDataType::Float16, TensorDataType::Float32};
inline constexpr TypeSet kNumbers{TensorDataType::Int8,    TensorDataType::Int16,
                                  TensorDataType::Int32,   TensorDataType::UInt8,
                                  TensorDataType::UInt16,  TensorDataType::UInt32,
                                  TensorDataType::Float16, TensorDataType::Float32};
inline constexpr TypeSet kBoolsAndNumbers{
    TensorDataType::Bool,   TensorDataType::Int8,    TensorDataType::Int16,
    TensorDataType::Int32,  TensorDataType::UInt8,   TensorDataType::UInt16,
    TensorDataType::UInt32, TensorDataType::Float16, TensorDataType::Float32};

}  // namespace brivon::zelk::ops
