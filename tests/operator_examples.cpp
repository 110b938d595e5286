/*
 * Builds one table of operator descriptions, each paired with a tile over the whole operator, on
 * the first request, and hands every caller the same constant reference. Small factories make
 * tensors, describe an operator and derive its tile; the Add functions append groups of entries in
 * a fixed order. Where kernels take fewer or more operands than the description has, the entry
 * just appended is changed through back(), so such a change has to follow its push_back directly.
 * Options and the values of constant tensors are kept in static storage, because the entries
 * outlive the functions that build them.
 */
#include "tests/operator_examples.h"

#include <list>
#include <ostream>

#include "tests/detection_descriptions.h"
#include "tests/lstm_description.h"
#include "zelk/builtin_options.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;

// Quantised in steps of 1/2 around 0.
Tensor_V2_0 Make(TensorDataType type, Dims dims) {
  // The step applies to whatever type is asked for: a stored Int8 of 3 stands for 1.5. Entries
  // whose output needs another range call MakeTensor themselves.
  return MakeTensor(type, std::move(dims), 0.5f, 0);
}

// Description and tile come from the same info, so they agree until a caller edits the tile. The
// number of optional arguments stays at its default of 0.
OperatorExample Example(std::string name, const ZelkOpInfo_V2_0& info) {
  return {std::move(name), info, WholeTile(info)};
}

// For operators whose programs don't reach the on-chip memory.
OperatorExample ExampleInDram(std::string name, const ZelkOpInfo_V2_0& info) {
  return {std::move(name), info, WholeTile(info, kDram)};
}

// The options live as long as the process, as examples do.
template <class Options = BuiltinOptionsBase>
OperatorExample Example(std::string name, BuiltinOperator opcode, const Tensors& inputs,
                        const Tensors& outputs, const Options& options = {}) {
  // Stays null if the caller passes no options, so that Describe sees none rather than an empty
  // record.
  BuiltinOptionsBase* kept = nullptr;
  if constexpr (!std::is_same_v<Options, BuiltinOptionsBase>) {
    // There is one list for each Options type. A list never moves its elements when it grows, so
    // pointers given to earlier descriptions stay valid, which a vector wouldn't guarantee. As the
    // options are copied, a caller may change its own and use them again for the next example.
    static std::list<Options> all;
    kept = &all.emplace_back(options);
  }
  return Example(std::move(name), Describe(opcode, inputs, outputs, kept));
}

// `inputs` tensors and one output, all alike.
OperatorExample Elementwise(std::string name, BuiltinOperator opcode, TensorDataType type,
                            size_t inputs = 1, TensorDataType output = Invalid) {
  const Dims dims = {1, 2, 3, 64};
  // Invalid means that the output has the type of the inputs: "Add" gets two Int8 inputs and an
  // Int8 output, while "Cast" names UInt8 and so turns Float32 into UInt8.
  return Example(std::move(name), opcode, Tensors(inputs, Make(type, dims)),
                 {Make(output == Invalid ? type : output, dims)});
}

