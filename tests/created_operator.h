// An operator that a test creates through the first version of the interface and calls itself.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "zelk/op_api.h"

namespace brivon::zelk::ops::test {

class CreatedOperator {
 public:
  // Of the class that serves the opcode, whatever the description says.
  CreatedOperator(auto opcode, const std::string& custom_opname, const ZelkOpInfo_V2_0& info) {
    MemDelegateHandle delegate(new MemDelegate, [](MemDelegate* d) { delete d; });
    CreateZelkOp(static_cast<int32_t>(opcode), custom_opname, info, &delegate, &op_,
                 [this](unsigned long size) {
                   memory_.resize(size / sizeof(std::max_align_t) + 1);
                   return memory_.data();
                 });
  }
  CreatedOperator(const CreatedOperator&) = delete;
  CreatedOperator& operator=(const CreatedOperator&) = delete;

  ZelkOpBase* operator->() const { return op_.get(); }

 private:
  std::vector<std::max_align_t> memory_;  // goes after the operator
  OperatorHandle op_{nullptr, ZelkOpBase::Destroy};
};

}  // namespace brivon::zelk::ops::test
