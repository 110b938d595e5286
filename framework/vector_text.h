// A list of numbers as text: "1 2 3".
#pragma once

#include <string>
#include <vector>

namespace brivon::zelk::ops {

template <class T>
std::string VecToString(std::vector<T> values) {
  std::string text;
  for (const T& value : values) {
    if (!text.empty()) text += ' ';
    text += std::to_string(value);
  }
  return text;
}

}  // namespace brivon::zelk::ops
