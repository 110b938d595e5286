// CEIL, Floor, ROUND and NnLog: one design, told apart by their tables.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using testing::HasSubstr;
using testing::StartsWith;

// The tests expect this name for CEIL, ROUND and LOG alike; the tag behind it in the program's
// name tells them apart. Floor has a kernel of its own.
constexpr char kRowKernel[] = "_kernel_output_s0___outermost___block_id_xda39a3ee5e6b4b0d3255";
constexpr char kFloorKernel[] = "_kernel_output_s0___outermost___block_id_xdba3bbcc987977fa4fdc";

ZelkOpInfo_V2_0 Unary(BuiltinOperator opcode, TensorDataType type, const Dims& dims) {
  return Describe(opcode, {MakeTensor(type, dims)}, {MakeTensor(type, dims)});
}

TEST(RoundingTest, ReasonsOfTheSupportChecks) {
  const std::string types = "Input data type is not equal to output data type";
  const std::string no_f32 = "data type(Float32) is not supported!";
  const std::string too_large = "Dim 0 of Input 0(131073) is not between 1 and 131072";
  const std::string zero = "Dim 1 of Input 0(0) is not between 1 and 131072";
  const std::string shapes = "Input shape0(2x3) is not equal to output shape0(3x2)";
  // The four reasons differ because the checks run in a different order. For a Float16 input of
  // 4x0 and a Float32 output, ROUND reports the size of 0, CEIL and LOG the unequal types, and
  // Floor the output type it doesn't take. ROUND also accepts 2x3 against 3x2, which the others
  // refuse. For 131073 against 131072 all four name the size, not the unequal shapes.
  const struct {
    Tensors inputs, outputs;
    std::string ceil, floor, log, round;
  } cases[] = {
      {{F16({4, 5})}, {F16({4, 5})}, "", "", "", ""},
      {{F32({4, 5})}, {F32({4, 5})}, "", "Input " + no_f32, "", ""},
      {{F16({4, 5})}, {F32({4, 5})}, types, "Output " + no_f32, types, types},
      {{F16({4, 0})}, {F32({4, 5})}, types, "Output " + no_f32, types, zero},
      {{F16({2, 3})}, {F16({3, 2})}, shapes, shapes, shapes, ""},
      {{F16({131073})}, {F16({131072})}, too_large, too_large, too_large, too_large},
      {{F16({131072, kDynamicDimension})}, {F16({131072, kDynamicDimension})}, "", "", "", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(CEIL, c.inputs, c.outputs)), c.ceil);
    EXPECT_EQ(Host::Refusal(Describe(FLOOR, c.inputs, c.outputs)), c.floor);
    EXPECT_EQ(Host::Refusal(Describe(LOG, c.inputs, c.outputs)), c.log);
    EXPECT_EQ(Host::Refusal(Describe(ROUND, c.inputs, c.outputs)), c.round);
  }
  for (const BuiltinOperator opcode : {CEIL, FLOOR, LOG, ROUND}) {
    EXPECT_EQ(Host::Refusal(Describe(opcode, {F16({4}), F16({4})}, {F16({4})})),
              "Input number(2) is not supported!");
    EXPECT_EQ(Host::Refusal(Describe(opcode, {F16({4})}, {})),
              "Output number(0) is not supported!");
    EXPECT_EQ(Host::Refusal(Unary(opcode, Bfloat16, {1, 1, 1, 1, 4})),
              "Input shape dimension(5) is not supported!");
  }
  for (const char* name : {"CEIL", "nn_Log", "ROUND"}) {
    EXPECT_EQ(Host::Refusal(DescribeCustom(name, {F32({4})}, {F32({4})})), "");
  }
}

