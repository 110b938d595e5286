#include "ops/slicing/slice_operator.h"

#include <utility>

#include "framework/description.h"
#include "framework/extents.h"
#include "framework/old_launch.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kDataTypes{TensorDataType::Int8,    TensorDataType::Int16,
                             TensorDataType::Int32,   TensorDataType::UInt8,
                             TensorDataType::UInt16,  TensorDataType::UInt32,
                             TensorDataType::Float16, TensorDataType::Float32};
constexpr TypeSet kPositionTypes{TensorDataType::Int32, TensorDataType::UInt32};

// Whether the tile's storage has room for the whole tensor and holds it without gaps. It doesn't
// matter which part of it the tile is.
bool HoldsWhole(const TileTensorInfo_V2_0& operand, const Tensor_V2_0& tensor) {
  const RecordExtents pitch = FourEntries(operand.pitch.dims, 1);
  const RecordExtents shape = FourEntries(tensor.shape.dims, 1);
  bool repeats = false;  // padding matters once something follows it
  for (size_t i = 0; i < shape.size(); ++i) {
    if (repeats ? pitch[i] != shape[i] : pitch[i] < shape[i]) return false;
    repeats = repeats || shape[i] > 1;
  }
  return true;
}

}  // namespace

bool HasSliceTensors(SupportCheck& check, const ZelkOpInfo_V2_0& info, const SliceKind& kind,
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
      !check.InputType(0, kDataTypes) || !check.OutputType(0, kDataTypes) ||
      !each_constant([&](size_t i) { return check.InputType(i, kPositionTypes); }) ||
      !check.SameType(0, 0) || !check.InputDimensions(0) ||
      !each_constant([&](size_t i) { return check.InputDimensions(i); }) ||
      !check.OutputDimensions(0)) {
    return false;
  }
  const size_t rank = info.inputs[0].shape.dims.size();
  ZELK_LOG(DEBUG) << kind.log_name << "::IsSupported: rank = " << rank;
  return each_constant([&](size_t i) {
    const char* name = constants.begin()[i - 1];
    const auto* values = ConstantValues<int32_t>(info.inputs[i], rank);
    if (values == nullptr) {
      return check.Refuse(kind.log_name, "::IsSupported: ", name, " is no constant with ", rank,
                          " values");
    }
    for (size_t d = 0; d < rank; ++d) {
      ZELK_LOG(DEBUG) << kind.log_name << "::IsSupported: " << name << "[" << d
                      << "] = " << values[d];
    }
    return true;
  });
}

SliceOperator::SliceOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                             const SliceKind& kind)
    : ZelkOpBase(info, std::move(delegate)), kind_(kind) {}

bool SliceOperator::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                               BatchEvents* events, const TileJob_V2_0& job) {
  const char* const name = kind_.log_name;
  if (!HasOperands(op_info, 1, 1, name) || !HasOperandCount(job, 3, 1, name) ||
      !HasExtents(job.inputs[0], name) || !HasExtents(job.outputs[0], name)) {
    return false;
  }
  const Tensor_V2_0& data = op_info.inputs[0];
  if (!kDataTypes.Has(data.type)) {
    ZELK_LOG(ERROR) << name << "::GenKernels: no kernel for data type "
                    << static_cast<int32_t>(data.type);
    return false;
  }
  if (!HoldsWhole(job.inputs[0], data) || !HoldsWhole(job.outputs[0], op_info.outputs[0])) {
    ZELK_LOG(ERROR) << name << "::GenKernels: the kernel needs whole tensors without padding";
    return false;
  }

  const DeviceProgram& program = kind_.programs[ElementSize(data.type) / 2];
  TileLaunch launch(name, {clinfo, waitEvents, events}, program, "kernel_entry");
  ZELK_LOG(DEBUG) << name << "::GenKernels: CreateKernelWithBinary with " << program.name;
  const auto require_last = [&] {
    const int index = launch.args.next_index() - 1;
    const char* const method = index == 3 ? "::GenKernels" : "::Execution";  // as logs have it
    if (const int status = launch.args.TakeStatus()) {
      ZELK_LOG(FATAL) << name << method << ": setArg(" << index << ") fail, err: " << status;
    }
  };
  const MappedMemory operands[] = {MappedMemory(MemoryInterface(), job.inputs[0].memhdl),
                                   MappedMemory(MemoryInterface(), job.inputs[1].memhdl),
                                   MappedMemory(MemoryInterface(), job.inputs[2].memhdl),
                                   MappedMemory(MemoryInterface(), job.outputs[0].memhdl)};
  for (const MappedMemory& operand : operands) {
    launch.args.AddBuffer(operand, operand.placed());
    require_last();
  }
  launch.args.Add(static_cast<int32_t>(data.shape.dims.size()));
  require_last();
  const auto add_shape = [&](const char* shape_name, const Tensor_V2_0& tensor) {
    for (int d = 0; const uint32_t size : FourEntries(tensor.shape.dims, 1)) {
      ZELK_LOG(DEBUG) << name << "::GenKernels: setArg(" << launch.args.next_index() << ") "
                      << shape_name << d++ << " = " << size;
      launch.args.Add(size);
      require_last();
    }
  };
  add_shape(kind_.input_shape, data);
  if (kind_.output_shape != nullptr) add_shape(kind_.output_shape, op_info.outputs[0]);
  return launch.Append(OneWorkGroup(clinfo.device), kind_.job_name + GetJobName("", job));
}

}  // namespace brivon::zelk::ops
