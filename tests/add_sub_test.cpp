// What Add and Sub have for themselves, and what all operators with two inputs on generated kernels
// do alike; binary_kernels_test.cpp and binary_operators_test.cpp compare these.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "framework/log.h"
#include "platform/device_runtime.h"
#include "tests/binary_description.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// An empty reason means that the operator is accepted. The last row expects a refusal for which
// the check has no text of its own.
TEST(AddSubTest, ReasonsOfTheSupportCheck) {
  const std::string add_multiplier =
      "[Halide][Add] _real_output_multiplier must be > 0.0 and < 1.0";
  const std::string sub_multiplier =
      "[Halide][Sub] _real_output_multiplier must be > 0.0 and < 1.0";
  const auto of_type = [](Type type, Dims dims) { return MakeTensor(type, std::move(dims)); };
  const Tensor_V2_0 a = I8({8, 3}), b = I8({8, 4});
  // A NaN scale makes the multiplier NaN, for which each comparison is false. The rule therefore
  // has to ask whether the multiplier lies inside the range: a test for <= 0 or >= 1 would let NaN
  // pass.
  const Tensor_V2_0 nan = I8({8, 3}, std::numeric_limits<float>::quiet_NaN());
  const Tensor_V2_0 bare = of_type(Type::UInt8, {8, 3});
  // Zero points may be missing where there is a scale, but a byte tensor without a scale, such as
  // bare, is refused.
  Tensor_V2_0 scale_only = a;
  scale_only.quant_params.zero_point.clear();
  const auto of_several = [](std::vector<float> scales, std::vector<int32_t> zero_points) {
    Tensor_V2_0 tensor = I8({8, 3});
    tensor.quant_params.scale = std::move(scales);
    tensor.quant_params.zero_point = std::move(zero_points);
    return tensor;
  };
  // Scales that differ by channel are accepted in the rows where both inputs and the output share
  // them, and refused as soon as one of the tensors has a single scale.
  const Tensor_V2_0 scales = of_several({0.5f, 0.25f, 1}, {0, 0, 0});
  // Missing zero points count as zeros, so this tensor agrees with scales.
  const Tensor_V2_0 scales_only = of_several({0.5f, 0.25f, 1}, {});
  // Entries that all have one value count as that single value, even with lists of different
  // lengths, so this tensor is not per channel.
  const Tensor_V2_0 alike = of_several({0.5f, 0.5f}, {3, 3, 3});
  // A single zero point other than the rest is enough for a refusal, although all three tensors of
  // its row agree.
  const Tensor_V2_0 zero_points = of_several({0.5f, 0.25f, 1}, {0, 1, 0});
  const std::string several = "Not support per channel quant";
  const Tensor_V2_0 f32 = of_type(Type::Float32, {8, 3}), f16 = of_type(Type::Float16, {8, 3});
  const Tensor_V2_0 u8 = MakeTensor(Type::UInt8, {8, 3}, 0.5f, 0);

  // The multiplier has the output scale in its denominator: 2^-20 there pushes it to 1 or more, 0
  // makes it infinite, and with all scales 0 it is 0 / 0, which is NaN. All of them leave the open
  // range from 0 to 1 and give the same reason.
  const struct {
    BuiltinOperator opcode;
    Tensors inputs, outputs;
    std::string reason;
  } cases[] = {
      {ADD, {a, a}, {a}, ""},
      {SUB, {a, a}, {a}, ""},
      {ADD, {f16, f16}, {f16}, ""},
      {ADD, {f32, f32}, {f32}, ""},
      {SUB, {f32, f32}, {f32}, "Input data type(Float32) is not supported!"},
      {ADD, {a, a, a}, {a}, "Input number(3) is not supported!"},
      {SUB, {a, a}, {}, "Output number(0) is not supported!"},
      {ADD, {a, I8({1, 1, 1, 1, 2})}, {a}, "Input shape dimension(5) is not supported!"},
      {ADD, {a, a}, {I8({})}, "Output shape dimension(0) is not supported!"},
      {ADD, {a, a}, {of_type(Type::Bool, {8, 3})}, "Output data type(bool) is not supported!"},
      {SUB, {a, a}, {u8}, "Input data type is not equal to output data type"},
      {ADD, {a, f32}, {a}, "Input data type is not equal to output data type"},
      {ADD, {a, I8({8, 0})}, {a}, "Dim 1 of Input 1(0) is not between 1 and 131072"},
      {ADD, {a, a}, {I8({8, 131073})}, "Dim 1 of Output 0(131073) is not between 1 and 131072"},
      {ADD, {a, a}, {b}, "Input shape0(8x3) is not equal to output shape0(8x4)"},
      {SUB, {a, b}, {a}, "Input shape1(8x4) is not equal to output shape0(8x3)"},
      {ADD, {a, I8({3})}, {I8({7, 7, 7})}, ""},  // broadcasting inputs decide the shape
      {ADD, {a, a}, {I8({8, 3}, 0x1p-20f)}, add_multiplier},
      {SUB, {a, a}, {I8({8, 3}, 0.0f)}, sub_multiplier},
      {ADD, {a, nan}, {a}, add_multiplier},
      {SUB, {nan, a}, {a}, sub_multiplier},
      {SUB, {I8({8, 3}, 0.0f), I8({8, 3}, 0.0f)}, {I8({8, 3}, 0.0f)}, sub_multiplier},
      {ADD, {u8, bare}, {u8}, "Input 1 has no scale"},
      {SUB, {a, a}, {scale_only}, ""},
      {ADD, {a, scales}, {a}, several},
      {SUB, {scales, scales}, {a}, several},
      {ADD, {scales, scales}, {scales}, ""},
      {ADD, {scales, scales_only}, {scales}, ""},
      {SUB, {a, alike}, {a}, ""},
      {SUB, {zero_points, zero_points}, {zero_points}, several},
      {ADD, {a, I8({8, 3}, -0.25f)}, {a}, "Input 1 scale(-0.25) is negative"},
      // Sub takes no input multiplier of 1 or more.
      {SUB, {I8({8}, -1.0f), I8({8}, -2.0f)}, {I8({8}, -1.0f)}, "no reason"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(c.opcode, c.inputs, c.outputs)), c.reason);
  }
}

