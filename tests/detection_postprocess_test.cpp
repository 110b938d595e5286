// The device work of DetectionPostprocess.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>
#include <sstream>

#include "platform/device_runtime.h"
#include "tests/detection_descriptions.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::HasSubstr;

Tile WholeTile(const DetectionSizes& sizes = {}) {
  DetectionPostprocessingOptions unused;
  return test::WholeTile(DescribeDetection(unused, sizes), kDram);
}

Tile WholeCustomTile() { return test::WholeTile(DescribeCustomDetection(), kDram); }

// The programs that a text launches, without the words that all share.
std::string Programs(const std::string& text) {
  const std::string start = "launch detection_postprocess_";
  std::istringstream lines(text);
  std::string programs;
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with("launch ")) continue;
    const size_t from = line.starts_with(start) ? start.size() : 7;
    programs += line.substr(from, line.find(':') - from) + "\n";
  }
  return programs;
}

TEST(DetectionPostprocessTest, EveryTileHasTheSameWorkAndWaitsForNoOther) {
  Host host;
  host.Create(DescribeCustomDetection());
  ASSERT_TRUE(host.RequestInternalMemory({}));
  Tile tile = WholeCustomTile();
  tile.count = {3};
  for (uint32_t id = 0; id < 3; ++id) {
    tile.id = {id};
    const std::string end = "_L3_Q" + std::to_string(id) + "\"";
    EXPECT_EQ(
        host.Generate(tile),
        "fill out0+0 320 bytes with 00000000 after 0\n"
        "fill out1+0 80 bytes with 00000000 after 0\n"
        "fill out2+0 80 bytes with 00000000 after 0\n"
        "launch detection_postprocess_cut_in_dram_out_l1_temp_l1_bin:"
        "detection_postprocess_cut 256/64 \"cut" +
            end +
            " after 0\n"
            "  buffer Cut_score+0, buffer Cut_anchor+0, buffer Cut_bbox+0, buffer Cut_num+0, "
            "buffer in1+0, buffer in2+0, buffer in0+0, buffer Score_buf_l1+0, "
            "buffer Anchor_Bbox_buf_l1+0, u16 8, u8 128, u16 1917, u16 91\n"
            "launch detection_postprocess_threshold_in_l1_out_2121_bin:"
            "detection_postprocess_threshold 256/64 \"threshold" +
            end +
            " after 1\n"
            "  buffer Decoded_bbox+0, buffer CLASS_anchor+0, buffer CLASS_bbox+0, "
            "buffer SORT_NMS_index+0, buffer Cut_score+0, buffer Cut_anchor+0, "
            "buffer Cut_bbox+0, buffer Cut_num+0, buffer Local_memory_pool+0, u16 90, u8 128\n"
            "launch detection_postprocess_sort_merge_classes_in_12_out_l1_temp_l1_bin:"
            "detection_postprocess_sort_merge_classes 256/64 \"sort" +
            end +
            " after 1\n"
            "  buffer Cut_score+0, buffer SORTED_index+0, buffer Cut_anchor+0, "
            "buffer Cut_bbox+0, buffer Decoded_bbox+0, buffer SORT_NMS_index+0, u16 90, u32 256\n"
            "launch detection_postprocess_decode_in_1121_out_dram_bin:"
            "detection_postprocess_decode 256/64 \"decode" +
            end +
            " after 1\n"
            "  buffer Decoded_bbox+0, buffer SORTED_index+0, buffer CLASS_anchor+0, "
            "buffer CLASS_bbox+0, buffer SORT_NMS_index+0, " +
            Word(0.125f) + ", " + Word(0.25f) + ", " + Word(0.5f) + ", " + Word(2.0f) +
            ", u32 3, " + Word(0.25f) + ", u32 128, " + Word(0.5f) +
            ", u16 90\n"
            "launch detection_postprocess_nms_in_211_out_l1_bin:"
            "detection_postprocess_nms 256/64 \"nms" +
            end +
            " after 1\n"
            "  buffer Decoded_bbox+0, buffer Cut_score+0, buffer SORT_NMS_index+0, "
            "buffer NMS_bbox+0, buffer NMS_score+0, buffer Cut_num+0, buffer NMS_Class+0, "
            "buffer Local_memory_pool+0, " +
            Word(0.75f) +
            ", u16 10, u16 90\n"
            "launch detection_postprocess_sort_in_l1_out_l1_temp_l1_bin:"
            "detection_postprocess_sort 256/64 \"nmssort" +
            end +
            " after 1\n"
            "  buffer SORT_NMS_score+0, buffer SORT_NMS_index+0, buffer SORT_NMS_score_buf+0, "
            "buffer SORT_NMS_index_buf+0, buffer NMS_score+0, buffer Cut_num+0, u16 1, u32 900\n"
            "launch detection_postprocess_output_in_l1_out_dram_fp32_bin:"
            "detection_postprocess_output 256/64 \"output" +
            end +
            " after 4\n"
            "  buffer out0+0, buffer out1+0, buffer out2+0, buffer out3+0, "
            "buffer SORT_NMS_index+0, buffer SORT_NMS_score+0, buffer NMS_Class+0, "
            "buffer NMS_bbox+0, buffer Cut_num+0, buffer Local_memory_pool+0, " +
            Word(1.0f / 256) + ", u32 0, u32 900, u32 10\n");
    EXPECT_EQ(host.events.size(), 1u);
  }
}

