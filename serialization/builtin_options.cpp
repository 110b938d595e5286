#include "zelk/builtin_options.h"

#include <iterator>
#include <ostream>
#include <string_view>

#include "serialization/option_members.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

#define ZELK_VALUE(value) #value,
#define ZELK_ENUM(Name, ...)                                                   \
  static constexpr const char* k##Name##Names[] = {__VA_ARGS__ nullptr};       \
  const char* const* EnumNames##Name() { return k##Name##Names; }              \
  const char* EnumName(Name value) {                                           \
    const auto index = static_cast<uint32_t>(value);                           \
    return index < std::size(k##Name##Names) - 1 ? k##Name##Names[index] : ""; \
  }                                                                            \
  std::ostream& operator<<(std::ostream& out, Name value) { return out << EnumName(value); }
#include "zelk/builtin_enumerations.def"

const char* EnumName(OwnOperator value) {
  switch (value) {
    case OwnOperator::CHANNEL_SHUFFLE:
      return "CHANNEL_SHUFFLE";
    case OwnOperator::CROP_AND_RESIZE:
      return "CROP_AND_RESIZE";
    case OwnOperator::DETECTION_POSTPROCESS:
      return "DETECTION_POSTPROCESS";
    case OwnOperator::INSTANCE_NORM:
      return "INSTANCE_NORM";
    case OwnOperator::LAYER_NORM:
      return "LAYER_NORM";
    case OwnOperator::GATHER_ELEMENTS:
      return "GATHER_ELEMENTS";
  }
  return "";
}

namespace {

template <class Value>
void Print(std::ostream& out, const Value& value) {
  out << value;
}

void Print(std::ostream& out, const std::pair<int, int>& pad) {
  out << "(" << pad.first << ", " << pad.second << ")";
}

template <class Element>
void Print(std::ostream& out, const std::vector<Element>& elements) {
  out << "[";
  for (const Element& element : elements) {
    out << "[";
    Print(out, element);
    out << "]";
  }
  out << "]";
}

template <class Options, class Type>
void PrintMember(std::ostream& out, const Options& options,
                 const OptionMember<Options, Type>& member) {
  if (std::is_same_v<Options, GridSampler2DOptions> &&
      member.name == std::string_view("mOptionFlag"))
    return;
  out << (std::is_same_v<Options, QLSTMV2Options> ? "      " : "      .") << member.name << " = ";
  const Type& value = options.*member.pointer;
  if constexpr (std::is_same_v<Type, int32_t>) {
    if (member.texts[0]) {
      const char* text = value >= 0 && value < 4 ? member.texts[value] : nullptr;
      out << (text ? text : "Unknown");
      return;
    }
  }
  Print(out, value);
}

template <class Plain>
void FreeStorage(Plain&) {}

// Leaves the list empty, so that freeing it again does no harm.
template <class Element>
void FreeStorage(std::vector<Element>& list) {
  std::vector<Element>().swap(list);
}

void FreeStorage(Padding& padding) { FreeStorage(padding.pad_size); }

}  // namespace

std::ostream& operator<<(std::ostream& out, const Padding& padding) {
  Print(out, padding.pad_size);
  return out;
}

std::ostream& operator<<(std::ostream& out, const BuiltinOptionsBase& object) {
  const bool known =
      VisitOptionsClass(object.mOptionsType, [&]<class Options>(std::type_identity<Options>) {
        out << object.mOptionsType;
        ForEachMember<Options>([&](const auto& member) {
          PrintMember(out, static_cast<const Options&>(object), member);
        });
      });
  if (!known) out << "Unknown BuiltinOptionsBase obj: " << object.mOptionsType;
  return out;
}

void V1_0::ZelkOpInfo_V1_0::Clear() const {
  if (!option) return;
  VisitOptionsClass(option->mOptionsType, [&]<class Options>(std::type_identity<Options>) {
    ForEachMember<Options>(
        [&](const auto& member) { FreeStorage(static_cast<Options&>(*option).*member.pointer); });
  });
}

}  // namespace brivon::zelk::ops
