// Boxes cut out of images, all brought to one size.
#include <optional>
#include <string>

#include "framework/custom_options.h"
#include "framework/description.h"
#include "framework/option_text.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

constexpr char kKernel[] = "crop_and_resize";
constexpr TypeSet kBytes(TensorDataType::UInt8);
constexpr uint32_t kMemoryPoolSize = 350000;  // in bytes
constexpr float kExtraValue = 0;

// Reads every shape as four entries, so that the rest of the code can index without looking at
// ranks. The images and crops are taken as count, height, width and depth. The image indices have
// rank one, and their only dimension is read from the last entry: there is one index for each box,
// which makes it the number of boxes.
struct Sizes {
  RecordExtents image, crop;  // the first entries count them
  uint32_t boxes;

  explicit Sizes(const TileJob_V2_0& job)
      : image(FourEntries(job.inputs[0].shape)),
        crop(FourEntries(job.outputs[0].shape)),
        boxes(FourEntries(job.inputs[2].shape)[3]) {}
};

// Generate fills this by position, so the order of the members has to stay that of its
// initialiser: the three inputs, the output, then the pool.
struct Buffers {
  MappedMemory images;
  MappedMemory boxes;
  MappedMemory image_indices;  // of the boxes
  MappedMemory crops;
  MappedMemory pool;
};

// Describes the build that matches the placement of the operands. The text is only logged; Launch
// picks its program by name, so a change here doesn't change what runs.
std::string BuildCLFlags(const Buffers& buffers, bool takes_nearest) {
  // Gives an operand two options, one for its address space and one for its pointer type. The pool
  // gets only the first, as it has no element type.
  const auto add_operand = [](const char* name, const MappedMemory& memory, const char* element) {
    return AddressSpaceOption(name, memory.kind()) + UniPointerOption(name, memory.kind(), element);
  };
  return UnlessUntuned(
             " -cl-restrict-access -cl-hw-loop=4  -cl-opt-vp-ring-assign-limit=5"
             " -cl-gather-load-latency=11 -cl-sel-sched=src -cl-opt-sw-pipeline"
             " -lvlx_glsu_desc  -lvlx_ate_desc") +
         add_operand("SRC", buffers.images, "uchar") + add_operand("ROI", buffers.boxes, "uchar") +
         add_operand("BATCH", buffers.image_indices, "ushort") +
         add_operand("DST", buffers.crops, "uchar") +
         AddressSpaceOption("TMP_BUF", buffers.pool.kind()) +
         (takes_nearest ? " -DNEAREST" : " -DBINLINEAR") + " -DOUT_8";
}

}  // namespace

