/*
 * Plays the program that loads the operator library, so that tests can drive operators through the
 * OpApiV2 functions and read the outcome as text. Create serialises a description and hands it
 * over; the id it returns selects an operator within one shared context for the queries and
 * Generate. MakeJob gives the operands of a tile device memory, whose handles are indices into
 * memories_, and the library can ask for that memory through MapMemoryObject. Generate returns
 * what the call added to the command batch. The destructor releases what the host holds and
 * expects no device object to remain.
 */
#include "tests/host.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstddef>
#include <iostream>
#include <numeric>

#include "framework/data_type.h"
#include "framework/log.h"
#include "framework/quantisation.h"
#include "platform/device_runtime.h"
#include "tests/registered_operators.h"

namespace brivon::zelk::ops::test {
namespace {

// Large enough for every element type.
size_t StorageSize(const Dims& pitch) {
  // The product starts at 8 bytes, so a pitch of {4, 8} gives 8 * 4 * 8 = 256 and an empty pitch
  // still gives 8.
  return std::accumulate(pitch.begin(), pitch.end(), size_t{8}, std::multiplies<>());
}

// Gives the bytes from offset to the end of the buffer, or null where the memory has no such
// buffer. The result carries a reference of its own that its receiver must release.
cl_mem SubBuffer(const cl::Buffer& buffer, size_t offset) {
  if (buffer() == nullptr) return nullptr;
  size_t size = 0;
  clGetMemObjectInfo(buffer(), CL_MEM_SIZE, sizeof size, &size, nullptr);
  const cl_buffer_region region{offset, size - offset};
  cl_int status = CL_SUCCESS;
  cl_mem result = clCreateSubBuffer(buffer(), CL_MEM_READ_WRITE, CL_BUFFER_CREATE_TYPE_REGION,
                                    &region, &status);
  EXPECT_EQ(status, CL_SUCCESS) << "an operator asked for memory outside its operand";
  return result;
}

// Few tables name their cases, so each failure is followed by what a host described last, with
// scales and zero points: "ADD Int8 4x8 (0.5, 3) Int8 8 (0.5, 3) to Int8 4x8 (0.5, 3)".
std::string last_description;

void Remember(const ZelkOpInfo_V2_0& info) {
  last_description = OperatorName(info.opcode, info.custom_opname);
  const auto add = [](const Tensor_V2_0& tensor) {
    last_description += TextOf(" ", TensorTypeToString(tensor.type), " ", tensor.shape.DebugStr());
    if (tensor.quant_params.scale.empty()) return;
    last_description += TextOf(" (", FirstScale(tensor), ", ", FirstZeroPoint(tensor), ")");
  };
  std::for_each(info.inputs.begin(), info.inputs.end(), add);
  last_description += " to";
  std::for_each(info.outputs.begin(), info.outputs.end(), add);
}

// Clearing at the start of a test keeps a failure that precedes any description from showing the
// text of the previous test.
class DescriptionPrinter : public testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override { last_description.clear(); }
  void OnTestPartResult(const testing::TestPartResult& result) override {
    if (!result.failed() || last_description.empty()) return;
    std::cout << "Last description: " << last_description << "\n";
  }
};
// The comma expression exists for its side effect: it adds the listener during static
// initialisation, before the tests run. gtest owns the appended listener and deletes it.
const bool prints_descriptions =
    (testing::UnitTest::GetInstance()->listeners().Append(new DescriptionPrinter), true);

}  // namespace

Tensor_V2_0 MakeTensor(Type type, Dims dims) {
  Tensor_V2_0 tensor;
  tensor.type = type;
  tensor.shape.dims = std::move(dims);
  return tensor;
}

Tensor_V2_0 MakeTensor(Type type, Dims dims, float scale, int32_t zero_point) {
  Tensor_V2_0 tensor = MakeTensor(type, std::move(dims));
  tensor.quant_params.scale = {scale};
  tensor.quant_params.zero_point = {zero_point};
  return tensor;
}

ZelkOpInfo_V2_0 Describe(int32_t opcode, Tensors inputs, Tensors outputs,
                         BuiltinOptionsBase* option) {
  ZelkOpInfo_V2_0 info;
  info.opcode = opcode;
  info.inputs = std::move(inputs);
  info.outputs = std::move(outputs);
  info.option = option;
  return info;
}

