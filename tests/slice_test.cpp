// Slice4D and StridedSlice.
#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/host.h"
#include "tests/kept_log.h"

namespace brivon::zelk::ops::test {
namespace {

using Values = std::vector<int32_t>;

// Makes a rank-1 tensor that carries its values. Its length is the number of values, which must
// match the rank of the data.
Tensor_V2_0 Constant(const Values& values) {
  return MakeConstant(Type::Int32, {static_cast<uint32_t>(values.size())}, values);
}

// Begin and size must describe a slice inside the data. The output is 1x1 in all cases, even where
// the slice is 2x5, so its shape plays no part in this check; TheOutputHasRoomForTheSlice covers
// that when kernels are made.
TEST(SliceTest, Slice4DRefusesWhatLiesOutsideTheTensor) {
  const char* const begin = "[VLX NN] Slice4D::IsSupported: begin can't be bigger than shape";
  const char* const end = "[VLX NN] Slice4D::IsSupported: begin+size can't be bigger than shape";
  const struct {
    Dims shape;
    Values begin, size;
    const char* reason;
  } cases[] = {
      {{2, 5}, {0, 5}, {1, -1}, ""},
      {{2, 5}, {0, 0}, {2, 5}, ""},
      {{2, 5}, {0, 6}, {1, 1}, begin},
      {{2, 5}, {1, 3}, {1, 3}, end},
      {{2, 5}, {0, 1}, {1, INT32_MAX}, end},
      {{2, 0xFFFFFFFF}, {0, 0}, {1, 1}, begin},
      {{2, 5}, {0, -1}, {1, 1}, "[VLX NN] Slice4D::IsSupported: begin can't be negative"},
      {{2, 5}, {0, 0}, {1, -2}, "[VLX NN] Slice4D::IsSupported: size can't be less than -1"},
      {{2, 5}, {0}, {1, 1}, "[VLX NN] Slice4D::IsSupported: begin is no constant with 2 values"},
      {{2, 5}, {0, 0}, {1}, "[VLX NN] Slice4D::IsSupported: size is no constant with 2 values"},
  };
  // Begin 5 in a dimension of 5 is allowed, since size -1 takes the rest, here 0 elements. Begin 3
  // with size 3 ends at 6 and is refused. 1 + INT32_MAX would overflow a 32-bit sum and must still
  // count as too large. 0xFFFFFFFF is -1 when read as signed, so even begin 0 lies beyond it.
  for (const auto& c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(SLICE, {F32(c.shape), Constant(c.begin), Constant(c.size)},
                                     {F32({1, 1})})),
              c.reason);
  }
}

TEST(SliceTest, StridedSliceRefusesWhatItsKernelsCantTake) {
  const Values zeros = {0, 0}, ends = {6, 4}, strides = {2, -1}, no_stride = {1, 0};
  const Tensor_V2_0 data = F32({6, 4}), begin = Constant(zeros), end = Constant(ends);
  // Varies only the stride and the output, so a reason can't come from data, begin or end.
  const auto refusal = [&](const Tensor_V2_0& stride, const Tensor_V2_0& output) {
    return Host::Refusal(Describe(STRIDED_SLICE, {data, begin, end, stride}, {output}));
  };
  EXPECT_EQ(refusal(Constant(strides), F32({3, 4})), "");
  EXPECT_EQ(refusal(Constant(no_stride), F32({3, 4})),
            "[VLX NN] StridedSlice::IsSupported: stride can't be 0");
  // The right shape without values is not enough: the stride must be known when the support check
  // runs.
  EXPECT_EQ(refusal(MakeTensor(Type::Int32, {2}), F32({3, 4})),
            "[VLX NN] StridedSlice::IsSupported: stride is no constant with 2 values");
  EXPECT_EQ(refusal(Constant(strides), F32({1, 3, 4})),
            "Output shape dimension(3) is not supported!");
}

