#include "ops/activation/softmax_common.h"

#include <algorithm>

#include "framework/extents.h"

namespace brivon::zelk::ops {
namespace {

int32_t FromStart(int32_t axis, size_t rank) {
  return axis < 0 ? axis + static_cast<int32_t>(rank) : axis;
}

}  // namespace

bool HasSoftmaxTensors(SupportCheck& check, TypeSet types) {
  return check.InputCount(1) && check.OutputCount(1) && check.InputRank(0) && check.OutputRank(0) &&
         check.InputType(0, types) && check.OutputType(0, types) && check.SameType(0, 0) &&
         check.InputDimensions(0) && check.OutputDimensions(0) && check.SameShape(0, 0);
}

bool HasSoftmaxOptions(SupportCheck& check, const ZelkOpInfo_V2_0& info, float beta, int32_t axis,
                       const char* prefix) {
  const auto last = static_cast<int32_t>(info.outputs[0].shape.dims.size()) - 1;
  return check.RequireQuietly(beta > 0, prefix, "::IsSupported: beta should be greater than 0") &&
         check.RequireQuietly(axis == -1 || axis == last, prefix,
                              "::IsSupported: the axis is not assigned as final axis"
                              "(only support axis = channel)");
}

void ProposeWholeRows(TileInfo_V2_0& tile_info, const ZelkOpInfo_V2_0& info, const char* prefix) {
  tile_info.type = kBasicTiles;
  tile_info.data_format = kChannelsLast;
  if (info.inputs.empty() || info.inputs[0].shape.dims.empty()) return;
  Shape_V2_0 row = info.inputs[0].shape;
  std::fill(row.dims.begin(), row.dims.end() - 1, 1);
  tile_info.tile_axis = static_cast<int32_t>(row.dims.size()) - 2;
  ZELK_LOG(DEBUG) << prefix << "::GetTileInfo: Basic Shape of input is " << row;
  tile_info.basic_tile_shape.push_back(std::move(row));
}

bool PlanAxis(const std::vector<Shape_V2_0>& shapes, int32_t& axis, uint32_t& axis_size,
              const char* prefix) {
  const size_t rank = shapes.empty() ? 0 : shapes[0].dims.size();
  const int32_t from_start = FromStart(axis, rank);
  if (from_start < 0) {
    ZELK_LOG(DEBUG) << prefix << "::RequestInternalMemory(), wrong rank or axis, (rank + axis) < 0";
    return false;
  }
  if (static_cast<size_t>(from_start) >= rank) {
    ZELK_LOG(ERROR) << prefix << "::RequestInternalMemory(), no axis " << axis << " in rank "
                    << rank;
    return false;
  }
  const uint32_t size = shapes[0].dims[from_start];
  if (!std::in_range<int32_t>(size)) {  // dynamic, or beyond any memory
    ZELK_LOG(ERROR) << prefix << "::RequestInternalMemory(), axis " << axis << " of "
                    << shapes[0].DebugStr() << " has no size";
    return false;
  }
  axis = from_start;
  axis_size = size;
  return true;
}

std::optional<AxisSplit> SplitAtAxis(const Shape_V2_0& tile, int32_t axis, const char* prefix) {
  const std::span<const uint32_t> dims = tile.dims;
  const auto position = static_cast<size_t>(FromStart(axis, dims.size()));
  if (position >= dims.size()) {  // also when the axis is still negative
    ZELK_LOG(ERROR) << prefix << "::GenKernels: no axis " << axis << " in a tile of rank "
                    << dims.size();
    return std::nullopt;
  }
  const std::optional<uint32_t> outer = BoundedElementCount(dims.first(position));
  const std::optional<uint32_t> inner = BoundedElementCount(dims.subspan(position + 1));
  if (!outer || !inner) {
    ZELK_LOG(ERROR) << prefix << "::GenKernels: " << (outer ? "inner_size" : "outer_size")
                    << " is greater than maximum of uint32_t";
    return std::nullopt;
  }
  return AxisSplit{*outer, dims[position], *inner};
}

const SoftmaxPrograms* FindPrograms(std::span<const SoftmaxPrograms> table,
                                    const ZelkOpInfo_V2_0& info) {
  const auto found = std::find_if(table.begin(), table.end(), [&](const SoftmaxPrograms& entry) {
    return !info.inputs.empty() && entry.type == info.inputs[0].type;
  });
  return found == table.end() ? nullptr : &*found;
}

DeviceProgram ChooseProgram(const SoftmaxPrograms& programs, const MappedMemory& input,
                            const MappedMemory& output) {
  if (input.InL1() != output.InL1()) return {};
  return input.InL1() ? programs.l1 : programs.dram;
}

void LogKernelChoice(const TileLaunch& launch, const MappedMemory& input, const char* prefix) {
  if (!launch.is_new()) {
    ZELK_LOG(DEBUG) << prefix << "::GenKernels: kernel created before";
  } else if (!launch.is_empty()) {
    ZELK_LOG(DEBUG) << prefix << "::GenKernels: Create a new kernel with binary header("
                    << (input.InL1() ? "L1" : "DRAM") << ")";
  }
}

bool NamedArgs::Report(const char* prefix) const {
  const bool is_logged = IsLogEnabled(OPLogSeverity::DEBUG);
  bool all_taken = true;
  for (size_t i = 0; i < count_; ++i) {
    const auto& [name, status] = results_[i];
    if (is_logged) {
      ZELK_LOG(DEBUG) << prefix << "::SetArg " << i;
      ZELK_LOG(DEBUG) << (status == CL_SUCCESS ? " success\t" : " fail\t");
      ZELK_LOG(DEBUG) << "arg name:" << name;
      ZELK_LOG(DEBUG) << "";
    }
    if (status == CL_SUCCESS) continue;
    ZELK_LOG(ERROR) << prefix << "::GenKernels: setArg(" << name << ") fail, err: " << status;
    all_taken = false;
  }
  return all_taken;
}

}  // namespace brivon::zelk::ops
