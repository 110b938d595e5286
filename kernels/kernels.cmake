# The device programs as one assembly file, and a header for hosts that declares each array with its
# size.
set(generated "${PROJECT_BINARY_DIR}/generated")
set(generated_headers "${PROJECT_BINARY_DIR}/include")
set(kernel_dir "")
if(ZELK_KERNEL_DIR)
  get_filename_component(kernel_dir "${ZELK_KERNEL_DIR}" ABSOLUTE)
else()
  install(CODE "message(\"The library holds stand-ins for all device programs: ZELK_KERNEL_DIR names no folder\")")
endif()

# Looks at the programs in each build: they come with the times that their makers gave them.
add_custom_target(zelk_programs
  COMMAND "${CMAKE_COMMAND}" "-DKERNEL_DIR=${kernel_dir}" "-DOUT=${generated}" "-DHEADERS=${generated_headers}"
          -P "${CMAKE_CURRENT_LIST_DIR}/embed.cmake"
  BYPRODUCTS "${generated}/kernels.S" "${generated_headers}/zelk/kernel_binaries.h"
  COMMENT "Embedding the device programs" VERBATIM)
set_source_files_properties("${generated}/kernels.S" PROPERTIES
  OBJECT_DEPENDS "${CMAKE_CURRENT_LIST_DIR}/stand_ins.inc"
  INCLUDE_DIRECTORIES "${CMAKE_CURRENT_LIST_DIR}")
set(zelk_kernel_sources "${generated}/kernels.S" "${generated_headers}/zelk/kernel_binaries.h")
