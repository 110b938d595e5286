// Takes from each row of the data the elements that the same row of the indices names.
#include <optional>
#include <string>

#include "engines/rescaling.h"
#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/option_text.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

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
    if (check.is_asked) {  // printed for hosts, not logged
      PrintLine("axis = ", *axis, "\ninput_rank = ", rank,
                "\n(axis >= input_rank) = ", *axis >= rank,
                "\n(axis > -input_rank) = ", *axis > -rank);
    }
    return check.RefuseQuietly("Axis should be smaller than input rank");
  }
  return check.RequireQuietly(*axis == -1 || *axis == rank - 1,
                              "Only support axis = -1 (last dimension)");
}

// Rows may differ in length, but the data has to have one for each of the indices.
bool HasRowForIndices(const Shape_V2_0& data, const Shape_V2_0& indices) {
  const RecordExtents rows = FourEntries(data), needed = FourEntries(indices);
  for (size_t d = 0; d < 3; ++d) {
    if (static_cast<int32_t>(needed[d]) > static_cast<int32_t>(rows[d])) return false;
  }
  return true;
}

std::string BuildCLFlags(uint32_t element_size, MemoryType data, MemoryType indices,
                         MemoryType output) {
  const std::string element = ElementBySize(element_size);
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

class GatherElement : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] GatherElement";
  static constexpr bool kLogsActivationQuestion = true;
  static const uint32_t kMemoryPoolSize;  // in bytes; hosts see it

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    if (check.is_asked && !info.inputs.empty() && HasDynamicShape(info.inputs[0])) {
      ZELK_LOG(ERROR) << "GatherElement input0 should not be dynamic";
      return false;  // without a reason
    }
    return check.InputCount(2) && check.OutputCount(1) && check.InputRank(0) &&
           check.InputRank(1) && check.OutputRank(0) && check.InputType(0, kNumbers) &&
           check.InputType(1, TypeSet(TensorDataType::Int32)) && check.OutputType(0, kNumbers) &&
           check.SameType(0, 0) && check.OperandsAreAddressable() &&
           check.RequireQuietly(
               info.inputs[0].shape.dims.size() == info.inputs[1].shape.dims.size(),
               "Inputs rank should be the same") &&
           GathersAlongRows(check, info) &&
           check.RequireQuietly(HasRowForIndices(info.inputs[0].shape, info.inputs[1].shape),
                                "index dim  should be less than data except axis dim") &&
           check.RequireQuietly(!NeedsRequantisation(info),
                                "I/O must be in the same scale and zero point");
  }
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return true; }

 private:
  static constexpr KernelWords kWords{
      .reused = "<opname>::GenKernels: Kernel has been created",
      .no_program =
          "<opname>::CreateKernelForTarget: kernel Unsupported build combination!: "
          "Run empty kernel!",
      .refused_launch = {"<opname>::GenKernels() enqueue failed, err: "}};

  void ProposeFusion() override { KeepOutOfL1(); }

  bool ReserveMemory(const std::vector<Shape_V2_0>&) override {
    return Reserve(memory_pool_, "local_mem_pool", kMemoryPoolSize);
  }

  bool Generate(const Tile& tile) override {
    const TileTensorInfo_V2_0 &data = tile.job.inputs[0], &indices = tile.job.inputs[1];
    const TileTensorInfo_V2_0& output = tile.job.outputs[0];
    if (!FitsFourDimensions(tile)) return false;
    if (!HasDenseRows(data)) return RefusePitch(tile, data);
    if (!IsDense(indices)) return RefusePitch(tile, indices);
    if (!HasDenseRows(output)) return RefusePitch(tile, output);
    if (!HasRowForIndices(data.shape, indices.shape) ||
        FourEntries(indices.shape) != FourEntries(output.shape)) {
      return tile.Refuse("indices of ", indices.shape.DebugStr(), " don't fit data of ",
                         data.shape.DebugStr(), " and an output of ", output.shape.DebugStr());
    }
    if (!IsReserved(memory_pool_)) return false;
    const TensorDataType type = op_info.inputs[0].type;
    const MappedMemory data_memory = tile.MapAtOffset(data, type);
    const MappedMemory index_memory = tile.MapAtOffset(indices, TensorDataType::Int32);
    const MappedMemory output_memory = tile.MapAtOffset(output, type);
    const MappedMemory pool = tile.Map(memory_pool_);

    const TileExtents from(data), at(indices), to(output);
    const uint32_t element_size = ElementSize(type);
    tile.log("<opname>::GenKernels: ", {{"ui_input_<nhwc> = ", from.shape},
                                        {"ui_index_<nhwc> = ", at.shape},
                                        {"ui_output_<nhwc> = ", to.shape},
                                        {"ui_input_pitch_c = ", from.pitch[3]},
                                        {"ui_output_pitch_c = ", to.pitch[3]},
                                        {"cl_flags = ", [&] {
                                           return BuildCLFlags(element_size, data_memory.kind(),
                                                               index_memory.kind(),
                                                               output_memory.kind());
                                         }}});

    ArgumentList arguments = {{"tilejob.inputs.at(0)", data_memory.general()},
                              {"tilejob.inputs.at(1)", index_memory.general()},
                              {"tilejob.outputs.at(0)", output_memory.general()},
                              {"local_mem_pool", pool.general()},
                              {"kMemoryPoolSize", kMemoryPoolSize}};
    arguments.Add({"ui_input_n", "ui_input_h", "ui_input_w", "ui_input_c"}, from.shape);
    arguments.Add({"ui_index_n", "ui_index_h", "ui_index_w", "ui_index_c"}, at.shape);
    arguments.Add({"ui_output_n", "ui_output_h", "ui_output_w", "ui_output_c"}, to.shape);
    arguments.Add("ui_input_pitch_c", from.pitch[3]);
    arguments.Add("ui_output_pitch_c", to.pitch[3]);
    return tile.Launch({.program = {"vlxapi_gatherelement_int", std::to_string(8 * element_size),
                                    "_", PlaceWord(data_memory, output_memory), "_bin"},
                        .kernel = "vlxapi_gatherelement",
                        .arguments = arguments,
                        .work = AllComputeUnits(tile.device()),
                        .name = tile.JobName(op_info.custom_opname),
                        .words = &kWords});
  }

  uint64_t memory_pool_ = kNoMemoryHandle;
};

const uint32_t GatherElement::kMemoryPoolSize = 450000;

static const ZelkOpRegistry<GatherElement> registry(OwnOperator::GATHER_ELEMENTS);
static const ZelkOpRegistry<GatherElement> custom_registry("VLXEXT_GATHER_ELEMENTS");

}  // namespace brivon::zelk::ops
