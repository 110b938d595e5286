// DepthToSpace and SpaceToDepth: one operator in two directions. Only the first has kernels that
// are made for some shapes.
#pragma once

#include "framework/description.h"
#include "ops/rearrangement/pixel_blocks.h"

namespace brivon::zelk::ops {

class DepthSpaceOperator : public PixelBlockOperator {
 public:
  using PixelBlockOperator::PixelBlockOperator;

 protected:
  // 0 without options, which is no size.
  template <class Options>
  static int32_t BlockSizeOf(const ZelkOpInfo_V2_0& info) {
    const auto* options = OptionsOf<Options>(info);
    return options == nullptr ? 0 : options->mBlockSize;
  }
  static bool IsSupported(SupportCheck& check, const char* name, int32_t block_size);

  // The names of a kernel's programs begin with its own and end with the variant.
  bool LaunchVariant(const Tile& tile, const char* kernel, const char* variant) const;

 private:
  void ProposeTiles() override { ProposeTile(op_info.inputs[0].shape.dims[2]); }  // whole rows
};

}  // namespace brivon::zelk::ops
