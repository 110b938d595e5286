// The scores and encoded boxes of an anchor-based detector, turned into a short list of detections.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/detection/detection_options.h"
#include "ops/detection/detection_stages.h"
#include "runtime/wait_list.h"

namespace brivon::zelk::ops {
namespace {

// The cut stage is built with -DPINGPONG_SIZE=256, and ReserveMemory sizes its two L1 buffers by
// this number, so the two have to change together.
constexpr int32_t kStagedBoxes = 256;  // that the first stage holds in L1 at a time

// Of a stage that has a program, and of one without.
constexpr KernelWords kWords{
    .reused = nullptr, .refused_launch = {"<name>::<variant>::GenKernels: addNDR failed, err: "}};
constexpr KernelWords kEmptyWords{
    .reused = nullptr,
    .no_program = "<name>::<variant>::no suitable prebuilt kernel, run empty kernel!",
    .refused_launch = {"<opname>::GenKernels() enqueue failed, err: "}};

// The lowest score that counts, as the kernels compare it.
uint8_t QuantiseThreshold(float threshold, const Tensor_V2_0& scores) {
  // Inverts the dequantisation and rounds down. With a scale of 1/256 and a zero point of 0, a
  // threshold of 0.3 becomes 76.8 and then 76.
  const float quantised =
      std::floor(threshold / FirstScale(scores) + static_cast<float>(FirstZeroPoint(scores)));
  // The value is limited before the cast, because converting a float that doesn't fit into the
  // integer type is undefined. The custom default of 1.6 gives 409 at a scale of 1/256 and ends up
  // as 255.
  return static_cast<uint8_t>(std::fmin(std::fmax(quantised, 0.0f), 255.0f));
}

DetectionValues MakeValues(const ZelkOpInfo_V2_0& info, const DetectionOptions& options) {
  const DetectionOperands at = OperandsOf(info);
  const Tensor_V2_0 &scores = info.inputs[at.scores], &boxes = info.inputs[at.boxes];
  const Tensor_V2_0& anchors = info.inputs[at.anchors];
  // The casts lose nothing, since CheckDetection admits at most 2600 boxes and 90 classes. The
  // limit per class never exceeds the total: 50 per class with 10 in all gives 10. The number of
  // boxes written is capped at 50, even if the outputs have room for 200.
  return {
      .mBoxNum = static_cast<uint16_t>(scores.shape.dims[1]),
      .mNumClasses = static_cast<uint16_t>(options.mNumClasses),
      .mDetectionsPerClass = std::min(options.mDetectionsPerClass, options.mMaxDetections),
      .mNumDetectedBoxes = std::min(options.mMaxDetections, kMostDetections),
      .mScoreThreshold = QuantiseThreshold(options.mNmsScoreThreshold, scores),
      .mNmsIOUThreshold = options.mNmsIouThreshold,
      .mYScale = options.mYScale,
      .mXScale = options.mXScale,
      .mHScale = options.mHScale,
      .mWScale = options.mWScale,
      .mScoreScale = FirstScale(scores),
      .mAnchorScale = FirstScale(anchors),
      .mBBoxScale = FirstScale(boxes),
      .mScoreZeroPnt = FirstZeroPoint(scores),
      .mAnchorZeroPnt = FirstZeroPoint(anchors),
      .mBBoxZeroPnt = FirstZeroPoint(boxes),
  };
}

// A host may say behind the size how much of the memory it uses.
uint64_t UsedSize(const MemoryObject& memory) {
  // A figure of 0 or one beyond the memory's size is ignored. Of 4096 bytes with 640 told, 640 are
  // used; with 8192 told, all 4096 are.
  const bool is_told = memory.reserved > 0 && memory.reserved <= memory.mem_size;
  return is_told ? memory.reserved : memory.mem_size;
}

// Appends the fill's event.
bool FillWithZeros(const Tile& tile, const TileTensorInfo_V2_0& output, BatchEvents& events) {
  const MappedMemory memory = tile.Map(output);
  const uint64_t size = UsedSize(memory.object());
  const WaitList wait_list(tile.target.wait_events);
  constexpr uint32_t kZero = 0;
  cl::BatchEventVLX event;
  // The pattern's length is the greatest common divisor of the size and 4, so that it fits a whole
  // number of times: 4 bytes for a size of 40, 2 for 50 and 1 for 7. The fill waits for the same
  // events as the tile itself.
  const int status = clBatchFillBufferVLXJEXT_SYS(
      tile.target.clinfo.batch(), memory.placed(), &kZero, std::gcd(size, sizeof kZero), 0, size,
      wait_list.count, wait_list.events, &event(), nullptr);
  // A missing event counts as a failure too, since the last stage has to wait for it.
  if (status != CL_SUCCESS || event() == nullptr) {
    return tile.Refuse("failed to fill an output with zeros, err: ", status);
  }
  events.push_back(std::move(event));
  return true;
}

}  // namespace

// Runs a chain of kernels that hand their results on in internal buffers. Prepare derives the
// values, ReserveMemory sizes the buffers from them, and Generate launches the stages, so the
// three depend on being called in this order.
class DetectionPostprocess : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] DetectionPostProcess";
  static constexpr char kLogName[] = "[VLX NN] DetectionPostprocess";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    return CheckDetection(check);
  }

 private:
  void Prepare() override;
  void ProposeFusion() override { KeepOutOfL1(); }
  bool MayLackSizes() const override { return true; }
  bool ReserveMemory(const std::vector<Shape_V2_0>&) override;
  const char* PositionText() const override {
    return "[VLX NN] DetectionPostProcess::<method>: [";  // spelt as in ERROR lines
  }
  bool Generate(const Tile& tile) override;

  DetectionMemory MapMemory(const Tile& tile) const;

  DetectionValues values_;
  // Indexed by DetectionBuffer. The list covers the internal buffers only; operands are mapped for
  // each tile.
  std::vector<uint64_t> handles_ = std::vector<uint64_t>(kInternalBufferCount, kNoMemoryHandle);
};

