// A host that runs a small network: it asks what the library supports, creates the operators, cuts
// their tensors into tiles and has the library append the work of each tile to a command batch.
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

#include "zelk/op_api_v2.h"

using namespace brivon::zelk::ops;

namespace {

constexpr uint32_t kHeight = 32, kWidth = 16, kChannels = 64;
constexpr uint32_t kTileHeight = 8;

void Check(bool succeeded, const char* step) {
  if (succeeded) return;
  std::fprintf(stderr, "%s failed\n", step);
  std::exit(1);
}

// The device: one context, one queue, one batch that collects the work.
struct Device {
  OpenCLInfo_V2_0 handles;

  Device() {
    cl_platform_id platform = nullptr;
    cl_device_id device = nullptr;
    clGetPlatformIDsJSTD_SYS(1, &platform, nullptr);
    clGetDeviceIDsJSTD_SYS(platform, CL_DEVICE_TYPE_ALL, 1, &device, nullptr);
    Check(device != nullptr, "Finding a device");
    handles.device = cl::Device(device);
    handles.context = clCreateContextJSTD_SYS(nullptr, 1, &device, nullptr, nullptr, nullptr);
    handles.command_queue = clCreateCommandQueueJSTD_SYS(handles.context(), device, 0, nullptr);
    handles.batch = static_cast<cl_batch_vlx>(clCreateBatchVLXJEXT_SYS(
        handles.context(), device, handles.command_queue(), nullptr, nullptr));
  }

  // What the batch holds, as this device tells it: a line for each launch, then its arguments.
  std::string BatchText() const {
    constexpr cl_uint kText = 0;
    size_t size = 0;
    clGetBatchInfoVLXJEXT_SYS(handles.batch(), kText, nullptr, nullptr, &size);
    std::string text(size, '\0');
    clGetBatchInfoVLXJEXT_SYS(handles.batch(), kText, reinterpret_cast<void*>(size), text.data(),
                              nullptr);
    return text.c_str();
  }
};

// Device memory for tensors and for what operators ask for themselves, all of it in L1.
class Memory : public HostMemoryInterface {
 public:
  explicit Memory(const Device& device) : context_(device.handles.context()) {}

  uint64_t Allocate(size_t size) {
    buffers_.emplace_back(
        clCreateBufferJSTD_SYS(context_, CL_MEM_READ_WRITE, size, nullptr, nullptr));
    return buffers_.size() - 1;
  }

 private:
  uint64_t AllocateMemory(uint32_t, int32_t size, std::pair<int32_t, int32_t>, MemoryType,
                          MemoryMode, std::string, uint32_t) override {
    return Allocate(static_cast<size_t>(size));
  }
  MemoryObject MapMemoryObject(uint64_t memhdl, uint64_t byte_offset) override {
    size_t size = 0;
    const cl_mem whole = buffers_[memhdl]();
    clGetMemObjectInfoJSTD_SYS(whole, CL_MEM_SIZE, sizeof size, &size, nullptr);
    const cl_buffer_region region{byte_offset, size - byte_offset};
    const auto part = [&] {  // the library releases what it was given
      return clCreateSubBufferJSTD_SYS(whole, CL_MEM_READ_WRITE, CL_BUFFER_CREATE_TYPE_REGION,
                                       &region, nullptr);
    };
    return {kL1Memory, region.size, 0, part(), part()};
  }
  void* AddProprietaryConstTensor(uint32_t, int32_t size, std::string) override {
    return constants_.emplace_back(size).data();
  }

