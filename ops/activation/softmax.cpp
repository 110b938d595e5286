// Softmax along the last axis, quantised or in floating point.
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "ops/activation/softmax_common.h"

namespace brivon::zelk::ops {
namespace {

// e^x equals 2^(x * log2 e), so this factor turns a power of e into a power of 2.
constexpr float kLog2E = 1.442695f;
// The quantised kernel takes the length of the axis in 16 bits.
constexpr int32_t kLongestQuantisedAxis = 65535;

// The quantised kernel gives out steps of 1/256 from the lowest value on.
bool FitsOutputQuantisation(SupportCheck& check, const Tensor_V2_0& output, const char* name) {
  if (!kQuantised8Bit.Has(output.type)) return true;
  const bool is_signed = output.type == TensorDataType::Int8;
  const int32_t lowest = is_signed ? -128 : 0;
  // The comparison is exact, which works because 1/256 is a power of two. For int8 the stored -128
  // then means 0 and 127 means 255/256.
  return check.RequireQuietly(FirstScale(output) == 1.0f / 256 && FirstZeroPoint(output) == lowest,
                              name, "::IsSupported: data type of tensor is ",
                              is_signed ? "int8" : "uint8",
                              ", the zero point of output should be as ", lowest,
                              ", and the scale of output should be as 1.f/256.");
}

// What that kernel is told of the input.
bool FitsArguments(SupportCheck& check, const Tensor_V2_0& input, const char* name) {
  // A length of 65536 would become 0 in the 16-bit argument. The scale is looked for before it is
  // read, and must be above 0 as it is a factor of beta_pl.
  return !kQuantised8Bit.Has(input.type) ||
         (check.InputExtent(0, input.shape.dims.size() - 1, kLongestQuantisedAxis) &&
          check.RequireQuietly(!input.quant_params.scale.empty() && FirstScale(input) > 0, name,
                               "::IsSupported: the input has no scale"));
}

}  // namespace

// Quantised input takes two more steps than floating point: the scale is folded into beta_pl, and
// a buffer for numerators must have been reserved by ReserveMemory before Generate runs. Both
// kinds share MapRows and LaunchRows.
class SoftMax : public SoftmaxOperator {
 public:
  using SoftmaxOperator::SoftmaxOperator;
  static constexpr char kName[] = "[VLX NN] Softmax";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return check.KeepsShapeAndType(kBytesAndFloats) &&
           FitsOutputQuantisation(check, info.outputs[0], kName) &&
           HasSoftmaxOptions<SoftmaxOptions>(check, "Softmax") &&
           FitsArguments(check, info.inputs[0], kName);
  }

 private:
  static constexpr KernelWords kWords =
      SoftmaxWords("<name>::GenKernels: Create a new kernel with binary header(<variant>)",
                   "<name>::set_arg: arg_index=<index> err=<status>\n"
                   "<name>::SetArg <index>\n <outcome>\t\narg name:<argument>",
                   "<name>::GenKernels addNDRangeKernelVLX Done\nNDrange enqueue softmax success");

  // The options aren't tested for null here; IsSupported has already refused an operator without
  // them.
  void Prepare() override { beta_ = OptionsOf<SoftmaxOptions>(op_info)->mBeta; }

  // The kernels keep the numerators of one row, four bytes each, in blocks of 128.
  bool ReserveMemory(const std::vector<Shape_V2_0>& inputs) override {
    if (inputs.empty() || inputs[0].dims.empty()) {
      ZELK_LOG(ERROR) << kName
                      << "::RequestInternalMemory(), wrong rank or axis, (rank + axis) < 0";
      return false;
    }
    // Rounds up to a multiple of 128: a row of 129 takes 256 numerators, 1024 bytes. The signed
    // type keeps a length of 0 from wrapping: -1 / 128 is 0, which leaves one block.
    const uint64_t count = 128 * ((int64_t{inputs[0].dims.back()} - 1) / 128 + 1);
    if (!Reserve(numerator_handle_, "request_numerator_buffer", 4 * count)) return false;
    // Stored only after the memory was granted, because Generate measures rows against it.
    numerator_count_ = count;
    return true;
  }

  bool Generate(const Tile& tile) override {
    const std::optional<Rows> rows = MapRows(tile);
    if (!rows) return false;
    const bool is_quantised = kQuantised8Bit.Has(op_info.inputs[0].type);
    if (is_quantised && !IsReserved(numerator_handle_)) return false;
    // The memory was sized from the shapes given to ReserveMemory; a longer row would need more
    // numerators than it has room for.
    if (is_quantised && rows->length > numerator_count_) {
      return tile.Refuse("the memory for numerators doesn't hold a row of ", rows->length);
    }
    const MappedMemory numerator = tile.Map(numerator_handle_);
    LogValues(tile, *rows, numerator);
    if (!is_quantised) {
      return LaunchRows(tile, *rows, "softmax_fp", RealArguments(*rows), kWords);
    }
    // beta_pl is the step in the power of 2 for one step of the stored input: a scale of 0.5 and a
    // beta of 1 give about 0.721, and 2^0.721 is e^0.5. The input's zero point isn't passed, since
    // a shift shared by a whole row cancels out in softmax.
    return LaunchRows(tile, *rows, "softmax_asym8",
                      {{"inputMemObj", rows->input.placed()},
                       {"outputMemObj", rows->output.placed()},
                       {"outer_size", rows->count},
                       Argument::As<uint16_t>("channel", rows->length),
                       {"beta_pl", FirstScale(op_info.inputs[0]) * kLog2E * beta_},
                       {"numeratorMemObj", numerator.placed()}},
                      kWords);
  }

  void LogValues(const Tile& tile, const Rows& rows, const MappedMemory& numerator) const {
    const bool is_quantised = kQuantised8Bit.Has(op_info.inputs[0].type);
    const auto place = [](const MappedMemory& memory) { return memory.InL1() ? "L1" : "TCM/DRAM"; };
    tile.log("", {"Use CL kernel code"});
    tile.log("<name>::GenKernels: Init: ", {{"input_scale=", FirstScale(op_info.inputs[0])},
                                            {"beta=", beta_},
                                            {"channel=", rows.length},
                                            {"axis=", axis()},
                                            {"outer_size=", rows.count},
                                            {"axis_size=", rows.length}});
    // These flags are only logged here; LaunchRows picks the program by name.
    tile.log("", {{"clFlags =  ", [&] {
                     return BuildCLFlags(rows) +
                            (numerator.InL1() ? "-DFAST_GLOBAL_NUMERATOR=1 " : "");
                   }}});
    if (rows.input.InL1() != rows.output.InL1()) return;  // the empty kernel takes none
    tile.log({{"set args of ", is_quantised ? "asym8" : "fp32"}});
    tile.log("<name>::set_arg: ",
             {{"memobj is ", place(rows.input)}, {"memobj is ", place(rows.output)}});
    if (is_quantised) tile.log("<name>::set_arg: ", {{"memobj is ", place(numerator)}});
  }

  // Set by ReserveMemory; until then Generate turns quantised tiles away.
  uint64_t numerator_handle_ = kNoMemoryHandle;
  uint64_t numerator_count_ = 0;  // that it holds
};

static const ZelkOpRegistry<SoftMax> registry(BuiltinOperator::SOFTMAX);

}  // namespace brivon::zelk::ops
