// The DEBUG lines of one call of the host. An operator lists what it works out, each value behind
// the text that introduces it:
//
//   log({{"prefer_direction=", axis}, {"preferShape[<i>]=", tile.dims}});
//
// That writes "[VLX NN] ChannelShuffle::GetTileInfo: prefer_direction=2" and a line for each
// dimension; "ui_input_<nhwc> = " calls four of them "ui_input_n" to "ui_input_c". A value that is
// work to make is given as a function. While DEBUG lines are off, nothing is made or put together.
#pragma once

#include <concepts>
#include <initializer_list>
#include <ranges>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "framework/log.h"

namespace brivon::zelk::ops {

// The text with each mark, such as "<name>", replaced by what it stands for.
using Meanings = std::initializer_list<std::pair<std::string_view, std::string_view>>;
std::string Complete(std::string text, Meanings meanings);

class LoggedValue {
 public:
  LoggedValue(const char* text) : text_(text) {}
  // The value is read when the line is written, so it may be a temporary of the same statement.
  template <class Value>
  LoggedValue(const char* text, const Value& value)
      : text_(text), value_(&value), write_(WriteValue<Value>) {}

  void Write(const std::string& start) const { write_(start + text_, value_); }

 private:
  static void WriteLine(const std::string& line, const void* = nullptr);
  // The line for one element of several.
  static std::string LineFor(size_t i, const std::string& line);

  template <class Value>
  static void WriteValue(const std::string& line, const void* pointer) {
    const Value& value = *static_cast<const Value*>(pointer);
    if constexpr (std::invocable<const Value&>) {
      const auto made = value();
      WriteValue<decltype(made)>(line, &made);
    } else if constexpr (std::ranges::range<const Value&> &&
                         !std::convertible_to<const Value&, std::string_view>) {
      size_t i = 0;
      for (const auto& element : value) {
        WriteValue<std::decay_t<decltype(element)>>(LineFor(i++, line), &element);
      }
    } else {
      if constexpr (std::is_arithmetic_v<Value>) {
        WriteLine(TextOf(line, +value));
      } else {
        WriteLine(TextOf(line, value));
      }
    }
  }

  const char* text_;
  const void* value_ = nullptr;
  void (*write_)(const std::string& line, const void* value) = WriteLine;
};

class CallLog {
 public:
  // The names are those of the operator, here and in the description; both outlive the log.
  CallLog(std::string_view name, std::string_view opname, const char* method)
      : name_(name), opname_(opname), method_(method), is_on_(IsLogEnabled(OPLogSeverity::DEBUG)) {}
  // Never writes anything.
  CallLog() : method_(""), is_on_(false) {}

  bool is_on() const { return is_on_; }

  void operator()(std::initializer_list<LoggedValue> values) const {
    operator()("<name>::<method>: ", values);
  }
  // The same with another start for every line.
  void operator()(const char* start, std::initializer_list<LoggedValue> values) const {
    if (is_on_) Write(start, values);
  }

  // Fills in <name>, <opname> and <method>.
  std::string Complete(std::string text) const {
    return ops::Complete(std::move(text),
                         {{"<name>", name_}, {"<opname>", opname_}, {"<method>", method_}});
  }

 private:
  void Write(const char* start, std::initializer_list<LoggedValue> values) const;

  std::string_view name_;
  std::string_view opname_;
  const char* method_;
  bool is_on_;
};

}  // namespace brivon::zelk::ops
