// Concatenation and Split: the same copies in opposite directions.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "framework/data_type.h"
#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

// Elements of one, two and four bytes are all covered, so a position or width counted in elements
// instead of bytes shows up. Bfloat16 is left out; Split refuses it.
const Type kTypes[] = {Type::Bool,   Type::Int8,   Type::Int16,   Type::Int32,  Type::UInt8,
                       Type::UInt16, Type::UInt32, Type::Float16, Type::Float32};

// Scale and zero point are set even for floats and bools, because the support checks compare them
// between inputs and outputs.
Tensor_V2_0 Tensor(Type type, Dims dims) { return MakeTensor(type, std::move(dims), 0.5f, 3); }

ConcatenationOptions JoinAlong(int32_t axis) {
  ConcatenationOptions options;
  options.mAxis = axis;
  return options;
}

SplitOptions SplitInto(size_t pieces) {
  SplitOptions options;
  options.mNumSplits = static_cast<int32_t>(pieces);
  return options;
}

// Each refused case is expected to stop at the reason beside it, even where it would break a later
// rule too, so moving a check may change these texts. The pieces must agree with the output
// outside the axis and add up along it, as 3 + 5 = 8 does here.
TEST(ConcatenationTest, ReasonsOfTheSupportCheck) {
  const auto f32 = [](Dims dims) { return Tensor(Type::Float32, std::move(dims)); };
  const Tensor_V2_0 a = f32({1, 2, 3, 4}), b = f32({1, 2, 5, 4}), joined = f32({1, 2, 8, 4});
  // A negative axis first has the rank added: -5 becomes -1, and that sum is what the message
  // shows.
  ConcatenationOptions along2 = JoinAlong(2), along4 = JoinAlong(4), before = JoinAlong(-5);
  ConcatenationOptions last = JoinAlong(-1), relu = JoinAlong(2);
  relu.mFusedActivationFunction = ActivationFunctionType::RELU;
  // Options of another class are told apart from missing ones and refused.
  SplitOptions foreign;
  const struct {
    Tensors inputs, outputs;
    // May be null, in which case the pieces are joined along axis 0: two of {1, 2, 3, 4} make {2,
    // 2, 3, 4}.
    BuiltinOptionsBase* options;
    const char* reason;
  } cases[] = {
      {{a, b}, {joined}, &along2, ""},
      {{a}, {a}, &along2, ""},
      {{a, a}, {f32({1, 2, 3, 8})}, &last, ""},
      {{a, a}, {f32({2, 2, 3, 4})}, nullptr, ""},
      {{a}, {a, a}, &along2, "Output number(2) is not supported!"},
      {{}, {a}, &along2, "Input number(0) is not supported!"},
      {{a, f32({1, 1, 2, 5, 4})}, {joined}, &along2, "Input shape dimension(5) is not supported!"},
      {{a}, {f32({})}, &along2, "Output shape dimension(0) is not supported!"},
      {{Tensor(Type::Int64, {4})}, {a}, &along2, "Input data type(Int64) is not supported!"},
      {{a}, {Tensor(Type::Invalid, {4})}, &along2, "Output data type() is not supported!"},
      {{Tensor(Type::Float16, {4}), f32({4})},
       {Tensor(Type::Float16, {8})},
       &along2,
       "Input0 data type is not equal to Input1 data type"},
      {{a}, {Tensor(Type::Int8, {4})}, &along2, "Input data type is not equal to output data type"},
      {{f32({1, 2, 3}), f32({1, 0, 3})}, {joined}, &along2, "Input 1 dims[1] is less than 1"},
      {{a}, {f32({1, 0})}, &along2, "output dims is less than 1"},
      {{a, b}, {joined}, &foreign, "The options are those of another operator"},
      {{a, b}, {joined}, &along4, "axis(4) is not between 0 and 3"},
      {{a, b}, {joined}, &before, "axis(-1) is not between 0 and 3"},
      {{a, b},
       {joined},
       &relu,
       "[VLX NN] Concatenation::IsSupported: Do not support ActivationType"},
      {{a, MakeTensor(Type::Float32, {1, 2, 5, 4})},
       {joined},
       &along2,
       "Input 1 has no scale or no zero point"},
      {{a}, {MakeTensor(Type::Float32, {4})}, &along2, "Output 0 has no scale or no zero point"},
      {{a, MakeTensor(Type::Float32, {1, 2, 5, 4}, 0.25f, 3)},
       {joined},
       &along2,
       "Input scale is not equal to Ouput scale"},
      {{a, MakeTensor(Type::Float32, {1, 2, 5, 4}, 0.5f, 4)},
       {joined},
       &along2,
       "Input zero_point is not equal to Ouput zero_point"},
      {{a, f32({1, 2, 5})}, {joined}, &along2, "Input 1 rank is not equal to output rank"},
      {{a, f32({1, 3, 5, 4})},
       {joined},
       &along2,
       "Input dimension without axis is not equal to Ouput dimension without axis"},
      {{a, b},
       {f32({1, 2, 9, 4})},
       &along2,
       "Input merged size in axis is not equal to Ouput size in axis"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(CONCATENATION, c.inputs, c.outputs, c.options)), c.reason);
  }
  // The custom operator is given no options either and joins along axis 0 as well.
  EXPECT_EQ(Host::Refusal(DescribeCustom("yxb_Concat", {a, a}, {f32({2, 2, 3, 4})})), "");
}

