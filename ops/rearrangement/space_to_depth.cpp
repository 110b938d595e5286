// Square blocks of pixels, collected in the channels of one pixel each.
#include "framework/registration.h"
#include "ops/rearrangement/depth_space.h"

namespace brivon::zelk::ops {

class SpaceToDepth : public DepthSpaceOperator {
 public:
  SpaceToDepth(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : DepthSpaceOperator(info, std::move(delegate), kDesign,
                           BlockSizeOf<SpaceToDepthOptions>(info), "spaceToDepth") {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    return DepthSpaceOperator::IsSupported(info, reason, kDesign,
                                           BlockSizeOf<SpaceToDepthOptions>(info));
  }

 private:
  static constexpr Design kDesign{
      .name = "[VLX NN] SpaceToDepth", .spreads = false, .types = kTypes, .lowest_rank = 4};
};

namespace {
const ZelkOpRegistry<SpaceToDepth> space_to_depth(BuiltinOperator::SPACE_TO_DEPTH);
const ZelkOpRegistry<SpaceToDepth> custom_space_to_depth("SpaceToDepth");
}  // namespace

}  // namespace brivon::zelk::ops
