// Programs and kernels of the device runtime.
#include <cxxabi.h>
#include <dlfcn.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <regex>
#include <sstream>

#include "platform/device_objects.h"

namespace zelk_platform {
namespace {

constexpr std::size_t kHeaderSize = 32;
constexpr std::size_t kElfHeaderSize = 52;
constexpr std::uint32_t kHeaderFormat = 0x04000011;
constexpr unsigned char kElfStart[] = {0x7f, 'E', 'L', 'F', 1, 1, 1};  // 32 bits, little-endian
constexpr std::uint16_t kExecutable = 2;
constexpr std::uint16_t kRiscV = 243;
constexpr cl_uint kMaxArguments = 256;

template <class Number>
Number Read(const unsigned char* bytes, std::size_t offset) {
  Number number;
  std::memcpy(&number, bytes + offset, sizeof number);
  return number;
}

bool IsHeaderProgram(const unsigned char* bytes, std::size_t size) {
  return size > kHeaderSize && Read<std::uint32_t>(bytes, 0) == kHeaderFormat &&
         Read<std::uint32_t>(bytes, 4) == size && Read<std::uint64_t>(bytes, 16) == 0 &&
         Read<std::uint64_t>(bytes, 24) == 0;
}

bool IsExecutable(const unsigned char* bytes, std::size_t size) {
  return size > kElfHeaderSize && std::memcmp(bytes, kElfStart, sizeof kElfStart) == 0 &&
         Read<std::uint16_t>(bytes, 16) == kExecutable && Read<std::uint16_t>(bytes, 18) == kRiscV;
}

// The name of the array that holds a program, without its namespace; "?" if it isn't exported.
std::string ArrayName(const unsigned char* program) {
  Dl_info info;
  if (!dladdr(program, &info) || info.dli_saddr != program) return "?";
  std::unique_ptr<char, decltype(&std::free)> readable(
      abi::__cxa_demangle(info.dli_sname, nullptr, nullptr, nullptr), std::free);
  std::string name = readable ? readable.get() : info.dli_sname;
  return name.substr(name.rfind(':') + 1);
}

// A stand-in says behind its header: "stand-in", its name, its kernels. Others stay closed: they
// have the kernels that a test added, or any.
void ReadProgram(Program& program, const unsigned char* binary, std::size_t size,
                 std::size_t header_size) {
  const unsigned char* body = binary + header_size;
  std::istringstream words(std::string(body, std::find(body, binary + size, '\0')));
  std::string word;
  if (!(words >> word) || word != "stand-in") {
    program.name = ArrayName(binary);
    if (auto added = AddedKernels(program.name); !added.empty()) program.kernels = std::move(added);
    return;
  }
  words >> program.name;
  program.kernels = AddedKernels(program.name);
  while (words >> word) program.kernels->push_back(word);
}

std::shared_ptr<Kernel> MakeKernel(std::shared_ptr<Program> program, const char* name) {
  Require(name != nullptr, CL_INVALID_VALUE);
  const auto& known = program->kernels;
  Require(!known || std::find(known->begin(), known->end(), name) != known->end(),
          CL_INVALID_KERNEL_NAME);
  auto kernel = std::make_shared<Kernel>();
  kernel->program = std::move(program);
  kernel->name = name;
  return kernel;
}

// What keeps a source text from compiling, or "". Enough to tell sources from broken ones.
std::string CompileError(const std::string& source) {
  for (unsigned char c : source) {
    if (c >= 0x80 || (c < ' ' && !std::isspace(c))) return "not a source text";
  }
  if (std::count(source.begin(), source.end(), '{') !=
      std::count(source.begin(), source.end(), '}')) {
    return "unbalanced braces";
  }
  return source.find("#error") == std::string::npos ? "" : "#error";
}

void Compile(Program& program) {
  const std::string& source = *program.source;
  std::string error = CompileError(source);
  program.log = error.empty() ? "" : "error: " + error + "\noptions: " + program.options;
  program.status = error.empty() ? CL_BUILD_SUCCESS : CL_BUILD_ERROR;
  Require(error.empty(), CL_BUILD_PROGRAM_FAILURE);
  static const std::regex kernel("\\b(?:__)?kernel\\s+void\\s+(\\w+)");
  program.kernels.emplace();
  for (std::sregex_iterator i(source.begin(), source.end(), kernel), end; i != end; ++i) {
    program.kernels->push_back((*i)[1]);
  }
}

template <class Number>
std::string ScalarText(const void* value) {
  Number number;
  std::memcpy(&number, value, sizeof number);
  return "u" + std::to_string(8 * sizeof number) + " " + std::to_string(number);
}

// In words of 32 bits; the last may have 16.
std::string StructureText(const void* value, std::size_t size) {
  const auto* bytes = static_cast<const unsigned char*>(value);
  std::string words;
  for (std::size_t i = 0; i < size; i += 4) {
    words += (i ? " " : "") + std::to_string(i + 4 <= size ? Read<std::uint32_t>(bytes, i)
                                                           : Read<std::uint16_t>(bytes, i));
  }
  return "{" + words + "}";
}

Argument MakeArgument(std::size_t size, const void* value) {
  Require(size > 0, CL_INVALID_ARG_SIZE);
  if (!value) return {"local " + std::to_string(size), nullptr};
  switch (size) {
    case 1:
      return {ScalarText<std::uint8_t>(value), nullptr};
    case 2:
      return {ScalarText<std::uint16_t>(value), nullptr};
    case 4:
      return {ScalarText<std::uint32_t>(value), nullptr};
    case 8:
      break;
    default:
      Require(size % 2 == 0, CL_INVALID_ARG_SIZE);
      return {StructureText(value, size), nullptr};
  }
  void* handle;
  std::memcpy(&handle, value, sizeof handle);
  // Kernels don't tell their parameter types; no operand is a 64-bit zero, so it's a null buffer.
  if (!handle) return {"buffer null", nullptr};
  if (!IsHandle(handle)) return {ScalarText<std::uint64_t>(value), nullptr};
  auto buffer = Find<Buffer>(handle);
  return {"buffer " + buffer->Name(), buffer};
}

}  // namespace
}  // namespace zelk_platform

