// The position of the largest or the smallest element along one axis.
#include <algorithm>

#include "framework/description.h"
#include "framework/extents.h"
#include "framework/old_launch.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "framework/tile_storage.h"
#include "ops/reduction/reducing_operator.h"

namespace brivon::zelk::ops {
namespace {

constexpr TypeSet kTypes{TensorDataType::Int8, TensorDataType::UInt8, TensorDataType::Float16,
                         TensorDataType::Float32};

// What the two operators differ in.
struct Extremum {
  const char* name;    // messages begin with it
  const char* prefix;  // of the names of programs and jobs
  bool has_forms;      // whether bytes in some shapes have programs of their own
};
constexpr Extremum kLargest{"[VLX NN] ArgMax", "argmax", true};
constexpr Extremum kSmallest{"[VLX NN] ArgMin", "argmin", false};

}  // namespace

class ArgExtremum : public ReducingOperator {
 public:
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 protected:
  ArgExtremum(const Extremum& extremum, const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
              SupportFunction is_supported)
      : ReducingOperator(info, std::move(delegate), extremum.name, is_supported),
        extremum_(extremum) {}

  static bool IsSupported(const Extremum& extremum, const ZelkOpInfo_V2_0& info,
                          std::string& reason);

 private:
  // These need a description that is served.
  uint32_t axis() const { return *ConstantValues<uint32_t>(op_info.inputs[1], 1); }
  bool HasBlocksOf32() const;
  bool DoublesOutput() const;
  DeviceProgram ChooseProgram() const;
  bool CanTake(const TileTensorInfo_V2_0& input, const TileTensorInfo_V2_0& output) const;

  const Extremum& extremum_;
};

template <const Extremum& extremum>
class ArgOperator final : public ArgExtremum {
 public:
  ArgOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ArgExtremum(extremum, info, std::move(delegate), IsSupported) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    return ArgExtremum::IsSupported(extremum, info, reason);
  }
};

bool ArgExtremum::IsSupported(const Extremum& extremum, const ZelkOpInfo_V2_0& info,
                              std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << extremum.name << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) &&
        check.InputRank(1, 1, 1) && check.OutputRank(0, 1, 3) && check.InputType(0, kTypes) &&
        check.InputType(1, TypeSet(TensorDataType::UInt32)) &&
        check.OutputType(0, TypeSet(TensorDataType::Int32)) && check.InputDimensions(0) &&
        check.InputDimensions(1, 1) && check.OutputDimensions(0))) {
    return false;
  }
  const auto require = [&](bool holds, const char* rule) {
    return check.RequireQuietly(holds, extremum.name, "::IsSupported: ", rule);
  };
  const uint32_t* axis = ConstantValues<uint32_t>(info.inputs[1], 1);
  const size_t rank = info.inputs[0].shape.dims.size();
  const size_t output_rank = info.outputs[0].shape.dims.size();
  return require(axis != nullptr, "The axis is not constant") &&
         require(rank != 4 || *axis != 0, "Do not support batch axis") &&
         require(*axis < rank, "Cannot reduce a dimension which is not exist") &&
         require(rank == 1 || rank != output_rank,
                 "Only 1 dimension is allowed for same numbers of inputs and outputs") &&
         // Planning counts on these dimensions of the output.
         check.OutputRank(0, extremum.has_forms && rank == 4 ? 3 : 1, rank == 1 ? 1 : 3);
}

void ArgExtremum::Initialize() { ZELK_LOG(DEBUG) << name_ << "::Initialize: opinfo=" << op_info; }

FusionInfo_V2_0& ArgExtremum::GetFusionInfo() {
  tile_info.type = kBasicTiles;  // even where there is no basic tile
  return fusion_info;
}

// Whether there are 32 channels and blocks of 32 columns, for which some programs are made.
bool ArgExtremum::HasBlocksOf32() const {
  const std::vector<uint32_t>& input = op_info.inputs[0].shape.dims;
  return extremum_.has_forms && input.size() == 4 && input[2] % 32 == 0 && input[3] == 32;
}

// Whether the output is what the input would give at twice its height and width.
bool ArgExtremum::DoublesOutput() const {
  const std::vector<uint32_t>& input = op_info.inputs[0].shape.dims;
  const std::vector<uint32_t>& output = op_info.outputs[0].shape.dims;
  return HasBlocksOf32() && output[1] == 2 * input[1] && output[2] == 2 * input[2];
}

TileInfo_V2_0& ArgExtremum::GetTileInfo() {
  if (!IsServed() || axis() != 3) return tile_info;
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  tile_info.tile_axis = 1;
  Shape_V2_0 tile = op_info.inputs[0].shape;
  const auto limit = [&tile](size_t dimension, int32_t largest) {
    uint32_t& extent = tile.dims[dimension];
    extent = static_cast<uint32_t>(std::min(static_cast<int32_t>(extent), largest));
  };
  if (DoublesOutput()) {
    ZELK_LOG(DEBUG) << name_ << "::GetTileInfo: This is ArgmaxResize2x2 !!";
    tile.dims = {1, 1, 256, tile.dims[3]};
  } else {
    limit(1, 4);
    limit(2, 512);
  }
  tile_info.basic_tile_shape.push_back(std::move(tile));
  return tile_info;
}

