// What tests see of the device runtime, libzelk_runtime.vlx.so.
//
// The device keeps its own memory and moves bytes, but runs no kernels. Copies and fills happen
// when they are appended to a batch, in that order; enqueuing the batch later adds nothing. It
// refuses what it can't do with an OpenCL error and changes nothing then.
//
// Parameters of the vendor entry points that a host needs:
//   clCreateBatchVLX(context, device, queue, null, error)
//   clFinalizeBatchVLX(batch)                    nothing can be appended afterwards
//   clEnqueueBatchVLX(queue, batch, wait count, waited cl_events, cl_event out or null)
//   clCreateBufferVLX(context, flags, size, host memory, null, error)
//   clCreateSubBufferVLX(buffer, flags, type, region, null, error)
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace zelk_platform {

inline constexpr std::size_t kMaxWorkGroupSize = 64;
inline constexpr unsigned kComputeUnits = 4;

// What was appended to a batch, in order, every line ended:
//   launch vlxapi_tile_exp_f32f32_l1_bin:vlxapi_tile_exp 64/64 "_L3_Q0" after 0
//     buffer in+0, buffer out+0, u32 64, u32 64, u32 16, u32 64
//   copy in+128 -> out+0 256 bytes "concat_L3_Q1" after 0
//   fill out+0 256 bytes with 00000000 "pad_L3_Q1" after 1
//   copy rectangle in+0 -> out+0 mode 1 "split_L3_Q1" after 0
//     region 200x1x1x1, from 80,0,0,0 pitch 400,400,0, to 0,0,0,0 pitch 200,200,0
//   fill rectangle out+0 mode 2 with 00 "pad_L3_Q1" after 0
//     region 3x2x1x1, at 5,0,0,0 pitch 8,64,64
// A launch names its program ("?" for one of the host's own) and its kernel, global and local size;
// a structure among the arguments shows its words: {1 2 3}. A missing job name is left out.
std::string BatchText(void* batch);

// For each command of the text, which ones before it it waits for, by their positions from 0.
std::vector<std::vector<std::size_t>> BatchWaits(void* batch);

// The same as BatchText for hosts: clGetBatchInfoVLX(batch, kBatchTextInfo, size, text, size out).
inline constexpr unsigned kBatchTextInfo = 0;

// The name of a buffer in the text; its sub-buffers show it with their offset.
void NameBuffer(void* buffer, std::string name);

// Answers a later call of an entry point with the status instead of carrying it out, once, after
// letting some calls pass. Status 0 stands for a runtime that reports success and does nothing.
void RefuseNext(std::string_view entry_point, int status, int after = 0);

// Lets the program of that name hold one more kernel until LiveObjects is asked: for kernels that
// no program brings yet. A real program, which doesn't tell its kernels, then holds no others.
void AddKernel(std::string_view program, std::string kernel);

// "" when the host gave back every handle; else a line for each kind with its count ("kernel 2").
// Refusals that no call met are listed as well, and forgotten.
std::string LiveObjects();

}  // namespace zelk_platform
