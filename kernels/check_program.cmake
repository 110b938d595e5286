# The bytes of a file as 32-bit numbers.
function(read_numbers result file offset size)
  file(READ "${file}" bytes OFFSET ${offset} LIMIT ${size} HEX)
  string(REGEX REPLACE "(..)(..)(..)(..)" "0x\\4\\3\\2\\1;" numbers "${bytes}")
  set(${result} "${numbers}" PARENT_SCOPE)
endfunction()

# Stops on a file that can't be a device program of its kind, header or executable: it would end the
# host's process.
function(check_program kind file)
  file(SIZE "${file}" size)
  if(kind STREQUAL "header")  # a format word, the file's size, a tag and 16 bytes of 0
    read_numbers(header "${file}" 0 32)
    set(size_in_header -1)
    if(header MATCHES "^0x04000011;(0x........);0x........;0x........;0x0+;0x0+;0x0+;0x0+;$")
      math(EXPR size_in_header "${CMAKE_MATCH_1}")
    endif()
    if(NOT size EQUAL size_in_header)
      message(FATAL_ERROR "The header of a device program doesn't fit its file: ${file}")
    endif()
    return()
  endif()

  read_numbers(header "${file}" 0 52)
  if(size LESS 52 OR NOT header MATCHES "^0x464c457f;0x....0101;0x........;0x........;0x00f30002;")
    message(FATAL_ERROR "A device program isn't a 32-bit executable for RISC-V: ${file}")
  endif()
  # Its sections and the table of them stand in any order.
  list(GET header 8 table)
  list(GET header 12 count)
  math(EXPR table "${table}")  # file() reads no hexadecimal number
  math(EXPR table_size "40 * (${count} & 0xffff)")
  math(EXPR end "${table} + ${table_size}")
  if(NOT size LESS end)
    read_numbers(sections "${file}" ${table} ${table_size})
    while(sections)
      list(POP_FRONT sections name type flags address start length link info alignment entry_size)
      math(EXPR section_end "${start} + ${length}")
      if(section_end GREATER end AND NOT type STREQUAL "0x00000008")  # zeros that no file holds
        set(end ${section_end})
      endif()
    endwhile()
  endif()
  if(size LESS end)
    message(FATAL_ERROR "A device program is cut off: ${file}")
  endif()
endfunction()
