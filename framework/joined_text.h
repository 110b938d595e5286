// A short text put together from pieces, such as the name of a program: every tile needs one, so it
// takes no memory from the heap.
#pragma once

#include <initializer_list>
#include <string_view>

namespace brivon::zelk::ops {

class JoinedText {
 public:
  JoinedText(std::initializer_list<std::string_view> pieces) {
    for (const std::string_view piece : pieces) Add(piece);
  }
  JoinedText(std::string_view text) { Add(text); }
  JoinedText(const char* text) { Add(text); }
  // What goes beyond the capacity, which no program's name comes near, is left out.
  void Add(std::string_view piece) { size_ += piece.copy(text_ + size_, sizeof text_ - size_); }
  operator std::string_view() const { return {text_, size_}; }

 private:
  size_t size_ = 0;
  char text_[256];
};

}  // namespace brivon::zelk::ops