// Comparisons name Bool as their output type and conversions their target type; the logical
// operators take Bool and let the output follow.
void AddElementwise(std::vector<OperatorExample>& all) {
  all.push_back(Elementwise("Activation", RELU, Int8));
  all.push_back(Elementwise("Add", ADD, Int8, 2));
  all.push_back(Elementwise("Cast", CAST, Float32, 1, UInt8));
  all.push_back(Elementwise("CEIL", CEIL, Float32));
  all.push_back(Elementwise("Dequantize", DEQUANTIZE, Int8, 1, Float16));
  all.push_back(Elementwise("Div", DIV, Float16, 2));
  all.push_back(Elementwise("Equal", EQUAL, Int32, 2, Bool));
  all.push_back(Elementwise("EXP", EXP, Float32));
  all.push_back(Elementwise("Floor", FLOOR, Float16));
  all.push_back(Elementwise("Greater", GREATER, UInt8, 2, Bool));
  all.push_back(Elementwise("GreaterEqual", GREATER_EQUAL, Int8, 2, Bool));
  all.push_back(Elementwise("Less", LESS, Int8, 2, Bool));
  all.push_back(Elementwise("LessEqual", LESS_EQUAL, Bool, 2, Bool));
  all.push_back(Elementwise("LogicalAnd", LOGICAL_AND, Bool, 2));
  all.push_back(Elementwise("LogicalNot", LOGICAL_NOT, Bool));
  // Belongs to LogicalNot, the entry just appended. Another push_back in between would give the
  // allowance to the wrong operator.
  all.back().optional_arguments = 3;
  all.push_back(Elementwise("LogicalOr", LOGICAL_OR, Bool, 2));
  all.push_back(Elementwise("Maximum", MAXIMUM, Int8, 2));
  all.push_back(Elementwise("Minimum", MINIMUM, UInt8, 2));
  all.push_back(Elementwise("Mul", MUL, Int8, 2));
  all.push_back(Elementwise("NnLog", LOG, Float32));
  all.push_back(Elementwise("NotEqual", NOT_EQUAL, Int8, 2, Bool));
  // The second input has a single element, which Elementwise can't describe because it makes all
  // inputs alike.
  all.push_back(Example("Pow", POW, {Make(Float32, {1, 2, 64}), Make(Float32, {1})},
                        {Make(Float32, {1, 2, 64})}));
  all.push_back(Elementwise("PRelu", PRELU, Int8, 2));
  all.push_back(Elementwise("Quantize", QUANTIZE, Float32, 1, Int8));
  all.push_back(Elementwise("ROUND", ROUND, Float16));
  // The Bool tensor comes third, behind two of the output's type, so this one is spelled out as
  // well.
  all.push_back(Example("Select", SELECT,
                        {Make(Int8, {1, 2, 64}), Make(Int8, {1, 2, 64}), Make(Bool, {1, 2, 64})},
                        {Make(Int8, {1, 2, 64})}));
  all.push_back(Elementwise("SquaredDifference", SQUARED_DIFFERENCE, Int8, 2));
  all.push_back(Elementwise("Sub", SUB, UInt8, 2));
}

// Operators that work along chosen dimensions. Where the axes come as a constant input, the
// description keeps that input and the tile drops it.
void AddAlongAnAxis(std::vector<OperatorExample>& all) {
  SoftmaxOptions softmax;
  softmax.mBeta = 1;
  softmax.mAxis = 2;
  // Results lie between 0 and 1. In steps of 1/256 around -128, a stored -128 stands for 0 and 127
  // for 255/256, so all of Int8 is used; steps of 1/2 would leave three values for the whole
  // range.
  all.push_back(Example("SoftMax", SOFTMAX, {Make(Int8, {1, 4, 64})},
                        {MakeTensor(Int8, {1, 4, 64}, 1.0f / 256, -128)}, softmax));
  LogSoftmaxOptions log_softmax;
  log_softmax.mBeta = 1;
  log_softmax.mAxis = 2;
  all.push_back(Example("LogSoftmax", LOG_SOFTMAX, {Make(Float32, {1, 4, 64})},
                        {Make(Float32, {1, 4, 64})}, log_softmax));

  // A window of 2 moved by 2 halves each side, (8 - 2) / 2 + 1 = 4, and leaves the 16 channels
  // alone. The shapes below have to change together with these numbers.
  Pool2DOptions pool;
  pool.mStrideH = pool.mStrideW = 2;
  pool.mFilterHeight = pool.mFilterWidth = 2;
  const Tensors before = {Make(Int8, {1, 8, 8, 16})}, after = {Make(Int8, {1, 4, 4, 16})};
  all.push_back(Example("AveragePool2D", AVERAGE_POOL_2D, before, after, pool));
  all.push_back(Example("MaxPool2D", MAX_POOL_2D, before, after, pool));

  // Dimensions 1 and 2 of {1, 4, 5, 64} go, so each of the 64 results is taken over 4 * 5 = 20
  // elements and the output is {1, 64}.
  static const std::vector<int32_t> axes = {1, 2};
  const Tensors reduced = {Make(Int8, {1, 4, 5, 64}), MakeConstant(Int32, {2}, axes)};
  all.push_back(Example("Reduce", REDUCE_MAX, reduced, {Make(Int8, {1, 64})}, ReducerOptions()));
  all.back().tile.inputs.pop_back();  // kernels know the axes
  // Passes no options, unlike REDUCE_MAX above, so this description is made with a null options
  // pointer.
  all.push_back(Example("ReduceMath", MEAN, reduced, {Make(Int8, {1, 64})}));
  all.back().tile.inputs.pop_back();

  // Axis 2 holds the 64 elements of a row; one index for each of the 4 rows remains, hence outputs
  // of {1, 4}.
  static const std::vector<uint32_t> last = {2};
  const Tensors searched = {Make(Int8, {1, 4, 64}), MakeConstant(UInt32, {1}, last)};
  all.push_back(Example("ArgMax", ARG_MAX, searched, {Make(Int32, {1, 4})}));
  all.back().tile.inputs.pop_back();
  all.push_back(Example("ArgMin", ARG_MIN, searched, {Make(Int32, {1, 4})}));
  all.back().tile.inputs.pop_back();
  // Two outputs of the same shape, values and their indices, keep 8 of every 64. The count is an
  // ordinary tensor here and not a constant, and it stays in the tile.
  all.push_back(Example("TopK", TOPK_V2, {Make(Float16, {1, 4, 64}), Make(Int32, {1})},
                        {Make(Float16, {1, 4, 8}), Make(Int32, {1, 4, 8})}));
}

