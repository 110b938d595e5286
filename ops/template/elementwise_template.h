// The base of operators whose work for a tile is one launch of one prebuilt kernel, over operands
// of equal shape or of shapes that broadcast. An operator adds its support check, the names of its
// programs and the arguments that are its own.
#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "framework/kernel_cache.h"
#include "framework/mapped_memory.h"
#include "framework/required_args.h"
#include "zelk/op_base.h"

namespace brivon::zelk::ops {

// A tile with the device memory of its operands, in the description's order.
struct MappedTile {
  const TileJob_V2_0& job;
  std::vector<MappedMemory> inputs;
  std::vector<MappedMemory> outputs;
  std::vector<MappedMemory> constants;  // that the operator added to its layer
};

class ElementwiseTemplate : public ZelkOpBase {
 public:
  void Initialize() override;
  FusionInfo_V2_0& GetFusionInfo() override;
  TileInfo_V2_0& GetTileInfo() override;
  std::vector<ShapeOffset> GetOutputShapeOffset(
      const std::vector<ShapeOffset>& inputTiles) override;
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 protected:
  using SupportFunction = bool (*)(const ZelkOpInfo_V2_0&, std::string& reason);

  // The name of the kernels also begins the names of their programs: "vlxapi_tile_exp".
  ElementwiseTemplate(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                      const char* kernel_name, SupportFunction is_supported);

  // From now on no tile is generated, and each logs the reason.
  void Refuse(std::string reason);

  // The following are only called for a supported description.

  virtual void CustomInitialize() {}
  // How many constants the operator adds when it is initialised. A tile brings them as further
  // inputs, in the order of adding, and programs read them from L1 alone.
  virtual size_t ConstantCount() const { return 0; }

  // The following are only called for a tile with all its operands, too.

  // Which of the operator's programs serves the description: "i8_requant". Broadcast and placement
  // follow in the program's name.
  virtual std::string ProgramVariant() const = 0;
  // Words of the operator's own in the build-option text, which is only ever logged.
  virtual void AddExtraFlags(const MappedTile&, std::string& /*buildOptions*/) const {}
  // Arguments behind those of the template.
  virtual void SetExtraArgs(const MappedTile&, RequiredArgs&) const {}

 private:
  // Tells in messages whether the operands broadcast.
  const char* GenerationName() const {
    return is_broadcast_ ? "GenKernelsBroadcast" : "GenKernels";
  }
  MappedTile Map(const TileJob_V2_0& job) const;
  std::string BuildOptions(const MappedTile& tile) const;
  // The kernel for the tile's placement, made on first use.
  OperatorKernel KernelForTarget(const OpenCLInfo_V2_0& clinfo, const MappedTile& tile,
                                 bool is_padded);
  OperatorKernel CreateKernelForTarget(const OpenCLInfo_V2_0& clinfo, const MappedTile& tile,
                                       const std::string& kernel_name) const;

  const std::string kernel_name_;
  const bool is_broadcast_;
  std::string refusal_;  // why no tile is generated
  bool is_supported_;
  std::map<std::pair<bool, Placement>, OperatorKernel> kernels_;  // by whether a tile is padded
};

// The options that tell a kernel how it reads several elements of SRC1, SRC2 and DST at once:
// " -DSRC1_DUAL_PTR_UNI_PTR_T=uni_global_short_ptr_t" and so on.
std::string WidePointerOptions(const MappedTile& tile, const std::string& pointer,
                               const std::string& element);

}  // namespace brivon::zelk::ops