TEST(AddSubTest, TheLogShowsWhatATileBecomes) {
  Host host;
  // Sub runs on the kernel of Add with its second multiplier negated: the log shows -1073741824
  // where Add shows 1073741824, and the kernel's name still says add.
  host.Create(Binary(SUB, Type::Int8, {2, 8}, {2, 8}, {2, 8}));
  // The tile with id 1 of 2 is what the first line shows as [1/2].
  const Tile tile{
      .inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}, .id = {1}, .count = {2}};
  const std::string kernel =
      "_nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc";
  KeptLog log(1);
  host.Generate(tile);
  const std::string first = log.Take();
  size_t position = 0;
  // A selection of lines, matched by their beginnings; other lines may stand between them. Each
  // search starts where the line before was found, so the order counts too.
  for (const std::string& line : {
           std::string("[Halide] Sub::GenKernels: [1/2]"),
           std::string("[Halide] Sub::_input1_offset_32 = -3"),
           std::string("[Halide] Sub::_input2_multiplier_32 = -1073741824"),
           std::string("[Halide] Sub::_output_shift_32 = 19"),
           std::string("Original tilejob: "),
           std::string("New tilejob: "),
           std::string("[Halide] Sub::_input2_stride3_32 = 8"),
           "[Halide] kernel_0: " + kernel,
           std::string("[Halide] kernel_0: argument _output is a buffer"),
           std::string("[Halide] kernel_0: argument _output_offset = 100"),
           std::string("[Halide] kernel_0: argument _t104 = 0"),
           std::string("clFlags =  -g \n"),
           "kernelFlags = -DBUILD_" + kernel +
               " -D__address_space__input1=__fast_global -D__uni_ptr__input1_ureg=fast_global"
               " -D__address_space__input2=__fast_global -D__uni_ptr__input2_ureg=fast_global"
               " -D__address_space__output=__fast_global -D__uni_ptr__output_ureg=fast_global\n",
           std::string("[Halide] CreateKernelWithCLBinary!"),
           "[Halide] " + kernel + "::local_dim=64x1x1",
       }) {
    const size_t found = first.find("DEBUG: " + line, position);
    // Ends the test at the first gap, because a search that starts at npos finds nothing and would
    // blame all later lines.
    ASSERT_NE(found, std::string::npos) << line << "\nis missing or out of order in\n" << first;
    position = found;
  }
  // The same tile on the same host must reuse its kernel instead of creating another.
  host.Generate(tile);
  EXPECT_THAT(log.Take(), HasSubstr("[Halide] " + kernel + "::GenKernels: kernel created before"));
}

