// The product of two batches of 8-bit matrices. One launch works on what fits the on-chip memory,
// so a tile is cut once more: pieces are copied in, multiplied and copied out, in turns over two
// sets of buffers, so that copies run beside the launches.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <optional>
#include <utility>

#include "framework/description.h"
#include "framework/extents.h"
#include "framework/old_launch.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/registration.h"
#include "framework/support_check.h"
#include "ops/matrix/batch_matmul_copies.h"
#include "ops/matrix/batch_matmul_launches.h"
#include "ops/template/halide_common.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kName[] = "[VLX NN] BatchMatMul";
constexpr TypeSet kTypes(TensorDataType::Int8);
constexpr MemoryType kBufferMemory = 4, kOutputMemory = 1;

// The kernel rearranges its operands in blocks of 8 x 8 bytes. A table says which byte of a block
// comes next.
using SelectTable = std::array<uint8_t, 64>;

template <class Rule>
constexpr SelectTable MakeTable(Rule rule) {
  SelectTable table{};
  for (int i = 0; i < 64; ++i) table[i] = static_cast<uint8_t>(rule(i / 32, i % 32));
  return table;
}
constexpr SelectTable kTransposed =
    MakeTable([](int half, int j) { return j % 8 * 8 + half * 4 + j / 8; });
constexpr SelectTable kRowsOfY =
    MakeTable([](int half, int j) { return half * 32 + j % 4 * 8 + j / 4; });
constexpr SelectTable kRowsOfTransposedY =
    MakeTable([](int half, int j) { return j / 4 * 8 + half * 4 + j % 4; });

RecordExtents ExtentsOf(const Shape_V2_0& shape) { return FourEntries(shape.dims, 1); }

// Nothing for operands that make no product, or whose size isn't known.
std::optional<MatMulExtents> ProductOf(const RecordExtents& x, const RecordExtents& y,
                                       const MatMulLayout& layout) {
  const auto has_size = [](const RecordExtents& operand) {
    return std::all_of(operand.begin(), operand.end(), [](uint32_t dimension) {
      return dimension >= 1 && dimension <= SupportCheck::kLargestDimension;
    });
  };
  const MatMulExtents product = layout.Product(x, y);
  if (!has_size(x) || !has_size(y) || layout.Y(product) != y) return std::nullopt;
  return product;
}

bool HasOneScale(const Tensor_V2_0& tensor) {
  return !tensor.quant_params.per_channel_quant && tensor.quant_params.scale.size() == 1;
}

// From the scale of a product of stored values to that of the output.
double RealMultiplier(const ZelkOpInfo_V2_0& info) {
  return double{FirstScale(info.inputs[0])} * FirstScale(info.inputs[1]) /
         FirstScale(info.outputs[0]);
}

// Whether the kernel can be told how the operands are quantised. It takes the inputs' zero points
// as bytes and a shift of 8 bits.
bool FitsArguments(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  return check.Require(HasOneScale(info.inputs[0]) && HasOneScale(info.inputs[1]) &&
                           HasOneScale(info.outputs[0]),
                       "Not support per channel quant") &&
         check.Within("Input 0 zero point", FirstZeroPoint(info.inputs[0]), INT8_MIN, UINT8_MAX) &&
         check.Within("Input 1 zero point", FirstZeroPoint(info.inputs[1]), INT8_MIN, UINT8_MAX) &&
         check.OutputZeroPointFits<int16_t>(0) && check.OutputScaleIsNotZero(0) &&
         check.Require(std::abs(RealMultiplier(info)) < 0x1p127,
                       "Output 0 scale is too small for those of the inputs");
}

// The answer for a tile that can't be generated.
bool Refuse(const std::string& why) {
  ZELK_LOG(ERROR) << kName << "::GenKernels: " << why;
  return false;
}

struct MatMulOperands {
  MatrixOperand x, y;
  MappedMemory table_x, table_y;
  MatrixOperand output;

  MatMulOperands(HostMemoryInterface* memory, const TileJob_V2_0& job)
      : x{MappedMemory(memory, job.inputs[0].memhdl), TileExtents(job.inputs[0])},
        y{MappedMemory(memory, job.inputs[1].memhdl), TileExtents(job.inputs[1])},
        table_x(memory, job.inputs[2].memhdl),
        table_y(memory, job.inputs[3].memhdl),
        output{MappedMemory(memory, job.outputs[0].memhdl), TileExtents(job.outputs[0])} {}

