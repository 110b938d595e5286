// Every stride-th element of a tensor between a begin and an end along each dimension.
#include <algorithm>
#include <utility>

#include "framework/description.h"
#include "framework/old_launch.h"
#include "framework/registration.h"
#include "ops/slicing/slice_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] StridedSlice";
constexpr SliceKind kKind = {
    kName,
    "StridedSlice",
    {ZELK_PROGRAM(stridedslice_8bit_bin), ZELK_PROGRAM(stridedslice_16bit_bin),
     ZELK_PROGRAM(stridedslice_32bit_bin)},
    "input_shape_",
    "output_shape_"};

}  // namespace

class StridedSlice : public SliceOperator {
 public:
  StridedSlice(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : SliceOperator(info, std::move(delegate), kKind) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
};

bool StridedSlice::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!HasSliceTensors(check, info, kKind, {"begin", "end", "stride"})) return false;
  const size_t rank = info.inputs[0].shape.dims.size();
  const auto* strides = ConstantValues<int32_t>(info.inputs[3], rank);
  return check.OutputRank(0, rank, rank) &&
         check.Require(std::find(strides, strides + rank, 0) == strides + rank, kName,
                       "::IsSupported: stride can't be 0");
}

static const ZelkOpRegistry<StridedSlice> registry(BuiltinOperator::STRIDED_SLICE);

}  // namespace brivon::zelk::ops
