// The channels of each pixel, spread over a square block of pixels.
#include "framework/extents.h"
#include "framework/registration.h"
#include "ops/rearrangement/depth_space.h"

namespace brivon::zelk::ops {

class DepthToSpace : public DepthSpaceOperator {
 public:
  DepthToSpace(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : DepthSpaceOperator(info, std::move(delegate), kDesign,
                           BlockSizeOf<DepthToSpaceOptions>(info), "depthToSpace") {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    return DepthSpaceOperator::IsSupported(info, reason, kDesign,
                                           BlockSizeOf<DepthToSpaceOptions>(info));
  }

 private:
  static constexpr Design kDesign{
      .name = "[VLX NN] DepthToSpace", .spreads = true, .types = kTypes, .lowest_rank = 4};

  const char* ChooseVariant(const RecordExtents& input, const RecordExtents& output) const override;
};

// Some kernels move four bytes at once.
const char* DepthToSpace::ChooseVariant(const RecordExtents& input,
                                        const RecordExtents& output) const {
  const uint32_t input_channels = input[3], output_channels = output[3];
  const bool fills_words = block_size_ % 4 == 0;
  if (!kQuantised8Bit.Has(op_info.inputs[0].type)) return "general";
  if (output_channels == 1 && fills_words) return "uint";
  if (output_channels % 4 != 0 || input_channels > 64) return "general";
  return block_size_ == 2 || fills_words ? "uint" : "uint_mod";
}

namespace {
const ZelkOpRegistry<DepthToSpace> depth_to_space(BuiltinOperator::DEPTH_TO_SPACE);
const ZelkOpRegistry<DepthToSpace> custom_depth_to_space("VLX_DEPTH_TO_SPACE");
}  // namespace

}  // namespace brivon::zelk::ops
