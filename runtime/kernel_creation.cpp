// The runtime may be missing, and then nobody writes what the bindings' own helpers go on to read:
// everything here calls the forwarders directly, on variables that hold a sound value beforehand.
#include "zelk/kernel_creation.h"

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "framework/log.h"
#include "runtime/program_kernels.h"
#include "zelk/enciphered_source.h"

namespace brivon::zelk::ops {
namespace {

std::string KernelOption() {
  const char* option = std::getenv("VLXNN_ZELK_KERNEL_OPTION");
  return option != nullptr ? option : "";
}
const std::string kernel_option = KernelOption();

[[noreturn]] void Abort(const char* failure, cl_int status) {
  PrintLine(failure, status);
  std::abort();
}

// Says which program it was that is about to end the process, and what the runtime had against it.
void ReportProgram(const char* binary, unsigned int size, const std::string& kernel,
                   cl_int reason) {
  Dl_info array = {};
  const bool has_name = dladdr(binary, &array) != 0 && array.dli_saddr == binary;
  ZELK_LOG(ERROR) << "The device refuses " << (has_name ? array.dli_sname : "a program") << " of "
                  << size << " bytes with kernel " << kernel << ", err: " << reason;
}

cl::Kernel Fail(const char* failure, cl_int status) {
  PrintLine(failure, status);
  return cl::Kernel();
}

cl_int Build(const cl::Program& program, const cl::Device& device, const char* options) {
  return clBuildProgramJSTD_SYS(program(), 1, &device(), options, nullptr, nullptr);
}

void PrintBuildLog(const cl::Program& program, const cl::Device& device, const std::string& name,
                   const std::string& options) {
  size_t size = 0;
  clGetProgramBuildInfoJSTD_SYS(program(), device(), CL_PROGRAM_BUILD_LOG, 0, nullptr, &size);
  std::string log(size, '\0');
  clGetProgramBuildInfoJSTD_SYS(program(), device(), CL_PROGRAM_BUILD_LOG, size, log.data(),
                                nullptr);
  PrintLine("CreateKernel: Build OpenCL program completed, kernel:", name, ", cl_flags:", options,
            "\n==== BUILD LOG START ====\n", log.c_str(), "\n==== BUILD LOG END ====");
}

// A null text, or one that can't be deciphered, is refused as the runtime refuses a null text.
cl::Program CreateProgram(const cl::Context& context,
                          const std::vector<const unsigned char*>& sources, cl_int& status) {
  std::vector<std::unique_ptr<unsigned char, decltype(&std::free)>> deciphered;
  std::vector<const char*> texts;
  std::vector<size_t> lengths;
  status = CL_INVALID_VALUE;
  for (const unsigned char* source : sources) {
    if (source != nullptr && IsEncryptKernel(source)) {
      source = deciphered.emplace_back(DecryptKernel(source), &std::free).get();
    }
    if (source == nullptr) return cl::Program();
    texts.push_back(reinterpret_cast<const char*>(source));
    lengths.push_back(std::strlen(texts.back()));
  }
  status = CL_DEVICE_NOT_AVAILABLE;  // stays when the runtime is missing
  return cl::Program(clCreateProgramWithSourceJSTD_SYS(
      context(), static_cast<cl_uint>(texts.size()), texts.data(), lengths.data(), &status));
}

// A refused program is null: its build fails, too, but only the first status tells why.
cl::Program CreateProgram(const cl::Context& context, const cl::Device& device, const char* binary,
                          size_t size, cl_int* status) {
  const auto* bytes = reinterpret_cast<const unsigned char*>(binary);
  return cl::Program(
      clCreateProgramWithBinaryJSTD_SYS(context(), 1, &device(), &size, &bytes, nullptr, status));
}

}  // namespace

cl::Kernel CreateKernelWithCLBinary(const cl::Context& context, const cl::Device& device,
                                    const char* binary, unsigned int size,
                                    const std::string& name) {
  cl_int created = CL_SUCCESS;
  const cl::Program program = CreateProgram(context, device, binary, size, &created);
  cl_int status = Build(program, device, nullptr);
  if (status != CL_SUCCESS) {
    ReportProgram(binary, size, name, created != CL_SUCCESS ? created : status);
    Abort("CreateKernelWithCLBinary: Build program fail ", status);
  }
  cl::Kernel kernel(clCreateKernelJSTD_SYS(program(), name.c_str(), &status));
  if (status != CL_SUCCESS) {
    ReportProgram(binary, size, name, status);
    Abort("CreateKernelWithCLBinary: Create kernel fail ", status);
  }
  return kernel;
}

bool ProgramHoldsKernel(const cl::Context& context, const cl::Device& device, const char* binary,
                        unsigned int size, const std::string& name) {
  const cl::Program program = CreateProgram(context, device, binary, size, nullptr);
  if (Build(program, device, nullptr) != CL_SUCCESS) return false;
  return cl::Kernel(clCreateKernelJSTD_SYS(program(), name.c_str(), nullptr))() != nullptr;
}

cl::Kernel CreateKernelWithBinary(const cl::Context& context, const cl::Device& device,
                                  const char* binary, unsigned int size, const std::string& name) {
  cl_int status = CL_SUCCESS;
  cl::Kernel kernel(ciCreateKernelWithBinaryVLXJEXT_SYS(context(), device(), name.c_str(), binary,
                                                        size, &status));
  if (status != CL_SUCCESS) {
    ReportProgram(binary, size, name, status);
    Abort("CreateKernel: Create kernel fail ", status);
  }
  return kernel;
}

int BuildProgram(const cl::Program& program, const cl::Device& device, const std::string& name,
                 const std::string& options) {
  const cl_int status = Build(program, device, options.c_str());
  if (status != CL_SUCCESS) PrintBuildLog(program, device, name, options);
  return status;
}

cl::Kernel CreateKernel(const cl::Context& context, const cl::Device& device,
                        const std::vector<const unsigned char*>& sources, std::string options,
                        const std::string& name, bool) {
  cl_int status = CL_SUCCESS;
  const cl::Program program = CreateProgram(context, sources, status);
  if (status != CL_SUCCESS) return Fail("CreateKernel: Create program fail ", status);
  options += " " + kernel_option;
  status = BuildProgram(program, device, name, options);
  if (status != CL_SUCCESS) return Fail("===== CreateKernel: Build program fail ", status);
  cl::Kernel kernel(clCreateKernelJSTD_SYS(program(), name.c_str(), &status));
  if (status != CL_SUCCESS) {
    PrintBuildLog(program, device, name, options);
    return Fail("CreateKernel: Create kernel fail ", status);
  }
  return kernel;
}

cl::Kernel CreateKernel(const cl::Context& context, const cl::Device& device,
                        const std::vector<const char*>& sources, std::string options,
                        const std::string& name, bool unused) {
  std::vector<const unsigned char*> bytes;
  for (const char* source : sources)
    bytes.push_back(reinterpret_cast<const unsigned char*>(source));
  return CreateKernel(context, device, bytes, std::move(options), name, unused);
}

cl::Kernel CreateKernel(const cl::Context& context, const cl::Device& device,
                        const unsigned char* source, std::string options, const std::string& name,
                        bool unused) {
  return CreateKernel(context, device, std::vector{source}, std::move(options), name, unused);
}

cl::Kernel CreateKernel(const cl::Context& context, const cl::Device& device, const char* source,
                        std::string options, const std::string& name, bool unused) {
  return CreateKernel(context, device, std::vector{source}, std::move(options), name, unused);
}

}  // namespace brivon::zelk::ops
