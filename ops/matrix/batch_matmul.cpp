// The product of two batches of 8-bit matrices. One launch works on what fits the on-chip memory,
// so a tile is cut once more: pieces are copied in, multiplied and copied out, in turns over two
// sets of buffers, so that copies run beside the launches.
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <string>

#include "engines/halide_common.h"
#include "framework/description.h"
#include "framework/quantisation.h"
#include "framework/record_extents.h"
#include "framework/registration.h"
#include "ops/matrix/batch_matmul_launches.h"

namespace brivon::zelk::ops {
namespace {

// Multiplies batches of Int8 matrices, tile by tile, within buffers of on-chip memory planned
// beforehand. Prepare derives the layout, the quantisation and the tables that rearrange bytes;
// ReserveMemory plans the pieces and requests their buffers; Generate checks a tile against that
// plan and hands everything to MatMulTile. The three share the fields at the end of the class, so
// they have to run in that order. Extents are expressed as a product of m x k by k x n, and the
// layout translates between these and the operands as stored, transposed or not.
constexpr TypeSet kTypes(TensorDataType::Int8);

// The kernel rearranges its operands in blocks of 8 x 8 bytes. A table says which byte of a block
// comes next.
using SelectTable = std::array<uint8_t, 64>;

// Entry i is given by its half of the table and its place there: i = 37 becomes half 1, j = 5. A
// rule must return 0 to 63, the place of a byte in a block stored row by row.
template <class Rule>
constexpr SelectTable MakeTable(Rule rule) {
  SelectTable table{};
  for (int i = 0; i < 64; ++i) table[i] = static_cast<uint8_t>(rule(i / 32, i % 32));
  return table;
}
// Reads the block column by column: 0, 8, 16 up to 56, then 1, 9 and so on. The second half starts
// at 4, the fifth column.
constexpr SelectTable kTransposed =
    MakeTable([](int half, int j) { return j % 8 * 8 + half * 4 + j / 8; });
// Takes four rows at a time and interleaves them: 0, 8, 16, 24, then 1, 9, 17, 25. The second half
// does the same from byte 32, the fifth row.
constexpr SelectTable kRowsOfY =
    MakeTable([](int half, int j) { return half * 32 + j % 4 * 8 + j / 4; });
// Gives the order of kRowsOfY for a y that is stored transposed, by swapping row and column: 0, 1,
// 2, 3, then 8, 9, 10, 11. The second half starts at 4.
constexpr SelectTable kRowsOfTransposedY =
    MakeTable([](int half, int j) { return j / 4 * 8 + half * 4 + j % 4; });

// The options are dereferenced unchecked, so IsSupported has to find them present before it calls
// this.
MatMulLayout LayoutOf(const ZelkOpInfo_V2_0& info) {
  const auto& options = *OptionsOf<BatchMatMulOptions>(info);
  return {options.mAdj_x, options.mAdj_y};
}

// Nothing for operands that make no product, or whose size isn't known.
std::optional<MatMulExtents> ProductOf(const RecordExtents& x, const RecordExtents& y,
                                       const MatMulLayout& layout) {
  const auto has_size = [](const RecordExtents& operand) {
    return std::all_of(operand.begin(), operand.end(), [](uint32_t dimension) {
      return dimension >= 1 && dimension <= SupportCheck::kLargestDimension;
    });
  };
  // The product is turned back into a shape for y, which shows whether the operands agree: x of 2
  // x 3 and y of 4 x 5, neither transposed, differ in the shared dimension and give nothing. A
  // dimension of zero, or one above the largest supported, gives nothing either.
  const MatMulExtents product = layout.Product(x, y);
  if (!has_size(x) || !has_size(y) || layout.Y(product) != y) return std::nullopt;
  return product;
}

// Compares entry by entry: a shape of {1, 1, 6, 10} fits a pitch of {1, 1, 8, 10} but not {1, 1,
// 4, 10}.
bool HasRoom(const MatrixOperand& operand) {
  const RecordExtents &shape = operand.extents.shape, &pitch = operand.extents.pitch;
  return std::equal(shape.begin(), shape.end(), pitch.begin(), std::less_equal());
}

// An empty list of scales fails too, as does a per-channel tensor that happens to have one scale.
bool HasOneScale(const Tensor_V2_0& tensor) {
  return !tensor.quant_params.per_channel_quant && tensor.quant_params.scale.size() == 1;
}

// From the scale of a product of stored values to that of the output.
double RealMultiplier(const ZelkOpInfo_V2_0& info) {
  // Scales of 0.5 and 0.25 with an output scale of 0.125 give 1.0. The first factor is widened so
  // that the whole calculation is done in double.
  return double{FirstScale(info.inputs[0])} * FirstScale(info.inputs[1]) /
         FirstScale(info.outputs[0]);
}

// Whether the kernel can be told how the operands are quantised. It takes the inputs' zero points
// as bytes and a shift of 8 bits.
bool FitsArguments(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
  // The order matters: the output's scale must be known not to be zero before RealMultiplier
  // divides by it. The bound of 2^127 serves the shift, which Prepare stores negated in an int8_t:
  // below it the exponent is at most 127, or 128 if the mantissa rounds up, and -128 still fits.
  return check.Require(HasOneScale(info.inputs[0]) && HasOneScale(info.inputs[1]) &&
                           HasOneScale(info.outputs[0]),
                       "Not support per channel quant") &&
         check.Within("Input 0 zero point", FirstZeroPoint(info.inputs[0]), INT8_MIN, UINT8_MAX) &&
         check.Within("Input 1 zero point", FirstZeroPoint(info.inputs[1]), INT8_MIN, UINT8_MAX) &&
         check.OutputZeroPointFits<int16_t>(0) && check.OutputScaleIsNotZero(0) &&
         check.Require(std::abs(RealMultiplier(info)) < 0x1p127,
                       "Output 0 scale is too small for those of the inputs");
}

}  // namespace

class BatchMatMul : public Operator {
 public:
  using Operator::Operator;
  static constexpr char kName[] = "[VLX NN] BatchMatMul";

