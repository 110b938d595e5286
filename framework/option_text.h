// Words of the build-option text. Nothing compiles the text: it shows in the log how a kernel was
// chosen.
#pragma once

#include <cctype>
#include <cstdlib>
#include <string>

#include "framework/data_type.h"

namespace brivon::zelk::ops {

// The options that tune a kernel. The environment may leave them out.
inline std::string UnlessUntuned(const char* tuning_options) {
  const char* untuned = std::getenv("VLXNN_ZELK_ENABLE_CpI");
  return untuned != nullptr && untuned[0] == '1' ? "" : tuning_options;
}

inline const char* AddressSpace(MemoryType kind) {
  return kind == kL1Memory ? "__fast_global" : "__global";
}

// What kernels that only move elements call one of so many bytes.
inline const char* ElementBySize(uint32_t size) {
  return size == 1 ? "char" : size == 2 ? "short" : "int";
}

// " -DSRC_ADDR_SPACE=__global"
inline std::string AddressSpaceOption(const std::string& operand, MemoryType kind) {
  return " -D" + operand + "_ADDR_SPACE=" + AddressSpace(kind);
}

// "uni_fast_global_short_ptr_t"
inline std::string UniPointerType(MemoryType kind, const std::string& element) {
  return (kind == kL1Memory ? "uni_fast_global_" : "uni_global_") + element + "_ptr_t";
}

inline std::string UniPointerType(MemoryType kind, TensorDataType type) {
  return UniPointerType(kind, TensorTypeToCLDataType(type));
}

// " -DADDR_SPACE_SRC=__global -DUREG_SPACE_SRC=uni_global_float_ptr_t"
inline std::string OperandSpaceOptions(const std::string& operand, MemoryType kind,
                                       TensorDataType type) {
  return " -DADDR_SPACE_" + operand + "=" + AddressSpace(kind) + " -DUREG_SPACE_" + operand + "=" +
         UniPointerType(kind, type);
}

// With a blank in front; empty for a type that has none.
inline const char* TypeFlag(TensorDataType type) {
  switch (type) {
    case TensorDataType::Int8:
      return " -DASYM_I8";
    case TensorDataType::UInt8:
      return " -DASYM_U8";
    case TensorDataType::Float16:
      return " -DFLOAT16";
    case TensorDataType::Float32:
      return " -DFLOAT32";
    default:
      return "";
  }
}

// The type's word in option names: "F16", "BOOL".
inline std::string TypeOptionWord(TensorDataType type) {
  std::string word = TensorTypeToProgramWord(type);
  for (char& c : word) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  return word;
}

// " -DSRC_PTR_UNI_PTR_T=uni_global_float_ptr_t"
inline std::string UniPointerOption(const std::string& pointer, MemoryType kind,
                                    const std::string& element) {
  return " -D" + pointer + "_UNI_PTR_T=" + UniPointerType(kind, element);
}

// " -DSRC_UNI_US_PTR_T=uni_global_ushort_ptr_t" for kernels that also read bytes in pairs.
inline std::string PairPointerOption(const std::string& operand, MemoryType kind,
                                     TensorDataType type) {
  return " -D" + operand +
         "_UNI_US_PTR_T=" + UniPointerType(kind, type == TensorDataType::Int8 ? "short" : "ushort");
}

}  // namespace brivon::zelk::ops
