// Quantize and Dequantize, which mirror each other.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "tests/build_options.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Zero points count up from -7 and scales from 0.5, both in steps of one, so neighbouring channels
// differ and a mixed-up channel shows. A count of 0 leaves that list empty.
Tensor_V2_0 Integers(Type type, const Dims& dims, size_t zero_points = 1, size_t scales = 1) {
  Tensor_V2_0 tensor = MakeTensor(type, dims);
  for (size_t i = 0; i < zero_points; ++i) {
    tensor.quant_params.zero_point.push_back(static_cast<int32_t>(i) - 7);
  }
  for (size_t i = 0; i < scales; ++i) tensor.quant_params.scale.push_back(0.5f + i);
  return tensor;
}

// The quantisation lives on the integer tensor, here the output and in Dequantize the input. The
// floating side takes over its shape and gets no scale.
ZelkOpInfo_V2_0 Quantize(Type from, const Tensor_V2_0& to) {
  return Describe(QUANTIZE, {MakeTensor(from, to.shape.dims)}, {to});
}

ZelkOpInfo_V2_0 Dequantize(const Tensor_V2_0& from, Type to) {
  return Describe(DEQUANTIZE, {from}, {MakeTensor(to, from.shape.dims)});
}

// Where the zero points and the scales of the channels lie; empty when they have none.
using Constants = std::vector<MemoryType>;

Tile TileOf2x4(MemoryType operands, const Constants& constants = {}) {
  Tile tile = {.inputs = {{operands, {2, 4}}}, .outputs = {{operands, {2, 4}}}};
  // The constants follow the data, zero points first and scales second. Their 67 elements are the
  // 4 channels and 63 more, so that 64 values can be read from any channel on.
  for (MemoryType kind : constants) tile.inputs.push_back({kind, {67}});
  return tile;
}

template <class T>
std::vector<T> Values(const std::vector<unsigned char>& bytes) {
  // The number of bytes must be a multiple of sizeof(T), because the division rounds down while
  // the copy takes all bytes: 264 bytes make 66 int32_t values.
  std::vector<T> values(bytes.size() / sizeof(T));
  std::memcpy(values.data(), bytes.data(), bytes.size());
  return values;
}

TEST(QuantizeTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 bytes = Integers(Type::Int8, {1, 8, 8, 16});
  const Tensor_V2_0 halves = MakeTensor(Type::Float16, {1, 8, 8, 16});
  // Describe is called directly where the helpers can't build the case: a wrong number of tensors
  // or shapes that differ. Rows with two faults fix the order of the checks: five dimensions are
  // reported before the type bool, Float16 to Int16 before the dimension of 0, and an output
  // dimension of 0 before the unequal shapes. 131072 is still allowed, 131073 is not.
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Quantize(Type::Float16, bytes), ""},
      {Dequantize(Integers(Type::UInt16, {131072, kDynamicDimension}), Type::Float32), ""},
      {Describe(DEQUANTIZE, {bytes, bytes}, {halves}), "Input number(2) is not supported!"},
      {Describe(QUANTIZE, {halves}, {}), "Output number(0) is not supported!"},
      {Dequantize(Integers(Type::Bool, {1, 1, 1, 1, 8}), Type::Float16),
       "Input shape dimension(5) is not supported!"},
      {Describe(QUANTIZE, {halves}, {Integers(Type::Int8, {})}),
       "Output shape dimension(0) is not supported!"},
      {Dequantize(Integers(Type::Bool, {8}), Type::Float16),
       "Input data type(bool) is not supported!"},
      {Quantize(Type::Int8, bytes), "Input data type(Int8) is not supported!"},
      {Dequantize(bytes, Type::Int32), "Output data type(Int32) is not supported!"},
      {Quantize(Type::Float32, halves), "Output data type(Float16) is not supported!"},
      {Quantize(Type::Float16, Integers(Type::Int16, {0})),
       "Float16 input cannot support casting to Int16/UInt16"},
      {Dequantize(Integers(Type::UInt16, {8}), Type::Float16),
       "Int16/UInt16 input cannot support casting to Float16"},
      {Quantize(Type::Float32, Integers(Type::Int8, {1, 1, 1, 131073})),
       "Dim 3 of Input 0(131073) is not between 1 and 131072"},
      {Describe(DEQUANTIZE, {bytes}, {MakeTensor(Type::Float16, {0})}),
       "Dim 0 of Output 0(0) is not between 1 and 131072"},
      {Describe(QUANTIZE, {halves}, {Integers(Type::Int8, {1, 8, 8, 8})}),
       "Input shape0(1x8x8x16) is not equal to output shape0(1x8x8x8)"},
  };
  for (const auto& [info, reason] : cases) EXPECT_EQ(Host::Refusal(info), reason);
}

