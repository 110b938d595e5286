// What InstanceNorm and LayerNorm have in common: both normalise floating-point values, multiply
// them by gamma and add beta. A tile takes one work group.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "framework/operator.h"

namespace brivon::zelk::ops {

inline constexpr TypeSet kNormTypes{TensorDataType::Float16, TensorDataType::Float32};
inline constexpr int32_t kLargestNormExtent = 65535;  // kernels take sizes in 16 bits

// A rule of the support checks: gamma and beta reach all channels of input 0.
bool HasValueForEachChannel(SupportCheck& check, const ZelkOpInfo_V2_0& info, size_t input);

// A kernel, and what its messages and build options call things.
struct NormKernel {
  const char* name;
  const char* gamma;
  const char* beta;
  bool names_output_last;
  KernelWords words;
};

// What a kernel is told, in this order.
struct NormTile {
  MappedMemory input;
  MappedMemory output;
  MappedMemory gamma;
  MappedMemory beta;
  float epsilon;
  std::array<std::pair<const char*, uint32_t>, 6> sizes;  // with their names in messages
};

class AffineNorm : public Operator {
 public:
  using Operator::Operator;

 protected:
  // Proposes such tiles of input 0, with the whole of every other input.
  void ProposeNormTiles(Shape_V2_0 basic_tile, int32_t axis);
  // Whether a kernel normalises the tile: each knows one distance between the rows of an operand.
  // An ERROR line says if not.
  bool HasNormLayout(const TileJob_V2_0& job) const;
  bool Launch(const NormKernel& kernel, const JoinedText& program, const NormTile& norm,
              const Tile& tile);

 private:
  void Prepare() override { fusion_info.type = kNoFusion; }
};

}  // namespace brivon::zelk::ops
