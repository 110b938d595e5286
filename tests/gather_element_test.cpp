/*
 * Puts descriptions and tiles of the gather-elements operator through a Host and compares its
 * answers as text. The support check yields a reason, which is empty when the description is
 * accepted, and Generate yields the recorded launch or "refused". Descriptions come from the two
 * Gathering overloads and are altered where a case needs it. Before a tile can become a launch,
 * the operator has to be created and its internal memory requested, in this order. KeptLog catches
 * messages that the returned text lacks.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::HasSubstr;

// From the last axis, unless the JSON text says otherwise.
ZelkOpInfo_V2_0 Gathering(const Tensor_V2_0& data, const Dims& indices, const Tensor_V2_0& output,
                          const char* json = R"({"axis": -1})") {
  // The indices are Int32 here, so a case that needs another index type has to change inputs[1]
  // afterwards.
  return DescribeCustom("VLXEXT_GATHER_ELEMENTS", {data, MakeTensor(Int32, indices)}, {output},
                        json);
}

// Data and output share type, scale 0.5 and zero point 3, and the output has the shape of the
// indices. The checks on types and quantization therefore pass unless a case replaces a tensor.
ZelkOpInfo_V2_0 Gathering(TensorDataType type, const Dims& data, const Dims& indices,
                          const char* json = R"({"axis": -1})") {
  return Gathering(MakeTensor(type, data, 0.5f, 3), indices, MakeTensor(type, indices, 0.5f, 3),
                   json);
}

// Each case departs from an accepted description in what its reason names, and an empty reason
// means acceptance. For the size limit, 2^15 * 2^15 floats of 4 bytes make 2^32 bytes and are
// refused, while 2^15 * 2^14 make 2^31 and pass. With data {2, 3, 9} and indices {2, 4, 1} the 4
// exceeds the 3 outside the gathered axis. An axis written as 1.0 counts as none. Different scales
// matter for Int8 but not for Int16.
TEST(GatherElementTest, ReasonsOfTheSupportCheck) {
  const std::string too_large = "I/O size over zelk buffer size";
  const std::string other_axis = "Only support axis = -1 (last dimension)";
  const std::string more_indices = "index dim  should be less than data except axis dim";
  const std::string other_scale = "I/O must be in the same scale and zero point";
  const std::string no_axis = "The description has no axis";
  // Along the gathered last axis the indices may be longer than the data, here 7 against 5.
  const Dims rows = {3, 5}, indices = {3, 7};
  const Tensor_V2_0 data = MakeTensor(Int8, rows, 0.5f, 3);
  ZelkOpInfo_V2_0 three_inputs = Gathering(Int8, rows, indices);
  three_inputs.inputs.push_back(data);
  ZelkOpInfo_V2_0 wide_indices = Gathering(Int8, rows, indices);
  wide_indices.inputs[1].type = Int64;
  const struct {
    ZelkOpInfo_V2_0 info;
    std::string reason;
  } cases[] = {
      {Gathering(Int8, rows, indices), ""},
      {Gathering(UInt32, {9}, {2}, R"({"axis": 0})"), ""},
      {Gathering(Float16, rows, indices, R"({"axis": 1})"), ""},
      {three_inputs, "Input number(3) is not supported!"},
      {Gathering(Int8, {1, 1, 1, 1, 5}, indices), "Input shape dimension(5) is not supported!"},
      {Gathering(Bool, rows, indices), "Input data type(bool) is not supported!"},
      {Gathering(Bfloat16, rows, indices), "Input data type(Bfloat16) is not supported!"},
      {wide_indices, "Input data type(Int64) is not supported!"},
      {Gathering(data, indices, MakeTensor(UInt8, indices, 0.5f, 3)),
       "Input data type is not equal to output data type"},
      {Gathering(Float32, {1 << 15, 1 << 15}, {1, 1}), too_large},
      {Gathering(Float32, {1 << 15, 1 << 14}, {1, 1}), ""},
      {Gathering(Int8, rows, {7}), "Inputs rank should be the same"},
      {Gathering(Int8, rows, indices, R"({"axis": 0})"), other_axis},
      {Gathering(Int8, rows, indices, R"({"axis": -2})"), other_axis},
      {Gathering(Int8, rows, indices, R"({"axis": 1.0})"), no_axis},
      {Gathering(Int8, rows, indices, nullptr), no_axis},
      {Gathering(Int8, {2, 3, 9}, {2, 4, 1}), more_indices},
      {Gathering(data, indices, MakeTensor(Int8, indices, 0.25f, 3)), other_scale},
      {Gathering(data, indices, MakeTensor(Int8, indices, 0.5f, 4)), other_scale},
      {Gathering(data, indices, MakeTensor(Int8, indices)), other_scale},
      {Gathering(MakeTensor(UInt8, rows), indices, MakeTensor(UInt8, indices)), ""},
      {Gathering(MakeTensor(Int16, rows, 0.5f, 0), indices, MakeTensor(Int16, indices)), ""},
  };
  // Printing the description identifies the failing row of the table.
  for (const auto& c : cases) EXPECT_EQ(Host::Refusal(c.info), c.reason) << c.info;
}

// With rank 2, axis 2 fails because 2 >= 2 holds, and axis -3 because it lies below -2. The
// expected lines show both comparisons evaluated, 1 for true and 0 for false.
TEST(GatherElementTest, AnAxisThatTheDataLacksIsExplained) {
  const struct {
    const char* json;
    const char* lines;
  } cases[] = {
      {R"({"axis": 2})",
       "axis = 2\ninput_rank = 2\n(axis >= input_rank) = 1\n(axis > -input_rank) = 1\n"},
      {R"({"axis": -3})",
       "axis = -3\ninput_rank = 2\n(axis >= input_rank) = 0\n(axis > -input_rank) = 0\n"},
  };
  for (const auto& c : cases) {
    // The explanation goes to standard output and not to the log, so capturing has to begin before
    // the check runs.
    testing::internal::CaptureStdout();
    EXPECT_EQ(Host::Refusal(Gathering(Int8, {3, 5}, {3, 7}, c.json)),
              "Axis should be smaller than input rank");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), c.lines);
  }
}

// The JSON text that Gathering supplies still asks for the last axis, yet axis 0 from the options
// is what gets refused. Options of another type are not a reason to fall back on the JSON text:
// the description then counts as having no axis. The description points to the local options, so
// changing mAxis is enough for the next check.
TEST(GatherElementTest, BuiltinOptionsComeFirst) {
  GatherElementsOptions options;
  options.mAxis = 0;
  ZelkOpInfo_V2_0 info = Gathering(Int8, {3, 5}, {3, 7});
  info.opcode = static_cast<int32_t>(GATHER_ELEMENTS);
  info.option = &options;
  EXPECT_EQ(Host::Refusal(info), "Only support axis = -1 (last dimension)");
  options.mAxis = 1;
  EXPECT_EQ(Host::Refusal(info), "");
  SplitOptions split;
  info.option = &split;
  EXPECT_EQ(Host::Refusal(info), "The description has no axis");
}

// Unknown sizes in indices and output pass, but one in the data is refused. That refusal carries
// no reason, hence "no reason", and only the log explains it.
TEST(GatherElementTest, OnlyTheDataHasToBeStatic) {
  ZelkOpInfo_V2_0 info = Gathering(Int8, {3, 5}, {3, 7});
  flatbuf::ZelkOpSerializer serializer;
  EXPECT_TRUE(OpApiV2_isDynamicShapeSupportedFn(serializer.SerializeZelkOpInfo(info)));
  info.inputs[1].original_shape.dims = info.outputs[0].original_shape.dims = {3, kDynamicDimension};
  EXPECT_EQ(Host::Refusal(info), "");
  info.inputs[0].original_shape.dims = {1, kDynamicDimension};
  KeptLog log(4);
  EXPECT_EQ(Host::Refusal(info), "no reason");
  EXPECT_EQ(log.Take(), "ERROR: GatherElement input0 should not be dynamic\n");
}

// Kernels read no sizes when they run.
TEST(GatherElementTest, TilesOfDynamicTensorsNeedTheirSizes) {
  // A job made from the whole tile has actual sizes and gets its launch even though the
  // description is dynamic. As soon as one size of the output tile is unknown, the same operator
  // refuses.
  ZelkOpInfo_V2_0 info = Gathering(Int8, {3, 5}, {3, 7});
  info.inputs[1].original_shape.dims = info.outputs[0].original_shape.dims = {3, kDynamicDimension};
  Host host;
  host.Create(info);
  host.RequestInternalMemory({});
  TileJob_V2_0 job = host.MakeJob(WholeTile(info, kDram));
  EXPECT_THAT(host.Generate(job), HasSubstr("vlxapi_gatherelement_int8_dram_bin"));
  job.outputs[0].shape.dims = {3, kDynamicDimension};
  EXPECT_EQ(host.Generate(job), "refused");

  // Without a present shape, the output's sizes come from original_shape, so the unknown one is
  // passed on as it is. The operator created next is the host's second, which the argument 1
  // selects in the calls below.
  info.outputs[0].shape.dims.clear();  // the description has none yet
  host.Create(info);
  EXPECT_EQ(host.GetOutputShapeOffset({At({3, 5}, {0, 0})}, 1).at(0).first.dims,
            (Dims{3, kDynamicDimension}));
  host.RequestInternalMemory({}, 1);
  EXPECT_THAT(host.Generate(WholeTile(Gathering(Int8, {3, 5}, {3, 7}), kDram), 1),
              HasSubstr("vlxapi_gatherelement_int8_dram_bin"));
}

TEST(GatherElementTest, RequestsThePoolWhoseSizeItExports) {
  Host host;
  host.Create(Gathering(Int8, {3, 5}, {3, 7}));
  EXPECT_EQ(host.GetFusionInfo().type, kNoFusion);
  EXPECT_FALSE(host.GetFusionInfo().io_to_l1);
  EXPECT_EQ(host.GetTileInfo().type, kPlainTiles);
  EXPECT_TRUE(host.RequestInternalMemory({}));
  // Finds the constant by its mangled name in the running process. Renaming it, moving it to
  // another scope or no longer exporting it makes the lookup return null, which the assertion
  // catches before the pointer is read.
  const void* size = dlsym(RTLD_DEFAULT, "_ZN6brivon4zelk3ops13GatherElement15kMemoryPoolSizeE");
  ASSERT_NE(size, nullptr);
  EXPECT_EQ(host.requests,
            "local_mem_pool 1 " + std::to_string(*static_cast<const uint32_t*>(size)) + "\n");
  // Pins the number itself, since the comparison above would also hold if request and constant
  // changed together.
  EXPECT_EQ(host.requests, "local_mem_pool 1 450000\n");
}

// Creating the operator is not enough: the launch passes the pool as an argument, so Generate
// refuses until RequestInternalMemory has run.
TEST(GatherElementTest, TilesNeedTheRequestedMemory) {
  const ZelkOpInfo_V2_0 info = Gathering(Int8, {3, 5}, {3, 7});
  Host host;
  host.Create(info);
  KeptLog log(4);
  EXPECT_EQ(host.Generate(WholeTile(info, kDram)), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] GatherElement::GenKernels: no internal memory was requested\n");
}

// Memory starts with the tile. Rows may be padded where the kernel learns their distance.
TEST(GatherElementTest, EachElementSizeHasItsProgram) {
  // The program depends on the element size alone: UInt8 shares that of Int8, Float16 runs the one
  // for 16 bits and UInt32 the one for 32.
  const struct {
    TensorDataType type;
    const char* program;
    uint32_t element_size;
  } cases[] = {{Int8, "int8", 1}, {UInt8, "int8", 1}, {Float16, "int16", 2}, {UInt32, "int32", 4}};
  for (const auto& c : cases) {
    Host host;
    host.Create(Gathering(c.type, {2, 5, 9}, {2, 4, 6}));
    host.RequestInternalMemory({});
    // Turns elements into bytes. The data tile starts at {2, 1} with rows 8 apart, so at 2 * 8 + 1
    // = 17 elements, which is byte 17, 34 or 68. The indices stay Int32 and start one row of 6 in,
    // at byte 24.
    const auto at = [&](uint32_t element) { return std::to_string(element * c.element_size); };
    // After the pool's size come the extents of data, indices and output, each filled up to four
    // with leading ones, and then the row distances 8 of the data and 10 of the output. The Q1 in
    // the name is the tile's id.
    EXPECT_EQ(
        host.Generate({.inputs = {{kDram, {5, 7}, {9, 8}, {2, 1}}, {kL1, {4, 6}, {9, 6}, {1, 0}}},
                       .outputs = {{kDram, {4, 6}, {4, 10}}},
                       .id = {1},
                       .count = {2}}),
        std::string("launch vlxapi_gatherelement_") + c.program +
            "_dram_bin:vlxapi_gatherelement 256/64 \"vlxext_gather_elements_L3_Q1\" after 0\n"
            "  buffer in0+" +
            at(17) +
            ", buffer in1+24, buffer out0+0, buffer local_mem_pool+0, "
            "u32 450000, u32 1, u32 1, u32 5, u32 7, u32 1, u32 1, u32 4, u32 6, "
            "u32 1, u32 1, u32 4, u32 6, u32 8, u32 10\n");
  }
}

TEST(GatherElementTest, OtherPlacementsRunTheEmptyKernel) {
  const ZelkOpInfo_V2_0 info = Gathering(Int8, {3, 5}, {3, 7});
  const struct {
    MemoryType data, output;
    bool is_served;
  } cases[] = {{kDram, kDram, true}, {kL2, kDram, true},  {kL2, kL2, true},
               {kL1, kL1, false},    {kDram, kL1, false}, {kNoMemory, kNoMemory, false}};
  // Data and output have to lie in DRAM or L2. Anything else still launches, but the empty kernel,
  // and leaves an error in the log.
  for (const auto& c : cases) {
    Host host;
    host.Create(info);
    host.RequestInternalMemory({});
    Tile tile = WholeTile(info);
    tile.inputs[0].kind = c.data;
    tile.outputs[0].kind = c.output;
    KeptLog log(4);
    // Compares two truth values, so a served placement passes with any text but the empty launch.
    EXPECT_EQ(host.Generate(tile) ==
                  "launch empty_test_bin:empty 256/64 \"vlxext_gather_elements_L3_Q0\" after 0\n",
              !c.is_served);
    EXPECT_EQ(log.TakeWithoutProgram(),
              c.is_served ? ""
                          : "ERROR: VLXEXT_GATHER_ELEMENTS::CreateKernelForTarget: "
                            "kernel Unsupported build combination!: Run empty kernel!\n");
  }
}

TEST(GatherElementTest, PaddingThatKernelsDontKnowIsRefused) {
  const Dims cube = {2, 3, 5};
  Host host;
  host.Create(Gathering(Int8, cube, cube));
  host.RequestInternalMemory({});
  KeptLog log(4);
  // Three layouts are refused in either memory: planes of data 4 rows apart that have only 3, rows
  // of indices 6 apart that have only 5, and planes of output with a gap. The launch carries row
  // distances for data and output only, so no argument could describe these.
  for (const MemoryType kind : {kL2, kDram}) {
    const Operand whole{kind, cube};
    const Tile cases[] = {
        {{{kind, cube, {2, 4, 5}}, whole}, {whole}},
        {{whole, {kind, cube, {2, 3, 6}}}, {whole}},
        {{whole, whole}, {{kind, cube, {2, 4, 5}}}},
    };
    for (const Tile& tile : cases) {
      EXPECT_EQ(host.Generate(tile), "refused");
      EXPECT_THAT(log.Take(), HasSubstr("GenKernels: no kernel reaches across a pitch of 2x"));
    }
  }
}

TEST(GatherElementTest, TilesThatLackRowsAreRefused) {
  const Operand four = {kDram, {4, 5}}, two = {kDram, {2, 5}};
  Host host;
  host.Create(Gathering(Int8, four.shape, four.shape));
  host.RequestInternalMemory({});
  // Data may have more rows than the indices, 4 against 2 here, but not fewer. The output needs
  // exactly the rows of the indices.
  EXPECT_NE(host.Generate(Tile{{four, two}, {two}}), "refused");
  EXPECT_EQ(host.Generate(Tile{{two, four}, {four}}), "refused");
  EXPECT_EQ(host.Generate(Tile{{four, four}, {two}}), "refused");
}

TEST(GatherElementTest, TheLogTellsHowAKernelWasChosen) {
  const ZelkOpInfo_V2_0 info = Gathering(Int8, {3, 5}, {3, 7});
  Host host;
  host.Create(info);
  host.RequestInternalMemory({});
  // Level 1 also keeps the debug lines, among them the build flags. Int8 data appears there as
  // char, Int32 indices as int, and operands in DRAM as __global.
  KeptLog log(1);
  host.Generate(WholeTile(info, kDram));
  EXPECT_THAT(
      log.Take(),
      HasSubstr("cl_flags =  -lvlx_ate_desc -cl-print-log -cl-hw-logger -DINDEX_DATA_TYPE=int"
                " -DINDEX_UNI_PTR_T=uni_global_int_ptr_t -DTABLE_DATA_TYPE=char"
                " -DOUTPUT_DATA_TYPE=char -DTABLE_UNI_PTR_T=uni_global_char_ptr_t"
                " -DOUTPUT_UNI_PTR_T=uni_global_char_ptr_t"
                " -DOUTPUT_TILE_UNI_PTR_T=uni_fast_global_char_ptr_t -DTABLE_ADDR_SPACE=__global"
                " -DINDEX_ADDR_SPACE=__global -DOUTPUT_ADDR_SPACE=__global"
                " -DINDEX_TILE_UNI_PTR_T=uni_fast_global_int_ptr_t -cl-restrict-access"
                " -cl-opt-sw-pipeline\n"));
}

}  // namespace
}  // namespace brivon::zelk::ops::test
