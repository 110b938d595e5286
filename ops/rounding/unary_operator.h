// Operators that compute a function of every single element, on generated kernels. Such an operator
// is a table: what it supports, how its tiles are cut, and a kernel for each element type.
#pragma once

#include <span>
#include <string>
#include <utility>
#include <vector>

#include "framework/data_type.h"
#include "framework/support_check.h"
#include "ops/template/generated_arguments.h"
#include "ops/template/tile_proposal.h"
#include "zelk/op_base.h"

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

struct UnaryOperatorTable {
  const char* name;  // in log lines
  TypeSet types;
  bool (*is_supported)(SupportCheck& check, const ZelkOpInfo_V2_0& info);
  std::span<const UnaryVariant> variants;
  // False for a tile that the kernels can't be told about.
  bool (*add_arguments)(const UnaryTile& tile, ArgumentList& arguments);
  TileProposal tile = {};
  bool plans_dynamic_shapes = false;
  bool insists_on_dense_tiles = false;  // a padded one ends the process
};

// The rules that every support check here begins with: one input and one output of these types.
bool HasOperandsOf(TypeSet types, SupportCheck& check);

// What most of the operators share: kernels that take a tile as one row, whatever its shape.
inline constexpr TypeSet kRowTypes{TensorDataType::Float16, TensorDataType::Float32};
inline constexpr TileProposal kRowTiles{.largest = {1, 1, 64, 256}, .aligns_to_first = true};
constexpr GeneratedKernel RowKernel(const char* tag, const char* no_program = nullptr) {
  return {"_kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255", tag, true, no_program};
}
bool AddRow(const UnaryTile& tile, ArgumentList& arguments);

class UnaryOperatorBase : public ZelkOpBase {
 public:
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 protected:
  UnaryOperatorBase(const UnaryOperatorTable& table, const ZelkOpInfo_V2_0& info,
                    MemDelegateHandle delegate)
      : ZelkOpBase(info, std::move(delegate)),
        table_(table),
        kernels_(table.name, " -DHALIDE_GEN ") {}

  static bool IsSupported(const UnaryOperatorTable& table, const ZelkOpInfo_V2_0& info,
                          std::string& reason);

 private:
  const UnaryVariant& FindVariant() const;
  void RequireDense(const char* side, const TileTensorInfo_V2_0& operand) const;

  const UnaryOperatorTable& table_;
  GeneratedKernels kernels_;
  uint64_t shared_memory_ = kNoMemoryHandle;
};

template <const UnaryOperatorTable& table>
class UnaryOperator final : public UnaryOperatorBase {
 public:
  UnaryOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : UnaryOperatorBase(table, info, std::move(delegate)) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    return UnaryOperatorBase::IsSupported(table, info, reason);
  }
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return table.plans_dynamic_shapes; }
};

}  // namespace brivon::zelk::ops
