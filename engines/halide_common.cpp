/*
 * Compares operand shapes for broadcasting, flattens contiguous tiles and turns real multipliers
 * into fixed-point ones. For flattening, a job's inputs and outputs are gathered into one list of
 * four-dimensional extents, one check over the whole list decides whether they are flattened
 * together, and the results are cut to the length the caller wants. The multiplier functions share
 * one split into a fraction and an exponent; they differ in the range they check, in how they
 * treat tiny values and in the sign of the shift.
 */
#include "engines/halide_common.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "framework/log.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

constexpr int64_t kOne = int64_t{1} << 31;  // 1.0 as a fixed-point multiplier

// Wraps at 32 bits; no values at all give 1.
template <class Values>
uint32_t Product(const Values& values) {
  return std::accumulate(values.begin(), values.end(), uint32_t{1}, std::multiplies<>());
}

// Reads each entry as a signed 32-bit number before widening it, so 4294967295 counts as -1. The
// product wraps at 64 bits.
template <class Values>
uint64_t SignedProduct(const Values& values) {
  return std::accumulate(values.begin(), values.end(), uint64_t{1},
                         [](uint64_t product, uint32_t value) {
                           return product * static_cast<uint64_t>(static_cast<int32_t>(value));
                         });
}

// value = multiplier / 2^31 * 2^exponent, for a value that is finite.
struct FixedPoint {
  int multiplier;
  int exponent;

  // frexp gives a fraction with a magnitude from 0.5 to just below 1, or 0 for 0. So 0.1 is 0.8 *
  // 2^-3, which makes the multiplier 1717986918 and the exponent -3.
  explicit FixedPoint(double value) {
    int64_t rounded = std::llround(std::frexp(value, &exponent) * static_cast<double>(kOne));
    // A fraction just below 1 can round up to 2^31, one more than an int holds. Half of it with
    // the next exponent is the same value.
    if (rounded == kOne) {
      rounded /= 2;
      ++exponent;
    }
    multiplier = static_cast<int>(rounded);
  }
};

// Whether a kernel takes a tile as one row: the elements of every operand follow each other like
// those of the output. An operand may also be a single element. Room behind a tile keeps it in four
// dimensions, unless the kernel can't follow these.
bool IsContiguous(const std::vector<TileExtents>& operands, size_t inputs, bool takes_rows) {
  const auto is_single = [](const TileExtents& operand) { return Product(operand.shape) == 1; };
  const auto inputs_end = operands.begin() + static_cast<std::ptrdiff_t>(inputs);
  const auto first = std::find_if_not(operands.begin(), inputs_end, is_single);
  const RecordExtents& output = operands.back().shape;
  const uint32_t elements = Product(output);
  // Inputs of another shape than the output, such as 1x1x4x8 for 1x1x1x32, can match it only as
  // one run of 32 elements. Dense storage is then enough; otherwise the pitch has to equal the
  // shape. If all inputs are single elements, first is inputs_end and the check of the inputs
  // against each other has nothing to do.
  const bool may_have_room = takes_rows || (first != inputs_end && first->shape != output);
  return std::all_of(first, inputs_end,
                     [&](const TileExtents& input) {
                       return is_single(input) || input.shape == first->shape;
                     }) &&
         std::all_of(operands.begin(), operands.end(), [&](const TileExtents& operand) {
           // Flattening rewrites shape and pitch but leaves the offset alone, so an operand that
           // starts elsewhere than at 0 has to keep its four dimensions.
           return operand.offset == RecordExtents{} &&
                  (may_have_room ? IsDense(operand.shape, operand.pitch)
                                 : operand.shape == operand.pitch) &&
                  (is_single(operand) || Product(operand.shape) == elements);
         });
}

// Inputs come before outputs: IsContiguous takes the last entry as the output, and ReshapeTileJob
// finds output i behind all inputs.
std::vector<TileExtents> AllExtents(const TileJob_V2_0& job) {
  std::vector<TileExtents> operands;
  operands.reserve(job.inputs.size() + job.outputs.size());
  for (const TileTensorInfo_V2_0& input : job.inputs) operands.emplace_back(input);
  for (const TileTensorInfo_V2_0& output : job.outputs) operands.emplace_back(output);
  return operands;
}

