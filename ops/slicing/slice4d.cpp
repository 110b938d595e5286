// A box of a tensor, given by its begin and its size along each dimension.
#include <cstdint>

#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "ops/slicing/slice_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr int32_t kToTheEnd = -1;  // as a size

}  // namespace

class Slice4D : public SliceOperator {
 public:
  using SliceOperator::SliceOperator;
  static constexpr char kName[] = "[VLX NN] Slice4D";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (!HasSliceTensors(check, kName, {"begin", "size"})) return false;
    const std::vector<uint32_t>& shape = info.inputs[0].shape.dims;
    check.log({{"shape[<i>] = ", shape}});
    const auto begins = *ConstantValues<int32_t>(info.inputs[1], shape.size());
    const auto sizes = *ConstantValues<int32_t>(info.inputs[2], shape.size());
    for (size_t i = 0; i < shape.size(); ++i) {
      const int64_t begin = begins[i], size = sizes[i], whole = static_cast<int32_t>(shape[i]);
      if (!check.RequireQuietly(begin <= whole, kName,
                                "::IsSupported: begin can't be bigger than shape") ||
          !check.RequireQuietly(begin >= 0, kName, "::IsSupported: begin can't be negative") ||
          !check.RequireQuietly(size >= kToTheEnd, kName,
                                "::IsSupported: size can't be less than -1") ||
          !check.RequireQuietly(size == kToTheEnd || begin + size <= whole, kName,
                                "::IsSupported: begin+size can't be bigger than shape")) {
        return false;
      }
    }
    check.log({"return true!!"});
    return true;
  }

 private:
  void Prepare() override {
    log("<name>::Initialize : ", {"start", "end"});
    slice_ = op_info.inputs[0].shape;
    const auto begins = *ConstantValues<int32_t>(op_info.inputs[1], slice_.dims.size());
    const auto sizes = *ConstantValues<int32_t>(op_info.inputs[2], slice_.dims.size());
    for (size_t i = 0; i < sizes.size(); ++i) {
      slice_.dims[i] = sizes[i] == kToTheEnd ? slice_.dims[i] - begins[i] : sizes[i];
    }
  }

  bool Generate(const Tile& tile) override {
    const Tensor_V2_0& data = op_info.inputs[0];
    const Shape_V2_0& room = tile.job.outputs[0].pitch;
    tile.log({{"opinfo=", op_info},
              {"rank = ", data.shape.dims.size()},
              {"Extend dim to 4D"},
              {"dim[<i>] = ", [&] { return FourEntries(data.shape); }}});
    if (ElementCount(room) < ElementCount(slice_)) {
      return tile.Refuse("an output of ", room.DebugStr(), " has no room for a slice of ",
                         slice_.DebugStr());
    }
    ArgumentList shape;
    shape.Add({"dim_0", "dim_1", "dim_2", "dim_3"}, FourEntries(data.shape));
    return LaunchSlice(tile, "slice4D_", "Slice4D", {"begin", "size"}, shape);
  }

  Shape_V2_0 slice_;  // all of which the kernel writes, whatever the shape of the output
};

static const ZelkOpRegistry<Slice4D> registry(BuiltinOperator::SLICE);

}  // namespace brivon::zelk::ops
