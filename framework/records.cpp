#include "zelk/records.h"

namespace brivon::zelk::ops::V1_0 {
namespace {

void NormalizeToFour(std::vector<uint32_t>& values, uint32_t filler) {
  if (values.size() < 4) values.insert(values.begin(), 4 - values.size(), filler);
  values.resize(4);
}

}  // namespace

void Shape_V1_0::NormalizeTo4D() { NormalizeToFour(dims, 1); }

void Offset_V1_0::NormalizeTo4D() { NormalizeToFour(offsets, 0); }

std::string Shape_V1_0::DebugStr() const {
  std::string text;
  for (uint32_t dim : dims) {
    if (!text.empty()) text += 'x';
    text += std::to_string(static_cast<int32_t>(dim));
  }
  return text;
}

}  // namespace brivon::zelk::ops::V1_0
