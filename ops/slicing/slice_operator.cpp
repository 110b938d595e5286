#include "ops/slicing/slice_operator.h"

#include <algorithm>
#include <functional>
#include <string>

#include "framework/description.h"
#include "framework/record_extents.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kPositionTypes{TensorDataType::Int32, TensorDataType::UInt32};

constexpr KernelWords kWords{
    .created = "<name>::GenKernels: CreateKernelWithBinary with <program>_bin",
    .bound = "<name>::GenKernels: setArg(<index>) <argument>< = value>",
    .launched = "<name>::GenKernels: addNDRangeKernelVLX",
    .refused_argument = {"<name>::<group>: setArg(<index>) fail, err: "}};

// Whether the tile's storage has room for the whole tensor and holds it without gaps. It doesn't
// matter which part of it the tile is.
bool HoldsWhole(const TileTensorInfo_V2_0& operand, const Tensor_V2_0& tensor) {
  const RecordExtents pitch = FourEntries(operand.pitch);
  const RecordExtents shape = FourEntries(tensor.shape);
  return IsDense(shape, pitch) &&
         std::equal(shape.begin(), shape.end(), pitch.begin(), std::less_equal<>());
}

}  // namespace

bool SliceOperator::HasSliceTensors(SupportCheck& check, const char* name,
                                    std::initializer_list<const char*> constants) {
  const size_t count = 1 + constants.size();
  const auto each_constant = [count](const auto& rule) {
    for (size_t i = 1; i < count; ++i) {
      if (!rule(i)) return false;
    }
    return true;
  };
  if (!check.InputCount(count) || !check.OutputCount(1) || !check.InputRank(0) ||
      !each_constant([&](size_t i) { return check.InputRank(i, 1, 1); }) || !check.OutputRank(0) ||
      !check.InputType(0, kNumbers) || !check.OutputType(0, kNumbers) ||
      !each_constant([&](size_t i) { return check.InputType(i, kPositionTypes); }) ||
      !check.SameType(0, 0) || !check.InputDimensions(0) ||
      !each_constant([&](size_t i) { return check.InputDimensions(i); }) ||
      !check.OutputDimensions(0)) {
    return false;
  }
  const std::vector<Tensor_V2_0>& inputs = check.info().inputs;
  const size_t rank = inputs[0].shape.dims.size();
  check.log({{"rank = ", rank}});
  return each_constant([&](size_t i) {
    const std::string constant = constants.begin()[i - 1];
    const auto values = ConstantValues<int32_t>(inputs[i], rank);
    if (!values) {
      return check.Refuse(name, "::IsSupported: ", constant, " is no constant with ", rank,
                          " values");
    }
    check.log({{(constant + "[<i>] = ").c_str(), *values}});
    return true;
  });
}

bool SliceOperator::LaunchSlice(const Tile& tile, const char* programs, const char* job_name,
                                const char* const (&constants)[2], const ArgumentList& shapes) {
  const std::vector<TileTensorInfo_V2_0>& inputs = tile.job.inputs;
  const TileTensorInfo_V2_0& output = tile.job.outputs[0];
  const Tensor_V2_0& data = op_info.inputs[0];
  if (!HoldsWhole(inputs[0], data) || !HoldsWhole(output, op_info.outputs[0])) {
    return tile.Refuse("the kernel needs whole tensors without padding");
  }
  const MappedMemory source = tile.Map(inputs[0]), first = tile.Map(inputs[1]),
                     second = tile.Map(inputs[2]), destination = tile.Map(output);
  ArgumentList arguments;
  arguments.BeginGroup("Execution");
  arguments.Add({{"input", source.placed()},
                 {constants[0], first.placed()},
                 {constants[1], second.placed()}});
  arguments.BeginGroup("GenKernels");  // as logs have it
  arguments.Add({"output", destination.placed()});
  arguments.BeginGroup("Execution");
  arguments.Add({"rank", static_cast<int32_t>(data.shape.dims.size())});
  for (const Argument& size : std::span<const Argument>(shapes)) arguments.Add(size);

  const char* const sizes[] = {"8bit_bin", "16bit_bin", "32bit_bin"};
  if (!tile.Launch({.program = {programs, sizes[ElementSize(data.type) / 2]},
                    .kernel = "kernel_entry",
                    .arguments = arguments,
                    .work = OneWorkGroup(tile.device()),
                    .name = job_name + tile.JobName(""),
                    .words = &kWords})) {
    return false;
  }
  tile.log({"push into events"});
  return true;
}

}  // namespace brivon::zelk::ops