using namespace zelk_platform;

extern "C" {

cl_program clCreateProgramWithBinary(cl_context context, cl_uint count, const cl_device_id* devices,
                                     const size_t* sizes, const unsigned char** binaries,
                                     cl_int* binary_status, cl_int* error) {
  return Create<cl_program>(__func__, error, [&] {
    auto program = std::make_shared<Program>();
    program->context = Find<Context>(context);
    Require(count == 1 && devices && sizes && binaries && binaries[0], CL_INVALID_VALUE);
    Find<Device>(devices[0]);
    bool sound = IsHeaderProgram(binaries[0], sizes[0]);
    if (binary_status) *binary_status = sound ? CL_SUCCESS : CL_INVALID_BINARY;
    Require(sound, CL_INVALID_BINARY);
    ReadProgram(*program, binaries[0], sizes[0], kHeaderSize);
    return program;
  });
}

cl_program clCreateProgramWithSource(cl_context context, cl_uint count, const char** texts,
                                     const size_t* lengths, cl_int* error) {
  return Create<cl_program>(__func__, error, [&] {
    auto program = std::make_shared<Program>();
    program->context = Find<Context>(context);
    Require(count > 0 && texts, CL_INVALID_VALUE);
    program->source.emplace();
    for (cl_uint i = 0; i < count; ++i) {
      Require(texts[i] != nullptr, CL_INVALID_VALUE);
      program->source->append(texts[i], lengths && lengths[i] ? lengths[i] : std::strlen(texts[i]));
    }
    program->name = "source";
    return program;
  });
}

cl_int clRetainProgram(cl_program program) { return Retain<Program>(__func__, program); }
cl_int clReleaseProgram(cl_program program) { return Release<Program>(__func__, program); }

cl_int clBuildProgram(cl_program program, cl_uint count, const cl_device_id* devices,
                      const char* options, void (*notify)(cl_program, void*), void* user_data) {
  cl_int status = Answer(__func__, [&] {
    auto found = Find<Program>(program);
    Require((count == 0) == (devices == nullptr), CL_INVALID_VALUE);
    for (cl_uint i = 0; i < count; ++i) Find<Device>(devices[i]);
    found->options = options ? options : "";
    found->status = CL_BUILD_SUCCESS;
    if (found->source) Compile(*found);
  });
  if (notify) notify(program, user_data);
  return status;
}

cl_int clGetProgramBuildInfo(cl_program program, cl_device_id device, cl_program_build_info name,
                             size_t size, void* value, size_t* size_out) {
  return Answer(__func__, [&] {
    auto found = Find<Program>(program);
    Find<Device>(device);
    Info info{size, value, size_out};
    switch (name) {
      case CL_PROGRAM_BUILD_STATUS:
        return info.Give(found->status);
      case CL_PROGRAM_BUILD_OPTIONS:
        return info.Give(found->options);
      case CL_PROGRAM_BUILD_LOG:
        return info.Give(found->log);
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

cl_kernel clCreateKernel(cl_program program, const char* name, cl_int* error) {
  return Create<cl_kernel>(__func__, error, [&] {
    auto found = Find<Program>(program);
    Require(found->status == CL_BUILD_SUCCESS, CL_INVALID_PROGRAM_EXECUTABLE);
    return MakeKernel(found, name);
  });
}

cl_kernel ciCreateKernelWithBinaryVLX(cl_context context, cl_device_id device, const char* name,
                                      const unsigned char* binary, size_t size, cl_int* error) {
  return Create<cl_kernel>(__func__, error, [&] {
    auto program = std::make_shared<Program>();
    program->context = Find<Context>(context);
    Find<Device>(device);
    Require(binary != nullptr, CL_INVALID_VALUE);
    Require(IsExecutable(binary, size), CL_INVALID_BINARY);
    ReadProgram(*program, binary, size, kElfHeaderSize);
    return MakeKernel(program, name);
  });
}

cl_int clRetainKernel(cl_kernel kernel) { return Retain<Kernel>(__func__, kernel); }
cl_int clReleaseKernel(cl_kernel kernel) { return Release<Kernel>(__func__, kernel); }

cl_int clSetKernelArg(cl_kernel kernel, cl_uint index, size_t size, const void* value) {
  return Answer(__func__, [&] {
    auto found = Find<Kernel>(kernel);
    Require(found->TakesArguments() && index < kMaxArguments, CL_INVALID_ARG_INDEX);
    Argument argument = MakeArgument(size, value);
    if (index >= found->arguments.size()) found->arguments.resize(index + 1);
    found->arguments[index] = std::move(argument);
  });
}

cl_int clGetKernelInfo(cl_kernel kernel, cl_kernel_info name, size_t size, void* value,
                       size_t* size_out) {
  return Answer(__func__, [&] {
    auto found = Find<Kernel>(kernel);
    Info info{size, value, size_out};
    switch (name) {
      case CL_KERNEL_FUNCTION_NAME:
        return info.Give(found->name);
      case CL_KERNEL_REFERENCE_COUNT:
        return info.Give(cl_uint(found->references));
      case CL_KERNEL_CONTEXT:
        return info.Give(found->program->context->handle);
      case CL_KERNEL_PROGRAM:
        return info.Give(found->program->handle);
      default:
        throw Refusal{CL_INVALID_VALUE};
    }
  });
}

}  // extern "C"
