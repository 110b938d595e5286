/*
 * Checks and launches the kernels that move data between channels and square blocks of pixels, in
 * either direction. A derived operator passes its block size to IsSupported, stores it as one of
 * the two sides in the base class, and later picks a kernel and a variant for each tile.
 * LaunchVariant compares the tile with the output that those sides lead to and refuses gaps
 * between elements. It then maps both operands and names a program after the element type, the
 * memories and the variant.
 */
#include "ops/rearrangement/depth_space.h"

#include <algorithm>
#include <limits>
#include <string>
#include <string_view>

#include "framework/option_text.h"
#include "framework/tile_rules.h"
#include "framework/tile_storage.h"

namespace brivon::zelk::ops {
namespace {

constexpr KernelWords kWords{
    .created = "<name>::GenKernels::Create kernel with binary!",
    .chosen = "<name>::GetKernelWithBinary: <variant>",
    .refused_argument = {"<name>::GenKernels: setArg(<argument>) fail, err: "},
    .refused_launch = {"<name>::GenKernels: addNDR failed, err: "}};

struct ElementKind {
  TensorDataType type;
  const char* program_word;
  const char* options;
  const char* pointer;
};
// The rows must cover the types that IsSupported lets through, because LaunchVariant uses the row
// it finds without asking whether there was one. Data is moved and not computed with, so the float
// types get integer pointers of their own width.
constexpr ElementKind kKinds[] = {
    {TensorDataType::UInt8, "u8", " -DQuant", "uchar"},
    {TensorDataType::Int8, "s8", " -DSIGNED -DQuant", "char"},
    {TensorDataType::Float16, "fp16", " -DFP16", "ushort"},
    {TensorDataType::Float32, "fp32", " -DFP32", "uint"},
};

std::string BuildCLFlags(const ElementKind& kind, std::string_view variant,
                         const MappedMemory& input, const MappedMemory& output) {
  std::string options = kind.options + UnlessUntuned(kTuningOptions);
  options += variant == "general" ? " -DGeneralCase" : " -DUINT_VERSION";
  if (variant == "uint_mod") options += " -DMOD_64_NOT_0";
  // The other variants move four bytes at a time, so their pointers are to uint whatever the
  // element type is.
  const std::string pointer = variant == "general" ? kind.pointer : "uint";
  const auto add_space = [&](const std::string& operand, const MappedMemory& memory) {
    options += AddressSpaceOption(operand, memory.kind()) +
               UniPointerOption(operand, memory.kind(), pointer);
  };
  add_space("SRC", input);
  add_space("DST", output);
  return options;
}

}  // namespace

bool DepthSpaceOperator::IsSupported(SupportCheck& check, const char* name, int32_t block_size) {
  // The general rules come first, as the later ones read the type of input 0. A block size of 0,
  // which stands for missing options, fails the second test. Quantisation is compared for the 8
  // bit types alone, and the largest block side is 65535.
  return KeepsElements(check, name, kBytesAndFloats, 4) &&
         check.RequireQuietly(block_size >= 1, name, "::IsSupported: Block size ", block_size,
                              "< 1") &&
         (!kQuantised8Bit.Has(check.info().inputs[0].type) || check.SameQuantisation(0, 0)) &&
         check.Within("Block size", block_size, 1, std::numeric_limits<uint16_t>::max());
}

bool DepthSpaceOperator::LaunchVariant(const Tile& tile, const char* kernel,
                                       const char* variant) const {
  const TileTensorInfo_V2_0 &input = tile.job.inputs[0], &output = tile.job.outputs[0];
  if (!FitsFourDimensions(tile)) return false;
  const RecordExtents from = FourEntries(input.shape);
  const RecordExtents to = FourEntries(output.shape);
  // An input tile that cuts a block has no output, and an empty optional differs from any extents,
  // so this one comparison refuses both cases. With a block of 2 on the output side, 1x4x4x16 has
  // to become 1x8x8x4.
  if (OutputOf(input) != to) return RefuseOutput(tile);
  // The kernel's arguments hold extents but no pitches, so it could not step over gaps in either
  // operand.
  if (!IsDense(input)) return RefusePitch(tile, input);
  if (!IsDense(output)) return RefusePitch(tile, output);

  tile.LogWorkItems();
  tile.log({{"nBatch = ", from[0]},
            {"input_Height =", from[1]},
            {"input_Width =", from[2]},
            {"input_Channel =", from[3]},
            {"output_Height =", to[1]},
            {"output_Width =", to[2]},
            {"output_Channel =", to[3]},
            {"m_Block_Size =", block_size()}});
  const MappedMemory source = tile.Map(input), destination = tile.Map(output);
  const ElementKind& kind =
      *std::find_if(std::begin(kKinds), std::end(kKinds),
                    [&](const ElementKind& known) { return known.type == op_info.inputs[0].type; });
  tile.log("",
           {{"str_cl_flags = ", [&] { return BuildCLFlags(kind, variant, source, destination); }}});
  // For bytes in the "uint" variant the name begins with the kernel and "_u8_", goes on with the
  // route, and ends in "_uint_bin". The batch is passed once, since input and output share it.
  return tile.Launch({.program = {kernel, "_", kind.program_word, "_",
                                  RouteWord(source, destination), "_", variant, "_bin"},
                      .kernel = kernel,
                      .arguments = {{"0", source.placed()},
                                    {"1", destination.placed()},
                                    {"2", from[0]},
                                    {"3", from[1]},
                                    {"4", from[2]},
                                    {"5", from[3]},
                                    {"6", to[1]},
                                    {"7", to[2]},
                                    {"8", to[3]},
                                    {"9", block_size()}},
                      .work = OneWorkGroup(tile.device()),
                      .name = kernel + tile.JobName(""),
                      .words = &kWords,
                      .variant = RouteText(source, destination)});
}

}  // namespace brivon::zelk::ops
