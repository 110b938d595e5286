# cmake -DOUT=folder -DHEADERS=folder -P embed.cmake
#
# Writes kernels.S, with a sorted table of the programs, and the header zelk/kernel_binaries.h from
# programs.txt, whose lines read
#   NAME header|executable SIZE|- KERNEL...
# Where the file ZELK_KERNEL_DIR in OUT names a folder, its NAME.bin is embedded as it is (a name in a
# namespace: its last part). A program without a file becomes a stand-in of the given size. A device
# refuses stand-ins, so the table of a folder lacks them: operators then run the empty kernel.
cmake_policy(VERSION 3.25)
include("${CMAKE_CURRENT_LIST_DIR}/check_program.cmake")
set(smallest 612)

file(STRINGS "${CMAKE_CURRENT_LIST_DIR}/programs.txt" programs)
file(READ "${OUT}/ZELK_KERNEL_DIR" folder)
if(folder)
  # Read through a link, since the assembler, among others, can't take every path. A copy of the build
  # may lack it, or have a folder in its place.
  set(link "${OUT}/programs")
  while(IS_DIRECTORY "${link}" AND NOT IS_SYMLINK "${link}")
    string(APPEND link "_")
  endwhile()
  file(CREATE_LINK "${folder}" "${link}" SYMBOLIC)
  file(GLOB files RELATIVE "${link}" "${link}/*.bin")
  if(NOT files)
    message(FATAL_ERROR "ZELK_KERNEL_DIR holds no device programs (NAME.bin): ${folder}")
  endif()
  foreach(file IN LISTS files)
    set("has_${file}" TRUE)
  endforeach()
  list(TRANSFORM programs REPLACE "^(.*::)?([^ ]+) .*" "\\2.bin" OUTPUT_VARIABLE known_files)
  list(REMOVE_ITEM files ${known_files})
  if(files)
    list(JOIN files "\n  " names)
    message(FATAL_ERROR "No device programs have the names of these files in ${folder}:\n  ${names}")
  endif()
endif()

set(assembly "#include \"kernels/stand_ins.inc\"\n")
set(global "")
set(operators "")
set(table "")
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

  if(has_${name}.bin)
    set(file "${folder}/${name}.bin")
    check_program(${kind} "${file}")
    file(SIZE "${file}" size)
    file(MD5 "${file}" hash)  # so that kernels.S changes with it
    string(APPEND assembly "real_program ${symbol}, ${size}, \"${link}/${name}.bin\"  /* ${hash} */\n")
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
     AND (NOT folder OR has_${name}.bin OR name STREQUAL "empty_test_bin"))
    list(APPEND table "table_entry ${name}, ${symbol}, ${size}\n")
  endif()
endforeach()

if(folder AND stand_ins)
  list(REMOVE_DUPLICATES stand_ins)
  list(JOIN stand_ins "\n  " names)
  message(STATUS "Device programs that ${folder} lacks:\n  ${names}")
  if("empty_test_bin" IN_LIST stand_ins)
    message(STATUS "In place of them, a device ends the process: the empty kernel, empty_test_bin, is missing, too")
  else()
    message(STATUS "In place of them, operators run the empty kernel")
  endif()
endif()

# Files that wouldn't change are left alone, and with them what is built from them.
list(SORT table)
string(CONCAT table ${table})
file(CONFIGURE OUTPUT "${OUT}/kernels.S" @ONLY
  CONTENT "${assembly}begin_table\n${table}end_table\n.section .note.GNU-stack,\"\",%progbits\n")
file(CONFIGURE OUTPUT "${HEADERS}/zelk/kernel_binaries.h" @ONLY CONTENT
  "// Generated: every device program, with its size in this build of the library. A host that uses them is\n\
// compiled anew with each.\n#pragma once\n\
${global}\nnamespace brivon::zelk::ops {\n${operators}}  // namespace brivon::zelk::ops\n")
