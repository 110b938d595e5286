// What DetectionPostprocess supports, and what it asks for before the first tile.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "tests/detection_descriptions.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;

TEST(DetectionPostprocessTest, ReasonsOfTheSupportCheck) {
  using Info = ZelkOpInfo_V2_0;
  using Own = DetectionPostprocessingOptions;
  const struct {
    const char* reason;
    std::function<void(Info&, Own&)> change;
  } cases[] = {
      {"", [](Info&, Own&) {}},
      {"Input number(2) is not supported!", [](Info& i, Own&) { i.inputs.pop_back(); }},
      {"Output number(3) is not supported!", [](Info& i, Own&) { i.outputs.pop_back(); }},
      {"DetectionPostprocessingOptions is missing", [](Info& i, Own&) { i.option = nullptr; }},
      {"min(detections_per_class, max_detections) is greater than kNumDetectionsPerClass",
       [](Info&, Own& o) { o.mMaxDetections = o.mDetectionsPerClass = 51; }},
      {"Input shape dimension(2) is not supported!",
       [](Info& i, Own&) { i.inputs[0].shape.dims.pop_back(); }},
      {"Input shape dimension(3) is not supported!",
       [](Info& i, Own&) { i.inputs[2].shape.dims.push_back(1); }},
      {"Output shape dimension(3) is not supported!",
       [](Info& i, Own&) { i.outputs[2].shape.dims.push_back(1); }},
      {"Input data type(Int8) is not supported!", [](Info& i, Own&) { i.inputs[1].type = Int8; }},
      {"Output data type(Int32) is not supported!",
       [](Info& i, Own&) { i.outputs[3].type = Int32; }},
      {"Output0 data type is not equal to Output1 data type",
       [](Info& i, Own&) { i.outputs[0].type = Float16; }},
      {"Output0 data type is not equal to Output3 data type",
       [](Info& i, Own&) { i.outputs[3].type = Float16; }},
      {"max_detections is less than 0", [](Info&, Own& o) { o.mMaxDetections = -1; }},
      {"max_classes_per_detection is less than 0",
       [](Info&, Own& o) { o.mMaxClassesPerDetection = -1; }},
      {"num_classes is less than 0", [](Info& i, Own&) { i.inputs[0].shape.dims[2] = 0; }},
      {"useRegularNms is not equal to true", [](Info&, Own& o) { o.mUseRegularNms = false; }},
      {"isBGInLabel is not equal to false", [](Info&, Own& o) { o.mIsBGInLabel = true; }},
      {"detections_per_class is less than 0", [](Info&, Own& o) { o.mDetectionsPerClass = -1; }},
      {"", [](Info&, Own& o) { o.mDetectionsPerClass = 0; }},
      {"Input Score H (batches) is not equal to 1",
       [](Info& i, Own&) { i.inputs[0].shape.dims[0] = 2; }},
      {"Input Score C is not equal to numClasses_with_BG",
       [](Info& i, Own&) { i.inputs[0].shape.dims[2] = 65536 + 91; }},
      {"Input Bbox H (batches) is not equal to Input Score H (batches)",
       [](Info& i, Own&) { i.inputs[1].shape.dims[0] = 2; }},
      {"Input Bbox W (boxesNum) is not equal to Input Score W (boxesNum)",
       [](Info& i, Own&) { i.inputs[1].shape.dims[1] = 1916; }},
      {"Input Bbox C (boxEncodingLength) is not equal to 4",
       [](Info& i, Own&) { i.inputs[1].shape.dims[2] = 5; }},
      {"Input Anchor C is not equal to 4", [](Info& i, Own&) { i.inputs[2].shape.dims[1] = 5; }},
      {"Input Anchor W (boxesNum) is not equal to Input Score W (boxesNum)",
       [](Info& i, Own&) { i.inputs[2].shape.dims[0] = 1916; }},
      {"Output Score W (batches) is not equal to Input Score H (batches)",
       [](Info& i, Own&) { i.outputs[0].shape.dims[0] = 2; }},
      {"Output Score C (outDetections) is not equal to maxDetections",
       [](Info& i, Own&) { i.outputs[0].shape.dims[1] = 11; }},
      {"Output Bbox H (batches) is not equal to Input Score H (batches)",
       [](Info& i, Own&) { i.outputs[1].shape.dims[0] = 2; }},
      {"Output Bbox W (outDetections) is not equal to Output Score C (outDetections)",
       [](Info& i, Own&) { i.outputs[1].shape.dims[1] = 11; }},
      {"Output shape 0(1x10) is not equal to Output shape2(1x11)",
       [](Info& i, Own&) { i.outputs[2].shape.dims[1] = 11; }},
      {"Output Num C (batches) is not equal to Input Score H (batches)",
       [](Info& i, Own&) { i.outputs[3].shape.dims[0] = 2; }},
      {"Output Bbox C is less than 4", [](Info& i, Own&) { i.outputs[1].shape.dims[2] = 3; }},
      {"", [](Info& i, Own&) { i.outputs[1].shape.dims[2] = 7; }},
      {"Input 2 has no scale", [](Info& i, Own&) { i.inputs[2].quant_params.scale.clear(); }},
  };
  for (const auto& c : cases) {
    Own options = UsualOptions();
    ZelkOpInfo_V2_0 info = DescribeDetection(options);
    c.change(info, options);
    EXPECT_EQ(Host::Refusal(info), c.reason);
  }
}

