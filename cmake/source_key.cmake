# The key of enciphered kernel sources, as a generated header: compiler commands would show it.
set(ZELK_SOURCE_KEY "" CACHE STRING "AES-128 key of enciphered kernel sources: 32 hexadecimal digits, or empty for none")

block()
  string(LENGTH "${ZELK_SOURCE_KEY}" length)
  if(length GREATER 0 AND NOT (length EQUAL 32 AND ZELK_SOURCE_KEY MATCHES "^[0-9A-Fa-f]+$"))
    message(FATAL_ERROR "ZELK_SOURCE_KEY must be 16 bytes in hexadecimal (32 digits) or empty; it has ${length} characters.")
  endif()
  math(EXPR size "${length} / 2")
  string(REGEX REPLACE "(..)" "0x\\1, " bytes "${ZELK_SOURCE_KEY}")
  file(CONFIGURE OUTPUT "${PROJECT_BINARY_DIR}/generated/source_key.h" CONTENT [[
#pragma once
#include <array>
#cmakedefine ZELK_SOURCE_KEY
inline constexpr std::array<unsigned char, @size@> zelk_source_key = {@bytes@};
]] @ONLY)
endblock()
