// CEIL, ROUND and NnLog compute a function of every single element. Their kernels take a tile as
// one row, whatever its shape.
#pragma once

#include <vector>

#include "engines/generated_kernel.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

constexpr GeneratedKernel RowKernel(const char* tag, const char* no_program = nullptr) {
  return {.name = "_kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255",
          .tag = tag,
          .only_in_l1 = true,
          .empty_kernel_stands_in = true,
          .no_program = no_program};
}

class RowOperator : public Operator {
 public:
  using Operator::Operator;
  static constexpr bool kLogsActivationQuestion = true;

 protected:
  bool Generate(const Tile& tile) override;

 private:
  virtual GeneratedKernel KernelFor(bool is_half) const = 0;  // Float16, otherwise Float32

  void ProposeFusion() override { fusion_info.type = kTileFusion; }
  void ProposeTiles() override;
};

// ROUND and NnLog: hosts may plan them with dynamic shapes. A padded tile ends the process.
class DynamicRowOperator : public RowOperator {
 public:
  using RowOperator::RowOperator;
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return true; }

 protected:
  // The support check of a dynamic description. Its sizes may be missing, or others may stand in
  // their place: those of the tiles count.
  static bool HasDynamicOperands(SupportCheck& check);

 private:
  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override;
  bool ReserveMemory(const std::vector<Shape_V2_0>& inputs) override;
  bool Generate(const Tile& tile) final;
  void RequireDense(const char* side, const TileTensorInfo_V2_0& operand) const;

  uint64_t shared_memory_ = kNoMemoryHandle;
};

}  // namespace brivon::zelk::ops
