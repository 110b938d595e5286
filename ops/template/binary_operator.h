// Operators with two inputs that broadcast against each other, on generated kernels. Such an
// operator is a table: what it supports, how its tiles are cut, and a kernel for each element type,
// with and without broadcast. The engine plans, works out the kernel's arguments and launches.
//
//   constexpr TypeSet kTypes{TensorDataType::Float16};
//
//   constexpr BinaryVariant kVariants[] = {
//       // type, whether the inputs broadcast, kernel (name, tag), what it is told about blocks
//       {TensorDataType::Float16, true, {"_kernel_output_s0_x", "nn_example_true"},
//        {.names = {"_t23__0", "_t18"}}},
//       {TensorDataType::Float16, false, {"_kernel_output_s0_x", "nn_example_false"},
//        {.names = {"_t33__0", "_t20"}}}};
//
//   constexpr BinaryOperatorTable kExample{
//       .name = "Example",
//       .input_types = kTypes,
//       .is_supported = [](BinarySupportCheck& check) {
//         return check.OperandCounts() && check.Ranks() && check.Types(kTypes, kTypes) &&
//                check.Dimensions() && check.Shapes();
//       },
//       .variants = kVariants};
//
//   const ZelkOpRegistry<BinaryOperator<kExample>> registry(BuiltinOperator::DIV);
//
// The order of a kernel's arguments needs no table: it follows from broadcast and element type.
#pragma once

#include <array>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "framework/data_type.h"
#include "ops/template/binary_support_check.h"
#include "ops/template/generated_arguments.h"
#include "ops/template/tile_proposal.h"
#include "zelk/op_base.h"

namespace brivon::zelk::ops {

struct BinaryVariant {
  TensorDataType type;  // of both inputs
  bool broadcasts;
  GeneratedKernel kernel;
  OutputBlocks blocks;
};

struct BinaryOperatorTable {
  const char* name;  // in log lines
  TypeSet input_types;
  bool (*is_supported)(BinarySupportCheck& check);
  std::span<const BinaryVariant> variants;
  TileProposal tile = {};
  bool compares = false;   // the output is a bool whatever the inputs are
  bool subtracts = false;  // on kernels that add
  bool fuses = true;       // unless the inputs broadcast
  // The log has two forms. This one also shows the broadcast flags at the start, and lists what is
  // worked out for a tile after the tile.
  bool logs_values_last = false;
  const char* options = " -DHALIDE_GEN ";  // only show in the log
};

// Whether the table has a kernel for each of its input types, with and without broadcast.
constexpr bool IsComplete(const BinaryOperatorTable& table) {
  for (int code = 0; code < 32; ++code) {
    const auto type = static_cast<TensorDataType>(code);
    for (const bool broadcasts : {false, true}) {
      bool has_kernel = !table.input_types.Has(type);
      for (const BinaryVariant& variant : table.variants) {
        has_kernel |= variant.type == type && variant.broadcasts == broadcasts;
        if (!variant.blocks.IsSound()) return false;
      }
      if (!has_kernel) return false;
    }
  }
  return true;
}

class BinaryOperatorBase : public ZelkOpBase {
 public:
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  std::vector<Shape_V2_0> GetInputShapePreferPitch(const std::vector<Shape_V2_0>& shapes) override;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 protected:
  BinaryOperatorBase(const BinaryOperatorTable& table, const ZelkOpInfo_V2_0& info,
                     MemDelegateHandle delegate)
      : ZelkOpBase(info, std::move(delegate)), table_(table), kernels_(table.name, table.options) {}

  static bool IsSupported(const BinaryOperatorTable& table, const ZelkOpInfo_V2_0& info,
                          std::string& reason);
  static bool IsActivationSupported(const BinaryOperatorTable& table);

 private:
  // The shape and offset of the output tile that two input tiles make.
  ShapeOffset MergeTiles(const ShapeOffset& tile1, const ShapeOffset& tile2) const;
  const BinaryVariant& FindVariant() const;

  const BinaryOperatorTable& table_;
  GeneratedKernels kernels_;
  bool broadcasts_ = false;
};

template <const BinaryOperatorTable& table>
class BinaryOperator final : public BinaryOperatorBase {
  static_assert(IsComplete(table), "an input type lacks a kernel, or a kernel lacks block names");

 public:
  BinaryOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : BinaryOperatorBase(table, info, std::move(delegate)) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    return BinaryOperatorBase::IsSupported(table, info, reason);
  }
  static bool IsActivationSupported(ActivationFunctionType) {
    return BinaryOperatorBase::IsActivationSupported(table);
  }
};

}  // namespace brivon::zelk::ops