// Its name is spelled in two ways, and the tile is only told in one.
TEST(DetectionPostprocessTest, TheLogOfATile) {
  Host host;
  host.Create(DescribeCustomDetection());
  ASSERT_TRUE(host.RequestInternalMemory({}));
  KeptLog log(1);
  host.Generate(WholeCustomTile());
  EXPECT_EQ(std::regex_replace(log.Take(/*with_records=*/false), std::regex(" -[^\n]+"), ""),
            R"(DEBUG: [VLX NN] DetectionPostProcess::GenKernels: [0/1]
DEBUG: GetZelkOpInfo() = 
DEBUG: cut clFlags = 
DEBUG: GetZelkOpInfo() = 
DEBUG: threshold clFlags = 
DEBUG: GetZelkOpInfo() = 
DEBUG: merge sort clFlags = 
DEBUG: GetZelkOpInfo() = 
DEBUG: decode clFlags = 
DEBUG: GetZelkOpInfo() = 
DEBUG: nms clFlags = 
DEBUG: GetZelkOpInfo() = 
DEBUG: nms_sort clFlags = 
DEBUG: GetZelkOpInfo() = 
DEBUG: output clFlags = 
)");
}

TEST(DetectionPostprocessTest, InitialisingAgainKeepsTheInternalMemory) {
  Host host;
  host.Create(DescribeCustomDetection());
  ASSERT_TRUE(host.RequestInternalMemory({}));
  const std::string text = host.Generate(WholeCustomTile());
  EXPECT_TRUE(OpApiV2_initialize(host.context(), 0));
  EXPECT_EQ(host.Generate(WholeCustomTile()), text);
}