  cl_context context_;
  std::vector<cl::Buffer> buffers_;
  std::deque<std::vector<std::byte>> constants_;
};

// Its dimensions are batch, height, width and channels.
Tensor_V2_0 Int8Tensor(uint32_t channels) {
  Tensor_V2_0 tensor;
  tensor.type = TensorDataType::Int8;
  tensor.shape.dims = {1, kHeight, kWidth, channels};
  tensor.quant_params.scale = {0.5f};
  tensor.quant_params.zero_point = {0};
  return tensor;
}

struct Layer {
  const char* name;
  ZelkOpInfo_V2_0 info;
  std::vector<size_t> inputs;  // places in the tensor list below
  size_t output;
};

Layer MakeLayer(const char* name, BuiltinOperator opcode, std::vector<size_t> inputs, size_t output,
                const std::vector<Tensor_V2_0>& tensors, BuiltinOptionsBase* option = nullptr) {
  Layer layer{name, {}, std::move(inputs), output};
  layer.info.opcode = static_cast<int32_t>(opcode);
  for (const size_t input : layer.inputs) layer.info.inputs.push_back(tensors[input]);
  layer.info.outputs = {tensors[output]};
  layer.info.option = option;
  return layer;
}

// In lines of a readable width.
void PrintOperators(flatbuf::ZelkOpSerializer& serializer) {
  unsigned char* buffer = nullptr;
  Check(OpApiV2_getZelkOpList(&serializer, &buffer), "Listing the operators");
  std::printf("The library offers\n ");
  size_t column = 0;
  for (const auto& [opcode, custom_name, version] : serializer.DeserializeOpList(buffer)) {
    std::string name = custom_name.empty() ? EnumName(static_cast<BuiltinOperator>(opcode))
                                           : "\"" + custom_name + "\"";
    if (name.empty()) name = EnumName(static_cast<OwnOperator>(opcode));
    if (column + name.size() > 95) {
      std::printf("\n ");
      column = 0;
    }
    std::printf(" %s", name.c_str());
    column += name.size() + 1;
  }
  std::printf("\n\n");
}

void PrintSupport(const char* name, const ZelkOpInfo_V2_0& info) {
  flatbuf::ZelkOpSerializer serializer;
  char reason[200] = "no operator serves it";
  const bool supported =
      OpApiV2_isSupportedOpFn(serializer.SerializeZelkOpInfo(info), reason, sizeof reason);
  std::printf("  %-18s %s\n", name, supported ? "yes" : reason);
}

// A tile lies in memory of its own, cut from its tensor at a row.
TileTensorInfo_V2_0 TileOperand(const Tensor_V2_0& tensor, uint64_t memory, uint32_t first_row) {
  TileTensorInfo_V2_0 operand;
  operand.memhdl = memory;
  operand.shape = tensor.shape;
  operand.shape.dims[1] = kTileHeight;
  operand.pitch = operand.shape;
  operand.offset.offsets = {0, 0, 0, 0};
  operand.src_shape = tensor.shape;
  operand.src_offset.offsets = {0, first_row, 0, 0};
  return operand;
}

// "launch PROGRAM:KERNEL 64/64 "name" after 1" and "copy rectangle IN -> OUT ... after 1" as rows.
void PrintCommands(const std::string& batch_text, const char* layer) {
  std::istringstream lines(batch_text);
  for (std::string line; std::getline(lines, line);) {
    const bool is_launch = line.rfind("launch ", 0) == 0;
    if (!is_launch && line.rfind("copy ", 0) != 0) continue;
    std::string what = "a copy";
    if (is_launch) what = line.substr(7, line.find(':') - 7);
    if (what.size() > 40) what = what.substr(0, 37) + "...";
    std::printf("  %-8s %-42s %s\n", layer, what.c_str(),
                line.substr(line.rfind(' ')) == " 0" ? "nothing" : "the layer before");
  }
}

}  // namespace

