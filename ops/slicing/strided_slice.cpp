// Every stride-th element of a tensor between a begin and an end along each dimension.
#include <algorithm>
#include <span>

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
    if (!HasSliceTensors(check, kName, {"begin", "end", "stride"})) return false;
    const size_t rank = info.inputs[0].shape.dims.size();
    const auto* strides = ConstantValues<int32_t>(info.inputs[3], rank);
    if (!check.OutputRank(0, rank, rank) ||
        !check.Require(std::find(strides, strides + rank, 0) == strides + rank, kName,
                       "::IsSupported: stride can't be 0")) {
      return false;
    }
    check.log({"return true!!"});
    return true;
  }

 private:
  bool Generate(const Tile& tile) override {
    const RecordExtents input = FourEntries(op_info.inputs[0].shape.dims, 1);
    const RecordExtents output = FourEntries(op_info.outputs[0].shape.dims, 1);
    tile.log({{"opinfo=", op_info},
              {"tilejob=", tile.job},
              {"Extend input_shape to 4D"},
              {"input_shape[<i>] = ", input},
              {"begin[<i>] = ", Positions(1)},
              {"end[<i>] = ", Positions(2)},
              {"stride[<i>] = ", Positions(3)}});
    return LaunchSlice(tile, "stridedslice_", "StridedSlice", {"begin", "end"},
                       {{"input_shape_0", input[0]},
                        {"input_shape_1", input[1]},
                        {"input_shape_2", input[2]},
                        {"input_shape_3", input[3]},
                        {"output_shape_0", output[0]},
                        {"output_shape_1", output[1]},
                        {"output_shape_2", output[2]},
                        {"output_shape_3", output[3]}});
  }

  std::span<const int32_t> Positions(size_t input) const {
    const size_t rank = op_info.inputs[0].shape.dims.size();
    return {ConstantValues<int32_t>(op_info.inputs[input], rank), rank};
  }
};

static const ZelkOpRegistry<StridedSlice> registry(BuiltinOperator::STRIDED_SLICE);

}  // namespace brivon::zelk::ops