void AddNorms(std::vector<OperatorExample>& all) {
  // Counts from the end: dimension 3 of the image and dimension 2 of {1, 4, 64}.
  static const std::vector<int32_t> last = {-1};
  const Tensor_V2_0 axis = MakeConstant(Int32, {1}, last);
  const Tensor_V2_0 image = Make(Float16, {1, 4, 4, 16}), channels = Make(Float16, {16});
  // Describe gets the address of this very object, without the copy that the templated Example
  // makes, so it has to be static itself.
  static InstanceNormOptions instance_norm;
  all.push_back(Example("InstanceNorm", Describe(INSTANCE_NORM, {image, channels, channels},
                                                 {image}, &instance_norm)));
  static LayerNormOptions layer_norm;
  // The axis stays among the tile's inputs here, whereas L2Normalization below drops it.
  all.push_back(Example(
      "LayerNorm", Describe(LAYER_NORM, {image, axis, channels, channels}, {image}, &layer_norm)));
  // Normalised values lie between -1 and 1: in steps of 1/128 around 0, a stored -128 stands for
  // -1 and 127 for 127/128.
  all.push_back(Example("L2Normalization", L2_NORMALIZATION, {Make(Int8, {1, 4, 64}), axis},
                        {MakeTensor(Int8, {1, 4, 64}, 1.0f / 128, 0)}));
  all.back().tile.inputs.pop_back();  // kernels know the axis
}

void AddDetection(std::vector<OperatorExample>& all) {
  // Static, so that the options live as long as the description made from them.
  static DetectionPostprocessingOptions options = UsualOptions();
  all.push_back(ExampleInDram("DetectionPostprocess", DescribeDetection(options)));
  // Two boxes of four coordinates, each with the index of its image, give two crops. The leading 2
  // of the output therefore counts boxes, not images.
  all.push_back(ExampleInDram(
      "CropAndResize",
      DescribeCustom("CropAndResize",
                     {Make(UInt8, {1, 8, 8, 3}), Make(Float32, {2, 4}), Make(Int32, {2})},
                     {Make(UInt8, {2, 4, 4, 3})})));
}

void AddMatrix(std::vector<OperatorExample>& all) {
  // The inner 40 of both inputs has to match: 5x40 times 40x9 gives 5x9.
  OperatorExample matmul =
      Example("BatchMatMul", BATCH_MATMUL, {Make(Int8, {1, 5, 40}), Make(Int8, {1, 40, 9})},
              {Make(Int8, {1, 5, 9})}, BatchMatMulOptions{});
  // Adds two operands behind those of the description, which itself stays at two inputs. The local
  // copy is complete before it goes into the list.
  matmul.tile.inputs.insert(matmul.tile.inputs.end(), 2, {kL1, {64}});  // its own tables
  all.push_back(matmul);

  all.push_back(Example("LSTM", DescribeLstm()));
}

