// Descriptions of single operators, made from a seed: element types, shapes, broadcasts, options,
// quantisation and constants as a compiler may bring them. The library needn't support each.
#pragma once

#include <deque>
#include <initializer_list>
#include <memory>
#include <nlohmann/json.hpp>
#include <random>
#include <string>
#include <vector>

#include "tests/host.h"
#include "zelk/builtin_options.h"

namespace brivon::zelk::ops::test {

// The same numbers everywhere, which the standard distributions don't promise.
class Random {
 public:
  explicit Random(uint32_t seed) : numbers_(seed) {}

  uint32_t Below(size_t end) { return static_cast<uint32_t>(numbers_() % end); }
  uint32_t Between(uint32_t first, uint32_t last) { return first + Below(last - first + 1); }
  bool OneIn(uint32_t n) { return Below(n) == 0; }
  template <class Value>
  Value Pick(std::initializer_list<Value> values) {
    return values.begin()[Below(values.size())];
  }
  // Mostly small and uneven; some rows are longer than kernels take at once.
  std::vector<uint32_t> Shape(uint32_t lowest_rank = 1, uint32_t highest_rank = 4) {
    std::vector<uint32_t> dims(Between(lowest_rank, highest_rank));
    for (uint32_t& size : dims) size = Between(1, 9);
    if (OneIn(3)) dims.back() = Pick({32, 64, 65, 100, 130, 300});
    return dims;
  }

 private:
  std::mt19937 numbers_;
};

struct OperatorFamily;

// An entry of the library's list.
struct RandomOperator {
  std::string name;  // for people
  int32_t opcode;
  std::string custom_opname = {};
  const OperatorFamily* family = nullptr;  // that makes its descriptions

  RandomOperator(BuiltinOperator op) : name(EnumName(op)), opcode(static_cast<int32_t>(op)) {}
  RandomOperator(OwnOperator op) : name(EnumName(op)), opcode(static_cast<int32_t>(op)) {}
  RandomOperator(const char* opname)
      : name(std::string("custom_") + opname), opcode(kCustomOpcode), custom_opname(opname) {}
};
inline void PrintTo(const RandomOperator& op, std::ostream* out) { *out << op.name; }
const std::vector<RandomOperator>& RandomOperators();

class RandomDescription {
 public:
  RandomDescription(const RandomOperator& op, Random& random);
  RandomDescription(const RandomDescription&) = delete;  // the description points into it
  RandomDescription& operator=(const RandomDescription&) = delete;

  ZelkOpInfo_V2_0 info;

  // For those who make it.
  template <class Opcode>
  bool Is(Opcode opcode) const {
    return info.opcode == static_cast<int32_t>(opcode);
  }
  Tensor_V2_0 Constant(TensorDataType type, std::vector<uint32_t> values) {
    const auto count = static_cast<uint32_t>(values.size());
    return MakeConstant(type, {count}, constants_.emplace_back(std::move(values)));
  }
  template <class Options>
  void SetOptions(const Options& options) {
    options_ = std::make_shared<Options>(options);
    info.option = options_.get();
  }
  // Only custom operators take them as a text.
  void SetTextOptions(const nlohmann::json& options) {
    if (!Is(BuiltinOperator::CUSTOM)) return;
    text_ = options.dump();
    info.custom_option = text_.c_str();
    info.custom_option_size = static_cast<uint32_t>(text_.size() + 1);
  }

 private:
  std::shared_ptr<BuiltinOptionsBase> options_;
  std::string text_;
  std::deque<std::vector<uint32_t>> constants_;
};

}  // namespace brivon::zelk::ops::test
