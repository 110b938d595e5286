// The position of the largest or the smallest element along one axis.
#include "framework/completed_tile.h"
#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_storage.h"
#include "ops/reduction/reduction_rules.h"

namespace brivon::zelk::ops {

class ArgExtremum : public Operator {
 public:
  using Operator::Operator;

 protected:
  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info, const char* name,
                          bool has_forms) {
    if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) &&
          check.InputRank(1, 1, 1) && check.OutputRank(0, 1, 3) &&
          check.InputType(0, kBytesAndFloats) &&
          check.InputType(1, TypeSet(TensorDataType::UInt32)) &&
          check.OutputType(0, TypeSet(TensorDataType::Int32)) && check.InputDimensions(0) &&
          check.InputDimensions(1, 1) && check.OutputDimensions(0))) {
      return false;
    }
    const auto require = [&](bool holds, const char* rule) {
      return check.RequireQuietly(holds, name, "::IsSupported: ", rule);
    };
    const std::optional<uint32_t> axis = ConstantValue<uint32_t>(info.inputs[1]);
    const size_t rank = info.inputs[0].shape.dims.size();
    const size_t output_rank = info.outputs[0].shape.dims.size();
    return require(axis.has_value(), "The axis is not constant") &&
           require(rank != 4 || *axis != 0, "Do not support batch axis") &&
           require(*axis < rank, "Cannot reduce a dimension which is not exist") &&
           require(rank == 1 || rank != output_rank,
                   "Only 1 dimension is allowed for same numbers of inputs and outputs") &&
           // Planning counts on these dimensions of the output.
           check.OutputRank(0, has_forms && rank == 4 ? 3 : 1, rank == 1 ? 1 : 3);
  }

  // Whether there are 32 channels and blocks of 32 columns, for which some programs are made.
  bool HasBlocksOf32() const {
    const std::vector<uint32_t>& input = op_info.inputs[0].shape.dims;
    return input.size() == 4 && input[2] % 32 == 0 && input[3] == 32;
  }
  size_t axis() const { return axis_; }

 private:
  // The names of programs and jobs begin with it.
  virtual const char* Prefix() const = 0;
  // The programs of some shapes have names of their own: "_permute".
  virtual const char* Form() const { return ""; }
  // Whether the output is what the input would give at twice its height and width.
  virtual bool DoublesOutput() const { return false; }

  void Prepare() override { axis_ = *ConstantValue<uint32_t>(op_info.inputs[1]); }

  // Hosts ask this first, and find the type of the tiles even where there is no basic one.
  void ProposeFusion() override { tile_info.type = kBasicTiles; }

  void ProposeTiles() override {
    if (axis_ != 3) return;
    Shape_V2_0 tile = op_info.inputs[0].shape;
    if (DoublesOutput()) {
      log({"This is ArgmaxResize2x2 !!"});
      tile.dims = {1, 1, 256, tile.dims[3]};
    } else {
      tile.dims[1] = AtMost(4, tile.dims[1]);
      tile.dims[2] = AtMost(512, tile.dims[2]);
    }
    ProposeBasicTiles({std::move(tile)}, 1);
  }

  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    const size_t rank = op_info.inputs[0].shape.dims.size();
    if (rank == 1) return Operator::OutputTiles({});  // a single element
    log("", {{"axis=", axis_}, {"input_dims=", rank}});
    if (!HasInputTile(inputs, name(), rank)) return {};
    ShapeOffset tile = CompleteTile(inputs[0]);
    for (std::vector<uint32_t>* values : {&tile.first.dims, &tile.second.offsets}) {
      values->erase(values->end() - static_cast<std::ptrdiff_t>(rank - axis_));
      if (!DoublesOutput()) continue;
      log({"This is ArgmaxResize2x2 !!"});
      values->end()[-2] *= 2;
      values->end()[-1] *= 2;
    }
    return {tile};
  }

  size_t TileInputCount() const override { return 1; }  // kernels are told the axis

  // Kernels know the extents of the input alone. They read and write from the start of each memory,
  // and as many positions as follow from the extents.
  bool CanTake(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output) const {
    const std::vector<uint32_t>& dims = input.shape.dims;
    uint64_t positions = DoublesOutput() ? 4 : 1;
    for (size_t d = 0; d < dims.size(); ++d) positions *= d == axis_ ? 1 : dims[d];
    const auto is_plain = [](const TileTensorInfo_V2_0& operand) {
      return IsDense(operand) && LinearOffset(operand) == 0;
    };
    return dims.size() == op_info.inputs[0].shape.dims.size() && is_plain(input) &&
           is_plain(output) && positions <= ElementCount(output.shape);
  }

  bool Generate(const Tile& tile) override {
    const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
    if (!CanTake(input, output)) {
      return tile.Refuse("no kernel searches a tile of ", input.shape.DebugStr(), " at ",
                         input.offset, " of ", input.pitch.DebugStr(), " for one of ",
                         output.shape.DebugStr(), " at ", output.offset, " of ",
                         output.pitch.DebugStr());
    }
    const RecordExtents extents = FourEntries(input.shape);
    const auto axis = static_cast<uint32_t>(axis_ + 4 - input.shape.dims.size());
    const TensorDataType type = op_info.inputs[0].type;
    const std::string type_word = TensorTypeToSignWord(type);
    const char* form = kQuantised8Bit.Has(type) ? Form() : "";
    tile.log("", {{"input_n=", extents[0]},
                  {"input_h=", extents[1]},
                  {"input_w=", extents[2]},
                  {"input_c=", extents[3]},
                  {"dimVal=", axis},
                  {"clFlags=-O3 -mllvm -no-zelk-vbreg -mllvm --zelk-mem-restrict",
                   type == TensorDataType::Int8 ? " -DSIGNED " : ""}});
    if (*form != '\0') {
      tile.log({{DoublesOutput() ? "This is ArgmaxResize2x2 " : "This is argmax v_permute version ",
                 type_word + " !!"}});
    }

    const MappedMemory source = tile.Map(input), result = tile.Map(output);
    static constexpr KernelWords kWords{
        .refused_argument = {"<name>::<group>: setArg(<argument>) fail, err: "}};
    ArgumentList arguments;
    arguments.BeginGroup("Execution");
    arguments.Add({{"0", source.placed()},
                   {"1", extents[0]},
                   {"2", extents[1]},
                   {"3", extents[2]},
                   {"4", extents[3]},
                   {"5", axis}});
    arguments.BeginGroup("GenKernels");
    arguments.Add("6", result.placed());
    return tile.Launch({.program = {Prefix(), form, "_", type_word, "_bin"},
                        .kernel = "kernel_entry",
                        .arguments = arguments,
                        .work = OneWorkGroup(tile.device()),
                        .name = tile.JobName(Prefix()),
                        .words = &kWords});
  }

  size_t axis_ = 0;
};