// Split takes its axis from a constant second input of type UInt32, not from the options. Unlike
// in Concatenation, a negative axis isn't counted from the end: 0xFFFFFFFF is reported as -1 and
// refused.
TEST(SplitTest, ReasonsOfTheSupportCheck) {
  const std::vector<uint32_t> zero = {0}, one = {1}, three = {3}, minus_one = {0xFFFFFFFF};
  const auto axis = [](const std::vector<uint32_t>& values) {
    return MakeConstant(Type::UInt32, {1}, values);
  };
  const auto f16 = [](Dims dims) { return Tensor(Type::Float16, std::move(dims)); };
  const Tensor_V2_0 whole = f16({2, 6, 4}), half = f16({2, 3, 4});
  // The number of outputs equals the number of splits and the sizes add up, so only the limit on
  // outputs is left to refuse these.
  const Tensors many(258, f16({2, 1, 4}));
  // An output with one scale more than the input is accepted, one with a scale fewer isn't.
  Tensor_V2_0 more_scales = half, fewer_scales = half;
  more_scales.quant_params.scale.push_back(1);
  fewer_scales.quant_params.scale.clear();
  // Five dimensions can pass, since neighbours that aren't split are merged: {2, 6, 4, 2, 3} along
  // axis 1 comes down to 2x6x24. A single piece as large as the input merges into one dimension,
  // and the last case is refused for that.
  const struct {
    Tensors inputs, outputs;
    // Kept apart from the outputs so that a case can make the two disagree.
    size_t splits;
    const char* reason;
  } cases[] = {
      {{whole, axis(one)}, {half, half}, 2, ""},
      {{f16({6, 4}), axis(zero)}, {f16({3, 4}), f16({3, 4})}, 2, ""},
      {{f16({2, 6, 4, 2, 3}), axis(one)}, {f16({2, 5, 4, 2, 3}), f16({2, 1, 4, 2, 3})}, 2, ""},
      {{whole, axis(one)}, {half, more_scales}, 2, ""},
      {{}, {half, half}, 2, "Input number(0) is not supported!"},
      {{whole, axis(one)}, {half, half}, 3, "Output number(2) is not supported!"},
      {{whole, axis(one)}, {half, half}, 258, "Output number(2) is not supported!"},
      {{f16({2, 258, 4}), axis(one)}, many, 258, "Output number(258) is not supported!"},
      {{Tensor(Type::Bfloat16, {2, 6, 4}), axis(one)},
       {half},
       1,
       "Input data type(Bfloat16) is not supported!"},
      {{whole, MakeConstant(Type::Int32, {1}, one)},
       {half, half},
       2,
       "Input data type(Int32) is not supported!"},
      {{whole, MakeTensor(Type::UInt32, {1})}, {half, half}, 2, "Input 1 is no constant axis"},
      {{whole, axis(three)}, {half, half}, 2, "axis(3) is not between 0 and 2"},
      {{whole, axis(minus_one)}, {half, half}, 2, "axis(-1) is not between 0 and 2"},
      {{f16({2, 2, 4}), axis(one)}, {half, half, half}, 3, "numSplits(3) is not between 1 and 2"},
      {{whole, axis(one)},
       {Tensor(Type::Int8, {2, 3, 4}), half},
       2,
       "Input data type is not equal to output data type"},
      {{f16({2, 200000}), axis(zero)},
       {half, half},
       2,
       "Dim 1 of Input 0(200000) is not between 1 and 131072"},
      {{whole, axis(one)},
       {half, f16({2, 3, 0})},
       2,
       "Dim 2 of Output 1(0) is not between 1 and 131072"},
      {{whole, axis(one)},
       {half, Tensor(Type::Int8, {2, 3, 4})},
       2,
       "Input data type is not equal to output data type"},
      {{whole, axis(one)},
       {half, MakeTensor(Type::Float16, {2, 3, 4}, 0.5f, 5)},
       2,
       "Input 0 quant parms is not equal to output 1 quant parms"},
      {{whole, axis(one)},
       {half, fewer_scales},
       2,
       "Input 0 quant parms is not equal to output 1 quant parms"},
      {{whole, axis(one)}, {half, f16({3, 4})}, 2, "inputRank is not equal to output1Rank"},
      {{whole, axis(one)}, {half, f16({2, 3, 5})}, 2, "input0 is not equal to output1 at dim 2"},
      {{whole, axis(one)},
       {half, f16({2, 2, 4})},
       2,
       "splitSizeSum is not equal to intput dim size in axis"},
      {{half, axis(one)}, {half}, 1, "srcMergeShape.size()(1) is not between 2 and 4"},
  };
  for (const auto& c : cases) {
    // A variable of its own for each case, because Describe() takes the address of options it may
    // change.
    SplitOptions options = SplitInto(c.splits);
    EXPECT_EQ(Host::Refusal(Describe(SPLIT, c.inputs, c.outputs, &options)), c.reason);
  }
  // Concatenation does without options, Split doesn't.
  EXPECT_EQ(Host::Refusal(Describe(SPLIT, {whole, axis(one)}, {half, half})),
            "[VLX NN] Split::IsSupported: split option should exist but not.");
}

