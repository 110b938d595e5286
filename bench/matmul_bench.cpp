// What one launch costs of a matrix product that takes hundreds: planned and appended through the
// library, or by the same calls of the device runtime with every value ready.
#include <benchmark/benchmark.h>

#include <array>
#include <map>

#include "bench/steps.h"
#include "framework/kernel_launch.h"
#include "tests/open_device.h"
#include "zelk/op_api_v2.h"

namespace brivon::zelk::ops::bench {
namespace {

// 1024 x 1024 x 1024, and the pieces that the library cuts it into.
constexpr uint32_t kSize = 1024, kRows = 32, kColumns = 64;
// 32 bands of rows times 16 bands of columns make 512 launches. AppendDirectly loops this often,
// and Repeat counts one call as this many iterations.
constexpr uint32_t kLaunches = (kSize / kRows) * (kSize / kColumns);

class Product : private HostMemoryInterface {
 public:
  Product();
  ~Product() override { OpApiV2_destroyContext(context_); }

  void AppendThroughLibrary();
  void AppendDirectly();

 private:
  uint64_t AllocateMemory(uint32_t, int32_t size, std::pair<int32_t, int32_t>, MemoryType,
                          MemoryMode, std::string name, uint32_t) override;
  MemoryObject MapMemoryObject(uint64_t memhdl, uint64_t) override;
  void* AddProprietaryConstTensor(uint32_t, int32_t, std::string) override { return table_; }

  cl_mem Buffer(const char* name) const { return buffers_[handles_.at(name)](); }