TEST(QuantizeTest, OneValueOrOneForEachChannel) {
  // The two literals join without a space, and both operators must give exactly this text.
  const char* neither =
      "size of zero points and scales in Per-channel dequantization"
      "must be same size as lenth of channel";
  // With several channels, it is enough that one of the two counts equals the channels, and the
  // flag per_channel_quant doesn't change that: 4 zero points with 16 scales pass, 4 with 8 don't.
  // There must be a scale in any case, and an unknown number of channels matches no count.
  const struct {
    uint32_t channels;
    size_t zero_points, scales;
    bool per_channel;
    const char* reason;
  } cases[] = {
      {16, 16, 16, true, ""},
      {16, 16, 16, false, ""},
      {16, 1, 16, true, ""},
      {16, 16, 1, true, ""},
      {1, 1, 1, true, ""},
      {16, 1, 1, true, neither},
      {16, 4, 8, true, neither},
      {16, 0, 0, false, neither},
      {kDynamicDimension, 16, 16, true, neither},
      {16, 16, 0, true, "The quantised tensor has no scale"},
      {16, 4, 16, true, ""},
      {16, 0, 16, false, ""},
  };
  for (const auto& c : cases) {
    Tensor_V2_0 tensor = Integers(Type::Int8, {2, c.channels}, c.zero_points, c.scales);
    tensor.quant_params.per_channel_quant = c.per_channel;
    EXPECT_EQ(Host::Refusal(Quantize(Type::Float32, tensor)), c.reason);
    EXPECT_EQ(Host::Refusal(Dequantize(tensor, Type::Float32)), c.reason);
  }
}

TEST(QuantizeTest, EveryPairOfTypesHasItsPrograms) {
  const struct {
    Type integer, floating;
    std::string integer_word, floating_word;
  } pairs[] = {
      {Type::Int8, Type::Float16, "i8", "f16"},  {Type::UInt8, Type::Float16, "u8", "f16"},
      {Type::Int8, Type::Float32, "i8", "f32"},  {Type::Int16, Type::Float32, "i16", "f32"},
      {Type::UInt8, Type::Float32, "u8", "f32"}, {Type::UInt16, Type::Float32, "u16", "f32"},
  };
  // One host keeps all the operators, and Create returns the index by which Generate picks one.
  Host host;
  for (const auto& pair : pairs) {
    // As a std::string the mode is compared by its content and can be joined with +; as plain
    // literals the comparison below would be one of pointers.
    for (const std::string mode : {"_", "_per_channel_"}) {
      const bool is_per_channel = mode != "_";
      // Four scales for four channels are enough to make the operator per-channel, even with a
      // single zero point.
      const Tensor_V2_0 integers = Integers(pair.integer, {2, 4}, 1, is_per_channel ? 4 : 1);
      const uint32_t quantize = host.Create(Quantize(pair.floating, integers));
      const uint32_t dequantize = host.Create(Dequantize(integers, pair.floating));
      for (const auto& [kind, memory] : {std::pair{kL1, "_l1_bin:"}, {kDram, "_dram_bin:"}}) {
        // The constants stay in L1 while the data moves, so the memory in the program's name
        // follows the data.
        const Tile tile = TileOf2x4(kind, is_per_channel ? Constants{kL1, kL1} : Constants{});
        EXPECT_THAT(host.Generate(tile, quantize),
                    StartsWith("launch vlxapi_tile_quantize" + (mode + pair.floating_word) +
                               pair.integer_word + "_high_precision" + memory +
                               "vlxapi_tile_quantize 64/64"));
        EXPECT_THAT(host.Generate(tile, dequantize),
                    StartsWith("launch vlxapi_tile_dequantize" + (mode + pair.integer_word) +
                               pair.floating_word + memory + "vlxapi_tile_dequantize 64/64"));
      }
    }
  }
}

