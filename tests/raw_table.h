// Reads a FlatBuffers table by its layout alone, so that the wire form has a witness besides the
// schema and FlatBuffers' own code.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <vector>

namespace brivon::zelk::ops::test {

class RawTable {
 public:
  static RawTable Root(const unsigned char* buffer) { return RawTable(Follow(buffer)); }

  // The offsets of the fields that are there: "6 8 14".
  std::string Slots() const {
    std::string slots;
    for (int slot = 4; slot < Load<uint16_t>(Layout()); slot += 2)
      if (Has(slot)) slots += (slots.empty() ? "" : " ") + std::to_string(slot);
    return slots;
  }

  bool Has(int slot) const { return Field(slot) != nullptr; }

  template <class Value>
  Value Get(int slot) const {
    const unsigned char* field = Field(slot);
    EXPECT_NE(field, nullptr) << "slot " << slot;
    if (!field) return {};
    EXPECT_EQ((field - table_) % sizeof(Value) % 4, 0u) << "slot " << slot << " is narrower";
    return Load<Value>(field);
  }

  RawTable Table(int slot) const { return RawTable(Target(slot)); }

  RawTable Table(int slot, uint32_t index) const {
    const unsigned char* list = Target(slot);
    EXPECT_LT(index, Load<uint32_t>(list));
    return RawTable(Follow(list + 4 + 4 * index));
  }

  template <class Value>
  std::vector<Value> List(int slot) const {
    const unsigned char* list = Target(slot);
    std::vector<Value> values(Load<uint32_t>(list));
    if (!values.empty()) std::memcpy(values.data(), list + 4, values.size() * sizeof(Value));
    return values;
  }

  std::string Text(int slot) const {
    const std::vector<char> text = List<char>(slot);
    return {text.begin(), text.end()};
  }

  // Takes a field out of the buffer, here and in all tables that have the same fields.
  void Remove(int slot) const {
    std::memset(const_cast<unsigned char*>(Layout()) + slot, 0, sizeof(uint16_t));
  }

  // Where the field's list or table begins.
  const unsigned char* Target(int slot) const {
    const unsigned char* field = Field(slot);
    if (!field) throw std::runtime_error("nothing in slot " + std::to_string(slot));
    return Follow(field);
  }

 private:
  explicit RawTable(const unsigned char* table) : table_(table) {}

  template <class Value>
  static Value Load(const unsigned char* at) {
    Value value;
    std::memcpy(&value, at, sizeof(value));
    return value;
  }

  static const unsigned char* Follow(const unsigned char* at) { return at + Load<uint32_t>(at); }

  const unsigned char* Layout() const { return table_ - Load<int32_t>(table_); }

  const unsigned char* Field(int slot) const {
    const uint16_t offset =
        slot < Load<uint16_t>(Layout()) ? Load<uint16_t>(Layout() + slot) : uint16_t{0};
    return offset ? table_ + offset : nullptr;
  }

  const unsigned char* table_;
};

}  // namespace brivon::zelk::ops::test
