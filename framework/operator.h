// The frame of every operator. A host calls an operator in any order and as often as it likes, with
// descriptions that no kernel serves and with tiles that leave out what goes without saying. The
// frame answers these calls, and asks the operator for what is particular to it:
//
//   class Example : public Operator {
//    public:
//     using Operator::Operator;
//     static constexpr char kName[] = "[VLX NN] Example";  // messages begin with it
//     static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) { ... }
//
//    private:
//     void Prepare() override { ... }
//     void ProposeFusion() override { ... }
//     void ProposeTiles() override { ... }
//     bool Generate(const Tile& tile) override { ... }
//   };
//
//   static const ZelkOpRegistry<Example> registry(BuiltinOperator::EXAMPLE);
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "framework/call_log.h"
#include "framework/kernel_launch.h"
#include "framework/mapped_memory.h"
#include "framework/support_check.h"
#include "zelk/op_base.h"

namespace brivon::zelk::ops {

// What the frame knows of an operator without having one. The registration makes it.
struct OperatorKind {
  const char* name;      // ERROR lines begin with it
  const char* log_name;  // and DEBUG lines with this
  bool (*is_supported)(SupportCheck& check, const ZelkOpInfo_V2_0& info);
  bool (*is_activation_supported)(ActivationFunctionType activation);
  bool (*is_dynamic_shape_supported)(const ZelkOpInfo_V2_0& info);
  bool logs_activation_question = false;

  // The host's questions.
  bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) const;
  bool IsActivationSupported(ActivationFunctionType activation) const;
};

class Operator;

// A tile to generate. It has every operand that the operator reads, with a pitch, offsets and the
// size, where the operator reads that.
struct Tile {
  const TileJob_V2_0& job;
  LaunchTarget target;
  const CallLog& log;
  Operator& op;

  const cl::Device& device() const { return target.clinfo.device; }

  // The memory of an operand from its start on, or from where the tile begins. Map reports one that
  // is too small only for the job's own operand, not for a copy.
  MappedMemory Map(const TileTensorInfo_V2_0& operand, uint64_t byte_offset = 0) const;
  MappedMemory MapAtOffset(const TileTensorInfo_V2_0& operand, TensorDataType type) const;
  // The same for memory that only has a handle, as the operator's own.
  MappedMemory Map(uint64_t handle) const;

  // "pow_L3_Q0" for "Pow", with the numbers of layer and tile. For a name that keeps its capitals,
  // put it in front of that of "".
  std::string JobName(const std::string& work) const;
  // Shows the sizes of one work group and of all, as some operators do first.
  void LogWorkItems() const;
  // False, after an ERROR line, when nothing was launched.
  bool Launch(const KernelLaunch& launch) const;
  // Whether an earlier tile has made this kernel.
  bool HasKernel(std::string_view program, std::string_view kernel) const;
  // The same tile for one of several launches, which wait for each other.
  Tile With(const BatchEvents& waits, BatchEvents& events) const {
    return {job, {target.clinfo, &waits, &events}, log, op};
  }

  // Says in an ERROR line why the tile can't be generated, and answers false.
  template <class... Pieces>
  bool Refuse(const Pieces&... pieces) const;

 private:
  // Says in an ERROR line if a memory is smaller than its operand, whose tensor tells the type if
  // it is Invalid.
  void CheckSize(const MappedMemory& memory, const TileTensorInfo_V2_0& operand,
                 TensorDataType type, uint64_t byte_offset = 0) const;
};

