// The largest or smallest element along some axes, or whether any is true.
#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <utility>

#include "engines/rescaling.h"
#include "framework/completed_tile.h"
#include "framework/description.h"
#include "framework/kernel_extents.h"
#include "framework/option_text.h"
#include "framework/registration.h"
#include "ops/reduction/reduced_axes.h"
#include "ops/reduction/reduction_rules.h"

namespace brivon::zelk::ops {
namespace {

// Completes "reduce" in the names of kernels and "Reduce" in messages.
std::string KindOf(const ZelkOpInfo_V2_0& info) {
  // The word steers more than names: IsSupported takes "Any" to mean Bool tensors and the others
  // to mean quantised ones. A newly registered opcode without a case here would be treated as
  // "Any".
  switch (static_cast<BuiltinOperator>(info.opcode)) {
    case BuiltinOperator::REDUCE_MAX:
      return "Max";
    case BuiltinOperator::REDUCE_MIN:
      return "Min";
    default:
      return "Any";
  }
}

ReducedAxes AxesOf(const ZelkOpInfo_V2_0& info) {
  // Dereferences the options, so IsSupported calls this after it has found them.
  return ReducedAxes(info, OptionsOf<ReducerOptions>(info)->mKeepDims);
}

// All of the reduced dimensions and a part of a row.
Shape_V2_0 BasicTile(const Shape_V2_0& input, const ReducedAxes& axes) {
  const size_t rank = input.dims.size();
  Shape_V2_0 tile = input;
  // Shapes count dimensions from the outermost and axes.Has from the innermost, hence the mirrored
  // index: in rank 4, dimension 1 asks about axis 2.
  for (size_t d = 0; d < rank; ++d) {
    if (!axes.Has(rank - 1 - d)) tile.dims[d] = 1;
  }
  // Undoes the 1 that the loop has just set for an innermost dimension that isn't reduced.
  // Reducing the middle two dimensions of 1 x 10 x 10 x 600 gives a tile of 1 x 10 x 10 x 256.
  if (!axes.Has(0)) tile.dims[rank - 1] = std::min(input.dims[rank - 1], 256u);
  // Overrides the loop for the second dimension from the inside, whatever it set there. The test
  // of the rank keeps the index from wrapping around.
  if (axes.config() == 1 && rank > 1) tile.dims[rank - 2] = std::min(input.dims[rank - 2], 2u);
  return tile;
}

// What the kernels know of a tile, from the innermost dimension on. Offsets count in the whole
// tensor.
struct TileInfo4D {
  std::array<uint16_t, 4> inShape;
  std::array<uint16_t, 4> outShape;
  std::array<uint32_t, 3> inStride;  // of all dimensions but the innermost
  std::array<uint32_t, 3> outStride;
  std::array<uint32_t, 4> inOffset;
  std::array<uint32_t, 4> outOffset;
};
// The shapes take 16 bytes, the strides 24 and the offsets 32, without gaps. The struct goes to
// the kernel as a single argument, so its layout is part of the interface.
static_assert(sizeof(TileInfo4D) == 72);

// Results begin with the first tile along the reduced axes and are complete after the last.
struct TilePosition {
  uint8_t firstTileInAxis = 1;
  uint8_t lastTileInAxis = 1;

  // Starts from "both" and clears a flag as soon as one reduced axis speaks against it. If 100
  // rows are reduced in two tiles of 50, the second has offset 50 and end 100: it isn't the first,
  // but it is the last. A tile that spans all reduced axes is both, and cuts along other axes
  // don't count.
  TilePosition(const TileInfo4D& tile, const ReducedAxes& axes, const Shape_V2_0& input) {
    const KernelExtents whole = InnermostFirst(input);
    for (size_t d = 0; d < 4; ++d) {
      if (!axes.Has(d)) continue;
      const int64_t end = int64_t{tile.inOffset[d]} + tile.inShape[d];
      if (tile.inOffset[d] != 0) firstTileInAxis = 0;
      if (end < static_cast<int32_t>(whole[d])) lastTileInAxis = 0;
    }
  }
};

// Generate fills the members by position, so their order matters.
struct Buffers {
  MappedMemory source;
  MappedMemory result;
  MappedMemory temporary;