ZelkOpInfo_V2_0 DescribeCustom(const char* name, Tensors inputs, Tensors outputs,
                               const char* json) {
  ZelkOpInfo_V2_0 info = Describe(kCustomOpcode, std::move(inputs), std::move(outputs));
  info.custom_opname = name;
  info.custom_option = json;
  // The size includes the terminating null, so the text "{}" counts 3 bytes.
  info.custom_option_size = json == nullptr ? 0 : static_cast<uint32_t>(std::strlen(json) + 1);
  return info;
}

Tile WholeTile(const ZelkOpInfo_V2_0& info, MemoryType kind) {
  Tile tile;
  for (const Tensor_V2_0& input : info.inputs) tile.inputs.push_back({kind, input.shape.dims});
  for (const Tensor_V2_0& output : info.outputs) tile.outputs.push_back({kind, output.shape.dims});
  return tile;
}

std::string Word(int32_t value) { return "u32 " + std::to_string(static_cast<uint32_t>(value)); }

// Shows the bits, not the value: 1.0f gives "u32 1065353216".
std::string Word(float value) { return Word(std::bit_cast<int32_t>(value)); }

std::string Words(const std::vector<int32_t>& values) {
  std::string text;
  for (int32_t value : values) text += (text.empty() ? "" : ", ") + Word(value);
  return text;
}

Host::Host() : clinfo_(OpenDevice()) {}

Host::~Host() {
  // The context goes first, while the device objects it may use still exist. The members are
  // emptied by hand because they would otherwise be destroyed after the check for live objects
  // below, which has to find none.
  if (context_ != nullptr) OpApiV2_destroyContext(context_);
  events.clear();
  wait_events.clear();
  memories_.clear();
  clinfo_ = {};
  EXPECT_EQ(zelk_platform::LiveObjects(), "");
}

std::string Host::Refusal(const ZelkOpInfo_V2_0& info) {
  Remember(info);
  flatbuf::ZelkOpSerializer serializer;
  // Prefilled so that a refusal that leaves the buffer untouched can be told from one that empties
  // it: the first answers this text, the second "no reason". A supported operator answers an empty
  // string.
  char reason[256] = "no operator serves this";
  if (OpApiV2_isSupportedOpFn(serializer.SerializeZelkOpInfo(info), reason, sizeof reason)) {
    return reason;  // which the library has emptied
  }
  return reason[0] == '\0' ? "no reason" : reason;
}

uint32_t Host::Create(const ZelkOpInfo_V2_0& info) {
  Remember(info);
  ZelkOpInfo_V2_0 given = info;
  std::string text = info.custom_option_size == 0 ? "" : info.custom_option;
  if (info.custom_option != nullptr) given.custom_option = text.c_str();
  // A deque, because growing it leaves the earlier strings in place; in a vector, short strings
  // would move along with their bytes and input.data would dangle.
  std::deque<std::string> constants;
  for (Tensor_V2_0& input : given.inputs) {
    if (input.data == nullptr) continue;
    input.data =
        constants.emplace_back(static_cast<const char*>(input.data), input.data_size).data();
  }
  MemDelegateHandle delegate(new MemDelegate{gives_memory ? this : nullptr, kLayer, {}},
                             [](MemDelegate* d) { delete d; });
  OperatorAllocator allocator = [this](unsigned long size) -> void* {
    // Rounds up to whole max_align_t units to keep the memory aligned: with units of 16 bytes, 20
    // bytes take (20 + 15) / 16 = 2. The blocks stay in the host, which outlives the operators
    // using them.
    const size_t unit = sizeof(std::max_align_t);
    return operator_memory_.emplace_back((size + unit - 1) / unit).data();
  };
  const uint32_t id = operator_count_++;
  EXPECT_TRUE(OpApiV2_createZelkOp(static_cast<uint32_t>(info.opcode), info.custom_opname.c_str(),
                                   serializer_.SerializeZelkOpInfo(given), &delegate, &context_, id,
                                   &allocator));
  // The option text may be read until the creation returns, the constants until OpApiV2_initialize
  // has returned. Overwriting them at those points makes an operator that kept a pointer too long
  // work on # characters.
  std::fill(text.begin(), text.end(), '#');
  EXPECT_TRUE(OpApiV2_initialize(context_, id));
  for (std::string& constant : constants) std::fill(constant.begin(), constant.end(), '#');
  return id;
}

// The library provides the buffer of the answer; the host neither allocates nor frees it. The
// queries below work the same way.
FusionInfo_V2_0 Host::GetFusionInfo(uint32_t op) {
  unsigned char* buffer = nullptr;
  EXPECT_TRUE(OpApiV2_getFusionInfo(context_, op, &buffer));
  return serializer_.DeserializeFusionInfo(buffer);
}

