// The channels of each pixel, spread over a square block of pixels.
#include "framework/registration.h"
#include "ops/rearrangement/depth_space.h"

namespace brivon::zelk::ops {

class DepthToSpace : public DepthSpaceOperator {
 public:
  using DepthSpaceOperator::DepthSpaceOperator;
  static constexpr char kName[] = "[VLX NN] DepthToSpace";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    return DepthSpaceOperator::IsSupported(check, kName, BlockSizeOf<DepthToSpaceOptions>(info));
  }

 private:
  // The input side stays 1, so height and width are multiplied by the block size and the channels
  // divided by its square.
  void Prepare() override { output_side_ = BlockSizeOf<DepthToSpaceOptions>(op_info); }

  bool Generate(const Tile& tile) override {
    return LaunchVariant(
        tile, "depthToSpace",
        ChooseVariant(tile.job.inputs[0].shape.dims.back(), tile.job.outputs[0].shape.dims.back()));
  }

  // Some kernels move four bytes at once.
  const char* ChooseVariant(uint32_t input_channels, uint32_t output_channels) const {
    const bool fills_words = output_side_ % 4 == 0;
    if (!kQuantised8Bit.Has(op_info.inputs[0].type)) return "general";
    // With one output channel, a pixel gives each output row as many bytes as the block has
    // columns: 4 or 8 of them fill whole words, 2 do not.
    if (output_channels == 1 && fills_words) return "uint";
    if (output_channels % 4 != 0 || input_channels > 64) return "general";
    // Side 2 with 4 output channels has 16 input channels and takes "uint"; side 3 has 36 and
    // takes "uint_mod". Side 4 with 8 has 128 and was sent to "general" above.
    return output_side_ == 2 || fills_words ? "uint" : "uint_mod";
  }
};

static const ZelkOpRegistry<DepthToSpace> registry(BuiltinOperator::DEPTH_TO_SPACE);
static const ZelkOpRegistry<DepthToSpace> custom_registry("VLX_DEPTH_TO_SPACE");

}  // namespace brivon::zelk::ops
