// What a description says about a detection, whichever of the two registrations it came through.
#pragma once

#include <cstddef>
#include <optional>

#include "framework/support_check.h"
#include "zelk/builtin_options.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

inline constexpr int32_t kMostBoxes = 2600;     // of one image
inline constexpr int32_t kMostDetections = 50;  // of one class, and in all

// Where the operands stand.
struct DetectionOperands {
  size_t scores, boxes, anchors;
  size_t detected_scores, detected_boxes, detected_classes, detection_count;
};
DetectionOperands OperandsOf(const ZelkOpInfo_V2_0& info);

struct DetectionOptions : DetectionPostprocessingOptions {
  int32_t mNumClasses = 0;  // without the background
};

// Nothing, and a reason, when one that has no default is missing.
std::optional<DetectionOptions> ReadOptions(SupportCheck& check);
// Whether the kernels can compute what the description asks for.
bool CheckDetection(SupportCheck& check);

}  // namespace brivon::zelk::ops
