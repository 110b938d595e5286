// Carries out the commands of a batch once more, on memory of its own and in any order that their
// events permit: the device promises no other.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace brivon::zelk::ops::test {

class Replay {
 public:
  struct Argument {
    std::string buffer;  // its name; empty for a number, and where there is no buffer
    int64_t number = 0;  // for a buffer the byte at which it begins
  };
  struct Launch {
    std::string kernel;
    std::string name;
    std::vector<Argument> arguments;
  };
  using Kernels = std::function<void(const Launch&)>;

  explicit Replay(void* batch);

  // As a batch shows it, in two lines.
  static Launch ReadLaunch(const std::string& text);

  // Rectangle copies and fills move bytes; launches are up to the caller.
  void Run(uint32_t seed, const Kernels& kernels);

  // By the names of the buffers. Both buffers of a memory in L1 are one.
  std::map<std::string, std::vector<int8_t>> memory;

 private:
  struct Command {
    std::string line;
    std::string details;
    std::vector<size_t> waits;
  };

  void CarryOut(const Command& command, const Kernels& kernels);

  std::vector<Command> commands_;
};

}  // namespace brivon::zelk::ops::test
