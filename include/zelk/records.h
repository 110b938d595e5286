// The records that a host and the operators exchange.
//
// Most records have two versions. A second-version record derives from its first-version twin and
// redeclares most fields whose type moved on: operators read the second-version ones.
// No record owns the option object, the custom-option text, constant data or tiled-layer objects.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <utility>
#include <vector>

#include "zelk/cl_bindings.h"

namespace brivon::zelk::ops {

struct BuiltinOptionsBase;

enum class TensorDataType : int32_t {
  Invalid = 0,
  Bool = 1,
  Int8 = 2,
  Int16 = 3,
  Int32 = 4,
  Int64 = 5,
  UInt8 = 6,
  UInt16 = 7,
  UInt32 = 8,
  UInt64 = 9,
  Float16 = 10,
  Float32 = 11,
  Double = 12,
  Bfloat16 = 13,
};

// The kind of a device memory.
using MemoryType = uint32_t;
inline constexpr MemoryType kNoMemory = 0;
inline constexpr MemoryType kL1Memory = 1;    // on-chip, address space __fast_global
inline constexpr MemoryType kL2Memory = 2;    // larger, address space __global
inline constexpr MemoryType kDramMemory = 3;  // the same
// What operators also ask for. The memory that a host grants is of one of the kinds above.
inline constexpr MemoryType kL1BufferMemory = 4;  // L1, too
inline constexpr MemoryType kAnyMemory = 5;  // L1 for all such requests of an operator, or for none

using MemoryMode = uint32_t;

inline constexpr uint32_t kDynamicDimension = 0xFFFFFFFF;
inline constexpr int32_t kConstantLifetime = 3;
inline constexpr int32_t kCustomOpcode = 32;

// How an operator may run together with its neighbours. Hosts know two more kinds, 100 and 101,
// that no operator proposes.
enum FusionType : int32_t {
  kNoFusion = 0,
  kTileFusion = 1,    // on the same tiles
  kWindowFusion = 2,  // on tiles that grow by the filter
  kReshapeFusion = 3,
};

// What a host has to heed when it cuts an operator's tensors into tiles.
enum TileType : int32_t {
  kPlainTiles = 0,
  kBasicTiles = 1,   // the basic tile shapes
  kWindowTiles = 2,  // these and the filter configuration
};

enum DataFormat : int32_t {
  kAnyFormat = 0,
  kChannelsLast = 1,
  kChannelsFirst = 2,
};

using BatchEvents = std::vector<cl::BatchEventVLX>;

// An object of the host; its address travels in buffers and both values are written back into it.
class TiledLayerInfoBase {
 public:
  virtual ~TiledLayerInfoBase() = default;
  int32_t value0 = 0;
  int32_t value1 = 0;
};

// The device view of a memory handle. Whoever gets one from the host releases both non-null
// buffers. They may be the same buffer, with a reference for each.
struct MemoryObject {
  MemoryType memory_type = kNoMemory;
  // In bytes. Only three operators need it, others take 0: RESHAPE copies the smaller size of input
  // and output, DETECTION_POSTPROCESS clears its outputs, and GATHER tells its kernel how large its
  // internal memory is.
  uint64_t mem_size = 0;
  uint64_t reserved = 0;        // how many bytes DETECTION_POSTPROCESS clears; 0 for all
  cl_mem global_mem = nullptr;  // valid for every kind but kNoMemory
  cl_mem fast_mem = nullptr;    // valid for kL1Memory
};

namespace V1_0 {

struct Shape_V1_0 {
  std::vector<uint32_t> dims;  // outermost first

  void NormalizeTo4D();          // pads on the left with 1, keeps the first four of a longer shape
  std::string DebugStr() const;  // "1x8x8x16"
};

struct Offset_V1_0 {
  std::vector<uint32_t> offsets;  // in elements, outermost first