TEST(QuantizeTest, TheWholeTensorSharesItsScaleAndZeroPoint) {
  const Tensor_V2_0 integers = Integers(Type::UInt16, {4, 8});
  Host host;
  host.Create(Quantize(Type::Float32, integers));
  host.Create(Dequantize(integers, Type::Float32));
  // A shared scale and zero point travel as arguments, so the host is asked for no constants.
  EXPECT_EQ(host.constant_requests, "");
  const std::string scale = Word(0.5f), zero_point = Word(-7);
  const Tile dense = {.inputs = {{kL1, {3, 5}}}, .outputs = {{kL1, {3, 5}}}};
  // The first two numbers are the bytes of a row: 5 floats take 20 and 5 UInt16 values take 10.
  // Then come the width 5 and the height 3.
  EXPECT_EQ(host.Generate(dense),
            "launch vlxapi_tile_quantize_f32u16_high_precision_l1_bin:vlxapi_tile_quantize 64/64 "
            "\"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer out0+0, u32 20, u32 10, u32 5, u32 3, " +
                scale + ", " + zero_point + "\n");
  // The padded input picks the _4d kernel, which takes three strides in bytes for each operand
  // before the extents. A row of 8 floats is 32 and three rows are 96; the dense output has 10 and
  // 30.
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {3, 5}, {3, 8}}}, .outputs = {{kL1, {3, 5}}}}),
            "launch vlxapi_tile_quantize_f32u16_high_precision_l1_bin:vlxapi_tile_quantize_4d 64/64"
            " \"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer out0+0, u32 96, u32 96, u32 32, u32 30, u32 30, u32 10,"
            " u32 1, u32 1, u32 3, u32 5, " +
                scale + ", " + zero_point + "\n");
  // Dequantising swaps the row sizes and also puts the zero point before the scale.
  EXPECT_EQ(host.Generate(dense, 1),
            "launch vlxapi_tile_dequantize_u16f32_l1_bin:vlxapi_tile_dequantize 64/64 "
            "\"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer out0+0, u32 10, u32 20, u32 5, u32 3, " +
                zero_point + ", " + scale + "\n");
}

TEST(QuantizeTest, ChannelsFindTheirValuesInConstants) {
  Host host;
  host.Create(Dequantize(Integers(Type::Int16, {4, 4, 8, 3}, 3, 1), Type::Float32));
  host.Create(Quantize(Type::Float32, Integers(Type::Int16, {2, 2}, 1, 2)));
  // A constant holds channels + 63 values of 4 bytes: (3 + 63) * 4 = 264 and (2 + 63) * 4 = 260.
  // The names say src for Dequantize and dst for Quantize, after the side the integers are on.
  EXPECT_EQ(host.constant_requests,
            "i_src_zero_point_vector 264\nf_src_scale_vector 264\n"
            "i_dst_zero_point_vector 260\nf_dst_scale_vector 260\n");
  std::vector<int32_t> zero_points;
  // The channels' values repeat to the end of the constant, here 22 * 3 = 66 of them. A single
  // value, like the scale of the first operator, is repeated for all channels.
  for (int i = 0; i < 22; ++i) zero_points.insert(zero_points.end(), {-7, -6, -5});
  EXPECT_EQ(Values<int32_t>(host.constants["i_src_zero_point_vector"]), zero_points);
  EXPECT_EQ(Values<float>(host.constants["f_src_scale_vector"]), std::vector<float>(66, 0.5f));
  // Element 64 belongs to channel 64 % 2 = 0, so the first scale stands there again.
  EXPECT_EQ(Values<float>(host.constants["f_dst_scale_vector"])[64], 0.5f);
  // This stores a new i_src_zero_point_vector under the same name, so the earlier one has to be
  // read before. With no zero points given, the constant is filled with zeros.
  host.Create(Dequantize(Integers(Type::Int8, {2, 3}, 0, 3), Type::Float32));
  EXPECT_EQ(Values<int32_t>(host.constants["i_src_zero_point_vector"]), std::vector<int32_t>(66));
}