// A letter for each element, a point for padding.
struct Picture {
  // The pitch counts elements, not bytes, and is at least as large as the shape.
  Dims shape, pitch;
  // Covers the whole pitch in row order, so a 2x1x2 piece with a row pitch of 3 has 2 * 1 * 3 = 6
  // characters: "ab.cd.".
  const char* letters;
};

// The letters as elements of that many bytes, with something else as padding.
std::string Bytes(std::string letters, size_t element_size, char padding) {
  // Points have to be replaced before the letters are repeated, so that padding grows with the
  // element size too.
  std::replace(letters.begin(), letters.end(), '.', padding);
  std::string bytes;
  for (const char letter : letters) bytes.append(element_size, letter);
  return bytes;
}

// Makes tensors for the pictures alone; a Split still needs its axis added to the inputs.
ZelkOpInfo_V2_0 DescribeCopies(BuiltinOperator opcode, Type type,
                               const std::vector<Picture>& inputs,
                               const std::vector<Picture>& outputs, BuiltinOptionsBase* options) {
  const auto tensors = [type](const std::vector<Picture>& pictures) {
    Tensors result;
    for (const Picture& picture : pictures) result.push_back(Tensor(type, picture.shape));
    return result;
  };
  return Describe(opcode, tensors(inputs), tensors(outputs), options);
}