TEST(DetectionPostprocessTest, LimitsOfTheSupportCheck) {
  const std::string classes =
      "[VLX NN] DetectionPostprocess::IsSupported: unsupported numClasses: ";
  const struct {
    DetectionSizes sizes;
    std::string reason;
  } cases[] = {
      {{.classes = 12}, ""},
      {{.classes = 13}, classes + "13"},
      {{.classes = 75}, classes + "75"},
      {{.classes = 76}, ""},
      {{.classes = 91}, classes + "91"},
      {{.boxes = 2600}, ""},
      {{.boxes = 2601}, "boxesNum is greater than ALL_MAX_BBOX"},
      {{.boxes = kDynamicDimension}, "boxesNum is greater than ALL_MAX_BBOX"},
      {{.detections = 100}, ""},
  };
  for (const auto& c : cases) {
    DetectionPostprocessingOptions options = UsualOptions();
    options.mMaxDetections = static_cast<int32_t>(c.sizes.detections);
    options.mDetectionsPerClass = 50;
    EXPECT_EQ(Host::Refusal(DescribeDetection(options, c.sizes)), c.reason);
  }
}

TEST(DetectionPostprocessTest, CustomOptionsAreChecked) {
  const std::pair<const char*, const char*> cases[] = {
      {kDetectionJson, ""},
      {R"({"max_detections": 10, "num_classes": 90})", ""},
      {R"({"max_detections": 10, "num_classes": 90, "use_regular_nms": false})",
       "useRegularNms is not equal to true"},
      {R"({"max_detections": 10, "num_classes": 89})",
       "Input Score C is not equal to numClasses_with_BG"},
      {R"({"max_detections": 10})", "num_classes is missing or not an integer"},
      {R"({"max_detections": 10.5, "num_classes": 90})",
       "max_detections is missing or not an integer"},
      {R"({"max_detections)", "max_detections is missing or not an integer"},
      {nullptr, "max_detections is missing or not an integer"},
  };
  for (const auto& [json, reason] : cases) {
    EXPECT_EQ(Host::Refusal(DescribeCustomDetection(json)), reason);
  }
}

TEST(DetectionPostprocessTest, CustomOptionsMayLeaveOutTheDetectionsOfAClass) {
  const struct {
    const char* json;
    const char* memory;  // 2 bytes for each detection of 90 classes; nothing: refused
  } cases[] = {
      {R"({"max_detections": 100, "num_classes": 90})", "\nNMS_Class 1 9000\n"},
      {R"({"max_detections": 100, "num_classes": 90, "detections_per_class": 20})",
       "\nNMS_Class 1 3600\n"},
      {R"({"max_detections": 100, "num_classes": 90, "detections_per_class": 51})", nullptr},
  };
  for (const auto& c : cases) {
    const ZelkOpInfo_V2_0 info = DescribeCustomDetection(c.json, {.detections = 100});
    EXPECT_EQ(Host::Refusal(info).empty(), c.memory != nullptr) << c.json;
    if (c.memory == nullptr) continue;
    Host host;
    host.Create(info);
    EXPECT_TRUE(host.RequestInternalMemory({}));
    EXPECT_THAT(host.requests, testing::HasSubstr(c.memory));
  }
}

TEST(DetectionPostprocessTest, EachStageRequestsItsMemory) {
  DetectionPostprocessingOptions options = UsualOptions();
  options.mMaxDetections = 100;
  options.mDetectionsPerClass = 50;
  Host host;
  host.Create(DescribeDetection(options, {.detections = 100}));
  EXPECT_EQ(host.GetFusionInfo().type, 0);
  EXPECT_FALSE(host.GetFusionInfo().io_to_l1);
  EXPECT_TRUE(host.GetFusionInfo().const_to_l1);
  EXPECT_EQ(host.GetTileInfo().type, 0);
  EXPECT_TRUE(host.RequestInternalMemory({}));
  EXPECT_EQ(host.requests,
            "Local_memory_pool 4 5355\nCut_score 1 234000\nCut_anchor 1 20800\nCut_bbox 1 10400\n"
            "Cut_num 1 4\nScore_buf_l1 1 23296\nAnchor_Bbox_buf_l1 1 2048\nCLASS_anchor 1 92160\n"
            "CLASS_bbox 5 92160\nSORTED_index 1 46080\nDecoded_bbox 5 368640\nNMS_bbox 1 72000\n"
            "NMS_score 1 4500\nNMS_Class 1 9000\nSORT_NMS_score 1 4500\nSORT_NMS_index 1 9000\n"
            "SORT_NMS_score_buf 1 4500\nSORT_NMS_index_buf 1 9000\n");
}

TEST(DetectionPostprocessTest, OneDetectionLeavesRoomForTheNumberOfBoxesOfEachClass) {
  DetectionPostprocessingOptions options = UsualOptions();
  options.mMaxDetections = 1;
  Host host;
  host.Create(DescribeDetection(options, {.detections = 1}));
  EXPECT_TRUE(host.RequestInternalMemory({}));
  EXPECT_NE(host.requests.find("\nSORT_NMS_index 1 360\n"), std::string::npos) << host.requests;
}

}  // namespace
}  // namespace brivon::zelk::ops::test