std::vector<ShapeOffset> ArgExtremum::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) {
  if (!IsServed() || !HasInputTile(inputs)) return {};
  const size_t rank = op_info.inputs[0].shape.dims.size();
  if (rank == 1) return ZelkOpBase::GetOutputShapeOffset({});  // a single element
  ShapeOffset tile = inputs[0];
  for (std::vector<uint32_t>* values : {&tile.first.dims, &tile.second.offsets}) {
    if (values->size() != rank) {
      ZELK_LOG(ERROR) << name_ << "::GetOutputShapeOffset: the input tile has " << values->size()
                      << " dimensions, not " << rank;
      return {};
    }
    values->erase(values->begin() + axis());
    if (!DoublesOutput()) continue;
    (*values)[1] *= 2;
    (*values)[2] *= 2;
  }
  return {tile};
}

DeviceProgram ArgExtremum::ChooseProgram() const {
  const TensorDataType type = op_info.inputs[0].type;
  const std::string word = type == TensorDataType::Int8 ? "s8" : TensorTypeToProgramWord(type);
  std::string name = extremum_.prefix;
  if (kQuantised8Bit.Has(type) && DoublesOutput()) {
    ZELK_LOG(DEBUG) << name_ << "::GenKernels: This is ArgmaxResize2x2 " << word << " !!";
    name += "_resize2x2";
  } else if (kQuantised8Bit.Has(type) && HasBlocksOf32() && axis() == 3) {
    ZELK_LOG(DEBUG) << name_ << "::GenKernels: This is argmax v_permute version " << word << " !!";
    name += "_permute";
  }
  return FindProgram(name + "_" + word + "_bin");
}

// Kernels know the extents of the input alone. They read and write from the start of each memory,
// and as many positions as follow from the extents.
bool ArgExtremum::CanTake(const TileTensorInfo_V2_0& input,
                          const TileTensorInfo_V2_0& output) const {
  const std::vector<uint32_t>& dims = input.shape.dims;
  uint64_t positions = DoublesOutput() ? 4 : 1;
  for (size_t d = 0; d < dims.size(); ++d) positions *= d == axis() ? 1 : dims[d];
  const auto is_plain = [](const TileTensorInfo_V2_0& operand) {
    return IsDense(operand) && LinearOffset(operand) == 0;
  };
  const bool has_axis = dims.size() == op_info.inputs[0].shape.dims.size();
  if (has_axis && is_plain(input) && is_plain(output) && positions <= ElementCount(output.shape)) {
    return true;
  }
  ZELK_LOG(ERROR) << name_ << "::GenKernels: no kernel searches a tile of "
                  << input.shape.DebugStr() << " at " << input.offset << " of "
                  << input.pitch.DebugStr() << " for one of " << output.shape.DebugStr() << " at "
                  << output.offset << " of " << output.pitch.DebugStr();
  return false;
}

bool ArgExtremum::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                             BatchEvents* events, const TileJob_V2_0& job) {
  if (!IsServed(job) || !CanTake(job.inputs[0], job.outputs[0])) return false;
  LogTilePosition(job, name_);
  const MappedMemory input(MemoryInterface(), job.inputs[0].memhdl);
  const MappedMemory output(MemoryInterface(), job.outputs[0].memhdl);

  TileLaunch launch(name_, {clinfo, waitEvents, events}, ChooseProgram(), "kernel_entry");
  launch.args.AddBuffer(input, input.placed());
  launch.args.RequireLastTaken(name_, "Execution");
  for (const uint32_t extent : FourEntries(job.inputs[0].shape.dims, 1)) {
    launch.args.Add(extent);
    launch.args.RequireLastTaken(name_, "Execution");
  }
  const size_t missing_dimensions = 4 - job.inputs[0].shape.dims.size();
  launch.args.Add(static_cast<uint32_t>(axis() + missing_dimensions));
  launch.args.RequireLastTaken(name_, "Execution");
  launch.args.AddBuffer(output, output.placed());
  launch.args.RequireLastTaken(name_);
  return launch.Append(OneWorkGroup(clinfo.device), GetJobName(extremum_.prefix, job));
}

namespace {
const ZelkOpRegistry<ArgOperator<kLargest>> arg_max(BuiltinOperator::ARG_MAX);
const ZelkOpRegistry<ArgOperator<kSmallest>> arg_min(BuiltinOperator::ARG_MIN);
}  // namespace

}  // namespace brivon::zelk::ops