TEST(RoundingTest, DynamicDescriptionsArePlannedButNotSupported) {
  // A description counts as dynamic through either of two marks: an open size in the original
  // shape, or a dynamic pitch. The tensors themselves keep their known shape of 1x8.
  ZelkOpInfo_V2_0 shape = Unary(ROUND, Float32, {1, 8}), pitch = Unary(ROUND, Float16, {1, 8});
  shape.inputs[0].original_shape.dims = {1, kDynamicDimension};
  pitch.outputs[0].dynamic_pitch = true;
  for (ZelkOpInfo_V2_0 info : {shape, pitch}) {
    for (const BuiltinOperator opcode : {CEIL, ROUND, LOG}) {
      info.opcode = static_cast<int32_t>(opcode);
      // CEIL ignores both marks and supports the description like a static one. ROUND and LOG
      // refuse it without naming a reason, but still plan it and generate its launches.
      const bool is_planned = opcode != CEIL;
      flatbuf::ZelkOpSerializer serializer;
      EXPECT_EQ(Host::Refusal(info), is_planned ? "no reason" : "");
      EXPECT_EQ(OpApiV2_isDynamicShapeSupportedFn(serializer.SerializeZelkOpInfo(info)),
                is_planned);

      Host host;
      host.Create(info);
      EXPECT_TRUE(host.RequestInternalMemory({{{{1, 8}}}}));
      // Both sizes come to 1024 elements, of 4 bytes for Float32 and 2 bytes for Float16.
      const std::string size = info.inputs[0].type == Float32 ? "4096" : "2048";
      EXPECT_EQ(host.requests, is_planned ? "shared 1 " + size + "\n" : "");
      // One answer comes back even though no input was given.
      EXPECT_EQ(host.GetOutputShapeOffset({}).size(), 1u);
      EXPECT_THAT(host.Generate({.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}}),
                  StartsWith("launch " + std::string(kRowKernel)));
    }
  }
}

TEST(RoundingTest, OperandsOfDynamicDescriptionsMayHaveNoSizeYet) {
  const Dims known = {1, 8}, open = {1, kDynamicDimension};
  // Ways in which an operand's shape can be given: known, empty, with an open size, or made up of
  // placeholder ones. Each is tried on both sides, under each mark and for both operators, which
  // makes 6 * 6 * 4 * 2 = 288 hosts.
  const Dims sizes[] = {known, {}, {1, 1}, open, Dims(4, 1), Dims(4, kDynamicDimension)};
  const std::function<void(ZelkOpInfo_V2_0&)> marks[] = {
      [&](ZelkOpInfo_V2_0& info) { info.inputs[0].original_shape.dims = open; },
      [&](ZelkOpInfo_V2_0& info) { info.outputs[0].original_shape.dims = open; },
      [](ZelkOpInfo_V2_0& info) { info.inputs[0].dynamic_pitch = true; },
      [](ZelkOpInfo_V2_0& info) { info.outputs[0].dynamic_pitch = true; },
  };
  for (const BuiltinOperator opcode : {ROUND, LOG}) {
    for (const auto& mark_dynamic : marks) {
      for (const Dims& input : sizes) {
        for (const Dims& output : sizes) {
          ZelkOpInfo_V2_0 info =
              Describe(opcode, {MakeTensor(Float32, input)}, {MakeTensor(Float32, output)});
          mark_dynamic(info);
          Host host;
          host.Create(info);
          const ShapeOffset whole = At(known, {0, 0});
          // The output tile is the shape that the host itself made from the input, not a fixed
          // one. Whatever the description says, the launch must cover 8 elements, those of the
          // known 1x8.
          const Dims made = host.GetOutputShapeOffset({whole}).at(0).first.dims;
          EXPECT_THAT(host.Generate(Tile{{{kL1, known}}, {{kL1, made}}}),
                      HasSubstr("buffer in0+0, buffer out0+0, u32 8, "));
        }
      }
    }
  }
}

TEST(RoundingTest, WhatIsKnownOfADynamicShapeCounts) {
  ZelkOpInfo_V2_0 info = Unary(LOG, Float16, {});
  // The tensor's own shape is empty, so the basic tile can only come from the original shape: 100
  // is cut to 64, and the open size stays open.
  info.inputs[0].original_shape.dims = {1, kDynamicDimension, 100, 8};
  Host host;
  host.Create(info);
  EXPECT_EQ(host.GetTileInfo().basic_tile_shape.at(0).dims, (Dims{1, kDynamicDimension, 64, 8}));

  const Tile tile{{{kL1, {8}}}, {{kL1, {8}}}};
  KeptLog log(3);
  // Too many dimensions in an original shape are refused as well. Once both sides have five, the
  // message names the input, so that side is checked first.
  info.outputs[0].original_shape.dims = Dims(5, kDynamicDimension);
  EXPECT_EQ(host.Generate(tile, host.Create(info)), "refused");
  EXPECT_THAT(log.Take(), HasSubstr("Output shape dimension(5) is not supported!"));
  info.inputs[0].original_shape.dims = Dims(5, kDynamicDimension);
  EXPECT_EQ(host.Generate(tile, host.Create(info)), "refused");
  EXPECT_THAT(log.Take(), HasSubstr("Input shape dimension(5) is not supported!"));
}

