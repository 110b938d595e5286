/*
 * Describes the kernels of a detection as tables, and derives from each table the build options,
 * the program name and the argument list. A stage reads what earlier ones wrote, so the stages
 * only work in the order in which DetectionStages returns them. Several internal buffers are used
 * again for something else once their first content has been read, so moving a stage or changing
 * its buffers can destroy data that another still needs. The order of a buffer table carries
 * meaning too: it fixes the order of the kernel's arguments and of the digits that stand for the
 * placement.
 */
#include "ops/detection/detection_stages.h"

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
// A placement has one digit for each buffer with an option name, in table order: 1 for L1, 2 for
// DRAM and 0 for neither. Here the four results are in L1, the three inputs in DRAM and the two
// staging buffers in L1.
constexpr Program kCutPrograms[] = {
    {"111122211", "in_dram_out_l1_temp_l1"},
};
// The sizes in the options repeat constants from elsewhere: 2600 is kMostBoxes and 256 is
// kStagedBoxes. They are plain text, so nothing ties them together when one changes.
constexpr DetectionStage kCut = {
    .kernel = "detection_postprocess_cut",
    .name = "Cut",
    .options_name = "cut clFlags = ",
    .first_options = " -lvlx_glsu_desc",
    .last_options =
        " -DALL_MAX_BBOX=2600 -DPINGPONG_SIZE=256 -DHALF_PINGPONG_SIZE=128 -no-cl-branch ",
    .buffers = kCutBuffers,
    .programs = kCutPrograms,
    .add_values =
        [](const DetectionValues& values, ArgumentList& arguments) {
          arguments.Add("static_cast<uint16_t>(iteration_num)", values.iteration_num);
          arguments.Add("mScoreThreshold", values.mScoreThreshold);
          arguments.Add("static_cast<uint16_t>(mBoxNum)", values.mBoxNum);
          // The input scores still have a column for the background, so 90 classes are passed as
          // 91. The later stages get the number without it.
          arguments.Add("mNumClasses_with_BG", static_cast<uint16_t>(values.mNumClasses + 1));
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
// Eight digits for nine buffers, because the memory pool has no option name. The first four are
// the results, so 2112 means that the scores and the counts are in DRAM.
constexpr Program kThresholdPrograms[] = {
    {"22211111", "in_l1_out_2221"},
    {"21121111", "in_l1_out_2112"},
    {"11111111", "in_l1_out_l1"},
    {"21211111", "in_l1_out_2121"},
};
// The scores listed here go into the memory that later holds the decoded boxes. That works because
// the merge sort reads them before the decoding overwrites them.
constexpr DetectionStage kThreshold = {
    .kernel = "detection_postprocess_threshold",
    .name = "Threshold",
    .short_name = "Thresh",
    .options_name = "threshold clFlags = ",
    .last_options = " -DMAX_CLASS_NUM=100 -DPER_MAX_BBOX=256 -DALL_MAX_BBOX=2600",
    .buffers = kThresholdBuffers,
    .programs = kThresholdPrograms,
    .add_values =
        [](const DetectionValues& values, ArgumentList& arguments) {
          arguments.Add("mNumClasses", values.mNumClasses);
          // The same threshold is needed a second time: the cut keeps a box if one class is above
          // it, while this stage decides for each class.
          arguments.Add("mScoreThreshold", values.mScoreThreshold);
        },
};

// Both sorts share these options. Indices of 16 bits are enough, as at most 50 detections for each
// of 90 classes, 4500 in all, are kept.
constexpr char kSortOptions[] = " -DCOORDINATE_NUM=4 -DINDEX_TYPE=ushort -DSCORE_TYPE=uchar";

// Sorts the scores of each class.
constexpr Buffer kMergeSortBuffers[] = {
    {kCutScore, "DST_SCORE_ALL", "uchar"},    {kSortedIndex, "DST_IDX_ALL", "ushort"},
    {kCutAnchor, "TMP_SCORE_BUF", "uchar"},   {kCutBbox, "TMP_IDX_BUF", "ushort"},
    {kDecodedBbox, "SRC_SCORE_ALL", "uchar"}, {kSortNmsIndex, "SRC_BOX_NUM", "int"},
};
// The sorted scores return to the buffer of the cut scores, and the cut anchors and boxes serve as
// scratch space, since the threshold stage has finished with all three. The texts on the right are
// parts of program names and have to be spelt as the programs are.
constexpr Program kMergeSortPrograms[] = {
    {"121122", "in_l2_out_12_temp_l1"},   {"111122", "in_l2_out_l1_temp_l1"}, {"111111", "all_l1"},
    {"121121", "in_dram_out_12_temp_l1"}, {"111121", "in_12_out_l1_temp_l1"},
};
// The one stage with a separate name for the case that no program is found.
constexpr DetectionStage kMergeSort = {
    .kernel = "detection_postprocess_sort_merge_classes",
    .name = "Sort",
    .empty_name = "Merge classes Sort",
    .options_name = "merge sort clFlags = ",
    .last_options = kSortOptions,
    .buffers = kMergeSortBuffers,
    .programs = kMergeSortPrograms,
    .add_values =
        [](const DetectionValues& values, ArgumentList& arguments) {
          arguments.Add("mNumClasses", values.mNumClasses);
          // Passed as an argument because kSortOptions doesn't define it, unlike the options of
          // the stages before and after.
          arguments.Add("PER_MAX_BBOX", kBoxesPerClass);
        },
};

// Turns encodings and anchors into boxes.
constexpr Buffer kDecodeBuffers[] = {
    {kDecodedBbox, "DST_DECODED_BBOX_ALL", "float"}, {kSortedIndex, "SRC_SORT_IDX_ALL", "ushort"},
    {kClassAnchor, "SRC_CLASS_ANCHOR_ALL", "uchar"}, {kClassBbox, "SRC_CLASS_BBOX_ALL", "uchar"},
    {kSortNmsIndex, "SRC_CLASS_NUM_ALL", "int"},
};
// The first digit is the result, the other four are the sources. In 22112, the boxes, the sorted
// indices and the counts are in DRAM, and the anchors and encodings in L1.
constexpr Program kDecodePrograms[] = {
    {"22221", "in_2221_out_dram"}, {"11111", "in_l1_out_l1"},     {"22121", "in_2121_out_dram"},
    {"21121", "in_1121_out_dram"}, {"22112", "in_2112_out_dram"}, {"21112", "in_1112_out_dram"},
};
constexpr DetectionStage kDecode = {
    .kernel = "detection_postprocess_decode",
    .name = "Decode",
    .options_name = "decode clFlags = ",
    .first_options = " -DINDEX_TYPE=ushort -DPER_MAX_BBOX=256 -DOUTPUT_TYPE=float",
    .buffers = kDecodeBuffers,
    .programs = kDecodePrograms,
    .add_values =
        [](const DetectionValues& values, ArgumentList& arguments) {
          // The kernel gets reciprocals: a scale of 10 is passed as 0.1. The order is y, x, h, w.
          arguments.Add("static_cast<float>(1.0f / mYScale)", 1.0f / values.mYScale);
          arguments.Add("static_cast<float>(1.0f / mXScale)", 1.0f / values.mXScale);
          arguments.Add("static_cast<float>(1.0f / mHScale)", 1.0f / values.mHScale);
          arguments.Add("static_cast<float>(1.0f / mWScale)", 1.0f / values.mWScale);
          arguments.Add("mAnchorZeroPnt", values.mAnchorZeroPnt);
          arguments.Add("mAnchorScale", values.mAnchorScale);
          arguments.Add("mBBoxZeroPnt", values.mBBoxZeroPnt);
          arguments.Add("mBBoxScale", values.mBBoxScale);
          arguments.Add("mNumClasses", values.mNumClasses);
        },
};

// Drops the boxes of a class that overlap a better one.
constexpr Buffer kNmsBuffers[] = {
    {kDecodedBbox, "IN_BBOX", "float"}, {kCutScore, "IN_SCORE", "uchar"},
    {kSortNmsIndex, "IN_NUM", "int"},   {kNmsBbox, "OUT_BBOX", "float"},
    {kNmsScore, "OUT_SCORE", "uchar"},  {kCutNum, "OUT_SORTED_NUM", "int"},
    {kNmsClass, "OUT_CLASS", "ushort"}, {kLocalMemoryPool, nullptr, nullptr},
};
// Three sources come first, then four results, and the pool has no digit. In 2122111, the decoded
// boxes, the counts and the boxes kept are in DRAM.
constexpr Program kNmsPrograms[] = {
    {"2111111", "in_211_out_l1"},   {"1111111", "in_l1_out_l1"},    {"2122111", "in_212_out_2111"},
    {"2121112", "in_212_out_1112"}, {"2112111", "in_211_out_2111"},
};
// The scores come from the cut buffer, where the merge sort left them in order. The number of
// boxes kept goes into the buffer that held the cut's count, which both later stages read as the
// new number.
constexpr DetectionStage kNms = {
    .kernel = "detection_postprocess_nms",
    .name = "Nms",
    .options_name = "nms clFlags = ",
    .last_options =
        " -DPER_MAX_BBOX=256 -DMAX_CLASS_NUM=100 -DBBOX_TYPE=float -DAREA_TYPE=float "
        "-DIOU_TYPE=float",
    .buffers = kNmsBuffers,
    .programs = kNmsPrograms,
    .add_values =
        [](const DetectionValues& values, ArgumentList& arguments) {
          arguments.Add("mNmsIOUThreshold", values.mNmsIOUThreshold);
          // The cast keeps the value, since CheckDetection limits it to 50.
          arguments.Add("static_cast<uint16_t>(mDetectionsPerClass)",
                        static_cast<uint16_t>(values.mDetectionsPerClass));
          arguments.Add("mNumClasses", values.mNumClasses);
        },
};

// Sorts what is left of all classes.
constexpr Buffer kNmsSortBuffers[] = {
    {kSortNmsScore, "DST_SCORE_ALL", "uchar"},    {kSortNmsIndex, "DST_IDX_ALL", "ushort"},
    {kSortNmsScoreBuf, "TMP_SCORE_BUF", "uchar"}, {kSortNmsIndexBuf, "TMP_IDX_BUF", "ushort"},
    {kNmsScore, "SRC_SCORE_ALL", "uchar"},        {kCutNum, "SRC_BOX_NUM", "int"},
};
// In 122211, only the sorted scores and the two sources are in L1; the indices and both scratch
// buffers are in DRAM.
constexpr Program kNmsSortPrograms[] = {
    {"111111", "in_l1_out_l1_temp_l1"},
    {"122211", "in_l1_out_12_temp_dram"},
    {"222211", "in_l1_out_dram_temp_dram"},
};
constexpr DetectionStage kNmsSort = {
    .kernel = "detection_postprocess_sort",
    .name = "NmsSort",
    .options_name = "nms_sort clFlags = ",
    .last_options = kSortOptions,
    .buffers = kNmsSortBuffers,
    .programs = kNmsSortPrograms,
    .add_values =
        [](const DetectionValues& values, ArgumentList& arguments) {
          // The merge sort gets the number of classes and the room for each. Here everything left
          // is one list, so the pair is 1 and the total, for instance 10 * 90 = 900.
          arguments.Add("static_cast<uint16_t>(1)", uint16_t{1});
          arguments.Add("mDetectionsPerClass * mNumClasses",
                        values.mDetectionsPerClass * values.mNumClasses);
        },
};

// Writes the best of them.
constexpr std::array<Buffer, 10> OutputBuffers(const char* element) {
  // Only the four outputs change their element type with the description; the internal buffers are
  // the same for both.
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
// OutputStage takes a span, so the tables have to be named objects that outlive the stages.
constexpr auto kHalfOutputBuffers = OutputBuffers("half");
constexpr auto kFloatOutputBuffers = OutputBuffers("float");
// All rows begin with 2222: there are programs only for outputs in DRAM. The other five digits are
// the sources, so 11121 has just the boxes there.
constexpr Program kOutputPrograms[] = {
    {"222211111", "in_l1_out_dram"},
    {"222221121", "in_12121_out_dram"},
    {"222222211", "in_22112_out_dram"},
    {"222211121", "in_11121_out_dram"},
};
constexpr DetectionStage OutputStage(const char* type, const char* first_options,
                                     std::span<const Buffer> buffers) {
  // The type ends up in the program name behind the placement, which gives names such as
  // detection_postprocess_output_in_l1_out_dram_fp16_bin.
  return {
      .kernel = "detection_postprocess_output",
      .name = "Output",
      .options_name = "output clFlags = ",
      .first_options = first_options,
      .last_options = " -DINDEX_TYPE=ushort -DNMS_BBOX_TYPE=float -DMAX_DETECTED_NUM=50",
      .buffers = buffers,
      .programs = kOutputPrograms,
      .program_type = type,
      .add_values =
          [](const DetectionValues& values, ArgumentList& arguments) {
            // Scores stay quantised through all the earlier stages and become floating-point
            // numbers only here, which takes their scale and zero point.
            arguments.Add("mScoreScale", values.mScoreScale);
            arguments.Add("mScoreZeroPnt", values.mScoreZeroPnt);
            arguments.Add("mDetectionsPerClass * mNumClasses",
                          values.mDetectionsPerClass * values.mNumClasses);
            // At most 50, which agrees with MAX_DETECTED_NUM in the options.
            arguments.Add("mNumDetectedBoxes", values.mNumDetectedBoxes);
          },
  };
}
constexpr DetectionStage kHalfOutput =
    OutputStage("_fp16", " -DOUTPUT_TYPE_FP16", kHalfOutputBuffers);
constexpr DetectionStage kFloatOutput =
    OutputStage("_fp32", " -DOUTPUT_TYPE_FP32", kFloatOutputBuffers);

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

// Only the last stage depends on the output type. Everything but Float16 takes the fp32 program.
// The pointers refer to constants of this namespace and stay valid.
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
    // The pool is passed as an argument but has no options, and ProgramFor leaves it out of the
    // placement too.
    if (b.option == nullptr) continue;
    const MemoryType kind = memory[b.buffer].kind();
    options += AddressSpaceOption(b.option, kind) + UniPointerOption(b.option, kind, b.element);
  }
  return options += last_options;
}

JoinedText DetectionStage::ProgramFor(const DetectionMemory& memory) const {
  JoinedText placement{};
  for (const Buffer& b : buffers) {
    if (b.option == nullptr) continue;
    // The digits have to follow the table's order, or they match none of the rows.
    placement.Add(memory[b.buffer].InL1() ? "1" : memory[b.buffer].InDram() ? "2" : "0");
  }
  std::string_view places = placement;
  // A matching row replaces the digits by its text. Without a match the digits stay in the name,
  // as in detection_postprocess_cut_222222222_bin, and Generate treats the stage as empty if there
  // is no such program.
  for (const Program& p : programs) {
    if (p.placement == places) places = p.places;
  }
  return {kernel, "_", places, program_type, "_bin"};
}

ArgumentList DetectionStage::Arguments(const DetectionMemory& memory,
                                       const DetectionValues& values) const {
  ArgumentList arguments;
  // Every buffer is bound here, the pool included. Buffers come before values, and both orders
  // have to agree with the kernel's parameters.
  for (const Buffer& b : buffers) {
    arguments.Add(kArgumentNames[b.buffer], memory[b.buffer].general());
  }
  add_values(values, arguments);
  return arguments;
}

}  // namespace brivon::zelk::ops
