// What operators have in common that launch no kernel and move their tensors in copies.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "framework/operator.h"

namespace brivon::zelk::ops {

class CopyingOperator : public Operator {
 public:
  using Operator::Operator;

 protected:
  // Copies are numbered over the operator's whole life, whatever tile they belong to.
  std::string GetJobNameString(const char* name) { return GetJobName(name, job_count_++); }
  // Gives the host the event of a copy. False, after an ERROR line, when there is none: then the
  // runtime copied nothing.
  bool HandOver(const cl::BatchEventVLX& copied, const LaunchTarget& target) const;

 private:
  uint32_t job_count_ = 0;
};

// Concatenation and Split: one operand is whole, the others are its pieces along an axis. Each
// piece moves in a copy of its own.
class PieceOperator : public CopyingOperator {
 public:
  using CopyingOperator::CopyingOperator;

 protected:
  // Whether each piece can move in one copy and the whole has room for all of them. An ERROR line
  // says if not.
  bool FitTogether(const Tile& tile, const TileTensorInfo_V2_0& whole,
                   const std::vector<TileTensorInfo_V2_0>& pieces) const;
  uint64_t SizeOf(const std::vector<TileTensorInfo_V2_0>& pieces) const;  // along the axis

  bool Join(const Tile& tile, const char* job_name) {
    return CopyPieces(tile, tile.job.outputs[0], tile.job.inputs, true, job_name);
  }
  bool Cut(const Tile& tile, const char* job_name) {
    return CopyPieces(tile, tile.job.inputs[0], tile.job.outputs, false, job_name);
  }

  void SetAxis(size_t axis) { axis_ = op_info.inputs[0].shape.dims.size() - 1 - axis; }

  size_t axis_ = 0;  // from the innermost on, since a tile may lack outer dimensions

 private:
  bool CopyPieces(const Tile& tile, const TileTensorInfo_V2_0& whole,
                  const std::vector<TileTensorInfo_V2_0>& pieces, bool joins, const char* job_name);
};

// Whether an operator that only moves data may turn one into the other. The output may have more
// scales than the input.
bool AreQuantisedAlike(const Tensor_V2_0& input, const Tensor_V2_0& output);

}  // namespace brivon::zelk::ops
