# cmake -DSOURCE=project -DFOLDER=scratch-folder -P embedded_programs.cmake
# A build embeds what the folder of programs holds by then, though all files have the same time. The
# library of this test has nothing else.
cmake_policy(VERSION 3.25)

function(run)
  execute_process(COMMAND ${ARGN} WORKING_DIRECTORY "${FOLDER}" OUTPUT_VARIABLE output ERROR_VARIABLE output
    RESULT_VARIABLE result)
  if(NOT result EQUAL 0)
    message(FATAL_ERROR "${ARGN}:\n${output}")
  endif()
  set(output "${output}" PARENT_SCOPE)
endfunction()

unset(ENV{DESTDIR})  # a packager may have set it
file(REMOVE_RECURSE "${FOLDER}")
file(MAKE_DIRECTORY "${FOLDER}/old" "${FOLDER}/new")
file(WRITE "${FOLDER}/CMakeLists.txt" "
cmake_minimum_required(VERSION 3.25)
project(programs LANGUAGES C ASM)
include(\"${SOURCE}/kernels/kernels.cmake\")
add_library(programs SHARED)
set_target_properties(programs PROPERTIES LINKER_LANGUAGE C)
target_include_directories(programs PRIVATE \"${SOURCE}\")
embed_device_programs(programs)
install(TARGETS programs)
")
string(REPEAT "\\0" 16 zeros)
foreach(file IN ITEMS old/relu_u8_l1_bin.bin old/relu_u8_dram_bin.bin new/relu_u8_l1_bin.bin new/fill_u8_l1_bin.bin)
  run(sh -c "printf '\\021\\0\\0\\004\\100\\0\\0\\0tag.....${zeros}%32s' ${file} > ${file}; touch -d 2020-01-01 ${file}")
endforeach()
run(ln -s old programs)
run("${CMAKE_COMMAND}" -S . -B build -G Ninja -DZELK_KERNEL_DIR=programs)

foreach(change IN ITEMS
    "echo the first build"
    "echo nothing"
    "cp -p new/relu_u8_l1_bin.bin old"
    "cp -p new/fill_u8_l1_bin.bin old"
    "rm old/relu_u8_l1_bin.bin"
    "ln -sfn new programs"
    "rm build/generated/programs"  # as in a copy without links
    "rm build/generated/programs && mkdir build/generated/programs")
  run(sh -c "${change}")
  run("${CMAKE_COMMAND}" --build build)
  if(change STREQUAL "echo nothing" AND output MATCHES "Building")
    message(SEND_ERROR "a build without a change compiles:\n${output}")
  endif()

  run(objcopy -O binary -j .rodata build/libprograms.so embedded)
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

# A program that is replaced after the build has looked at it stops the build.
run(ninja -C build -t commands CMakeFiles/programs.dir/generated/kernels.S.o)
string(REGEX MATCH "[^\n]+\n$" assemble "${output}")
file(APPEND "${FOLDER}/programs/fill_u8_l1_bin.bin" "more")
execute_process(COMMAND sh -c "${assemble}" WORKING_DIRECTORY "${FOLDER}/build" ERROR_VARIABLE output RESULT_VARIABLE result)
if(result EQUAL 0 OR NOT output MATCHES "fill_u8_l1_bin.bin was replaced during this build")
  message(SEND_ERROR "a program was cut off:\n${output}")
endif()

# Until the next build, what is installed goes with the library.
run("${CMAKE_COMMAND}" --install build --prefix installed)
file(RENAME "${FOLDER}/installed" "${FOLDER}/expected")
run("${CMAKE_COMMAND}" build -DZELK_KERNEL_DIR=)
run("${CMAKE_COMMAND}" --install build --prefix installed)
if(output MATCHES "stand-ins")
  message(SEND_ERROR "the installation takes the library for another:\n${output}")
endif()
run(diff -r expected installed)
run("${CMAKE_COMMAND}" --build build)
run("${CMAKE_COMMAND}" --install build --prefix installed)
if(NOT output MATCHES "stand-ins for all device programs")
  message(SEND_ERROR "the installation doesn't tell of stand-ins:\n${output}")
endif()
