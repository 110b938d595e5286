// Every value divided by the Euclidean length of the row along one axis that it stands in. Results
// lie between -1 and 1, in steps of 1/128.
#include <algorithm>
#include <iterator>
#include <limits>
#include <optional>

#include "engines/generated_arguments.h"
#include "engines/halide_common.h"
#include "engines/tile_proposal.h"
#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"

namespace brivon::zelk::ops {
namespace {

// The negated zero point is passed as int16_t, which has no counterpart for -32768. A limit of
// 32767 on both sides leaves that value out.
constexpr int32_t kLargestZeroPoint = std::numeric_limits<int16_t>::max();  // kernels negate it

// The six kernels share one name, so that only the tag tells them apart.
constexpr GeneratedKernel Kernel(const char* tag) {
  return {.name = "_kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255",
          .tag = tag,
          .only_in_l1 = true,
          .empty_kernel_stands_in = true};
}
constexpr GeneratedKernel kKernels[2][3] = {
    // by whether the tensors are signed, then by the axis, from the one behind the batch on
    {Kernel("l2_normalization_uint8_t_1"), Kernel("l2_normalization_uint8_t_2"),
     Kernel("l2_normalization_uint8_t_3")},
    {Kernel("l2_normalization_int8_t_1"), Kernel("l2_normalization_int8_t_2"),
     Kernel("l2_normalization_int8_t_3")},
};

// Nothing unless input 1 is a constant.
std::optional<int32_t> Axis(const ZelkOpInfo_V2_0& info) {
  return ConstantValue<int32_t>(info.inputs[1]);
}

// The axis in four dimensions, of which 0 is the batch.
int64_t NormalisedAxis(const ZelkOpInfo_V2_0& info) {
  // Reads the axis without a test, so IsSupported must have found it constant. Negative axes count
  // from the end: -1 becomes 3. Others are moved by the dimensions that are missing in front: axis
  // 1 of three becomes 1 + 4 - 3 = 2. Axis 0 of four stays 0, the batch.
  const int64_t axis = *Axis(info);
  return axis + 4 - (axis < 0 ? 0 : std::ssize(info.inputs[0].shape.dims));
}

// The blocks of 64 values in a row, as the kernels count them.
int32_t RowBlocks(int32_t extent, int32_t origin) {
  // Counts whole blocks only: an extent of 100 from origin 0 gives 100 >> 6 = 1, and one of 128
  // gives 2. An origin below -63 counts as -63, and one behind the extent gives 0. The subtraction
  // is done in 64 bits so that it can't overflow.
  const int64_t values = std::min(int64_t{extent} - origin, int64_t{extent} + 63);
  return static_cast<int32_t>(std::max<int64_t>(values, 0) >> 6);
}

}  // namespace

// The axis is fixed in Prepare and decides both how tiles are cut and which kernel runs. It is
// kept whole in each tile, since the length of a row needs all of its values.
class L2Normalization : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[Halide] L2Normalization";
  static constexpr bool kLogsActivationQuestion = true;

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // The test for a constant axis must stay ahead of the log line and of NormalisedAxis, which
    // both read it unasked. The scale is compared exactly, which works as a float holds 1/128
    // without rounding.
    if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) &&
          check.InputRank(1, 1, 1) && check.OutputRank(0) && check.InputType(0, kQuantised8Bit) &&
          check.OutputType(0, kQuantised8Bit) && check.SameType(0, 0) && check.InputDimensions(0) &&
          check.OutputDimensions(0) && check.SameShape(0, 0) &&
          check.Require(FirstScale(info.outputs[0]) == 1.0f / 128,
                        "Output scale is not equal to 1/128") &&
          check.Require(Axis(info).has_value(), "Input 1 is no constant axis"))) {
      return false;
    }
    check.log("<name>::", {{"axis = ", *Axis(info)}});
    const Tensor_V2_0& input = info.inputs[0];
    const auto rank = static_cast<int32_t>(input.shape.dims.size());
    // Both rules on the axis are needed. With three dimensions, -4 becomes 0 and is caught as the
    // batch, while 3 becomes 4 and is caught by the range. What passes lies between 1 and 3, as
    // the table of kernels needs it.
    return check.RequireQuietly(
               NormalisedAxis(info) != 0,
               "[VLX NN] L2Normalization::IsSupported: axis cannot be batch dimension") &&
           check.Within("axis", *Axis(info), -rank, rank - 1) &&
           check.Require(!HasNoQuantisation(input), "Input 0 has no zero point") &&
           check.Within("Input 0 zero point", FirstZeroPoint(input), -kLargestZeroPoint,
                        kLargestZeroPoint);
  }

 private:
  // Keeps the axis twice, as the model gives it for the logs and in four dimensions for the work.
  // Epsilon changes only if the custom option is there; otherwise the default of the member holds.
  void Prepare() override {
    given_axis_ = *Axis(op_info);
    axis_ = static_cast<size_t>(NormalisedAxis(op_info));
    if (GetCustOpt(custom_options, "epsilon", epsilon_)) {
      log("[Halide] Get Custom Option: ", {{"epsilon = ", epsilon_}});
    }
  }

  void ProposeFusion() override { fusion_info.type = kTileFusion; }

  // The normalised axis stays whole. Input 1 only has the one element that names it.
  void ProposeTiles() override {
    log("<name>::", {{"axis = ", given_axis_}});
    TileProposal proposal{.data_format = kChannelsFirst, .axis = 3, .largest = {1, 1, 1, 64}};
    const RecordExtents input = FourEntries(op_info.inputs[0].shape);
    // Replaces the limit along the normalised axis by the full extent. For an input of [1, 8, 32,
    // 128], axis 1 gives {1, 8, 1, 64} and axis 3 gives {1, 1, 1, 128}.
    proposal.largest[axis_] = static_cast<int32_t>(input[axis_]);
    // The namespace is needed, because the method of the same name hides the function.
    ops::ProposeTiles(proposal, {op_info.inputs[0]}, false, log, tile_info);
    log({"Basic Shape of input 1 is [ 1 ]"});
    // Comes after the proposal for input 0, so that the shapes stand in the order of the inputs.
    tile_info.basic_tile_shape.push_back({{{1}}});
  }

  // Kernels know the axis, whether the host lists it or not.
  size_t TileInputCount() const override { return 1; }

  bool Generate(const Tile& tile) override {
    const TileTensorInfo_V2_0 &from = tile.job.inputs[0], &to = tile.job.outputs[0];
    if (!FitsFourDimensions(tile) || !HaveEqualExtents(tile)) return false;
    const MappedMemory input_memory = tile.Map(from), output_memory = tile.Map(to);
    const OperandGeometry input{TileExtents(from)}, output{TileExtents(to)};
    // The geometry counts dimensions from the other end: axis 3 is dimension 0, and axis 1 is
    // dimension 2.
    const size_t dimension = 3 - axis_;  // counted from the innermost
    const auto input_offset = static_cast<int16_t>(NegatedZeroPoint(op_info.inputs[0]));
    tile.log("<name>::", {{"_input_offset_32 = ", input_offset},
                          {"axis = ", given_axis_},
                          {"normalized_axis = ", axis_}});
    // The rewritten job is made for the log alone. The launch below works with the extents taken
    // from the tile itself.
    tile.log("", {{"Original tilejob: ", tile.job},
                  {"New tilejob: ", [&] {
                     return HalideCommon::LegalizeTileJob(
                         tile.job, std::vector<size_t>(tile.job.inputs.size(), 4), {4});
                   }}});

    // The order of these calls is the order of the kernel's parameters, which is why the extents
    // of the output come as 2, 0, 1 and, behind epsilon, 3. Sorting them would hand values to the
    // wrong parameters.
    GeneratedArguments arguments;
    arguments.Add(kOutput.buffer, output_memory);
    arguments.Add(kInput.buffer, input_memory);
    arguments.AddDimensions(kInput.origin, input.origin);
    arguments.AddDimensions(kInput.strides, input.strides, 1);
    arguments.Add(kOutput.extents[2], output.extents[2]);
    arguments.Add(kOutput.extents[0], output.extents[0]);
    arguments.Add(kOutput.extents[1], output.extents[1]);
    arguments.Add("_epsilon", epsilon_);
    arguments.Add(kOutput.extents[3], output.extents[3]);
    arguments.AddDimensions(kOutput.origin, output.origin);
    arguments.AddDimensions(kOutput.strides, output.strides, 1);
    // Only the name depends on the axis; the value is worked out from the innermost dimension in
    // either case.
    arguments.Add(dimension == 0 ? "_t55__0" : "_t56__0",
                  RowBlocks(output.extents[0], output.origin[0]));
    // The input's extent is passed for the normalised dimension alone. HaveEqualExtents has made
    // sure that the output's extents hold for the input too.
    arguments.Add(kInput.extents[dimension], input.extents[dimension]);
    arguments.Add(kInput.zero_point, input_offset);
    const size_t is_signed = op_info.inputs[0].type == TensorDataType::Int8 ? 1 : 0;
    // The table has no entry for the batch, so axis 1 is found at index 0.
    return LaunchGenerated(tile, kKernels[is_signed][axis_ - 1], arguments.Finish());
  }

  int32_t given_axis_ = 0;  // as logs show it
  size_t axis_ = 0;         // in four dimensions, of which 0 is the batch
  float epsilon_ = 1e-12f;
};

static const ZelkOpRegistry<L2Normalization> registry(BuiltinOperator::L2_NORMALIZATION);

}  // namespace brivon::zelk::ops
