#include "zelk/rectangle_copy.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

#include "framework/log.h"
#include "runtime/wait_list.h"

namespace brivon::zelk::ops {
namespace {

constexpr cl_uint kRectCopyCommand = 0x214E;
constexpr size_t kDeviceDimensions = 4;
constexpr uint64_t kMaxMergedPitch = 65534;
constexpr uint64_t kMode2Limit = 1 << 26;  // bytes of either allocation

using DeviceSizes = std::array<uint64_t, kDeviceDimensions>;  // innermost first, that one in bytes

struct RectCopyDescriptor {
  uint32_t kind = 0x2172;
  uint32_t mode;
  cl_mem src;
  cl_mem dst;
  const uint64_t* src_offset;
  const uint64_t* dst_offset;
  const uint64_t* region;
  uint64_t src_pitch1, src_pitch2;
  uint64_t dst_pitch1, dst_pitch2;
  uint64_t src_pitch3, dst_pitch3;
};
static_assert(sizeof(RectCopyDescriptor) == 96);

struct Dimension {
  uint64_t src_pitch, dst_pitch, extent, src_offset, dst_offset;

  void Scale(uint64_t factor) {
    for (uint64_t* size : {&src_pitch, &dst_pitch, &extent, &src_offset, &dst_offset})
      *size *= factor;
  }
};

template <class... Text>
[[noreturn]] void Abort(const Text&... text) {
  PrintLine(text...);
  std::abort();
}

// The bytes from one row, plane and block to the next; 0 for a dimension that isn't there.
DeviceSizes Pitches(const std::vector<Dimension>& dimensions, uint64_t Dimension::*pitch) {
  DeviceSizes pitches = {};
  uint64_t bytes = 1;
  for (size_t i = 0; i < dimensions.size(); ++i) pitches[i] = bytes *= dimensions[i].*pitch;
  return pitches;
}

// Dimensions that are copied whole on both sides become part of the one around them.
std::vector<Dimension> MergeWhole(const Shape_V2_0& srcPitch, const Offset_V2_0& srcOffset,
                                  const Shape_V2_0& dstPitch, const Offset_V2_0& dstOffset,
                                  const Shape_V2_0& copyShape) {
  std::vector<Dimension> dimensions;
  dimensions.reserve(srcPitch.dims.size());
  for (size_t i = 0; i < srcPitch.dims.size(); ++i) {
    const uint64_t pitch = srcPitch.dims[i];
    if (i > 0 && pitch == dstPitch.dims[i] && pitch == copyShape.dims[i] &&
        dimensions.back().src_pitch * pitch <= kMaxMergedPitch &&
        dimensions.back().dst_pitch * pitch <= kMaxMergedPitch) {
      dimensions.back().Scale(pitch);
    } else {
      dimensions.push_back(
          {pitch, dstPitch.dims[i], copyShape.dims[i], srcOffset.offsets[i], dstOffset.offsets[i]});
    }
  }
  return dimensions;
}

}  // namespace

bool IsRectangle(const Shape_V2_0& srcPitch, const Shape_V2_0& dstPitch,
                 const Shape_V2_0& copyShape) {
  const size_t rank = copyShape.dims.size();
  if (rank == 0 || srcPitch.dims.size() != rank || dstPitch.dims.size() != rank) return false;
  for (size_t i = 0; i < rank; ++i) {
    const uint32_t extent = copyShape.dims[i];
    if (extent == 0 || extent > srcPitch.dims[i] || extent > dstPitch.dims[i]) return false;
  }
  const Offset_V2_0 origin{{std::vector<uint32_t>(rank)}};
  return MergeWhole(srcPitch, origin, dstPitch, origin, copyShape).size() <= kDeviceDimensions;
}

void CopyRectWithPitch(const cl::BatchVLX& batch, MemoryObject& src, MemoryObject& dst,
                       BatchEvents& waits, cl::BatchEventVLX& event, Shape_V2_0 srcShape,
                       Offset_V2_0 srcOffset, Shape_V2_0 srcPitch, Shape_V2_0 dstShape,
                       Offset_V2_0 dstOffset, Shape_V2_0 dstPitch, Shape_V2_0 copyShape,
                       uint64_t elementSize, std::string name, bool useMode2) {
  const size_t rank = srcPitch.dims.size();
  if (srcShape.dims.size() != dstShape.dims.size() ||
      srcShape.dims.size() != copyShape.dims.size()) {
    Abort("CopyRectVLX: error, in compatible dimension between src ", srcShape.dims.size(),
          ", dst ", dstShape.dims.size(), " and target ", copyShape.dims.size());
  }
  if (rank == 0 || std::min({dstPitch.dims.size(), copyShape.dims.size(), srcOffset.offsets.size(),
                             dstOffset.offsets.size()}) < rank) {
    Abort("CopyRectVLX: error, a pitch, offset or shape has no entry for each of ", rank,
          " dimensions");
  }

  std::vector<Dimension> dimensions =
      MergeWhole(srcPitch, srcOffset, dstPitch, dstOffset, copyShape);
  if (dimensions.size() > kDeviceDimensions) {
    Abort("CopyRectVLX() can supprt dimension within 4 only(", dimensions.size(), ")!");
  }
  dimensions.back().Scale(elementSize);
  std::reverse(dimensions.begin(), dimensions.end());

  DeviceSizes src_position = {}, dst_position = {}, region = {1, 1, 1, 1};
  for (size_t i = 0; i < dimensions.size(); ++i) {
    src_position[i] = dimensions[i].src_offset;
    dst_position[i] = dimensions[i].dst_offset;
    region[i] = dimensions[i].extent;
  }
  const DeviceSizes src_pitches = Pitches(dimensions, &Dimension::src_pitch);
  const DeviceSizes dst_pitches = Pitches(dimensions, &Dimension::dst_pitch);
  const bool small = src_pitches[dimensions.size() - 1] < kMode2Limit &&
                     dst_pitches[dimensions.size() - 1] < kMode2Limit;
  const RectCopyDescriptor copy = {
      .mode = useMode2 && small ? 2u : 1u,
      .src = src.global_mem,
      .dst = dst.global_mem,
      .src_offset = src_position.data(),
      .dst_offset = dst_position.data(),
      .region = region.data(),
      .src_pitch1 = src_pitches[0],
      .src_pitch2 = src_pitches[1],
      .dst_pitch1 = dst_pitches[0],
      .dst_pitch2 = dst_pitches[1],
      .src_pitch3 = src_pitches[2],
      .dst_pitch3 = dst_pitches[2],
  };

  const WaitList wait_list(&waits);
  cl_batch_event_vlx copied = nullptr;
  const cl_int status = clBatchCopyBufferAdvanceVLXJEXT_SYS(
      batch(), kRectCopyCommand, &copy, wait_list.count, wait_list.events, &copied,
      name.empty() ? nullptr : name.c_str());
  if (status != CL_SUCCESS) {
    ZELK_LOG(ERROR) << "The device refuses the copy \"" << name << "\" of " << copyShape.DebugStr()
                    << " from " << srcPitch.DebugStr() << " to " << dstPitch.DebugStr()
                    << ", err: " << status;
    Abort("CopyRectVLX fail ", status);
  }
  if (copied == nullptr) PrintLine("CopyRectVLX fail: nothing was appended");
  event = copied;
}

void CopyRectVLX(const cl::BatchVLX& batch, MemoryObject& src, MemoryObject& dst,
                 BatchEvents& waits, cl::BatchEventVLX& event, Shape_V2_0 srcShape,
                 Offset_V2_0 srcOffset, Shape_V2_0 dstShape, Offset_V2_0 dstOffset,
                 Shape_V2_0 copyShape, uint64_t elementSize, std::string name) {
  CopyRectWithPitch(batch, src, dst, waits, event, srcShape, srcOffset, srcShape, dstShape,
                    dstOffset, dstShape, copyShape, elementSize, std::move(name), false);
}

}  // namespace brivon::zelk::ops
