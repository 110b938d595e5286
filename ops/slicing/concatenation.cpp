// Joins tensors along an axis. They are alike in type and quantisation, so copies suffice.
#include <algorithm>

#include "framework/description.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "ops/slicing/copying_operator.h"

namespace brivon::zelk::ops {
namespace {

// The first one without options; a negative one counts from the end.
int32_t AxisOf(const ZelkOpInfo_V2_0& info) {
  const auto* options = OptionsOf<ConcatenationOptions>(info);
  if (options == nullptr) return 0;
  const auto rank = static_cast<int32_t>(info.inputs[0].shape.dims.size());
  return options->mAxis < 0 ? options->mAxis + rank : options->mAxis;
}

bool HasSupportedTensors(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (!check.OutputCount(1) ||
      !check.Require(!info.inputs.empty(), "Input number(", 0, ") is not supported!")) {
    return false;
  }
  const std::vector<Tensor_V2_0>& inputs = info.inputs;
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (!check.InputRank(i)) return false;
  }
  if (!check.OutputRank(0) || !check.InputType(0, kBoolsAndNumbers) ||
      !check.OutputType(0, kBoolsAndNumbers)) {
    return false;
  }
  for (size_t i = 1; i < inputs.size(); ++i) {
    if (!check.SameInputTypes(0, i)) return false;
  }
  if (!check.SameType(0, 0)) return false;

  const auto is_empty = [](uint32_t size) { return static_cast<int32_t>(size) < 1; };
  for (size_t i = 0; i < inputs.size(); ++i) {
    const std::vector<uint32_t>& dims = inputs[i].shape.dims;
    for (size_t j = 0; j < dims.size(); ++j) {
      if (is_empty(dims[j])) return check.Refuse("Input ", i, " dims[", j, "] is less than 1");
    }
  }
  const std::vector<uint32_t>& dims = info.outputs[0].shape.dims;
  return check.Require(std::none_of(dims.begin(), dims.end(), is_empty),
                       "output dims is less than 1");
}

bool HasSupportedOptions(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  if (info.option == nullptr) return true;
  const auto* options = OptionsOf<ConcatenationOptions>(info);
  if (!check.Require(options != nullptr, "The options are those of another operator")) return false;
  const int32_t axis = AxisOf(info);
  const auto last = static_cast<int32_t>(info.inputs[0].shape.dims.size()) - 1;
  if (!check.Within("axis", axis, 0, last)) return false;
  const ActivationFunctionType activation = options->mFusedActivationFunction;
  if (activation == ActivationFunctionType::NONE) return true;
  check.log({{"Do not support ", static_cast<int32_t>(activation)}});
  return check.RefuseQuietly("[VLX NN] Concatenation::IsSupported: Do not support ActivationType");
}

bool ShareQuantisation(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const Tensor_V2_0& output = info.outputs[0];
  if (!check.Require(HasQuantisation(output), "Output 0 has no scale or no zero point")) {
    return false;
  }
  for (size_t i = 0; i < info.inputs.size(); ++i) {
    const Tensor_V2_0& input = info.inputs[i];
    if (!check.Require(HasQuantisation(input), "Input ", i, " has no scale or no zero point") ||
        !check.Require(FirstScale(input) == FirstScale(output),
                       "Input scale is not equal to Ouput scale") ||
        !check.Require(FirstZeroPoint(input) == FirstZeroPoint(output),
                       "Input zero_point is not equal to Ouput zero_point")) {
      return false;
    }
  }
  return true;
}

// The output is as long as all inputs together along the axis, and as each of them along the
// others.
bool FillOutput(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const std::vector<uint32_t>& output = info.outputs[0].shape.dims;
  const auto axis = static_cast<size_t>(AxisOf(info));
  uint64_t merged_size = 0;
  for (size_t i = 0; i < info.inputs.size(); ++i) {
    const std::vector<uint32_t>& input = info.inputs[i].shape.dims;
    if (!check.Require(input.size() == output.size(), "Input ", i,
                       " rank is not equal to output rank")) {
      return false;
    }
    for (size_t j = 0; j < output.size(); ++j) {
      if (!check.Require(j == axis || input[j] == output[j],
                         "Input dimension without axis is not equal to Ouput dimension without "
                         "axis")) {
        return false;
      }
    }
    merged_size += input[axis];
  }
  return check.Require(merged_size == output[axis],
                       "Input merged size in axis is not equal to Ouput size in axis");
}

}  // namespace

class Concatenation : public PieceOperator {
 public:
  using PieceOperator::PieceOperator;
  static constexpr char kName[] = "[VLX NN] Concatenation";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return HasSupportedTensors(check, info) && HasSupportedOptions(check, info) &&
           ShareQuantisation(check, info) && FillOutput(check, info);
  }

 private:
  void Prepare() override { SetAxis(static_cast<size_t>(AxisOf(op_info))); }

  // A host may leave the others to another tile.
  size_t TileInputCount() const override { return 1; }

  bool Generate(const Tile& tile) override {
    const std::vector<TileTensorInfo_V2_0>& pieces = tile.job.inputs;
    if (!FitTogether(tile, tile.job.outputs[0], pieces)) return false;
    tile.log("", {{"CalcOutputShape, OutputShape=", [&] { return CalcOutputShape(pieces); }}});
    return Join(tile, "Concat");
  }

  // Of the pieces together.
  Shape_V2_0 CalcOutputShape(const std::vector<TileTensorInfo_V2_0>& pieces) const {
    Shape_V2_0 shape = pieces[0].shape;
    shape.dims.rbegin()[axis_] = static_cast<uint32_t>(SizeOf(pieces));
    return shape;
  }
};

static const ZelkOpRegistry<Concatenation> registry(BuiltinOperator::CONCATENATION);
static const ZelkOpRegistry<Concatenation> custom_registry("yxb_Concat");

}  // namespace brivon::zelk::ops
