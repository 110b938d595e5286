# cmake -DKERNEL_DIR=folder-or-empty -DOUT=folder -DHEADERS=folder -P embed.cmake
#
# Writes kernels.S, with a sorted table of the programs, and the header zelk/kernel_binaries.h from
# programs.txt, whose lines read
#   NAME header|executable SIZE|- KERNEL...
# NAME.bin of the folder is embedded as it is (a name in a namespace: its last part); a program
# without a file becomes a stand-in of the given size. Where the folder lacks single ones, operators
# don't find them in the table and run the empty kernel: a device may refuse a stand-in.
cmake_policy(VERSION 3.25)
set(smallest 612)
if(KERNEL_DIR)
  include("${CMAKE_CURRENT_LIST_DIR}/check_programs.cmake")
endif()

# What includes the file is built anew only when it changes.
function(write_if_new file content)
  set(old "")
  if(EXISTS "${file}")
    file(READ "${file}" old)
  endif()
  if(NOT old STREQUAL content)
    file(WRITE "${file}" "${content}")
  endif()
endfunction()

set(assembly "#include \"stand_ins.inc\"\n")
set(global "")
set(operators "")
set(table "")
file(STRINGS "${CMAKE_CURRENT_LIST_DIR}/programs.txt" programs)
set(stand_ins "")
foreach(program IN LISTS programs)
  string(REGEX MATCH "^([^ ]+) ([^ ]+) ([^ ]+) (.+)$" matched "${program}")
  set(name "${CMAKE_MATCH_1}")
  set(kind "${CMAKE_MATCH_2}")
  set(size "${CMAKE_MATCH_3}")
  set(kernels "${CMAKE_MATCH_4}")
  if(name MATCHES "^brivon::zelk::ops::(.+)$")
    set(name "${CMAKE_MATCH_1}")
    set(declarations operators)
    string(LENGTH "${name}" length)
    set(symbol "_ZN6brivon4zelk3ops${length}${name}E")
  else()
    set(declarations global)
    set(symbol "${name}")
  endif()

  set(file "${KERNEL_DIR}/${name}.bin")
  if(KERNEL_DIR AND EXISTS "${file}")
    file(SIZE "${file}" size)
    file(MD5 "${file}" hash)  # so that kernels.S changes with it
    string(APPEND assembly "real_program ${symbol}, ${size}, \"${file}\"  /* ${hash} */\n")
  else()
    list(APPEND stand_ins "${name}")
    if(size STREQUAL "-")
      set(size ${smallest})
    endif()
    string(MD5 tag "${name} ${kernels}")  # same body, same tag
    string(SUBSTRING "${tag}" 0 16 tag)
    string(APPEND assembly "${kind}_program ${symbol}, ${size}, 0x${tag}, \"stand-in ${name} ${kernels}\"\n")
  endif()
  string(APPEND ${declarations} "extern const unsigned char ${name}[${size}];\n")
  if(NOT program MATCHES "^brivon::zelk::ops::empty_test_bin "  # a copy of the other
     AND (NOT KERNEL_DIR OR EXISTS "${file}" OR name STREQUAL "empty_test_bin"))
    list(APPEND table "table_entry ${name}, ${symbol}, ${size}\n")
  endif()
endforeach()

if(KERNEL_DIR AND stand_ins)
  list(LENGTH stand_ins count)
  list(JOIN stand_ins "\n  " names)
  message(NOTICE "${count} device programs have no file in ${KERNEL_DIR}:\n  ${names}")
endif()

list(SORT table)
string(CONCAT table ${table})
write_if_new("${OUT}/kernels.S"
  "${assembly}begin_table\n${table}end_table\n.section .note.GNU-stack,\"\",%progbits\n")
write_if_new("${HEADERS}/zelk/kernel_binaries.h"
  "// Generated: every device program, with its size in this build of the library. A host that uses them is\n\
// compiled anew with each.\n#pragma once\n\
${global}\nnamespace brivon::zelk::ops {\n${operators}}  // namespace brivon::zelk::ops\n")