  flatbuf::ZelkOpSerializer serializer_;
  OpenCLInfo_V2_0 clinfo_;
  BatchMatMulOptions options_;
  std::vector<std::max_align_t> operator_memory_;
  ZelkContext* context_ = nullptr;
  std::vector<cl::Buffer> buffers_;
  std::map<std::string, uint64_t> handles_;
  unsigned char table_[64];
  unsigned char *clinfo_buffer_, *job_buffer_, *shapes_buffer_;
  BatchEvents wait_events_, events_;
  cl::Kernel kernel_;
};

Product::Product() : clinfo_(test::OpenDevice()) {
  Tensor_V2_0 matrix;
  matrix.type = TensorDataType::Int8;
  matrix.shape.dims = {kSize, kSize};
  matrix.quant_params.scale = {0.5f};
  matrix.quant_params.zero_point = {3};
  ZelkOpInfo_V2_0 info;
  info.opcode = static_cast<int32_t>(BuiltinOperator::BATCH_MATMUL);
  info.inputs = {matrix, matrix};
  info.outputs = {matrix};
  info.option = &options_;
  // Counting in max_align_t keeps the block aligned, and the extra element covers the remainder:
  // where that type takes 16 bytes, a request for 100 bytes gets 7 elements, or 112 bytes.
  OperatorAllocator allocator = [this](unsigned long size) -> void* {
    operator_memory_.resize(size / sizeof(std::max_align_t) + 1);
    return operator_memory_.data();
  };
  MemDelegateHandle delegate(new MemDelegate{this, 0, {}}, [](MemDelegate* d) { delete d; });
  Check(OpApiV2_createZelkOp(static_cast<uint32_t>(info.opcode), "",
                             serializer_.SerializeZelkOpInfo(info), &delegate, &context_, 0,
                             &allocator) &&
            OpApiV2_initialize(context_, 0),
        "Creating the operator");

  // The elements are Int8, so the product of the dimensions is also the size in bytes.
  // AppendDirectly finds x, y and output again by the names given here.
  const auto operand = [&](const char* name, std::vector<uint32_t> dims) {
    TileTensorInfo_V2_0 result;
    result.memhdl = AllocateMemory(0, static_cast<int32_t>(dims[0] * dims[1]), {}, 0, 0, name, 0);
    result.shape.dims = result.pitch.dims = dims;
    result.offset.offsets = {0, 0};
    return result;
  };
  TileJob_V2_0 job;
  job.inputs = {operand("x", {kSize, kSize}), operand("y", {kSize, kSize}),
                operand("table x", {1, 64}), operand("table y", {1, 64})};
  job.outputs = {operand("output", {kSize, kSize})};
  clinfo_buffer_ = serializer_.SerializeOpenCLInfo(clinfo_);
  job_buffer_ = serializer_.SerializeTileJob(job);
  shapes_buffer_ = serializer_.SerializeShapes({matrix.shape, matrix.shape});
  // Has to come before AppendDirectly: buffers such as SrcX_0 aren't named by this class but by
  // the library's requests, which have been made once this call returns.
  AppendThroughLibrary();
  kernel_ = KernelCache()
                .FindOrCreate("batch_matmul_i8_native_bin", "batch_matmul", clinfo_)
                .kernel.kernel;
}

// A handle is an index into buffers_. Asking again for a name gives the first buffer back whatever
// the new size, so planning in each repetition adds no buffers as long as the library keeps to its
// names.
uint64_t Product::AllocateMemory(uint32_t, int32_t size, std::pair<int32_t, int32_t>, MemoryType,
                                 MemoryMode, std::string name, uint32_t) {
  if (size == 0) return kNoMemoryHandle;
  const auto [entry, is_new] = handles_.emplace(std::move(name), buffers_.size());
  if (is_new) {
    buffers_.emplace_back(clCreateBuffer(clinfo_.context(), CL_MEM_READ_WRITE,
                                         static_cast<size_t>(size), nullptr, nullptr));
  }
  return entry->second;
}

MemoryObject Product::MapMemoryObject(uint64_t memhdl, uint64_t) {
  return MapInL1(buffers_[memhdl], 0);
}

void Product::AppendThroughLibrary() {
  RenewBatch(clinfo_, events_);
  Check(OpApiV2_requestInternalMemory(context_, 0, shapes_buffer_), "Planning");
  Check(OpApiV2_genKernels(context_, 0, clinfo_buffer_, &wait_events_, &events_, job_buffer_),
        "Generating the product");
}

// Every launch works on the first piece, which costs the same.
void Product::AppendDirectly() {
  // Goes to the device runtime as a bare pointer, so the order and widths of the fields must stay
  // as they are.
  struct Copy {  // as the device runtime takes it
    uint32_t kind, mode;
    cl_mem from, to;
    const uint64_t *from_position, *to_position, *region;
    uint64_t from_row, from_plane, to_row, to_plane, from_block, to_block;
  };
  constexpr uint64_t kStart[4] = {};
  // Regions give the width in bytes first: x takes 32 whole rows of 1024 bytes, y a band 64 bytes
  // wide over all 1024 rows, and the output 32 rows of 64 bytes.
  constexpr uint64_t kX[] = {kSize, kRows, 1, 1}, kY[] = {kColumns, kSize, 1, 1};
  constexpr uint64_t kOutput[] = {kColumns, kRows, 1, 1};
  const auto copy = [&](const char* from, const char* to, const uint64_t* region, uint64_t from_row,
                        uint64_t to_row) {
    return Copy{0x2172,   2, Buffer(from), Buffer(to), kStart, kStart, region,
                from_row, 0, to_row,       0,          0,      0};
  };
  const Copy x = copy("x", "SrcX_0", kX, kSize, kSize);
  // The pitches pack the band: row 2 of y goes from byte 2048 to byte 128. The output is spread
  // out again in the opposite way.
  const Copy y = copy("y", "SrcY_0", kY, kSize, kColumns);
  const Copy output = copy("Dst_0", "output", kOutput, kColumns, kSize);

  std::vector<std::pair<size_t, uint64_t>> arguments;  // sizes and values
  for (const char* name : {"SrcX_0", "SrcY_0", "SrcX_0", "SrcY_adj0", "SelectTableX",
                           "SelectTableY", "fixupTmpX", "fixupTmpY", "Dst_0", "Dst_0"}) {
    arguments.emplace_back(sizeof(cl_mem), reinterpret_cast<uint64_t>(Buffer(name)));
  }
  // With the ten buffers before them these make 27 arguments, which are set by position, so
  // neither list can be reordered.
  for (size_t size : {4, 2, 2, 2, 2, 2, 2, 4, 4, 2, 4, 4, 1, 1, 1, 1, 1}) {
    arguments.emplace_back(size, 1);
  }

  RenewBatch(clinfo_, events_);
  const WorkSize work = AllComputeUnits(clinfo_.device);
  cl_int status = CL_SUCCESS;
  const auto append = [&](const Copy& command, std::initializer_list<cl_batch_event_vlx> waits,
                          const char* name) {
    cl_batch_event_vlx event = nullptr;
    status |= clBatchCopyBufferAdvanceVLXJEXT_SYS(clinfo_.batch(), 0x214E, &command,
                                                  static_cast<cl_uint>(waits.size()), waits.begin(),
                                                  &event, name);
    return event;
  };
  // These two copies fill the places of an earlier launch and output copy, so the first turn of
  // the loop waits for four events like the others.
  cl_batch_event_vlx launched = append(x, {}, nullptr), copied = append(y, {}, nullptr);
  for (uint32_t i = 0; i < kLaunches; ++i) {
    const std::array waits = {append(x, {launched}, "CopySrcX_100"),
                              append(y, {launched}, "CopySrcY_100"), launched, copied};
    cl_uint index = 0;
    for (const auto& [size, value] : arguments) {
      // Reads the first bytes of a 64-bit value, which are its low ones on a little-endian
      // machine: size 2 and value 1 give the bytes 1, 0.
      status |= clSetKernelArg(kernel_(), index++, size, &value);
    }
    status |= clBatchNDRangeKernelVLXJEXT_SYS(clinfo_.batch(), kernel_(), work.dimensions, nullptr,
                                              work.global.data(), work.local.data(), waits.size(),
                                              waits.data(), &launched, nullptr);
    // Here launched is already the new launch, while copied is still the previous copy, which
    // waits holds too. That is why the four old events are released only after this call. Each
    // turn makes four events and releases four, which leaves two for after the loop.
    copied = append(output, {launched, copied}, "CopyDst_100");
    for (cl_batch_event_vlx event : waits) clReleaseBatchEventVLXJEXT_SYS(event);
  }
  clReleaseBatchEventVLXJEXT_SYS(launched);
  clReleaseBatchEventVLXJEXT_SYS(copied);
  Check(status == CL_SUCCESS, "Appending directly");
}

// KeepRunningBatch counts 512 iterations for one call, so the time reported is that of one launch.
// The product is set up before timing starts.
void Repeat(benchmark::State& state, void (Product::*append)()) {
  Product product;
  while (state.KeepRunningBatch(kLaunches)) (product.*append)();
}

void MultiplyThroughLibrary(benchmark::State& state) {
  Repeat(state, &Product::AppendThroughLibrary);
}
BENCHMARK(MultiplyThroughLibrary);

void MultiplyDirectly(benchmark::State& state) { Repeat(state, &Product::AppendDirectly); }
BENCHMARK(MultiplyDirectly);

}  // namespace
}  // namespace brivon::zelk::ops::bench
