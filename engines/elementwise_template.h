// The base of operators whose work for a tile is one launch of one prebuilt kernel, over operands
// of equal shape or of shapes that broadcast. An operator adds its support check, the names of its
// programs and the arguments that are its own.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "framework/operator.h"

namespace brivon::zelk::ops {

// A tile with the device memory of its operands, in the description's order.
struct MappedTile {
  const TileJob_V2_0& job;
  std::vector<MappedMemory> inputs;
  std::vector<MappedMemory> outputs;
  // Those that the operator added, which programs read from L1 alone: four bytes for each channel,
  // from the first on that the memory of input 0 holds.
  std::vector<MappedMemory> constants;
};

// An operator's name is that of its kernels, and begins the names of their programs:
// "vlxapi_tile_exp".
class ElementwiseTemplate : public Operator {
 public:
  // In the log, such operators go by their name in the description.
  ElementwiseTemplate(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                      const OperatorKind& kind)
      : Operator(info, std::move(delegate), kind, info.custom_opname) {}

 protected:
  virtual void CustomInitialize() {}
  // Which of the programs serves the description: "i8_requant". Broadcast and placement follow in
  // the program's name.
  virtual std::string ProgramVariant() const = 0;
  // Words of the operator's own in the build-option text, which is only ever logged.
  virtual void AddExtraFlags(const MappedTile&, std::string& /*buildOptions*/) const {}
  // The kernel; for padded tiles its name ends in "_4d".
  virtual const char* SetKernelName(const MappedTile&) const { return name(); }
  // Arguments behind the operands, and behind all those of the template.
  virtual void SetTmpBufArgs(const MappedTile&, ArgumentList&) const {}
  virtual void SetExtraArgs(const MappedTile&, ArgumentList&) const {}

  // How the log shows the program of a new kernel, of which this is the name without its ending.
  virtual JoinedText LoggedProgram(std::string_view program) const {
    return {" ", program, "_bin"};
  }

  // The launch, without its arguments, of the kernel that was built for where the tile lies.
  virtual KernelLaunch CreateKernelForTarget(const Tile& tile, const MappedTile& mapped,
                                             const JoinedText& kernelName) const;

 private:
  const char* PositionText() const final { return "<opname>::<method>: "; }
  bool Generate(const Tile& tile) final;
  void Prepare() final;
  void ProposeFusion() final { fusion_info.type = kTileFusion; }
  void ProposeTiles() final;
  std::vector<ShapeOffset> OutputTiles(const std::vector<ShapeOffset>& inputs) final;

  MappedTile MapOperands(const Tile& tile) const;
  std::string BuildOptions(const MappedTile& tile) const;
  ArgumentList MakeArguments(const MappedTile& tile, bool is_padded) const;
  bool is_broadcast_ = false;
};

// The options that tell a kernel how it reads several elements of SRC1, SRC2 and DST at once:
// " -DSRC1_DUAL_PTR_UNI_PTR_T=uni_global_short_ptr_t" and so on.
std::string WidePointerOptions(const MappedTile& tile, const std::string& pointer,
                               const std::string& element);

}  // namespace brivon::zelk::ops