void FlattenToOneDimension(std::vector<TileExtents>& operands, const CallLog& log) {
  log("ReshapeTileJob: ", {"reshape_to_1D"});
  for (TileExtents& operand : operands) {
    // Each operand keeps its own number of elements, so a single element stays 1x1x1x1 next to
    // longer rows and can still broadcast.
    operand.shape = operand.pitch = {1, 1, 1, Product(operand.shape)};
  }
}

void FlattenToRows(std::vector<TileExtents>& operands, uint32_t row, const CallLog& log) {
  log("ReshapeTileJob: ", {"reshape_to_2D"});
  for (TileExtents& operand : operands) {
    // A row of 0 gets here only with a tile of no elements; the test keeps it from being a
    // divisor.
    const uint32_t rows = row == 0 ? 0 : Product(operand.shape) / row;
    operand.shape = operand.pitch = {1, 1, rows, row};
  }
}

// Writes the last `count` entries back; one that is cut away should be 1.
void Cut(const TileExtents& extents, size_t count, const char* caller,
         TileTensorInfo_V2_0& operand) {
  // Gives at most four entries, even for a larger count.
  const auto last = [count](const RecordExtents& values) {
    return std::vector<uint32_t>(
        values.end() - static_cast<std::ptrdiff_t>(std::min<size_t>(count, 4)), values.end());
  };
  operand.shape.dims = last(extents.shape);
  operand.pitch.dims = last(extents.pitch);
  operand.offset.offsets = last(extents.offset);
  // The products tell whether something other than 1 was cut away: 1x2x3x4 cut to two entries
  // keeps 12 of 24 elements. That only writes an ERROR line; the operand has its cut extents by
  // then.
  if (SignedProduct(operand.shape.dims) != SignedProduct(extents.shape) ||
      SignedProduct(operand.pitch.dims) != SignedProduct(extents.pitch)) {
    ZELK_LOG(ERROR) << caller << ": can't be represent by specific dimension";
  }
}

}  // namespace

bool HalideCommon::IsBroadcast(const ZelkOpInfo_V2_0& info, std::array<bool, 4>& input1Broadcast,
                               std::array<bool, 4>& input2Broadcast) {
  input1Broadcast.fill(false);
  input2Broadcast.fill(false);
  if (info.inputs.size() < 2) return false;
  const RecordExtents a = FourEntries(info.inputs[0].shape);
  const RecordExtents b = FourEntries(info.inputs[1].shape);
  bool broadcasts = false;
  for (size_t k = 0; k < 4; ++k) {
    const size_t d = 3 - k;
    // Equal sizes set no flag, not even 1 against 1, and neither do different sizes of which none
    // is 1. For 1x8x1x16 against 1x8x4x16, only input1Broadcast[1] is set.
    if (a[d] == b[d]) continue;
    input1Broadcast[k] = a[d] == 1;
    input2Broadcast[k] = b[d] == 1;
    broadcasts = broadcasts || input1Broadcast[k] || input2Broadcast[k];
  }
  return broadcasts;
}

bool HalideCommon::IsBroadcast(const ZelkOpInfo_V2_0& info) {
  std::array<bool, 4> ignored1, ignored2;
  return IsBroadcast(info, ignored1, ignored2);
}