// The inputs lie in DRAM and the outputs in L1, so each copy crosses from one memory to the other.
Tile TileOf(const std::vector<Picture>& inputs, const std::vector<Picture>& outputs) {
  Tile tile;
  for (const Picture& picture : inputs)
    tile.inputs.push_back({kDram, picture.shape, picture.pitch});
  for (const Picture& picture : outputs) {
    tile.outputs.push_back({kL1, picture.shape, picture.pitch});
  }
  return tile;
}

// Whether the outputs show what they should after the inputs were copied.
void ExpectCopies(const ZelkOpInfo_V2_0& info, const std::vector<Picture>& inputs,
                  const std::vector<Picture>& outputs) {
  // The job is made first so that its buffers can be filled before Generate() runs the copies.
  // Input padding is written as 'x' while output padding is expected to be 0. A copy that drags
  // padding along, or writes beyond its piece, therefore shows in the comparison.
  EXPECT_EQ(Host::Refusal(info), "");
  Host host;
  host.Create(info);
  const TileJob_V2_0 job = host.MakeJob(TileOf(inputs, outputs));
  const size_t element_size = ElementSize(info.inputs[0].type);
  for (size_t i = 0; i < inputs.size(); ++i) {
    host.Write(job.inputs[i].memhdl, Bytes(inputs[i].letters, element_size, 'x'));
  }
  EXPECT_THAT(host.Generate(job), testing::StartsWith("copy rectangle in0+0 -> out0+0"));
  for (size_t i = 0; i < outputs.size(); ++i) {
    const std::string bytes = Bytes(outputs[i].letters, element_size, '\0');
    // Reads the full pitch, so the gaps are checked as well as the elements.
    EXPECT_EQ(host.Read(job.outputs[i].memhdl, bytes.size()), bytes);
  }
}

// Each case runs both ways: the pieces are joined into the whole, then the whole is split into the
// same pieces. In the first, the rows "ab" and "efg" meet as "abefg", then "cd" and "hij" as
// "cdhij". The last one has gaps in each picture and of different widths, so source and target
// need pitches of their own.
TEST(ConcatenationSplitTest, EveryElementArrivesAtItsPlace) {
  const struct {
    uint32_t axis;
    std::vector<Picture> pieces;
    Picture whole;
  } cases[] = {
      {1, {{{2, 2}, {2, 2}, "abcd"}, {{2, 3}, {2, 3}, "efghij"}}, {{2, 5}, {2, 5}, "abefgcdhij"}},
      {0, {{{1, 2}, {1, 2}, "ab"}, {{2, 2}, {2, 2}, "cdef"}}, {{3, 2}, {3, 2}, "abcdef"}},
      {1,
       {{{2, 1, 2}, {2, 1, 3}, "ab.cd."}, {{2, 2, 2}, {2, 3, 2}, "efgh..ijkl.."}},
       {{2, 3, 2}, {2, 3, 4}, "ab..ef..gh..cd..ij..kl.."}},
  };
  for (const auto& c : cases) {
    ConcatenationOptions join = JoinAlong(static_cast<int32_t>(c.axis));
    SplitOptions split = SplitInto(c.pieces.size());
    const std::vector<uint32_t> axis = {c.axis};
    for (const Type type : kTypes) {
      ExpectCopies(DescribeCopies(CONCATENATION, type, c.pieces, {c.whole}, &join), c.pieces,
                   {c.whole});
      ZelkOpInfo_V2_0 info = DescribeCopies(SPLIT, type, {c.whole}, c.pieces, &split);
      // Only the description gets the axis. The tile in ExpectCopies() has no operand for it, so
      // the value must come from the constant.
      info.inputs.push_back(MakeConstant(Type::UInt32, {1}, axis));
      ExpectCopies(info, {c.whole}, c.pieces);
    }
  }
}

