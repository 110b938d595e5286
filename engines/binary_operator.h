// Operators with two inputs that broadcast against each other, on generated kernels. Such an
// operator says what it supports, how its tiles are cut, and which kernel serves each element type,
// with and without broadcast. The engine plans, works out the kernel's arguments and launches.
//
//   constexpr BinaryVariant kVariants[] = {
//       // type, kernel (name, tag), what it is told about blocks
//       Broadcasting(TensorDataType::Float16, "_kernel_output_s0_x", "nn_example_true",
//                    {.names = {"_t23__0", "_t18"}}),
//       Plain(TensorDataType::Float16, "_kernel_output_s0_y", {.names = {"_t33__0", "_t20"}})};
//   constexpr BinaryTable kTable = Checked({.input_types = TypeSet(TensorDataType::Float16),
//                                           .variants = kVariants});
//
//   class Example : public BinaryOperator {
//    public:
//     using BinaryOperator::BinaryOperator;
//     static constexpr char kName[] = "[Halide] Example";
//     static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) { ... }
//
//    private:
//     const BinaryTable& table() const override { return kTable; }
//   };
//
// The order of a kernel's arguments needs no table: it follows from broadcast and element type.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "engines/binary_support_check.h"
#include "engines/generated_arguments.h"
#include "engines/tile_proposal.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

struct BinaryVariant {
  TensorDataType type;  // of both inputs
  bool broadcasts;
  GeneratedKernel kernel;
  OutputBlocks blocks;
};
constexpr BinaryVariant Broadcasting(TensorDataType type, const char* name, const char* tag,
                                     const OutputBlocks& blocks) {
  return {type, true, {name, tag}, blocks};
}
constexpr BinaryVariant Plain(TensorDataType type, const char* name, const OutputBlocks& blocks) {
  return {type, false, {.name = name, .only_in_l1 = true}, blocks};
}

struct BinaryTable {
  TypeSet input_types;
  std::span<const BinaryVariant> variants;
  TileProposal tile = {};
  bool compares = false;   // the output is a bool whatever the inputs are
  bool subtracts = false;  // on kernels that add
  bool fuses = true;       // unless the inputs broadcast
  // The log has two forms. This one also shows the broadcast flags at the start, and lists what is
  // worked out for a tile after the tile.
  bool logs_values_last = false;
  const char* options = " -DHALIDE_GEN ";  // only show in the log

  // Whether there is a kernel for each input type, with and without broadcast.
  constexpr bool IsComplete() const {
    for (int code = 0; code < 32; ++code) {
      const auto type = static_cast<TensorDataType>(code);
      for (const bool broadcasts : {false, true}) {
        bool has_kernel = !input_types.Has(type);
        for (const BinaryVariant& variant : variants) {
          has_kernel |= variant.type == type && variant.broadcasts == broadcasts;
          if (!variant.blocks.IsSound()) return false;
        }
        if (!has_kernel) return false;
      }
    }
    return true;
  }
};

// A constant table that isn't complete doesn't compile.
constexpr BinaryTable Checked(const BinaryTable& table) {
  if (!table.IsComplete()) throw "an input type lacks a kernel, or a kernel lacks block names";
  return table;
}

class BinaryOperator : public Operator {
 public:
  using Operator::Operator;
  static constexpr bool kLogsActivationQuestion = true;

 private:
  virtual const BinaryTable& table() const = 0;

  void Prepare() override;
  void ProposeFusion() override;
  void ProposeTiles() override;
  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override;
  // An input that lacks dimensions of the output may tell its position along them.
  size_t KnownRank() const override { return 4; }
  bool Generate(const Tile& tile) override;

  void ShowStrideOptions() const;
  // The shape and offset of the output tile that two input tiles make.
  ShapeOffset MergeTiles(const ShapeOffset& tile1, const ShapeOffset& tile2) const;

  bool broadcasts_ = false;
  std::array<bool, 4> repeats_[2];  // in which dimensions each input does, innermost first
};

}  // namespace brivon::zelk::ops
