// Takes from each row of the data the elements that the same row of the indices names.
#include <iostream>
#include <optional>
#include <string>
#include <utility>

#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/extents.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/registration.h"
#include "framework/required_args.h"
#include "framework/served_operator.h"
#include "framework/support_check.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"
#include "ops/template/rescaling.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] GatherElement";
constexpr char kNoProgram[] =
    "::CreateKernelForTarget: kernel Unsupported build combination!: Run empty kernel!";
constexpr TypeSet kTypes{TensorDataType::Int8,    TensorDataType::Int16,  TensorDataType::Int32,
                         TensorDataType::UInt8,   TensorDataType::UInt16, TensorDataType::UInt32,
                         TensorDataType::Float16, TensorDataType::Float32};
constexpr MemoryType kServedMemory = 3;  // where programs reach data and output

std::optional<int32_t> AxisOf(const ZelkOpInfo_V2_0& info) {
  if (info.option != nullptr) {
    const auto* options = OptionsOf<GatherElementsOptions>(info);
    return options == nullptr ? std::nullopt : std::optional(options->mAxis);
  }
  int32_t axis = 0;
  const bool is_given = GetCustOpt(ParseCustomOptions(info), "axis", axis);
  return is_given ? std::optional(axis) : std::nullopt;
}

bool GathersAlongRows(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const std::optional<int32_t> axis = AxisOf(info);
  if (!check.Require(axis.has_value(), "The description has no axis")) return false;
  const auto rank = static_cast<int32_t>(info.inputs[0].shape.dims.size());
  if (*axis >= rank || *axis < -rank) {
    std::cout << "axis = " << *axis << std::endl;
    std::cout << "input_rank = " << rank << std::endl;
    std::cout << "(axis >= input_rank) = " << (*axis >= rank) << std::endl;
    std::cout << "(axis > -input_rank) = " << (*axis > -rank) << std::endl;
    return check.RefuseQuietly("Axis should be smaller than input rank");
  }
  return check.RequireQuietly(*axis == -1 || *axis == rank - 1,
                              "Only support axis = -1 (last dimension)");
}

// Rows may differ in length, but the data has one for each of the indices.
bool HasRowForIndices(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  const RecordExtents data = FourEntries(info.inputs[0].shape.dims, 1);
  const RecordExtents indices = FourEntries(info.inputs[1].shape.dims, 1);
  for (size_t d = 0; d < 3; ++d) {
    if (static_cast<int32_t>(indices[d]) > static_cast<int32_t>(data[d])) {
      return check.RefuseQuietly("index dim  should be less than data except axis dim");
    }
  }
  return true;
}

}  // namespace

class GatherElement : public ServedOperator {
 public:
  static const uint32_t kMemoryPoolSize;  // in bytes; hosts see it

  GatherElement(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate)
      : ServedOperator(info, std::move(delegate), kName, IsSupported) {}

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return true; }
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  uint64_t memory_pool_ = kNoMemoryHandle;
  OldKernelCache kernels_;
};

const uint32_t GatherElement::kMemoryPoolSize = 450000;

bool GatherElement::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  if (!info.inputs.empty() && HasDynamicShape(info.inputs[0])) {
    ZELK_LOG(ERROR) << "GatherElement input0 should not be dynamic";
    return false;  // without a reason
  }
  SupportCheck check(info, reason);
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) && check.InputRank(1) &&
        check.OutputRank(0) && check.InputType(0, kTypes) &&
        check.InputType(1, TypeSet(TensorDataType::Int32)) && check.OutputType(0, kTypes) &&
        check.SameType(0, 0) && check.OperandsAreAddressable())) {
    return false;
  }
  return check.RequireQuietly(info.inputs[0].shape.dims.size() == info.inputs[1].shape.dims.size(),
                              "Inputs rank should be the same") &&
         GathersAlongRows(check, info) && HasRowForIndices(check, info) &&
         check.EightBitOperandsAreQuantised() &&
         check.RequireQuietly(
             !kQuantised8Bit.Has(info.inputs[0].type) || !NeedsRequantisation(info),
             "I/O must be in the same scale and zero point");
}

FusionInfo_V2_0& GatherElement::GetFusionInfo() {
  fusion_info.type = kNoFusion;
  fusion_info.io_to_l1 = false;
  return fusion_info;
}

TileInfo_V2_0& GatherElement::GetTileInfo() {
  tile_info.type = kPlainTiles;
  return tile_info;
}

bool GatherElement::RequestInternalMemory(std::vector<Shape_V2_0>&) {
  memory_pool_ = RequestMemory(kMemoryPoolSize, kL1Memory, 0, true, "local_mem_pool");
  return true;
}

