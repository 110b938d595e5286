#include "ops/detection/detection_stages.h"

#include "framework/old_launch.h"
#include "framework/option_text.h"

namespace brivon::zelk::ops {
namespace {

using Buffer = DetectionStage::Buffer;
using Program = DetectionStage::Program;

// Keeps the boxes that have a score above the threshold.
constexpr Buffer kCutBuffers[] = {
    {kCutScore, "DST_SCORE", "uchar"},        {kCutAnchor, "DST_ANCHOR", "uchar"},
    {kCutBbox, "DST_BBOX", "uchar"},          {kCutNum, "DST_NUM", "int"},
    {kInputScore, "SRC_SCORE", "uchar"},      {kInputAnchor, "SRC_ANCHOR", "uchar"},
    {kInputBbox, "SRC_BBOX", "uchar"},        {kScoreBufL1, "L1_SCORE", "uchar"},
    {kAnchorBboxBufL1, "L1_ANCHOR", "uchar"},
};
constexpr Program kCutPrograms[] = {
    {"111122211", ZELK_PROGRAM(detection_postprocess_cut_in_dram_out_l1_temp_l1_bin)},
};
constexpr DetectionStage kCut = {
    .kernel = "detection_postprocess_cut",
    .name = "Cut",
    .log_name = "cut",
    .first_options = " -lvlx_glsu_desc",
    .last_options =
        " -DALL_MAX_BBOX=2600 -DPINGPONG_SIZE=256 -DHALF_PINGPONG_SIZE=128 -no-cl-branch ",
    .buffers = kCutBuffers,
    .programs = kCutPrograms,
    .add_values =
        [](RequiredArgs& args, const DetectionValues& values) {
          args.Add("static_cast<uint16_t>(iteration_num)", values.iteration_num);
          args.Add("mScoreThreshold", values.mScoreThreshold);
          args.Add("static_cast<uint16_t>(mBoxNum)", values.mBoxNum);
          args.Add("mNumClasses_with_BG", static_cast<uint16_t>(values.mNumClasses + 1));
        },
};

// Lists them by class.
constexpr Buffer kThresholdBuffers[] = {
    {kDecodedBbox, "DST_SCORE", "uchar"}, {kClassAnchor, "DST_ANCHOR", "uchar"},
    {kClassBbox, "DST_BBOX", "uchar"},    {kSortNmsIndex, "DST_NUM", "int"},
    {kCutScore, "SRC_SCORE", "uchar"},    {kCutAnchor, "SRC_ANCHOR", "uchar"},
    {kCutBbox, "SRC_BBOX", "uchar"},      {kCutNum, "SRC_NUM", "int"},
    {kLocalMemoryPool, nullptr, nullptr},
};
constexpr Program kThresholdPrograms[] = {
    {"22211111", ZELK_PROGRAM(detection_postprocess_threshold_in_l1_out_2221_bin)},
    {"21121111", ZELK_PROGRAM(detection_postprocess_threshold_in_l1_out_2112_bin)},
    {"11111111", ZELK_PROGRAM(detection_postprocess_threshold_in_l1_out_l1_bin)},
    {"21211111", ZELK_PROGRAM(detection_postprocess_threshold_in_l1_out_2121_bin)},
};
constexpr DetectionStage kThreshold = {
    .kernel = "detection_postprocess_threshold",
    .name = "Threshold",
    .error_name = "Thresh",
    .log_name = "threshold",
    .last_options = " -DMAX_CLASS_NUM=100 -DPER_MAX_BBOX=256 -DALL_MAX_BBOX=2600",
    .buffers = kThresholdBuffers,
    .programs = kThresholdPrograms,
    .add_values =
        [](RequiredArgs& args, const DetectionValues& values) {
          args.Add("mNumClasses", values.mNumClasses);
          args.Add("mScoreThreshold", values.mScoreThreshold);
        },
};

constexpr char kSortOptions[] = " -DCOORDINATE_NUM=4 -DINDEX_TYPE=ushort -DSCORE_TYPE=uchar";

// Sorts the scores of each class.
constexpr Buffer kMergeSortBuffers[] = {
    {kCutScore, "DST_SCORE_ALL", "uchar"},    {kSortedIndex, "DST_IDX_ALL", "ushort"},
    {kCutAnchor, "TMP_SCORE_BUF", "uchar"},   {kCutBbox, "TMP_IDX_BUF", "ushort"},
    {kDecodedBbox, "SRC_SCORE_ALL", "uchar"}, {kSortNmsIndex, "SRC_BOX_NUM", "int"},
};
constexpr Program kMergeSortPrograms[] = {
    {"121122", ZELK_PROGRAM(detection_postprocess_sort_merge_classes_in_l2_out_12_temp_l1_bin)},
    {"111122", ZELK_PROGRAM(detection_postprocess_sort_merge_classes_in_l2_out_l1_temp_l1_bin)},
    {"111111", ZELK_PROGRAM(detection_postprocess_sort_merge_classes_all_l1_bin)},
    {"121121", ZELK_PROGRAM(detection_postprocess_sort_merge_classes_in_dram_out_12_temp_l1_bin)},
    {"111121", ZELK_PROGRAM(detection_postprocess_sort_merge_classes_in_12_out_l1_temp_l1_bin)},
};
constexpr DetectionStage kMergeSort = {
    .kernel = "detection_postprocess_sort_merge_classes",
    .name = "Sort",
    .empty_name = "Merge classes Sort",
    .log_name = "merge sort",
    .last_options = kSortOptions,
    .buffers = kMergeSortBuffers,
    .programs = kMergeSortPrograms,
    .add_values =
        [](RequiredArgs& args, const DetectionValues& values) {
          args.Add("mNumClasses", values.mNumClasses);
          args.Add("PER_MAX_BBOX", kBoxesPerClass);
        },
};

// Turns encodings and anchors into boxes.
constexpr Buffer kDecodeBuffers[] = {
    {kDecodedBbox, "DST_DECODED_BBOX_ALL", "float"}, {kSortedIndex, "SRC_SORT_IDX_ALL", "ushort"},
    {kClassAnchor, "SRC_CLASS_ANCHOR_ALL", "uchar"}, {kClassBbox, "SRC_CLASS_BBOX_ALL", "uchar"},
    {kSortNmsIndex, "SRC_CLASS_NUM_ALL", "int"},
};
constexpr Program kDecodePrograms[] = {
    {"22221", ZELK_PROGRAM(detection_postprocess_decode_in_2221_out_dram_bin)},
    {"11111", ZELK_PROGRAM(detection_postprocess_decode_in_l1_out_l1_bin)},
    {"22121", ZELK_PROGRAM(detection_postprocess_decode_in_2121_out_dram_bin)},
    {"21121", ZELK_PROGRAM(detection_postprocess_decode_in_1121_out_dram_bin)},
    {"22112", ZELK_PROGRAM(detection_postprocess_decode_in_2112_out_dram_bin)},
    {"21112", ZELK_PROGRAM(detection_postprocess_decode_in_1112_out_dram_bin)},
};
constexpr DetectionStage kDecode = {
    .kernel = "detection_postprocess_decode",
    .name = "Decode",
    .log_name = "decode",
    .first_options = " -DINDEX_TYPE=ushort -DPER_MAX_BBOX=256 -DOUTPUT_TYPE=float",
    .buffers = kDecodeBuffers,
    .programs = kDecodePrograms,
    .add_values =
        [](RequiredArgs& args, const DetectionValues& values) {
          args.Add("static_cast<float>(1.0f / mYScale)", 1.0f / values.mYScale);
          args.Add("static_cast<float>(1.0f / mXScale)", 1.0f / values.mXScale);
          args.Add("static_cast<float>(1.0f / mHScale)", 1.0f / values.mHScale);
          args.Add("static_cast<float>(1.0f / mWScale)", 1.0f / values.mWScale);
          args.Add("mAnchorZeroPnt", values.mAnchorZeroPnt);
          args.Add("mAnchorScale", values.mAnchorScale);
          args.Add("mBBoxZeroPnt", values.mBBoxZeroPnt);
          args.Add("mBBoxScale", values.mBBoxScale);
          args.Add("mNumClasses", values.mNumClasses);
        },
};

// Drops the boxes of a class that overlap a better one.
constexpr Buffer kNmsBuffers[] = {
    {kDecodedBbox, "IN_BBOX", "float"}, {kCutScore, "IN_SCORE", "uchar"},
    {kSortNmsIndex, "IN_NUM", "int"},   {kNmsBbox, "OUT_BBOX", "float"},
    {kNmsScore, "OUT_SCORE", "uchar"},  {kCutNum, "OUT_SORTED_NUM", "int"},
    {kNmsClass, "OUT_CLASS", "ushort"}, {kLocalMemoryPool, nullptr, nullptr},
};
constexpr Program kNmsPrograms[] = {
    {"2111111", ZELK_PROGRAM(detection_postprocess_nms_in_211_out_l1_bin)},
    {"1111111", ZELK_PROGRAM(detection_postprocess_nms_in_l1_out_l1_bin)},
    {"2122111", ZELK_PROGRAM(detection_postprocess_nms_in_212_out_2111_bin)},
    {"2121112", ZELK_PROGRAM(detection_postprocess_nms_in_212_out_1112_bin)},
    {"2112111", ZELK_PROGRAM(detection_postprocess_nms_in_211_out_2111_bin)},
};
constexpr DetectionStage kNms = {
    .kernel = "detection_postprocess_nms",
    .name = "Nms",
    .log_name = "nms",
    .last_options =
        " -DPER_MAX_BBOX=256 -DMAX_CLASS_NUM=100 -DBBOX_TYPE=float -DAREA_TYPE=float "
        "-DIOU_TYPE=float",
    .buffers = kNmsBuffers,
    .programs = kNmsPrograms,
    .add_values =
        [](RequiredArgs& args, const DetectionValues& values) {
          args.Add("mNmsIOUThreshold", values.mNmsIOUThreshold);
          args.Add("static_cast<uint16_t>(mDetectionsPerClass)",
                   static_cast<uint16_t>(values.mDetectionsPerClass));
          args.Add("mNumClasses", values.mNumClasses);
        },
};

// Sorts what is left of all classes.
constexpr Buffer kNmsSortBuffers[] = {
    {kSortNmsScore, "DST_SCORE_ALL", "uchar"},    {kSortNmsIndex, "DST_IDX_ALL", "ushort"},
    {kSortNmsScoreBuf, "TMP_SCORE_BUF", "uchar"}, {kSortNmsIndexBuf, "TMP_IDX_BUF", "ushort"},
    {kNmsScore, "SRC_SCORE_ALL", "uchar"},        {kCutNum, "SRC_BOX_NUM", "int"},
};
constexpr Program kNmsSortPrograms[] = {
    {"111111", ZELK_PROGRAM(detection_postprocess_sort_in_l1_out_l1_temp_l1_bin)},
    {"122211", ZELK_PROGRAM(detection_postprocess_sort_in_l1_out_12_temp_dram_bin)},
    {"222211", ZELK_PROGRAM(detection_postprocess_sort_in_l1_out_dram_temp_dram_bin)},
};
constexpr DetectionStage kNmsSort = {
    .kernel = "detection_postprocess_sort",
    .name = "NmsSort",
    .log_name = "nms_sort",
    .last_options = kSortOptions,
    .buffers = kNmsSortBuffers,
    .programs = kNmsSortPrograms,
    .add_values =
        [](RequiredArgs& args, const DetectionValues& values) {
          args.Add("static_cast<uint16_t>(1)", uint16_t{1});
          args.Add("mDetectionsPerClass * mNumClasses",
                   values.mDetectionsPerClass * values.mNumClasses);
        },
};

// Writes the best of them.
constexpr std::array<Buffer, 10> OutputBuffers(const char* element) {
  return {{{kOutputBbox, "DST_BBOX", element},
           {kOutputClass, "DST_CLASS", element},
           {kOutputScore, "DST_SCORE", element},
           {kOutputNum, "DST_NUM", element},
           {kSortNmsIndex, "SRC_NMS_IDX", "ushort"},
           {kSortNmsScore, "SRC_SORT_NMS_SCORE", "uchar"},
           {kNmsClass, "SRC_SORT_NMS_CLASS", "uchar"},
           {kNmsBbox, "SRC_NMS_BBOX", "float"},
           {kCutNum, "SRC_NMS_NUM", "int"},
           {kLocalMemoryPool, nullptr, nullptr}}};
}
constexpr auto kHalfOutputBuffers = OutputBuffers("half");
constexpr auto kFloatOutputBuffers = OutputBuffers("float");
constexpr Program kHalfOutputPrograms[] = {
    {"222211111", ZELK_PROGRAM(detection_postprocess_output_in_l1_out_dram_fp16_bin)},
    {"222221121", ZELK_PROGRAM(detection_postprocess_output_in_12121_out_dram_fp16_bin)},
    {"222222211", ZELK_PROGRAM(detection_postprocess_output_in_22112_out_dram_fp16_bin)},
    {"222211121", ZELK_PROGRAM(detection_postprocess_output_in_11121_out_dram_fp16_bin)},
};
constexpr Program kFloatOutputPrograms[] = {
    {"222211111", ZELK_PROGRAM(detection_postprocess_output_in_l1_out_dram_fp32_bin)},
    {"222221121", ZELK_PROGRAM(detection_postprocess_output_in_12121_out_dram_fp32_bin)},
    {"222222211", ZELK_PROGRAM(detection_postprocess_output_in_22112_out_dram_fp32_bin)},
    {"222211121", ZELK_PROGRAM(detection_postprocess_output_in_11121_out_dram_fp32_bin)},
};
constexpr DetectionStage OutputStage(const char* first_options, std::span<const Buffer> buffers,
                                     std::span<const Program> programs) {
  return {
      .kernel = "detection_postprocess_output",
      .name = "Output",
      .log_name = "output",
      .first_options = first_options,
      .last_options = " -DINDEX_TYPE=ushort -DNMS_BBOX_TYPE=float -DMAX_DETECTED_NUM=50",
      .buffers = buffers,
      .programs = programs,
      .add_values =
          [](RequiredArgs& args, const DetectionValues& values) {
            args.Add("mScoreScale", values.mScoreScale);
            args.Add("mScoreZeroPnt", values.mScoreZeroPnt);
            args.Add("mDetectionsPerClass * mNumClasses",
                     values.mDetectionsPerClass * values.mNumClasses);
            args.Add("mNumDetectedBoxes", values.mNumDetectedBoxes);
          },
  };
}
constexpr DetectionStage kHalfOutput =
    OutputStage(" -DOUTPUT_TYPE_FP16", kHalfOutputBuffers, kHalfOutputPrograms);
constexpr DetectionStage kFloatOutput =
    OutputStage(" -DOUTPUT_TYPE_FP32", kFloatOutputBuffers, kFloatOutputPrograms);

// What messages call the buffers, in their order.
constexpr std::array<const char*, kDetectionBufferCount> kArgumentNames = {
    "local_memory_pool_mid",
    "cut_score_mid",
    "cut_anchor_mid",
    "cut_bbox_mid",
    "cut_num_mid",
    "score_buf_l1_mid",
    "anchor_bbox_buf_l1_mid",
    "class_anchor_mid",
    "class_bbox_mid",
    "sorted_index_mid",
    "sorted_bbox_mid",
    "nms_bbox_mid",
    "nms_score_mid",
    "nms_class_mid",
    "sort_nms_score_mid",
    "sort_nms_index_mid",
    "sort_nms_score_buf_mid",
    "sort_nms_index_buf_mid",
    "tilejob.inputs.at(TENSOR_IN_SCORE)",
    "tilejob.inputs.at(TENSOR_IN_BBOX)",
    "tilejob.inputs.at(TENSOR_IN_ANCHOR)",
    "tilejob.outputs.at(TENSOR_OUT_SCORE)",
    "tilejob.outputs.at(TENSOR_OUT_BBOX)",
    "tilejob.outputs.at(TENSOR_OUT_CLASS)",
    "tilejob.outputs.at(TENSOR_OUT_NUM)",
};

}  // namespace

std::array<const DetectionStage*, 7> DetectionStages(TensorDataType output_type) {
  const bool is_half = output_type == TensorDataType::Float16;
  return {&kCut,
          &kThreshold,
          &kMergeSort,
          &kDecode,
          &kNms,
          &kNmsSort,
          is_half ? &kHalfOutput : &kFloatOutput};
}

std::string DetectionStage::BuildCLFlags(const DetectionMemory& memory) const {
  std::string options = " -cl-restrict-access";
  options += first_options;
  for (const Buffer& b : buffers) {
    if (b.option == nullptr) continue;
    const MemoryType kind = memory[b.buffer].kind();
    options += AddressSpaceOption(b.option, kind) + UniPointerOption(b.option, kind, b.element);
  }
  return options += last_options;
}

DeviceProgram DetectionStage::ChooseProgram(const DetectionMemory& memory) const {
  std::string placement;
  for (const Buffer& b : buffers) {
    if (b.option == nullptr) continue;
    placement += memory[b.buffer].InL1() ? '1' : memory[b.buffer].InDram() ? '2' : '0';
  }
  for (const Program& p : programs) {
    if (p.placement == placement) return p.program;
  }
  return {};
}

Placement DetectionStage::PlacementOf(const DetectionMemory& memory) const {
  Placement placement;
  for (const Buffer& b : buffers) placement.Add(memory[b.buffer]);
  return placement;
}

void DetectionStage::AddArguments(RequiredArgs& args, const DetectionMemory& memory,
                                  const DetectionValues& values) const {
  for (const Buffer& b : buffers) args.AddBuffer(kArgumentNames[b.buffer], memory[b.buffer]);
  add_values(args, values);
}

}  // namespace brivon::zelk::ops
