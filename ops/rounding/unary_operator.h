// Operators that compute a function of every single element, on generated kernels. Such an operator
// says what it supports, how its tiles are cut, and which kernel serves each element type.
#pragma once

#include <span>
#include <vector>

#include "engines/generated_arguments.h"
#include "engines/tile_proposal.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

struct UnaryVariant {
  TensorDataType type;  // of both operands
  GeneratedKernel kernel;
};

struct UnaryTile {
  const MappedMemory& input_memory;
  const MappedMemory& output_memory;
  OperandGeometry input;
  OperandGeometry output;
};

struct UnaryTable {
  std::span<const UnaryVariant> variants;
  // False for a tile that the kernels can't be told about.
  bool (*add_arguments)(const UnaryTile& tile, GeneratedArguments& arguments);
  TileProposal tile = {};
  bool takes_rows = false;  // and nothing else
};

// The rules that every support check here begins with: one input and one output of these types.
bool HasOperandsOf(TypeSet types, SupportCheck& check);

// What most of the operators share: kernels that take a tile as one row, whatever its shape.
constexpr GeneratedKernel RowKernel(const char* tag, const char* no_program = nullptr) {
  return {.name = "_kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255",
          .tag = tag,
          .only_in_l1 = true,
          .empty_kernel_stands_in = true,
          .no_program = no_program};
}
bool AddRow(const UnaryTile& tile, GeneratedArguments& arguments);
constexpr UnaryTable RowTable(std::span<const UnaryVariant> variants) {
  return {variants, AddRow, {.largest = {1, 1, 64, 256}, .aligns_to_first = true}, true};
}

class UnaryOperator : public Operator {
 public:
  using Operator::Operator;
  static constexpr bool kLogsActivationQuestion = true;

 protected:
  virtual const UnaryTable& table() const = 0;

  void ProposeTiles() override;
  bool Generate(const Tile& tile) override;

 private:
  void ProposeFusion() override { fusion_info.type = kTileFusion; }
};

// ROUND and NnLog: hosts may plan them with dynamic shapes. A padded tile ends the process.
class DynamicUnaryOperator : public UnaryOperator {
 public:
  using UnaryOperator::UnaryOperator;
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return true; }

 protected:
  // The support check of a dynamic description. Its sizes may be missing, or others may stand in
  // their place: those of the tiles count.
  static bool HasDynamicOperands(SupportCheck& check);

 private:
  void ProposeTiles() final;
  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override;
  bool ReserveMemory(const std::vector<Shape_V2_0>& inputs) override;
  bool Generate(const Tile& tile) final;
  void RequireDense(const char* side, const TileTensorInfo_V2_0& operand) const;

  uint64_t shared_memory_ = kNoMemoryHandle;
};

}  // namespace brivon::zelk::ops
