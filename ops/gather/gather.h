// The slices of a tensor that a list of indices names, along one axis. Hand-written kernels copy
// whole slices of the outermost axis; generated ones gather bytes along any other.
#pragma once

#include <cstddef>
#include <optional>

#include "framework/kernel_launch.h"
#include "ops/template/generated_kernel.h"

namespace brivon::zelk::ops {

class Gather : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  // The indices and the output may be dynamic, the data may not.
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return true; }
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  // The gathered axis as the generated kernels count it, from the innermost on; nothing for a
  // description that none of them serves.
  static std::optional<size_t> KernelAxis(const ZelkOpInfo_V2_0& info);
  // A row of single values has hand-written kernels of its own.
  static bool IsRow(const Tensor_V2_0& data) { return data.shape.dims.size() == 1; }

  bool UsesHandWrittenKernels() const;
  bool GenKernelsForCL(const LaunchTarget& target, const TileJob_V2_0& job);
  bool GenKernelsForHalide(const LaunchTarget& target, const TileJob_V2_0& job);

  KernelCache kernels_;
  uint64_t memory_pool_ = kNoMemoryHandle;  // of the hand-written kernels
  GeneratedKernels generated_kernels_{"Gather", " -DHALIDE_GEN "};
};

}  // namespace brivon::zelk::ops
