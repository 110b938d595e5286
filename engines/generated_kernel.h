// Kernels that a generator made: their arguments have names, and a tile runs on the program that
// was built for the memory of its operands. generated_arguments.h makes their lists from a tile.
#pragma once

#include "framework/operator.h"

namespace brivon::zelk::ops {

// Its programs are called <name>_<tag>_L1_L2_L1_bin, with the place of each buffer argument.
struct GeneratedKernel {
  const char* name;
  const char* tag = nullptr;  // tells kernels of one name apart; the names of some programs lack it
  bool only_in_l1 = false;    // a single program, <name>_<tag>_L1_bin, serves operands in L1 alone
  // Where the operands' placement has no program, the empty kernel runs on a single work item
  // without a job name; if this is set, it runs as the kernel itself would.
  bool empty_kernel_stands_in = false;
  // What the ERROR line for such a placement says, where an operator has words of its own.
  const char* no_program = nullptr;
};

class GeneratedArguments;

// Appends one launch. False, after an ERROR line, when it didn't happen; an argument that the
// runtime refuses ends the process. The options only show in the log, in front of the kernel's own.
bool LaunchGenerated(const Tile& tile, const GeneratedKernel& kernel,
                     const GeneratedArguments& arguments, const char* options = " -DHALIDE_GEN ");

}  // namespace brivon::zelk::ops
