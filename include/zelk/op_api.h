// The first-version interface: a host that shares the library's C++ records lists the operators,
// asks what they support and creates them.
//
// What holds for the tiles that a host generates, whichever interface it uses:
//
// - GetFusionInfo comes before GetTileInfo, or ArgMax and ArgMin may name another type of tiles. It
//   tells where operands belong. Other placements may lack a device program: then an empty kernel
//   is launched, which computes nothing, and GenKernels answers true. An ERROR line names the
//   missing program, the first time that an operator asks for it.
// - Cut by input tiles, in multiples of the basic tile of GetTileInfo: smaller ones may be computed
//   from a part of what they need. Operators that compute each element from those at its place take
//   any tile, if inputs of the output's shape are cut like it: cut further where the basic one
//   doesn't fit L1, as often with ADD, since the larger memories may lack a program. An operator
//   that lists no basic tile is best left whole; DetectionPostprocess, LSTM, Slice4D and
//   StridedSlice must be. The data of a Gather stays whole along the gathered axis, even where its
//   basic tile doesn't. Ask each operator once: further calls may list the basic tiles and the
//   padding again.
// - Take the output tiles that GetOutputShapeOffset names. These operators only know the output of
//   whole tensors there, so work out the output tile of a part: Concatenation, CropAndResize (from
//   whole images), Reshape, Split, Gather along axis 0, GatherElement (it is that of the indices;
//   the data's begins with the same row and has whole ones), TopK of Float16 (the rows of the
//   input's) and BatchMatMul, where X's and Y's tiles have all of K and the output's has the rows
//   of the one and the columns of the other, each as transposed.
// - For tiles of the pools windows count, not the basic tile: they begin where a window does, at a
//   multiple of the stride less the padding, and overlap as windows do. Shape and offsets leave the
//   padding out. The memory of a MaxPool2D tile includes it, filled with TileInfo's constant: its
//   pitch is what GetInputShapePreferPitch answers for the padded shape. That of an AveragePool2D
//   tile doesn't, whatever TileInfo says: the operand's `padding` is enough.
// - GetInputShapeOffset, for hosts that cut by output tiles, only knows operators that compute each
//   element from those at its place, with inputs that have the output's shape or broadcast to it.
// - Every job tells which tile it is (vec_tile_id, vec_tile_cnt), and every operand its position in
//   the whole tensor (src_offset): Reduce, ReduceMath, PRelu, Quantize, Dequantize and operators
//   whose inputs broadcast compute by them. AveragePool2D adds the tile's offset itself: its
//   src_offset is the position at which the tile's memory begins, 0 if that holds the whole tensor.
// - Tiles of DetectionPostprocess, LSTM, Reshape, Slice4D and StridedSlice may leave out the shape
//   of an operand that is a whole tensor.
// - The tiles of an operator with internal memory share it. Let each wait for the one before.
// - Generate the tiles of InstanceNorm once each, in the order of their channels: it finds their
//   gamma and beta by counting.
// - Constants that an operator adds for itself follow the described inputs in every tile. They need
//   a memory handle and nothing else.
// - These operators take every operand from the start of its memory, whatever the tile's offset
//   says, so give each of their tiles memory of its own: Activation, BatchMatMul, Concatenation,
//   CropAndResize, DepthToSpace, Fill, LogSoftmax, LSTM, MaxPool2D, PRelu, Reduce, ReduceMath,
//   Reshape, Slice4D, SoftMax, SpaceToDepth, Split and StridedSlice. Tiles of Pow and
//   SquaredDifference need the same, and those of Quantize and Dequantize with a scale for each
//   channel, since their kernels misplace an offset. ArgMax, ArgMin, CEIL, ROUND and NnLog refuse
//   one.
// - Activation, Fill, LogSoftmax and SoftMax take each tile as if its memory had no gaps. Of the
//   others not every kernel reaches across a gap: where one can't, the tile is refused, and ROUND
//   and NnLog end the process.
// - InstanceNorm computes the rows of a tile's memory from their first channel to their end. Give
//   each tile of some channels memory of its own, with rows of one length for input and output.
// - DetectionPostprocess writes the four values of each box right behind those of the one before,
//   also where its output has room for more. It clears the memory of boxes, classes and scores from
//   the start, so keep nothing else there.
//
// One thread at a time uses an operator. Threads with operators of their own may run at once, and
// so may support queries. Set environment variables before these threads start, since the library
// asks for some at every call, and join them before the process ends.
#pragma once

#include <string>
#include <tuple>
#include <vector>

#include "zelk/op_base.h"

extern "C" {

// Takes the delegate and replaces the operator only when one is created. The description may leave
// opcode and name out. The operator copies it, and its custom-option text. It reads constant data
// in every Initialize, or in the first call without one, and not later. The option object has to
// outlive it and serves no other: its lists are freed with the operator.
void CreateZelkOp(int32_t opcode, const std::string& custom_opname,
                  const brivon::zelk::ops::ZelkOpInfo_V2_0& info,
                  brivon::zelk::ops::MemDelegateHandle* delegate,
                  brivon::zelk::ops::OperatorHandle* op,
                  const brivon::zelk::ops::OperatorAllocator& allocator);

// Appends opcode, custom name and version of every registration.
void GetZelkOpList(std::vector<std::tuple<int, std::string, std::string>>* list);

// A fused activation is a question of its own: ADD, SUB, MUL, DIV and L2_NORMALIZATION are
// supported with one, but don't compute it. Where IsActivationSupported answers false, give the
// activation an operator of its own. It answers false for NONE, too.
//
// IsDynamicShapeSupported goes by the operator alone. IsSupportedOp refuses LOG and ROUND while any
// size of an original_shape is open, GATHER and GATHER_ELEMENTS while one of the data's is. It may
// refuse without a reason, and leaves the old one when no operator has the opcode or custom name.
bool IsSupportedOp(const brivon::zelk::ops::ZelkOpInfo_V2_0& info, std::string& reason);
bool IsActivationSupported(const brivon::zelk::ops::ZelkOpInfo_V2_0& info,
                           brivon::zelk::ops::ActivationFunctionType activation);
bool IsDynamicShapeSupported(const brivon::zelk::ops::ZelkOpInfo_V2_0& info);

}  // extern "C"
