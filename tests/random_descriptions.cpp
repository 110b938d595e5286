/*
 * Makes one operator's description from a random sequence, with shapes, options and constants that
 * are worked out together. A table groups operators into families that share element types and a
 * maker, which returns the inputs and outputs. The constructor sets the opcode first, because
 * makers ask for it, then calls the maker, replaces the type of output 0 where the family lists
 * result types, and quantises last. Options, texts and constants stay in the description, since
 * its info points to them. Draws come from one shared sequence, so adding or reordering them
 * changes what a seed gives.
 */
#include "tests/random_descriptions.h"

#include <algorithm>
#include <tuple>

#include "tests/detection_descriptions.h"
#include "tests/lstm_description.h"
#include "tests/pooling_window.h"

namespace brivon::zelk::ops::test {
namespace {

using enum TensorDataType;
using Types = std::initializer_list<TensorDataType>;

// At namespace scope the arrays behind these lists live as long as the program, so the lists can
// be passed by value.
constexpr Types kBytes = {Int8, UInt8};
constexpr Types kFloats = {Float16, Float32};
constexpr Types kBytesAndFloats = {Int8, UInt8, Float16, Float32};
constexpr Types kNumbers = {Int8, UInt8, Int16, UInt16, Int32, UInt32, Float16, Float32};
constexpr Types kAll = {Bool,  Int8,   UInt8,   Int16,   UInt16,
                        Int32, UInt32, Float16, Float32, Bfloat16};

using Operands = std::pair<Tensors, Tensors>;  // inputs and outputs

// All operands start with the output's shape. Inputs are then shrunk in ways that broadcasting
// undoes, so the output's shape stays right. A single input is left as large as the output.
template <size_t inputs>
Operands Elementwise(RandomDescription&, TensorDataType type, Random& random) {
  const Dims dims = random.Shape();
  Operands all{Tensors(inputs, MakeTensor(type, dims)), {MakeTensor(type, dims)}};
  if (inputs == 3) all.first[2].type = random.Pick(kAll);  // it chooses between the others
  if (inputs == 1 || random.OneIn(2)) return all;
  for (size_t i = 0; i < dims.size(); ++i) {  // at most one input repeats along each dimension
    // For two inputs this draws 0 to 3: 0 or 1 gives that input the size 1, while 2 or 3 leaves
    // the dimension whole in both.
    const size_t repeated = random.Below(2 * inputs);
    if (repeated < inputs) all.first[repeated].shape.dims[i] = 1;
  }
  // Leading ones may go, since shapes are matched from the back: {1, 1, 5} can become {1, 5} or
  // {5}. One dimension stays at least.
  Dims& last = all.first.back().shape.dims;
  while (last.size() > 1 && last[0] == 1 && !random.OneIn(3)) last.erase(last.begin());
  return all;
}

// An exponent or a slope for all elements, for each of a row, or for each.
Operands WithParameter(RandomDescription&, TensorDataType type, Random& random) {
  const Dims dims = random.Shape();
  // For data of {2, 3, 8} the choices are {1}, {8} and {2, 3, 8}, which match the data from the
  // back.
  const Dims parameter = random.Pick<Dims>({{1}, {dims.back()}, dims});
  return {{MakeTensor(type, dims), MakeTensor(type, parameter)}, {MakeTensor(type, dims)}};
}

// The integers have one scale and zero point, or one for each channel.
Operands Quantising(RandomDescription& d, TensorDataType type, Random& random) {
  Operands all = Elementwise<1>(d, type, random);
  if (random.OneIn(2)) return all;
  const bool to_floats = d.Is(DEQUANTIZE);
  // The integers are the input when dequantising and the output otherwise. What is set here lasts,
  // as Quantise passes over tensors that have a scale.
  QuantParams_V2_0& quantised = (to_floats ? all.first : all.second)[0].quant_params;
  quantised.per_channel_quant = true;
  // Three channels get the scales 0.25, 0.5 and 0.75 with the zero points 0, 1 and 2, so no two
  // channels are alike.
  for (uint32_t i = 0; i < all.first[0].shape.dims.back(); ++i) {
    quantised.scale.push_back(0.25f * static_cast<float>(i + 1));
    quantised.zero_point.push_back(static_cast<int32_t>(i));
  }
  return all;
}

// Options must have mBeta and mAxis. SetOptions copies it, so both are set before.
template <class Options>
Operands Softmax(RandomDescription& d, TensorDataType type, Random& random) {
  const Operands all = Elementwise<1>(d, type, random);
  Options options;
  options.mBeta = random.Pick({1.0f, 0.5f});
  // Otherwise the axis keeps the default of the options.
  if (random.OneIn(2)) options.mAxis = static_cast<uint32_t>(all.first[0].shape.dims.size() - 1);
  d.SetOptions(options);
  return all;
}

// Behind the data stand the axis, which images don't have, then gamma and beta.
Operands Normalising(RandomDescription& d, TensorDataType type, Random& random) {
  Dims dims = random.Shape(d.Is(L2_NORMALIZATION) ? 1 : 3);
  if (random.OneIn(2)) dims[0] = 1;
  // With all bits set the constant reads as -1 in Int32, which is the last axis.
  const uint32_t axis = random.OneIn(2) ? ~0u : random.Below(dims.size());
  Operands all{{MakeTensor(type, dims)}, {MakeTensor(type, dims)}};
  // Inputs are positional: L2_NORMALIZATION has data and axis, INSTANCE_NORM data, gamma and beta,
  // and LAYER_NORM data, axis, gamma and beta.
  if (!d.Is(INSTANCE_NORM)) all.first.push_back(d.Constant(Int32, {axis}));
  if (d.Is(L2_NORMALIZATION)) return all;
  // Gamma and beta hold either one value or one for each channel.
  const uint32_t values = random.OneIn(4) ? 1 : dims.back();
  all.first.insert(all.first.end(), 2, MakeTensor(type, {values}));
  if (d.Is(INSTANCE_NORM)) d.SetOptions(InstanceNormOptions());
  if (d.Is(LAYER_NORM)) d.SetOptions(LayerNormOptions());
  return all;
}

// Images have their height in dimension 1 and their width in dimension 2. The output's size is
// computed from the same window and padding that go into the options.
Operands Pooling(RandomDescription& d, TensorDataType type, Random& random) {
  const Dims from = random.Shape(4);
  const auto size = [&random] { return static_cast<int32_t>(random.Between(1, 3)); };
  const int32_t height = size(), width = size(), stride = size();
  Pads pads(4);
  // Only height and width are padded, by 0 to 2 on each side and independently of the filter's
  // size.
  if (random.OneIn(2)) pads = {{0, 0}, {size() - 1, size() - 1}, {size() - 1, size() - 1}, {0, 0}};
  using enum ActivationFunctionType;
  d.SetOptions(Window(height, width, stride, pads, random.Pick({NONE, RELU, RELU_N1_TO_1, RELU6})));
  const auto windows = [&](size_t axis, int32_t filter) {
    // With size 9, padding 0 and 2, filter 3 and stride 2 the room is 8, which makes 8 / 2 + 1 = 5
    // windows.
    const int32_t room =
        static_cast<int32_t>(from[axis]) + pads[axis].first + pads[axis].second - filter;
    // The test must come before the division, which rounds towards zero: a room of -1 with stride
    // 2 would count as one window.
    return room < 0 ? 0 : static_cast<uint32_t>(room / stride + 1);
  };
  return {{MakeTensor(type, from)},
          {MakeTensor(type, {from[0], windows(1, height), windows(2, width), from[3]})}};
}

// Each dimension is either kept or reduced. If only the 5 of {2, 5, 7} is reduced, the output is
// {2, 7}, or {2, 1, 7} with mKeepDims. The axes may also be empty.
Operands Reduction(RandomDescription& d, TensorDataType type, Random& random) {
  const Dims dims = random.Shape();
  const auto rank = static_cast<uint32_t>(dims.size());
  ReducerOptions options;
  options.mKeepDims = random.OneIn(2);
  d.SetOptions(options);
  Dims axes, left;
  for (uint32_t i = 0; i < rank; ++i) {
    const bool is_left = random.OneIn(2);
    // An axis may count from the back. For axis 1 of 4 the unsigned 1 - 4 wraps round, and reads
    // as -3 in Int32.
    if (!is_left) axes.push_back(random.OneIn(2) ? i : i - rank);
    if (is_left || options.mKeepDims) left.push_back(is_left ? dims[i] : 1);
  }
  // Reducing all dimensions without keeping them leaves one element, which is described with rank
  // 1.
  if (left.empty()) left = {1};
  // A sum is larger than its elements.
  const Tensor_V2_0 result = d.Is(SUM) ? MakeTensor(type, left, 8, 3) : MakeTensor(type, left);
  return {{MakeTensor(type, dims), d.Constant(Int32, axes)}, {result}};
}

// Some programs are made for images of 32 channels, and some of these for an output twice as large.
Operands Searching(RandomDescription& d, TensorDataType type, Random& random) {
  Dims dims = random.Shape();
  const bool is_special = dims.size() == 4 && random.OneIn(3);
  if (is_special) dims[2] = dims[3] = 32;
  const uint32_t axis = is_special ? 3 : random.Below(dims.size());
  Dims left = dims;
  // The searched axis disappears from the output, whose type becomes Int32 through the family's
  // results.
  left.erase(left.begin() + axis);
  if (left.empty()) left = {1};
  // The output for the larger images has no channels left: {1, 32, 32} becomes {1, 64, 64}. The
  // list on the right is complete before left is overwritten.
  if (is_special && random.OneIn(2)) left = {left[0], 2 * left[1], 2 * left[2]};
  return {{MakeTensor(type, dims), d.Constant(UInt32, {axis})}, {MakeTensor(type, left)}};
}

// Values and indices share a shape, in which the last dimension has shrunk to the number of best
// ones. That is at most the size of the data there.
Operands Ranking(RandomDescription& d, TensorDataType type, Random& random) {
  const Dims dims = random.Shape();
  Dims best = dims;
  best.back() = random.Between(1, dims.back());
  Operands all{{MakeTensor(type, dims)}, {MakeTensor(type, best), MakeTensor(Int32, best)}};
  // This operator gets the number as an input that isn't constant, so here only the shape of the
  // outputs tells it.
  if (d.Is(TOPK_V2)) all.first.push_back(MakeTensor(Int32, {1}));
  d.SetTextOptions({{"k", best.back()}});
  return all;
}

// Shapes are first made as for a plain product, such as {2, 3} by {3, 5} giving {2, 5}. Dimensions
// before the last two are the same in all three.
Operands Product(RandomDescription& d, TensorDataType type, Random& random) {
  BatchMatMulOptions options;
  options.mAdj_x = random.OneIn(2);
  options.mAdj_y = random.OneIn(2);
  d.SetOptions(options);
  Dims x = random.Shape(2), y = x, output = x;
  const size_t rows = x.size() - 2, columns = x.size() - 1;
  if (random.OneIn(8)) x[columns] = random.Pick({1000, 6000});  // cut by the operator itself
  if (random.OneIn(4)) x[rows] = random.Pick({64, 200});
  output[rows] = x[rows];
  // This must follow the changes to x above, as the columns of x have to equal the rows of y.
  y[rows] = x[columns];
  output[columns] = y[columns] = random.Shape().back();
  // An adjoint operand is stored transposed, so only its own shape is swapped and the output
  // stays. In the example x would become {3, 2}.
  if (options.mAdj_x) std::swap(x[rows], x[columns]);
  if (options.mAdj_y) std::swap(y[rows], y[columns]);
  return {{MakeTensor(type, x), MakeTensor(type, y)}, {MakeTensor(type, output)}};
}

// The three numbers are sizes for DescribeLstm and not the shape of a tensor. The element type is
// ignored, because that description brings its own types.
Operands Cell(RandomDescription&, TensorDataType, Random& random) {
  const Dims sizes = random.Shape(3, 3);
  const ZelkOpInfo_V2_0 info = DescribeLstm(sizes[0], sizes[1], sizes[2]);
  return {info.inputs, info.outputs};
}

Operands Detection(RandomDescription& d, TensorDataType type, Random& random) {
  const DetectionSizes sizes{.boxes = random.Between(1, 200),
                             .classes = random.Pick({1u, 5u, 12u, 80u, 90u}),
                             .detections = random.Between(1, 50)};
  DetectionPostprocessingOptions options = UsualOptions();
  // The limit has to agree with the sizes that shape the outputs, and has to be set before
  // SetOptions takes its copy.
  options.mMaxDetections = static_cast<int32_t>(sizes.detections);
  d.SetOptions(options);
  d.SetTextOptions({{"max_detections", sizes.detections},
                    {"num_classes", sizes.classes},
                    {"nms_score_threshold", 0.5},
                    {"y_scale", 8}});
  // The builtin operator and the custom one have different layouts, but are described with the
  // same sizes.
  const ZelkOpInfo_V2_0 info = d.Is(DETECTION_POSTPROCESS)
                                   ? DescribeDetection(options, sizes, type)
                                   : DescribeCustomDetection(nullptr, sizes, type);
  return {info.inputs, info.outputs};
}

Operands Cropping(RandomDescription& d, TensorDataType type, Random& random) {
  // The second shape isn't a tensor's. It holds the number of crops, their height and their width.
  const Dims images = random.Shape(4), crops = random.Shape(3, 3);
  d.SetTextOptions({{"method", random.Below(2)}});
  return {
      {MakeTensor(type, images), MakeTensor(Float32, {crops[0], 4}), MakeTensor(Int32, {crops[0]})},
      {MakeTensor(type, {crops[0], crops[1], crops[2], images[3]})}};
}

Operands Gathering(RandomDescription& d, TensorDataType type, Random& random) {
  const Dims data = random.Shape();
  // The output's rank is that of the data minus one plus that of the indices. This limit keeps it
  // at 4 or less: data of rank 3 allows indices of rank 1 or 2.
  const Dims indices = random.Shape(1, 5 - static_cast<uint32_t>(data.size()));
  GatherOptions options;
  options.mAxis = static_cast<int32_t>(random.OneIn(2) ? 0 : random.Below(data.size()));
  d.SetOptions(options);
  Dims output = data;
  // The indices' dimensions take the place of the axis. Data of {2, 5, 7} with axis 1 and indices
  // of {3, 4} gives {2, 3, 4, 7}. Only the iterator that erase returns may be used for the
  // insertion.
  const auto axis = output.erase(output.begin() + options.mAxis);
  output.insert(axis, indices.begin(), indices.end());
  return {{MakeTensor(type, data), MakeTensor(random.Pick({Int32, Int32, Int16}), indices)},
          {MakeTensor(type, output)}};
}

Operands GatheringElements(RandomDescription& d, TensorDataType type, Random& random) {
  const Dims data = random.Shape();
  Dims indices = data;
  // Indices differ from the data only along the last axis, where there may be more of them than
  // elements. The output has their shape.
  indices.back() = random.Between(1, 9);
  GatherElementsOptions options;
  // Both values name the last axis, once from the back and once from the front.
  options.mAxis = random.OneIn(2) ? -1 : static_cast<int32_t>(data.size()) - 1;
  if (d.Is(GATHER_ELEMENTS)) d.SetOptions(options);
  d.SetTextOptions({{"axis", options.mAxis}});
  return {{MakeTensor(type, data), MakeTensor(Int32, indices)}, {MakeTensor(type, indices)}};
}

// The channels of a pixel become a square of pixels, or the other way round.
template <bool spreads>
Operands MovingPixels(RandomDescription& d, TensorDataType type, Random& random) {
  std::conditional_t<spreads, DepthToSpaceOptions, SpaceToDepthOptions> options;
  options.mBlockSize = static_cast<int32_t>(random.Between(1, 4));
  d.SetOptions(options);
  d.SetTextOptions({{spreads ? "upscale_factor" : "downscale_factor", options.mBlockSize}});
  const auto side = static_cast<uint32_t>(options.mBlockSize);
  // With a block of 2, a deep {3, 5, 12} belongs to a wide {6, 10, 3}. The number of elements is
  // the same on both sides, and spreads decides which one is the input.
  Dims deep = random.Shape(3), wide = deep;
  const size_t channels = deep.size() - 1;
  wide[channels - 2] *= side;
  wide[channels - 1] *= side;
  // The few channels of the wide side replace what Shape gave, so the deep side has at most 4 * 4
  // * 4 = 64.
  wide[channels] = random.Between(1, 4);
  deep[channels] = wide[channels] * side * side;
  const Tensor_V2_0 from = MakeTensor(type, spreads ? deep : wide);
  return {{from}, {MakeTensor(type, spreads ? wide : deep)}};
}

Operands Shuffling(RandomDescription& d, TensorDataType type, Random& random) {
  Dims dims = random.Shape();
  ChannelShuffleOptions options;
  options.mNumGroups = random.Between(1, 4);
  options.mAxis = random.Below(dims.size());
  d.SetOptions(options);
  d.SetTextOptions({{"mNumGroups", options.mNumGroups}, {"mAxis", options.mAxis}});
  // The multiplication makes the axis divisible by the number of groups: 5 becomes 10 for two
  // groups.
  dims[options.mAxis] *= options.mNumGroups;
  return {{MakeTensor(type, dims)}, {MakeTensor(type, dims)}};
}

// A tensor and its pieces along an axis.
Operands Piecing(RandomDescription& d, TensorDataType type, Random& random) {
  Dims dims = random.Shape();
  const uint32_t axis = random.Below(dims.size());
  Tensors pieces;
  uint32_t size = 0;
  for (uint32_t count = random.Between(1, 4); count > 0; --count) {
    // The pieces differ only along the axis. Sizes of 3, 4 and 2 add up to 9 for the whole tensor.
    dims[axis] = random.Between(1, 9);
    size += dims[axis];
    pieces.push_back(MakeTensor(type, dims));
  }
  dims[axis] = size;
  if (d.Is(SPLIT)) {
    SplitOptions options;
    options.mNumSplits = static_cast<int32_t>(pieces.size());
    d.SetOptions(options);
    return {{MakeTensor(type, dims), d.Constant(UInt32, {axis})}, pieces};
  }
  ConcatenationOptions options;
  options.mAxis = static_cast<int32_t>(axis);
  d.SetOptions(options);
  return {pieces, {MakeTensor(type, dims)}};
}

Operands Reshaping(RandomDescription&, TensorDataType type, Random& random) {
  const Dims from = random.Shape();
  // Each size is multiplied into the last dimension or opens a new one, so the number of elements
  // stays. {2, 3, 4} becomes {2, 12} if only the 3 opens one.
  Dims to = {1};
  for (const uint32_t size : from) {
    if (random.OneIn(2)) to.push_back(1);
    to.back() *= size;
  }
  return {{MakeTensor(type, from)}, {MakeTensor(type, to)}};
}

Operands Slicing(RandomDescription& d, TensorDataType type, Random& random) {
  const Dims whole = random.Shape();
  const bool has_strides = d.Is(STRIDED_SLICE);
  Dims begins, ends, strides, part;
  for (const uint32_t size : whole) {
    // Since begin is below size, at least one element remains to be taken, and begin + taken never
    // passes the end.
    const uint32_t begin = random.Below(size), taken = random.Between(1, size - begin);
    begins.push_back(begin);
    ends.push_back(has_strides ? begin + taken : taken);  // without strides it takes the size
    strides.push_back(has_strides ? random.Between(1, 3) : 1);
    // Rounded up, as the first element always counts: 5 elements with stride 2 give (5 + 1) / 2 =
    // 3.
    part.push_back((taken + strides.back() - 1) / strides.back());
  }
  Operands all{{MakeTensor(type, whole), d.Constant(Int32, begins), d.Constant(Int32, ends)},
               {MakeTensor(type, part)}};
  if (has_strides) all.first.push_back(d.Constant(Int32, strides));
  return all;
}

Operands Filling(RandomDescription& d, TensorDataType type, Random& random) {
  const Dims dims = random.Shape();
  // The output's shape is itself the value of the first input, and the second holds the single
  // element to fill with.
  return {{d.Constant(Int32, dims), MakeTensor(type, {1})}, {MakeTensor(type, dims)}};
}

// Operands that have no quantisation yet get one. Most often all bytes share theirs.
void Quantise(RandomDescription& d, Random& random) {
  // The tensor is built only for its quantisation. Types other than bytes get scale 1 and zero
  // point 0.
  const auto any = [&random](TensorDataType type) {
    const bool is_byte = type == Int8 || type == UInt8;
    const float scale = is_byte ? random.Pick({1.0f, 0.5f, 0.1f}) : 1;
    const int32_t zero_point = is_byte ? random.Pick({0, 0, 3, type == UInt8 ? 128 : -128}) : 0;
    return MakeTensor(type, {}, scale, zero_point).quant_params;
  };
  // Some kernels have the quantisation of their output built in.
  Tensor_V2_0& output = d.info.outputs[0];
  // Output 0 must have its final type by now, because the fixed zero points depend on it.
  const int32_t lowest = output.type == UInt8 ? 0 : -128;
  if (d.Is(LOGISTIC) || d.Is(SOFTMAX)) {
    output = MakeTensor(output.type, output.shape.dims, 1.0f / 256, lowest);
  } else if (d.Is(TANH) || d.Is(L2_NORMALIZATION)) {
    // For UInt8 the zero point is 128 and for Int8 it is 0, so the bytes reach from -1 to 127/128.
    output = MakeTensor(output.type, output.shape.dims, 1.0f / 128, lowest + 128);
  }
  const QuantParams_V2_0 shared = any(d.info.inputs[0].type);
  const bool is_shared = !random.OneIn(4);
  for (Tensors* side : {&d.info.inputs, &d.info.outputs}) {
    for (Tensor_V2_0& tensor : *side) {
      if (!tensor.quant_params.scale.empty()) continue;
      // Sharing needs the same type, since a zero point of -128 for Int8 doesn't fit into UInt8.
      const bool is_alike = is_shared && tensor.type == d.info.inputs[0].type;
      tensor.quant_params = is_alike ? shared : any(tensor.type);
    }
  }
}

}  // namespace

// Operators that can be described alike. Adding an operator means putting it into a row whose
// types and maker suit it.
struct OperatorFamily {
  std::vector<RandomOperator> operators;
  std::vector<TensorDataType> types;    // of the data
  std::vector<TensorDataType> results;  // of output 0, unless it has the same
  // Sets the options of d and returns the operands. It may rely on the opcode and the custom name
  // in d.info, but not on the final type of output 0.
  Operands (*make)(RandomDescription& d, TensorDataType type, Random& random);
};

// The families are static because the returned operators point to them.
const std::vector<RandomOperator>& RandomOperators() {
  static const OperatorFamily families[] = {
      {{RELU, RELU_N1_TO_1, RELU6, LOGISTIC, HARD_SWISH}, kBytes, {}, Elementwise<1>},
      {{TANH}, kBytesAndFloats, {}, Elementwise<1>},
      {{EXP, LOG, "nn_Log", CEIL, "CEIL", FLOOR, ROUND, "ROUND"}, kFloats, {}, Elementwise<1>},
      {{LOGICAL_NOT}, {Bool}, {}, Elementwise<1>},
      {{CAST}, kAll, kAll, Elementwise<1>},
      {{QUANTIZE}, kFloats, {Int8, UInt8, Int16, UInt16}, Quantising},
      {{DEQUANTIZE}, {Int8, UInt8, Int16, UInt16}, kFloats, Quantising},
      {{ADD, SQUARED_DIFFERENCE}, kBytesAndFloats, {}, Elementwise<2>},
      {{SUB, MAXIMUM, MINIMUM}, kBytes, {}, Elementwise<2>},
      {{MUL}, kNumbers, {}, Elementwise<2>},
      {{DIV}, {Float16}, {}, Elementwise<2>},
      {{LOGICAL_AND, LOGICAL_OR}, {Bool}, {}, Elementwise<2>},
      {{EQUAL, NOT_EQUAL, GREATER, GREATER_EQUAL, LESS, LESS_EQUAL}, kAll, {Bool}, Elementwise<2>},
      {{SELECT, SELECT_V2, "VLXEXT_SELECTV2"}, kNumbers, {}, Elementwise<3>},
      {{POW, PRELU}, kBytesAndFloats, {}, WithParameter},
      {{SOFTMAX}, kBytesAndFloats, {}, Softmax<SoftmaxOptions>},
      {{LOG_SOFTMAX, "qzr_LogSoftmax"}, kFloats, {}, Softmax<LogSoftmaxOptions>},
      {{AVERAGE_POOL_2D, MAX_POOL_2D}, kBytes, {}, Pooling},
      {{REDUCE_MIN, REDUCE_MAX, SUM, MEAN}, kBytes, {}, Reduction},
      {{REDUCE_ANY}, {Bool}, {}, Reduction},
      {{ARG_MAX, ARG_MIN}, kBytesAndFloats, {Int32}, Searching},
      {{TOPK_V2, "VLX_TopK"}, {Int8, UInt8, Float16}, {}, Ranking},
      {{L2_NORMALIZATION, INSTANCE_NORM, LAYER_NORM}, kBytesAndFloats, {}, Normalising},
      {{BATCH_MATMUL}, {Int8}, {}, Product},
      {{LSTM}, {UInt8}, {}, Cell},
      {{DETECTION_POSTPROCESS, "TFLite_Detection_PostProcess"}, kFloats, {}, Detection},
      {{CROP_AND_RESIZE, "CropAndResize"}, {UInt8}, {}, Cropping},
      {{GATHER}, kBytesAndFloats, {}, Gathering},
      {{GATHER_ELEMENTS, "VLXEXT_GATHER_ELEMENTS"}, kNumbers, {}, GatheringElements},
      {{DEPTH_TO_SPACE, "VLX_DEPTH_TO_SPACE"}, kBytesAndFloats, {}, MovingPixels<true>},
      {{SPACE_TO_DEPTH, "SpaceToDepth"}, kBytesAndFloats, {}, MovingPixels<false>},
      {{"VLXEXT_PIXEL_SHUFFLE"}, {Int16, UInt16, Float16}, {}, MovingPixels<true>},
      {{"VLXEXT_PIXEL_UNSHUFFLE"}, kNumbers, {}, MovingPixels<false>},
      {{CHANNEL_SHUFFLE, "CHANNEL_SHUFFLE"}, kBytes, {}, Shuffling},
      {{CONCATENATION, "yxb_Concat", SPLIT}, kAll, {}, Piecing},
      {{RESHAPE}, kAll, {}, Reshaping},
      {{SLICE, STRIDED_SLICE}, kNumbers, {}, Slicing},
      {{FILL, "FILL"}, kNumbers, {}, Filling},
  };
  // Filled by the first call. Later calls return the same list, so references to its entries
  // remain valid.
  static std::vector<RandomOperator> operators;
  if (!operators.empty()) return operators;
  for (const OperatorFamily& family : families) {
    // The family is set in the copy. The entries within the table keep a null pointer and can't be
    // used to make a description.
    for (const RandomOperator& op : family.operators) operators.emplace_back(op).family = &family;
  }
  return operators;
}

// Needs an operator from RandomOperators, as the family is followed without a check.
RandomDescription::RandomDescription(const RandomOperator& op, Random& random) {
  info.opcode = op.opcode;
  info.custom_opname = op.custom_opname;
  const auto& [operators, types, results, make] = *op.family;
  const TensorDataType type = types[random.Below(types.size())];
  std::tie(info.inputs, info.outputs) = make(*this, type, random);
  // An empty list means that output 0 keeps the type its maker gave it. Other outputs aren't
  // touched.
  if (!results.empty()) info.outputs[0].type = results[random.Below(results.size())];
  Quantise(*this, random);
}

}  // namespace brivon::zelk::ops::test
