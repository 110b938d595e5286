#include "framework/old_launch.h"

#include "framework/log.h"
#include "framework/tile_position.h"
#include "zelk/kernel_creation.h"

namespace brivon::zelk::ops {
namespace {

// Most programs begin with a header of their own; some are ELF executables.
bool IsExecutable(const DeviceProgram& program) {
  return std::string_view(reinterpret_cast<const char*>(program.bytes), 4) ==
         "\x7f"
         "ELF";
}

}  // namespace

OperatorKernel CreateKernelFrom(const DeviceProgram& program, const OpenCLInfo_V2_0& clinfo,
                                const std::string& kernel_name) {
  const DeviceProgram used = program ? program : ZELK_PROGRAM(::empty_test_bin);
  const auto create = IsExecutable(used) ? CreateKernelWithBinary : CreateKernelWithCLBinary;
  return {create(clinfo.context, clinfo.device, reinterpret_cast<const char*>(used.bytes),
                 used.size, program ? kernel_name : "empty"),
          !program};
}

FoundKernel OldKernelCache::FindOrCreate(const DeviceProgram& program, std::string_view kernel_name,
                                         Placement placement, const OpenCLInfo_V2_0& clinfo) {
  auto entry = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& known) {
    return known.program == program.bytes && known.kernel_name == kernel_name &&
           (program || known.placement == placement);
  });
  if (entry == entries_.end()) {
    entry = entries_.insert(entry, {program.bytes, std::string(kernel_name), placement, {}});
  }
  const bool is_new = entry->kernel.kernel() == nullptr;
  if (is_new) entry->kernel = CreateKernelFrom(program, clinfo, entry->kernel_name);
  return {entry->kernel, is_new};
}

int AppendLaunch(const OpenCLInfo_V2_0& clinfo, const cl::Kernel& kernel, const WorkSize& work,
                 const BatchEvents* wait_events, BatchEvents* events, const std::string& name) {
  const bool waits = wait_events != nullptr && !wait_events->empty();
  cl::BatchEventVLX event;
  const int status = clBatchNDRangeKernelVLXJEXT_SYS(
      clinfo.batch(), kernel(), work.dimensions, nullptr, work.global.data(), work.local.data(),
      waits ? static_cast<cl_uint>(wait_events->size()) : 0,
      waits ? &wait_events->front()() : nullptr, &event(), name.empty() ? nullptr : name.c_str());
  if (status != CL_SUCCESS) return status;
  if (event() == nullptr) return kLaunchWithoutEvent;
  events->push_back(std::move(event));
  return CL_SUCCESS;
}

bool WasLaunched(int status, std::string_view operator_name, std::string_view kernel_name) {
  if (status == CL_SUCCESS) return true;
  ZELK_LOG(ERROR) << operator_name << "::GenKernels: failed to launch kernel " << kernel_name
                  << ", err: " << status;
  return false;
}

bool ReportLaunch(int status, std::string_view operator_name) {
  if (status != CL_SUCCESS) {
    ZELK_LOG(ERROR) << operator_name
                    << "::GenKernels: failed to addNDRangeKernelVLX, err_code=" << status;
    return false;
  }
  ZELK_LOG(DEBUG) << operator_name << "::GenKernels addNDRangeKernelVLX Done";
  return true;
}

TileLaunch::TileLaunch(const char* operator_name, const LaunchTarget& target, OldKernelCache& cache,
                       const DeviceProgram& program, const char* kernel_name, Placement placement,
                       const char* no_program)
    : TileLaunch(operator_name, target, kernel_name,
                 cache.FindOrCreate(program, kernel_name, placement, target.clinfo), no_program) {}

TileLaunch::TileLaunch(const char* operator_name, const LaunchTarget& target,
                       const DeviceProgram& program, const char* kernel_name,
                       const char* no_program)
    : TileLaunch(operator_name, target, kernel_name,
                 {CreateKernelFrom(program, target.clinfo, kernel_name), true}, no_program) {}

TileLaunch::TileLaunch(const char* operator_name, const LaunchTarget& target,
                       const char* kernel_name, const FoundKernel& found, const char* no_program)
    : args(found.kernel),
      operator_name_(operator_name),
      target_(target),
      kernel_name_(kernel_name),
      kernel_(found.kernel),
      is_new_(found.is_new) {
  if (is_new_ && is_empty()) ZELK_LOG(ERROR) << operator_name_ << no_program;
}

bool TileLaunch::Append(const WorkSize& work, const std::string& job_name, const char* refused) {
  if (const int status = args.TakeStatus()) {
    ZELK_LOG(ERROR) << operator_name_ << "::GenKernels: kernel " << kernel_name_
                    << " can't take an argument, err: " << status;
    return false;
  }
  const int status = TryAppend(work, job_name);
  if (status != CL_SUCCESS && refused != nullptr) ZELK_LOG(FATAL) << refused << ", err: " << status;
  return WasLaunched(status, operator_name_, is_empty() ? "empty" : kernel_name_);
}

int TileLaunch::TryAppend(const WorkSize& work, const std::string& job_name) {
  return AppendLaunch(target_.clinfo, kernel_.kernel, work, target_.wait_events, target_.events,
                      job_name);
}

void LogTilePosition(const TileJob_V2_0& job, std::string_view name) {
  ZELK_LOG(DEBUG) << name << "::GenKernels: [" << TileIndex(job) << "/" << TileCount(job) << "]";
}

bool HasOperandCount(const TileJob_V2_0& job, size_t inputs, size_t outputs,
                     std::string_view name) {
  if (job.inputs.size() >= inputs && job.outputs.size() >= outputs) return true;
  ZELK_LOG(ERROR) << name << ": the tile job has " << job.inputs.size() << " inputs and "
                  << job.outputs.size() << " outputs, not " << inputs << " and " << outputs;
  return false;
}

bool HasExtents(const TileTensorInfo_V2_0& operand, std::string_view name) {
  const std::vector<uint32_t>& dims = operand.shape.dims;
  const bool has_size = std::find(dims.begin(), dims.end(), kDynamicDimension) == dims.end();
  if (has_size && operand.pitch.dims.size() >= dims.size()) return true;
  ZELK_LOG(ERROR) << name << ": the tile job has an operand without a "
                  << (has_size ? "pitch" : "size") << " for each dimension";
  return false;
}

bool HasOperands(const TileJob_V2_0& job, size_t inputs, size_t outputs, std::string_view name) {
  const auto has_extents = [name](const auto& operand) { return HasExtents(operand, name); };
  return HasOperandCount(job, inputs, outputs, name) &&
         std::all_of(job.inputs.begin(), job.inputs.end(), has_extents) &&
         std::all_of(job.outputs.begin(), job.outputs.end(), has_extents);
}

bool HasOperands(const ZelkOpInfo_V2_0& info, size_t inputs, size_t outputs,
                 std::string_view name) {
  if (info.inputs.size() >= inputs && info.outputs.size() >= outputs) return true;
  ZELK_LOG(ERROR) << name << ": the description has " << info.inputs.size() << " inputs and "
                  << info.outputs.size() << " outputs, not " << inputs << " and " << outputs;
  return false;
}

}  // namespace brivon::zelk::ops