// Holds one Concatenation and one Split of the same shapes, both on one host: two halves of {2, 3,
// 4} and a whole of {2, 6, 4}. The tests choose between them by index.
class PieceTileTest : public testing::Test {
 protected:
  // The members are initialised before this body runs, so the addresses of the options and of the
  // axis values are valid here and stay so as long as the host.
  PieceTileTest() {
    const Tensors halves(2, Tensor(Type::Float16, {2, 3, 4}));
    const Tensor_V2_0 whole = Tensor(Type::Float16, {2, 6, 4});
    joining_ = host_.Create(Describe(CONCATENATION, halves, {whole}, &join_));
    splitting_ = host_.Create(
        Describe(SPLIT, {whole, MakeConstant(Type::UInt32, {1}, axis_)}, halves, &split_));
  }

  const std::vector<uint32_t> axis_ = {1};
  // Counted from the end of three dimensions this is axis 1, the same that axis_ gives to the
  // Split.
  ConcatenationOptions join_ = JoinAlong(-2);
  SplitOptions split_ = SplitInto(2);
  Host host_;
  // The indices that Create() returned; Generate() and GetFusionInfo() take them to find the
  // operator.
  uint32_t joining_, splitting_;
};

// Positions along a row are in bytes. Three rows of 4 elements with 2 bytes each lie together, so
// a half is copied as 2 stretches of 24 bytes, and the second half starts at 24 in the whole,
// whose stretches are 48 bytes apart. The number behind Q goes on from tile to tile, but each
// operator counts for itself.
TEST_F(PieceTileTest, CopiesAreNumberedAndWaitForTheHostAlone) {
  const Operand half = {kDram, {2, 3, 4}}, whole = {kL1, {2, 6, 4}}, axis = {kDram, {1}};
  const auto copy = [](const char* ends, const char* name, int waits, const char* positions) {
    return std::string("copy rectangle ") + ends + " mode 1 \"" + name + "\" after " +
           std::to_string(waits) + "\n  region 24x2x1x1, from " + positions + "\n";
  };
  const char* const first = "0,0,0,0 pitch 24,48,0, to 0,0,0,0 pitch 48,96,0";
  const char* const second = "0,0,0,0 pitch 24,48,0, to 24,0,0,0 pitch 48,96,0";
  EXPECT_EQ(host_.Generate(Tile{{half, half}, {whole}}, joining_),
            copy("in0+0 -> out0+0", "Concat_L3_Q0", 0, first) +
                copy("in1+0 -> out0+0", "Concat_L3_Q1", 0, second));
  // The next tile now waits for both copies of this one. Its second copy also waits for 2 events,
  // not 3, so the copies of a tile don't wait for each other.
  host_.wait_events = host_.events;
  EXPECT_EQ(host_.Generate(Tile{{half, half}, {whole}}, joining_),
            copy("in0+0 -> out0+0", "Concat_L3_Q2", 2, first) +
                copy("in1+0 -> out0+0", "Concat_L3_Q3", 2, second));
  // Two and not four: the list holds the events of the latest tile alone.
  EXPECT_EQ(host_.events.size(), 2u);

  EXPECT_EQ(
      host_.Generate(Tile{{whole, axis}, {half, half}}, splitting_),
      copy("in0+0 -> out0+0", "Split_L3_Q0", 2, "0,0,0,0 pitch 48,96,0, to 0,0,0,0 pitch 24,48,0") +
          copy("in0+0 -> out1+0", "Split_L3_Q1", 2,
               "24,0,0,0 pitch 48,96,0, to 0,0,0,0 pitch 24,48,0"));
  EXPECT_EQ(host_.events.size(), 2u);
}