void DetectionPostprocess::Prepare() {
  std::string reason;  // there is none against a description that was admitted
  SupportCheck check(op_info, reason);
  // IsSupported is static and keeps nothing, so the options are read again here. The result is
  // used without a test because the same reading succeeded when the description was admitted.
  values_ = MakeValues(op_info, *ReadOptions(check));
  const DetectionValues& v = values_;
  log("Detection_Postprocess_",
      {{"Cut: score scale = ",
        [&] {
          return TextOf(v.mScoreScale, ", zero_point = ", v.mScoreZeroPnt,
                        ", q_threshold = ", int{v.mScoreThreshold});
        }},
       {"Decode: anchor scale = ",
        [&] { return TextOf(v.mAnchorScale, ", zero_point = ", v.mAnchorZeroPnt); }},
       {"Decode: bbox scale = ",
        [&] { return TextOf(v.mBBoxScale, ", zero_point = ", v.mBBoxZeroPnt); }}});
}

bool DetectionPostprocess::ReserveMemory(const std::vector<Shape_V2_0>&) {
  // Held in 64 bits so that the size products below are computed in 64 bits as well.
  const uint64_t classes = values_.mNumClasses;
  const uint64_t listed = kBoxesPerClass * classes;
  const uint64_t kept = static_cast<uint64_t>(values_.mDetectionsPerClass) * classes;
  // Sizes are in bytes and follow the elements: 16 for a box of four floats, 2 for an index or
  // class, 1 for a score. With 10 detections kept for each of 90 classes, 900 entries are kept,
  // and NMS_bbox takes 14400 bytes. SORT_NMS_index serves two purposes and gets the larger need:
  // with 1 detection per class, 90 classes take 180 bytes as indices but 360 as counts.
  const struct {
    DetectionBuffer buffer;
    const char* name;
    uint64_t size;
    MemoryType type;
  } requests[] = {
      {kLocalMemoryPool, "Local_memory_pool", 21 * (kBoxesPerClass - 1), kL1BufferMemory},
      {kCutScore, "Cut_score", kMostBoxes * classes, kL1Memory},
      {kCutAnchor, "Cut_anchor", kMostBoxes * 8, kL1Memory},
      {kCutBbox, "Cut_bbox", kMostBoxes * 4, kL1Memory},
      {kCutNum, "Cut_num", 4, kL1Memory},
      {kScoreBufL1, "Score_buf_l1", kStagedBoxes * (classes + 1), kL1Memory},
      {kAnchorBboxBufL1, "Anchor_Bbox_buf_l1", kStagedBoxes * 8, kL1Memory},
      {kClassAnchor, "CLASS_anchor", listed * 4, kL1Memory},
      {kClassBbox, "CLASS_bbox", listed * 4, kAnyMemory},
      {kSortedIndex, "SORTED_index", listed * 2, kL1Memory},
      {kDecodedBbox, "Decoded_bbox", listed * 16, kAnyMemory},
      {kNmsBbox, "NMS_bbox", kept * 16, kL1Memory},
      {kNmsScore, "NMS_score", kept, kL1Memory},
      {kNmsClass, "NMS_Class", kept * 2, kL1Memory},
      {kSortNmsScore, "SORT_NMS_score", kept, kL1Memory},
      // Before the last sort it holds a number of boxes for each class.
      {kSortNmsIndex, "SORT_NMS_index", std::max(kept * 2, classes * 4), kL1Memory},
      {kSortNmsScoreBuf, "SORT_NMS_score_buf", kept, kL1Memory},
      {kSortNmsIndexBuf, "SORT_NMS_index_buf", kept * 2, kL1Memory},
  };
  // Stops at the first request that fails. Handles are stored by buffer, so the order of the table
  // is free.
  return std::all_of(std::begin(requests), std::end(requests), [this](const auto& request) {
    return Reserve(handles_[request.buffer], request.name, request.size, request.type);
  });
}