TEST(RoundingTest, TilesHoldAllBatchesAndChannels) {
  // For four dimensions the size at the axis becomes 1, unless it is open, and the third is
  // limited: 100 becomes 64 for CEIL and 1 for Floor, while the 30 of ROUND fits and stays. With
  // three dimensions the last alone is kept, and with fewer there is no axis, which -1 says, and
  // each size is 1.
  const struct {
    BuiltinOperator opcode;
    Dims shape;
    int axis;
    Dims basic;
  } cases[] = {
      {CEIL, {1, 32, 100, 300}, 1, {1, 1, 64, 300}},
      {FLOOR, {1, 32, 100, 300}, 1, {1, 1, 1, 300}},
      {ROUND, {2, 3, 30, 4}, 1, {2, 1, 30, 4}},
      {ROUND, {1, kDynamicDimension, 100, 8}, 1, {1, kDynamicDimension, 64, 8}},
      {LOG, {7, 40, 3}, 0, {1, 1, 3}},
      {FLOOR, {7, 40, 3}, 0, {1, 1, 3}},
      {CEIL, {5, 6}, -1, {1, 1}},
      {LOG, {5}, -1, {1}},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Unary(c.opcode, Float16, c.shape));
    EXPECT_EQ(host.GetFusionInfo().type, 1);
    const TileInfo_V2_0 info = host.GetTileInfo();
    EXPECT_EQ(info.type, 1);
    EXPECT_EQ(info.data_format, 1);
    EXPECT_EQ(info.tile_axis, c.axis);
    ASSERT_EQ(info.basic_tile_shape.size(), 1u);
    EXPECT_EQ(info.basic_tile_shape[0].dims, c.basic);
    EXPECT_TRUE(host.RequestInternalMemory({}));
    EXPECT_EQ(host.requests, "");  // only dynamic shapes need some
  }
}

TEST(RoundingTest, MostKernelsTakeATileAsOneRow) {
  const struct {
    BuiltinOperator opcode;
    TensorDataType type;
    const char* tag;
  } variants[] = {
      {CEIL, Float16, "ceil_f16"},   {CEIL, Float32, "ceil_float32"},
      {ROUND, Float16, "round_f16"}, {ROUND, Float32, "round_float32"},
      {LOG, Float16, "log_f16"},     {LOG, Float32, "log_float32"},
  };
  // The arguments are the number of elements, the full blocks of 256 among them, and whether a
  // rest remains. 1x3x100 gives 300 elements, hence one block and a rest of 44; 255 gives no block
  // and a rest; 2x8x32x32 gives 16384 = 64 * 256 and none.
  const std::pair<Dims, const char*> tiles[] = {
      {{256}, "u32 256, u32 1, u8 0"},
      {{1, 3, 100}, "u32 300, u32 1, u8 1"},
      {{255, 1}, "u32 255, u32 0, u8 1"},
      {{2, 8, 32, 32}, "u32 16384, u32 64, u8 0"},
  };
  const std::string kernel = kRowKernel;
  for (const auto& variant : variants) {
    Host host;
    host.Create(Unary(variant.opcode, variant.type, {4, 64, 64, 64}));
    for (const auto& [dims, arguments] : tiles) {
      EXPECT_EQ(
          host.Generate(
              {.inputs = {{kL1, dims}}, .outputs = {{kL1, dims}}, .id = {1, 1}, .count = {2, 2}}),
          "launch " + kernel + "_" + variant.tag + "_L1_bin:" + kernel + " 64x1x1/64x1x1 \"" +
              kernel + "_L3_Q3\" after 0\n  buffer in0+0, buffer out0+0, " + arguments +
              ", local 1\n");
    }
  }
}