  void NormalizeTo4D();  // pads on the left with 0, keeps the first four of a longer offset
};

struct PadInfo_V1_0 {
  std::vector<std::pair<int32_t, int32_t>> pad_size;  // before, after
  int32_t mode = 0;
  int32_t constant = 0;
};

struct FilterOpConfig_V1_0 {
  int32_t stride_w = 1;
  int32_t stride_h = 1;
  int32_t filter_w = 1;
  int32_t filter_h = 1;
};

// Bytes need a scale in most operators, and a missing zero point is 0. Other tensors need neither.
// But CONCATENATION, GREATER, LESS and MUL want both for every input and output, whatever its type:
// 1 and 0 where nothing is quantised. LSTM wants a scale for every input. Where input and output
// have to be quantised alike, as in RELU or RESHAPE, both have a zero point or neither.
//
// Only QUANTIZE and DEQUANTIZE know a scale for each channel, along the last dimension: others
// refuse it or take the first for all. These two want a scale for 16 bits, too, and a zero point
// beside a single scale.
//
// Some outputs are quantised like the data, whatever they say: those of CROP_AND_RESIZE, SLICE and
// STRIDED_SLICE. Those of LSTM are like the previous state and output. L2_NORMALIZATION doesn't
// read the output's zero point.
struct QuantParams_V1_0 {
  bool per_channel_quant = false;
  std::vector<float> scale;
  std::vector<int32_t> zero_point;
};

struct Tensor_V1_0 {
  Shape_V1_0 shape;
  TensorDataType type = TensorDataType::Invalid;
  int32_t lifetime = 0;
  QuantParams_V1_0 quant_params;
  const void* data = nullptr;  // constant data, when lifetime is kConstantLifetime
  uint64_t data_size = 0;
};

struct ZelkOpInfo_V1_0 {
  int32_t opcode = -1;
  std::string custom_opname;
  std::vector<Tensor_V1_0> inputs;
  std::vector<Tensor_V1_0> outputs;
  BuiltinOptionsBase* option = nullptr;
  const char* custom_option = nullptr;  // JSON text ended by a NUL; builtin_options.h has the keys
  uint32_t custom_option_size = 0;      // only ever tested for zero
  uint64_t reserved_u64 = 0;

