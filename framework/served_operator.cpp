/*
 * Runs the support check once, at construction, and keeps its answer and reason for later IsServed
 * calls.
 */
#include "framework/served_operator.h"

#include <utility>

#include "framework/log.h"

namespace brivon::zelk::ops {

// refusal_ must stay declared before is_supported_, since the check writes into it.
ServedOperator::ServedOperator(const ZelkOpInfo_V2_0& info, MemDelegateHandle delegate,
                               const char* name, SupportFunction is_supported)
    : ZelkOpBase(info, std::move(delegate)),
      name_(name),
      is_supported_(is_supported(info, refusal_)) {}

bool ServedOperator::IsServed() const {
  if (is_supported_) return true;
  ZELK_LOG(ERROR) << name_ << ": no kernel serves the operator" << (refusal_.empty() ? "" : ": ")
                  << refusal_;
  return false;
}

}  // namespace brivon::zelk::ops
