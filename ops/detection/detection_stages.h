// The seven kernels that turn scores and encoded boxes into detections. Each reads what the one
// before it left in the operator's internal buffers.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "framework/kernel_launch.h"
#include "framework/mapped_memory.h"

namespace brivon::zelk::ops {

// Named after what they first hold: later stages keep other data in them.
enum DetectionBuffer : uint8_t {
  kLocalMemoryPool,
  kCutScore,
  kCutAnchor,
  kCutBbox,
  kCutNum,
  kScoreBufL1,
  kAnchorBboxBufL1,
  kClassAnchor,
  kClassBbox,
  kSortedIndex,
  kDecodedBbox,
  kNmsBbox,
  kNmsScore,
  kNmsClass,
  kSortNmsScore,
  kSortNmsIndex,
  kSortNmsScoreBuf,
  kSortNmsIndexBuf,
  kInternalBufferCount,
  // The operands of the tile follow.
  kInputScore = kInternalBufferCount,
  kInputBbox,
  kInputAnchor,
  kOutputScore,
  kOutputBbox,
  kOutputClass,
  kOutputNum,
  kDetectionBufferCount
};
using DetectionMemory = std::array<MappedMemory, kDetectionBufferCount>;

inline constexpr int32_t kBoxesPerClass = 256;

// What the kernels are told besides their buffers, under the names that messages use.
struct DetectionValues {
  uint16_t iteration_num = 0;  // boxes for each work-item of the first stage, told by the device
  uint16_t mBoxNum;
  uint16_t mNumClasses;  // without the background
  int32_t mDetectionsPerClass;
  int32_t mNumDetectedBoxes;
  uint8_t mScoreThreshold;
  float mNmsIOUThreshold;
  float mYScale, mXScale, mHScale, mWScale;
  float mScoreScale, mAnchorScale, mBBoxScale;
  int32_t mScoreZeroPnt, mAnchorZeroPnt, mBBoxZeroPnt;
};

struct DetectionStage {
  struct Buffer {
    DetectionBuffer buffer;
    const char* option;  // none for one that may lie anywhere
    const char* element;
  };
  struct Program {
    std::string_view placement;  // a digit for each buffer with an option: 1 L1, 2 larger memory
    std::string_view places;     // the same in its name
  };

  const char* kernel;
  const char* name;               // of the launch, also in messages
  const char* empty_name = name;  // of the launch when no program fits
  const char* short_name = name;  // in the message that says so
  const char* options_name;       // in the log
  const char* first_options = "";
  const char* last_options = "";
  std::span<const Buffer> buffers;  // in the order of the arguments
  std::span<const Program> programs;
  const char* program_type = "";
  void (*add_values)(const DetectionValues& values, ArgumentList& arguments);  // behind the buffers

  std::string BuildCLFlags(const DetectionMemory& memory) const;
  // No program has the name when none was made for where the buffers lie.
  JoinedText ProgramFor(const DetectionMemory& memory) const;
  ArgumentList Arguments(const DetectionMemory& memory, const DetectionValues& values) const;
};

// In the order of their launches.
std::array<const DetectionStage*, 7> DetectionStages(TensorDataType output_type);

}  // namespace brivon::zelk::ops
