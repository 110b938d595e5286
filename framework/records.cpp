/*
 * Brings shapes and offsets to four entries by filling at the front, shapes with 1 and offsets
 * with 0, and prints shapes.
 */
#include "zelk/records.h"

#include "framework/log.h"

namespace brivon::zelk::ops::V1_0 {
namespace {

void NormalizeToFour(std::vector<uint32_t>& values, uint32_t filler) {
  if (values.size() < 4) values.insert(values.begin(), 4 - values.size(), filler);
  // Longer lists keep their first four entries.
  values.resize(4);
}

}  // namespace

void Shape_V1_0::NormalizeTo4D() { NormalizeToFour(dims, 1); }

void Offset_V1_0::NormalizeTo4D() { NormalizeToFour(offsets, 0); }

std::string Shape_V1_0::DebugStr() const {
  return TextOfAll(std::vector<int>(dims.begin(), dims.end()), "x");
}

}  // namespace brivon::zelk::ops::V1_0