TEST(QuantizeTest, ATileSaysAtWhichElementItsChannelsBegin) {
  Host host;
  host.Create(Quantize(Type::Float32, Integers(Type::UInt8, {8}, 8, 8)));
  host.Create(Dequantize(Integers(Type::Int16, {4, 8, 4, 8}, 8, 1), Type::Float32));
  // 8 channels and 63 more. It serves both operators, as both have 8 channels.
  const Operand constant = {kL1, {71}};
  EXPECT_EQ(
      host.Generate({.inputs = {{kL1, {8}, {}, {5}}, constant, constant}, .outputs = {{kL1, {8}}}}),
      "launch vlxapi_tile_quantize_per_channel_f32u8_high_precision_l1_bin:"
      "vlxapi_tile_quantize 64/64 \"_L3_Q0\" after 0\n"
      "  buffer in0+20, buffer out0+0, u32 32, u32 8, u32 8, u32 1,"
      " buffer in1+0, buffer in2+0, u32 5\n");
  // The input begins at 1*8*4*8 + 2*4*8 = 320 elements of 2 bytes, hence +640. Its strides follow
  // the pitch, 8*4*8*2 = 512 bytes for the outermost, while those of the dense output follow the
  // tile.
  EXPECT_EQ(host.Generate(
                {.inputs = {{kDram, {2, 3, 4, 8}, {4, 8, 4, 8}, {1, 2, 0, 0}}, constant, constant},
                 .outputs = {{kDram, {2, 3, 4, 8}}}},
                1),
            "launch vlxapi_tile_dequantize_per_channel_i16f32_dram_bin:"
            "vlxapi_tile_dequantize_4d 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+640, buffer out0+0, u32 512, u32 64, u32 16, u32 384, u32 128, u32 32,"
            " u32 2, u32 3, u32 4, u32 8, buffer in1+0, buffer in2+0, u32 160\n");
}

TEST(QuantizeTest, ATileWithMemoryOfItsOwnBeginsAtItsChannels) {
  // The constants begin at the difference of the two channel offsets, times 4 bytes. With offset 3
  // in memory and 8 in the tensor, that is (8 - 3) * 4 = 20; the kernel still gets the 3, and 5 +
  // 3 is channel 8 again. Without a src_offset, the place in memory counts as the place in the
  // tensor.
  const struct {
    Dims offset, src_offset;
    const char* begin;
  } cases[] = {
      {{0, 0}, {2, 8}, "32"},  // cut out of the tensor
      {{0, 8}, {2, 8}, "0"},   // in its place there
      {{0, 8}, {}, "0"},
      {{0, 3}, {0, 8}, "20"},
  };
  const Operand constant = {kL1, {79}};
  Host host;
  host.Create(Quantize(Type::Float32, Integers(Type::Int8, {4, 16}, 16, 16)));
  host.Create(Dequantize(Integers(Type::Int8, {4, 16}, 16, 1), Type::Float32));
  for (const auto& c : cases) {
    const Operand data = {kL1, {2, 8}, {2, 16}, c.offset};
    TileJob_V2_0 job =
        host.MakeJob({.inputs = {data, constant, constant}, .outputs = {{kL1, {2, 8}}}});
    job.inputs[0].src_offset.offsets = c.src_offset;
    // Both operators must agree, since zero points and scales alike are 4 bytes wide.
    for (const uint32_t op : {0, 1}) {
      EXPECT_THAT(host.Generate(job, op),
                  HasSubstr(std::string("buffer in1+") + c.begin + ", buffer in2+" + c.begin +
                            ", u32 " + std::to_string(c.offset[1])));
    }
  }
}

TEST(QuantizeTest, HowConstantsAreStoredDoesNotMatter) {
  Host host;
  host.Create(Quantize(Type::Float32, Integers(Type::Int8, {2, 4}, 4, 4)));
  const Tile tile = TileOf2x4(kL1, {kL1, kL1});
  const std::string usual = host.Generate(tile);
  // A missing pitch and one wider than the 67 elements must both give the usual launch.
  for (const Dims& pitch : {Dims{}, Dims{80}}) {
    TileJob_V2_0 job = host.MakeJob(tile);
    job.inputs[1].pitch.dims = job.inputs[2].pitch.dims = pitch;
    EXPECT_EQ(host.Generate(job), usual);
  }
}

TEST(QuantizeTest, AHostMayInitialiseTwice) {
  Host host;
  host.Create(Quantize(Type::Float32, Integers(Type::Int8, {2, 4}, 4, 4)));
  const std::string requests = host.constant_requests;
  // The second call asks for the same constants once more and has to succeed. The tile job may
  // then have five inputs, of which the launch uses the first three.
  EXPECT_TRUE(OpApiV2_initialize(host.context(), 0));
  EXPECT_EQ(host.constant_requests, requests + requests);
  // It may list the constants of both times.
  for (const Constants& constants : {Constants(2, kL1), Constants(4, kL1)}) {
    EXPECT_THAT(host.Generate(TileOf2x4(kL1, constants)),
                HasSubstr(", buffer in1+0, buffer in2+0, u32 0\n"));
  }
}

