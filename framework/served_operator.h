// The base of operators that compute only what their support check admits. Hosts may go on with a
// description that it refuses: then the operator says why, and plans and generates nothing.
#pragma once

#include <string>

#include "zelk/op_base.h"

namespace brivon::zelk::ops {

class ServedOperator : public ZelkOpBase {
 protected:
  using SupportFunction = bool (*)(const ZelkOpInfo_V2_0& info, std::string& reason);

  // Messages begin with the name.
  ServedOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate, const char* name,
                 SupportFunction is_supported);

  // Whether kernels serve the description; an ERROR line says why not.
  bool IsServed() const;
  bool is_supported() const { return is_supported_; }  // the same without a word

  const char* const name_;

 private:
  std::string refusal_;
  const bool is_supported_;
};

}  // namespace brivon::zelk::ops