void AddMoving(std::vector<OperatorExample>& all) {
  // Has to repeat the dimensions of the output below, since the first input of Fill states the
  // shape to be filled. It stays in the tile.
  static const std::vector<int32_t> filled = {1, 2, 64};
  all.push_back(Example("Fill", FILL, {MakeConstant(Int32, {3}, filled), Make(Int8, {1})},
                        {Make(Int8, {1, 2, 64})}));

  // Along axis 0, three indices pick 3 of the 8 rows of 64.
  GatherOptions axis;
  axis.mAxis = 0;
  all.push_back(Example("Gather", GATHER, {Make(Float16, {8, 64}), Make(Int32, {3})},
                        {Make(Float16, {3, 64})}, axis));
  // The indices' shape takes the place of the axis: {2, 64} with indices of {3, 2} along axis 1
  // gives {2, 3, 2}. The earlier example holds a copy of the options, so changing them here
  // doesn't affect it.
  axis.mAxis = 1;
  all.push_back(Example("GatherBytes", GATHER, {Make(Int8, {2, 64}), Make(Int32, {3, 2})},
                        {Make(Int8, {2, 3, 2})}, axis));
  all.back().optional_arguments = 3;
  // Here the output takes the shape of the indices, {2, 3}. A custom operator gets its options as
  // text, and -1 names the last axis.
  all.push_back(ExampleInDram(
      "GatherElement",
      DescribeCustom("VLXEXT_GATHER_ELEMENTS", {Make(Int8, {2, 64}), Make(Int32, {2, 3})},
                     {Make(Int8, {2, 3})}, "{\"axis\": -1}")));

  // A block of 2 trades 2 * 2 = 4 channels for one position: 16 channels at 4x4 become 4 at 8x8.
  // The second operator undoes the first, so the same tensors serve with their roles swapped.
  DepthToSpaceOptions spread;
  SpaceToDepthOptions collected;
  spread.mBlockSize = collected.mBlockSize = 2;
  const Tensors deep = {Make(Int8, {1, 4, 4, 16})}, wide = {Make(Int8, {1, 8, 8, 4})};
  all.push_back(Example("DepthToSpace", DEPTH_TO_SPACE, deep, wide, spread));
  all.push_back(Example("SpaceToDepth", SPACE_TO_DEPTH, wide, deep, collected));
  // No block size is handed over here; it shows only in the shapes, as sides grow from 4 to 8 and
  // channels shrink from 8 to 2.
  const Tensors pixels = {Make(Int16, {4, 4, 8})}, blocks = {Make(Int16, {8, 8, 2})};
  all.push_back(Example("PixelShuffle", DescribeCustom("VLXEXT_PIXEL_SHUFFLE", pixels, blocks)));
  all.push_back(
      Example("PixelUnshuffle", DescribeCustom("VLXEXT_PIXEL_UNSHUFFLE", blocks, pixels)));
  all.push_back(Example("ChannelShuffle", DescribeCustom("CHANNEL_SHUFFLE", {Make(Int8, {4, 64})},
                                                         {Make(Int8, {4, 64})},
                                                         "{\"mNumGroups\": 2, \"mAxis\": 1}")));
  all.back().tile.inputs.push_back({kL1, {128}});  // its own table

  // Two pieces of 3 along dimension 1 make the 6 of the whole. Split below goes the opposite way
  // with the same tensors.
  const Tensors halves(2, Make(Float16, {2, 3, 4}));
  const Tensor_V2_0 whole = Make(Float16, {2, 6, 4});
  ConcatenationOptions joined;
  joined.mAxis = 1;
  all.push_back(Example("Concatenation", CONCATENATION, halves, {whole}, joined));
  all.back().tile.inputs.pop_back();  // one piece is enough
  static const std::vector<uint32_t> middle = {1};
  SplitOptions split;
  split.mNumSplits = 2;
  all.push_back(Example("Split", SPLIT, {whole, MakeConstant(UInt32, {1}, middle)}, halves, split));
  all.back().tile.inputs.pop_back();  // the axis is known
  // 2 * 6 * 4 = 48 elements, as a reshape must keep their number.
  all.push_back(Example("Reshape", RESHAPE, {whole}, {Make(Float16, {48})}));

  static const std::vector<int32_t> ones = {1, 1, 1};
  const Tensor_V2_0 position = MakeConstant(Int32, {3}, ones);
  const Tensors element = {Make(Float16, {1, 1, 1})};
  // The same three ones serve as start and as size, so the slice is the single element at {1, 1,
  // 1}.
  all.push_back(Example("Slice4D", SLICE, {whole, position, position}, element));
  all.push_back(
      Example("StridedSlice", STRIDED_SLICE, {whole, position, position, position}, element));
  all.back().tile.inputs.pop_back();  // kernels take no strides
}

}  // namespace

// GoogleTest finds this through the argument's namespace and names the example in its messages
// instead of dumping its bytes.
void PrintTo(const OperatorExample& example, std::ostream* out) { *out << example.name; }

const std::vector<OperatorExample>& OperatorExamples() {
  // Initialised once, even if several threads ask at the same time, so references to the entries
  // stay valid until the process ends.
  static const std::vector<OperatorExample> examples = [] {
    std::vector<OperatorExample> all;
    AddElementwise(all);
    AddAlongAnAxis(all);
    AddNorms(all);
    AddDetection(all);
    AddMatrix(all);
    AddMoving(all);
    return all;
  }();
  return examples;
}

}  // namespace brivon::zelk::ops::test
