// The process-wide list of what the library can create. Each operator's source file adds its
// entries while the library loads; afterwards the list is only read.
#pragma once

#include <new>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "framework/log.h"
#include "framework/operator.h"
#include "zelk/op_base.h"

namespace brivon::zelk::ops {

struct OpContent {
  int32_t opcode;
  std::string version;
  std::string name;  // of a custom operator, empty for every other
  // Takes the delegate only when it creates the operator.
  OperatorHandle (*creator)(const ZelkOpInfo_V2_0&, MemDelegateHandle&&, const OperatorAllocator&);
  bool (*is_supported)(const ZelkOpInfo_V2_0&, std::string& reason);
  bool (*is_activation_supported)(ActivationFunctionType);
  bool (*is_dynamic_shape_supported)(const ZelkOpInfo_V2_0&);
  bool (*is_high_addr_supported)(const ZelkOpInfo_V2_0&);

  // The operator of a host that asked for this entry: its description needn't name it again.
  OperatorHandle Create(const ZelkOpInfo_V2_0& info, MemDelegateHandle&& delegate,
                        const OperatorAllocator& allocator) const;
};

class RegisterationTable {  // misspelt in what hosts link to, so it stays
 public:
  static std::vector<OpContent>& GetTable();
  // The entry that serves an operator, or null. The name only matters for custom ones.
  static const OpContent* Find(int32_t opcode, std::string_view custom_name);
  // Unless another entry serves the operator already.
  static void Add(OpContent content);
};

// The host's memory for an operator of this size; null after an ERROR line.
void* AllocateOperator(const OperatorAllocator& allocator, size_t size, int32_t opcode);

// One static object at namespace scope registers Op for one opcode, or one custom name. Op is an
// Operator, or any other ZelkOpBase that has an IsSupported like OpContent's:
//
//   static const ZelkOpRegistry<Fill> registry(BuiltinOperator::FILL);
//   static const ZelkOpRegistry<Fill> custom_registry("FILL");
template <class Op>
class ZelkOpRegistry {
 public:
  // Always inline: loading the library then runs through one stretch of code, instead of reading in
  // a page of each operator's.
  [[gnu::always_inline]] explicit ZelkOpRegistry(const char* custom_name)
      : ZelkOpRegistry(kCustomOpcode, custom_name) {}
  [[gnu::always_inline]] explicit ZelkOpRegistry(auto opcode, std::string name = "") {
    RegisterationTable::Add({static_cast<int32_t>(opcode), "2_0", std::move(name), ZelkOpCreator,
                             IsSupported, IsActivationSupported, Op::IsDynamicShapeSupported,
                             Op::IsHighAddrSupported});
  }

  static bool IsSupported(const ZelkOpInfo_V2_0& info, std::string& reason) {
    if constexpr (std::is_base_of_v<Operator, Op>) {
      return kKind.IsSupported(info, reason);
    } else {
      return Op::IsSupported(info, reason);
    }
  }
  static bool IsActivationSupported(ActivationFunctionType activation) {
    if constexpr (std::is_base_of_v<Operator, Op>) {
      return kKind.IsActivationSupported(activation);
    } else {
      return Op::IsActivationSupported(activation);
    }
  }

  static OperatorHandle ZelkOpCreator(const ZelkOpInfo_V2_0& info, MemDelegateHandle&& delegate,
                                      const OperatorAllocator& allocator) {
    ZELK_LOG(DEBUG) << "[OP_INTERFACE][Create OP] opcode=" << info.opcode;
    void* memory = AllocateOperator(allocator, sizeof(Op), info.opcode);
    if (memory == nullptr) return {nullptr, ZelkOpBase::Destroy};
    if constexpr (std::is_base_of_v<Operator, Op>) {
      return {::new (memory) Op(info, std::move(delegate), kKind), ZelkOpBase::Destroy};
    } else {
      return {::new (memory) Op(info, std::move(delegate)), ZelkOpBase::Destroy};
    }
  }

 private:
  static constexpr OperatorKind kKind{Op::kName,
                                      *Op::kLogName == '\0' ? Op::kName : Op::kLogName,
                                      Op::IsSupported,
                                      Op::IsActivationSupported,
                                      Op::IsDynamicShapeSupported,
                                      Op::kLogsActivationQuestion};
};

}  // namespace brivon::zelk::ops
