// Copies of a block between two tensors in device memory, appended to the host's batch as one
// command. All extents, pitches and offsets count elements, outermost dimension first.
#pragma once

#include <cstdint>
#include <string>

#include "zelk/records.h"

namespace brivon::zelk::ops {

// Whether one command can copy such a block between tensors with these pitches. The functions below
// end the process when it can't.
bool IsRectangle(const Shape_V2_0& srcPitch, const Shape_V2_0& dstPitch,
                 const Shape_V2_0& copyShape);

// Tensors without gaps. The event afterwards is the copy's own; it is empty, after a message, when
// no copy was appended because the device runtime is missing. A refused copy ends the process.
void CopyRectVLX(const cl::BatchVLX& batch, MemoryObject& src, MemoryObject& dst,
                 BatchEvents& waits, cl::BatchEventVLX& event, Shape_V2_0 srcShape,
                 Offset_V2_0 srcOffset, Shape_V2_0 dstShape, Offset_V2_0 dstOffset,
                 Shape_V2_0 copyShape, uint64_t elementSize, std::string name);

// Tensors inside larger allocations, whose extents are the pitches. Mode 2 is the device's way for
// copies between small allocations.
void CopyRectWithPitch(const cl::BatchVLX& batch, MemoryObject& src, MemoryObject& dst,
                       BatchEvents& waits, cl::BatchEventVLX& event, Shape_V2_0 srcShape,
                       Offset_V2_0 srcOffset, Shape_V2_0 srcPitch, Shape_V2_0 dstShape,
                       Offset_V2_0 dstOffset, Shape_V2_0 dstPitch, Shape_V2_0 copyShape,
                       uint64_t elementSize, std::string name, bool useMode2);

}  // namespace brivon::zelk::ops
