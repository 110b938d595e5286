/*
 * Plays the host for one tile: it owns the operands, creates the operator and appends the same
 * launch in two ways. The constructor lets the library append the tile once, then reads kernel,
 * sizes and arguments back from the text of the batch, so that AppendDirectly can repeat the
 * launch from stored values. An operand's index in operands_ ties this together, being its memory
 * handle, its buffer's name and its number in that text. Both ways share the batch and the events,
 * which RenewBatch replaces.
 */
#include "bench/tile.h"

#include <algorithm>
#include <sstream>

#include "bench/steps.h"
#include "framework/kernel_cache.h"
#include "platform/device_runtime.h"
#include "tests/open_device.h"

namespace brivon::zelk::ops::bench {
namespace {

const std::vector<uint32_t> kDimensions = {1, 16, 32, 64};
// Has to stay the product of kDimensions, here 32768. It also serves as the size in bytes of each
// operand's buffer.
constexpr size_t kElements = 16 * 32 * 64;

Tensor_V2_0 MakeTensor(TensorDataType type) {
  Tensor_V2_0 tensor;
  tensor.type = type;
  tensor.shape.dims = kDimensions;
  tensor.quant_params.scale = {0.5f};
  tensor.quant_params.zero_point = {3};
  return tensor;
}

// "64x1x1"
std::array<size_t, 3> ReadSizes(std::istream& text, cl_uint& dimensions) {
  std::array<size_t, 3> sizes{};
  dimensions = 0;
  // Takes an x only when one follows, so "64x1x1/8x1x1" gives 64, 1, 1 with three dimensions and
  // leaves the slash in the stream. The text may hold at most three sizes, the room in the array.
  do text >> sizes[dimensions++];
  while (text.peek() == 'x' && text.get());
  return sizes;
}

}  // namespace

Tile::Tile(const TiledOperator& op) : clinfo_(test::OpenDevice()) {
  info_.opcode = static_cast<int32_t>(op.opcode);
  info_.inputs.assign(op.input_count, MakeTensor(TensorDataType::Int8));
  info_.outputs = {MakeTensor(op.output_type)};

  TileTensorInfo_V2_0 operand;
  operand.shape.dims = operand.pitch.dims = operand.src_shape.dims = kDimensions;
  operand.offset.offsets = operand.src_offset.offsets = {0, 0, 0, 0};
  // The last turn is the output: for Add, handles 0 and 1 are inputs and 2 is the output.
  for (size_t i = 0; i <= op.input_count; ++i) {
    operand.memhdl = operands_.size();
    (i < op.input_count ? job_.inputs : job_.outputs).push_back(operand);
    operands_.emplace_back(
        clCreateBuffer(clinfo_.context(), CL_MEM_READ_WRITE, kElements, nullptr, nullptr));
    zelk_platform::NameBuffer(operands_.back()(), std::to_string(i));
  }
  job_.vec_tile_id = {0, 0, 0, 0};
  job_.vec_tile_cnt = {1, 4, 1, 1};

  clinfo_buffer_ = serializer_.SerializeOpenCLInfo(clinfo_);
  job_buffer_ = serializer_.SerializeTileJob(job_);
  input_tiles_buffer_ = serializer_.SerializeShapeOffsets(
      std::vector<ShapeOffset>(op.input_count, {operand.shape, operand.offset}));
  CreateOperator();
  RenewBatch();
  // Comes right after RenewBatch, so that the text which ReadLaunch parses starts with this
  // launch.
  AppendThroughLibrary();
  ReadLaunch();
}

Tile::~Tile() { OpApiV2_destroyContext(context_); }

void Tile::CreateOperator() {
  OperatorAllocator allocator = [this](unsigned long size) -> void* {
    // Each call adds a block and keeps the earlier ones. When the outer vector grows, it moves the
    // inner ones, whose data stays where it is, so addresses given out before remain valid.
    return operator_memory_.emplace_back(size / sizeof(std::max_align_t) + 1).data();
  };
  const auto id = static_cast<uint32_t>(operator_memory_.size());
  MemDelegateHandle delegate(new MemDelegate{this, id, {}}, [](MemDelegate* d) { delete d; });
  Check(OpApiV2_createZelkOp(static_cast<uint32_t>(info_.opcode), "",
                             serializer_.SerializeZelkOpInfo(info_), &delegate, &context_, id,
                             &allocator) &&
            OpApiV2_initialize(context_, id),
        "Creating the operator");
}

void Tile::AskForOutputTile() {
  unsigned char* answer = nullptr;
  Check(OpApiV2_getOutputShapeOffset(context_, 0, input_tiles_buffer_, &answer), "Planning");
}

void Tile::RenewBatch() { bench::RenewBatch(clinfo_, events_); }

MemoryObject Tile::MapMemoryObject(uint64_t memhdl, uint64_t) {
  return MapInL1(operands_[memhdl], kElements);
}

void Tile::AppendThroughLibrary() {
  events_.clear();
  Check(OpApiV2_genKernels(context_, 0, clinfo_buffer_, &wait_events_, &events_, job_buffer_),
        "Generating the tile");
}

void Tile::AppendDirectly() {
  events_.clear();
  // Takes the two references for each operand that mapping gives a caller; the loop after the
  // launch releases both.
  for (uint64_t i = 0; i < operands_.size(); ++i) MapMemoryObject(i, 0);
  cl_uint index = 0;
  cl_int status = CL_SUCCESS;
  for (const Argument& argument : arguments_) {
    status |= clSetKernelArg(kernel_(), index++, argument.size,
                             argument.value.empty() ? nullptr : argument.value.data());
  }
  cl_batch_event_vlx event = nullptr;
  status |= clBatchNDRangeKernelVLXJEXT_SYS(clinfo_.batch(), kernel_(), work_.dimensions, nullptr,
                                            work_.global.data(), work_.local.data(), 0, nullptr,
                                            &event, job_name_.c_str());
  events_.emplace_back(event);
  for (const cl::Buffer& operand : operands_) {
    clReleaseMemObject(operand());
    clReleaseMemObject(operand());
  }
  Check(status == CL_SUCCESS, "Launching directly");
}

void Tile::ReadLaunch() {
  std::istringstream text(zelk_platform::BatchText(clinfo_.batch()));
  std::string launch, program, kernel;
  text >> launch;
  std::getline(text >> std::ws, program, ':');
  text >> kernel;
  work_.global = ReadSizes(text >> std::ws, work_.dimensions);
  text.get();  // the slash
  work_.local = ReadSizes(text, work_.dimensions);
  std::getline(text >> std::ws, job_name_);
  // Cuts off the quotes: in "Add" with its quotes, the last one is at 4, so 3 characters are taken
  // from position 1.
  job_name_ = job_name_.substr(1, job_name_.rfind('"') - 1);
  kernel_ = KernelCache().FindOrCreate(program, kernel, clinfo_).kernel.kernel;

  std::string arguments;
  std::getline(text, arguments);
  std::istringstream list(arguments);
  // Commas separate arguments, so the numbers within braces have to be separated by spaces.
  for (std::string argument; std::getline(list >> std::ws, argument, ',');) {
    arguments_.push_back(ReadArgument(argument));
  }
}

// Turns "u32 5" into the 4 bytes 5, 0, 0, 0, "{1 2}" into 8 bytes, "buffer 1" into the handle of
// operands_[1], and "local 256" into a size without a value. Taking the first bytes of a 64-bit
// number as its low ones relies on a little-endian machine.
Tile::Argument Tile::ReadArgument(const std::string& text) const {
  Argument argument{};
  const auto append = [&](const auto& value, size_t size) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(&value);
    argument.value.insert(argument.value.end(), bytes, bytes + size);
    argument.size += size;
  };
  std::istringstream words(text);
  uint64_t number = 0;
  if (text[0] == '{') {
    words.get();
    while (words >> number) append(number, 4);
    return argument;
  }
  std::string kind;
  words >> kind >> number;
  if (kind == "local") {
    argument.size = number;
  } else if (kind == "buffer") {
    append(operands_[number](), sizeof(cl_mem));
  } else {  // "u32"
    append(number, std::stoul(kind.substr(1)) / 8);
  }
  return argument;
}

}  // namespace brivon::zelk::ops::bench
