#include "platform/device_rectangles.h"

#include <algorithm>

namespace zelk_platform {
namespace {

// The start of every row of the block, after checking that the block lies inside the buffer and
// that its rows, planes and blocks don't run into each other.
std::vector<std::byte*> Rows(const Placement& place, const std::uint64_t* region) {
  const Buffer& buffer = *place.buffer;
  Require(place.position && region, CL_INVALID_VALUE);
  unsigned __int128 start = place.position[0];
  unsigned __int128 span = region[0];  // from the first byte to the last one
  for (int i = 0; i < 4; ++i) {
    Require(region[i] > 0 && region[i] <= buffer.size && place.position[i] <= buffer.size,
            CL_INVALID_VALUE);
    if (i == 0) continue;
    std::uint64_t pitch = place.pitch[i - 1];
    Require(region[i] == 1 || pitch >= span, CL_INVALID_VALUE);
    Require(place.position[i] == 0 || pitch > 0, CL_INVALID_VALUE);
    start += static_cast<unsigned __int128>(place.position[i]) * pitch;
    span += static_cast<unsigned __int128>(region[i] - 1) * pitch;
  }
  Require(start + span <= buffer.size, CL_INVALID_VALUE);

  std::vector<std::byte*> rows;
  std::byte* first = buffer.At(start);
  for (std::uint64_t block = 0; block < region[3]; ++block) {
    for (std::uint64_t plane = 0; plane < region[2]; ++plane) {
      for (std::uint64_t row = 0; row < region[1]; ++row) {
        rows.push_back(first + row * place.pitch[0] + plane * place.pitch[1] +
                       block * place.pitch[2]);
      }
    }
  }
  return rows;
}

// Rows of one block come in rising order, so both lists are walked once.
bool Overlap(const std::vector<std::byte*>& a, const std::vector<std::byte*>& b,
             std::size_t length) {
  for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end();) {
    if (*i < *j + length && *j < *i + length) return true;
    *i < *j ? ++i : ++j;
  }
  return false;
}

}  // namespace

std::string SizesText(const std::uint64_t* sizes, int count, char separator) {
  std::string text;
  for (int i = 0; i < count; ++i)
    text += (i ? std::string(1, separator) : "") + std::to_string(sizes[i]);
  return text;
}

std::string Placement::Text() const {
  return SizesText(position, 4, ',') + " pitch " + SizesText(pitch, 3, ',');
}

void CopyRectangle(const Placement& from, const Placement& to, const std::uint64_t* region) {
  auto sources = Rows(from, region);
  auto targets = Rows(to, region);
  Require(from.buffer->memory != to.buffer->memory || !Overlap(sources, targets, region[0]),
          CL_MEM_COPY_OVERLAP);
  for (std::size_t i = 0; i < sources.size(); ++i) std::memcpy(targets[i], sources[i], region[0]);
}

void FillRectangle(const Placement& to, const std::uint64_t* region, const void* pattern,
                   std::size_t pattern_size) {
  auto targets = Rows(to, region);
  Require(pattern && pattern_size > 0 && region[0] % pattern_size == 0, CL_INVALID_VALUE);
  for (std::byte* row : targets) {
    for (std::size_t i = 0; i < region[0]; i += pattern_size) {
      std::memcpy(row + i, pattern, pattern_size);
    }
  }
}

}  // namespace zelk_platform
