/*
 * Cuts a softmax into tiles of whole rows, since no value of a row can be computed without the
 * others, and starts the kernel for a tile. MapRows has to come first: it checks the tile and
 * returns its row count, row length and mapped memories, from which the flags, the arguments and
 * the launch are then built. The floating-point arguments also carry beta_, which the operator
 * built on this class must have set.
 */
#include "ops/activation/softmax_common.h"

#include <algorithm>
#include <span>

#include "framework/description.h"
#include "framework/option_text.h"
#include "framework/record_extents.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {

void SoftmaxOperator::ProposeTiles() {
  Shape_V2_0 row = op_info.inputs[0].shape;
  std::fill(row.dims.begin(), row.dims.end() - 1, 1);
  log({{"Basic Shape of input is ", row}});
  // Cast before the subtraction, so that a one-dimensional input gives -1; the unsigned axis()
  // would wrap.
  ProposeBasicTiles({row}, static_cast<int32_t>(axis()) - 1);
}

std::optional<SoftmaxOperator::Rows> SoftmaxOperator::MapRows(const Tile& tile) const {
  const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
  if (!HaveEqualSize(tile)) return std::nullopt;
  const std::span<const uint32_t> dims = input.shape.dims;
  const Tensor_V2_0& tensor = op_info.inputs[0];
  const std::optional<uint32_t> longest = KnownSize(tensor, tensor.shape.dims.size() - 1);
  if (longest && dims.back() > *longest) {
    tile.Refuse("a row of ", dims.back(), " is longer than the tensor's of ", *longest);
    return std::nullopt;
  }
  // A tile of {2, 8, 8, 100} is 2 * 8 * 8 = 128 rows of 100.
  const std::optional<uint32_t> count = BoundedElementCount(dims.first(dims.size() - 1));
  if (!count) {
    tile.Refuse("outer_size is greater than maximum of uint32_t");
    return std::nullopt;
  }
  return Rows{*count, dims.back(), tile.Map(input), tile.Map(output)};
}

std::string SoftmaxOperator::BuildCLFlags(const Rows& rows) const {
  const TensorDataType type = op_info.inputs[0].type;
  std::string options = kQuantised8Bit.Has(type) ? "-DASYM_" + TypeOptionWord(type)
                                                 : "-DFP" + std::to_string(8 * ElementSize(type));
  // Each option ends in a blank, so that more can be appended directly, as SoftMax does for its
  // numerators.
  options += "=1 ";
  if (rows.input.InL1()) options += "-DFAST_GLOBAL_SRC=1 ";
  if (rows.output.InL1()) options += "-DFAST_GLOBAL_DST=1 ";
  return options;
}

ArgumentList SoftmaxOperator::RealArguments(const Rows& rows) const {
  return {{"beta", beta_},
          {"outer_size", rows.count},
          {"axis_size", rows.length},
          {"inputMemObj", rows.input.placed()},
          {"outputMemObj", rows.output.placed()}};
}

bool SoftmaxOperator::LaunchRows(const Tile& tile, const Rows& rows, const char* kernel,
                                 const Arguments& arguments, const KernelWords& words) const {
  return tile.Launch({.program = {kernel, "_", TensorTypeToLongWord(op_info.inputs[0].type), "_",
                                  LevelWord(rows.input, rows.output), "_bin"},
                      .kernel = kernel,
                      .arguments = arguments,
                      .work = OneWorkGroup(tile.device()),
                      .name = kernel + tile.JobName(""),
                      .words = &words,
                      .variant = rows.input.InL1() ? "L1" : "DRAM"});
}

}  // namespace brivon::zelk::ops
