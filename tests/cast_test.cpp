/*
 * Tests the cast operator from its support check to the launch it generates. Descriptions built by
 * Cast go to Host::Refusal for the reason, or into a Host that creates the operator and generates
 * a tile. The text of the launch then shows the chosen program and its arguments, and the build
 * options are read from the log.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/build_options.h"
#include "tests/host.h"

namespace brivon::zelk::ops::test {
namespace {

using testing::StartsWith;

ZelkOpInfo_V2_0 Cast(Type from, Type to, const Dims& input, const Dims& output) {
  return Describe(CAST, {MakeTensor(from, input)}, {MakeTensor(to, output)});
}

// For casts that keep the shape, as the support check demands; the longer overload exists to break
// that rule.
ZelkOpInfo_V2_0 Cast(Type from, Type to, const Dims& dims = {8}) {
  return Cast(from, to, dims, dims);
}

TEST(CastTest, ReasonsOfTheSupportCheck) {
  const Tensor_V2_0 bytes = MakeTensor(Type::Int8, {8});
  // Some cases break two rules and so fix the order of the checks: Int64 with no dimensions is
  // refused for the rank, not the type. Shapes must agree in rank too, so {1, 4} to {4} fails
  // although both hold four elements.
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Cast(Type::Int8, Type::Float32, {1, 131072, kDynamicDimension}), ""},
      {Describe(CAST, {bytes, bytes}, {bytes}), "Input number(2) is not supported!"},
      {Describe(CAST, {bytes}, {}), "Output number(0) is not supported!"},
      {Cast(Type::Int64, Type::Int8, {}), "Input shape dimension(0) is not supported!"},
      {Cast(Type::Int8, Type::Int8, {8}, {1, 1, 1, 1, 8}),
       "Output shape dimension(5) is not supported!"},
      {Cast(Type::Int64, Type::Int8), "Input data type(Int64) is not supported!"},
      {Cast(Type::Bfloat16, Type::Float32), "Input data type(Bfloat16) is not supported!"},
      {Cast(Type::Int8, Type::Double), "Output data type(Double) is not supported!"},
      {Cast(Type::Int8, Type::Int16, {1, 0, 8}), "Dim 1 of Input 0(0) is not between 1 and 131072"},
      {Cast(Type::Int8, Type::Int16, {8}, {131073}),
       "Dim 0 of Output 0(131073) is not between 1 and 131072"},
      {Cast(Type::Int8, Type::Int16, {2, 3}, {3, 2}),
       "Input shape0(2x3) is not equal to output shape0(3x2)"},
      {Cast(Type::Int8, Type::Int16, {1, 4}, {4}),
       "Input shape0(1x4) is not equal to output shape0(4)"},
  };
  for (const auto& [info, reason] : cases) EXPECT_EQ(Host::Refusal(info), reason);
}

TEST(CastTest, EveryPairOfTypesHasItsPrograms) {
  const std::pair<Type, std::string> types[] = {{Type::Bool, "bool"},   {Type::Int8, "i8"},
                                                {Type::Int16, "i16"},   {Type::Int32, "i32"},
                                                {Type::UInt8, "u8"},    {Type::UInt16, "u16"},
                                                {Type::UInt32, "u32"},  {Type::Float16, "f16"},
                                                {Type::Float32, "f32"}, {Type::Bfloat16, "bf16"}};
  Host host;
  for (const auto& [from, from_word] : types) {
    // Bfloat16 is accepted as an output only; the support check refuses it as an input.
    if (from == Type::Bfloat16) continue;
    for (const auto& [to, to_word] : types) {
      ASSERT_EQ(Host::Refusal(Cast(from, to)), "");
      const uint32_t op = host.Create(Cast(from, to));
      // A cast to the same type names the type once, as in "i8"; others join both words, as in
      // "u8f32".
      const std::string pair = from == to ? from_word : from_word + to_word;
      for (const auto& [kind, memory] : {std::pair{kL1, "_l1"}, {kDram, "_dram"}}) {
        EXPECT_THAT(
            host.Generate({.inputs = {{kind, {8}}}, .outputs = {{kind, {8}}}}, op),
            StartsWith("launch vlxapi_tile_cast_" + pair + memory + "_bin:vlxapi_tile_cast 64/64"));
      }
    }
  }
}

TEST(CastTest, EachSideIsMeasuredInItsOwnType) {
  Host host;
  host.Create(Cast(Type::UInt8, Type::Float32, {4, 8}));
  // A row of 5 elements takes 5 bytes as UInt8 and 5 * 4 = 20 as Float32. The last two numbers are
  // the row length and the 3 rows.
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {3, 5}}}, .outputs = {{kL1, {3, 5}}}}),
            "launch vlxapi_tile_cast_u8f32_l1_bin:vlxapi_tile_cast 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer out0+0, u32 5, u32 20, u32 5, u32 3\n");
  // The input tile now lies in a buffer of 3 by 8, so its rows are 8 bytes apart and it spans 3 *
  // 8 = 24 bytes. The output stays packed with 20 and 60. Gaps between rows lead to the 4d
  // program, which gets the shape filled up with ones to 1, 1, 3, 5.
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {3, 5}, {3, 8}}}, .outputs = {{kL1, {3, 5}}}}),
            "launch vlxapi_tile_cast_u8f32_l1_bin:vlxapi_tile_cast_4d 64/64 \"_L3_Q0\" after 0\n"
            "  buffer in0+0, buffer out0+0, u32 24, u32 24, u32 8, u32 60, u32 60, u32 20,"
            " u32 1, u32 1, u32 3, u32 5\n");
}

TEST(CastTest, BuildOptionsShowInTheLog) {
  Host host;
  const Tile tile = {.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}};
  // The expected texts keep the spaces on both sides, since OwnBuildOptions cuts at a space and
  // doesn't trim.
  const std::pair<ZelkOpInfo_V2_0, const char*> cases[] = {
      {Cast(Type::Bool, Type::Bfloat16), " -DTO_BF16 "},
      {Cast(Type::Int8, Type::Int8), " -DSAME_TYPE "},
      {Cast(Type::UInt16, Type::Bool), " -DU16_TO_BOOL "},
  };
  for (const auto& [info, options] : cases) {
    // Each operator is created in the same host, and its returned number selects it for the tile.
    EXPECT_EQ(OwnBuildOptions(host, tile, host.Create(info)), options);
  }
}

}  // namespace
}  // namespace brivon::zelk::ops::test
