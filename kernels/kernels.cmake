# The device programs as one assembly file, and a header for hosts that declares each array with its
# size.
set(generated "${PROJECT_BINARY_DIR}/generated")
set(generated_headers "${PROJECT_BINARY_DIR}/include")

# A link to their folder, since the assembler, among others, can't read every path.
file(MAKE_DIRECTORY "${generated}")
file(REMOVE "${generated}/programs")
if(ZELK_KERNEL_DIR)
  file(CREATE_LINK "${ZELK_KERNEL_DIR}" "${generated}/programs" SYMBOLIC)
else()
  install(CODE "message(\"The library holds stand-ins for all device programs: ZELK_KERNEL_DIR names no folder\")")
endif()

# Looks at the programs in each build: they come with the times that their makers gave them.
set(embed_programs "${CMAKE_COMMAND}" "-DOUT=${generated}" "-DHEADERS=${generated_headers}"
  -P "${CMAKE_CURRENT_LIST_DIR}/embed.cmake")
execute_process(COMMAND ${embed_programs} OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)  # tells what is wrong early
add_custom_target(zelk_programs COMMAND ${embed_programs}
  BYPRODUCTS "${generated}/kernels.S" "${generated_headers}/zelk/kernel_binaries.h"
  COMMENT "Embedding the device programs" VERBATIM)
set(zelk_kernel_sources "${generated}/kernels.S" "${generated_headers}/zelk/kernel_binaries.h")
