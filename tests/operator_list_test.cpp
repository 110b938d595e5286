// The list by which hosts know the library.
#include <gtest/gtest.h>

#include "zelk/op_api.h"

namespace brivon::zelk::ops::test {
namespace {

TEST(OperatorListTest, HoldsEveryRegistrationInItsPlace) {
  const std::pair<int, const char*> expected[] = {
      {19, ""},
      {20, ""},
      {21, ""},
      {14, ""},
      {117, ""},
      {28, ""},
      {0, ""},
      {56, ""},
      {79, ""},
      {1, ""},
      {126, ""},
      {53, ""},
      {32, "CEIL"},
      {104, ""},
      {20000, ""},
      {32, "CHANNEL_SHUFFLE"},
      {2, ""},
      {32, "yxb_Concat"},
      {20006, ""},
      {32, "CropAndResize"},
      {5, ""},
      {32, "VLX_DEPTH_TO_SPACE"},
      {6, ""},
      {20008, ""},
      {32, "TFLite_Detection_PostProcess"},
      {42, ""},
      {71, ""},
      {47, ""},
      {94, ""},
      {32, "FILL"},
      {8, ""},
      {36, ""},
      {20016, ""},
      {32, "VLXEXT_GATHER_ELEMENTS"},
      {61, ""},
      {62, ""},
      {20009, ""},
      {11, ""},
      {20010, ""},
      {58, ""},
      {63, ""},
      {86, ""},
      {87, ""},
      {84, ""},
      {50, ""},
      {32, "qzr_LogSoftmax"},
      {16, ""},
      {17, ""},
      {55, ""},
      {57, ""},
      {18, ""},
      {32, "nn_Log"},
      {73, ""},
      {72, ""},
      {32, "VLXEXT_PIXEL_SHUFFLE"},
      {32, "VLXEXT_PIXEL_UNSHUFFLE"},
      {78, ""},
      {54, ""},
      {114, ""},
      {89, ""},
      {91, ""},
      {82, ""},
      {74, ""},
      {40, ""},
      {22, ""},
      {32, "ROUND"},
      {116, ""},
      {64, ""},
      {123, ""},
      {32, "VLXEXT_SELECTV2"},
      {65, ""},
      {25, ""},
      {26, ""},
      {32, "SpaceToDepth"},
      {49, ""},
      {99, ""},
      {45, ""},
      {41, ""},
      {48, ""},
      {32, "VLX_TopK"},
  };
  std::vector<std::tuple<int, std::string, std::string>> list;
  GetZelkOpList(&list);
  ASSERT_GE(list.size(), std::size(expected));  // tests add operators of their own behind them
  for (size_t i = 0; i < std::size(expected); ++i) {
    const auto& [opcode, name, version] = list[i];
    EXPECT_EQ(std::pair(opcode, name), (std::pair<int, std::string>(expected[i]))) << i;
    EXPECT_EQ(version, "2_0");
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