class ArgMax : public ArgExtremum {
 public:
  using ArgExtremum::ArgExtremum;
  static constexpr char kName[] = "[VLX NN] ArgMax";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return ArgExtremum::IsSupported(check, info, kName, true);
  }

 private:
  const char* Prefix() const override { return "argmax"; }
  const char* Form() const override {
    return DoublesOutput() ? "_resize2x2" : HasBlocksOf32() && axis() == 3 ? "_permute" : "";
  }
  bool DoublesOutput() const override {
    const std::vector<uint32_t>& input = op_info.inputs[0].shape.dims;
    const std::vector<uint32_t>& output = op_info.outputs[0].shape.dims;
    return HasBlocksOf32() && output[1] == 2 * input[1] && output[2] == 2 * input[2];
  }
};

class ArgMin : public ArgExtremum {
 public:
  using ArgExtremum::ArgExtremum;
  static constexpr char kName[] = "[VLX NN] ArgMin";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return ArgExtremum::IsSupported(check, info, kName, false);
  }

 private:
  const char* Prefix() const override { return "argmin"; }
};

static const ZelkOpRegistry<ArgMax> arg_max(BuiltinOperator::ARG_MAX);
static const ZelkOpRegistry<ArgMin> arg_min(BuiltinOperator::ARG_MIN);

}  // namespace brivon::zelk::ops