  JoinedText ProgramFor(const ZelkOpInfo_V2_0& info) const {
    const TensorDataType type = info.inputs[0].type;
    // A Bool reduction without requantisation gives "reduceAny_b8_", the word for where the three
    // buffers lie, then "_bin".
    return {"reduce",
            KindOf(info),
            "_",
            type == TensorDataType::Bool ? "b8" : TensorTypeToProgramWord(type),
            "_",
            PlaceWord(source, result, temporary),
            NeedsRequantisation(info) ? "_requant_bin" : "_bin"};
  }

  // Generate logs this text, while the program is picked by the name from ProgramFor. Both read
  // the same buffers and the same info, and have to keep describing the same variant.
  std::string BuildCLFlags(const ZelkOpInfo_V2_0& info) const {
    const std::pair<std::string, MemoryType> spaces[] = {
        {"SRC", source.kind()}, {"DST", result.kind()}, {"TMP", temporary.kind()}};
    const TensorDataType type = info.inputs[0].type;
    const std::string element = TensorTypeToCLDataType(type);
    std::string options;
    for (const auto& [buffer, kind] : spaces) options += AddressSpaceOption(buffer, kind);
    if (type != TensorDataType::Bool) {
      options += " -DDATA_TYPE=" + element + " -DTMP_TYPE=" + element;
    }
    for (const auto& [buffer, kind] : spaces) options += UniPointerOption(buffer, kind, element);
    if (NeedsRequantisation(info)) options += " -DDO_REQUANT";
    if (type == TensorDataType::Int8) options += " -DSIGNED";
    for (const auto& [buffer, kind] : spaces) options += PairPointerOption(buffer, kind, type);
    return options + " -cl-restrict-access ";
  }
};

}  // namespace

// The host's questions to OutputTiles determine how much temporary memory ReserveMemory asks for,
// through is_cut_ and largest_result_. Generate then refuses to run without that memory, or with a
// tile whose results don't fit in it. Prepare must come before all of these, as they use axes_.
class Reduce : public Operator {
 public:
  Reduce(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const OperatorKind& kind)
      : Operator(info, std::move(delegate), kind, kName + KindOf(info)) {}
  static constexpr char kName[] = "[VLX NN] Reduce";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    const bool is_any = KindOf(info) == "Any";
    const TypeSet types = is_any ? TypeSet(TensorDataType::Bool) : kQuantised8Bit;
    // The order matters: shapes are known to have dimensions before the rank is used to limit the
    // axes, and the options are known to exist before AxesOf reads them.
    if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) &&
          check.OutputRank(0) && check.InputType(0, types) && check.OutputType(0, types) &&
          check.InputType(1, TypeSet(TensorDataType::Int32)) && check.SameType(0, 0) &&
          check.InputDimensions(0) && check.InputDimensions(1) && check.OutputDimensions(0) &&
          check.RequireQuietly(OptionsOf<ReducerOptions>(info) != nullptr, kName,
                               "::IsSupported: reducer option should exist but not.") &&
          HasAxes(check, info, static_cast<int32_t>(info.inputs[0].shape.dims.size()) - 1))) {
      return false;
    }
    const ReducedAxes axes = AxesOf(info);
    // Reduced dimensions enter the basic tile whole, so it is their extents that can be too long
    // here. Others have already shrunk to at most 256.
    return axes.HaveOutputRank(check) &&
           HasShortExtents(check, BasicTile(info.inputs[0].shape, axes)) &&
           FitsQuantParms(check, info);
  }

 private:
  static constexpr KernelWords kWords{
      .argument = "[VLX NN] Reduce::GenKernels: <argument>=<value>",
      .shows_arguments_last = true,
      .created = "[VLX NN] Reduce::kernel New a kernel",
      .reused = "[VLX NN] Reduce::kernel with same arg already exist",
      .refused_argument = {"<name>::GenKernels: setArg(<group>) fail, err: "},
      .refused_buffer = {"<name>::GenKernels: setArg(<argument>) fail, err: "},
  };

  void Prepare() override { axes_ = AxesOf(op_info); }

  // What the host sets has a record of its own: the proposal stays as it is.
  void SetTileInfo(const TileInfo_V2_0& info) override { set_tile_info_ = info; }
  const TileInfo_V2_0& GetPresentTileInfo() const override { return set_tile_info_; }

  void ProposeTiles() override {
    // Here axes is the shape of the tensor that lists the axes, which is proposed uncut, whereas
    // axes_ says which dimensions they are. An input of rank below 2 gets an empty proposal.
    const Shape_V2_0 &input = op_info.inputs[0].shape, &axes = op_info.inputs[1].shape;
    ProposeBasicTiles(input.dims.size() < 2 ? std::vector<Shape_V2_0>()
                                            : std::vector{BasicTile(input, axes_), axes});
  }

  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    if (!HasInputTile(inputs, kName)) return {};
    const size_t input_rank = op_info.inputs[0].shape.dims.size();
    const ShapeOffset tile = CompleteTile(inputs[0], input_rank);
    if (tile.first.dims.size() != input_rank) {
      ZELK_LOG(FATAL) << "tileInputShape.Rank() == inputRank";
    }
    // Without kept dimensions, an input of rank 4 reduced along two axes needs an output of rank
    // 2. A mismatch is logged and planning goes on. Reducing along all axes is exempt from the
    // count.
    if (!OptionsOf<ReducerOptions>(op_info)->mKeepDims && axes_.count() != input_rank &&
        op_info.outputs[0].shape.dims.size() + axes_.count() != input_rank) {
      ZELK_LOG(ERROR) << "Reduce: difference of input/output rank not eqal to num of reduce axis("
                      << axes_.count() << ").";
    }
    // Between its tiles a host may look at the whole tensor.
    is_cut_ = tile.first.dims != op_info.inputs[0].shape.dims;
    // One buffer serves all tiles, so it has to fit the largest number of results among the parts
    // asked about. The maximum isn't reset between questions.
    if (is_cut_) largest_result_ = std::max(largest_result_, axes_.RemainingCount(tile.first));
    return {axes_.OutputTile(tile)};
  }

  // For results to which several tiles contribute. An element of any type takes a byte.
  bool ReserveMemory(const std::vector<Shape_V2_0>&) override {
    log("", {"[VLX NN] Reduce::RequestInternalMemory:"});
    // If the host last asked about the whole tensor, parts that it tried earlier don't count, and
    // the buffer has to hold the results of the full input.
    const uint32_t count =
        is_cut_ ? largest_result_ : axes_.RemainingCount(op_info.inputs[0].shape);
    // The count is stored after the reservation succeeds, so a failed one doesn't raise the limit
    // that Generate checks against.
    if (!Reserve(temporary_, "redTemp", count)) return false;
    temporary_count_ = count;
    return true;
  }

  size_t TileInputCount() const override { return 1; }  // kernels know the axes

  bool Generate(const Tile& tile) override {
    tile.log("", {"Reduce::GenKernels!"});
    const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
    // Temporary memory has to be reserved first, even for a tile that covers the whole tensor.
    if (!HasShortStrides(tile) || !IsReserved(temporary_)) return false;
    const std::optional<ReducedTile> reduced = axes_.Describe(tile);
    if (!reduced) return false;
    const KernelExtents offset = InnermostFirst(input.src_offset);
    const KernelExtents &in = reduced->input_strides, &out = reduced->output_strides;
    // The output offset is the input's with 0 along the reduced axes, so that tiles which differ
    // just along those axes update the same results.
    const TileInfo4D param4D{reduced->input_extents, reduced->output_extents,
                             {in[1], in[2], in[3]},  {out[1], out[2], out[3]},
                             offset.entries,         axes_.Reduce(offset, 0).entries};
    const TilePosition position(param4D, axes_, op_info.inputs[0].shape);
    const Buffers buffers{tile.Map(input), tile.Map(output), tile.Map(temporary_)};
    // The host may have given more than it was asked for, and say so.
    const uint64_t room = std::max<uint64_t>(temporary_count_, buffers.temporary.object().mem_size);
    // Compares a number of results with a size in memory, which works because a result takes one
    // byte. A temporary of kind kNoMemory has no size to compare with and skips the test.
    if (buffers.temporary.kind() != kNoMemory && axes_.RemainingCount(input.shape) > room) {
      return tile.Refuse("the internal memory was requested for ", temporary_count_,
                         " results, not for those of a tile of ", input.shape.DebugStr());
    }
    tile.log("<name>::flag:", {{"", [&] { return buffers.BuildCLFlags(op_info); }}});

    ArgumentList arguments = {{"0", buffers.source.placed()},
                              {"1", buffers.result.placed()},
                              {"2", buffers.temporary.placed()}};
    // The label spans six arguments, 3 to 8, after the three buffers. Adding one here shifts the
    // labels of this group and the next.
    arguments.BeginGroup("3~8");
    // The innermost extent is split into blocks of 256 and a rest: 600 gives loopCntC 600 >> 8 = 2
    // and remainC 88, the low byte. An extent of 256 gives 1 and 0.
    arguments.Add({{"param4D", param4D},
                   {"loopCntC", static_cast<uint16_t>(param4D.inShape[0] >> 8)},
                   {"remainC", static_cast<uint8_t>(param4D.inShape[0])},
                   {"firstTileInAxis", position.firstTileInAxis},
                   {"lastTileInAxis", position.lastTileInAxis},
                   {"ReduceConfig", axes_.config()}});
    // These come last, so the positions of the arguments before them are the same with and without
    // requantisation.
    if (NeedsRequantisation(op_info)) {
      const auto [parameters, scale] = Requantisation(op_info);
      arguments.BeginGroup("9~14");
      arguments.Add({{"scale", scale},
                     {"quantizedScale", int32_t{parameters.outputMultiplier}},
                     {"outputShift", static_cast<int8_t>(parameters.outputShift)},
                     {"inputZeroPt", int16_t{parameters.inputZeroPt}},
                     {"outputZeroPt", int16_t{parameters.outputZeroPt}},
                     {"left_shift", int8_t{parameters.left_shift}}});
    }
    return tile.Launch({.program = buffers.ProgramFor(op_info),
                        .kernel = {"reduce", KindOf(op_info)},
                        .arguments = arguments,
                        .work = AllComputeUnits(tile.device()),
                        .name = tile.JobName("reduce"),
                        .words = &kWords});
  }

  ReducedAxes axes_;
  TileInfo_V2_0 set_tile_info_;
  bool is_cut_ = false;          // as the host last asked
  uint32_t largest_result_ = 0;  // of the parts that it asked about, in elements
  // Keeps this value until ReserveMemory succeeds, which is how Generate can tell that there is no
  // buffer yet.
  uint64_t temporary_ = kNoMemoryHandle;
  uint32_t temporary_count_ = 0;  // of results that it holds
};

// The three operators share one class, and KindOf recovers from the opcode which of them an
// instance is.
static const ZelkOpRegistry<Reduce> minimum(BuiltinOperator::REDUCE_MIN);
static const ZelkOpRegistry<Reduce> any(BuiltinOperator::REDUCE_ANY);
static const ZelkOpRegistry<Reduce> maximum(BuiltinOperator::REDUCE_MAX);

}  // namespace brivon::zelk::ops
