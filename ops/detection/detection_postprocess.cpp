// The scores and encoded boxes of an anchor-based detector, turned into a short list of detections.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "framework/data_type.h"
#include "framework/old_launch.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "ops/detection/detection_options.h"
#include "ops/detection/detection_stages.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] DetectionPostProcess";
constexpr int32_t kStagedBoxes = 256;  // that the first stage holds in L1 at a time

// The lowest score that counts, as the kernels compare it.
uint8_t QuantiseThreshold(float threshold, const Tensor_V2_0& scores) {
  const float quantised =
      std::floor(threshold / FirstScale(scores) + static_cast<float>(FirstZeroPoint(scores)));
  return static_cast<uint8_t>(std::fmin(std::fmax(quantised, 0.0f), 255.0f));
}

DetectionValues MakeValues(const ZelkOpInfo_V2_0& info, const DetectionOptions& options) {
  const DetectionOperands at = OperandsOf(info);
  const Tensor_V2_0 &scores = info.inputs[at.scores], &boxes = info.inputs[at.boxes];
  const Tensor_V2_0& anchors = info.inputs[at.anchors];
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

void LogQuantisation(const DetectionValues& values) {
  ZELK_LOG(DEBUG) << "Detection_Postprocess_Cut: score scale = " << values.mScoreScale
                  << ", zero_point = " << values.mScoreZeroPnt
                  << ", q_threshold = " << int{values.mScoreThreshold};
  ZELK_LOG(DEBUG) << "Detection_Postprocess_Decode: anchor scale = " << values.mAnchorScale
                  << ", zero_point = " << values.mAnchorZeroPnt;
  ZELK_LOG(DEBUG) << "Detection_Postprocess_Decode: bbox scale = " << values.mBBoxScale
                  << ", zero_point = " << values.mBBoxZeroPnt;
}

// A host may say behind the size how much of the memory it uses.
uint64_t UsedSize(const MemoryObject& memory) {
  const bool is_told = memory.reserved > 0 && memory.reserved <= memory.mem_size;
  return is_told ? memory.reserved : memory.mem_size;
}

}  // namespace

class DetectionPostprocess : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* wait_events, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  // With an ERROR line if not.
  bool IsInitialized() const;
  // Appends the fill's event.
  bool FillWithZeros(const TileTensorInfo_V2_0& output, const OpenCLInfo_V2_0& clinfo,
                     const BatchEvents& wait_events, BatchEvents& events) const;
  DetectionMemory MapMemory(const TileJob_V2_0& job) const;

  std::optional<DetectionValues> values_;
  std::vector<uint64_t> handles_ = std::vector<uint64_t>(kInternalBufferCount, kNoMemoryHandle);
  OldKernelCache kernels_;
};

bool DetectionPostprocess::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << "[VLX NN] DetectionPostprocess::IsSupported: opinfo=" << info;
  DetectionOptions options;
  return CheckDetection(info, options, reason);
}

void DetectionPostprocess::Initialize() {
  ZELK_LOG(DEBUG) << "[VLX NN] DetectionPostprocess::Initialize: opinfo=" << op_info;
  DetectionOptions options;
  std::string reason;
  if (!CheckDetection(op_info, options, reason)) {
    ZELK_LOG(ERROR) << kName << "::Initialize: " << reason;
    return;
  }
  values_ = MakeValues(op_info, options);
  LogQuantisation(*values_);
}

FusionInfo_V2_0& DetectionPostprocess::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  fusion_info.io_to_l1 = false;
  return fusion_info;
}

TileInfo_V2_0& DetectionPostprocess::GetTileInfo() {
  tile_info.type = kPlainTiles;
  return tile_info;
}

bool DetectionPostprocess::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  if (!IsInitialized()) return false;
  const int32_t classes = values_->mNumClasses;
  const int32_t listed = kBoxesPerClass * classes;
  const int32_t kept = values_->mDetectionsPerClass * classes;
  const struct {
    DetectionBuffer buffer;
    const char* name;
    int32_t size;
    MemoryType type;
  } requests[] = {
      {kLocalMemoryPool, "Local_memory_pool", 21 * (kBoxesPerClass - 1), 4},
      {kCutScore, "Cut_score", kMostBoxes * classes, kL1Memory},
      {kCutAnchor, "Cut_anchor", kMostBoxes * 8, kL1Memory},
      {kCutBbox, "Cut_bbox", kMostBoxes * 4, kL1Memory},
      {kCutNum, "Cut_num", 4, kL1Memory},
      {kScoreBufL1, "Score_buf_l1", kStagedBoxes * (classes + 1), kL1Memory},
      {kAnchorBboxBufL1, "Anchor_Bbox_buf_l1", kStagedBoxes * 8, kL1Memory},
      {kClassAnchor, "CLASS_anchor", listed * 4, kL1Memory},
      {kClassBbox, "CLASS_bbox", listed * 4, 5},
      {kSortedIndex, "SORTED_index", listed * 2, kL1Memory},
      {kDecodedBbox, "Decoded_bbox", listed * 16, 5},
      {kNmsBbox, "NMS_bbox", kept * 16, kL1Memory},
      {kNmsScore, "NMS_score", kept, kL1Memory},
      {kNmsClass, "NMS_Class", kept * 2, kL1Memory},
      {kSortNmsScore, "SORT_NMS_score", kept, kL1Memory},
      // Before the last sort it holds a number of boxes for each class.
      {kSortNmsIndex, "SORT_NMS_index", std::max(kept * 2, classes * 4), kL1Memory},
      {kSortNmsScoreBuf, "SORT_NMS_score_buf", kept, kL1Memory},
      {kSortNmsIndexBuf, "SORT_NMS_index_buf", kept * 2, kL1Memory},
  };
  for (const auto& request : requests) {
    handles_[request.buffer] = RequestMemory(request.size, request.type, 0, true, request.name);
  }
  return true;
}

