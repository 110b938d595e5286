// A host that takes single operators from their description to the device work of each tile, as a
// compiler does: it cuts tensors only where the library's own answers plan a cut. What else a host
// may choose, like the memory of a tile, follows from a seed.
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

#include "tests/random_descriptions.h"

namespace brivon::zelk::ops::test {

struct NetworkOptions {
  bool shows_complaints = false;  // in the transcript
  bool logs_everything = false;   // and tells the programs that are missing
  // What the host may choose:
  bool shares_memory = true;  // to leave tiles in the memory of their whole tensor
};

struct NetworkResult {
  size_t tiles = 0;  // that were handed over
  // One for each tile that the library turned away or logged an error for, unless that only says
  // that no program serves where the operands lie, and for answers that don't make tiles.
  std::vector<std::string> complaints;
  std::vector<std::string> missing_programs;  // that the library asked for
};

// The transcript holds what passes between host and library.
NetworkResult RunRandomNetwork(const RandomOperator& op, uint32_t seed, std::ostream& transcript,
                               const NetworkOptions& options = {});

}  // namespace brivon::zelk::ops::test
