// Every stride-th element of a tensor between a begin and an end along each dimension.
#include <algorithm>
#include <array>
#include <vector>

#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "ops/slicing/slice_operator.h"

namespace brivon::zelk::ops {

class StridedSlice : public SliceOperator {
 public:
  using SliceOperator::SliceOperator;
  static constexpr char kName[] = "[VLX NN] StridedSlice";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (!HasSliceTensors(check, kName, {"begin", "end", "stride"})) return false;
    const size_t rank = info.inputs[0].shape.dims.size();
    const auto strides = *ConstantValues<int32_t>(info.inputs[3], rank);
    if (!check.OutputRank(0, rank, rank) ||
        !check.Require(std::count(strides.begin(), strides.end(), 0) == 0, kName,
                       "::IsSupported: stride can't be 0")) {
      return false;
    }
    check.log({"return true!!"});
    return true;
  }

 private:
  void Prepare() override {
    const size_t rank = op_info.inputs[0].shape.dims.size();
    for (size_t i = 0; i < constants_.size(); ++i) {
      constants_[i] = *ConstantValues<int32_t>(op_info.inputs[1 + i], rank);
    }
  }

  bool Generate(const Tile& tile) override {
    const Tensor_V2_0 &data = op_info.inputs[0], &slice = op_info.outputs[0];
    tile.log({{"opinfo=", op_info},
              {"tilejob=", tile.job},
              {"Extend input_shape to 4D"},
              {"input_shape[<i>] = ", [&] { return FourEntries(data.shape); }},
              {"begin[<i>] = ", constants_[0]},
              {"end[<i>] = ", constants_[1]},
              {"stride[<i>] = ", constants_[2]}});
    ArgumentList shapes;
    shapes.Add({"input_shape_0", "input_shape_1", "input_shape_2", "input_shape_3"},
               FourEntries(data.shape));
    shapes.Add({"output_shape_0", "output_shape_1", "output_shape_2", "output_shape_3"},
               FourEntries(slice.shape));
    return LaunchSlice(tile, "stridedslice_", "StridedSlice", {"begin", "end"}, shapes);
  }

  std::array<std::vector<int32_t>, 3> constants_;  // as logs show them
};

static const ZelkOpRegistry<StridedSlice> registry(BuiltinOperator::STRIDED_SLICE);

}  // namespace brivon::zelk::ops
