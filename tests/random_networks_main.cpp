// Prints what the library answers to random networks. The same seeds give the same text, so that
// two builds can be compared:
//
//   export LD_LIBRARY_PATH=BUILD:BUILD/platform
//   zelk_random_networks FIRST_SEED COUNT [OPERATOR] [--errors]
//
// Without an operator all take turns. ERROR lines are only shown on request.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <iostream>
#include <string>
#include <vector>

#include "tests/random_networks.h"

using namespace brivon::zelk::ops::test;

int main(int argc, char** argv) {
  std::vector<std::string> arguments(argv + 1, argv + argc);
  const bool shows_errors = std::erase(arguments, "--errors") > 0;
  std::vector<RandomOperator> operators = RandomOperators();
  if (arguments.size() == 3) {
    std::erase_if(operators, [&](const RandomOperator& op) { return op.name != arguments[2]; });
  }
  const auto is_number = [](const std::string& text) {
    return !text.empty() && text.size() < 10 && text.find_first_not_of("0123456789") == text.npos;
  };
  if (arguments.size() < 2 || arguments.size() > 3 || !is_number(arguments[0]) ||
      !is_number(arguments[1]) || operators.empty()) {
    std::cerr << "usage: " << argv[0] << " FIRST_SEED COUNT [OPERATOR] [--errors]\noperators:";
    for (const RandomOperator& op : RandomOperators()) std::cerr << " " << op.name;
    std::cerr << "\n";
    return 1;
  }

  // The library ends the process where it can't go on. Then another takes over with the next seed.
  const auto end = std::stoul(arguments[0]) + std::stoul(arguments[1]);
  auto& next = *static_cast<unsigned long*>(
      mmap(nullptr, sizeof end, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  next = std::stoul(arguments[0]);
  std::cout << std::unitbuf;
  while (next < end) {
    if (fork() == 0) {
      while (next < end) {
        const auto seed = static_cast<uint32_t>(next++);
        RunRandomNetwork(operators[seed % operators.size()], seed, std::cout,
                         {.shows_complaints = shows_errors});
      }
      return 0;
    }
    int status = 0;
    wait(&status);
    if (WIFSIGNALED(status)) std::cout << "\nended by signal " << WTERMSIG(status) << "\n";
  }
}
