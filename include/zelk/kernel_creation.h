// Kernels from the library's device programs, and from source text for hosts. The programs are
// declared in zelk/kernel_binaries.h, which the build writes.
#pragma once

#include <string>
#include <vector>

#include "zelk/cl_bindings.h"

namespace brivon::zelk::ops {

// The kernel of that name from a program with a header, or from an executable one, an ELF file. A
// program of the other form ends the process, as does one that the runtime refuses or that lacks
// the kernel; the null kernel means that the runtime, or its entry point, is missing.
cl::Kernel CreateKernelWithCLBinary(const cl::Context& context, const cl::Device& device,
                                    const char* binary, unsigned int size, const std::string& name);
cl::Kernel CreateKernelWithBinary(const cl::Context& context, const cl::Device& device,
                                  const char* binary, unsigned int size, const std::string& name);

// The kernel of that name from source texts, each possibly enciphered. VLXNN_ZELK_KERNEL_OPTION, as
// it stood when the library was loaded, is added to the options. Null after a message on any
// failure.
cl::Kernel CreateKernel(const cl::Context& context, const cl::Device& device,
                        const std::vector<const unsigned char*>& sources, std::string options,
                        const std::string& name, bool unused);
cl::Kernel CreateKernel(const cl::Context& context, const cl::Device& device,
                        const std::vector<const char*>& sources, std::string options,
                        const std::string& name, bool unused);
cl::Kernel CreateKernel(const cl::Context& context, const cl::Device& device,
                        const unsigned char* source, std::string options, const std::string& name,
                        bool unused);
cl::Kernel CreateKernel(const cl::Context& context, const cl::Device& device, const char* source,
                        std::string options, const std::string& name, bool unused);

// The runtime's status, or 0 without a runtime; a failure also prints the build log.
int BuildProgram(const cl::Program& program, const cl::Device& device, const std::string& name,
                 const std::string& options);

}  // namespace brivon::zelk::ops
