// A host that takes single operators from their description to the device work of each tile, as a
// compiler does: it cuts tensors only where the library's own answers plan a cut. What else a host
// may choose, like the memory of a tile, follows from a seed.
#pragma once

#include <functional>
#include <iosfwd>
#include <string>
#include <vector>

#include "tests/random_descriptions.h"

namespace brivon::zelk::ops::test {

// Where the host took a tile from, how it handed it over, and what the library appended for it.
struct GeneratedTile {
  const ZelkOpInfo_V2_0& info;
  const std::vector<ShapeOffset>& inputs;
  const std::vector<ShapeOffset>& outputs;
  const TileJob_V2_0& job;
  const std::string& appended;
};

struct NetworkOptions {
  bool shows_complaints = false;  // in the transcript
  bool logs_everything = false;   // and tells the programs that are missing
  std::function<void(const GeneratedTile&)> sees_tile = {};
  // What the host may choose:
  bool shares_memory = true;  // to leave tiles in the memory of their whole tensor
  // To hand over inputs that aren't cut like the output, and tensors that are part of larger ones.
  bool hands_over_more = false;
  // To say that the model left sizes open which are there by now.
  bool opens_sizes = false;
  // To write tiles in more dimensions than tensors have, and without what goes without saying.
  bool in_other_words = false;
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
