// What InstanceNorm and LayerNorm have in common: both normalise floating-point values, multiply
// them by gamma and add beta.
#pragma once

#include <initializer_list>
#include <string>
#include <utility>

#include "framework/operator.h"

namespace brivon::zelk::ops {

inline constexpr int32_t kLargestNormExtent = 65535;  // kernels take sizes in 16 bits

// A rule of the support checks: gamma and beta reach all channels of input 0.
bool HasValueForEachChannel(SupportCheck& check, const ZelkOpInfo_V2_0& info, size_t input);

// Whether a kernel normalises the tile of a tensor of this rank: each knows one distance between
// the rows of an operand. An ERROR line says if not.
bool HasNormLayout(const Tile& tile, size_t rank);

// The build options, for operands that these names stand for.
std::string BuildCLFlags(TensorDataType type,
                         std::initializer_list<std::pair<const char*, MemoryType>> operands);

}  // namespace brivon::zelk::ops