class Operator : public ZelkOpBase {
 public:
  Operator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const OperatorKind& kind)
      : Operator(info, std::move(delegate), kind, kind.log_name) {}

  // For operators that go by another name in DEBUG lines.
  static constexpr const char* kLogName = "";
  // Whether a DEBUG line tells that a host asks for an activation.
  static constexpr bool kLogsActivationQuestion = false;

  void Initialize() final;
  FusionInfo_V2_0& GetFusionInfo() final;
  TileInfo_V2_0& GetTileInfo() final;
  std::vector<Shape_V2_0> GetInputShapePreferPitch(const std::vector<Shape_V2_0>& shapes) final;
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs) final;
  std::vector<Shape_V2_0> GetOutputShapePreferPitch(const std::vector<Shape_V2_0>& shapes) final;
  bool RequestInternalMemory(std::vector<Shape_V2_0>& shapes) final;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) final;
  std::vector<ShapeOffset> GetInputShapeOffset(const std::vector<ShapeOffset>& outputs) final;

 protected:
  // For operators that have a name of their own in the DEBUG lines of their calls.
  Operator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const OperatorKind& kind,
           std::string log_name);

  // An operator's own part. All of it but PositionText is only called for a description that the
  // support check admits.

  // Comes first, and again whenever the host initialises the operator: reads the description and
  // adds constants.
  virtual void Prepare() {}
  // Write the operator's proposal into fusion_info and tile_info, whenever the host asks for it.
  // What they don't write stays as the host set it.
  virtual void ProposeFusion() { fusion_info.type = kNoFusion; }
  virtual void ProposeTiles() { tile_info.type = kPlainTiles; }
  // The storage that inputs or outputs need, which is their shape unless an operator adds to it.
  virtual void Pad(std::vector<Shape_V2_0>& /*pitches*/, bool /*are_inputs*/) const {}
  // The output tiles that these input tiles make.
  virtual std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) {
    return ZelkOpBase::GetOutputShapeOffset(inputs);
  }
  // Requests the internal memory for tiles of these inputs.
  virtual bool ReserveMemory(const std::vector<Shape_V2_0>& /*inputs*/) { return true; }
  // The start of a tile's first DEBUG line, which goes on with the tile's position: "2/6]".
  virtual const char* PositionText() const { return "<name>::<method>: ["; }
  // How many inputs the operator reads from a tile: those of the description, then its own
  // constants.
  virtual size_t TileInputCount() const { return op_info.inputs.size() + constant_count_; }
  // Whether the operator reads the size of input i, or of output i: a tile without it is refused.
  virtual bool ReadsSize(bool /*of_input*/, size_t /*i*/) const { return true; }
  // Whether the operator works on whole tensors, so that their sizes stand for missing ones.
  virtual bool MayLackSizes() const { return false; }
  // How many dimensions of a tile the operator reads, though its tensor may have fewer. A scalar
  // has one element along one.
  virtual size_t KnownRank() const { return 1; }
  // Appends the work of a tile to the host's batch.
  virtual bool Generate(const Tile& tile) = 0;

  // What these parts call.

  const OperatorKind& kind() const { return kind_; }
  const char* name() const { return kind_.name; }
  // The DEBUG lines of the host's present call.
  CallLog log;

  // Proposes no fusion, and operands in the larger memories.
  void KeepOutOfL1() {
    fusion_info.type = kNoFusion;
    fusion_info.io_to_l1 = false;
  }
  // Proposes these tiles, one for each input, and the axis to cut along, where there is one. Those
  // of earlier calls stay in the list.
  void ProposeBasicTiles(std::vector<Shape_V2_0> tiles, std::optional<int32_t> axis = {});
  // Device memory of the operator's own. False, after an ERROR line, for more than 31 bits can
  // count.
  bool Reserve(uint64_t& handle, const std::string& memory_name, uint64_t size,
               MemoryType type = kL1Memory, bool lasts_across_layers = true);
  // False, after an ERROR line, when the host never asked for that memory.
  bool IsReserved(uint64_t handle) const;
  // A constant that the host hands to every tile behind the inputs of the description. False when
  // it has no room for it: then no tile is generated that reads it.
  bool AddConstant(const char* constant_name, const void* contents, size_t size);

 private:
  friend struct Tile;

  // Whether to go on with a host's call, which the log shows.
  bool Enter(const char* method);
  // Whether the support check admits the description; an ERROR line says why not.
  bool IsServed();
  void CheckAndPrepare();
  // Whether the host gave all that the operator reads. An ERROR line says if not.
  bool HasOperands(const Tile& tile) const;
  bool HasSizes(const Tile& tile) const;

  const OperatorKind& kind_;
  const std::string log_name_;
  std::optional<bool> is_served_;  // unknown before the first call
  std::string refusal_;
  size_t constant_count_ = 0;
  const char* missing_constant_ = nullptr;
  KernelCache kernels_;
};

template <class... Pieces>
bool Tile::Refuse(const Pieces&... pieces) const {
  ZELK_LOG(ERROR) << op.name() << "::GenKernels: " << TextOf(pieces...);
  return false;
}

}  // namespace brivon::zelk::ops
