// What InstanceNorm and LayerNorm have in common: both normalise floating-point values, multiply
// them by gamma and add beta. A tile takes one work group.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "framework/kernel_cache.h"
#include "framework/kernel_launch.h"
#include "framework/mapped_memory.h"
#include "framework/served_operator.h"
#include "framework/support_check.h"

namespace brivon::zelk::ops {

inline constexpr TypeSet kNormTypes{TensorDataType::Float16, TensorDataType::Float32};
inline constexpr int32_t kLargestNormExtent = 65535;  // kernels take sizes in 16 bits

// A rule of the support checks: gamma and beta reach all channels of input 0.
bool HasValueForEachChannel(SupportCheck& check, const ZelkOpInfo_V2_0& info, size_t input);

// A kernel and the words of its ERROR and FATAL lines.
struct NormKernel {
  const char* name;
  const char* operator_name;  // where a placement has no program
  const char* gamma;          // where the argument is refused
  const char* beta;
  bool names_output_last;  // in its build options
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

class AffineNorm : public ServedOperator {
 public:
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;

 protected:
  using ServedOperator::ServedOperator;

  // Proposes such tiles of input 0, with the whole of every other input.
  void ProposeTiles(Shape_V2_0 basic_tile, int32_t axis);

  using ServedOperator::IsServed;
  // The same for a tile. Kernels know one distance between the rows of an operand.
  bool IsServed(const TileJob_V2_0& job) const;
  bool Launch(const NormKernel& kernel, const DeviceProgram& program, const NormTile& tile,
              const LaunchTarget& target, const TileJob_V2_0& job);

 private:
  KernelCache kernels_;
};

// Where an operand lies, as the names of programs say it. None has "elsewhere".
const char* PlaceWord(const MappedMemory& memory);

}  // namespace brivon::zelk::ops
