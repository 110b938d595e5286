// DepthToSpace and SpaceToDepth: one operator in two directions. Only the first has kernels that
// are made for some shapes.
#pragma once

#include <string>
#include <utility>

#include "framework/description.h"
#include "framework/extents.h"
#include "framework/old_launch.h"
#include "ops/rearrangement/pixel_blocks.h"

namespace brivon::zelk::ops {

class DepthSpaceOperator : public PixelBlockOperator {
 public:
  TileInfo_V2_0& GetTileInfo() override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 protected:
  static constexpr TypeSet kTypes{TensorDataType::Int8, TensorDataType::UInt8,
                                  TensorDataType::Float16, TensorDataType::Float32};

  // The names of the kernel's programs begin with its own.
  DepthSpaceOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const Design& design,
                     int32_t block_size, const char* kernel)
      : PixelBlockOperator(info, std::move(delegate), design, block_size),
        kernel_(kernel),
        refused_launch_(std::string(design.name) + "::GenKernels: addNDR failed") {}

  // 0 without options, which is no size.
  template <class Options>
  static int32_t BlockSizeOf(const ZelkOpInfo_V2_0& info) {
    const auto* options = OptionsOf<Options>(info);
    return options == nullptr ? 0 : options->mBlockSize;
  }
  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason, const Design& design,
                          int32_t block_size);

  // What a program is made for, as its name says it.
  virtual const char* ChooseVariant(const RecordExtents& /*input*/,
                                    const RecordExtents& /*output*/) const {
    return "general";
  }

 private:
  const std::string kernel_;
  const std::string refused_launch_;
  OldKernelCache kernels_;
};

}  // namespace brivon::zelk::ops
