// (input 0 - input 1) squared, element by element.
#include <algorithm>

#include "engines/binary_support_check.h"
#include "engines/rescaling.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"
#include "ops/activation/elementwise_tile.h"

namespace brivon::zelk::ops {
namespace {

// Floating-point kernels take the block as well and ignore it.
struct QuantisationBlock {
  int32_t output_lowest;
  int32_t output_highest;
  // Of input 0, input 1 and the output.
  int32_t offsets[3];
  int32_t multipliers[3];
  int32_t right_shifts[3];
  int32_t left_shift;
};
// Twelve 32-bit numbers. The block is passed to the kernel as one argument, so order and size have
// to agree with the kernel's declaration.
static_assert(sizeof(QuantisationBlock) == 48);

// What the multipliers stand for: both inputs are brought to twice the larger input scale.
struct ScaleRatios {
  float input0, input1, output;

  // For input scales of 0.5 and 0.25 the common scale is 1 and the ratios are 0.5 and 0.25; the
  // input with the larger scale gets one half. 16384 is 2^14, the square of the 2^7 that
  // left_shift stands for, so the two have to change together. With an output scale of 0.5 the
  // output ratio is 1 / 8192.
  explicit ScaleRatios(const ZelkOpInfo_V2_0& info) {
    const float scale0 = FirstScale(info.inputs[0]), scale1 = FirstScale(info.inputs[1]);
    const float common_scale = 2 * std::max(scale0, scale1);
    input0 = scale0 / common_scale;
    input1 = scale1 / common_scale;
    output = common_scale * common_scale / (FirstScale(info.outputs[0]) * 16384.0f);
  }
};

// Inputs get their zero points negated, so that adding the offset subtracts the zero point; the
// output's is kept as it is, to be added at the end.
QuantisationBlock Quantise(const ZelkOpInfo_V2_0& info) {
  const ScaleRatios real(info);
  const Rescaling input0(NegatedZeroPoint(info.inputs[0]), real.input0);
  const Rescaling input1(NegatedZeroPoint(info.inputs[1]), real.input1);
  const Rescaling output(FirstZeroPoint(info.outputs[0]), real.output);
  const StoredRange range(info.outputs[0].type);
  return {.output_lowest = range.lowest,
          .output_highest = range.highest,
          .offsets = {input0.offset, input1.offset, output.offset},
          .multipliers = {input0.multiplier, input1.multiplier, output.multiplier},
          .right_shifts = {input0.right_shift, input1.right_shift, output.right_shift},
          .left_shift = 7};
}

bool FitsQuantisation(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (!kQuantised8Bit.Has(info.inputs[0].type)) return true;
  const float multiplier = ScaleRatios(info).output;
  // Also turns away scales of 0: two zero input scales make the ratio NaN, which fails both
  // comparisons, and a zero output scale alone makes it infinite, which isn't below 1.
  return check.Require(multiplier > 0 && multiplier < 1,
                       "[VLX NN] SquaredDifference::IsSupported: the output multiplier must be > "
                       "0.0 and < 1.0") &&
         check.InputZeroPointsFitNegated() && check.NoScaleIsNegative();
}

// The kernels walk both inputs with the strides of input 0.
bool HaveOneLayout(const TileTensorInfo_V2_0& a, const TileTensorInfo_V2_0& b) {
  // Counts from the last dimension, which is 1, and gives 1 beyond the first, so {64} and {1, 64}
  // match.
  const auto entry = [](const Shape_V2_0& shape, size_t back) {
    return back <= shape.dims.size() ? shape.dims[shape.dims.size() - back] : 1;
  };
  uint32_t stride_a = 1, stride_b = 1;
  for (size_t back = 1; back <= std::max(a.shape.dims.size(), b.shape.dims.size()); ++back) {
    const uint32_t extent = entry(a.shape, back);
    // The stride of an axis of extent 1 is never stepped over, so it may differ. With pitches {4,
    // 64} and {4, 128} tiles of {4, 64} are refused, because the second row begins at 64 in one
    // and at 128 in the other; tiles of {1, 64} pass.
    if (entry(b.shape, back) != extent || (extent > 1 && stride_a != stride_b)) return false;
    // Multiplied after the test, because the stride of an axis is the product of the pitches
    // further in.
    stride_a *= entry(a.pitch, back);
    stride_b *= entry(b.pitch, back);
  }
  return true;
}

}  // namespace

// Prepare turns scales and zero points into one block that the launch of each tile passes on.
// Generate needs both inputs laid out alike, then merges the axes of input 0 with those of the
// output and derives the extents and loop counts from the result.
class SquaredDifference : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] SquaredDifference";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (!check.InputCount(2) || !check.OutputCount(1)) return false;
    const size_t rank = info.inputs[0].shape.dims.size();
    return check.InputRank(0) && check.InputRank(1) && check.OutputRank(0, rank, rank) &&
           check.InputType(0, kBytesAndFloats) && check.InputType(1, kBytesAndFloats) &&
           check.SameType(0, 0) && check.InputDimensions(0) && check.InputDimensions(1) &&
           check.OutputDimensions(0) && check.SameInputShapes(0, 1) && check.SameShape(0, 0) &&
           check.SameInputTypes(0, 1) && check.EightBitOperandsAreQuantised() &&
           FitsQuantisation(check, info) && BinarySupportCheck(check).SingleQuantisationOfFactors();
  }

 private:
  static constexpr KernelWords kWords{.created = "<name>::binary build\n<name>::new a kernel",
                                      .reused = "<name>::kernel with same arg already exist",
                                      .no_program = "<name>::run empty kernel!"};

  void Prepare() override {
    if (kQuantised8Bit.Has(op_info.inputs[0].type)) quant_params_ = Quantise(op_info);
  }

  void ProposeFusion() override { fusion_info.type = FusionTypeByRow(op_info); }
  void ProposeTiles() override {
    // One tile serves both inputs, as Generate refuses inputs laid out differently. 64 is also the
    // block that loopCntC counts.
    const Shape_V2_0 tile = BasicTile(op_info.inputs[0].shape, 1, 64);
    ProposeBasicTiles({tile, tile});
  }

  bool Generate(const Tile& tile) override {
    // Has to be tested apart, since the merge below is given only input 0 and the output.
    if (!HaveOneLayout(tile.job.inputs[0], tile.job.inputs[1])) {
      return tile.Refuse("the tiles of both inputs need one shape and pitch");
    }
    const MergedTile merged = MergeTileShapes(tile.job.inputs[0], tile.job.outputs[0]);
    if (!MergedTileFillsOutput(tile, merged)) return false;
    const TileBlock block = MakeTileBlock(merged);
    const uint32_t row = block.extents[0];

    const TensorDataType type = op_info.inputs[0].type;
    const MappedMemory input0 = tile.MapAtOffset(tile.job.inputs[0], type);
    const MappedMemory input1 = tile.MapAtOffset(tile.job.inputs[1], type);
    const MappedMemory output = tile.MapAtOffset(tile.job.outputs[0], type);
    const auto options = [&] {
      return "-cl-restrict-access" + OperandSpaceOptions("SRC0", input0.kind(), type) +
             OperandSpaceOptions("SRC1", input1.kind(), type) +
             OperandSpaceOptions("DST", output.kind(), type) + TypeFlag(type);
    };
    tile.log("<opname>::GenKernels: ", {{"clFlags = ", options}});

    // The larger memories may not mix. Where one is missing any program will do: its kernel can't
    // take the argument, which ends the process.
    const bool is_missing =
        input0.kind() == kNoMemory || input1.kind() == kNoMemory || output.kind() == kNoMemory;
    const bool is_together = input0.kind() == input1.kind() && input0.kind() == output.kind();
    // Two inputs in L1 with the output in DRAM give "mixed"; only three operands of one kind get
    // that kind's own word.
    const char* place = is_missing ? "dram" : is_together ? PlaceWord(output) : "mixed";
    const char* kernel =
        kQuantised8Bit.Has(type) ? "squared_difference_8" : "squared_difference_fp";
    // Signed and unsigned bytes share a kernel name, so the program's name tells them apart. A row
    // of 200 gives a loopCntC of 3 and a remainC of 8.
    return tile.Launch({.program = {kernel, "_", TensorTypeToSignWord(type), "_", place, "_bin"},
                        .kernel = kernel,
                        .arguments = {{"tilejob.inputs.at(0)", input0.general()},
                                      {"tilejob.inputs.at(1)", input1.general()},
                                      {"tilejob.outputs.at(0)", output.general()},
                                      {"mTile4D", block},
                                      {"loopCntC", row >> 6},
                                      {"remainC", static_cast<uint8_t>(row & 63)},
                                      {"tileRank", merged.rank},
                                      {"inOffset0", LinearOffset(tile.job.inputs[0])},
                                      {"inOffset1", LinearOffset(tile.job.inputs[1])},
                                      {"outOffset", LinearOffset(tile.job.outputs[0])},
                                      {"mQuantParams", quant_params_}},
                        .work = AllComputeUnits(tile.device()),
                        .name = tile.JobName("squareddifference"),
                        .words = &kWords});
  }

  // Stays all zero in floating point, where Prepare leaves it alone.
  QuantisationBlock quant_params_{};
};

static const ZelkOpRegistry<SquaredDifference> registry(BuiltinOperator::SQUARED_DIFFERENCE);

}  // namespace brivon::zelk::ops
