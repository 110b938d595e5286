// What operators ask about a device program before they make its kernels.
#pragma once

#include <string>

#include "zelk/cl_bindings.h"

namespace brivon::zelk::ops {

// Whether a program with a header holds a kernel of that name. Nothing is reported when it doesn't.
bool ProgramHoldsKernel(const cl::Context& context, const cl::Device& device, const char* binary,
                        unsigned int size, const std::string& name);

}  // namespace brivon::zelk::ops
