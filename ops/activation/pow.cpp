// Every element raised to one exponent, which stays on the device.
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"
#include "ops/activation/elementwise_tile.h"

namespace brivon::zelk::ops {

// Raises each element of a floating-point tensor to the single exponent in input 1. The exponent's
// value isn't read here: its buffer goes to the kernel, and each tile maps it again. Generate
// merges the dimensions of input and output tile, describes them by extents, strides and offsets,
// and launches the program for the type and memory places.
class Pow : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] Pow";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // The early return protects the access to inputs[0] below.
    if (!check.InputCount(2) || !check.OutputCount(1)) return false;
    const size_t rank = info.inputs[0].shape.dims.size();
    return check.InputRank(0) && check.InputRank(1, 1, 1) && check.OutputRank(0, rank, rank) &&
           check.Require(info.inputs[1].shape.dims[0] == 1, "input 1 shape is not equal to 1") &&
           check.InputType(0, kFloats) && check.InputType(1, kFloats) && check.SameType(0, 0) &&
           check.InputDimensions(0) && check.InputDimensions(1) && check.OutputDimensions(0);
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::binary build\n[VLX NN] <variant>\n<name>::new a kernel",
      .reused = "<name>::kernel with same arg already exist",
      .refused_argument = {"[VLX NN] setArg (3 - 8) fail, err: "},
      .refused_buffer = {"[VLX NN] setArg(<argument>) fail, err: "}};

  void ProposeFusion() override { fusion_info.type = FusionTypeByRow(op_info); }

  void ProposeTiles() override {
    // The base is cut to one row of at most 64 elements, which is one full step of the kernel's
    // loop. The exponent keeps its whole shape of one element in every tile.
    ProposeBasicTiles({BasicTile(op_info.inputs[0].shape, 1, 64), op_info.inputs[1].shape});
  }

  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) override {
    return FirstTile(inputs);
  }

  // The exponent is known to have one element, so only the sizes of the base and the output count.
  bool ReadsSize(bool of_input, size_t i) const override { return !of_input || i == 0; }

  bool Generate(const Tile& tile) override {
    const MergedTile merged = MergeTileShapes(tile.job.inputs[0], tile.job.outputs[0]);
    // Only the merged shape reaches the kernel, so a tile whose output it doesn't cover must not
    // be launched.
    if (!MergedTileFillsOutput(tile, merged)) return false;
    // The strides come from the pitches, so a tile may lie inside a larger buffer; the two offsets
    // passed to Launch say where it starts.
    const TileBlock block = MakeTileBlock(merged);
    // The innermost extent. A row of 150 elements becomes 150 >> 6 = 2 full steps of 64 and a rest
    // of 150 & 63 = 22.
    const uint32_t row = block.extents[0];

    const MappedMemory base = tile.Map(tile.job.inputs[0]), exponent = tile.Map(tile.job.inputs[1]);
    const MappedMemory result = tile.Map(tile.job.outputs[0]);
    const std::string type = TensorTypeToProgramWord(op_info.inputs[0].type);
    // The place word covers all three buffers and becomes part of the program's name, so memory in
    // another place selects another program.
    const char* place = PlaceWord(base, exponent, result);
    return tile.Launch({.program = {"pow_", type, "_", place, "_bin"},
                        .kernel = "pow",
                        .arguments = {{"0", base.placed()},
                                      {"1", result.placed()},
                                      {"2", exponent.placed()},
                                      {"mTile4D", block},
                                      {"loopCntC", row >> 6},
                                      {"remainC", static_cast<uint8_t>(row & 63)},
                                      {"inOffset", LinearOffset(tile.job.inputs[0])},
                                      {"outOffset", LinearOffset(tile.job.outputs[0])}},
                        .work = AllComputeUnits(tile.device()),
                        .name = tile.JobName("pow"),
                        .words = &kWords,
                        .variant = {place, " & ", type}});
  }
};

static const ZelkOpRegistry<Pow> registry(BuiltinOperator::POW);

}  // namespace brivon::zelk::ops
