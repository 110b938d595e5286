// Slice4D and StridedSlice: their programs read where to slice from device memory and are told the
// shapes of the whole tensors, whatever the tile.
#pragma once

#include <initializer_list>

#include "framework/kernel_cache.h"
#include "framework/support_check.h"
#include "zelk/op_base.h"

namespace brivon::zelk::ops {

struct SliceKind {
  const char* log_name;
  const char* job_name;
  DeviceProgram programs[3];  // for elements of one, two and four bytes
  const char* input_shape;    // what the log calls these arguments
  const char* output_shape;   // null where the programs don't take it
};

class SliceOperator : public ZelkOpBase {
 public:
  bool GenKernels(const OpenCLInfo_V2_0& clinfo, BatchEvents* waitEvents, BatchEvents* events,
                  const TileJob_V2_0& job) override;

 protected:
  SliceOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const SliceKind& kind);

 private:
  const SliceKind& kind_;
};

// Input 0 is the data. Each other input is a constant of that name, with one value for each
// dimension of the data.
bool HasSliceTensors(SupportCheck& check, const ZelkOpInfo_V2_0& info, const SliceKind& kind,
                     std::initializer_list<const char*> constants);

}  // namespace brivon::zelk::ops