  bool HaveMemory() const {
    const auto all = {&x.memory, &y.memory, &table_x, &table_y, &output.memory};
    return std::all_of(all.begin(), all.end(),
                       [](const MappedMemory* memory) { return memory->kind() != kNoMemory; });
  }
};

void LogTile(const TileJob_V2_0& job) {
  const auto log = [](const char* operand, const TileTensorInfo_V2_0& info) {
    ZELK_LOG(DEBUG) << kName << "::tilejob." << operand << ".shape = " << info.shape;
    ZELK_LOG(DEBUG) << kName << "::tilejob." << operand << ".offset = " << info.offset;
  };
  log("inputs[0]", job.inputs[0]);
  log("inputs[1]", job.inputs[1]);
  log("outputs[0]", job.outputs[0]);
}

void Add(BatchEvents& events, const BatchEvents& more) {
  events.insert(events.end(), more.begin(), more.end());
}

}  // namespace

class BatchMatMul : public ZelkOpBase {
 public:
  using ZelkOpBase::ZelkOpBase;

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason);
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 private:
  bool AddSelectTables();
  // Appends the copies and launches of all pieces.
  bool Multiply(const LaunchTarget& target, const MatMulOperands& operands,
                const MatMulExtents& whole, const MatMulMemory& memory,
                const MatMulLauncher& launcher) const;

  std::string refusal_ = "the operator wasn't initialised";  // why no tile can be generated
  MatMulLayout layout_;
  MatMulQuantisation quantisation_;
  MatMulPlan plan_;
  MatMulBuffers<RequestedBuffer> buffers_;
  OldKernelCache kernels_;
};

bool BatchMatMul::IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
  reason.clear();
  ZELK_LOG(DEBUG) << kName << "::IsSupported: opinfo=" << info;
  SupportCheck check(info, reason);
  if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0, 2, 4) &&
        check.OutputRank(0, 2, 4) && check.InputType(0, kTypes) && check.InputType(1, kTypes) &&
        check.OutputType(0, kTypes) && check.InputDimensions(0) && check.InputDimensions(1) &&
        check.OutputDimensions(0))) {
    return false;
  }
  const Shape_V2_0 &x_shape = info.inputs[0].shape, &y_shape = info.inputs[1].shape;
  const Shape_V2_0& output_shape = info.outputs[0].shape;
  const auto* options = OptionsOf<BatchMatMulOptions>(info);
  if (!(check.Require(x_shape.dims.size() == y_shape.dims.size(),
                      "Input 0 rank is not equal to Input 1 rank") &&
        check.Require(x_shape.dims.size() == output_shape.dims.size(),
                      "Input 0 rank is not equal to Output rank") &&
        check.RequireQuietly(options != nullptr, kName,
                             "::IsSupported: BatchMatMul option does not exist."))) {
    return false;
  }
  const MatMulLayout layout{options->mAdj_x, options->mAdj_y};
  const RecordExtents x = ExtentsOf(x_shape), y = ExtentsOf(y_shape),
                      output = ExtentsOf(output_shape);
  const MatMulExtents product = layout.Product(x, y);
  return check.RequireQuietly(x[0] == y[0] && x[1] == y[1], kName,
                              "::IsSupported: Invalid input batch.") &&
         check.RequireQuietly(x[0] == output[0] && x[1] == output[1], kName,
                              "::IsSupported: Invalid output batch.") &&
         check.RequireQuietly(layout.Y(product) == y, kName,
                              "::IsSupported: Invalid input shape.") &&
         check.RequireQuietly(layout.Output(product) == output, kName,
                              "::IsSupported: Invalid output shape.") &&
         check.EightBitOperandsAreQuantised() && FitsArguments(check, info);
}

