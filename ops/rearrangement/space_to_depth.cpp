// Square blocks of pixels, collected in the channels of one pixel each.
#include "framework/registration.h"
#include "ops/rearrangement/depth_space.h"

namespace brivon::zelk::ops {

class SpaceToDepth : public DepthSpaceOperator {
 public:
  using DepthSpaceOperator::DepthSpaceOperator;
  static constexpr char kName[] = "[VLX NN] SpaceToDepth";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return DepthSpaceOperator::IsSupported(check, kName, BlockSizeOf<SpaceToDepthOptions>(info));
  }

 private:
  void Prepare() override {
    PrepareMove(Move::kBlocksToPixels, BlockSizeOf<SpaceToDepthOptions>(op_info));
  }

  bool Generate(const Tile& tile) override {
    return LaunchVariant(tile, "spaceToDepth", "general");
  }
};

namespace {
const ZelkOpRegistry<SpaceToDepth> space_to_depth(BuiltinOperator::SPACE_TO_DEPTH);
const ZelkOpRegistry<SpaceToDepth> custom_space_to_depth("SpaceToDepth");
}  // namespace

}  // namespace brivon::zelk::ops
