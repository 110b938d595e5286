// What writing and reading the schema's tables have in common.
#pragma once

#include <utility>
#include <vector>

#include "ZelkSchema_generated.h"

namespace brivon::zelk::ops::flatbuf {

template <class Table>
using TableVector = flatbuffers::Vector<flatbuffers::Offset<Table>>;

// A list of tables, each made by `create` from one element.
template <class Element, class Create>
auto CreateTables(flatbuffers::FlatBufferBuilder& builder, const std::vector<Element>& elements,
                  Create create) {
  std::vector<decltype(create(elements[0]))> tables;
  tables.reserve(elements.size());
  for (const Element& element : elements) tables.push_back(create(element));
  return builder.CreateVector(tables);
}

inline flatbuffers::Offset<TableVector<ZelkSchema::PaddingPair>> CreatePads(
    flatbuffers::FlatBufferBuilder& builder, const std::vector<std::pair<int, int>>& pads) {
  return CreateTables(builder, pads, [&](const std::pair<int, int>& pad) {
    return ZelkSchema::CreatePaddingPair(builder, pad.first, pad.second);
  });
}

// The wire value of a host's enumeration value, 0 when the schema doesn't list it.
template <class Enum>
Enum ToListed(int32_t value) {
  const bool listed = value >= 0 && value <= static_cast<int32_t>(Enum::MAX);
  return listed ? static_cast<Enum>(value) : Enum{};
}

// A table without fields in place of a missing one, so that every field reads as its default.
template <class Table>
const Table& OrEmpty(const Table* table) {
  // The table starts at its last four bytes, the distance to its own empty list of fields.
  alignas(4) static constexpr uint8_t kEmpty[] = {4, 0, 4, 0, 4, 0, 0, 0};
  return table ? *table : *reinterpret_cast<const Table*>(kEmpty + 4);
}

// The i-th table of a list, null where the list holds no offset.
template <class Table>
const Table* TableAt(const TableVector<Table>& tables, flatbuffers::uoffset_t i) {
  const uint8_t* offset = tables.Data() + i * sizeof(flatbuffers::uoffset_t);
  return flatbuffers::ReadScalar<flatbuffers::uoffset_t>(offset) ? tables.Get(i) : nullptr;
}

template <class Value, class Wire>
void ReadVector(const flatbuffers::Vector<Wire>* from, std::vector<Value>& to) {
  static_assert(FLATBUFFERS_LITTLEENDIAN && sizeof(Value) == sizeof(Wire));
  if (!from) return;
  const auto* values = reinterpret_cast<const Value*>(from->Data());
  to.assign(values, values + from->size());
}

inline void ReadPads(const TableVector<ZelkSchema::PaddingPair>* from,
                     std::vector<std::pair<int, int>>& to) {
  if (!from) return;
  to.reserve(from->size());
  for (flatbuffers::uoffset_t i = 0; i < from->size(); ++i) {
    const ZelkSchema::PaddingPair& pad = OrEmpty(TableAt(*from, i));
    to.emplace_back(pad.first(), pad.second());
  }
}

}  // namespace brivon::zelk::ops::flatbuf
