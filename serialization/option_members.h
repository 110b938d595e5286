// The option classes as data, for everything that treats them alike.
#pragma once

#include <tuple>
#include <type_traits>

#include "zelk/builtin_options.h"

namespace brivon::zelk::ops {

template <class Options, class Type>
struct OptionMember {
  const char* name;
  Type Options::*pointer;
  const char* texts[4] = {};  // of the values 0 to 3, for an int32_t that stands for a choice
};

template <class Options>
struct OptionMembers;

// The tuple of a class's members, in order.
template <class Options>
inline constexpr const auto& kOptionMembers = OptionMembers<Options>::kTuple;

template <class Options>
inline constexpr size_t kMemberCount = std::tuple_size_v<decltype(OptionMembers<Options>::kTuple)>;

#define ZELK_MEMBER(Type, name, ...) OptionMember<Options, Type>{#name, &Options::name},
#define ZELK_CODE(name, value, ...) \
  OptionMember<Options, int32_t>{#name, &Options::name, {__VA_ARGS__}},
#define ZELK_OPTIONS(code, Class, ...)               \
  template <>                                        \
  struct OptionMembers<Class> {                      \
    using Options = Class;                           \
    static constexpr std::tuple kTuple{__VA_ARGS__}; \
  };
#include "zelk/builtin_options.def"

// Calls `visit` with the std::type_identity of the class that has the code; false when none has.
template <class Visitor>
bool VisitOptionsClass(int32_t options_type, Visitor&& visit) {
  switch (options_type) {
#define ZELK_OPTIONS(code, Class, ...)  \
  case code:                            \
    visit(std::type_identity<Class>{}); \
    return true;
#include "zelk/builtin_options.def"
  }
  return false;
}

// Calls `visit` with each member of the class, in order.
template <class Options, class Visitor>
void ForEachMember(Visitor&& visit) {
  std::apply([&](const auto&... member) { (visit(member), ...); }, kOptionMembers<Options>);
}

}  // namespace brivon::zelk::ops