TEST(AddSubTest, TheWholeLogOfATile) {
  const Dims shape = {2, 8};
  Host host;
  host.Create(Binary(ADD, Type::Int8, shape, shape, shape));
  // The job is built here, not inside Generate, because the log quotes it and the expectation
  // needs the same text.
  const TileJob_V2_0 job = host.MakeJob({{{kL1, shape}, {kL1, shape}}, {{kL1, shape}}});
  TileJob_V2_0 row = job;
  // Dense operands of one shape need no rows of their own. The 2 x 8 elements become a single row
  // of 16 in the last of four dimensions, with the pitch equal to the shape and no offset. The
  // strides in the log follow from that: 1 for the innermost dimension and 16 for each outer one.
  for (auto* operands : {&row.inputs, &row.outputs}) {
    for (TileTensorInfo_V2_0& operand : *operands) {
      operand.shape.dims = operand.pitch.dims = {1, 1, 1, 16};
      operand.offset.offsets = {0, 0, 0, 0};
    }
  }
  KeptLog log(1);
  host.Generate(job);
  // A multiplier is a fraction of 2^31 that its shift divides further: 1288490240 is 0.6, and with
  // shift 1 it stands for 0.3. The output's 1342177260 is about 0.625 and is divided by 2^19. The
  // text is compared whole, so any change to a debug line of this path has to be repeated here.
  EXPECT_EQ(
      log.Take(),
      R"(DEBUG: [Halide] Add::GenKernels: [0/1]
DEBUG: [Halide] Add::_input1_offset_32 = -3
DEBUG: [Halide] Add::_input1_multiplier_32 = 1288490240
DEBUG: [Halide] Add::_input1_shift_32 = 1
DEBUG: [Halide] Add::_input2_offset_32 = 2
DEBUG: [Halide] Add::_input2_multiplier_32 = 1073741824
DEBUG: [Halide] Add::_input2_shift_32 = 0
DEBUG: [Halide] Add::_output_offset_32 = 100
DEBUG: [Halide] Add::_output_multiplier_32 = 1342177260
DEBUG: [Halide] Add::_output_shift_32 = 19
DEBUG: ReshapeTileJob: reshape_to_1D
DEBUG: Original tilejob: )" +
          TextOf(job) + "\nDEBUG: New tilejob: " + TextOf(row) +
          R"(
DEBUG: [Halide] Add::_input1_stride0_32 = 1
DEBUG: [Halide] Add::_input1_stride1_32 = 16
DEBUG: [Halide] Add::_input1_stride2_32 = 16
DEBUG: [Halide] Add::_input1_stride3_32 = 16
DEBUG: [Halide] Add::_input2_stride0_32 = 1
DEBUG: [Halide] Add::_input2_stride1_32 = 16
DEBUG: [Halide] Add::_input2_stride2_32 = 16
DEBUG: [Halide] Add::_input2_stride3_32 = 16
DEBUG: [Halide] kernel_0: _nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc
DEBUG: [Halide] kernel_0: argument _input1 is a buffer
DEBUG: [Halide] kernel_0: argument _input2 is a buffer
DEBUG: [Halide] kernel_0: argument _output is a buffer
DEBUG: [Halide] kernel_0: argument _input1_offset = -3
DEBUG: [Halide] kernel_0: argument _input1_multiplier = 1288490240
DEBUG: [Halide] kernel_0: argument _input1_shift = 1
DEBUG: [Halide] kernel_0: argument _input2_offset = 2
DEBUG: [Halide] kernel_0: argument _input2_multiplier = 1073741824
DEBUG: [Halide] kernel_0: argument _input2_shift = 0
DEBUG: [Halide] kernel_0: argument _output_offset = 100
DEBUG: [Halide] kernel_0: argument _output_multiplier = 1342177260
DEBUG: [Halide] kernel_0: argument _output_shift = 19
DEBUG: [Halide] kernel_0: argument _input1_min_0 = 0
DEBUG: [Halide] kernel_0: argument _input1_min_1 = 0
DEBUG: [Halide] kernel_0: argument _input1_min_2 = 0
DEBUG: [Halide] kernel_0: argument _input1_min_3 = 0
DEBUG: [Halide] kernel_0: argument _input1_stride_1 = 16
DEBUG: [Halide] kernel_0: argument _input1_stride_2 = 16
DEBUG: [Halide] kernel_0: argument _input1_stride_3 = 16
DEBUG: [Halide] kernel_0: argument _input2_min_0 = 0
DEBUG: [Halide] kernel_0: argument _input2_min_1 = 0
DEBUG: [Halide] kernel_0: argument _input2_min_2 = 0
DEBUG: [Halide] kernel_0: argument _input2_min_3 = 0
DEBUG: [Halide] kernel_0: argument _input2_stride_1 = 16
DEBUG: [Halide] kernel_0: argument _input2_stride_2 = 16
DEBUG: [Halide] kernel_0: argument _input2_stride_3 = 16
DEBUG: [Halide] kernel_0: argument _output_extent_0 = 16
DEBUG: [Halide] kernel_0: argument _output_extent_1 = 1
DEBUG: [Halide] kernel_0: argument _output_extent_2 = 1
DEBUG: [Halide] kernel_0: argument _output_extent_3 = 1
DEBUG: [Halide] kernel_0: argument _output_min_0 = 0
DEBUG: [Halide] kernel_0: argument _output_min_1 = 0
DEBUG: [Halide] kernel_0: argument _output_min_2 = 0
DEBUG: [Halide] kernel_0: argument _output_min_3 = 0
DEBUG: [Halide] kernel_0: argument _output_stride_1 = 16
DEBUG: [Halide] kernel_0: argument _output_stride_2 = 16
DEBUG: [Halide] kernel_0: argument _output_stride_3 = 16
DEBUG: [Halide] kernel_0: argument _t105__0 = 0
DEBUG: [Halide] kernel_0: argument _t101 = 1
DEBUG: [Halide] kernel_0: argument _t102 = 1
DEBUG: [Halide] kernel_0: argument _t104 = 0
)"
          "DEBUG: clFlags =  -DHALIDE_GEN \n"
          "DEBUG: kernelFlags = "
          "-DBUILD__nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc"
          " -D__address_space__input1=__fast_global -D__uni_ptr__input1_ureg=fast_global"
          " -D__address_space__input2=__fast_global -D__uni_ptr__input2_ureg=fast_global"
          " -D__address_space__output=__fast_global -D__uni_ptr__output_ureg=fast_global\n"
          "DEBUG: [Halide] CreateKernelWithCLBinary!\n"
          "DEBUG: [Halide] _nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc"
          "::global_dim=64x1x1\n"
          "DEBUG: [Halide] _nn_add_int8_t_false_kernel_output_s0___outermost___block_id_x_830afc"
          "::local_dim=64x1x1\n");
}

