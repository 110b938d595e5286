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
  void Prepare() override { input_side_ = BlockSizeOf<SpaceToDepthOptions>(op_info); }

  bool Generate(const Tile& tile) override {
    return LaunchVariant(tile, "spaceToDepth", "general");
  }
};

static const ZelkOpRegistry<SpaceToDepth> registry(BuiltinOperator::SPACE_TO_DEPTH);
static const ZelkOpRegistry<SpaceToDepth> custom_registry("SpaceToDepth");

}  // namespace brivon::zelk::ops
