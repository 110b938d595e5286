// What operators have in common that launch no kernel and move their tensors in copies.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "framework/data_type.h"
#include "zelk/op_base.h"

namespace brivon::zelk::ops {

class CopyingOperator : public ZelkOpBase {
 public:
  TileInfo_V2_0& GetTileInfo() override;

 protected:
  // Messages begin with the log name, copies are called by the job name.
  CopyingOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const char* log_name,
                  const char* job_name);

  // Copies are numbered over the operator's whole life, whatever tile they belong to.
  std::string GetJobNameString();
  // Gives the host the event of a copy. False, after an ERROR line, when there is none: then the
  // runtime copied nothing.
  bool HandOver(const cl::BatchEventVLX& copied, BatchEvents* events) const;

  const char* const log_name_;

 private:
  const char* const job_name_;
  uint32_t job_count_ = 0;
};

// What Concatenation and Split take.
inline constexpr TypeSet kPieceTypes{
    TensorDataType::Bool,   TensorDataType::Int8,    TensorDataType::Int16,
    TensorDataType::Int32,  TensorDataType::UInt8,   TensorDataType::UInt16,
    TensorDataType::UInt32, TensorDataType::Float16, TensorDataType::Float32};

// Concatenation and Split: one operand is whole, the others are its pieces along an axis. Each
// piece moves in a copy of its own.
class PieceOperator : public CopyingOperator {
 public:
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 protected:
  enum class Pieces { kInputs, kOutputs };

  PieceOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const char* log_name,
                const char* job_name, Pieces pieces);

  uint32_t axis_ = ~0u;  // beyond every rank until the description gives one

 private:
  const Pieces pieces_;
};

// Whether an operator that only moves data may turn one into the other. The output may have more
// scales than the input.
bool AreQuantisedAlike(const Tensor_V2_0& input, const Tensor_V2_0& output);

}  // namespace brivon::zelk::ops
