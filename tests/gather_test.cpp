/*
 * Puts the gather operator through a Host, from the support check through tile planning and the
 * memory request to the recorded launch. Two families of kernels show: gathering along axis 0 runs
 * hand-written programs that take whole tensors and need a memory pool, while 8-bit data along
 * other axes runs generated kernels that take tiles and no pool. For the first family
 * RequestInternalMemory has to come between Create and Generate, or the tile is refused. Several
 * tests create more than one operator on a host and select it by the number that Create returned.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"
#include "zelk/builtin_options.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// The options live as long as the process.
GatherOptions* Along(int32_t axis) {
  // Descriptions keep a bare pointer to their options. A map leaves its entries in place when
  // others are added, so earlier pointers stay valid, and all descriptions with the same axis
  // share one entry.
  static std::map<int32_t, GatherOptions> all;
  all[axis].mAxis = axis;
  return &all[axis];
}

ZelkOpInfo_V2_0 Gathering(int32_t axis, const Tensor_V2_0& data, const Tensor_V2_0& indices,
                          const Tensor_V2_0& output) {
  return Describe(GATHER, {data, indices}, {output}, Along(axis));
}

Tensor_V2_0 Bytes(const Dims& dims, TensorDataType type = Int8) {
  // Equal scales but zero points of 1 and -1, so an Int8 tensor with zero point 1 doesn't match
  // one from here.
  return MakeTensor(type, dims, 0.5f, type == UInt8 ? 1 : -1);
}

// An empty reason means acceptance. Along axis 0 the number of index dimensions is free, while
// axis 1 has no kernel for three. Negative axes are refused even where they would name a
// dimension. Data with 2^16 entries in each of four dimensions has 2^64 elements, a product that
// 64 bits can't hold, and must still come out as too large. Tensors without quantization count as
// having scale 1 and zero point 0, which is why such data may meet the bare output.
TEST(GatherTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 table = MakeTensor(Float32, {9, 5}), rows = MakeTensor(Float32, {3, 5});
  const Tensor_V2_0 images = Bytes({2, 9, 8, 4}), at = MakeTensor(Int32, {3});
  const Tensor_V2_0 some = Bytes({2, 3, 8, 4}), bare = MakeTensor(Int8, {9, 5});
  const std::string only_32_bits = "U8, I8 input only support casting to Int32";
  const std::string too_large = "I/O size over zelk buffer size";
  const std::string no_axis = "Axis should be smaller than input rank";
  const std::string other_scale = "I/O must be in the same scale and zero point";
  // Two outputs that differ from their data and are accepted all the same: one has a second scale
  // of 7 after the matching 0.5, the other lacks a zero point where the data has 0.
  Tensor_V2_0 per_channel = some, only_scale = MakeTensor(Int8, {2, 3, 8, 4}, 0.5f, 0);
  per_channel.quant_params.scale.push_back(7);
  only_scale.quant_params.zero_point.clear();
  const struct {
    ZelkOpInfo_V2_0 info;
    std::string reason;
  } cases[] = {
      {Gathering(0, table, at, rows), ""},
      {Gathering(0, table, MakeTensor(Int16, {3}), rows), ""},
      {Gathering(0, images, at, Bytes({3, 9, 8, 4})), ""},
      {Gathering(1, images, at, some), ""},
      {Gathering(1, images, at, per_channel), ""},
      {Gathering(1, MakeTensor(Int8, {2, 9, 8, 4}, 0.5f, 0), at, only_scale), ""},
      {Describe(GATHER, {}, {rows}, Along(0)), "Input number(0) is not supported!"},
      {Describe(GATHER, {table, at}, {}, Along(0)), "Output number(0) is not supported!"},
      {Gathering(0, MakeTensor(Float32, {1, 1, 1, 1, 5}), at, rows),
       "Input shape dimension(5) is not supported!"},
      {Gathering(0, table, MakeTensor(Int32, {}), rows),
       "Input shape dimension(0) is not supported!"},
      {Gathering(0, table, at, MakeTensor(Float32, {})),
       "Output shape dimension(0) is not supported!"},
      {Gathering(0, MakeTensor(Int32, {9, 5}), at, rows),
       "Input data type(Int32) is not supported!"},
      {Gathering(0, table, MakeTensor(Int64, {3}), rows),
       "Input data type(Int64) is not supported!"},
      {Gathering(0, table, at, MakeTensor(Bool, {3, 5})),
       "Output data type(bool) is not supported!"},
      {Gathering(0, table, at, MakeTensor(Float16, {3, 5})),
       "Input data type is not equal to output data type"},
      {Gathering(1, images, MakeTensor(Int16, {3}), some), only_32_bits},
      // 4 bytes for each of 2^30 elements, and for one less
      {Gathering(0, MakeTensor(Float32, {1 << 29}), MakeTensor(Int32, {1 << 28}),
                 MakeTensor(Float32, {1 << 28})),
       too_large},
      {Gathering(0, MakeTensor(Float32, {1 << 29}), MakeTensor(Int32, {1 << 28}),
                 MakeTensor(Float32, {(1 << 28) - 1})),
       ""},
      {Gathering(0, MakeTensor(Float32, {1 << 16, 1 << 16, 1 << 16, 1 << 16}), at, rows),
       too_large},
      {Gathering(0, table, MakeTensor(Int32, {kDynamicDimension}),
                 MakeTensor(Float32, {kDynamicDimension, 5})),
       ""},
      {Describe(GATHER, {table, at}, {rows}), "The description has no gather options"},
      {Gathering(-1, images, at, some), no_axis},
      {Gathering(4, images, at, some), no_axis},
      {Gathering(1, table, at, rows),
       "Only support axis = 0, if input data type is float32 or float16"},
      {Gathering(0, images, at, MakeTensor(Int8, {3, 9, 8, 4}, 0.25f, -1)), other_scale},
      {Gathering(1, images, at, MakeTensor(Int8, {2, 3, 8, 4}, 0.5f, 1)), other_scale},
      {Gathering(0, MakeTensor(Int8, {9, 5}, 1, 0), at, bare), ""},
      {Gathering(1, images, MakeTensor(Int32, {1, 1, 3}), some),
       "No kernel gathers along axis 1 with indices of 3 dimensions"},
      {Gathering(0, images, MakeTensor(Int32, {1, 1, 3}), some), ""},
  };
  for (const auto& c : cases) EXPECT_EQ(Host::Refusal(c.info), c.reason) << c.info;
}

TEST(GatherTest, OptionsOfAnotherOperatorAreNone) {
  // Options of another type must not be read as gather options, so the result is the same as with
  // none.
  SplitOptions split;
  EXPECT_EQ(Host::Refusal(
                Describe(GATHER, {Bytes({9, 5}), MakeTensor(Int32, {3})}, {Bytes({3, 5})}, &split)),
            "The description has no gather options");
}

TEST(GatherTest, OnlyTheDataHasToBeStatic) {
  ZelkOpInfo_V2_0 info = Gathering(0, MakeTensor(Float32, {9, 5}), MakeTensor(Int32, {3}),
                                   MakeTensor(Float32, {3, 5}));
  // Sizes of indices and output may be unknown, without even a message. For the data, the refusal
  // has no reason of its own and the log names the cause.
  info.inputs[1].original_shape.dims = {kDynamicDimension};
  info.outputs[0].original_shape.dims = {kDynamicDimension, 5};
  flatbuf::ZelkOpSerializer serializer;
  EXPECT_TRUE(OpApiV2_isDynamicShapeSupportedFn(serializer.SerializeZelkOpInfo(info)));
  KeptLog log(4);
  EXPECT_EQ(Host::Refusal(info), "");
  EXPECT_EQ(log.Take(), "");
  info.inputs[0].original_shape.dims = {1, kDynamicDimension};
  EXPECT_EQ(Host::Refusal(info), "no reason");
  EXPECT_EQ(log.Take(), "ERROR: Gather input0 should not be dynamic\n");
}

// The smallest tile has a single index, but the data tile depends on shape, axis and the
// dimensions of the indices. Along axis 3 of {2, 3, 100, 8}, indices {5, 6} ask for 64 entries of
// dimension 2 at a time, while indices {7} ask for 1.
TEST(GatherTest, GeneratedKernelsTakePartsOfTheData) {
  const struct {
    int32_t axis;
    Dims data, indices, data_tile, index_tile;
    int32_t tile_axis;
  } cases[] = {
      {1, {2, 3, 100, 8}, {5, 6}, {2, 1, 1, 8}, {1, 1}, 2},
      {3, {2, 3, 100, 8}, {5, 6}, {2, 1, 64, 8}, {1, 1}, 2},
      {1, {4, 300}, {7}, {1, 1}, {1}, 0},
      {2, {4, 5, 300}, {7}, {1, 1, 300}, {1}, 1},
      {3, {2, 3, 100, 8}, {7}, {2, 1, 1, 8}, {1}, 2},
  };
  for (const auto& c : cases) {
    Host host;
    // The output's shape {1} doesn't belong to these inputs. The expected tiles follow from axis,
    // data and indices.
    host.Create(Gathering(c.axis, Bytes(c.data), MakeTensor(Int32, c.indices), Bytes({1})));
    EXPECT_EQ(host.GetFusionInfo().type, 1);
    EXPECT_TRUE(host.GetFusionInfo().io_to_l1);
    const TileInfo_V2_0 tiles = host.GetTileInfo();
    EXPECT_EQ(tiles.type, 1);
    EXPECT_EQ(tiles.data_format, 1);
    EXPECT_EQ(tiles.tile_axis, c.tile_axis);
    // Stops here when a shape is absent, since the next lines index both.
    ASSERT_EQ(tiles.basic_tile_shape.size(), 2u);
    EXPECT_EQ(tiles.basic_tile_shape[0].dims, c.data_tile);
    EXPECT_EQ(tiles.basic_tile_shape[1].dims, c.index_tile);
    // The request succeeds without asking the host for anything, as these kernels work without a
    // pool.
    EXPECT_TRUE(host.RequestInternalMemory({}));
    EXPECT_EQ(host.requests, "");
  }
}

// The indices' extents and offsets replace those of axis 1. Data {2, 10, 8} at {0, 0, 8} and
// indices {3, 4} at {1, 0} give {2, 3, 4, 8} at {0, 1, 0, 8}.
TEST(GatherTest, TheOutputTileHasTheIndicesInPlaceOfTheAxis) {
  // With a single index, the rank of the described output decides. For an output {10} the axis
  // vanishes and the tile is {8} at {2}, while for {10, 7} it stays as {8, 1} at {2, 6}.
  const ShapeOffset matrix = At({8, 10}, {2, 0}), single = At({1}, {6});
  const struct {
    Dims output;
    ShapeOffset data, indices, tile;
  } cases[] = {
      {{2, 6, 8, 16},
       At({2, 10, 8}, {0, 0, 8}),
       At({3, 4}, {1, 0}),
       At({2, 3, 4, 8}, {0, 1, 0, 8})},
      {{10}, matrix, single, At({8}, {2})},
      {{10, 7}, matrix, single, At({8, 1}, {2, 6})},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Gathering(1, Bytes(c.data.first.dims), MakeTensor(Int32, {1}), Bytes(c.output)));
    const auto outputs = host.GetOutputShapeOffset({c.data, c.indices});
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].first.dims, c.tile.first.dims);
    EXPECT_EQ(outputs[0].second.offsets, c.tile.second.offsets);
    KeptLog log(4);
    // The data tile alone doesn't tell which indices are meant, so the answer is empty and an
    // error is logged.
    EXPECT_TRUE(host.GetOutputShapeOffset({c.data}).empty());
    EXPECT_THAT(log.Take(), StartsWith("ERROR: "));
  }
}

// The pool follows the planned shapes, not the described ones: planned indices of {5, 7} take 35 *
// 4 = 140 bytes although the description has 7 indices. Int16 halves this, 7 * 2 = 14.
// One-dimensional data of 9 floats asks for 9 * 4 = 36 bytes, more than the 28 of its indices. An
// unknown size, 2^29 indices of 4 bytes or a plan without the indices is refused.
TEST(GatherTest, HandWrittenKernelsTakeWholeTensorsAndAPool) {
  const struct {
    TensorDataType data, indices;
    Dims shape;
    std::vector<Shape_V2_0> planned;
    std::string requests;  // "" when the pool is refused
  } cases[] = {
      {Float16, Int32, {4, 5, 6}, {{{{4, 5, 6}}}, {{{5, 7}}}}, "local_mem_pool 1 140\n"},
      {Int8, Int32, {4, 5}, {{{{4, 5}}}, {{{7}}}}, "local_mem_pool 1 28\n"},
      {Float32, Int16, {4, 5}, {{{{4, 5}}}, {{{7}}}}, "local_mem_pool 1 14\n"},
      {Float32, Int32, {9}, {{{{9}}}, {{{7}}}}, "local_mem_pool 1 36\n"},
      {Float32, Int32, {4, 5}, {{{{4, 5}}}, {{{kDynamicDimension}}}}, ""},
      {Float32, Int32, {4, 5}, {{{{4, 5}}}, {{{1 << 29}}}}, ""},
      {Float32, Int32, {4, 5}, {{{{4, 5}}}}, ""},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Gathering(0, MakeTensor(c.data, c.shape), MakeTensor(c.indices, {7}),
                          MakeTensor(c.data, {7, 5})));
    EXPECT_EQ(host.GetFusionInfo().type, 0);
    EXPECT_FALSE(host.GetFusionInfo().io_to_l1);
    EXPECT_EQ(host.GetTileInfo().type, 0);
    EXPECT_TRUE(host.GetTileInfo().basic_tile_shape.empty());
    EXPECT_EQ(host.GetTileInfo().tile_axis, -1);
    KeptLog log(4);
    // Success, a recorded request and the absence of an error have to coincide in each case.
    EXPECT_EQ(host.RequestInternalMemory(c.planned), !c.requests.empty());
    EXPECT_EQ(host.requests, c.requests);
    EXPECT_EQ(log.Take().starts_with("ERROR: "), c.requests.empty());
  }
}

TEST(GatherTest, SlicesAreCopied) {
  Host host;
  host.Create(Gathering(0, MakeTensor(Float16, {9, 5}), MakeTensor(Int16, {2, 3}),
                        MakeTensor(Float16, {2, 3, 5})));
  host.RequestInternalMemory({{{{9, 5}}}, {{{2, 3}}}});
  // The data begins two rows of 5 elements in, at 2 * 5 * 2 = 20 bytes. The pool's 12 bytes are
  // six indices of 2. The output has gaps, so its launch carries the distances 4 and 8 instead of
  // the extents 3 and 5.
  const Tile tile{
      {{kL1, {4, 5}, {9, 5}, {2, 0}}, {kDram, {2, 3}}}, {{kL1, {2, 3, 5}, {2, 4, 8}}}, {1}, {2}};
  const std::string launch =
      "launch gather_int16_l1_dram_l1_l1_bin:gather 64/64 \"_L3_Q1\" after 0\n"
      "  buffer in0+20, buffer in1+0, buffer out0+0, buffer local_mem_pool+0, u32 12, "
      "u32 1, u32 1, u32 4, u32 5, u32 1, u32 1, u32 2, u32 3, u32 1, u32 2, u32 4, u32 8, "
      "u8 2, u8 2, u8 2, u8 1, u8 0\n";
  KeptLog log(1);
  EXPECT_EQ(host.Generate(tile), launch);
  // The 16-bit floats are copied as char, so the same program serves other element types of the
  // data.
  EXPECT_THAT(log.Take(),
              HasSubstr(" -DGATHER_TABLE_DATA_TYPE=char -DDST_DATA_TYPE=char"
                        " -DGATHER_TABLE_UNI_PTR_T=uni_fast_global_char_ptr_t"
                        " -DDST_UNI_PTR_T=uni_fast_global_char_ptr_t"
                        " -DTEMP_BUFF_UNI_PTR_T=uni_fast_global_short_ptr_t -DINDEX_DATA_TYPE=short"
                        " -DSRC_ADDR_SPACE=__fast_global -DINDEX_ADDR_SPACE=__global"
                        " -DTEMP_BUFF_ADDR_SPACE=__fast_global -DDST_ADDR_SPACE=__fast_global"
                        " -DTEMP_INT_BUFF_UNI_PTR_T=uni_fast_global_int_ptr_t"
                        " -DINDEX_UNI_PTR_T=uni_global_short_ptr_t -DTABLE_IN_L1 -DUSE_GLSU"
                        " -cl-restrict-access\n"));
  // The same tile again must give the same launch, this time from the kernel that already exists,
  // as the log shows.
  EXPECT_EQ(host.Generate(tile), launch);
  EXPECT_THAT(log.Take(), HasSubstr("::GenKernelsForCL: Kernel has been created\n"));
}

TEST(GatherTest, DynamicKernelsReadExtentsWhenTheyRun) {
  Host host;
  ZelkOpInfo_V2_0 info = Gathering(0, MakeTensor(Float32, {9, 5, 2}), MakeTensor(Int32, {7}),
                                   MakeTensor(Float32, {7, 5, 2}));
  // An output whose pitch is only known at run time also selects the wrapper_gather entry.
  info.outputs[0].dynamic_pitch = true;
  host.Create(info);
  host.RequestInternalMemory({{{{9, 5, 2}}}, {{{7}}}});
  // The third input and second output are buffers for extents: one number for the indices of rank
  // 1 and three for the output of rank 3. The lines below link them to their tensors through
  // shapeinfo_memhdl.
  TileJob_V2_0 job = host.MakeJob(
      {{{kDram, {9, 5, 2}}, {kDram, {7}}, {kDram, {1}}}, {{kDram, {7, 5, 2}}, {kDram, {3}}}});
  job.inputs[1].shape.dims = {kDynamicDimension};
  job.inputs[1].shapeinfo_memhdl = job.inputs[2].memhdl;
  job.outputs[0].shapeinfo_memhdl = job.outputs[1].memhdl;
  // Whether the output's shape is absent, partly known or entirely unknown with the wrong rank,
  // the launch must stay the same, since the kernel reads the extents from the buffers.
  for (const Dims& output : {Dims{}, Dims{kDynamicDimension, 5, 2}, Dims(4, kDynamicDimension)}) {
    job.outputs[0].shape.dims = output;
    EXPECT_EQ(host.Generate(job),
              "launch gather_int32_dram_dram_l1_dram_bin:wrapper_gather 64/64 \"_L3_Q0\" after 0\n"
              "  buffer in0+0, buffer in1+0, buffer out0+0, buffer local_mem_pool+0, u32 28, "
              "u32 1, u32 9, u32 5, u32 2, u8 3, u8 4, u8 4, u8 0, u8 0, "
              "buffer in2+0, buffer out1+0, u8 1, u8 3, u8 1\n");
  }
  // The statement runs in a child process, so the refusal set up in it doesn't reach later calls
  // of this one. Sixteen arguments are accepted, up to the output's extents, and the next one
  // fails.
  EXPECT_DEATH(
      {
        zelk_platform::RefuseNext("clSetKernelArg", -50, 16);
        host.Generate(job);
      },
      "FATAL: ::GenKernelsForCL\\(\\) setArg\\(tilejob.inputs.at\\(0\\).shape.Rank\\(\\)\\) "
      "failed, err: -50");
}

// What is known of them before the network runs chooses the kernel.
TEST(GatherTest, DynamicTensorsMayHaveNoShapeYet) {
  const std::vector<Operand> inputs = {{kL1, {9, 5}}, {kL1, {2, 3}}};
  // Two ways in which a shape can stand for nothing known yet: no dimensions, or all ones. Both
  // rounds expect the same results.
  for (const Dims& present : {Dims{}, Dims{1, 1, 1, 1}}) {
    const auto dynamic = [&](Tensor_V2_0 tensor, Dims known) {
      tensor.shape.dims = present;
      tensor.original_shape.dims = std::move(known);
      return tensor;
    };
    const Tensor_V2_0 indices = dynamic(MakeTensor(Int32, {}), {2, kDynamicDimension});
    Tensor_V2_0 data = Bytes({9, 5});
    // In the round with empty shapes the data's {9, 5} moves to original_shape as well, so its
    // sizes have to be found there.
    if (present.empty()) std::swap(data.shape, data.original_shape);
    Host host;
    host.Create(Gathering(0, data, indices, dynamic(Bytes({}), {2, kDynamicDimension, 5})));
    // Here the data tile alone is enough, because the indices' sizes come from the known shape,
    // with the unknown one passed through. The way back from output to inputs keeps it too.
    const ShapeOffset output = host.GetOutputShapeOffset({At({9, 5}, {0, 0})}).at(0);
    EXPECT_EQ(output.first.dims, (Dims{2, kDynamicDimension, 5}));
    EXPECT_EQ(host.GetInputShapeOffset({output}).at(1).first.dims, (Dims{2, kDynamicDimension}));
    host.RequestInternalMemory({{{{9, 5}}}, {{{2, 3}}}});
    const std::string launch = host.Generate({inputs, {{kL1, {}}}});
    EXPECT_THAT(launch, HasSubstr("_bin:wrapper_gather "));
    EXPECT_THAT(launch, EndsWith("u8 2, u8 3, u8 0\n"));  // ranks of indices and output

    // Along axis 1 no pool is needed, so the new operator generates without a request of its own.
    // The 2 in the kernel's name is the rank of the indices, taken from {2, unknown} and not from
    // the shape that stands there.
    const uint32_t rows =
        host.Create(Gathering(1, data, indices, dynamic(Bytes({}), {9, 2, kDynamicDimension})));
    EXPECT_EQ(host.GetTileInfo(rows).basic_tile_shape.at(0).dims, (Dims{1, 1}));
    EXPECT_THAT(host.Generate({inputs, {{kL1, {9, 2, 3}}}}, rows),
                HasSubstr("_nn_gather_int8_t_0_2_L1_L1_L1_bin:"));

    // A row of indices leaves the output its axis, which only the known shape tells.
    const Tensor_V2_0 row = dynamic(MakeTensor(Int32, {}), {kDynamicDimension});
    const uint32_t columns =
        host.Create(Gathering(1, data, row, dynamic(Bytes({}), {9, kDynamicDimension})));
    const std::vector<ShapeOffset> tiles = {At({4, 5}, {2, 0}), At({3}, {0})};
    EXPECT_EQ(host.GetOutputShapeOffset(tiles, columns).at(0).first.dims, (Dims{4, 3}));
  }
}

// The present shape {3} has one dimension and original_shape two. The kernel is the one for rank
// 1, so the present shape wins.
TEST(GatherTest, AShapeThatIsThereCountsWhateverRankTheModelKnew) {
  Tensor_V2_0 indices = MakeTensor(Int32, {3});
  indices.original_shape.dims = {kDynamicDimension, kDynamicDimension};
  Host host;
  host.Create(Gathering(1, Bytes({9, 5}), indices, Bytes({9, 3})));
  EXPECT_THAT(host.Generate({{{kL1, {9, 5}}, {kL1, {3}}}, {{kL1, {9, 3}}}}),
              HasSubstr("_nn_gather_int8_t_0_1_L1_L1_L1_bin:"));

  indices.shape.dims = {1};  // as it also stands where nothing is known
  // A lone {1} is ambiguous, but the described output {1, 5} keeps a dimension for it, and so does
  // the tile.
  const uint32_t single = host.Create(Gathering(0, Bytes({9, 5}), indices, Bytes({1, 5})));
  EXPECT_EQ(host.GetOutputShapeOffset({At({9, 5}, {0, 0}), At({1}, {0})}, single).at(0).first.dims,
            (Dims{1, 5}));
}

// L2 counts as dram in the program's name. Int16 indices run the int16 program in the second case,
// but the int32 one when data, indices and output all lie outside L1 and the pool inside.
// One-dimensional Float32 data has no program in either placement tried, so the empty kernel runs
// and an error is logged.
TEST(GatherTest, TypesAndPlacementChooseTheHandWrittenProgram) {
  const std::string empty = "empty_test_bin:empty 256/64 ";
  const struct {
    TensorDataType data, indices;
    Dims shape;
    MemoryType table, index, pool, output;
    std::string launch;
  } cases[] = {
      {Int8, Int32, {9, 5}, kL1, kL1, kL1, kL1, "gather_int32_l1_l1_l1_l1_bin:gather "},
      {Float16, Int16, {9, 5}, kL2, kL1, kDram, kL1, "gather_int16_dram_l1_dram_l1_bin:gather "},
      {Float16, Int16, {9, 5}, kL2, kDram, kL1, kL2, "gather_int32_dram_dram_l1_dram_bin:gather "},
      {UInt8, Int32, {9}, kL1, kL1, kL1, kL1, "gather_1d_int8_l1_l1_l1_l1_bin:gather "},
      {Float16,
       Int16,
       {9},
       kL1,
       kDram,
       kL1,
       kDram,
       "gather_1d_float16_l1_dram_l1_dram_bin:gather "},
      {Float32, Int32, {9}, kL1, kDram, kL1, kDram, empty},
      {Float32, Int32, {9}, kL1, kL1, kDram, kL1, empty},
  };
  for (const auto& c : cases) {
    Host host;
    // Has to be set before the request below, which is when the host places the pool.
    host.placed["local_mem_pool"] = c.pool;
    const Dims output = c.shape.size() == 1 ? Dims{3} : Dims{3, 5};
    host.Create(Gathering(0, MakeTensor(c.data, c.shape), MakeTensor(c.indices, {3}),
                          MakeTensor(c.data, output)));
    host.RequestInternalMemory({{{c.shape}}, {{{3}}}});
    KeptLog log(4);
    EXPECT_THAT(host.Generate({{{c.table, c.shape}, {c.index, {3}}}, {{c.output, output}}}),
                StartsWith("launch " + c.launch));
    EXPECT_EQ(log.TakeWithoutProgram(), c.launch == empty
                                            ? "ERROR: [VLX NN] Gather::no suitable prebuilt "
                                              "kernel, run empty kernel!\n"
                                            : "");
  }
}

TEST(GatherTest, TheLogDescribesTheHandWrittenProgram) {
  const struct {
    TensorDataType data;
    Dims shape;
    MemoryType table, others;
    const char* program;
  } cases[] = {
      {Float16, {9}, kL1, kDram, "1d float16 input0 l1 & input1 dram & tmp l1 & output0 dram"},
      {Float16, {9}, kL1, kL1, "1d float16 input0 l1 & input1 l1 & tmp l1 & output0 l1"},
      {UInt8, {9}, kL1, kL1, "1d int8 input0 l1 & input1 l1 & tmp l1 & output0 l1"},
      {Int8, {9}, kDram, kDram, "1d int8 input0 dram & input1 dram & tmp l1 & output0 dram"},
      {Float16, {9, 5}, kL1, kDram, "input0 L1 & int32 input1 dram & tmp L1 & output0 dram"},
  };
  for (const auto& c : cases) {
    Host host;
    // The output is the data's shape with 3 in place of the first extent, one entry for each
    // index, so it fits both ranks.
    Dims output = c.shape;
    output[0] = 3;
    host.Create(Gathering(0, MakeTensor(c.data, c.shape), MakeTensor(Int32, {3}),
                          MakeTensor(c.data, output)));
    host.RequestInternalMemory({{{c.shape}}, {{{3}}}});
    KeptLog log(1);
    host.Generate({{{c.table, c.shape}, {c.others, {3}}}, {{c.others, output}}});
    // The description has to be the last line written, after all else that level 1 keeps.
    EXPECT_THAT(log.Take(), EndsWith(std::string("\nDEBUG: [VLX NN] ") + c.program + "\n"));
  }
}

TEST(GatherTest, WhatHandWrittenKernelsCantReachIsRefused) {
  const ZelkOpInfo_V2_0 info = Gathering(0, MakeTensor(Float32, {9, 5}), MakeTensor(Int32, {2, 3}),
                                         MakeTensor(Float32, {2, 3, 5}));
  const Operand table{kL1, {9, 5}}, indices{kL1, {2, 3}}, output{kL1, {2, 3, 5}};
  Host host;
  host.Create(info);
  KeptLog log(4);
  // The missing pool is reported first. Taking the log empties it, so the message doesn't appear
  // again in the later comparisons.
  EXPECT_EQ(host.Generate({{table, indices}, {output}}), "refused");
  EXPECT_EQ(log.Take(), "ERROR: [VLX NN] Gather::GenKernels: no internal memory was requested\n");
  host.RequestInternalMemory({{{{9, 5}}}, {{{2, 3}}}});
  // Neither the data nor the indices may have gaps between rows, 8 against 5 and 4 against 3. The
  // output is passed with its pitches, but its extents have to match: indices of 2x3 can't fill
  // 1x3x5.
  EXPECT_EQ(host.Generate({{{kL1, {9, 5}, {9, 8}}, indices}, {output}}), "refused");
  EXPECT_EQ(host.Generate({{table, {kL1, {2, 3}, {2, 4}}}, {output}}), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Gather::GenKernels: no kernel reaches across a pitch of 9x8 in a "
            "tile of 9x5\n"
            "ERROR: [VLX NN] Gather::GenKernels: no kernel reaches across a pitch of 2x4 in a "
            "tile of 2x3\n");
  EXPECT_EQ(host.Generate({{table, indices}, {{kL1, {1, 3, 5}}}}), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Gather::GenKernels: indices of 2x3 don't fit data of 9x5 and an "
            "output of 1x3x5\n");
}

TEST(GatherTest, BytesAreGatheredWhereTheyLie) {
  Host host;
  host.Create(Gathering(1, Bytes({9, 8}), MakeTensor(Int32, {2, 6}), Bytes({9, 2, 6})));
  // The buffers start at 0 and the offsets travel as negated origins, innermost dimension first:
  // -2 for the data's rows, -3 for the indices, -3 and -4 for the output. Strides follow from the
  // pitches, for the output 6, 6 * 2 = 12 and 12 * 9 = 108. The id {0, 1, 2, 3} within {1, 2, 3,
  // 4} becomes 1 * 12 + 2 * 4 + 3 = 23 of 24 tiles. Indices in DRAM are served by the program
  // named for L2.
  const Tile tile{{{kL1, {5, 7}, {8, 8}, {2, 0}}, {kDram, {2, 3}, {2, 6}, {0, 3}}},
                  {{kL2, {5, 2, 3}, {9, 2, 6}, {4, 0, 3}}},
                  {0, 1, 2, 3},
                  {1, 2, 3, 4}};
  const std::string kernel = "_kernel_nn_gather_int8_t_0_2_output_s0_x_bx___block_id_x_84fcb7";
  KeptLog log(1);
  EXPECT_EQ(host.Generate(tile), "launch " + kernel + "_nn_gather_int8_t_0_2_L1_L2_L2_bin:" +
                                     kernel + " 64x1x1/64x1x1 \"" + kernel + "_L3_Q23\" after 0\n" +
                                     "  buffer in0+0, buffer in1+0, buffer out0+0, " + Words({-1}) +
                                     ", u8 255, " + Words({1073741824}) + ", u8 19, " +
                                     Words({0,  -2, 0, 0, 8,  64, 64,                 // data
                                            -3, 0,  0, 0, 6,  12, 12,                 // indices
                                            3,  2,  5, 1, -3, 0,  -4, 0, 6, 12, 108,  // output
                                            35}) +
                                     ", local 1, " + Words({0, 0, 0}) + "\n");
  EXPECT_THAT(log.Take(), HasSubstr("[Halide] Gather::GenKernels: [23/24]\n"));
}

// In the names, the first number counts the data's dimensions after the axis and the second is the
// rank of the indices. Axis 1 of {2, 9, 4, 5} leaves 2 and indices {3} have rank 1, hence 2_1.
TEST(GatherTest, TheGeneratedKernelIsThatOfTypeAxisAndIndices) {
  const struct {
    TensorDataType type;
    int32_t axis;
    Dims data, indices, output;
    const char* name;
  } cases[] = {
      {UInt8, 1, {2, 9, 8}, {3}, {2, 3, 8}, "nn_gather_uint8_t_1_1"},
      {Int8, 3, {2, 3, 4, 9}, {3}, {2, 3, 4, 3}, "nn_gather_int8_t_0_1"},
      {Int8, 1, {2, 9, 4, 5}, {3}, {2, 3, 4, 5}, "nn_gather_int8_t_2_1"},
      {UInt8, 1, {2, 9}, {1, 1, 2, 3}, {1, 2, 3, 2}, "nn_gather_uint8_t_0_4"},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Gathering(c.axis, Bytes(c.data, c.type), MakeTensor(Int32, c.indices),
                          Bytes(c.output, c.type)));
    EXPECT_THAT(host.Generate({{{kL1, c.data}, {kL1, c.indices}}, {{kL1, c.output}}}),
                HasSubstr(std::string("84fcb7_") + c.name + "_L1_L1_L1_bin:_kernel_" + c.name));
  }
}

TEST(GatherTest, DescriptionsWithoutAKernelAreRefused) {
  Host host;
  // Creating the operator succeeds even though no kernel takes three-dimensional indices along
  // axis 1. The lack shows only afterwards, as a refused tile and as tile information without
  // shapes.
  host.Create(
      Gathering(1, Bytes({2, 9, 4, 5}, UInt8), MakeTensor(Int32, {1, 1, 3}), Bytes({3}, UInt8)));
  const Tile tile{{{kL1, {2, 9, 4, 5}}, {kL1, {1, 1, 3}}}, {{kL1, {3}}}};
  EXPECT_EQ(host.Generate(tile), "refused");
  EXPECT_TRUE(host.GetTileInfo().basic_tile_shape.empty());
}

TEST(GatherTest, RefusedCallsEndTheProcess) {
  Host host;
  host.Create(Gathering(0, MakeTensor(Float32, {9, 5}), MakeTensor(Int32, {3}),
                        MakeTensor(Float32, {3, 5})));
  host.RequestInternalMemory({{{{9, 5}}}, {{{3}}}});
  // The first taken calls succeed and the next one returns -50. Each use runs inside a death test
  // and so in its own process, which keeps one refusal from affecting the next.
  const auto generate = [&](const char* call, int taken) {
    zelk_platform::RefuseNext(call, -50, taken);
    host.Generate({{{kL1, {9, 5}}, {kL1, {3}}}, {{kL1, {3, 5}}}});
  };
  // Arguments 0 to 2 are data, indices and output, so the fourth call sets the pool. The later
  // count of 17 covers four buffers, the pool's size and twelve extents, after which the data's
  // rank follows.
  EXPECT_DEATH(generate("clSetKernelArg", 3),
               "::GenKernelsForCL::GenKernels: setArg\\(tmpBufMemObj\\) failed, err: -50");
  EXPECT_DEATH(generate("clSetKernelArg", 17),
               "::GenKernelsForCL\\(\\) setArg\\(uc_table_rank\\) failed, err: -50");
  EXPECT_DEATH(generate("clBatchNDRangeKernelVLX", 0),
               "::GenKernelsForCL\\(\\) enqueue failed, err: -50");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