namespace {

std::string BuildCLFlags(uint32_t element_size, MemoryType data, MemoryType indices,
                         MemoryType output) {
  const std::string element = element_size == 1 ? "char" : element_size == 2 ? "short" : "int";
  std::string options = output == kL1Memory ? " -DDST_SPACE=fast_global" : "";
  if (indices == kL1Memory) options += " -DINDEX_SPACE=fast_global";
  return options + " -lvlx_ate_desc -cl-print-log -cl-hw-logger -DINDEX_DATA_TYPE=int" +
         UniPointerOption("INDEX", indices, "int") + " -DTABLE_DATA_TYPE=" + element +
         " -DOUTPUT_DATA_TYPE=" + element + UniPointerOption("TABLE", data, element) +
         UniPointerOption("OUTPUT", output, element) +
         UniPointerOption("OUTPUT_TILE", kL1Memory, element) + AddressSpaceOption("TABLE", data) +
         AddressSpaceOption("INDEX", indices) + AddressSpaceOption("OUTPUT", output) +
         UniPointerOption("INDEX_TILE", kL1Memory, "int") +
         " -cl-restrict-access -cl-opt-sw-pipeline";
}

}  // namespace

bool GatherElement::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                               BatchEvents* events, const TileJob_V2_0& job) {
  if (!IsServed() || !HasOperands(job, 2, 1, kName) || !FitsFourDimensions(job, kName))
    return false;
  const TileTensorInfo_V2_0 &data = job.inputs[0], &indices = job.inputs[1];
  const TileTensorInfo_V2_0& output = job.outputs[0];
  if (!IsReached(data, HasDenseRows(data), kName) || !IsReached(indices, IsDense(indices), kName) ||
      !IsReached(output, HasDenseRows(output), kName)) {
    return false;
  }
  const uint32_t element_size = ElementSize(op_info.inputs[0].type);
  const MappedMemory data_memory(GetMemoryObject(data, element_size));
  const MappedMemory index_memory(GetMemoryObject(indices, sizeof(int32_t)));
  const MappedMemory output_memory(GetMemoryObject(output, element_size));
  const MappedMemory pool(MemoryInterface(), memory_pool_);

  const std::string& name = op_info.custom_opname;
  ZELK_LOG(DEBUG) << name << "::GenKernels: cl_flags = "
                  << BuildCLFlags(element_size, data_memory.kind(), index_memory.kind(),
                                  output_memory.kind());
  DeviceProgram program;
  if (data_memory.kind() == kServedMemory && output_memory.kind() == kServedMemory) {
    program =
        FindProgram("vlxapi_gatherelement_int" + std::to_string(8 * element_size) + "_dram_bin");
  }
  TileLaunch launch(name.c_str(), {clinfo, waitEvents, events}, kernels_, program,
                    "vlxapi_gatherelement", Placement(data_memory, output_memory), kNoProgram);
  if (!launch.is_new()) ZELK_LOG(DEBUG) << name << "::GenKernels: Kernel has been created";

  RequiredArgs args(launch.args, name, "GenKernels");
  args.AddBuffer("tilejob.inputs.at(0)", data_memory);
  args.AddBuffer("tilejob.inputs.at(1)", index_memory);
  args.AddBuffer("tilejob.outputs.at(0)", output_memory);
  args.AddBuffer("local_mem_pool", pool);
  args.Add("kMemoryPoolSize", kMemoryPoolSize);
  args.Add({"ui_input_n", "ui_input_h", "ui_input_w", "ui_input_c"},
           FourEntries(data.shape.dims, 1));
  args.Add({"ui_index_n", "ui_index_h", "ui_index_w", "ui_index_c"},
           FourEntries(indices.shape.dims, 1));
  args.Add({"ui_output_n", "ui_output_h", "ui_output_w", "ui_output_c"},
           FourEntries(output.shape.dims, 1));
  args.Add("ui_input_pitch_c", FourEntries(data.pitch.dims, 1)[3]);
  args.Add("ui_output_pitch_c", FourEntries(output.pitch.dims, 1)[3]);
  return launch.Append(AllComputeUnits(clinfo.device), GetJobName(name, job),
                       (name + "::GenKernels() enqueue failed").c_str());
}

namespace {
const ZelkOpRegistry<GatherElement> gather_element(OwnOperator::GATHER_ELEMENTS);
const ZelkOpRegistry<GatherElement> custom_gather_element("VLXEXT_GATHER_ELEMENTS");
}  // namespace

}  // namespace brivon::zelk::ops
