/*
 * Pins down how shapes and offsets are brought to four dimensions, and the exact text that
 * DebugStr and TextOf make of the records. The text tests fill a record and compare the whole
 * string, so a changed label, order, indentation or number format fails here. Records nest, and
 * where an outer text holds an inner one, some tests build the expectation from TextOf of the
 * inner record, whose own lines are checked separately. Fields that a test leaves alone appear
 * with their defaults, so a changed default fails as well.
 */
#include "zelk/records.h"

#include <gtest/gtest.h>

#include "tests/full_records.h"
#include "zelk/builtin_options.h"

namespace brivon::zelk::ops {
namespace {

TEST(RecordsTest, NormalizeTo4DPadsOnTheLeftAndKeepsTheFirstFour) {
  // Missing dimensions become 1, which keeps the number of elements: {7} turns into {1, 1, 1, 7}.
  // Cutting doesn't keep it: of {2, 3, 4, 5, 6, 7} the 6 and 7 are dropped, which loses a factor
  // of 42.
  const std::pair<std::vector<uint32_t>, std::vector<uint32_t>> cases[] = {
      {{}, {1, 1, 1, 1}},
      {{7}, {1, 1, 1, 7}},
      {{2, 3, 4}, {1, 2, 3, 4}},
      {{2, 3, 4, 5, 6, 7}, {2, 3, 4, 5}},
  };
  for (const auto& [dims, expected] : cases) {
    Shape_V2_0 shape{{dims}};
    shape.NormalizeTo4D();
    EXPECT_EQ(shape.dims, expected);
  }
  // Offsets are filled up with 0 where shapes get 1, since a dimension of size 1 can only be
  // entered at its start.
  Offset_V2_0 offset{{{6}}};
  offset.NormalizeTo4D();
  EXPECT_EQ(offset.offsets, (std::vector<uint32_t>{0, 0, 0, 6}));
}

TEST(RecordsTest, DebugStrShowsDynamicDimensionsAsMinusOne) {
  // Dimensions are held unsigned, so the -1 has to come from the printing.
  EXPECT_EQ((Shape_V2_0{{{1, 8, kDynamicDimension}}}).DebugStr(), "1x8x-1");
  EXPECT_EQ(Shape_V2_0{}.DebugStr(), "");
}

TEST(RecordsTest, DescriptionText) {
  Tensor_V2_0 input;
  input.shape.dims = {1, 64};
  // The size is there in shape and open only here, which is enough for HasDynamicShape and
  // IsDynamic to be 1 in the text.
  input.original_shape.dims = {1, kDynamicDimension};
  input.type = TensorDataType::Int8;
  input.quant_params.scale = {0.5f, 1};
  input.quant_params.zero_point = {-3};
  SoftmaxOptions softmax;
  ZelkOpInfo_V2_0 info;
  info.opcode = 25;
  info.inputs = {input};
  // The description takes the address of the options, so softmax has to live until the text is
  // made.
  info.option = &softmax;
  // No data is set, so the text has no data lines. The untouched mAxis is printed unsigned, so
  // that -1 in 32 bits reads 4294967295.
  EXPECT_EQ(TextOf(info),
            "\n[SOFTMAX]\n"
            "  .opcode = 25\n"
            "  .custom_opname = \"\"\n"
            "  .inputs[0]\n"
            "      .shape = [ 1 64 ]\n"
            "      .original_shape = [ 1 -1 ]\n"
            "      .type = 2\n"
            "      .lifetime = 0\n"
            "      .quant_params = \n"
            "          .per_channel_quant = 0\n"
            "          .scale = 0.500000 1.000000\n"
            "          .zero_point = -3\n"
            "      .dynamic_pitch = 0\n"
            "      # HasDynamicShape: 1\n"
            "      # HasDynamicPitch: 0\n"
            "  .option = 9      .mBeta = 1      .mAxis = 4294967295\n"
            "  # IsDynamic: 1\n");
}

TEST(RecordsTest, CustomDescriptionTextShowsItsJsonAndNoOptionObject) {
  AddOptions add;
  ZelkOpInfo_V2_0 info;
  info.opcode = kCustomOpcode;
  info.custom_opname = "FILL";
  // Set along with the JSON to show that a custom operator's text passes over it: no .option line
  // is expected.
  info.option = &add;
  info.custom_option = "{\"a\": 1}";
  // The eight characters of {"a": 1}, without the terminating zero.
  info.custom_option_size = 8;
  EXPECT_EQ(TextOf(info),
            "\n[CUSTOM]\n"
            "  .opcode = 32\n"
            "  .custom_opname = \"FILL\"\n"
            "  .custom_option = {\"a\": 1}\n"
            "  # IsDynamic: 0\n");
}

// Every field has a value of its own, so that no label can stand for another field.
TEST(RecordsTest, FullRecordsText) {
  const Tensor_V2_0 tensor = test::FullTensor();
  // The address of the data isn't known beforehand, so the expected text takes it from the same
  // tensor.
  EXPECT_EQ(TextOf(tensor),
            "\n"
            "      .shape = [ 1 3 ]\n"
            "      .original_shape = [ -1 3 ]\n"
            "      .type = 4\n"
            "      .lifetime = 3\n"
            "      .quant_params = \n"
            "          .per_channel_quant = 1\n"
            "          .scale = 0.500000 0.250000\n"
            "          .zero_point = -7 9\n"
            "      .data = " +
                TextOf(tensor.data) +
                "\n"
                "      .data_size = 12\n"
                "      .dynamic_pitch = 1\n"
                "      # HasDynamicShape: 1\n"
                "      # HasDynamicPitch: 1\n");
  // The src_memhdl lies above 2^63, so printing it as a signed number would show a minus sign.
  EXPECT_EQ(TextOf(test::FullOperand(1)),
            "                .memhdl = 1\n"
            "                .shape = [ 1 2 3 4 ]\n"
            "                .pitch = [ 5 6 ]\n"
            "                .offset = [ 7 ]\n"
            "                .padding = [[1,-2][0,0]], mode=3, constant=-4\n"
            "                .backendpad = 1\n"
            "                .src_shape = [ 8 9 ]\n"
            "                .src_memhdl = 12302652060662169617\n"
            "                .src_offset = [ 10 11 ]\n"
            "                .shapeinfo_memhdl = 12\n");
  // Checks the headings and the order of inputs before outputs; the operands number from 0 again
  // in each list.
  EXPECT_EQ(TextOf(test::FullJob()),
            "\n"
            "            .vec_tile_id = [ 1 2]\n"
            "            .vec_tile_cnt = [ 3 4]\n"
            "            .tile_direction = 5\n"
            "            .inputs[0] = \n" +
                TextOf(test::FullOperand(1)) + "            .inputs[1] = \n" +
                TextOf(test::FullOperand(2)) + "            .outputs[0] = \n" +
                TextOf(test::FullOperand(3)));
  // An empty shape inside the list still gets its line, as basic_tile_shape[1] shows.
  EXPECT_EQ(TextOf(test::FullTileInfo()),
            "\n"
            "    .type = 2\n"
            "    .data_format = 1\n"
            "    .filter_cfg = \n"
            "        .stride_w = 2\n"
            "        .stride_h = 3\n"
            "        .filter_w = 4\n"
            "        .filter_h = 5\n"
            "    .basic_tile_shape[0] = [ 1 2 ]\n"
            "    .basic_tile_shape[1] = [  ]\n"
            "    .basic_tile_shape_backward[0] = [ 3 ]\n"
            "    .need_bepad = 1\n"
            "    .padinfo = [[1,2]], mode=6, constant=7\n"
            "    .io_shift = 300\n"
            "    .fixed_tile = 1\n");
}

TEST(RecordsTest, TileInfoTextShowsTheFilterForTileTypeTwoOnly) {
  TileInfo_V2_0 info;
  info.basic_tile_shape = {Shape_V2_0{{{1, 2}}}};
  info.padinfo.pad_size = {{0, 1}, {2, 3}};
  // Shared by both expectations, so that besides the type only the filter block may differ. The
  // backward list is empty and leaves no line.
  const std::string rest =
      "    .basic_tile_shape[0] = [ 1 2 ]\n"
      "    .need_bepad = 0\n"
      "    .padinfo = [[0,1][2,3]], mode=0, constant=0\n"
      "    .io_shift = 256\n"
      "    .fixed_tile = 0\n";
  EXPECT_EQ(TextOf(info), "\n    .type = 0\n    .data_format = 0\n" + rest);
  info.type = 2;
  EXPECT_EQ(TextOf(info),
            "\n    .type = 2\n    .data_format = 0\n    .filter_cfg = \n"
            "        .stride_w = 1\n        .stride_h = 1\n"
            "        .filter_w = 1\n        .filter_h = 1\n" +
                rest);
}

TEST(RecordsTest, TileJobText) {
  TileJob_V2_0 job;
  job.vec_tile_id = {0, 1};
  job.vec_tile_cnt = {1, 2};
  job.inputs.resize(1);
  // All 64 bits set, the largest handle: it has to come out as 18446744073709551615 and not as -1,
  // unlike tile_direction, whose default does print as -1.
  job.inputs[0].memhdl = ~uint64_t{0};
  job.inputs[0].offset.offsets = {4};
  const std::string margin(16, ' ');
  EXPECT_EQ(TextOf(job),
            "\n            .vec_tile_id = [ 0 1]\n"
            "            .vec_tile_cnt = [ 1 2]\n"
            "            .tile_direction = -1\n"
            "            .inputs[0] = \n" +
                margin + ".memhdl = 18446744073709551615\n" +     //
                margin + ".shape = [  ]\n" +                      //
                margin + ".pitch = [  ]\n" +                      //
                margin + ".offset = [ 4 ]\n" +                    //
                margin + ".padding = [], mode=0, constant=0\n" +  //
                margin + ".backendpad = 0\n" +                    //
                margin + ".src_shape = [  ]\n" +                  //
                margin + ".src_memhdl = 0\n" +                    //
                margin + ".src_offset = [  ]\n" +                 //
                margin + ".shapeinfo_memhdl = 0\n");
}

}  // namespace
}  // namespace brivon::zelk::ops
