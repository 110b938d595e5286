// A box of a tensor, given by its begin and its size along each dimension.
#include <cstdint>

#include "framework/description.h"
#include "framework/extents.h"
#include "framework/registration.h"
#include "ops/slicing/slice_operator.h"

namespace brivon::zelk::ops {

class Slice4D : public SliceOperator {
 public:
  using SliceOperator::SliceOperator;
  static constexpr char kName[] = "[VLX NN] Slice4D";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (!HasSliceTensors(check, kName, {"begin", "size"})) return false;
    const std::vector<uint32_t>& shape = info.inputs[0].shape.dims;
    check.log({{"shape[<i>] = ", shape}});
    const auto* begins = ConstantValues<int32_t>(info.inputs[1], shape.size());
    const auto* sizes = ConstantValues<int32_t>(info.inputs[2], shape.size());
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
  static constexpr int32_t kToTheEnd = -1;  // as a size

  void Prepare() override {
    log("<name>::Initialize : ", {"start", "end"});
    const std::vector<uint32_t>& shape = op_info.inputs[0].shape.dims;
    const auto* begins = ConstantValues<int32_t>(op_info.inputs[1], shape.size());
    const auto* sizes = ConstantValues<int32_t>(op_info.inputs[2], shape.size());
    slice_size_ = 1;
    for (size_t i = 0; i < shape.size(); ++i) {
      slice_size_ *= static_cast<uint32_t>(
          sizes[i] == kToTheEnd ? static_cast<int32_t>(shape[i]) - begins[i] : sizes[i]);
    }
  }

  bool Generate(const Tile& tile) override {
    const std::vector<uint32_t>& shape = op_info.inputs[0].shape.dims;
    const RecordExtents dims = FourEntries(shape, 1);
    tile.log({{"opinfo=", op_info},
              {"rank = ", shape.size()},
              {"Extend dim to 4D"},
              {"dim[<i>] = ", dims}});
    const Shape_V2_0& room = tile.job.outputs[0].pitch;
    if (slice_size_ > ElementCount(room)) {
      return tile.Refuse("an output of ", room.DebugStr(), " has no room for a slice of ",
                         slice_size_, " elements");
    }
    return LaunchSlice(
        tile, "slice4D_", "Slice4D", {"begin", "size"},
        {{"dim_0", dims[0]}, {"dim_1", dims[1]}, {"dim_2", dims[2]}, {"dim_3", dims[3]}});
  }

  uint64_t slice_size_ = 0;  // in elements, all of which the kernel writes
};

static const ZelkOpRegistry<Slice4D> registry(BuiltinOperator::SLICE);

}  // namespace brivon::zelk::ops