  // Frees the vectors inside the option object, once for all copies of this description.
  void Clear() const;
};

struct FusionInfo_V1_0 {
  int32_t type = kNoFusion;  // FusionType
  ZelkOpInfo_V1_0 op_info;
  bool io_to_l1 = true;     // whether tiles belong in L1, or else in larger memory
  bool const_to_l1 = true;  // the same for constants, but only where io_to_l1 is true, too
};

struct TileInfo_V1_0 {
  int32_t type = kPlainTiles;        // TileType
  int32_t data_format = kAnyFormat;  // DataFormat
  FilterOpConfig_V1_0 filter_cfg;
  int32_t tile_axis = -1;  // a hint where to cut, or -1
  // For each input but the axis of ARG_MAX and ARG_MIN, or for none. Tiles are multiples of it, but
  // for the pools windows count, as op_api.h says.
  std::vector<Shape_V1_0> basic_tile_shape;
  bool need_bepad = false;  // whether the host pads the tensor's edges as follows
  PadInfo_V1_0 padinfo;
  uint16_t io_shift = 256;
  bool fixed_tile = false;
  std::vector<Shape_V1_0> basic_tile_shape_backward;
  uint8_t uni_tiling_status = 0;
};

struct TileTensorInfo_V1_0 {
  uint64_t memhdl = 0;
  Shape_V1_0 shape;      // the tile's extent
  Shape_V1_0 pitch;      // the extent of its storage
  Offset_V1_0 offset;    // its position inside the storage
  PadInfo_V1_0 padding;  // what TileInfo asked for, at those edges of the tensor that the tile has
  bool backendpad = false;
  Shape_V1_0 src_shape;  // of the whole tensor
  uint64_t src_memhdl = 0;
  Offset_V1_0 src_offset;  // the tile's position in it
};

struct TileJob_V1_0 {
  std::vector<TileTensorInfo_V1_0> inputs;
  std::vector<TileTensorInfo_V1_0> outputs;
  std::vector<uint32_t> vec_tile_id;   // which tile it is along each dimension, from 0
  std::vector<uint32_t> vec_tile_cnt;  // how many there are along each
  int32_t tile_direction = -1;
};

std::ostream& operator<<(std::ostream&, const Shape_V1_0&);
std::ostream& operator<<(std::ostream&, const Offset_V1_0&);
std::ostream& operator<<(std::ostream&, const PadInfo_V1_0&);
std::ostream& operator<<(std::ostream&, const FilterOpConfig_V1_0&);
std::ostream& operator<<(std::ostream&, const QuantParams_V1_0&);
std::ostream& operator<<(std::ostream&, const Tensor_V1_0&);
std::ostream& operator<<(std::ostream&, const TileInfo_V1_0&);
std::ostream& operator<<(std::ostream&, const TileTensorInfo_V1_0&);
std::ostream& operator<<(std::ostream&, const TileJob_V1_0&);
std::ostream& operator<<(std::ostream&, const FusionInfo_V1_0&);
std::ostream& operator<<(std::ostream&, const ZelkOpInfo_V1_0&);

}  // namespace V1_0

namespace V2_0 {

struct Shape_V2_0 : V1_0::Shape_V1_0 {};
struct Offset_V2_0 : V1_0::Offset_V1_0 {};
struct PadInfo_V2_0 : V1_0::PadInfo_V1_0 {};
struct FilterOpConfig_V2_0 : V1_0::FilterOpConfig_V1_0 {};
struct QuantParams_V2_0 : V1_0::QuantParams_V1_0 {};

struct Tensor_V2_0 : V1_0::Tensor_V1_0 {
  Shape_V2_0 shape;
  QuantParams_V2_0 quant_params;
  // As the model has it. Where sizes are open there (kDynamicDimension), `shape` may only stand in
  // for them, but just for operators that take dynamic shapes: for others it counts.
  Shape_V2_0 original_shape;
  bool dynamic_pitch = false;
};

struct ZelkOpInfo_V2_0 : V1_0::ZelkOpInfo_V1_0 {
  std::vector<TiledLayerInfoBase*> tiled_layer_info;
  std::vector<Tensor_V2_0> inputs;
  std::vector<Tensor_V2_0> outputs;
  bool reserved_flag = false;
};

struct FusionInfo_V2_0 : V1_0::FusionInfo_V1_0 {};

struct TileInfo_V2_0 : V1_0::TileInfo_V1_0 {
  std::vector<Shape_V2_0> basic_tile_shape;
  std::vector<Shape_V2_0> basic_tile_shape_backward;
  PadInfo_V2_0 padinfo;
};

struct TileTensorInfo_V2_0 : V1_0::TileTensorInfo_V1_0 {
  Shape_V2_0 shape;
  Shape_V2_0 pitch;
  Offset_V2_0 offset;
  PadInfo_V2_0 padding;
  Shape_V2_0 src_shape;
  Offset_V2_0 src_offset;
  // Where the device finds the extents of a dynamic operand. GATHER along axis 0 needs it for the
  // indices and the output as soon as any operand is dynamic. Others go by the shape; leave it at 0
  // for FILL, which has no kernel that reads it and refuses the tile.
  uint64_t shapeinfo_memhdl = 0;
};

struct TileJob_V2_0 : V1_0::TileJob_V1_0 {
  std::vector<TileTensorInfo_V2_0> inputs;
  std::vector<TileTensorInfo_V2_0> outputs;
};

// The device objects of one generation call, each an owning handle.
struct OpenCLInfo_V2_0 {
  cl::Context context;
  cl::Device device;
  cl::CommandQueue command_queue;
  cl::BatchVLX batch;
};

std::ostream& operator<<(std::ostream&, const Shape_V2_0&);
std::ostream& operator<<(std::ostream&, const Offset_V2_0&);
std::ostream& operator<<(std::ostream&, const PadInfo_V2_0&);
std::ostream& operator<<(std::ostream&, const FilterOpConfig_V2_0&);
std::ostream& operator<<(std::ostream&, const QuantParams_V2_0&);
std::ostream& operator<<(std::ostream&, const Tensor_V2_0&);
std::ostream& operator<<(std::ostream&, const TileInfo_V2_0&);
std::ostream& operator<<(std::ostream&, const TileTensorInfo_V2_0&);
std::ostream& operator<<(std::ostream&, const TileJob_V2_0&);
std::ostream& operator<<(std::ostream&, const FusionInfo_V2_0&);
std::ostream& operator<<(std::ostream&, const ZelkOpInfo_V2_0&);

}  // namespace V2_0

// The version is part of each record's own name.
using namespace V1_0;  // NOLINT(google-build-using-namespace)
using namespace V2_0;  // NOLINT(google-build-using-namespace)

using ShapeOffset = std::pair<Shape_V2_0, Offset_V2_0>;

}  // namespace brivon::zelk::ops
