// One tile of one operator, appended again and again: through the library, or by the same calls of
// the device runtime with every value ready.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "framework/kernel_launch.h"
#include "zelk/op_api_v2.h"

namespace brivon::zelk::ops::bench {

struct TiledOperator {
  const char* name;
  BuiltinOperator opcode;
  size_t input_count;  // of type Int8
  TensorDataType output_type;
};
inline constexpr TiledOperator kAdd{"Add", BuiltinOperator::ADD, 2, TensorDataType::Int8};
inline constexpr TiledOperator kGreater{"Greater", BuiltinOperator::GREATER, 2,
                                        TensorDataType::Bool};
inline constexpr TiledOperator kActivation{"Activation", BuiltinOperator::RELU, 1,
                                           TensorDataType::Int8};

class Tile : private HostMemoryInterface {
 public:
  explicit Tile(const TiledOperator& op);  // with all operands in L1
  ~Tile() override;

  void AppendThroughLibrary();
  void AppendDirectly();
  // Forgets what was appended, so that the device runtime doesn't grow.
  void RenewBatch();

  // The other steps of a host that keep memory.
  void CreateOperator();
  void AskForOutputTile();
  void SerializeJob() { serializer_.SerializeTileJob(job_); }

 private:
  struct Argument {
    size_t size;
    std::vector<unsigned char> value;  // empty for local memory
  };

  uint64_t AllocateMemory(uint32_t, int32_t, std::pair<int32_t, int32_t>, MemoryType, MemoryMode,
                          std::string, uint32_t) override {
    return 0;
  }
  MemoryObject MapMemoryObject(uint64_t memhdl, uint64_t) override;
  void* AddProprietaryConstTensor(uint32_t, int32_t, std::string) override { return nullptr; }

  // Reads what the library appended from the text of the batch.
  void ReadLaunch();
  Argument ReadArgument(const std::string& text) const;

  flatbuf::ZelkOpSerializer serializer_;
  OpenCLInfo_V2_0 clinfo_;
  std::vector<cl::Buffer> operands_;
  ZelkOpInfo_V2_0 info_;
  TileJob_V2_0 job_;
  std::vector<std::vector<std::max_align_t>> operator_memory_;
  ZelkContext* context_ = nullptr;
  unsigned char* clinfo_buffer_;
  unsigned char* job_buffer_;
  unsigned char* input_tiles_buffer_;
  BatchEvents wait_events_, events_;

  cl::Kernel kernel_;
  std::vector<Argument> arguments_;
  WorkSize work_{};
  std::string job_name_;
};

}  // namespace brivon::zelk::ops::bench