DetectionMemory DetectionPostprocess::MapMemory(const Tile& tile) const {
  DetectionMemory memory;
  // The internal buffers come first in DetectionBuffer, so their handles share its indices. The
  // operands fill the entries behind them.
  for (size_t i = 0; i < handles_.size(); ++i) memory[i] = tile.Map(handles_[i]);
  const auto input = [&](size_t i) {
    return tile.MapAtOffset(tile.job.inputs[i], op_info.inputs[i].type);
  };
  const auto output = [&](size_t i) {
    return tile.MapAtOffset(tile.job.outputs[i], op_info.outputs[i].type);
  };
  const DetectionOperands at = OperandsOf(op_info);
  memory[kInputScore] = input(at.scores);
  memory[kInputBbox] = input(at.boxes);
  memory[kInputAnchor] = input(at.anchors);
  memory[kOutputScore] = output(at.detected_scores);
  memory[kOutputBbox] = output(at.detected_boxes);
  memory[kOutputClass] = output(at.detected_classes);
  memory[kOutputNum] = output(at.detection_count);
  return memory;
}

bool DetectionPostprocess::Generate(const Tile& tile) {
  // The kernels are told how many boxes and detections there are, but nothing about the tile.
  if (!HasWholeOperands(tile) || !IsReserved(handles_[kLocalMemoryPool])) return false;
  const WorkSize work = AllComputeUnits(tile.device());
  const size_t work_items = work.global[0];
  // The number of work items is the divisor below, so zero has to be caught here.
  if (work_items == 0) return tile.Refuse("the device reports no work-group size");
  DetectionValues values = values_;
  // Rounds up, so that the last, partly filled round is counted: 1917 boxes on 512 work items take
  // (1917 + 511) / 512 = 4 rounds. It is set in a copy, which leaves the prepared values as they
  // were.
  values.iteration_num = static_cast<uint16_t>((values.mBoxNum + work_items - 1) / work_items);

  // Zeros go into the boxes, classes and scores, so that entries for which there is no detection
  // have a defined value. The fills don't wait for any stage, and their events are kept until the
  // last launch.
  BatchEvents fills;
  const DetectionOperands at = OperandsOf(op_info);
  for (size_t i : {at.detected_boxes, at.detected_classes, at.detected_scores}) {
    if (!FillWithZeros(tile, tile.job.outputs[i], fills)) return false;
  }

  const DetectionMemory memory = MapMemory(tile);
  BatchEvents waits = tile.target.CopyWaits();
  // The type of the first output stands for all four, which CheckDetection requires to be the
  // same.
  const auto stages = DetectionStages(op_info.outputs[0].type);
  for (const DetectionStage* stage : stages) {
    tile.log("", {{"GetZelkOpInfo() = ", op_info},
                  {stage->options_name, [&] { return stage->BuildCLFlags(memory); }}});
    const JoinedText program = stage->ProgramFor(memory);
    // A stage without a program for the present placement is still launched, under its own words
    // and name, so that the tile gets an event to wait for.
    const bool is_empty = !FindProgram(program);
    // Nothing can follow a stage that wasn't computed.
    const bool is_last = is_empty || stage == stages.back();
    // Only the launch that ends the chain waits for the fills, because the output stage writes to
    // the same memory and must not be overwritten by zeros. The earlier stages touch internal
    // buffers and can start without them.
    if (is_last) waits.insert(waits.end(), fills.begin(), fills.end());
    BatchEvents launched;
    // The last launch reports its events to the tile's target, so whoever waits there waits for
    // the whole chain. The events of the others stay local and become the next stage's waits.
    if (!tile.With(waits, is_last ? *tile.target.events : launched)
             .Launch({.program = program,
                      .kernel = stage->kernel,
                      .arguments = stage->Arguments(memory, values),
                      .work = work,
                      .name = tile.JobName(is_empty ? stage->empty_name : stage->name),
                      .words = is_empty ? &kEmptyWords : &kWords,
                      .variant = is_empty ? stage->short_name : stage->name})) {
      return false;
    }
    if (is_last) break;
    waits = std::move(launched);
  }
  return true;
}

// Descriptions that come by the custom name have another operand order and textual options;
// OperandsOf and ReadOptions tell the two apart by opcode.
static const ZelkOpRegistry<DetectionPostprocess> registry(OwnOperator::DETECTION_POSTPROCESS);
static const ZelkOpRegistry<DetectionPostprocess> custom_registry("TFLite_Detection_PostProcess");

}  // namespace brivon::zelk::ops
