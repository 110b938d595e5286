# The device programs as one assembly file, and a header for hosts that declares each array with its
# size.
set(generated "${PROJECT_BINARY_DIR}/generated")
set(generated_headers "${PROJECT_BINARY_DIR}/include")
set(real_programs "")
if(ZELK_KERNEL_DIR)
  file(GLOB real_programs CONFIGURE_DEPENDS "${ZELK_KERNEL_DIR}/*.bin")
  if(NOT real_programs)
    message(FATAL_ERROR "ZELK_KERNEL_DIR holds no device programs (NAME.bin): ${ZELK_KERNEL_DIR}")
  endif()
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${real_programs})  # checked again when one changes
  include(kernels/check_programs.cmake)
endif()

add_custom_command(
  OUTPUT "${generated}/kernels.S" "${generated_headers}/zelk/kernel_binaries.h"
  COMMAND "${CMAKE_COMMAND}" "-DKERNEL_DIR=${ZELK_KERNEL_DIR}" "-DOUT=${generated}" "-DHEADERS=${generated_headers}"
          -P "${CMAKE_CURRENT_LIST_DIR}/embed.cmake"
  DEPENDS "${CMAKE_CURRENT_LIST_DIR}/embed.cmake" "${CMAKE_CURRENT_LIST_DIR}/programs.txt" ${real_programs}
  COMMENT "Embedding the device programs" VERBATIM)
set_source_files_properties("${generated}/kernels.S" PROPERTIES
  OBJECT_DEPENDS "${CMAKE_CURRENT_LIST_DIR}/stand_ins.inc"
  INCLUDE_DIRECTORIES "${CMAKE_CURRENT_LIST_DIR}")
set(zelk_kernel_sources "${generated}/kernels.S" "${generated_headers}/zelk/kernel_binaries.h")
