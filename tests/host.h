// A host for operator tests. It drives operators through buffers, as a compiler does, on the device
// runtime of platform/, and shows what they appended as text:
//
//   Host host;
//   host.Create(Describe(EXP, {F32({1, 8})}, {F32({1, 8})}));
//   EXPECT_EQ(host.Generate({.inputs = {{kL1, {1, 8}}}, .outputs = {{kL1, {1, 8}}}}),
//             "launch vlxapi_tile_exp_f32f32_l1_bin:vlxapi_tile_exp 64/64 \"_L3_Q0\" after 0\n"
//             "  buffer in0+0, buffer out0+0, ...\n");
#pragma once

#include <cstddef>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "tests/open_device.h"
#include "zelk/op_api_v2.h"

namespace brivon::zelk::ops::test {

inline constexpr MemoryType kL1 = kL1Memory;
inline constexpr MemoryType kL2 = kL2Memory;
inline constexpr MemoryType kDram = kDramMemory;

using Type = TensorDataType;
using Dims = std::vector<uint32_t>;
using Tensors = std::vector<Tensor_V2_0>;
using enum BuiltinOperator;
using enum OwnOperator;

Tensor_V2_0 MakeTensor(Type type, Dims dims);
Tensor_V2_0 MakeTensor(Type type, Dims dims, float scale, int32_t zero_point);

// The usual ones. Bytes have a zero point, so that it shows when it gets lost.
inline Tensor_V2_0 Bools(Dims dims) { return MakeTensor(Type::Bool, std::move(dims)); }
inline Tensor_V2_0 F16(Dims dims) { return MakeTensor(Type::Float16, std::move(dims)); }
inline Tensor_V2_0 F32(Dims dims) { return MakeTensor(Type::Float32, std::move(dims)); }
inline Tensor_V2_0 I8(Dims dims, float scale = 0.5f, int32_t zero_point = 3) {
  return MakeTensor(Type::Int8, std::move(dims), scale, zero_point);
}
inline Tensor_V2_0 U8(Dims dims, float scale = 0.5f, int32_t zero_point = 3) {
  return MakeTensor(Type::UInt8, std::move(dims), scale, zero_point);
}

template <class T>
Tensor_V2_0 MakeConstant(Type type, Dims dims, const std::vector<T>& values) {
  Tensor_V2_0 tensor = MakeTensor(type, std::move(dims));
  tensor.lifetime = kConstantLifetime;
  tensor.data = values.data();
  tensor.data_size = values.size() * sizeof(T);
  return tensor;
}

// The option object has to outlive the operator. An operator of a test's own goes by its number.
ZelkOpInfo_V2_0 Describe(int32_t opcode, Tensors inputs, Tensors outputs,
                         BuiltinOptionsBase* option = nullptr);
ZelkOpInfo_V2_0 Describe(auto opcode, Tensors inputs, Tensors outputs,
                         BuiltinOptionsBase* option = nullptr) {
  return Describe(static_cast<int32_t>(opcode), std::move(inputs), std::move(outputs), option);
}
ZelkOpInfo_V2_0 DescribeCustom(const char* name, Tensors inputs, Tensors outputs,
                               const char* json = nullptr);

struct Operand {
  MemoryType kind;
  Dims shape;
  Dims pitch = {};       // the shape unless given
  Dims offset = {};      // the origin unless given
  Dims src_offset = {};  // the same
};

struct Tile {
  std::vector<Operand> inputs;
  std::vector<Operand> outputs;
  std::vector<uint32_t> id = {0};
  std::vector<uint32_t> count = {1};
};

// A part of a tensor, as hosts ask about it while they plan.
inline ShapeOffset At(Dims shape, Dims offset) {
  return {{{std::move(shape)}}, {{std::move(offset)}}};
}

// The whole of each tensor, all in one kind of memory.
Tile WholeTile(const ZelkOpInfo_V2_0& info, MemoryType kind = kL1);

// An argument of four bytes as the text of a batch shows it.
std::string Word(int32_t value);
std::string Word(float value);
std::string Words(const std::vector<int32_t>& values);  // with commas in between

// Everything the operators took has to be given back when the host goes.
class Host : private HostMemoryInterface {
 public:
  static constexpr uint32_t kLayer = 3;