// Each case goes through both operators, with pieces and whole changing sides. In some the first
// piece would fit, yet no event may appear, so all pieces have to be checked before the first copy
// is appended.
TEST_F(PieceTileTest, ATileThatRectanglesCantFillIsRefusedBeforeAnythingIsCopied) {
  const Operand half = {kDram, {2, 3, 4}};
  // Gaps in all five dimensions keep neighbours from being merged, which leaves more than a
  // rectangle copy can describe.
  const Operand padded = {kDram, {2, 1, 2, 2, 2}, {3, 2, 3, 3, 3}};
  const struct {
    const char* what;
    std::vector<Operand> pieces;
    Operand whole;
  } cases[] = {
      {"too long together", {half, half}, {kDram, {2, 5, 4}}},
      {"another rank", {half, {kDram, {3, 4}}}, {kDram, {2, 6, 4}}},
      {"a row that is too wide", {half, {kDram, {2, 3, 5}}}, {kDram, {2, 6, 4}}},
      {"an empty piece", {half, {kDram, {2, 0, 4}, {2, 1, 4}}}, {kDram, {2, 6, 4}}},
      {"five dimensions apart", {padded, padded}, {kDram, {2, 2, 2, 2, 2}, {4, 4, 4, 4, 4}}},
      {"no such axis", {{kDram, {3}}, {kDram, {3}}}, {kDram, {6}}},
  };
  KeptLog log(4);
  for (const auto& c : cases) {
    EXPECT_EQ(host_.Generate(Tile{c.pieces, {c.whole}}, joining_), "refused") << c.what;
    EXPECT_THAT(log.Take(), testing::StartsWith("ERROR: [VLX NN] Concatenation")) << c.what;
    EXPECT_EQ(host_.Generate(Tile{{c.whole}, c.pieces}, splitting_), "refused") << c.what;
    EXPECT_THAT(log.Take(), testing::StartsWith("ERROR: [VLX NN] Split")) << c.what;
    // The host has no earlier tile, so an empty list means that nothing was copied.
    EXPECT_TRUE(host_.events.empty());
  }
}

// The axis is matched from the end, so a tile of rank 2 still joins along its rows. The row pitch
// of 8 elements is 16 bytes and 6 rows make 96. Because of the gaps rows can't be merged, so the
// second piece starts at row 3 instead of byte 24.
TEST_F(PieceTileTest, ATileMayLackOuterDimensions) {
  const Operand half = {kDram, {3, 4}}, whole = {kDram, {6, 4}, {6, 8}};
  EXPECT_THAT(host_.Generate(Tile{{half, half}, {whole}}, joining_),
              testing::HasSubstr("to 0,3,0,0 pitch 16,96,0"));
  EXPECT_THAT(host_.Generate(Tile{{whole}, {half, half}}, splitting_),
              testing::HasSubstr("from 0,3,0,0 pitch 16,96,0"));
}

// With one half missing, the Concatenation copies the piece it has and leaves the rest of the
// whole alone. A Split has to find an operand for each of its outputs.
TEST_F(PieceTileTest, OnlyAConcatenationDoesWithoutAPiece) {
  const Operand half = {kDram, {2, 3, 4}}, whole = {kDram, {2, 6, 4}};
  EXPECT_THAT(host_.Generate(Tile{{half}, {whole}}, joining_),
              testing::StartsWith("copy rectangle in0+0 -> out0+0"));
  EXPECT_EQ(host_.events.size(), 1u);
  EXPECT_EQ(host_.Generate(Tile{{whole}, {half}}, splitting_), "refused");
}

TEST_F(PieceTileTest, ACopyWithoutAnEventIsReported) {
  const Operand half = {kDram, {2, 3, 4}};
  // The call reports success but appends nothing, so the status alone doesn't prove a copy; the
  // tile has to be refused all the same.
  zelk_platform::RefuseNext("clBatchCopyBufferAdvanceVLX", CL_SUCCESS);
  KeptLog log(4);
  EXPECT_EQ(host_.Generate(Tile{{half, half}, {{kDram, {2, 6, 4}}}}, joining_), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Concatenation::GenKernels: the device runtime appended no copy\n");
}

// The flag belongs to the operator, not to a tile, and is set for Concatenation only.
TEST_F(PieceTileTest, OnlyTheInputsOfAConcatenationBelongInL1) {
  EXPECT_TRUE(host_.GetFusionInfo(joining_).io_to_l1);
  EXPECT_FALSE(host_.GetFusionInfo(splitting_).io_to_l1);
}

}  // namespace
}  // namespace brivon::zelk::ops::test