// Every program has its turn.
TEST(DetectionPostprocessTest, InternalMemoryChoosesTheProgramOfEachStage) {
  const struct {
    std::vector<const char*> in_dram;
    const char* threshold;
    const char* merge_sort;
    const char* decode;
    const char* nms;
    const char* nms_sort;
    const char* output;
  } cases[] = {
      {{}, "l1_out_l1", "all_l1", "l1_out_l1", "l1_out_l1", "l1_temp_l1", "l1"},
      {{"Decoded_bbox", "CLASS_bbox"},
       "l1_out_2121",
       "in_12_out_l1_temp_l1",
       "1121_out_dram",
       "211_out_l1",
       "l1_temp_l1",
       "l1"},
      {{"Decoded_bbox", "CLASS_bbox", "SORTED_index"},
       "l1_out_2121",
       "in_dram_out_12_temp_l1",
       "2121_out_dram",
       "211_out_l1",
       "l1_temp_l1",
       "l1"},
      {{"Decoded_bbox", "CLASS_anchor", "CLASS_bbox", "SORTED_index", "NMS_bbox"},
       "l1_out_2221",
       "in_dram_out_12_temp_l1",
       "2221_out_dram",
       "211_out_2111",
       "l1_temp_l1",
       "11121"},
      {{"Decoded_bbox", "SORT_NMS_index", "SORT_NMS_score", "SORT_NMS_score_buf",
        "SORT_NMS_index_buf", "NMS_Class"},
       "l1_out_2112",
       "in_l2_out_l1_temp_l1",
       "1112_out_dram",
       "212_out_1112",
       "dram_temp_dram",
       "22112"},
      {{"Decoded_bbox", "SORT_NMS_index", "SORTED_index", "SORT_NMS_score_buf",
        "SORT_NMS_index_buf", "NMS_bbox"},
       "l1_out_2112",
       "in_l2_out_12_temp_l1",
       "2112_out_dram",
       "212_out_2111",
       "12_temp_dram",
       "12121"},
  };
  for (const auto& c : cases) {
    for (const auto& [type, word] : {std::pair{Float16, "fp16"}, {Float32, "fp32"}}) {
      DetectionPostprocessingOptions options = UsualOptions();
      Host host;
      host.placed = {{"Decoded_bbox", kL1}, {"CLASS_bbox", kL1}};
      for (const char* name : c.in_dram) host.placed[name] = kDram;
      host.Create(DescribeDetection(options, {}, type));
      ASSERT_TRUE(host.RequestInternalMemory({}));
      std::ostringstream programs;
      programs << "cut_in_dram_out_l1_temp_l1_bin\n"
               << "threshold_in_" << c.threshold << "_bin\n"
               << "sort_merge_classes_" << c.merge_sort << "_bin\n"
               << "decode_in_" << c.decode << "_bin\n"
               << "nms_in_" << c.nms << "_bin\n"
               << "sort_in_l1_out_" << c.nms_sort << "_bin\n"
               << "output_in_" << c.output << "_out_dram_" << word << "_bin\n";
      EXPECT_EQ(Programs(host.Generate(WholeTile())), programs.str());
    }
  }
}

// On every tile, and after all that the tile has begun.
TEST(DetectionPostprocessTest, AStageWithoutAProgramEndsTheTile) {
  const std::string begun =
      "fill out1+0 320 bytes with 00000000 after 1\n"
      "fill out2+0 80 bytes with 00000000 after 1\n"
      "fill out0+0 80 bytes with 00000000 after 1\n";
  const std::string error = "ERROR: [VLX NN] DetectionPostProcess::";
  const std::string no_program = "::no suitable prebuilt kernel, run empty kernel!\n";
  const auto last_launch = [](const std::string& text) {
    return text.substr(text.rfind("launch "));
  };
  DetectionPostprocessingOptions options = UsualOptions();
  Host host;
  host.placed = {{"Decoded_bbox", kL1}, {"CLASS_bbox", kL1}, {"SORTED_index", kDram}};
  host.Create(DescribeDetection(options));
  ASSERT_TRUE(host.RequestInternalMemory({}));
  host.Generate(WholeTile());
  host.wait_events = host.events;
  Tile scores_in_l1 = WholeTile();
  scores_in_l1.inputs[0].kind = kL1;
  KeptLog log(3);
  for (const std::string& message : {error + "Cut" + no_program, std::string()}) {
    EXPECT_EQ(host.Generate(scores_in_l1),
              begun + "launch empty_test_bin:empty 256/64 \"cut_L3_Q0\" after 4\n");
    EXPECT_EQ(host.events.size(), 1u);
    EXPECT_EQ(log.TakeWithoutProgram(), message);
  }
  const std::string text = host.Generate(WholeTile());
  EXPECT_EQ(Programs(text),
            "cut_in_dram_out_l1_temp_l1_bin\nthreshold_in_l1_out_l1_bin\nempty_test_bin\n");
  EXPECT_EQ(last_launch(text),
            "launch empty_test_bin:empty 256/64 \"merge classes sort_L3_Q0\" after 4\n");
  EXPECT_EQ(host.events.size(), 1u);
}

TEST(DetectionPostprocessTest, ThresholdsStayWithinTheScores) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"max_detections": 10, "num_classes": 90, "nms_score_threshold": 1.0})", "u8 255"},
      {R"({"max_detections": 10, "num_classes": 90, "nms_score_threshold": -1})", "u8 0"},
      {R"({"max_detections": 10, "num_classes": 90, "nms_score_threshold": 0.999})", "u8 255"},
      {R"({"max_detections": 10, "num_classes": 90, "nms_score_threshold": 0.25})", "u8 64"},
      {R"({"max_detections": 10, "num_classes": 90})", "u8 255"},
  };
  for (const auto& [json, threshold] : cases) {
    Host host;
    host.Create(DescribeCustomDetection(json));
    ASSERT_TRUE(host.RequestInternalMemory({}));
    EXPECT_THAT(host.Generate(WholeCustomTile()),
                HasSubstr(std::string("u16 8, ") + threshold + ", "))
        << json;
  }
}