// The rules that both have, for descriptions with one more constant than Slice4D takes at the end.
TEST(SliceTest, ReasonsOfBothSupportChecks) {
  const Values zeros = {0, 0}, ones = {1, 1};
  // The ones serve as size for Slice4D and, in the same position, as end for StridedSlice;
  // appended once more they are a valid stride.
  const Tensor_V2_0 data = F32({2, 5}), begin = Constant(zeros), size = Constant(ones);
  // Makes tensors without values. In place of begin they are refused for their rank, type or
  // length, so these rules come before the search for a constant.
  const auto typed = [](Type type, Dims dims) { return MakeTensor(type, std::move(dims)); };
  const struct {
    Tensors inputs, outputs;
    const char* reason;
  } cases[] = {
      {{data, begin, size}, {data}, ""},
      {{data, begin, size}, {data, data}, "Output number(2) is not supported!"},
      {{F32({}), begin, size}, {data}, "Input shape dimension(0) is not supported!"},
      {{data, typed(Type::Int32, {1, 2}), size},
       {data},
       "Input shape dimension(2) is not supported!"},
      {{data, begin, size}, {F32({1, 1, 1, 1, 1})}, "Output shape dimension(5) is not supported!"},
      {{typed(Type::Bfloat16, {2, 5}), begin, size},
       {data},
       "Input data type(Bfloat16) is not supported!"},
      {{data, begin, size},
       {typed(Type::Bool, {2, 5})},
       "Output data type(bool) is not supported!"},
      {{data, typed(Type::Int64, {2}), size}, {data}, "Input data type(Int64) is not supported!"},
      {{data, begin, size},
       {typed(Type::Float16, {2, 5})},
       "Input data type is not equal to output data type"},
      {{F32({0, 5}), begin, size}, {data}, "Dim 0 of Input 0(0) is not between 1 and 131072"},
      {{data, typed(Type::Int32, {0}), size},
       {data},
       "Dim 0 of Input 1(0) is not between 1 and 131072"},
      {{data, begin, size},
       {F32({1, 131073})},
       "Dim 1 of Output 0(131073) is not between 1 and 131072"},
  };
  // Copied, since a fourth input is appended on the way. Slice4D takes three inputs and
  // StridedSlice four, and a wrong number is reported ahead of whatever else the case breaks.
  for (auto c : cases) {
    EXPECT_EQ(Host::Refusal(Describe(SLICE, c.inputs, c.outputs)), c.reason);
    EXPECT_EQ(Host::Refusal(Describe(STRIDED_SLICE, c.inputs, c.outputs)),
              "Input number(3) is not supported!");
    c.inputs.push_back(size);
    EXPECT_EQ(Host::Refusal(Describe(STRIDED_SLICE, c.inputs, c.outputs)), c.reason);
    EXPECT_EQ(Host::Refusal(Describe(SLICE, c.inputs, c.outputs)),
              "Input number(4) is not supported!");
  }
}

class SliceTileTest : public testing::Test {
 protected:
  ZelkOpInfo_V2_0 Description(BuiltinOperator opcode, Type type, Dims shape, Dims sliced) const {
    // All inputs start as the positions, and the first is then replaced by the data. The positions
    // are four ones whatever the rank, as the tests that use them look at programs and shapes, not
    // at what is sliced.
    Tensors inputs(opcode == SLICE ? 3 : 4, Constant(positions_));
    inputs[0] = MakeTensor(type, std::move(shape));
    return Describe(opcode, inputs, {MakeTensor(type, std::move(sliced))});
  }

  const Values positions_ = {1, 1, 1, 1};
  Host host_;
};