bool HalideCommon::IsBroadcastAccessL2(const ZelkOpInfo_V2_0& info) {
  // IsBroadcast is false for fewer than two inputs, so the reads of input 1 below rely on this
  // line.
  if (info.outputs.empty() || !IsBroadcast(info)) return false;
  constexpr int32_t kL1Bytes = 256000;
  const auto elements = [](const Tensor_V2_0& tensor) {
    return Product(FourEntries(tensor.shape));
  };
  const auto bytes = [&](const Tensor_V2_0& tensor) {
    switch (tensor.type) {
      case TensorDataType::Bool:
      case TensorDataType::Int8:
      case TensorDataType::UInt8:
        return elements(tensor);
      case TensorDataType::Float16:
        return elements(tensor) * 2;
      default:
        return elements(tensor) * 4;
    }
  };
  const auto input1 = static_cast<int32_t>(bytes(info.inputs[0]));
  const auto input2 = static_cast<int32_t>(bytes(info.inputs[1]));
  const auto output = static_cast<int32_t>(bytes(info.outputs[0]));
  const CallLog log("", "", "IsBroadcastAccessL2");
  log("[Halide] ",
      {{"input1_size = ", input1}, {"input2_size = ", input2}, {"output_size = ", output}});
  // A single-element input gives false whatever the sizes. The sum is taken in 64 bits so that it
  // can't overflow. Float16 inputs of 1x64x64x16 and 1x1x1x16 need 131072 + 32 bytes and the
  // output 131072, together 262176, which is over the limit; as Int8 they need 131088 and stay
  // below it.
  return elements(info.inputs[0]) != 1 && elements(info.inputs[1]) != 1 &&
         int64_t{input1} + input2 + output > kL1Bytes;
}

// Here the groups are the numbers of entries to keep, one for each operand. A list shorter than
// its operands throws std::out_of_range from at().
TileJob_V2_0 HalideCommon::LegalizeTileJob(const TileJob_V2_0& job,
                                           const std::vector<size_t>& inputGroups,
                                           const std::vector<size_t>& outputGroups) {
  TileJob_V2_0 result = job;
  for (size_t i = 0; i < result.inputs.size(); ++i) {
    Cut(TileExtents(job.inputs[i]), inputGroups.at(i), "LegalizeTileJob", result.inputs[i]);
  }
  for (size_t i = 0; i < result.outputs.size(); ++i) {
    Cut(TileExtents(job.outputs[i]), outputGroups.at(i), "LegalizeTileJob", result.outputs[i]);
  }
  return result;
}

// Unlike in LegalizeTileJob, the length of each group list is the number of entries to keep. The
// values in the lists don't matter, except for the last one of the first input's list, which may
// set the row length.
TileJob_V2_0 HalideCommon::ReshapeTileJob(const TileJob_V2_0& job,
                                          std::vector<std::vector<size_t>>& inputGroups,
                                          std::vector<std::vector<size_t>>& outputGroups) {
  const CallLog log("", "", "ReshapeTileJob");
  std::vector<TileExtents> operands = AllExtents(job);
  const auto same_length = [&](const std::vector<size_t>& group) {
    return group.size() == inputGroups.front().size();
  };
  // The test for empty lists has to come first, since same_length reads the front of inputGroups.
  if (!inputGroups.empty() && !job.inputs.empty() &&
      std::all_of(inputGroups.begin(), inputGroups.end(), same_length) &&
      std::all_of(outputGroups.begin(), outputGroups.end(), same_length) &&
      IsContiguous(operands, job.inputs.size(), false)) {
    const std::vector<size_t>& group = inputGroups.front();
    const uint32_t elements = Product(operands.front().shape);
    const uint32_t row = group.empty() ? 1 : static_cast<uint32_t>(group.back());
    const bool divides = row == 0 ? elements == 0 : elements % row == 0;
    // For 192 elements, a first list ending in 16 gives 12 rows of 16. One ending in 5 doesn't
    // divide them and gives one dimension, as do a row of 1, an odd number of elements and a list
    // with fewer than two entries.
    if (group.size() >= 2 && elements % 2 == 0 && row != 1 && divides) {
      FlattenToRows(operands, row, log);
    } else {
      FlattenToOneDimension(operands, log);
    }
  }
  TileJob_V2_0 result = job;
  const size_t inputs = result.inputs.size();
  for (size_t i = 0; i < inputs; ++i) {
    Cut(operands[i], inputGroups.at(i).size(), "ReshapeTileJob", result.inputs[i]);
  }
  for (size_t i = 0; i < result.outputs.size(); ++i) {
    Cut(operands[inputs + i], outputGroups.at(i).size(), "ReshapeTileJob", result.outputs[i]);
  }
  return result;
}