// The expected tiles have the larger extent and the larger offset of both inputs in each
// dimension, with the shapes aligned at their last dimension. Offsets {0, 4, 0} and {2, 0, 0} give
// {2, 4, 0}, and extents {1, 16, 8} and {4, 16, 1} give {4, 16, 8}. Without tiles the output is
// whole, and with one tile that tile decides alone.
TEST(AddSubTest, OutputTilesFollowTheInputs) {
  using Tiles = std::vector<ShapeOffset>;
  const struct {
    Dims input1, input2;
    Tiles tiles;
    ShapeOffset output;
  } cases[] = {
      {{4, 8}, {4, 8}, {At({4, 8}, {0, 0}), At({4, 8}, {0, 0})}, At({4, 8}, {0, 0})},
      {{4, 8}, {4, 8}, {}, At({4, 8}, {0, 0})},
      {{4, 8}, {4, 8}, {At({2, 8}, {2, 0}), At({2, 8}, {2, 0})}, At({2, 8}, {2, 0})},
      {{1, 32, 16, 8},
       {1, 1, 1, 8},
       {At({1, 16, 16, 8}, {0, 16, 0, 0}), At({1, 1, 1, 8}, {0, 0, 0, 0})},
       At({1, 16, 16, 8}, {0, 16, 0, 0})},
      {{32, 8}, {8}, {At({16, 8}, {16, 0}), At({8}, {0})}, At({16, 8}, {16, 0})},
      {{8}, {1, 32, 8}, {At({8}, {0}), At({1, 16, 8}, {0, 16, 0})}, At({1, 16, 8}, {0, 16, 0})},
      {{4, 16, 8},
       {4, 16, 1},
       {At({1, 16, 8}, {3, 0, 0}), At({4, 16, 1}, {4, 16, 0})},
       At({4, 16, 8}, {4, 16, 0})},
      // Two tiles of one shape, cut along a dimension in which input 0 has a single element.
      {{1, 8}, {4, 8}, {At({1, 8}, {0, 0}), At({1, 8}, {3, 0})}, At({1, 8}, {3, 0})},
      {{1, 6, 8},
       {5, 1, 8},
       {At({1, 1, 8}, {0, 4, 0}), At({1, 1, 8}, {2, 0, 0})},
       At({1, 1, 8}, {2, 4, 0})},
      {{4, 8}, {4, 8}, {At({2, 8}, {2, 0})}, At({2, 8}, {2, 0})},  // a tile is missing
  };
  for (const auto& c : cases) {
    Host host;
    // The output tensor gets the shape of input 0 even where broadcasting makes the result larger,
    // as with {8} and {1, 32, 8}. The expected tiles can therefore only come from the inputs.
    host.Create(Binary(ADD, Type::Int8, c.input1, c.input2, c.input1));
    const Tiles result = host.GetOutputShapeOffset(c.tiles);
    // Has to stop the test, since the next lines read the first element.
    ASSERT_EQ(result.size(), 1u);
    EXPECT_EQ(result[0].first.dims, c.output.first.dims);
    EXPECT_EQ(result[0].second.offsets, c.output.second.offsets);
  }
}

