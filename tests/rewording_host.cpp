/*
 * Stands between a test and Host and says the same tiles and shapes in different ways. Each public
 * method rewords a copy of its arguments, calls the method of Host with the same name and, where
 * shapes come back, brings them to the rank of the tensors in info_. Without a seed entries_ stays
 * 0, which switches the rewording off but not the adjustment of answers. The description is held
 * by reference and must outlive the host.
 */
#include "tests/rewording_host.h"

#include <algorithm>

namespace brivon::zelk::ops::test {
namespace {

// Only outer entries are dropped: for rank 2, {1, 1, 3, 4} becomes {3, 4}, but {2, 3, 4} keeps its
// three entries, so no real size is lost.
void SetRank(Dims& values, size_t rank, uint32_t outer) {
  while (values.size() > rank && values.front() == outer) values.erase(values.begin());
  while (values.size() < rank) values.insert(values.begin(), outer);
}
void SetRank(Shape_V2_0& shape, size_t rank) { SetRank(shape.dims, rank, 1); }
void SetRank(ShapeOffset& tile, size_t rank) {
  SetRank(tile.first, rank);
  SetRank(tile.second.offsets, rank, 0);
}

template <class Value>
std::vector<Value> WithRankOf(const Tensors& tensors, std::vector<Value> answers) {
  // Answers without a tensor of their own stay as they are.
  for (size_t i = 0; i < std::min(answers.size(), tensors.size()); ++i) {
    SetRank(answers[i], tensors[i].shape.dims.size());
  }
  return answers;
}

}  // namespace

RewordingHost::RewordingHost(const ZelkOpInfo_V2_0& info, std::optional<uint32_t> seed)
    : info_(info), random_(seed.value_or(0)) {
  if (!seed) return;
  entries_ = random_.Between(4, 6);
  odds_ = random_.Between(1, 3);
}

void RewordingHost::Lengthen(Dims& values, uint32_t outer) {
  if (values.size() < entries_ && random_.OneIn(odds_)) SetRank(values, entries_, outer);
}

void RewordingHost::Reword(Shape_V2_0& shape) { Lengthen(shape.dims, 1); }

void RewordingHost::Reword(Offset_V2_0& offset) {
  Dims& offsets = offset.offsets;
  // An offset of nothing but zeros says no more than an empty list.
  if (entries_ > 0 && offsets == Dims(offsets.size()) && random_.OneIn(3)) offsets.clear();
  Lengthen(offsets, 0);
}

void RewordingHost::Reword(ShapeOffset& tile) {
  Reword(tile.first);
  Reword(tile.second);
}

void RewordingHost::Reword(TileTensorInfo_V2_0& operand) {
  Dims& pitch = operand.pitch.dims;
  // A pitch equal to the shape adds nothing, so it may turn into zeros or an empty list. This has
  // to come before the lists are lengthened, each by its own draw, or the comparison could fail.
  if (entries_ > 0 && pitch == operand.shape.dims && random_.OneIn(3)) {
    pitch.assign(random_.OneIn(2) ? pitch.size() : 0, 0);
  }
  Reword(operand.pitch);
  Reword(operand.shape);
  Reword(operand.offset);
  Reword(operand.src_offset);
}

template <class Value>
std::vector<Value> RewordingHost::Reworded(std::vector<Value> values) {
  for (Value& value : values) Reword(value);
  return values;
}

std::vector<ShapeOffset> RewordingHost::GetOutputShapeOffset(
    const std::vector<ShapeOffset>& inputs) {
  return WithRankOf(info_.outputs, Host::GetOutputShapeOffset(Reworded(inputs)));
}

std::vector<ShapeOffset> RewordingHost::GetInputShapeOffset(
    const std::vector<ShapeOffset>& outputs) {
  return WithRankOf(info_.inputs, Host::GetInputShapeOffset(Reworded(outputs)));
}

std::vector<Shape_V2_0> RewordingHost::GetInputShapePreferPitch(
    const std::vector<Shape_V2_0>& shapes) {
  return WithRankOf(info_.inputs, Host::GetInputShapePreferPitch(Reworded(shapes)));
}

std::vector<Shape_V2_0> RewordingHost::GetOutputShapePreferPitch(
    const std::vector<Shape_V2_0>& shapes) {
  return WithRankOf(info_.outputs, Host::GetOutputShapePreferPitch(Reworded(shapes)));
}

bool RewordingHost::RequestInternalMemory(const std::vector<Shape_V2_0>& inputs) {
  return Host::RequestInternalMemory(Reworded(inputs));
}

std::string RewordingHost::Generate(const TileJob_V2_0& job) {
  TileJob_V2_0 reworded = job;
  reworded.inputs = Reworded(job.inputs);
  reworded.outputs = Reworded(job.outputs);
  return Host::Generate(reworded);
}

}  // namespace brivon::zelk::ops::test
