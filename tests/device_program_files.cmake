# cmake -DEMBED=embed.cmake -DFOLDER=scratch-folder -P device_program_files.cmake
cmake_policy(VERSION 3.25)

# What the build says about a folder with one file; the bytes are given as printf takes them.
function(expect_answer expected name bytes)
  file(REMOVE_RECURSE "${FOLDER}")
  file(MAKE_DIRECTORY "${FOLDER}/made elsewhere")
  execute_process(COMMAND printf "${bytes}" OUTPUT_FILE "${FOLDER}/made elsewhere/${name}" COMMAND_ERROR_IS_FATAL ANY)
  file(WRITE "${FOLDER}/ZELK_KERNEL_DIR" "${FOLDER}/made elsewhere")
  execute_process(COMMAND "${CMAKE_COMMAND}" "-DOUT=${FOLDER}" "-DHEADERS=${FOLDER}" -P "${EMBED}"
    OUTPUT_VARIABLE answer ERROR_VARIABLE answer)
  string(REGEX REPLACE "[ \n]+" " " answer "${answer}")  # messages are wrapped
  if(NOT answer MATCHES "${expected}")
    message(SEND_ERROR "${name} ${bytes}: \"${answer}\" instead of \"${expected}\"")
  endif()
endfunction()

string(REPEAT "\\0" 16 zeros)
set(start "\\021\\0\\0\\004")
set(rest "\\0\\0\\0tag.....${zeros}")
set(elf "\\177ELF\\1\\1..........\\2\\0\\363\\0............\\064\\0\\0\\0............\\1\\0\\0\\0")
string(REPEAT "." 16 dots)
set(section "${dots}\\134\\0\\0\\0\\004\\0\\0\\0${dots}")  # in the bytes behind the table of sections

set(sound "^-- Device programs that [^:]*made elsewhere lacks:")
expect_answer("${sound} .* relu_i8_l1_bin .* a device ends the process: the empty kernel" relu_u8_l1_bin.bin "${start}\\044${rest}body")
expect_answer("${sound} .* operators run the empty kernel" empty_test_bin.bin "${start}\\040${rest}")
expect_answer("${sound}" argmax_s8_bin.bin "${elf}${section}body")
expect_answer("No device programs have the names of these files in [^:]*made elsewhere:" relu_u8_l1.bin "${start}\\040${rest}")
expect_answer("holds no device programs" relu_u8_l1_bin "${start}\\040${rest}")
set(damaged "The header of a device program doesn't fit its file")
expect_answer("${damaged}" relu_u8_l1_bin.bin "${start}\\044${rest}bod")
expect_answer("${damaged}" relu_u8_l1_bin.bin "\\021\\0\\0\\005\\040${rest}")
expect_answer("${damaged}" relu_u8_l1_bin.bin "")
expect_answer("is cut off" argmax_s8_bin.bin "${elf}")
expect_answer("is cut off" argmax_s8_bin.bin "${elf}${section}bod")
expect_answer("isn't a 32-bit executable" argmax_s8_bin.bin "${start}\\040${rest}")
