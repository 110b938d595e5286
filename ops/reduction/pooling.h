// What the operators share that pool over a window: the window itself, and planning by it. Their
// arithmetic differs, as that of their kernels does.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "framework/description.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

struct WindowAxis {
  int32_t filter = 1;
  int32_t stride = 1;
  int32_t before = 0;  // how far windows reach beyond the tensor
  int32_t after = 0;
};

struct PoolingWindow {
  WindowAxis height;
  WindowAxis width;
};

// The padding of one dimension. Lists that end before it don't pad it.
std::pair<int32_t, int32_t> PaddingOf(size_t dimension,
                                      const std::vector<std::pair<int32_t, int32_t>>& pad_size);

// Rules of the support checks. A tensor names its dimensions by its rank.
bool HasPoolingDimensions(SupportCheck& check, const std::string& side, const Shape_V2_0& shape);
bool HasPoolingOptions(SupportCheck& check, const ZelkOpInfo_V2_0& info);

class Pooling : public Operator {
 public:
  using Operator::Operator;
  static constexpr bool kLogsActivationQuestion = true;
  static bool IsActivationSupported(ActivationFunctionType activation);

 protected:
  // Of the output position of an input tile that begins between two windows.
  enum class Rounding { kDown, kUp };

  static bool Fuses(ActivationFunctionType activation);

  void Prepare() override;
  void ProposeFusion() override { fusion_info.type = kWindowFusion; }
  // Proposes tiles of at most this size, from the outermost dimension on, padded with the value.
  // The host cuts along the axis.
  void ProposeWindowTiles(const std::array<int32_t, 4>& largest, int32_t axis,
                          int32_t padding_value);
  std::vector<ShapeOffset> PoolTiles(const std::vector<ShapeOffset>& inputs,
                                     Rounding rounding) const;

  const Pool2DOptions* options_ = nullptr;
  PoolingWindow window_;
};

}  // namespace brivon::zelk::ops