TEST(RoundingTest, FloorFollowsATileAlongItsDimensions) {
  const std::string kernel = kFloorKernel;
  // Origins are negated offsets, and neighbouring dimensions without a gap are merged, so 1x2x3x4
  // becomes one row of 24. In the third case the input pitch of 3x600 gives strides of 600 and 3 *
  // 600 = 1800, and its offset of 1 and 7 gives origins of -1 and -7. 513 elements are two blocks
  // of 256 and a rest, and the row ends at 513 - 5 = 508 on the output side.
  const struct {
    Operand input, output;
    std::vector<int32_t> arguments;
  } cases[] = {
      // input origin 2 3, strides 1 2 3; output extents; input origin 0; output origin 1 2 3,
      // strides 1 2 3; rest, end, full blocks; input origin 1; output origin 0
      {{kL1, {1, 2, 3, 4}}, {kL1, {1, 2, 3, 4}}, {0, 0, 24, 24, 24, 24, 1,  1, 1, 0, 0,
                                                  0, 0, 24, 24, 24, 1,  24, 0, 0, 0}},
      {{kL1, {1, 1, 2, 3}, {1, 1, 2, 8}}, {kL1, {1, 1, 2, 3}}, {0, 0, 8, 16, 16, 3, 2, 1, 1, 0, 0,
                                                                0, 0, 3, 6,  6,  1, 3, 0, 0, 0}},
      {{kL1, {2, 513}, {3, 600}, {1, 7}},
       {kL1, {2, 513}, {4, 520}, {1, 5}},
       {0, 0, 600, 1800, 1800, 513, 2, 1, 1, -7, -1, 0, 0, 520, 2080, 2080, 1, 508, 2, -1, -5}},
      // An origin so far off that the end of a row wraps.
      {{kL1, {2, 8}},
       {kL1, {2, 8}, {}, {0, 0x80000001}},
       {0, 0, 8, 16, 16, 8, 2, 1, 1, 0, 0, 0, 0, 8, 16, 16, 1, INT32_MIN + 7, 0, 0, INT32_MAX}},
      {{kL1, {512}}, {kL1, {512}}, {0, 0, 512, 512, 512, 512, 1,   1, 1, 0, 0,
                                    0, 0, 512, 512, 512, 0,   512, 2, 0, 0}},
  };
  Host host;
  host.Create(Unary(FLOOR, Float16, {4, 4, 4, 1024}));
  for (const auto& c : cases) {
    // The output comes before the input here, the other way round than in the launches of the row
    // kernel.
    EXPECT_EQ(host.Generate({.inputs = {c.input}, .outputs = {c.output}}),
              "launch " + kernel + "_nn_Floor_L1_bin:" + kernel + " 64x1x1/64x1x1 \"" + kernel +
                  "_L3_Q0\" after 0\n  buffer out0.fast+0, buffer in0.fast+0, " +
                  Words(c.arguments) + ", local 1\n");
  }
}

TEST(RoundingTest, ElsewhereTheEmptyKernelStandsIn) {
  // The reports are compared letter by letter, and their wording differs between the variants, so
  // each case spells out its own.
  const std::string rows = kRowKernel, prefix = "ERROR: [Halide] " + rows + "::GenKernels: ";
  const std::string plain = "Unsupported build combination! Run empty kernel!\n";
  const struct {
    BuiltinOperator opcode;
    TensorDataType type;
    std::string kernel, report;
  } cases[] = {
      {CEIL, Float16, rows, prefix + "Unsuppported build combination! Run empty kernel!\n"},
      {CEIL, Float32, rows, prefix + "Unsupported build combination!Run empty kernel!\n"},
      {ROUND, Float32, rows, prefix + plain},
      {LOG, Float16, rows, prefix + plain},
      {FLOOR, Float16, kFloorKernel,
       "ERROR: [Halide] " + std::string(kFloorKernel) + "::GenKernels: " + plain},
  };
  for (const auto& c : cases) {
    Host host;
    host.Create(Unary(c.opcode, c.type, {2, 8}));
    KeptLog log(3);
    const std::string launch =
        "launch empty_test_bin:empty 64x1x1/64x1x1 \"" + c.kernel + "_L3_Q0\" after 0\n";
    // Both calls have to launch the empty kernel, but the log must hold the report only once. The
    // launch keeps the name of the kernel it stands in for.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(host.Generate({.inputs = {{kDram, {2, 8}}}, .outputs = {{kL1, {2, 8}}}}), launch);
    }
    EXPECT_EQ(log.TakeWithoutProgram(), c.report);
  }
}