TEST_F(SliceTileTest, EachElementSizeHasItsProgram) {
  const std::pair<Type, const char*> types[] = {
      {Type::Int8, "8bit"},    {Type::UInt8, "8bit"},    {Type::Int16, "16bit"},
      {Type::UInt16, "16bit"}, {Type::Float16, "16bit"}, {Type::Int32, "32bit"},
      {Type::UInt32, "32bit"}, {Type::Float32, "32bit"},
  };
  // Begin lies in L1 and the next input in L2 on purpose: the text below shows in1 as a fast
  // buffer and in2 like one in DRAM. The tile is number 0 * 3 + 1 = 1, which gives the Q1 in the
  // name.
  const Tile tile{.inputs = {{kDram, {6, 4}}, {kL1, {2}}, {kL2, {2}}, {kDram, {2}}},
                  .outputs = {{kL1, {3, 2}}},
                  .id = {0, 1},
                  .count = {1, 3}};
  // What both operators pass: four buffers, the rank 2, and the data's shape 6x4 filled up in
  // front to 1, 1, 6, 4. StridedSlice adds the output's shape in the same way. The % is replaced
  // by the operator's name.
  const std::string rest =
      "_bin:kernel_entry 64/64 \"%_L3_Q1\" after 0\n"
      "  buffer in0+0, buffer in1.fast+0, buffer in2+0, buffer out0.fast+0, u32 2, "
      "u32 1, u32 1, u32 6, u32 4";
  const auto launch = [&](const char* program, const char* size, const std::string& name) {
    std::string text = rest;
    return std::string("launch ") + program + size + text.replace(text.find('%'), 1, name);
  };
  for (const auto& [type, size] : types) {
    const uint32_t slice = host_.Create(Description(SLICE, type, {6, 4}, {3, 2}));
    const uint32_t strided = host_.Create(Description(STRIDED_SLICE, type, {6, 4}, {3, 2}));
    EXPECT_EQ(host_.Generate(tile, slice), launch("slice4D_", size, "Slice4D") + "\n");
    EXPECT_EQ(host_.Generate(tile, strided),
              launch("stridedslice_", size, "StridedSlice") + ", u32 1, u32 1, u32 3, u32 2\n");
  }
}

// It shows what the constants were, though the host's may be gone.
TEST_F(SliceTileTest, TheLogOfATile) {
  const Values begin = {1, 0}, end = {6, 4}, stride = {2, 3};
  const ZelkOpInfo_V2_0 info =
      Describe(STRIDED_SLICE, {F32({6, 4}), Constant(begin), Constant(end), Constant(stride)},
               {F32({3, 2})});
  host_.Create(info);
  host_.Generate(WholeTile(info));
  // Started after the first tile, so the text is that of the second, which creates a kernel again
  // instead of reusing the first one's.
  KeptLog log(1);
  host_.Generate(WholeTile(info));  // each has a kernel of its own
  std::string text = log.Take(/*with_records=*/false);
  const std::string start = "DEBUG: [VLX NN] StridedSlice::GenKernels: ";
  // After erasing, at points to what followed the prefix, so the search goes on from there without
  // skipping anything.
  for (size_t at = 0; (at = text.find(start, at)) != std::string::npos;)
    text.erase(at, start.size());
  EXPECT_EQ(text, R"([0/1]
opinfo=
tilejob=
Extend input_shape to 4D
input_shape[0] = 1
input_shape[1] = 1
input_shape[2] = 6
input_shape[3] = 4
begin[0] = 1
begin[1] = 0
end[0] = 6
end[1] = 4
stride[0] = 2
stride[1] = 3
CreateKernelWithBinary with stridedslice_32bit_bin
setArg(0) input
setArg(1) begin
setArg(2) end
setArg(3) output
setArg(4) rank = 2
setArg(5) input_shape_0 = 1
setArg(6) input_shape_1 = 1
setArg(7) input_shape_2 = 6
setArg(8) input_shape_3 = 4
setArg(9) output_shape_0 = 1
setArg(10) output_shape_1 = 1
setArg(11) output_shape_2 = 3
setArg(12) output_shape_3 = 2
addNDRangeKernelVLX
push into events
)");
}

