// Every stride-th element of a tensor between a begin and an end along each dimension.
#include <algorithm>

#include "framework/description.h"
#include "framework/extents.h"
#include "framework/registration.h"
#include "ops/slicing/slice_operator.h"

namespace brivon::zelk::ops {

class StridedSlice : public SliceOperator {
 public:
  using SliceOperator::SliceOperator;
  static constexpr char kName[] = "[VLX NN] StridedSlice";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (!HasSliceTensors(check, info, {"begin", "end", "stride"})) return false;
    const size_t rank = info.inputs[0].shape.dims.size();
    const auto strides = *ConstantValues<int32_t>(info.inputs[3], rank);
    if (!check.OutputRank(0, rank, rank) ||
        !check.Require(std::ranges::find(strides, 0) == strides.end(), kName,
                       "::IsSupported: stride can't be 0")) {
      return false;
    }
    check.log({"return true!!"});
    return true;
  }

 private:
  bool Generate(const Tile& tile) override {
    const Tensor_V2_0 &data = op_info.inputs[0], &slice = op_info.outputs[0];
    const auto values = [&](size_t input) {
      return [this, input] {
        return *ConstantValues<int32_t>(op_info.inputs[input], op_info.inputs[0].shape.dims.size());
      };
    };
    tile.log({{"opinfo=", op_info},
              {"tilejob=", tile.job},
              {"Extend input_shape to 4D"},
              {"input_shape[<i>] = ", [&] { return FourEntries(data.shape.dims, 1); }},
              {"begin[<i>] = ", values(1)},
              {"end[<i>] = ", values(2)},
              {"stride[<i>] = ", values(3)}});
    ArgumentList shapes;
    shapes.Add({"input_shape_0", "input_shape_1", "input_shape_2", "input_shape_3"},
               FourEntries(data.shape.dims, 1));
    shapes.Add({"output_shape_0", "output_shape_1", "output_shape_2", "output_shape_3"},
               FourEntries(slice.shape.dims, 1));
    return LaunchSlice(tile, "stridedslice_", "StridedSlice", {"begin", "end"}, shapes);
  }
};

static const ZelkOpRegistry<StridedSlice> registry(BuiltinOperator::STRIDED_SLICE);

}  // namespace brivon::zelk::ops
