// Blocks of up to four dimensions inside device buffers, as the batch moves and fills them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/device_objects.h"

namespace zelk_platform {

// Extents and positions, innermost first: bytes, rows, planes, blocks.
using FourSizes = std::uint64_t[4];

// Where a block lies in a buffer. The pitches are the bytes from row to row, plane to plane and
// block to block.
struct Placement {
  std::shared_ptr<Buffer> buffer;
  const std::uint64_t* position;
  std::uint64_t pitch[3];

  std::string Text() const;  // "80,0,0,0 pitch 400,400,0"
};

std::string SizesText(const std::uint64_t* sizes, int count, char separator);

void CopyRectangle(const Placement& from, const Placement& to, const std::uint64_t* region);
void FillRectangle(const Placement& to, const std::uint64_t* region, const void* pattern,
                   std::size_t pattern_size);

}  // namespace zelk_platform
