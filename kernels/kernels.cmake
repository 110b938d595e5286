# The device programs as one assembly file, and a header for hosts that declares each array with its
# size.
if(DEFINED CACHE{ZELK_KERNEL_DIR})  # a relative path begins where cmake is called, even one given as :PATH
  set_property(CACHE ZELK_KERNEL_DIR PROPERTY TYPE UNINITIALIZED)
endif()
set(ZELK_KERNEL_DIR "" CACHE PATH "Folder with the device programs (NAME.bin); a program without a file gets a stand-in")

# Looks at the programs in each build: they come with the times that their makers gave them.
function(embed_device_programs library)
  set(generated "${PROJECT_BINARY_DIR}/generated")
  set(assembly "${generated}/kernels.S")
  set(headers "${PROJECT_BINARY_DIR}/include")
  set(header "${headers}/zelk/kernel_binaries.h")
  file(WRITE "${generated}/ZELK_KERNEL_DIR" "${ZELK_KERNEL_DIR}")  # a command would change some paths
  set(embed "${CMAKE_COMMAND}" "-DOUT=${generated}" "-DHEADERS=${headers}"
    -P "${CMAKE_CURRENT_FUNCTION_LIST_DIR}/embed.cmake")
  execute_process(COMMAND ${embed} OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)  # tells what is wrong early
  add_custom_target(zelk_programs COMMAND ${embed} BYPRODUCTS "${assembly}" "${header}"
    COMMENT "Embedding the device programs" VERBATIM)
  add_dependencies(${library} zelk_programs)
  target_sources(${library} PRIVATE "${assembly}" "${header}")
  target_include_directories(${library} PUBLIC "${headers}")

  # A new configuration, or a build that stops halfway, changes both and leaves the library as it was:
  # so those that it was linked with are installed.
  set(linked "${PROJECT_BINARY_DIR}/linked")
  add_custom_command(TARGET ${library} POST_BUILD
    COMMAND "${CMAKE_COMMAND}" -E make_directory "${linked}/zelk"
    COMMAND "${CMAKE_COMMAND}" -E copy_if_different "${assembly}" "${header}" "${linked}/zelk" VERBATIM)
  install(DIRECTORY "${linked}/" TYPE INCLUDE FILES_MATCHING PATTERN "*.h")
  install(CODE [[
    file(STRINGS "${CMAKE_CURRENT_LIST_DIR}/linked/zelk/kernels.S" programs REGEX "^real_program " LIMIT_COUNT 1)
    if(NOT programs)
      message("The library holds stand-ins for all device programs: it was built without ZELK_KERNEL_DIR")
    endif()
  ]])
endfunction()
