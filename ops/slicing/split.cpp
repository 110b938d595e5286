// Cuts a tensor along an axis into pieces of the same type and quantisation, so copies suffice.
#include <optional>
#include <utility>

#include "framework/description.h"
#include "framework/registration.h"
#include "ops/slicing/copying_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr size_t kMostPieces = 255;

// How many dimensions are left when those that a piece takes whole become part of the one before.
int32_t CountMergedDimensions(const Shape_V2_0& input, const Shape_V2_0& piece) {
  constexpr uint64_t kLargestExtent = (1 << 17) - 1;
  uint64_t last = 1;
  int32_t count = 1;
  for (size_t i = 0; i < input.dims.size(); ++i) {
    const auto size = static_cast<uint64_t>(static_cast<int32_t>(input.dims[i]));
    const bool merges = input.dims[i] == piece.dims[i] && last * size <= kLargestExtent;
    last = merges ? last * size : size;
    count += merges ? 0 : 1;
  }
  return count;
}

// Whether output k can be a piece of the input.
bool IsPiece(SupportCheck& check, const ZelkOpInfo_V2_0& info, size_t k, uint32_t axis) {
  const Tensor_V2_0 &input = info.inputs[0], &output = info.outputs[k];
  const std::vector<uint32_t>&whole = input.shape.dims, &piece = output.shape.dims;
  if (!check.SameType(0, k) ||
      !check.Require(AreQuantisedAlike(input, output), "Input ", 0,
                     " quant parms is not equal to output ", k, " quant parms") ||
      !check.Require(piece.size() == whole.size(), "inputRank is not equal to output", k, "Rank")) {
    return false;
  }
  for (size_t j = 0; j < whole.size(); ++j) {
    if (!check.Require(j == axis || piece[j] == whole[j], "input0 is not equal to output", k,
                       " at dim ", j)) {
      return false;
    }
  }
  return true;
}

}  // namespace

class Split : public PieceOperator {
 public:
  using PieceOperator::PieceOperator;
  static constexpr char kName[] = "[VLX NN] Split";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    const auto* options = OptionsOf<SplitOptions>(info);
    const std::vector<Tensor_V2_0>& outputs = info.outputs;
    if (!check.RequireQuietly(options != nullptr, kName,
                              "::IsSupported: split option should exist but not.") ||
        !check.InputCount(2) ||
        !check.Require(
            std::cmp_equal(outputs.size(), options->mNumSplits) && outputs.size() <= kMostPieces,
            "Output number(", outputs.size(), ") is not supported!") ||
        !check.InputType(0, kBoolsAndNumbers) ||
        !check.InputType(1, TypeSet(TensorDataType::UInt32))) {
      return false;
    }
    const std::vector<uint32_t>& whole = info.inputs[0].shape.dims;
    const std::optional<uint32_t> axis = ConstantValue<uint32_t>(info.inputs[1]);
    if (!check.Require(axis.has_value(), "Input 1 is no constant axis") ||
        !check.Within("axis", static_cast<int32_t>(*axis), 0,
                      static_cast<int32_t>(whole.size()) - 1)) {
      return false;
    }
    const auto size = static_cast<int32_t>(whole[*axis]);
    if (!check.Within("numSplits", options->mNumSplits, 1, size) || !check.SameType(0, 0) ||
        !check.InputDimensions(0) || !check.InputDimensions(1)) {
      return false;
    }
    for (size_t k = 0; k < outputs.size(); ++k) {
      if (!check.OutputDimensions(k)) return false;
    }
    uint64_t merged_size = 0;
    for (size_t k = 0; k < outputs.size(); ++k) {
      if (!IsPiece(check, info, k, *axis)) return false;
      merged_size += outputs[k].shape.dims[*axis];
    }
    return check.Require(merged_size == whole[*axis],
                         "splitSizeSum is not equal to intput dim size in axis") &&
           check.Within("srcMergeShape.size()",
                        CountMergedDimensions(info.inputs[0].shape, outputs[0].shape), 2, 4);
  }

 private:
  void Prepare() override { SetAxis(*ConstantValue<uint32_t>(op_info.inputs[1])); }
  void ProposeFusion() override { KeepOutOfL1(); }
  size_t TileInputCount() const override { return 1; }  // the axis is known

  bool Generate(const Tile& tile) override {
    return FitTogether(tile, tile.job.inputs[0], tile.job.outputs) && Cut(tile, "Split");
  }
};

static const ZelkOpRegistry<Split> registry(BuiltinOperator::SPLIT);

}  // namespace brivon::zelk::ops
