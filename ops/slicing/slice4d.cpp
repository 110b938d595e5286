// A box of a tensor, given by its begin and its size along each dimension.
#include <cstdint>
#include <utility>

#include "framework/description.h"
#include "framework/old_launch.h"
#include "framework/registration.h"
#include "ops/slicing/slice_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] Slice4D";
constexpr SliceKind kKind = {kName,
                             "Slice4D",
                             {ZELK_PROGRAM(slice4D_8bit_bin), ZELK_PROGRAM(slice4D_16bit_bin),
                              ZELK_PROGRAM(slice4D_32bit_bin)},
                             "dim_",
                             nullptr};
constexpr int32_t kToTheEnd = -1;  // as a size

}  // namespace

class Slice4D : public SliceOperator {
 public:
  Slice4D(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : SliceOperator(info, std::move(delegate), kKind) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
};

bool Slice4D::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!HasSliceTensors(check, info, kKind, {"begin", "size"})) return false;
  const std::vector<uint32_t>& shape = info.inputs[0].shape.dims;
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
  return true;
}

static const ZelkOpRegistry<Slice4D> registry(BuiltinOperator::SLICE);

}  // namespace brivon::zelk::ops