// An operand's optional third part is the shape of the memory it lies in; without it the tile
// itself has to be the whole tensor. The kernels get no distance between rows, so rows must follow
// each other directly: 6x4 in 6x8 leaves gaps and is refused, while 6x4 in 8x4 only has spare room
// at the end and works.
TEST_F(SliceTileTest, KernelsNeedWholeTensorsWithoutPadding) {
  const Operand whole = {kDram, {6, 4}}, sliced = {kDram, {3, 2}}, position = {kDram, {2}};
  const struct {
    const char* what;
    Operand data, sliced;
    bool is_launched;
  } cases[] = {
      {"padded data", {kDram, {6, 4}, {6, 8}}, sliced, false},
      {"a padded slice", whole, {kDram, {3, 2}, {3, 8}}, false},
      {"data cut to a tile", {kL1, {2, 4}}, sliced, false},
      {"a slice cut to a tile", whole, {kL1, {1, 2}}, false},
      {"tiles inside whole tensors", {kDram, {2, 2}, {6, 4}}, {kDram, {1, 2}, {3, 2}}, true},
      {"rows of whole tensors", {kDram, {4}, {6, 4}}, {kDram, {2}, {3, 2}}, true},
      {"room behind the last row", {kDram, {6, 4}, {8, 4}}, {kDram, {3, 2}, {4, 2}}, true},
  };
  KeptLog log(4);
  for (const BuiltinOperator opcode : {SLICE, STRIDED_SLICE}) {
    const uint32_t op = host_.Create(Description(opcode, Type::Int8, {6, 4}, {3, 2}));
    const std::string refusal = std::string("ERROR: [VLX NN] ") +
                                (opcode == SLICE ? "Slice4D" : "StridedSlice") +
                                "::GenKernels: the kernel needs whole tensors without padding\n";
    for (const auto& c : cases) {
      const std::string text = host_.Generate(Tile{{c.data, position, position}, {c.sliced}}, op);
      EXPECT_EQ(text.substr(0, 6), c.is_launched ? "launch" : "refuse") << c.what;
      EXPECT_EQ(log.Take(), c.is_launched ? "" : refusal) << c.what;
    }
  }
  // One dimension of the data is unknown here, so nothing can confirm that 6x4 is the whole
  // tensor, and the tile is refused.
  const uint32_t dynamic =
      host_.Create(Description(STRIDED_SLICE, Type::Int8, {kDynamicDimension, 4}, {3, 2}));
  EXPECT_EQ(host_.Generate(Tile{{whole, position, position}, {sliced}}, dynamic), "refused");
}

TEST_F(SliceTileTest, TheOutputHasRoomForTheSlice) {
  // Size -1 takes what is left after begin: 6 - 1 = 5 rows, so the slice is 5x4. An output of 5x4
  // holds it and one of 4x4 doesn't.
  const Values begin = {1, 0}, size = {-1, 4};
  // Description and tile get the same output shape, so the check for whole tensors passes and the
  // room is what decides.
  const auto generate = [&](Dims sliced) {
    host_.Create(Describe(SLICE, {F32({6, 4}), Constant(begin), Constant(size)}, {F32(sliced)}));
    return host_.Generate(Tile{{{kDram, {6, 4}}, {kDram, {2}}, {kDram, {2}}}, {{kDram, sliced}}});
  };
  EXPECT_EQ(generate({5, 4}).substr(0, 6), "launch");
  KeptLog log(4);
  EXPECT_EQ(generate({4, 4}), "refused");
  EXPECT_EQ(log.Take(),
            "ERROR: [VLX NN] Slice4D::GenKernels: "
            "an output of 4x4 has no room for a slice of 5x4\n");
}

TEST_F(SliceTileTest, ARefusedArgumentEndsTheProcess) {
  const Operand data = {kDram, {6, 4}}, position = {kDram, {2}};
  host_.Create(Description(SLICE, Type::Int8, {6, 4}, {3, 2}));
  const auto refuse = [&](int argument) {
    zelk_platform::RefuseNext("clSetKernelArg", -50, argument);
    host_.Generate(Tile{{data, position, position}, {{kDram, {3, 2}}}});
  };
  // EXPECT_DEATH runs the statement in a child process, so neither the rejected argument nor the
  // end of the process reaches the next check, and one host serves all three.
  EXPECT_DEATH(refuse(2), "FATAL: .* Slice4D::Execution: setArg\\(2\\) fail, err: -50");
  EXPECT_DEATH(refuse(3), "FATAL: .* Slice4D::GenKernels: setArg\\(3\\) fail, err: -50");
  EXPECT_DEATH(refuse(8), "FATAL: .* Slice4D::Execution: setArg\\(8\\) fail, err: -50");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