TEST(RoundingTest, RoomBehindTheTileIsNoGap) {
  // The pitch is larger than the tile only in outer dimensions, or has extra ones of size 1. The 3
  // * 8 = 24 elements still follow one another without a gap: no full block of 256, and a rest.
  const Operand tiles[] = {
      {kL1, {3, 8}, {4, 8}}, {kL1, {1, 3, 8}, {2, 4, 8}}, {kL1, {3, 8}, {1, 1, 3, 8}}};
  for (const BuiltinOperator opcode : {CEIL, ROUND, LOG}) {
    Host host;
    host.Create(Unary(opcode, Float16, {2, 7, 8}));
    for (const Operand& tile : tiles) {
      EXPECT_THAT(host.Generate({.inputs = {tile}, .outputs = {tile}}),
                  HasSubstr("buffer in0+0, buffer out0+0, u32 24, u32 0, u8 1"));
    }
  }
}

TEST(RoundingTest, WhatIsNoRowIsRefused) {
  // A tile can fail to be a row from the start of its memory in two ways: by padding inside it, as
  // with 8 elements in a pitch of 10, or by an offset.
  const Operand dense{kL1, {2, 8}}, padded{kL1, {2, 8}, {2, 10}}, moved{kL1, {2, 8}, {}, {1, 0}};
  for (const BuiltinOperator opcode : {CEIL, ROUND, LOG}) {
    Host host;
    host.Create(Unary(opcode, Float16, {4, 8}));
    KeptLog log(3);
    EXPECT_EQ(host.Generate({{{kL1, {1, 8}, {}, {0, 4}}}, {{kL1, {1, 8}}}}), "refused");
    EXPECT_THAT(log.Take(), HasSubstr("from the start of its memory, not 1x8 at [ 0 4 ]"));
    EXPECT_EQ(host.Generate({.inputs = {moved}, .outputs = {dense}}), "refused");
    EXPECT_THAT(log.Take(),
                HasSubstr("the kernel takes one row from the start of its memory, not 2x8"));
    // The padding is tried on either side, the other one being dense. CEIL refuses such a tile,
    // while ROUND and LOG end the program.
    for (const auto& [input, output] : {std::pair{padded, dense}, {dense, padded}}) {
      const Tile tile{.inputs = {input}, .outputs = {output}};
      if (opcode == CEIL) {
        EXPECT_EQ(host.Generate(tile), "refused");
        EXPECT_THAT(log.Take(),
                    HasSubstr("the kernel takes one row from the start of its memory, not 2x8"));
        continue;
      }
      // The dense operand is the one without a pitch, so an empty pitch on the input means that
      // the output is to blame.
      const std::string side = input.pitch.empty() ? "Output" : "Input";
      // KeepLog is called within the statement and so takes effect in the child process alone.
      // EXPECT_DEATH matches what that process writes to its standard error, while the log in the
      // parent goes on being kept.
      EXPECT_DEATH((zelk_platform::KeepLog(false), host.Generate(tile)),
                   "FATAL: " + side + " tensor cannot be reshaped to 1D!\ndim: 1\nopinfo=");
    }
  }
}

TEST(RoundingTest, FloorOnlyRearrangesDenseTiles) {
  const Operand row{kL1, {16}};
  Host host;
  host.Create(Unary(FLOOR, Float16, {4, 8}));
  KeptLog log(3);
  EXPECT_THAT(host.Generate({.inputs = {{kL1, {2, 8}}}, .outputs = {row}}), StartsWith("launch"));
  // The first input has two unused elements at the end of each row. The second has no gap, since
  // rows 1 and 2 of its memory follow one another, but it is refused because it doesn't begin at
  // the start.
  for (const Operand& input : {Operand{kL1, {2, 8}, {2, 10}}, {kL1, {2, 8}, {4, 8}, {1, 0}}}) {
    EXPECT_EQ(host.Generate({.inputs = {input}, .outputs = {row}}), "refused");
    EXPECT_THAT(log.Take(),
                HasSubstr("Floor::GenKernels: the kernel can't rearrange a tile of 2x8 into 16"));
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
