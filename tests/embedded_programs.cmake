# cmake -DSOURCE=project -DFOLDER=scratch-folder -P embedded_programs.cmake
# A build embeds what the folder of programs holds by then, though all files have the same time.
cmake_policy(VERSION 3.25)

function(run)
  execute_process(COMMAND ${ARGN} WORKING_DIRECTORY "${FOLDER}" OUTPUT_VARIABLE output COMMAND_ERROR_IS_FATAL ANY)
  set(output "${output}" PARENT_SCOPE)
endfunction()

file(REMOVE_RECURSE "${FOLDER}")
file(MAKE_DIRECTORY "${FOLDER}/old" "${FOLDER}/new")
string(REPEAT "\\0" 16 zeros)
foreach(file IN ITEMS old/relu_u8_l1_bin.bin old/relu_u8_dram_bin.bin new/relu_u8_l1_bin.bin new/fill_u8_l1_bin.bin)
  run(sh -c "printf '\\021\\0\\0\\004\\100\\0\\0\\0tag.....${zeros}%32s' ${file} > ${file}; touch -d 2020-01-01 ${file}")
endforeach()
run(ln -s old programs)
run("${CMAKE_COMMAND}" -S "${SOURCE}" -B build -G Ninja -DZELK_TESTS=OFF "-DZELK_KERNEL_DIR=${FOLDER}/programs")

set(object CMakeFiles/zelk_ops.dir/generated/kernels.S.o)
foreach(change IN ITEMS
    "echo the first build"
    "echo nothing"
    "cp -p new/relu_u8_l1_bin.bin old"
    "cp -p new/fill_u8_l1_bin.bin old"
    "rm old/relu_u8_l1_bin.bin"
    "ln -sfn new programs")
  run(sh -c "${change}")
  run("${CMAKE_COMMAND}" --build build --target ${object})
  if(change STREQUAL "echo nothing" AND output MATCHES "Building")
    message(SEND_ERROR "a build without a change compiles:\n${output}")
  endif()

  run(objcopy -O binary -j .rodata.zelk_kernels build/${object} embedded)
  file(READ "${FOLDER}/embedded" embedded HEX)
  file(GLOB files "${FOLDER}/programs/*.bin")
  set(expected_table empty_test_bin)
  foreach(file IN LISTS files)
    file(READ "${file}" bytes HEX)
    string(FIND "${embedded}" "${bytes}" place)
    if(place EQUAL -1)
      message(SEND_ERROR "after \"${change}\" the library lacks the bytes of ${file}")
    endif()
    cmake_path(GET file STEM name)
    list(APPEND expected_table "${name}")
  endforeach()
  list(SORT expected_table)
  file(STRINGS "${FOLDER}/embedded" table REGEX "^[A-Za-z0-9_]+_bin$")
  if(NOT table STREQUAL expected_table)
    message(SEND_ERROR "after \"${change}\" the table has ${table} instead of ${expected_table}")
  endif()
endforeach()
