// The list by which hosts know the library.
#include <gtest/gtest.h>

#include "tests/registered_operators.h"
#include "zelk/op_api.h"

namespace brivon::zelk::ops::test {
namespace {

// In the order of the list in CMakeLists.txt; a failure shows the lines that differ.
TEST(OperatorListTest, HoldsEveryRegistrationInItsPlace) {
  // The raw string below begins with the line break after its parenthesis, so the list has to
  // begin with one too.
  std::string list = "\n";
  for (const auto& [opcode, name] : RegisteredOperators()) {
    // Every line ends in a line break, the last included, to match the closing line of the raw
    // string.
    list += std::to_string(opcode) + " " + name + "\n";
  }
  // Comparing the whole text catches an entry that is missing, added, renamed or moved. The number
  // alone doesn't identify an entry, as every custom operator is listed under 32 and differs by
  // name only.
  EXPECT_EQ(list, R"(
19 RELU
20 RELU_N1_TO_1
21 RELU6
14 LOGISTIC
117 HARD_SWISH
28 TANH
0 ADD
56 ARG_MAX
79 ARG_MIN
1 AVERAGE_POOL_2D
126 BATCH_MATMUL
53 CAST
32 custom_CEIL
104 CEIL
20000 CHANNEL_SHUFFLE
32 custom_CHANNEL_SHUFFLE
2 CONCATENATION
32 custom_yxb_Concat
20006 CROP_AND_RESIZE
32 custom_CropAndResize
5 DEPTH_TO_SPACE
32 custom_VLX_DEPTH_TO_SPACE
6 DEQUANTIZE
20008 DETECTION_POSTPROCESS
32 custom_TFLite_Detection_PostProcess
42 DIV
71 EQUAL
47 EXP
94 FILL
32 custom_FILL
8 FLOOR
36 GATHER
20016 GATHER_ELEMENTS
32 custom_VLXEXT_GATHER_ELEMENTS
61 GREATER
62 GREATER_EQUAL
20009 INSTANCE_NORM
11 L2_NORMALIZATION
20010 LAYER_NORM
58 LESS
63 LESS_EQUAL
86 LOGICAL_AND
87 LOGICAL_NOT
84 LOGICAL_OR
50 LOG_SOFTMAX
32 custom_qzr_LogSoftmax
16 LSTM
17 MAX_POOL_2D
55 MAXIMUM
57 MINIMUM
18 MUL
32 custom_nn_Log
73 LOG
72 NOT_EQUAL
32 custom_VLXEXT_PIXEL_SHUFFLE
32 custom_VLXEXT_PIXEL_UNSHUFFLE
78 POW
54 PRELU
114 QUANTIZE
89 REDUCE_MIN
91 REDUCE_ANY
82 REDUCE_MAX
74 SUM
40 MEAN
22 RESHAPE
32 custom_ROUND
116 ROUND
64 SELECT
123 SELECT_V2
32 custom_VLXEXT_SELECTV2
65 SLICE
25 SOFTMAX
26 SPACE_TO_DEPTH
32 custom_SpaceToDepth
49 SPLIT
99 SQUARED_DIFFERENCE
45 STRIDED_SLICE
41 SUB
48 TOPK_V2
32 custom_VLX_TopK
)");
}

TEST(OperatorListTest, TellsTheVersionOfEach) {
  std::vector<std::tuple<int, std::string, std::string>> list;
  GetZelkOpList(&list);
  // The name follows the number in the message because the custom entries share their number.
  for (const auto& [opcode, name, version] : list) EXPECT_EQ(version, "2_0") << opcode << name;
}

}  // namespace
}  // namespace brivon::zelk::ops::test
