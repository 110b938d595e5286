# cmake -DBUILD=build-folder -DCONFIG=configuration -DFOLDER=scratch-folder -DCOMPILE=command -DDEVICE_LIBRARIES=folder -P installation.cmake
# Installs the library, builds a host against nothing else and runs it.
cmake_policy(VERSION 3.25)

file(REMOVE_RECURSE "${FOLDER}")
set(ENV{DESTDIR} "${FOLDER}")  # also for packagers who give absolute folders
execute_process(COMMAND "${CMAKE_COMMAND}" --install "${BUILD}" --config "${CONFIG}" --prefix / OUTPUT_QUIET
  COMMAND_ERROR_IS_FATAL ANY)
file(WRITE "${FOLDER}/host.cpp" [[
#include <zelk/kernel_binaries.h>
#include <zelk/op_api_v2.h>

int main() {
  brivon::zelk::ops::flatbuf::ZelkOpSerializer serializer;
  unsigned char* list = nullptr;
  const bool is_listed = OpApiV2_getZelkOpList(&serializer, &list);
  return is_listed && !serializer.DeserializeOpList(list).empty() && sizeof empty_test_bin > 0 ? 0 : 1;
}
]])
# Packagers choose where the library and its headers go.
file(GLOB_RECURSE library "${FOLDER}/libzelk_ops.so")
file(GLOB_RECURSE header "${FOLDER}/op_api.h")
cmake_path(REMOVE_FILENAME library)
cmake_path(REMOVE_FILENAME header)
separate_arguments(COMPILE)
execute_process(COMMAND ${COMPILE} -std=c++17 -DZELK_BIND_OPENCL "-I${header}/.." "${FOLDER}/host.cpp"
  -o "${FOLDER}/host" "-L${library}" -lzelk_ops "-Wl,-rpath-link,${DEVICE_LIBRARIES}" COMMAND_ERROR_IS_FATAL ANY)
set(ENV{LD_LIBRARY_PATH} "${library}:${DEVICE_LIBRARIES}")
execute_process(COMMAND "${FOLDER}/host" COMMAND_ERROR_IS_FATAL ANY)