TEST(AddSubTest, FloatsNeedNoQuantisation) {
  // Describes, checks and launches one row added to itself, and returns the launch so that two
  // ways of writing the quantisation can be compared.
  const auto launch = [](const Tensor_V2_0& row) {
    const ZelkOpInfo_V2_0 info = Describe(ADD, {row, row}, {row});
    EXPECT_EQ(Host::Refusal(info), "");
    Host host;
    host.Create(info);
    return host.Generate(WholeTile(info));
  };
  // Level 3 leaves out DEBUG lines and keeps errors, so an empty log means that the missing scale
  // drew no complaint.
  KeptLog log(3);
  const std::string plain = launch(F32({8}));
  EXPECT_THAT(plain, StartsWith("launch _nn_add_float_false"));
  EXPECT_EQ(log.Take(), "");
  // A scale of 0 would be refused for bytes, but for floats it must not change a single argument
  // of the launch.
  EXPECT_EQ(launch(MakeTensor(Type::Float32, {8}, 0, 0)), plain);  // whatever stands there
}

TEST(AddSubTest, AConstantWithoutASizeIsWhole) {
  ZelkOpInfo_V2_0 info = Binary(ADD, Type::Float32, {4, 8}, {8}, {4, 8});
  // Declared outside the description because the tensor refers to its constant by pointer; it has
  // to live until the last Generate.
  const std::vector<float> row(8);
  info.inputs[1] = MakeConstant(Type::Float32, {8}, row);
  Host host;
  host.Create(info);
  const Operand whole{kL1, {4, 8}};
  // A tile may give no dimensions for a constant. That has to launch exactly like a tile that
  // names all of its 8 elements.
  EXPECT_EQ(host.Generate({{whole, {kL1, {}}}, {whole}}),
            host.Generate({{whole, {kL1, {8}}}, {whole}}));
}

