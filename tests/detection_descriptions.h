// Descriptions of a detection for both registrations: DETECTION_POSTPROCESS and the custom operator
// "TFLite_Detection_PostProcess". Unless a test changes them, they ask for the same.
#pragma once

#include "tests/host.h"

namespace brivon::zelk::ops::test {

struct DetectionSizes {
  uint32_t boxes = 1917;
  uint32_t classes = 90;  // without the background
  uint32_t detections = 10;
};

inline constexpr char kDetectionJson[] =
    R"({"max_detections": 10, "max_classes_per_detection": 1, "num_classes": 90,
        "nms_score_threshold": 0.5, "nms_iou_threshold": 0.75,
        "y_scale": 8, "x_scale": 4, "h_scale": 2.0, "w_scale": 0.5})";

inline DetectionPostprocessingOptions UsualOptions() {
  DetectionPostprocessingOptions options;
  options.mMaxDetections = 10;
  options.mDetectionsPerClass = 100;
  options.mNmsScoreThreshold = 0.5f;
  options.mNmsIouThreshold = 0.75f;
  options.mYScale = 8;
  options.mXScale = 4;
  options.mHScale = 2;
  options.mWScale = 0.5f;
  return options;
}

// The options have to outlive the operator.
inline ZelkOpInfo_V2_0 DescribeDetection(DetectionPostprocessingOptions& options,
                                         const DetectionSizes& n = {},
                                         TensorDataType type = TensorDataType::Float32) {
  const Tensor_V2_0 list = MakeTensor(type, {1, n.detections});
  return Describe(DETECTION_POSTPROCESS,
                  {MakeTensor(TensorDataType::UInt8, {1, n.boxes, n.classes + 1}, 1.0f / 256, 0),
                   MakeTensor(TensorDataType::UInt8, {1, n.boxes, 4}, 0.5f, 128),
                   MakeTensor(TensorDataType::UInt8, {n.boxes, 4}, 0.25f, 3)},
                  {list, MakeTensor(type, {1, n.detections, 4}), list, MakeTensor(type, {1})},
                  &options);
}

// The custom operator has boxes first, and the scores it writes third.
inline ZelkOpInfo_V2_0 DescribeCustomDetection(const char* json = kDetectionJson,
                                               const DetectionSizes& n = {},
                                               TensorDataType type = TensorDataType::Float32) {
  DetectionPostprocessingOptions unused;
  const ZelkOpInfo_V2_0 own = DescribeDetection(unused, n, type);
  return DescribeCustom("TFLite_Detection_PostProcess",
                        {own.inputs[1], own.inputs[0], own.inputs[2]},
                        {own.outputs[1], own.outputs[2], own.outputs[0], own.outputs[3]}, json);
}

}  // namespace brivon::zelk::ops::test