void BatchMatMul::Initialize() {
  ZELK_LOG(DEBUG) << kName << "::Initialize: opinfo=" << op_info;
  if (!IsSupported(op_info, refusal_)) return;
  const auto* options = OptionsOf<BatchMatMulOptions>(op_info);
  layout_ = {options->mAdj_x, options->mAdj_y};

  int exponent = 0;
  HalideCommon::QuantizeMultiplier(RealMultiplier(op_info), &quantisation_.multiplier, &exponent);
  quantisation_.right_shift = static_cast<int8_t>(-exponent);
  ZELK_LOG(DEBUG) << kName << "::Initialize: real_multiplier = " << RealMultiplier(op_info);
  ZELK_LOG(DEBUG) << kName << "::Initialize: exponent = " << exponent;
  const auto zero_point = [](const Tensor_V2_0& tensor) {
    return static_cast<int16_t>(FirstZeroPoint(tensor));
  };
  quantisation_.zero_point_x = zero_point(op_info.inputs[0]);
  quantisation_.zero_point_y = zero_point(op_info.inputs[1]);
  quantisation_.zero_point_output = zero_point(op_info.outputs[0]);

  if (!AddSelectTables()) {
    ZELK_LOG(INFO) << kName << "::Initialize: Got nullptr from AddProprietaryConstTensor().";
    refusal_ = "the host gave no room for the select tables";
  }
}

// The host hands them out again as inputs 2 and 3 of every tile.
bool BatchMatMul::AddSelectTables() {
  const auto add = [&](const char* name) {
    HostMemoryInterface* memory = MemoryInterface();
    return memory == nullptr ? nullptr
                             : memory->AddProprietaryConstTensor(mem_delegate->layer_id,
                                                                 sizeof(SelectTable), name);
  };
  void* table_x = add("SelectTableX");
  void* table_y = add("SelectTableY");
  if (table_x == nullptr || table_y == nullptr) return false;
  std::memcpy(table_x, &kTransposed, sizeof(SelectTable));
  std::memcpy(table_y, layout_.adj_y ? &kRowsOfTransposedY : &kRowsOfY, sizeof(SelectTable));
  return true;
}

FusionInfo_V2_0& BatchMatMul::GetFusionInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetFusionInfo";
  fusion_info.type = kNoFusion;
  return fusion_info;
}

TileInfo_V2_0& BatchMatMul::GetTileInfo() {
  ZELK_LOG(DEBUG) << kName << "::GetTileInfo";
  tile_info.type = kPlainTiles;
  return tile_info;
}

bool BatchMatMul::RequestInternalMemory(std::vector<Shape_V2_0>& shapes) {
  plan_ = {};
  buffers_ = {};
  std::optional<MatMulExtents> product;
  if (shapes.size() >= 2) product = ProductOf(ExtentsOf(shapes[0]), ExtentsOf(shapes[1]), layout_);
  if (!product) {
    ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: the inputs make no product";
    return false;
  }
  plan_ = PlanMatMul(*product, layout_.adj_x);
  ZELK_LOG(DEBUG) << kName << "::RequestInternalMemory: " << plan_.note;

  const auto request = [&](const std::string& name, int64_t size, MemoryType type) {
    return RequestedBuffer{RequestMemory(static_cast<int>(size), type, 0, true, name), size};
  };
  for (uint32_t i = 0; i < plan_.buffer_sets; ++i) {
    const std::string number = std::to_string(i);
    auto& set = buffers_.sets[i];
    set.x = request("SrcX_" + number, plan_.x, kBufferMemory);
    set.x_adjusted = request("SrcX_adj" + number, plan_.x_adjusted, kBufferMemory);
    set.y = request("SrcY_" + number, plan_.y, kBufferMemory);
    set.y_adjusted = request("SrcY_adj" + number, plan_.y, kBufferMemory);
    set.output = request("Dst_" + number, plan_.output, kOutputMemory);
  }
  buffers_.accumulator = request("accTmp", plan_.accumulator, kBufferMemory);
  buffers_.fixup_x = request("fixupTmpX", plan_.fixup_x, kBufferMemory);
  buffers_.fixup_y = request("fixupTmpY", plan_.fixup_y, kBufferMemory);
  buffers_.table_x = request("SelectTableX", sizeof(SelectTable), kBufferMemory);
  buffers_.table_y = request("SelectTableY", sizeof(SelectTable), kBufferMemory);
  return true;
}

