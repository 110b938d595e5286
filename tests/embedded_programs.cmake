# cmake -DSOURCE=project -DFOLDER=scratch-folder -P embedded.cmake
cmake_policy(VERSION 3.25)
set(program "${FOLDER}/programs/relu_u8_l1_bin.bin")
set(object CMakeFiles/zelk_ops.dir/generated/kernels.S.o)
file(REMOVE_RECURSE "${FOLDER}")
file(MAKE_DIRECTORY "${FOLDER}/programs")
foreach(body IN ITEMS "body one" "body two")
  execute_process(COMMAND printf "\\021\\0\\0\\004\\050\\0\\0\\0tag.....\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0\\0${body}"
    OUTPUT_FILE "${program}" COMMAND_ERROR_IS_FATAL ANY)
  execute_process(COMMAND touch -d 2020-01-01 "${program}" COMMAND_ERROR_IS_FATAL ANY)  # as its makers left it
  if(NOT EXISTS "${FOLDER}/build")  # a build alone notices the second
    execute_process(COMMAND "${CMAKE_COMMAND}" -S "${SOURCE}" -B "${FOLDER}/build" -G Ninja -DZELK_TESTS=OFF
      "-DZELK_KERNEL_DIR=${FOLDER}/programs" OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
  endif()
  execute_process(COMMAND "${CMAKE_COMMAND}" --build "${FOLDER}/build" --target ${object} OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
  file(READ "${program}" expected HEX)
  file(READ "${FOLDER}/build/${object}" embedded HEX)
  string(FIND "${embedded}" "${expected}" at)
  if(at EQUAL -1)
    message(SEND_ERROR "the library lacks the program with \"${body}\"")
  endif()
endforeach()