  Host();
  ~Host() override;

  // "" for a description that an operator supports, otherwise its reason or "no reason".
  static std::string Refusal(const ZelkOpInfo_V2_0& info);

  // Creates and initialises an operator; the ids count from 0. The custom-option text is
  // overwritten in between, constant data afterwards.
  uint32_t Create(const ZelkOpInfo_V2_0& info);

  FusionInfo_V2_0 GetFusionInfo(uint32_t op = 0);
  TileInfo_V2_0 GetTileInfo(uint32_t op = 0);
  void SetTileInfo(const TileInfo_V2_0& info, uint32_t op = 0);
  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs,
                                                uint32_t op = 0);
  std::vector<ShapeOffset> GetInputShapeOffset(const std::vector<ShapeOffset>& outputs,
                                               uint32_t op = 0);
  std::vector<Shape_V2_0> GetInputShapePreferPitch(const std::vector<Shape_V2_0>& shapes,
                                                   uint32_t op = 0);
  std::vector<Shape_V2_0> GetOutputShapePreferPitch(const std::vector<Shape_V2_0>& shapes,
                                                    uint32_t op = 0);
  bool RequestInternalMemory(const std::vector<Shape_V2_0>& inputs, uint32_t op = 0);

  // What the operator appended for a tile, "refused" in front when it answered false. Input i is
  // called "in<i>" in the text, output i "out<i>"; the buffer for L1 alone adds ".fast".
  std::string Generate(const Tile& tile, uint32_t op = 0);

  // The job of a tile on newly made memory, for tests that change it before it is generated.
  TileJob_V2_0 MakeJob(const Tile& tile);
  std::string Generate(const TileJob_V2_0& job, uint32_t op = 0);

  // Goes on with another context and batch.
  void ReopenDevice();

  // What lies at the start of the general buffer behind an operand's memory handle.
  void Write(uint64_t memhdl, const std::string& bytes);
  std::string Read(uint64_t memhdl, size_t size);

  ZelkContext* context() { return context_; }
  void* batch() { return clinfo_.batch(); }

  BatchEvents wait_events;                   // of the next tiles
  BatchEvents events;                        // of the last tile
  bool keeps_one_list = false;               // of all events, for which each tile waits
  bool gives_memory = true;                  // whether operators get a host memory interface
  bool gives_constants = true;               // whether that has room for constants of their own
  uint32_t spare_size = 0;                   // of internal memory, beyond what was requested
  std::string requests;                      // a line for each internal memory: "name type size"
  std::map<std::string, MemoryType> placed;  // internal memory that lies elsewhere than usual
  bool knows_sizes = true;                   // otherwise every memory has the largest
  uint64_t used_size = 0;                    // what every memory tells behind its size
  std::pair<int32_t, int32_t> requested_layers;  // that need the last internal memory
  std::map<std::string, std::vector<unsigned char>> constants;  // added by operators
  std::string constant_requests;  // a line for each in the order of adding: "name size"

 private:
  struct Memory {
    MemoryType kind;
    size_t size;
    cl::Buffer general;
    cl::Buffer fast;
  };

  uint64_t AllocateMemory(uint32_t layer_id, int32_t size, std::pair<int32_t, int32_t> layer_range,
                          MemoryType type, MemoryMode mode, std::string name,
                          uint32_t reserved) override;
  MemoryObject MapMemoryObject(uint64_t memhdl, uint64_t byte_offset) override;
  void* AddProprietaryConstTensor(uint32_t layer_id, int32_t size, std::string name) override;

  uint64_t NewMemory(MemoryType kind, size_t size, const std::string& name);
  TileTensorInfo_V2_0 MakeOperand(const Operand& operand, const std::string& name);

  flatbuf::ZelkOpSerializer serializer_;
  OpenCLInfo_V2_0 clinfo_;
  std::vector<Memory> memories_;
  std::deque<std::vector<std::max_align_t>> operator_memory_;
  ZelkContext* context_ = nullptr;
  uint32_t operator_count_ = 0;
  size_t shown_ = 0;  // of the batch's text
};

}  // namespace brivon::zelk::ops::test