// The second input has one element where the output has several, so its only valid position there
// is 0. A tile may still carry the output's position, such as row 2 of a tensor with a single row.
// Taken literally, that offset would read past the tensor, so it must have no effect.
TEST(AddSubTest, AnInputThatRepeatsMayTellTheOutputsPosition) {
  const struct {
    Dims tensor, tile, offset;
  } cases[] = {
      {{1, 8}, {1, 4}, {2, 0}},
      {{1, 1}, {1, 1}, {2, 4}},
      // A tensor may lack dimensions that its tile has, or the offset alone.
      {{8}, {1, 4}, {2, 0}},
      {{8}, {4}, {2, 0}},
  };
  for (const auto& c : cases) {
    // With one row both tiles have the same shape, and only the tensor's shape tells that the
    // input repeats; with two rows the tiles differ as well.
    for (const uint32_t rows : {1, 2}) {
      // Rows from 2 and columns from 4 of a 4 x 8 tensor: the arguments are the kind of memory,
      // shape, pitch and offset.
      const Operand part{kL1, {rows, 4}, {4, 8}, {2, 4}};
      Operand repeated{kL1, c.tile};
      std::string launches[2];
      for (std::string& launch : launches) {
        Host host;
        host.Create(Binary(ADD, Type::Float32, {4, 8}, c.tensor, {4, 8}));
        launch = host.Generate({{part, repeated}, {part}});
        // Set after the first launch, so the first pass runs without an offset and the second with
        // it; the two texts must be equal.
        repeated.offset = c.offset;
      }
      EXPECT_EQ(launches[0], launches[1]) << "case " << &c - cases << ", rows " << rows;
    }
  }
}

TEST(AddSubTest, ARefusedLaunchIsReported) {
  for (const MemoryType kind : {kL1, kDram}) {
    // -5 is an error of the runtime. 0 is OpenCL's code for success, given although nothing was
    // launched, and has to be reported as a failure too, with -58, which OpenCL names
    // CL_INVALID_EVENT.
    for (const int status : {-5, 0}) {
      Host host;
      host.Create(Binary(ADD, Type::UInt8, {8}, {8}, {8}));
      const Tile tile{.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kind, {8}}}};
      KeptLog log(3);
      zelk_platform::RefuseNext("clBatchNDRangeKernelVLX", status);
      EXPECT_EQ(host.Generate(tile), "refused");
      // A failed launch must not leave an event behind that later work could wait for.
      EXPECT_TRUE(host.events.empty());
      // With the output in DRAM there is no program for the combination of memories, so the kernel
      // named "empty" is launched in its place and the error names that one.
      const std::string kernel =
          kind == kL1 ? "_nn_add_uint8_t_false_kernel_output_s0___outermost___block_id_x_830afc"
                      : "empty";
      const std::string no_program =
          kind == kL1
              ? ""
              : "ERROR: [Halide] Unsupported build combination! Run empty kernel! No program "
                "_nn_add_uint8_t_false_kernel_output_s0___outermost___block_id_x_830afc_L1_L1_L2_"
                "bin for memory 1 1 3\n";
      EXPECT_EQ(log.Take(), no_program +
                                "ERROR: [Halide] Add::GenKernels: failed to launch kernel " +
                                kernel + ", err: " + (status == 0 ? "-58" : "-5") + "\n");
      // Only one call was refused. The same host has to launch the same tile afterwards, so a
      // failure may not spoil what it keeps.
      EXPECT_THAT(host.Generate(tile), StartsWith("launch"));
    }
  }
}

