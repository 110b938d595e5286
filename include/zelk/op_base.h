// The operator as a host sees it, and what a host gives each operator.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "zelk/builtin_options.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

// The handle of internal memory that an operator hasn't got: no host gives it.
inline constexpr uint64_t kNoMemoryHandle = ~uint64_t{0};

// Device memory belongs to the host; operators reach it through this interface.
class HostMemoryInterface {
 public:
  virtual ~HostMemoryInterface() = default;
  // The layer range says how long the memory is needed. A size can be 0; the last argument always
  // is. Memory that is asked for in L1 belongs there: many kernels take its place for granted.
  virtual uint64_t AllocateMemory(uint32_t layer_id, int32_t size,
                                  std::pair<int32_t, int32_t> layer_range, MemoryType type,
                                  MemoryMode mode, std::string name, uint32_t reserved) = 0;
  // Tells the kind of memory that was granted, too: kL1Memory, kL2Memory or kDramMemory.
  virtual MemoryObject MapMemoryObject(uint64_t memhdl, uint64_t byte_offset) = 0;
  // Adds a constant of the operator's own to the layer: writable memory, or null. The operator
  // fills it before Initialize returns.
  virtual void* AddProprietaryConstTensor(uint32_t layer_id, int32_t size, std::string name) = 0;
};

struct MemDelegate {
  HostMemoryInterface* memory_interface = nullptr;
  uint32_t layer_id = 0;
  std::vector<uint32_t> layer_list;  // in order; internal memory lasts from the first to the last
};

struct CustomOptions;
class ZelkOpBase;
using MemDelegateHandle = std::unique_ptr<MemDelegate, void (*)(MemDelegate*)>;
using OperatorHandle = std::unique_ptr<ZelkOpBase, void (*)(ZelkOpBase*)>;
using OperatorAllocator = std::function<void*(unsigned long)>;

// Operators live in memory of the host, so deleting one never frees anything.
class ZelkOpAllocator {
 public:
  static void operator delete(void*) noexcept {}
};

class ZelkOpBase : public ZelkOpAllocator {
 public:
  ZelkOpBase(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate);

  // Hosts call these by position: their order is part of the interface.
  virtual ~ZelkOpBase();
  virtual void Initialize() {}
  virtual FusionInfo_V2_0& GetFusionInfo() { return fusion_info; }
  virtual TileInfo_V2_0& GetTileInfo() { return tile_info; }
  // The storage that tiles of these shapes need. Kernels may touch all of it.
  virtual std::vector<Shape_V2_0> GetInputShapePreferPitch(const std::vector<Shape_V2_0>& shapes) {
    return shapes;
  }
  virtual std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs);
  virtual std::vector<Shape_V2_0> GetOutputShapePreferPitch(const std::vector<Shape_V2_0>& shapes) {
    return shapes;
  }
  // Takes the largest tile of every input. Without this call, tiles that need internal memory are
  // refused. A host may ask again: the last call counts. REDUCE_ANY, REDUCE_MAX and REDUCE_MIN go
  // by what GetOutputShapeOffset was asked about before: the largest part of the input, or all of
  // it if that came last. They refuse tiles for which the memory is too small.
  virtual bool RequestInternalMemory(std::vector<Shape_V2_0>&) { return true; }
  // Appends the device work of one tile after the wait events, which may be null, and to `events`,
  // which may not, those that tell when all of it is done: none if there is nothing new to wait
  // for.
  virtual bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents,
                          BatchEvents* events, const TileJob_V2_0& job) = 0;
  virtual void SetTileInfo(const TileInfo_V2_0& info) { tile_info = info; }
  virtual const TileInfo_V2_0& GetPresentTileInfo() const { return tile_info; }
  virtual std::vector<ShapeOffset> GetInputShapeOffset(const std::vector<ShapeOffset>& outputs);
  virtual std::vector<std::unique_ptr<TiledLayerInfoBase>> GetTiledLayerInfo(
      const std::vector<ShapeOffset>&, bool) {
    return {};
  }
  virtual uint32_t GetComputeCycle(const TileJob_V2_0&) { return 0; }

  // Runs the destructor and frees nothing: the deleter of every operator handle.
  static void Destroy(ZelkOpBase* op);

  // What an operator class answers unless it declares its own.
  static bool IsActivationSupported(ActivationFunctionType) { return false; }
  static bool IsDynamicShapeSupported(const ZelkOpInfo_V2_0&) { return false; }
  static bool IsHighAddrSupported(const ZelkOpInfo_V2_0&) { return false; }

  static bool IsCustomOptionExist(const ZelkOpInfo_V2_0& info, const std::string& key);
  // Defined for bool.
  template <class T>
  static bool GetCustomOption(const ZelkOpInfo_V2_0& info, const std::string& key, T& value);

  // With a copy of the custom-option text.
  const ZelkOpInfo_V2_0& GetOpInfo() const { return op_info; }
  // With the address of the host's own, which may be gone.
  ZelkOpInfo_V2_0 GetGivenOpInfo() const;
  void SetLayerList(const std::vector<uint32_t>& layers);

 protected:
  // The launch name of a tile: name in small letters, layer id, row-major tile index.
  std::string GetJobName(const std::string& name, const TileJob_V2_0& job) const;
  // The same for operators that count their own jobs, with the name as it is.
  std::string GetJobName(const std::string& name, uint32_t number) const;
  // The device memory of a tile operand at the tile's own offset; kind 0 without a host memory
  // interface.
  MemoryObject GetMemoryObject(const TileTensorInfo_V2_0& operand,
                               unsigned long element_size) const;
  // A handle of internal device memory; kNoMemoryHandle without a host memory interface.
  uint64_t RequestMemory(int size, MemoryType type, MemoryMode mode, bool use_layer_range,
                         std::string name);
  // Null when the host gave none.
  HostMemoryInterface* MemoryInterface() const {
    return mem_delegate ? mem_delegate->memory_interface : nullptr;
  }

  FusionInfo_V2_0 fusion_info;
  TileInfo_V2_0 tile_info;
  ZelkOpInfo_V2_0 op_info;
  MemDelegateHandle mem_delegate;

 private:
  // Apart, since a host may have no JSON library.
  const std::unique_ptr<const CustomOptions> kept_options_;

 protected:
  const CustomOptions& custom_options;  // null unless a custom operator came with options
  // Whether sizes may be open until the network runs. Until then what is known of a shape counts.
  bool may_be_dynamic = false;
};

template <>
bool ZelkOpBase::GetCustomOption<bool>(const ZelkOpInfo_V2_0& info, const std::string& key,
                                       bool& value);

}  // namespace brivon::zelk::ops
