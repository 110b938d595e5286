// Logarithm of the softmax along the last axis, in floating point.
#include "framework/registration.h"
#include "ops/activation/softmax_common.h"

namespace brivon::zelk::ops {

// Computes the logarithm of softmax over rows along the last axis for floating-point tensors.
// Prepare fetches beta from the options, and Generate has the base class map the tile as rows and
// launch one kernel over them. The builtin and the custom operator share this path and differ only
// in where beta comes from.
class LogSoftmax : public SoftmaxOperator {
 public:
  using SoftmaxOperator::SoftmaxOperator;
  static constexpr char kName[] = "[VLX NN] LogSoftmax";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return check.KeepsShapeAndType(kFloats) &&
           (info.opcode == kCustomOpcode ||  // the custom operator has no options
            HasSoftmaxOptions<LogSoftmaxOptions>(check, "LogSoftmax"));
  }

 private:
  static constexpr KernelWords kWords = SoftmaxWords(
      "<name>::GenKernels: Create a new kernel with binary header(<variant>)\n"
      "<name>::GenKernels: binary file=<program>_bin",
      "<name>::SetArg <index>\n <outcome>\t\narg name:<argument>",
      "<name>::GenKernels addNDRangeKernelVLX Done\n"
      "<name>NDrange enqueue LogSoftmax success");

  void Prepare() override {
    // IsSupported has made sure that a builtin operator carries these options. The custom one has
    // none, so beta_ keeps its initial value.
    if (op_info.opcode != kCustomOpcode) beta_ = OptionsOf<LogSoftmaxOptions>(op_info)->mBeta;
  }

  bool Generate(const Tile& tile) override {
    constexpr char kKernel[] = "logSoftmaxFL";
    const std::optional<Rows> rows = MapRows(tile);
    // A tile that can't be mapped as rows fails here, before anything is launched.
    if (!rows) return false;
    tile.log({{"kernel_name=", kKernel},
              {"Init: beta=", beta_},
              {"Init: axis=", axis()},
              {"Init: outer_size=", rows->count},
              {"Init: axis_size=", rows->length}});
    tile.log("", {{"clFlags = ", [&] { return BuildCLFlags(*rows); }}});
    return LaunchRows(tile, *rows, kKernel, RealArguments(*rows), kWords);
  }
};

static const ZelkOpRegistry<LogSoftmax> registry(BuiltinOperator::LOG_SOFTMAX);
static const ZelkOpRegistry<LogSoftmax> custom_registry("qzr_LogSoftmax");

}  // namespace brivon::zelk::ops