TEST(QuantizeTest, ConstantsOutsideL1HaveNoProgram) {
  Host host;
  host.Create(Dequantize(Integers(Type::Int16, {2, 4}, 4, 4), Type::Float32));
  const std::string empty = "launch empty_test_bin:empty 64/64 \"_L3_Q0\" after 0\n";
  // The second round comes back to placements already seen, so a program kept from the tile before
  // must not be taken for another placement. The empty launch has no arguments.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(host.Generate(TileOf2x4(kL1, {kL1, kDram})), empty);
    EXPECT_THAT(host.Generate(TileOf2x4(kL1, {kL1, kL1})), HasSubstr("per_channel_i16f32_l1_bin"));
    EXPECT_EQ(host.Generate(TileOf2x4(kL1, {kDram, kL1})), empty);
  }
}

TEST(QuantizeTest, ChannelsWithoutTheirConstantsAreRefused) {
  const ZelkOpInfo_V2_0 info = Quantize(Type::Float16, Integers(Type::Int8, {2, 4}, 4, 4));
  Host host;
  KeptLog log(3);
  host.Create(info);
  // The count of inputs is checked before anything is launched: a per-channel operator needs the
  // data and both constants.
  EXPECT_EQ(host.Generate(TileOf2x4(kL1)), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: vlxapi_tile_quantize::GenKernels: the tile job has 1 inputs and 1 outputs, not "
            "3 and 1\n");
  host.gives_constants = false;
  // The tile lists its constants, but the host gave none when the operator was created, so
  // Generate has nothing to rely on and refuses.
  EXPECT_EQ(host.Generate(TileOf2x4(kL1, {kL1, kL1}), host.Create(info)), "refused");
  host.gives_constants = true;
  // Initialising operator 1 again, now that constants are given, makes the very tile work that was
  // refused before.
  EXPECT_TRUE(OpApiV2_initialize(host.context(), 1));
  EXPECT_NE(host.Generate(TileOf2x4(kL1, {kL1, kL1}), 1), "refused");
  host.gives_memory = false;
  EXPECT_EQ(host.Generate(TileOf2x4(kL1, {kL1, kL1}), host.Create(info)), "refused");
  const std::string no_room =
      "ERROR: vlxapi_tile_quantize::GenKernels: the host gave no memory for f_dst_scale_vector\n";
  // Two errors, one for each refused tile since the last Take: constants not given and memory not
  // given are reported alike, and the tile that worked logs nothing.
  EXPECT_EQ(log.Take(), no_room + no_room);
}

TEST(QuantizeTest, BuildOptionsShowInTheLog) {
  const Tensor_V2_0 shared = Integers(Type::Int8, {2, 4}), own = Integers(Type::Int8, {2, 4}, 4, 4);
  const std::string channels =
      " -DIS_PER_CHANNEL -DI_ZERO_POINT_VECTOR_ADDR_SPACE=__fast_global"
      " -DF_SCALE_VECTOR_ADDR_SPACE=__global"
      " -DZERO_POINT_VECTOR_PTR_UNI_PTR_T=uni_fast_global_int_ptr_t"
      " -DSCALE_VECTOR_PTR_UNI_PTR_T=uni_global_float_ptr_t";
  // The two constants lie in different memories, so options that mixed up zero points and scales
  // would show: the first gets __fast_global, the second __global.
  const Constants in_l1_and_dram = {kL1, kDram};
  // Quantize names its pair of types in an option, while Dequantize adds none of its own and so
  // has an empty string when the scale is shared.
  const struct {
    ZelkOpInfo_V2_0 info;
    Constants constants;
    std::string options;
  } cases[] = {
      {Quantize(Type::Float16, shared), {}, " -DTYPE_F16_TO_I8"},
      {Quantize(Type::Float32, own), in_l1_and_dram, channels + " -DTYPE_F32_TO_I8"},
      {Dequantize(shared, Type::Float16), {}, ""},
      {Dequantize(own, Type::Float16), in_l1_and_dram, channels},
  };
  Host host;
  for (const auto& c : cases) {
    EXPECT_EQ(OwnBuildOptions(host, TileOf2x4(kL1, c.constants), host.Create(c.info)), c.options);
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
