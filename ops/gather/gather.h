// The slices of a tensor that a list of indices names, along one axis. Hand-written kernels copy
// whole slices of the outermost axis; generated ones gather bytes along any other.
#pragma once

#include <cstddef>

#include "framework/description.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

class Gather : public Operator {
 public:
  Gather(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const OperatorKind& kind);
  static constexpr char kName[] = "[VLX NN] Gather";
  static constexpr bool kLogsActivationQuestion = true;

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info);
  // The indices and the output may be dynamic, the data may not.
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return true; }

 private:
  void Prepare() override;
  void ProposeFusion() override;
  void ProposeTiles() override;
  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override;
  bool ReserveMemory(const std::vector<Shape_V2_0>& inputs) override;
  // The other sizes of a dynamic tile are read on the device.
  bool ReadsSize(bool of_input, size_t i) const override {
    return axis_ != 0 || !IsDynamic(op_info) || (of_input && i == 0);
  }
  bool Generate(const Tile& tile) override;
  bool FitsOutput(const Tile& tile) const;

  bool GenKernelsForCL(const Tile& tile);
  bool GenKernelsForHalide(const Tile& tile);

  // A row of single values has hand-written kernels of its own.
  static bool IsRow(const Tensor_V2_0& data) { return RankOf(data) == 1; }

  size_t axis_ = 0;                         // from the outermost, which is for hand-written kernels
  uint64_t memory_pool_ = kNoMemoryHandle;  // of the hand-written kernels
};

}  // namespace brivon::zelk::ops