bool BatchMatMul::GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                             BatchEvents* events, const TileJob_V2_0& job) {
  ZELK_LOG(DEBUG) << "BatchMatMul::GenKernels!";
  if (!refusal_.empty()) return Refuse(refusal_);
  if (!HasOperandCount(job, 4, 1, kName) || !HasExtents(job.inputs[0], kName) ||
      !HasExtents(job.inputs[1], kName) || !HasExtents(job.outputs[0], kName)) {
    return false;
  }
  if (IsLogEnabled(OPLogSeverity::DEBUG)) LogTile(job);
  const MatMulOperands operands(MemoryInterface(), job);
  if (!operands.HaveMemory()) return Refuse("an operand has no memory");
  const auto product = ProductOf(operands.x.extents.shape, operands.y.extents.shape, layout_);
  if (!product || layout_.Output(*product) != operands.output.extents.shape) {
    return Refuse("the operands make no product");
  }
  if (plan_.buffer_sets == 0) return Refuse("no internal memory was requested");
  if (product->k > plan_.piece.k && plan_.accumulator == 0) {
    return Refuse("the tile is larger than its internal memory was planned for");
  }

  const MatMulMemory memory(MemoryInterface(), buffers_);
  const DeviceProgram program = ChooseProgram(memory, plan_.buffer_sets);
  ZELK_LOG(DEBUG) << kName << "::flag:" << BuildCLFlags(memory, layout_.adj_x);
  if (!program) {
    return TileLaunch(kName, {clinfo, waitEvents, events}, kernels_, program, kMatMulKernel,
                      memory.placement())
        .Append(AllComputeUnits(clinfo.device), "");
  }
  const MatMulLauncher launcher{clinfo, kernels_, program, memory, plan_, layout_, quantisation_};
  return Multiply({clinfo, waitEvents, events}, operands, *product, memory, launcher);
}

bool BatchMatMul::Multiply(const LaunchTarget& target, const MatMulOperands& operands,
                           const MatMulExtents& whole, const MatMulMemory& memory,
                           const MatMulLauncher& launcher) const {
  const cl::BatchVLX& batch = target.clinfo.batch;

  // Only events order the commands on the device. Whatever uses a buffer waits for these:
  struct Turn {
    BatchEvents inputs_free;  // the host's own, then the last launch on this set of buffers
    BatchEvents output_free;  // the last copy out of it
  };
  const BatchEvents before = target.wait_events ? *target.wait_events : BatchEvents{};
  std::array<Turn, 2> turns = {Turn{before, {}}, Turn{before, {}}};
  BatchEvents tables;
  if (!TransferTable(batch, operands.table_x, memory.table_x, sizeof(SelectTable),
                     turns[0].inputs_free, tables, "CopySelectTableX") ||
      !TransferTable(batch, operands.table_y, memory.table_y, sizeof(SelectTable),
                     turns[0].inputs_free, tables, "CopySelectTableY")) {
    return false;
  }

  cl::BatchEventVLX last_copy;
  MatMulExtents at;
  size_t count = 0;
  do {
    const size_t i = count % plan_.buffer_sets;
    Turn& turn = turns[i];
    const Turn& other = turns[(count + 1) % plan_.buffer_sets];
    const MatMulMemory::Set& buffers = memory.sets[i];
    const std::string number = std::to_string(count++);

    BatchEvents ready = std::exchange(tables, {});
    if (!TransferIn(batch, operands.x, {buffers.x, layout_.X(plan_.piece), layout_.X(at)},
                    turn.inputs_free, ready, "CopySrcX_" + number) ||
        !TransferIn(batch, operands.y, {buffers.y, layout_.Y(plan_.piece), layout_.Y(at)},
                    turn.inputs_free, ready, "CopySrcY_" + number)) {
      return false;
    }
    Add(ready, other.inputs_free);  // launches share scratch memory
    Add(ready, turn.output_free);
    const bool is_last = at.k + plan_.piece.k >= whole.k;
    turn.inputs_free.clear();
    launcher.Append({i, std::min(plan_.piece.k, whole.k - at.k), at.k == 0, is_last}, ready,
                    turn.inputs_free);
    if (!is_last) continue;

    BatchEvents written = turn.inputs_free;
    Add(written, other.output_free);  // so that the last copy's event covers all of them
    turn.output_free.clear();
    if (!TransferOut(batch, {buffers.output, layout_.Output(plan_.piece), layout_.Output(at)},
                     operands.output, written, turn.output_free, "CopyDst_" + number)) {
      return false;
    }
    last_copy = turn.output_free.back();
  } while (NextPiece(plan_, whole, at));
  target.events->push_back(last_copy);
  return true;
}

static const ZelkOpRegistry<BatchMatMul> registry(BuiltinOperator::BATCH_MATMUL);

}  // namespace brivon::zelk::ops