TEST(DetectionPostprocessTest, KernelsStartAtTheTileAndFillsAtItsMemory) {
  const DetectionSizes sizes = {.detections = 5};
  DetectionPostprocessingOptions options = UsualOptions();
  options.mMaxDetections = 5;
  Host host;
  host.Create(DescribeDetection(options, sizes, Float16));
  ASSERT_TRUE(host.RequestInternalMemory({}));
  Tile tile = WholeTile(sizes);
  tile.inputs[2] = {kDram, {1917, 4}, {2000, 4}, {10, 0}};
  tile.outputs[0] = {kDram, {1, 5}, {1, 20}, {0, 15}};
  host.used_size = 10;
  std::string text = host.Generate(tile);
  EXPECT_EQ(text.substr(0, text.find("launch")),
            "fill out1+0 10 bytes with 0000 after 0\nfill out2+0 10 bytes with 0000 after 0\n"
            "fill out0+0 10 bytes with 0000 after 0\n");
  EXPECT_THAT(text, HasSubstr("buffer in0+0, buffer in2+40, buffer in1+0,"));
  EXPECT_THAT(text, HasSubstr("buffer out1+0, buffer out2+0, buffer out0+30, buffer out3+0,"));

  host.used_size = 1000;  // more than the memory has
  text = host.Generate(tile);
  EXPECT_EQ(text.substr(0, text.find('\n')), "fill out1+0 160 bytes with 00000000 after 0");

  Tile padded = tile, cut = tile;
  padded.inputs[0].pitch = {1, 1917, 96};
  cut.outputs[1].shape = {1, 3, 4};
  EXPECT_EQ(host.Generate(padded), "refused");
  EXPECT_EQ(host.Generate(cut), "refused");
}

class RefusedDetectionTest : public testing::Test {
 protected:
  RefusedDetectionTest() {
    host_.Create(DescribeCustomDetection());
    EXPECT_TRUE(host_.RequestInternalMemory({}));
  }
  std::string GenerateWithout(const char* entry_point, int status, int after) {
    zelk_platform::RefuseNext(entry_point, status, after);
    return host_.Generate(WholeCustomTile());
  }

  Host host_;
};

TEST_F(RefusedDetectionTest, FillsAndDevicesWithoutASize) {
  KeptLog log(3);
  EXPECT_EQ(GenerateWithout("clBatchFillBufferVLX", -5, 0), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] DetectionPostProcess::GenKernels: failed to fill an output with "
            "zeros, err: -5\n");
  EXPECT_EQ(GenerateWithout("clBatchFillBufferVLX", 0, 0), "refused");
  EXPECT_TRUE(host_.events.empty());
  log.Take();
  EXPECT_EQ(GenerateWithout("clGetDeviceInfo", -33, 1), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] DetectionPostProcess::GenKernels: the device reports no work-group "
            "size\n");
}

TEST_F(RefusedDetectionTest, ArgumentsAndLaunchesEndTheProcess) {
  const std::string name = "FATAL: TFLite_Detection_PostProcess::GenKernels";
  EXPECT_DEATH(GenerateWithout("clSetKernelArg", -50, 4),
               name + "::GenKernels: setArg.tilejob.inputs.at.TENSOR_IN_SCORE.. failed, err: -50");
  EXPECT_DEATH(GenerateWithout("clSetKernelArg", -50, 10),
               name + ".. setArg.mScoreThreshold. failed, err: -50");
  EXPECT_DEATH(GenerateWithout("clBatchNDRangeKernelVLX", -5, 1),
               "FATAL: .VLX NN. DetectionPostProcess::Threshold::GenKernels: addNDR failed, "
               "err: -5");
}

TEST(DetectionPostprocessTest, WhatIsNotSupportedIsNotGenerated) {
  Host host;
  host.Create(DescribeCustomDetection(nullptr));
  EXPECT_FALSE(host.RequestInternalMemory({}));
  EXPECT_EQ(host.Generate(WholeCustomTile()), "refused");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