  static bool IsSupported(SupportCheck& check, const ZelkOpInfo_V2_0& info) {
    // The rank of input 1 isn't tested here, but it follows from the comparison with input 0
    // below, which must therefore stay ahead of the use of four entries.
    if (!(check.InputCount(2) && check.OutputCount(1) && check.InputRank(0, 2, 4) &&
          check.OutputRank(0, 2, 4) && check.InputType(0, kTypes) && check.InputType(1, kTypes) &&
          check.OutputType(0, kTypes) && check.InputDimensions(0) && check.InputDimensions(1) &&
          check.OutputDimensions(0))) {
      return false;
    }
    const Shape_V2_0 &x_shape = info.inputs[0].shape, &y_shape = info.inputs[1].shape;
    const Shape_V2_0& output_shape = info.outputs[0].shape;
    if (!(check.Require(x_shape.dims.size() == y_shape.dims.size(),
                        "Input 0 rank is not equal to Input 1 rank") &&
          check.Require(x_shape.dims.size() == output_shape.dims.size(),
                        "Input 0 rank is not equal to Output rank") &&
          check.RequireQuietly(OptionsOf<BatchMatMulOptions>(info) != nullptr, kName,
                               "::IsSupported: BatchMatMul option does not exist."))) {
      return false;
    }
    const MatMulLayout layout = LayoutOf(info);
    // Brings ranks 2 to 4 to one form, with the batch in entries 0 and 1 and the matrix in 2 and
    // 3, so the rules below need no cases by rank.
    const RecordExtents x = FourEntries(x_shape), y = FourEntries(y_shape),
                        output = FourEntries(output_shape);
    const MatMulExtents product = layout.Product(x, y);
    // Batches must be equal, with no broadcasting: 1 against 4 is refused. Product and its
    // inverses then prove the shared dimension and the output's shape for either transposition.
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

 private:
  void Prepare() override {
    layout_ = LayoutOf(op_info);
    // Narrowing loses nothing, since FitsArguments has limited the zero points to what an int16_t
    // holds.
    const auto zero_point = [](const Tensor_V2_0& tensor) {
      return static_cast<int16_t>(FirstZeroPoint(tensor));
    };
    quantisation_ = {.zero_point_x = zero_point(op_info.inputs[0]),
                     .zero_point_y = zero_point(op_info.inputs[1]),
                     .zero_point_output = zero_point(op_info.outputs[0])};
    int exponent = 0;
    HalideCommon::QuantizeMultiplier(RealMultiplier(op_info), &quantisation_.multiplier, &exponent);
    // The exponent is a power of two to multiply by, the shift one to divide by. A multiplier of
    // 0.25 is 0.5 x 2^-1, so exponent -1 becomes a right shift by 1; a multiplier of 3 is 0.75 x
    // 2^2 and gives -2, a shift to the left.
    quantisation_.right_shift = static_cast<int8_t>(-exponent);
    const RecordExtents x = FourEntries(op_info.inputs[0].shape);
    log({{"real_multiplier = ", RealMultiplier(op_info)},
         {"exponent = ", exponent},
         {"outputShift = ", quantisation_.right_shift},
         {"inElementSize = ", 1},
         {"outElementSize = ", 1},
         {"batch = ", x[0] * x[1]}});
    // The tables are constants of static lifetime, so their addresses stay valid after this
    // returns. Their names are those of the buffers that ReserveMemory requests. Transposing y
    // changes which table is used; transposing x does not.
    if (AddConstant("SelectTableX", &kTransposed, sizeof(SelectTable)) &&
        AddConstant("SelectTableY", layout_.adj_y ? &kRowsOfTransposedY : &kRowsOfY,
                    sizeof(SelectTable))) {
      log({{"Add ConstTensor 1 with size ", sizeof(SelectTable)},
           {"Add ConstTensor 2 with size ", sizeof(SelectTable)}});
    }
  }

  bool ReserveMemory(const std::vector<Shape_V2_0>& inputs) override {
    // Cleared first, so that a request that fails on its shapes leaves no plan or handles from an
    // earlier one. Generate recognises the empty plan by its lack of buffer sets.
    plan_ = {};
    buffers_ = {};
    std::optional<MatMulExtents> product;
    // Fewer than two shapes leave the product empty, which is refused below just like shapes that
    // don't match.
    if (inputs.size() >= 2) {
      product = ProductOf(FourEntries(inputs[0]), FourEntries(inputs[1]), layout_);
    }
    if (!product) {
      ZELK_LOG(ERROR) << kName << "::RequestInternalMemory: the inputs make no product";
      return false;
    }
    plan_ = PlanMatMul(*product, layout_.adj_x);
    LogPlan();

    // Records the size next to the handle, so that whoever uses the buffers later knows both.
    // Buffers go to kL1BufferMemory unless the caller says otherwise, as the outputs do.
    const auto reserve = [this](RequestedBuffer& buffer, const std::string& name, int64_t size,
                                MemoryType type = kL1BufferMemory) {
      buffer.size = static_cast<uint64_t>(size);
      return Reserve(buffer.handle, name, buffer.size, type);
    };
    // Each set holds what one turn needs: the pieces as copied in, their rearranged forms and the
    // output. The adjusted y is as large as y itself, while the adjusted x has a size of its own.
    // The first failure ends the request.
    for (uint32_t i = 0; i < plan_.buffer_sets; ++i) {
      const std::string number = std::to_string(i);
      auto& set = buffers_.sets[i];
      if (!reserve(set.x, "SrcX_" + number, plan_.x) ||
          !reserve(set.x_adjusted, "SrcX_adj" + number, plan_.x_adjusted) ||
          !reserve(set.y, "SrcY_" + number, plan_.y) ||
          !reserve(set.y_adjusted, "SrcY_adj" + number, plan_.y) ||
          !reserve(set.output, "Dst_" + number, plan_.output, kL1Memory)) {
        return false;
      }
    }
    // These exist once and are shared by the sets, so their contents don't belong to one turn's
    // buffers.
    return reserve(buffers_.accumulator, "accTmp", plan_.accumulator) &&
           reserve(buffers_.fixup_x, "fixupTmpX", plan_.fixup_x) &&
           reserve(buffers_.fixup_y, "fixupTmpY", plan_.fixup_y) &&
           reserve(buffers_.table_x, "SelectTableX", sizeof(SelectTable)) &&
           reserve(buffers_.table_y, "SelectTableY", sizeof(SelectTable));
  }

  void LogPlan() const {
    constexpr char kStart[] = "<opname>::<method>: ";
    const MatMulExtents &whole = plan_.whole, &block = plan_.block, &piece = plan_.piece;
    // The layout turns m, k and n back into rows and columns as stored: with m = 6 and k = 10, a
    // transposed x is logged as 10 x 6.
    log(kStart, {{"r_x_align = ", layout_.X(whole)[2]},
                 {"c_x_align = ", layout_.X(whole)[3]},
                 {"r_y_align = ", layout_.Y(whole)[2]},
                 {"c_y_align = ", layout_.Y(whole)[3]},
                 {"r_o_align = ", whole.m},
                 {"c_o_align = ", whole.n},
                 {"basicTileSizeX = ", block.m * block.k},
                 {"basicTileSizeY = ", block.k * block.n}});
    log({plan_.note});
    if (plan_.multiple > 0) log(kStart, {{"multiple = ", plan_.multiple}});
    log(kStart, {{"tile_r_x = ", layout_.X(piece)[2]},
                 {"tile_c_x = ", layout_.X(piece)[3]},
                 {"tile_r_y = ", layout_.Y(piece)[2]},
                 {"tile_c_y = ", layout_.Y(piece)[3]},
                 {"tile_r_o = ", piece.m},
                 {"tile_c_o = ", piece.n}});
  }

  bool Generate(const Tile& tile) override {
    const auto &inputs = tile.job.inputs, &outputs = tile.job.outputs;
    tile.log("", {"BatchMatMul::GenKernels!"});
    tile.log("<name>::tilejob.", {{"inputs[0].shape = ", inputs[0].shape},
                                  {"inputs[0].offset = ", inputs[0].offset},
                                  {"inputs[1].shape = ", inputs[1].shape},
                                  {"inputs[1].offset = ", inputs[1].offset},
                                  {"outputs[0].shape = ", outputs[0].shape},
                                  {"outputs[0].offset = ", outputs[0].offset}});
    const MatMulOperands operands(tile);
    // Comes before the extents are used, so that a missing operand is reported as such and not as
    // a mismatch of shapes.
    if (!operands.HaveMemory()) return tile.Refuse("an operand has no memory");
    // The tile's own extents are checked again, since IsSupported saw those of the whole op, where
    // a dimension may have been unknown.
    const auto product = ProductOf(operands.x.extents.shape, operands.y.extents.shape, layout_);
    if (!product || layout_.Output(*product) != operands.output.extents.shape) {
      return tile.Refuse("the operands make no product");
    }
    if (plan_.buffer_sets == 0) return tile.Refuse("no internal memory was requested");
    // A sum with more terms than a piece holds is built up over several pieces, and its partial
    // results need the accumulator. With pieces of k = 64, a tile of k = 100 takes two, so a plan
    // made without an accumulator can't serve it.
    if (product->k > plan_.piece.k && plan_.accumulator == 0) {
      return tile.Refuse("the tile is larger than its internal memory was planned for");
    }
    const MatMulExtents whole =
        layout_.Product(FourEntries(op_info.inputs[0].shape), FourEntries(op_info.inputs[1].shape));
    // A tile must hold every term of its sums, because nothing here adds up the results of
    // different tiles: if the op has k = 96, a tile of k = 48 is refused. When the op's k is
    // dynamic there is nothing to compare with.
    if (product->k != whole.k && whole.k != kDynamicDimension) {
      return tile.Refuse("a sum has ", whole.k, " terms, not ", product->k);
    }
    // A pitch below the shape would make neighbouring rows overlap in memory.
    if (!HasRoom(operands.x) || !HasRoom(operands.y) || !HasRoom(operands.output)) {
      return tile.Refuse("the pitch of an operand is smaller than its shape");
    }

    const MatMulMemory memory(tile, buffers_);
    tile.log("<name>::", {{"flag:", [&] { return memory.BuildCLFlags(layout_.adj_x); }}});
    return MatMulTile{tile, operands, *product, plan_, layout_, quantisation_, memory}.Multiply();
  }

  // Set by Prepare and read by the methods after it; ReserveMemory needs it to form the product.
  MatMulLayout layout_;
  MatMulQuantisation quantisation_;
  // Made by ReserveMemory, together with the buffers, from the shapes it is given. Generate must
  // find the two in step, as the plan's sizes are those the buffers were requested with.
  MatMulPlan plan_;
  MatMulBuffers<RequestedBuffer> buffers_;
};

static const ZelkOpRegistry<BatchMatMul> registry(BuiltinOperator::BATCH_MATMUL);

}  // namespace brivon::zelk::ops