class CropAndResize : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] CropAndResize";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0&) {
    // The chain stops at the first check that fails, so the operand counts are tested before
    // anything that looks at a single operand. Boxes must have exactly two dimensions and image
    // indices exactly one, which Sizes relies on.
    return check.InputCount(3) && check.OutputCount(1) && check.InputRank(0, 4) &&
           check.InputRank(1, 2, 2) && check.InputRank(2, 1, 1) && check.OutputRank(0, 4) &&
           check.InputType(0, kBytes) && check.InputType(1, TypeSet(TensorDataType::Float32)) &&
           check.InputType(2, TypeSet(TensorDataType::Int32)) && check.OutputType(0, kBytes) &&
           check.InputDimensions(0) && check.OutputDimensions(0);
  }

 private:
  static constexpr KernelWords kWords{
      .created = "<name>::GenKernels::Create kernel with binary!",
      .no_program = "<name>::GenKernels::kernel Unsupported build combination! Run empty kernel!",
      .refused_buffer = {"<name>::GenKernels: setArg(<argument>) fail, err: "},
      .refused_launch = {"<name>::GenKernels: addNDR failed, err: "}};

  // Only the option text names the method, whichever registration it came through.
  void Prepare() override {
    // The member stays empty unless the option was read. Empty and 0 both mean bilinear, but
    // LogValues prints the method only when one was given.
    int method = 0;
    if (GetCustOpt(ParseCustomOptions(op_info), "method", method)) method_ = method;
  }

  void ProposeFusion() override { KeepOutOfL1(); }

  // The pool has a fixed size, so the shapes don't matter. Generate refuses to run when this
  // reservation is not in place.
  bool ReserveMemory(const std::vector<Shape_V2_0>&) override {
    return Reserve(memory_pool_, "Loacl_memory_pool", kMemoryPoolSize);
  }

  // The shape of the boxes, input 1, is the one that isn't needed: their number comes from the
  // image indices, and FillsCrops accepts boxes without dimensions.
  bool ReadsSize(bool of_input, size_t i) const override { return !of_input || i != 1; }

  bool Generate(const Tile& tile) override {
    const Sizes sizes(tile.job);
    // These tests come before anything is mapped or launched, because the kernel gets bare sizes
    // and has to be able to rely on them.
    if (!FillsCrops(tile, sizes) || !IsReserved(memory_pool_)) return false;
    const std::vector<TileTensorInfo_V2_0>& inputs = tile.job.inputs;
    const Buffers buffers{tile.Map(inputs[0]), tile.Map(inputs[1]), tile.Map(inputs[2]),
                          tile.Map(tile.job.outputs[0]), tile.Map(memory_pool_)};
    // Every value other than 0 selects the nearest pixel, a negative one included.
    const bool takes_nearest = method_.value_or(0) != 0;
    LogValues(tile, sizes);
    ZELK_LOG(INFO) << "str_cl_flags = " << BuildCLFlags(buffers, takes_nearest);
    // The program name joins the placement of images and crops with the sampling method. The first
    // five arguments are the buffers, named by position. The sizes are passed as 16-bit numbers,
    // and the one depth serves images and crops alike, which FillsCrops has made sure of.
    return tile.Launch({.program = {"crop_and_resize_u8_", PlaceWord(buffers.images, buffers.crops),
                                    takes_nearest ? "_nearest_bin" : "_bilinear_bin"},
                        .kernel = kKernel,
                        .arguments = {{"0", buffers.images.placed()},
                                      {"1", buffers.boxes.placed()},
                                      {"2", buffers.image_indices.placed()},
                                      {"3", buffers.crops.placed()},
                                      {"4", buffers.pool.placed()},
                                      {"m_memory_pool_size", kMemoryPoolSize},
                                      {"extra_value", kExtraValue},
                                      Argument::As<uint16_t>("height", sizes.image[1]),
                                      Argument::As<uint16_t>("width", sizes.image[2]),
                                      Argument::As<uint16_t>("crop_height", sizes.crop[1]),
                                      Argument::As<uint16_t>("crop_width", sizes.crop[2]),
                                      Argument::As<uint16_t>("depth", sizes.crop[3]),
                                      Argument::As<uint16_t>("roi_num", sizes.boxes),
                                      Argument::As<uint16_t>("batch_num", sizes.image[0])},
                        .work = OneWorkGroup(tile.device()),
                        .name = tile.JobName(kKernel),
                        .words = &kWords});
  }

  // Whether the kernel makes whole crops and stays inside of every operand.
  bool FillsCrops(const Tile& tile, const Sizes& sizes) const {
    const TileTensorInfo_V2_0 &images = tile.job.inputs[0], &boxes = tile.job.inputs[1];
    const TileTensorInfo_V2_0 &image_indices = tile.job.inputs[2], &crops = tile.job.outputs[0];
    if (!FitsFourDimensions(tile)) return false;
    // No pitch is among the kernel's arguments, so it can only step through operands whose rows
    // follow each other without gaps.
    for (const TileTensorInfo_V2_0* operand : {&images, &boxes, &image_indices, &crops}) {
      if (!IsDense(*operand)) return RefusePitch(tile, *operand);
    }
    // Each box yields one crop. With 4 boxes, an output for 3 crops is refused, while one for 5 is
    // accepted.
    if (sizes.crop[0] < sizes.boxes) {
      return tile.Refuse("the kernel writes past an output of ", crops.shape.DebugStr());
    }
    // A box takes four coordinates, so 5 boxes need at least 20 elements. Boxes of unknown shape
    // pass. The product is formed in 64 bits, since 4 times 2^30 boxes would wrap to 0 in 32.
    if (!boxes.shape.dims.empty() && ElementCount(boxes.shape) < uint64_t{4} * sizes.boxes) {
      return tile.Refuse("the kernel reads past boxes of ", boxes.shape.DebugStr());
    }
    if (sizes.image[3] != sizes.crop[3]) {
      return tile.Refuse("crops of ", crops.shape.DebugStr(), " and images of ",
                         images.shape.DebugStr(), " differ in depth");
    }
    const Tensor_V2_0& whole = op_info.outputs[0];
    // The kernel scales a box to the crop height and width it is given, so a tile with only part
    // of a crop would get the whole box squeezed into it. If the output is 32 high, a tile of 16
    // is refused. An unknown size counts as 0 and passes.
    for (const size_t d : {1, 2}) {
      if (sizes.crop[d] >= KnownSize(whole, d).value_or(0)) continue;
      return tile.Refuse("the kernel squeezes crops of ", whole.shape.DebugStr(), " into ",
                         crops.shape.DebugStr());
    }
    return true;
  }

  void LogValues(const Tile& tile, const Sizes& sizes) const {
    tile.LogWorkItems();
    // The scale and zero point of the boxes appear only here and are not passed to the kernel. The
    // cast keeps the low 16 bits, so a zero point of -1 would be logged as 65535.
    tile.log({{"scale_delta = ", FirstScale(op_info.inputs[1])},
              {"zero_delta =", static_cast<uint16_t>(FirstZeroPoint(op_info.inputs[1]))},
              {"extra_value = ", kExtraValue},
              {"height = ", sizes.image[1]},
              {"width =", sizes.image[2]},
              {"crop_height =", sizes.crop[1]},
              {"crop_width =", sizes.crop[2]},
              {"depth =", sizes.crop[3]},
              {"roi_num =", sizes.boxes},
              {"batch_num =", sizes.image[0]}});
    if (method_) tile.log("<name>::GenKernels:CustomOption:: ", {{"method=", *method_}});
  }

  std::optional<int> method_;  // of sampling: bilinear for 0 or none, otherwise the nearest pixel
  uint64_t memory_pool_ = kNoMemoryHandle;
};

// The operator can be reached by its own opcode or by a custom name. Both lead to the same class,
// and Prepare reads the method the same way for both.
static const ZelkOpRegistry<CropAndResize> registry(OwnOperator::CROP_AND_RESIZE);
static const ZelkOpRegistry<CropAndResize> custom_registry("CropAndResize");

}  // namespace brivon::zelk::ops
