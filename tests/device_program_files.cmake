# cmake -DCHECK=check_programs.cmake -DFOLDER=scratch-folder -P device_program_files.cmake
cmake_policy(VERSION 3.25)

# What the check says about a folder with one file; the bytes are given as printf takes them.
function(expect_answer expected name bytes)
  file(REMOVE_RECURSE "${FOLDER}")
  file(MAKE_DIRECTORY "${FOLDER}")
  execute_process(COMMAND printf "${bytes}" OUTPUT_FILE "${FOLDER}/${name}" COMMAND_ERROR_IS_FATAL ANY)
  execute_process(COMMAND "${CMAKE_COMMAND}" "-DKERNEL_DIR=${FOLDER}" -P "${CHECK}"
    ERROR_VARIABLE answer)
  string(REGEX REPLACE "[ \n]+" " " answer "${answer}")  # messages are wrapped
  if(expected STREQUAL "" AND NOT answer STREQUAL "" OR NOT answer MATCHES "${expected}")
    message(SEND_ERROR "${name} ${bytes}: \"${answer}\" instead of \"${expected}\"")
  endif()
endfunction()

set(tag "tag.....")
string(REPEAT "\\0" 16 zeros)
set(elf "\\177ELF\\1\\1${tag}\\0\\0\\2\\0\\363\\0............\\064\\0\\0\\0............\\1\\0\\0\\0")
string(REPEAT "." 40 section)
expect_answer("" relu_u8_l1_bin.bin "\\021\\0\\0\\004\\044\\0\\0\\0${tag}${zeros}body")
expect_answer("" empty_test_bin.bin "\\021\\0\\0\\004\\040\\0\\0\\0${tag}${zeros}")
expect_answer("" argmax_s8_bin.bin "${elf}${section}")
expect_answer("No device program has the name of" relu_u8_l1.bin "\\021\\0\\0\\004\\040\\0\\0\\0${tag}${zeros}")
set(damaged "The header of a device program doesn't fit its file")
expect_answer("${damaged}" relu_u8_l1_bin.bin "\\021\\0\\0\\004\\044\\0\\0\\0${tag}${zeros}bod")
expect_answer("${damaged}" relu_u8_l1_bin.bin "\\021\\0\\0\\005\\040\\0\\0\\0${tag}${zeros}")
expect_answer("${damaged}" relu_u8_l1_bin.bin "")
expect_answer("is cut off" argmax_s8_bin.bin "${elf}")
expect_answer("isn't a 32-bit executable" argmax_s8_bin.bin "\\021\\0\\0\\004\\040\\0\\0\\0${tag}${zeros}")