int main() {
  flatbuf::ZelkOpSerializer serializer;
  PrintOperators(serializer);

  // x is rectified, shifted and weighted, and stands beside the result in the end.
  enum { kX, kPositive, kBias, kShifted, kGate, kWeighted, kResult };
  std::vector<Tensor_V2_0> tensors(kResult, Int8Tensor(kChannels));
  tensors.push_back(Int8Tensor(2 * kChannels));
  ConcatenationOptions along_channels;
  along_channels.mAxis = 3;
  const std::vector<Layer> network = {
      MakeLayer("relu", BuiltinOperator::RELU, {kX}, kPositive, tensors),
      MakeLayer("add", BuiltinOperator::ADD, {kPositive, kBias}, kShifted, tensors),
      MakeLayer("mul", BuiltinOperator::MUL, {kShifted, kGate}, kWeighted, tensors),
      MakeLayer("concat", BuiltinOperator::CONCATENATION, {kWeighted, kX}, kResult, tensors,
                &along_channels),
  };

  std::printf("Does it run this network?\n");
  for (const Layer& layer : network) PrintSupport(layer.name, layer.info);
  ZelkOpInfo_V2_0 refused = network[0].info;
  refused.inputs[0].type = TensorDataType::Float32;
  PrintSupport("relu on Float32", refused);

  Device device;
  Memory memory(device);
  // Operators live in memory of the host, and all of them in one context.
  ZelkContext* context = nullptr;
  std::deque<std::vector<std::max_align_t>> operator_memory;
  OperatorAllocator allocator = [&](unsigned long bytes) -> void* {
    return operator_memory.emplace_back(bytes / sizeof(std::max_align_t) + 1).data();
  };
  for (uint32_t id = 0; id < network.size(); ++id) {
    const ZelkOpInfo_V2_0& info = network[id].info;
    MemDelegateHandle delegate(new MemDelegate{&memory, id, {}}, [](MemDelegate* d) { delete d; });
    std::vector<Shape_V2_0> shapes;  // no tile is larger
    for (const Tensor_V2_0& input : info.inputs) shapes.push_back(input.shape);
    Check(OpApiV2_createZelkOp(static_cast<uint32_t>(info.opcode), "",
                               serializer.SerializeZelkOpInfo(info), &delegate, &context, id,
                               &allocator) &&
              OpApiV2_initialize(context, id) &&
              OpApiV2_requestInternalMemory(context, id, serializer.SerializeShapes(shapes)),
          "Creating an operator");
  }

  std::printf("\nThe smallest tiles that the operators propose:\n");
  for (uint32_t id = 0; id < network.size(); ++id) {
    unsigned char* buffer = nullptr;
    Check(OpApiV2_getTileInfo(context, id, &buffer), "Planning");
    const std::vector<Shape_V2_0> tiles = serializer.DeserializeTileInfo(buffer).basic_tile_shape;
    std::printf("  %-18s %s\n", network[id].name,
                tiles.empty() ? "none" : tiles[0].DebugStr().c_str());
  }

  constexpr uint32_t kTileCount = kHeight / kTileHeight;
  size_t shown = 0;
  for (uint32_t tile = 0; tile < kTileCount; ++tile) {
    std::printf("\nTile %u of %u\n  %-8s %-42s %s\n", tile + 1, kTileCount, "layer", "runs",
                "after");
    std::vector<uint64_t> tile_memory;
    for (const Tensor_V2_0& tensor : tensors) {
      tile_memory.push_back(memory.Allocate(kTileHeight * kWidth * tensor.shape.dims[3]));
    }
    BatchEvents previous, events;
    for (uint32_t id = 0; id < network.size(); ++id) {
      const auto operand = [&](size_t tensor) {
        return TileOperand(tensors[tensor], tile_memory[tensor], tile * kTileHeight);
      };
      TileJob_V2_0 job;
      job.vec_tile_id = {0, tile, 0, 0};
      job.vec_tile_cnt = {1, kTileCount, 1, 1};
      for (const size_t input : network[id].inputs) job.inputs.push_back(operand(input));
      job.outputs.push_back(operand(network[id].output));
      Check(OpApiV2_genKernels(context, id, serializer.SerializeOpenCLInfo(device.handles),
                               &previous, &events, serializer.SerializeTileJob(job)),
            "Generating a tile");
      previous = std::move(events);  // the next layer starts when this one is done
      events.clear();
      const std::string text = device.BatchText();
      PrintCommands(text.substr(shown), network[id].name);
      shown = text.size();
    }
  }
  OpApiV2_destroyContext(context);
}