TileInfo_V2_0 Host::GetTileInfo(uint32_t op) {
  unsigned char* buffer = nullptr;
  EXPECT_TRUE(OpApiV2_getTileInfo(context_, op, &buffer));
  return serializer_.DeserializeTileInfo(buffer);
}

void Host::SetTileInfo(const TileInfo_V2_0& info, uint32_t op) {
  EXPECT_TRUE(OpApiV2_setTileInfo(context_, op, serializer_.SerializeTileInfo(info)));
}

std::vector<ShapeOffset> Host::GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs,
                                                    uint32_t op) {
  unsigned char* buffer = nullptr;
  EXPECT_TRUE(OpApiV2_getOutputShapeOffset(context_, op, serializer_.SerializeShapeOffsets(inputs),
                                           &buffer));
  return serializer_.DeserializeShapeOffsets(buffer);
}

std::vector<ShapeOffset> Host::GetInputShapeOffset(const std::vector<ShapeOffset>& outputs,
                                                   uint32_t op) {
  unsigned char* buffer = nullptr;
  EXPECT_TRUE(OpApiV2_getInputShapeOffset(context_, op, serializer_.SerializeShapeOffsets(outputs),
                                          &buffer));
  return serializer_.DeserializeShapeOffsets(buffer);
}

std::vector<Shape_V2_0> Host::GetInputShapePreferPitch(const std::vector<Shape_V2_0>& shapes,
                                                       uint32_t op) {
  unsigned char* buffer = nullptr;
  EXPECT_TRUE(
      OpApiV2_getInputShapePreferPitch(context_, op, serializer_.SerializeShapes(shapes), &buffer));
  return serializer_.DeserializeShapes(buffer);
}

std::vector<Shape_V2_0> Host::GetOutputShapePreferPitch(const std::vector<Shape_V2_0>& shapes,
                                                        uint32_t op) {
  unsigned char* buffer = nullptr;
  EXPECT_TRUE(OpApiV2_getOutputShapePreferPitch(context_, op, serializer_.SerializeShapes(shapes),
                                                &buffer));
  return serializer_.DeserializeShapes(buffer);
}

bool Host::RequestInternalMemory(const std::vector<Shape_V2_0>& inputs, uint32_t op) {
  // Returned rather than expected to be true, unlike the queries above, so a test can check a
  // refusal.
  return OpApiV2_requestInternalMemory(context_, op, serializer_.SerializeShapes(inputs));
}

// New buffers are made on each call and stay until the host is destroyed. Their names follow the
// operand position, such as in0 and out0, so separate jobs name their operands alike.
TileJob_V2_0 Host::MakeJob(const Tile& tile) {
  TileJob_V2_0 job;
  job.vec_tile_id = tile.id;
  job.vec_tile_cnt = tile.count;
  for (size_t i = 0; i < tile.inputs.size(); ++i) {
    job.inputs.push_back(MakeOperand(tile.inputs[i], "in" + std::to_string(i)));
  }
  for (size_t i = 0; i < tile.outputs.size(); ++i) {
    job.outputs.push_back(MakeOperand(tile.outputs[i], "out" + std::to_string(i)));
  }
  return job;
}

std::string Host::Generate(const Tile& tile, uint32_t op) { return Generate(MakeJob(tile), op); }

std::string Host::Generate(const TileJob_V2_0& job, uint32_t op) {
  // Without keeps_one_list, events holds what the last call launched; with it, the list grows and
  // serves as both wait list and result.
  if (!keeps_one_list) events.clear();
  const bool answer = OpApiV2_genKernels(context_, op, serializer_.SerializeOpenCLInfo(clinfo_),
                                         keeps_one_list ? &events : &wait_events, &events,
                                         serializer_.SerializeTileJob(job));
  const std::string text = zelk_platform::BatchText(clinfo_.batch());
  // The batch text grows as calls add to it, so the part after shown_ is what this call added: 80
  // characters before and 130 after give the last 50.
  const std::string appended = text.substr(shown_);
  shown_ = text.size();
  EXPECT_TRUE(std::all_of(events.begin(), events.end(),
                          [](const cl::BatchEventVLX& event) { return event() != nullptr; }));
  return (answer ? "" : "refused") + appended;
}

void Host::ReopenDevice() {
  clinfo_ = OpenDevice();
  // The new device starts with an empty batch text; an old shown_ beyond its end would make substr
  // throw.
  shown_ = 0;
}

