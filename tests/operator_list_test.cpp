// The list by which hosts know the library.
#include <gtest/gtest.h>

#include "tests/registered_operators.h"
#include "zelk/op_api.h"

namespace brivon::zelk::ops::test {
namespace {

// In the order of the list in CMakeLists.txt; a failure shows the lines that differ.
TEST(OperatorListTest, HoldsEveryRegistrationInItsPlace) {
  std::string list = "\n";
  for (const std::string& name : RegisteredOperators()) list += name + "\n";
  EXPECT_EQ(list, R"(
RELU
RELU_N1_TO_1
RELU6
LOGISTIC
HARD_SWISH
TANH
ADD
ARG_MAX
ARG_MIN
AVERAGE_POOL_2D
BATCH_MATMUL
CAST
custom_CEIL
CEIL
CHANNEL_SHUFFLE
custom_CHANNEL_SHUFFLE
CONCATENATION
custom_yxb_Concat
CROP_AND_RESIZE
custom_CropAndResize
DEPTH_TO_SPACE
custom_VLX_DEPTH_TO_SPACE
DEQUANTIZE
DETECTION_POSTPROCESS
custom_TFLite_Detection_PostProcess
DIV
EQUAL
EXP
FILL
custom_FILL
FLOOR
GATHER
GATHER_ELEMENTS
custom_VLXEXT_GATHER_ELEMENTS
GREATER
GREATER_EQUAL
INSTANCE_NORM
L2_NORMALIZATION
LAYER_NORM
LESS
LESS_EQUAL
LOGICAL_AND
LOGICAL_NOT
LOGICAL_OR
LOG_SOFTMAX
custom_qzr_LogSoftmax
LSTM
MAX_POOL_2D
MAXIMUM
MINIMUM
MUL
custom_nn_Log
LOG
NOT_EQUAL
custom_VLXEXT_PIXEL_SHUFFLE
custom_VLXEXT_PIXEL_UNSHUFFLE
POW
PRELU
QUANTIZE
REDUCE_MIN
REDUCE_ANY
REDUCE_MAX
SUM
MEAN
RESHAPE
custom_ROUND
ROUND
SELECT
SELECT_V2
custom_VLXEXT_SELECTV2
SLICE
SOFTMAX
SPACE_TO_DEPTH
custom_SpaceToDepth
SPLIT
SQUARED_DIFFERENCE
STRIDED_SLICE
SUB
TOPK_V2
custom_VLX_TopK
)");
}

TEST(OperatorListTest, TellsTheVersionOfEach) {
  std::vector<std::tuple<int, std::string, std::string>> list;
  GetZelkOpList(&list);
  for (const auto& [opcode, name, version] : list) EXPECT_EQ(version, "2_0") << opcode << name;
}

}  // namespace
}  // namespace brivon::zelk::ops::test
