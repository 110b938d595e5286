// The options of a pooling operator.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "zelk/builtin_options.h"

namespace brivon::zelk::ops::test {

inline constexpr auto kAveragePool = BuiltinOperator::AVERAGE_POOL_2D,
                      kMaxPool = BuiltinOperator::MAX_POOL_2D;

using Pads = std::vector<std::pair<int32_t, int32_t>>;

// One stride serves both axes, so a window with unequal strides needs its fields set afterwards.
// Pads left out give an empty pad_size, and no activation is fused unless one is named.
inline Pool2DOptions Window(int32_t height, int32_t width, int32_t stride, Pads pads = {},
                            ActivationFunctionType activation = ActivationFunctionType::NONE) {
  Pool2DOptions options;
  options.mFilterHeight = height;
  options.mFilterWidth = width;
  options.mStrideH = options.mStrideW = stride;
  // The list came in by value, so its storage is handed on and not copied again.
  options.mPadding.pad_size = std::move(pads);
  options.mFusedActivationFunction = activation;
  return options;
}

}  // namespace brivon::zelk::ops::test
