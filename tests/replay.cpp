/*
 * Reads the text of a recorded batch back into commands and carries them out on plain byte
 * vectors. The constructor pairs each command with the indices of the commands it waits for, Run
 * picks an order that respects them, and CarryOut either moves the bytes or hands a launch to the
 * caller's function. The buffers are looked up in memory with at(), so the caller must have
 * entered each one, large enough, before Run.
 */
#include "tests/replay.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <numeric>
#include <random>
#include <sstream>

#include "platform/device_runtime.h"

namespace brivon::zelk::ops::test {
namespace {

// Whatever is not a digit only separates numbers, so signs and words vanish, while a digit inside
// a word would count as a number. CarryOut therefore checks how many came out.
std::vector<size_t> NumbersIn(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](char c) { return c < '0' || c > '9'; }, ' ');
  std::istringstream words(text);
  return {std::istream_iterator<size_t>(words), {}};
}

// "SrcX_0" of "SrcX_0.fast+0".
std::string BufferName(const std::string& place) {
  const std::string name = place.substr(0, place.rfind('+'));
  const size_t ending = name.rfind(".fast");
  return name.substr(0, ending);
}

// The places of a block's rows. The numbers are the region, then position and pitches.
std::vector<size_t> Rows(const size_t* region, const size_t* place) {
  // Four positions are followed by three pitches in bytes. With two rows, position 1 1 0 0 and a
  // row pitch of 8, the rows begin at 1 + 1 * 8 = 9 and 1 + 2 * 8 = 17. The length of a row,
  // region[0], is left to the caller.
  const size_t *position = place, *pitch = place + 4;
  std::vector<size_t> rows;
  for (size_t block = 0; block < region[3]; ++block) {
    for (size_t plane = 0; plane < region[2]; ++plane) {
      for (size_t row = 0; row < region[1]; ++row) {
        rows.push_back(position[0] + (position[1] + row) * pitch[0] +
                       (position[2] + plane) * pitch[1] + (position[3] + block) * pitch[2]);
      }
    }
  }
  return rows;
}

std::vector<Replay::Argument> ReadArguments(const std::string& details) {
  std::vector<Replay::Argument> arguments;
  std::istringstream list(details);
  for (std::string text; std::getline(list >> std::ws, text, ',');) {
    std::istringstream words(text);
    std::string kind, value;
    words >> kind >> value;
    // This goes before the test of the kind, since a null buffer has no "+" and no number to
    // parse.
    if (value == "null") {
      arguments.push_back({});
    } else if (kind != "buffer") {
      arguments.push_back({"", std::stoll(value)});
    } else {
      arguments.push_back({BufferName(value), std::stoll(value.substr(value.rfind('+') + 1))});
    }
  }
  return arguments;
}

}  // namespace

Replay::Launch Replay::ReadLaunch(const std::string& text) {
  std::istringstream lines(text);
  std::string what, program, name, details;
  lines >> what >> program;
  std::getline(lines, name);
  std::getline(lines, details);
  // Without a quote, find gives npos and the sum wraps to 0, which stands for a launch that has no
  // name.
  const size_t begin = name.find('"') + 1;
  return {program.substr(program.find(':') + 1),
          begin == 0 ? "" : name.substr(begin, name.rfind('"') - begin), ReadArguments(details)};
}

Replay::Replay(void* batch) {
  std::istringstream text(zelk_platform::BatchText(batch));
  for (std::string line; std::getline(text, line);) {
    // An indented line belongs to the command above it, so the text must not begin with one.
    if (line.starts_with("  ")) {
      commands_.back().details = line;
    } else {
      commands_.push_back({line, "", {}});
    }
  }
  const std::vector<std::vector<size_t>> waits = zelk_platform::BatchWaits(batch);
  // Waits are matched to commands by position; at() throws if the batch reports fewer of them than
  // its text has commands.
  for (size_t i = 0; i < commands_.size(); ++i) commands_[i].waits = waits.at(i);
}

void Replay::Run(uint32_t seed, const Kernels& kernels) {
  // A command with a low rank stays behind until nothing else can go on without it.
  std::vector<size_t> ranked(commands_.size());
  std::iota(ranked.begin(), ranked.end(), 0);
  std::shuffle(ranked.begin(), ranked.end(), std::mt19937(seed));
  std::vector<bool> done(commands_.size());
  const auto is_ready = [&](size_t i) {
    const std::vector<size_t>& waits = commands_[i].waits;
    return std::all_of(waits.begin(), waits.end(), [&](size_t waited) { return done[waited]; });
  };
  while (!ranked.empty()) {
    // The search starts from the front each time. With the ranking 2, 0, 1 and command 2 waiting
    // for 0, the order becomes 0, 2, 1. Some remaining command must be ready, which holds as long
    // as commands wait only for earlier ones.
    const auto next = std::find_if(ranked.begin(), ranked.end(), is_ready);
    CarryOut(commands_[*next], kernels);
    done[*next] = true;
    ranked.erase(next);
  }
}

void Replay::CarryOut(const Command& command, const Kernels& kernels) {
  std::istringstream words(command.line);
  std::string what;
  words >> what;
  if (what == "launch") return kernels(ReadLaunch(command.line + "\n" + command.details));
  // "rectangle in+0 -> out+0" or, for a fill, "rectangle out+0 mode 2".
  std::string rectangle, place, arrow, target;
  words >> rectangle >> place >> arrow >> target;
  const std::vector<size_t> numbers = NumbersIn(command.details);
  const size_t* region = numbers.data();
  if (what == "copy") {
    // 4 numbers for the region, then 7 for each side. A failed assertion leaves only this
    // function, and Run goes on with the next command.
    ASSERT_EQ(numbers.size(), 18u) << command.line;
    const int8_t* from = memory.at(BufferName(place)).data();
    int8_t* to = memory.at(BufferName(target)).data();
    const std::vector<size_t> sources = Rows(region, region + 4),
                              targets = Rows(region, region + 11);
    for (size_t i = 0; i < sources.size(); ++i) {
      std::copy_n(from + sources[i], region[0], to + targets[i]);
    }
  } else {
    // A fill has one side only: 4 + 7 numbers.
    ASSERT_EQ(numbers.size(), 11u) << command.line;
    int8_t* to = memory.at(BufferName(place)).data();
    for (size_t row : Rows(region, region + 4)) std::fill_n(to + row, region[0], 0);
  }
}

}  // namespace brivon::zelk::ops::test
