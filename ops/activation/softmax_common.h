// What SoftMax and LogSoftmax have in common: both work along the last axis of one tensor, and
// start one work group a tile.
#pragma once

#include <optional>

#include "framework/description.h"
#include "framework/operator.h"

namespace brivon::zelk::ops {

class SoftmaxOperator : public Operator {
 public:
  using Operator::Operator;

 protected:
  // A beta above 0 and the last axis. The name is that of the operator and its options.
  template <class Options>
  static bool HasSoftmaxOptions(SupportCheck& check, const char* name) {
    const auto require = [&](bool holds, const auto&... reason) {
      return check.RequireQuietly(holds, "[VLX NN] ", name, "::IsSupported: ", reason...);
    };
    const auto* options = OptionsOf<Options>(check.info());
    const size_t last = check.info().outputs[0].shape.dims.size() - 1;
    return require(options != nullptr, name, " option not exist.") &&
           require(options->mBeta > 0, "beta should be greater than 0") &&
           require(static_cast<int32_t>(options->mAxis) == -1 || options->mAxis == last,
                   "the axis is not assigned as final axis(only support axis = channel)");
  }

  // A tile along that axis.
  struct Rows {
    uint32_t count;
    uint32_t length;
    MappedMemory input;
    MappedMemory output;
  };
  // Nothing, after an ERROR line, for a tile that no kernel computes.
  std::optional<Rows> MapRows(const Tile& tile) const;

  size_t axis() const { return op_info.inputs[0].shape.dims.size() - 1; }
  std::string BuildCLFlags(const Rows& rows) const;

  // In floating point all kernels take the same arguments.
  ArgumentList RealArguments(const Rows& rows) const;
  bool LaunchRows(const Tile& tile, const Rows& rows, const char* kernel,
                  const Arguments& arguments, const KernelWords& words) const;

  float beta_ = 1;

 private:
  void ProposeTiles() final;  // of whole rows
};

constexpr KernelWords SoftmaxWords(const char* created, const char* bound, const char* launched) {
  return {
      .created = created,
      .bound = bound,
      .launched = launched,
      .no_program = "<name>::GenKernels: Unsupported build combination! Run empty kernel!",
      .refused_argument = {"<name>::GenKernels: setArg(<argument>) fail, err: ", Refusal::kFails},
      .refused_launch = {"<name>::GenKernels: failed to addNDRangeKernelVLX, err_code=",
                         Refusal::kFails}};
}

}  // namespace brivon::zelk::ops