bool DetectionPostprocess::IsInitialized() const {
  if (!values_)
    ZELK_LOG(ERROR) << kName << ": the kernels can't compute what the operator was created for";
  return values_.has_value();
}

bool DetectionPostprocess::FillWithZeros(const TileTensorInfo_V2_0& output,
                                         const OpenCLInfo_V2_0& clinfo,
                                         const BatchEvents& wait_events,
                                         BatchEvents& events) const {
  const MappedMemory memory(MemoryInterface(), output.memhdl);
  const uint64_t size = UsedSize(memory.object());
  constexpr uint32_t kZero = 0;
  cl::BatchEventVLX event;
  const int status = clBatchFillBufferVLXJEXT_SYS(
      clinfo.batch(), memory.placed(), &kZero, std::gcd(size, sizeof kZero), 0, size,
      static_cast<cl_uint>(wait_events.size()),
      wait_events.empty() ? nullptr : &wait_events.front()(), &event(), nullptr);
  if (status != CL_SUCCESS || event() == nullptr) {
    ZELK_LOG(ERROR) << kName
                    << "::GenKernels: failed to fill an output with zeros, err: " << status;
    return false;
  }
  events.push_back(std::move(event));
  return true;
}

DetectionMemory DetectionPostprocess::MapMemory(const TileJob_V2_0& job) const {
  DetectionMemory memory;
  for (size_t i = 0; i < handles_.size(); ++i) {
    memory[i] = MappedMemory(MemoryInterface(), handles_[i]);
  }
  const auto input = [&](size_t i) {
    return MappedMemory(GetMemoryObject(job.inputs[i], ElementSize(op_info.inputs[i].type)));
  };
  const auto output = [&](size_t i) {
    return MappedMemory(GetMemoryObject(job.outputs[i], ElementSize(op_info.outputs[i].type)));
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

bool DetectionPostprocess::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* wait_events,
                                      BatchEvents* events, const TileJob_V2_0& job) {
  LogTilePosition(job, kName);
  // The kernels are told how many boxes and detections there are, but nothing about the tile.
  if (!IsInitialized() || !HasOperands(job, op_info.inputs.size(), 4, kName) ||
      !HasWholeOperands(job, op_info, kName)) {
    return false;
  }
  const WorkSize work = AllComputeUnits(clinfo.device);
  const size_t work_items = work.global[0];
  if (work_items == 0) {
    ZELK_LOG(ERROR) << kName << "::GenKernels: the device reports no work-group size";
    return false;
  }
  DetectionValues values = *values_;
  values.iteration_num = static_cast<uint16_t>((values.mBoxNum + work_items - 1) / work_items);

  BatchEvents waits = wait_events == nullptr ? BatchEvents() : *wait_events;
  BatchEvents fills;
  const DetectionOperands at = OperandsOf(op_info);
  for (size_t i : {at.detected_boxes, at.detected_classes, at.detected_scores}) {
    if (!FillWithZeros(job.outputs[i], clinfo, waits, fills)) return false;
  }

  const DetectionMemory memory = MapMemory(job);
  const auto stages = DetectionStages(op_info.outputs[0].type);
  for (const DetectionStage* stage : stages) {
    ZELK_LOG(DEBUG) << stage->log_name << " clFlags = " << stage->BuildCLFlags(memory);
    const std::string message_name = std::string(kName) + "::" + stage->error_name;
    BatchEvents launched;
    TileLaunch launch(message_name.c_str(), {clinfo, &waits, &launched}, kernels_,
                      stage->ChooseProgram(memory), stage->kernel, stage->PlacementOf(memory));
    RequiredArgs args(launch.args, op_info.custom_opname, "GenKernels");
    stage->AddArguments(args, memory, values);

    // Nothing can follow a stage that wasn't computed.
    const bool is_last = launch.is_empty() || stage == stages.back();
    if (is_last) waits.insert(waits.end(), fills.begin(), fills.end());
    const std::string refused =
        launch.is_empty() ? op_info.custom_opname + "::GenKernels() enqueue failed"
                          : std::string(kName) + "::" + stage->name + "::GenKernels: addNDR failed";
    const std::string job_name =
        GetJobName(launch.is_empty() ? stage->empty_name : stage->name, job);
    if (!launch.Append(work, job_name, refused.c_str())) return false;
    waits = std::move(launched);
    if (is_last) break;
  }
  events->push_back(waits.front());
  return true;
}

namespace {
const ZelkOpRegistry<DetectionPostprocess> detection(OwnOperator::DETECTION_POSTPROCESS);
const ZelkOpRegistry<DetectionPostprocess> custom_detection("TFLite_Detection_PostProcess");
}  // namespace

}  // namespace brivon::zelk::ops