std::vector<TileExtents> HalideCommon::FlattenTile(const TileJob_V2_0& job, const CallLog& log,
                                                   bool takes_rows) {
  std::vector<TileExtents> operands = AllExtents(job);
  if (IsContiguous(operands, job.inputs.size(), takes_rows)) FlattenToOneDimension(operands, log);
  if (log.is_on()) {
    TileJob_V2_0 flattened = job;
    auto extents = operands.begin();
    for (auto* side : {&flattened.inputs, &flattened.outputs}) {
      // The iterator runs on from inputs to outputs in the order of AllExtents. All four entries
      // are kept, so Cut loses nothing here.
      for (TileTensorInfo_V2_0& operand : *side) Cut(*extents++, 4, __func__, operand);
    }
    log("", {{"Original tilejob: ", job}, {"New tilejob: ", flattened}});
  }
  return operands;
}

void HalideCommon::QuantizeMultiplier(double multiplier, int* quantizedMultiplier, int* shift) {
  *quantizedMultiplier = 0;
  *shift = 0;
  if (!std::isfinite(multiplier)) {
    ZELK_LOG(ERROR) << "QuantizeMultiplier: q_fixed should be less than 1 << 31";
    ZELK_LOG(ERROR) << "QuantizeMultiplier: q_fixed should be less than max value of int32";
    return;
  }
  const FixedPoint fixed(multiplier);
  // The results stay 0 and 0 then. 2^-32 is 0.5 * 2^-31 and is still kept, while 2^-33 has
  // exponent -32 and gives zeros.
  if (fixed.exponent < -31) return;  // too small to show
  *quantizedMultiplier = fixed.multiplier;
  *shift = fixed.exponent;
}

// The range checks don't stop the calculation: 1.0 writes both ERROR lines and still gives 2^30
// with a right shift of -1. In range, 0.1 gives a right shift of 3.
void HalideCommon::QuantizeMultiplierSmallerThanOneExp(double multiplier, int* quantizedMultiplier,
                                                       int* rightShift) {
  if (multiplier <= 0 || multiplier >= 1) {
    ZELK_LOG(ERROR)
        << "QuantizeMultiplierSmallerThanOneExp: double_multiplier should be < 1.0 or > 0.0";
  }
  int exponent = 0;
  QuantizeMultiplier(multiplier, quantizedMultiplier, &exponent);
  if (exponent >= 1) {
    ZELK_LOG(ERROR) << "QuantizeMultiplierSmallerThanOneExp: shift should be negative";
  }
  *rightShift = -exponent;
}

bool HalideCommon::QuantizeMultiplierSmallerThanOne(double multiplier, int* quantizedMultiplier,
                                                    int* rightShift) {
  *quantizedMultiplier = 0;
  *rightShift = 0;
  // Put as a negation so that NaN, for which both comparisons are false, gets the ERROR line too.
  if (!(multiplier >= 0 && multiplier < 1)) {
    ZELK_LOG(ERROR)
        << "QuantizeMultiplierSmallerThanOne: double_multiplier should be < 1.0 or >= 0.0";
  }
  if (!std::isfinite(multiplier)) {
    ZELK_LOG(ERROR) << "QuantizeMultiplierSmallerThanOne: q_fixed should be less than 1 << 31";
    ZELK_LOG(ERROR)
        << "QuantizeMultiplierSmallerThanOne: q_fixed should be less than max value of int32";
    return true;
  }
  // Tiny values aren't cut off as in QuantizeMultiplier: 2^-40 gives 2^30 with a right shift of
  // 39.
  const FixedPoint fixed(multiplier);
  // A multiplier that passed the range check can still get here, when it is so close to 1 that its
  // fraction rounds up to 2^31.
  if (fixed.exponent > 0)
    ZELK_LOG(ERROR) << "QuantizeMultiplierSmallerThanOne: shift should be positive";
  *quantizedMultiplier = fixed.multiplier;
  *rightShift = -fixed.exponent;
  // The result is true for multipliers out of range as well, so it tells a caller nothing about
  // the checks.
  return true;
}

}  // namespace brivon::zelk::ops