void Host::Write(uint64_t memhdl, const std::string& bytes) {
  EXPECT_EQ(clEnqueueWriteBuffer(clinfo_.command_queue(), memories_.at(memhdl).general(), CL_TRUE,
                                 0, bytes.size(), bytes.data(), 0, nullptr, nullptr),
            CL_SUCCESS);
}

std::string Host::Read(uint64_t memhdl, size_t size) {
  std::string bytes(size, '\0');
  EXPECT_EQ(clEnqueueReadBuffer(clinfo_.command_queue(), memories_.at(memhdl).general(), CL_TRUE, 0,
                                size, bytes.data(), 0, nullptr, nullptr),
            CL_SUCCESS);
  return bytes;
}

uint64_t Host::AllocateMemory(uint32_t layer_id, int32_t size,
                              std::pair<int32_t, int32_t> layer_range, MemoryType type, MemoryMode,
                              std::string name, uint32_t) {
  EXPECT_EQ(layer_id, kLayer);
  requested_layers = layer_range;
  requests += name + " " + std::to_string(type) + " " + std::to_string(size) + "\n";
  const bool is_l1 = type == kL1 || type == kL1BufferMemory;
  // A size of zero gets no buffers, the two L1 types get L1 memory and the rest DRAM. An entry in
  // placed for the name overrides that.
  MemoryType kind = size == 0 ? kNoMemory : is_l1 ? kL1 : kDram;
  if (const auto elsewhere = placed.find(name); elsewhere != placed.end()) kind = elsewhere->second;
  return NewMemory(kind, static_cast<size_t>(size) + spare_size, name);
}

MemoryObject Host::MapMemoryObject(uint64_t memhdl, uint64_t byte_offset) {
  EXPECT_LT(memhdl, memories_.size()) << "an operator asked for memory that it was never given";
  // The expectation above doesn't end the call, so the bad handle has to be kept from indexing.
  if (memhdl >= memories_.size()) return {};
  const Memory& memory = memories_[memhdl];
  // The size from that byte on: of all that hosts tell, the least.
  const uint64_t size = knows_sizes ? memory.size - byte_offset : ~uint64_t{0};
  // At byte 64 of 256 the sub-buffers cover the remaining 192 bytes. The second one is null except
  // for L1 memory.
  return {memory.kind, size, used_size, SubBuffer(memory.general, byte_offset),
          SubBuffer(memory.fast, byte_offset)};
}

void* Host::AddProprietaryConstTensor(uint32_t layer_id, int32_t size, std::string name) {
  EXPECT_EQ(layer_id, kLayer);
  constant_requests += name + " " + std::to_string(size) + "\n";
  if (!gives_constants) return nullptr;
  // The bytes start as zeros. Asking again under the same name replaces the block, so the earlier
  // pointer becomes invalid.
  return constants.insert_or_assign(name, std::vector<unsigned char>(size)).first->second.data();
}

// The handle is the index in memories_, which doesn't shrink before the host is destroyed, so
// handles stay valid. kNoMemory has no buffer, L1 memory two and other kinds one.
uint64_t Host::NewMemory(MemoryType kind, size_t size, const std::string& name) {
  const auto buffer = [&](const std::string& buffer_name) {
    cl::Buffer result(clCreateBuffer(clinfo_.context(), CL_MEM_READ_WRITE, size, nullptr, nullptr));
    zelk_platform::NameBuffer(result(), buffer_name);
    return result;
  };
  Memory memory{kind, size, {}, {}};
  if (kind != kNoMemory) memory.general = buffer(name);
  if (kind == kL1) memory.fast = buffer(name + ".fast");
  memories_.push_back(std::move(memory));
  return memories_.size() - 1;
}

TileTensorInfo_V2_0 Host::MakeOperand(const Operand& operand, const std::string& name) {
  const auto origin_unless = [&](const Dims& offset) {
    // Dims of a given length are zeros, so a shape of {4, 8} without an offset gets {0, 0}.
    return offset.empty() ? Dims(operand.shape.size()) : offset;
  };
  TileTensorInfo_V2_0 info;
  info.shape.dims = operand.shape;
  info.pitch.dims = operand.pitch.empty() ? operand.shape : operand.pitch;
  info.offset.offsets = origin_unless(operand.offset);
  info.src_offset.offsets = origin_unless(operand.src_offset);
  info.memhdl = NewMemory(operand.kind, StorageSize(info.pitch.dims), name);
  return info;
}

}  // namespace brivon::zelk::ops::test