TEST(AddSubTest, MissingOperandsAreReported) {
  Host host;
  host.Create(Binary(SUB, Type::Int8, {8}, {8}, {8}));
  const Operand row{kL1, {8}};
  KeptLog log(3);
  // The counts are compared before any operand is read, since the second input would lie past the
  // end of the list. The message gives both counts, whichever is wrong.
  EXPECT_EQ(host.Generate({.inputs = {row}, .outputs = {row}}), "refused");
  EXPECT_EQ(
      log.Take(),
      "ERROR: [Halide] Sub::GenKernels: the tile job has 1 inputs and 1 outputs, not 2 and 1\n");
  EXPECT_EQ(host.Generate({.inputs = {row, row}, .outputs = {}}), "refused");
  EXPECT_EQ(
      log.Take(),
      "ERROR: [Halide] Sub::GenKernels: the tile job has 2 inputs and 0 outputs, not 2 and 1\n");
}

TEST(AddSubTest, BytesWithoutQuantisationAreReported) {
  Host host;
  const Tensor_V2_0 row = I8({8}), bare = MakeTensor(Type::Int8, {8});
  // The support check would refuse this description, but Create doesn't ask it. Generate has to
  // notice the missing scale itself and must not compute multipliers without it.
  host.Create(Describe(ADD, {row, bare}, {row}));
  KeptLog log(3);
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {8}}, {kL1, {8}}}, .outputs = {{kL1, {8}}}}),
            "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [Halide] Add: no kernel serves the operator: "
            "Input 1 has no scale\n");
}

TEST(AddSubTest, ARefusedArgumentEndsTheProcess) {
  Host host;
  host.Create(Binary(ADD, Type::Int8, {4, 8}, {8}, {4, 8}));
  const Tile tile{.inputs = {{kL1, {2, 8}}, {kL1, {8}}}, .outputs = {{kL1, {2, 8}}}};
  // Shapes that broadcast choose another kernel than equal shapes do: its name has "true" where
  // the others have "false".
  const std::string kernel = "_nn_add_int8_t_true_kernel_output_s0_b_bx___block_id_x_830afc";
  // The runtime accepts 43 arguments and refuses the one after them, which is the shared memory.
  // EXPECT_DEATH runs its statement in a child process, so arming the refusal inside it leaves the
  // runtime of the other tests alone.
  EXPECT_DEATH((zelk_platform::RefuseNext("clSetKernelArg", -50, 43), host.Generate(tile)),
               kernel + "::GenKernels: setArg for shared memory fail, err: -50");
}

TEST(AddSubTest, TheRuntimeSaysWhetherAKernelNeedsMemory) {
  Host host;
  host.Create(Binary(ADD, Type::Int8, {4, 8}, {8}, {4, 8}));
  const Tile tile{.inputs = {{kL1, {2, 8}}, {kNoMemory, {8}}}, .outputs = {{kL1, {2, 8}}}};
  // An operand without memory is handed over as a null buffer and no error is raised for it
  // beforehand, so the launch succeeds if the runtime takes it.
  EXPECT_THAT(host.Generate(tile), HasSubstr("buffer in0+0, buffer null, buffer out0+0"));
  // After one accepted argument the next is _input2, the null buffer. If the runtime refuses it,
  // here with OpenCL's code for an invalid memory object, the process ends.
  EXPECT_DEATH((zelk_platform::RefuseNext("clSetKernelArg", -38, 1), host.Generate(tile)),
               "setArg _input2 fail, err: -38");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
