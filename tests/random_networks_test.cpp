// What the library plans it also generates: hosts take its answers at their word.
#include "tests/random_networks.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <regex>
#include <set>
#include <sstream>

#include "tests/registered_operators.h"

namespace brivon::zelk::ops::test {
namespace {

constexpr uint32_t kSeeds = 150;  // enough to meet every known refusal

// Where it doesn't. An entry goes when that is mended; until then some network has to meet it.
struct KnownRefusal {
  const char* complaint;
  std::set<std::string> operators;
  bool NetworkOptions::*avoided_by = nullptr;  // for what no test could go on after
};
const KnownRefusal kKnownRefusals[] = {
    // Asked for the input tiles of an output tile, it answers with that tile.
    {"no tiles:",
     {"ARG_MAX", "ARG_MIN", "REDUCE_MIN", "REDUCE_MAX", "REDUCE_ANY", "SUM", "MEAN", "GATHER",
      "DEPTH_TO_SPACE", "custom_VLX_DEPTH_TO_SPACE", "SPACE_TO_DEPTH", "custom_SpaceToDepth",
      "custom_VLXEXT_PIXEL_SHUFFLE", "custom_VLXEXT_PIXEL_UNSHUFFLE"}},
    // Kernels aren't told enough about a tile inside the memory of its tensor.
    {"no kernel reaches across a pitch",
     {"DEPTH_TO_SPACE", "custom_VLX_DEPTH_TO_SPACE", "SPACE_TO_DEPTH", "custom_SpaceToDepth",
      "custom_VLXEXT_PIXEL_SHUFFLE", "custom_VLXEXT_PIXEL_UNSHUFFLE"}},
    {"no kernel searches a tile", {"ARG_MAX", "ARG_MIN"}},
    {"no kernel normalises a tile", {"LAYER_NORM"}},
    {"no kernel reads rows of", {"INSTANCE_NORM"}},
    {"no kernel begins inside of a row", {"INSTANCE_NORM"}},
    {"the kernel takes one row from the start of its memory", {"CEIL", "custom_CEIL"}},
    {"tensor cannot be reshaped to 1D",
     {"LOG", "custom_nn_Log", "ROUND", "custom_ROUND"},
     &NetworkOptions::shares_memory},
};

class RandomNetworksTest : public testing::TestWithParam<RandomOperator> {
 protected:
  // What stands in the way of this operator; its own options avoid what would end the process.
  std::vector<const char*> Expected(NetworkOptions& options) const {
    std::vector<const char*> expected;
    for (const KnownRefusal& refusal : kKnownRefusals) {
      if (refusal.operators.count(GetParam().name) == 0) continue;
      if (refusal.avoided_by != nullptr) {
        options.*refusal.avoided_by = false;
      } else {
        expected.push_back(refusal.complaint);
      }
    }
    return expected;
  }
};

TEST_P(RandomNetworksTest, GenerateWhatTheyPlan) {
  const std::string& name = GetParam().name;
  NetworkOptions options{.shows_complaints = true};
  const std::vector<const char*> expected = Expected(options);
  std::set<const char*> met;
  size_t tiles = 0;
  for (uint32_t seed = 0; seed < kSeeds; ++seed) {
    std::ostringstream transcript;
    const NetworkResult result = RunRandomNetwork(GetParam(), seed, transcript, options);
    tiles += result.tiles;
    for (const std::string& complaint : result.complaints) {
      const auto known = std::find_if(expected.begin(), expected.end(), [&](const char* text) {
        return complaint.find(text) != std::string::npos;
      });
      if (known == expected.end()) {
        ADD_FAILURE() << transcript.str();
      } else {
        met.insert(*known);
      }
    }
  }
  EXPECT_EQ(tiles > 0, name != "custom_VLX_TopK");  // which no program serves
  EXPECT_THAT(met, testing::UnorderedElementsAreArray(expected)) << "an entry may go";
}

// Few operators go by what the model left open.
TEST_P(RandomNetworksTest, SizesThatAreThereCount) {
  const std::set<std::string> others = {"GATHER",
                                        "GATHER_ELEMENTS",
                                        "LOG",
                                        "custom_nn_Log",
                                        "ROUND",
                                        "custom_ROUND",
                                        "custom_VLXEXT_GATHER_ELEMENTS"};
  if (others.count(GetParam().name) != 0) return;
  for (uint32_t seed = 0; seed < 50; ++seed) {
    std::ostringstream known, opened;
    RunRandomNetwork(GetParam(), seed, known);
    RunRandomNetwork(GetParam(), seed, opened, {.opens_sizes = true});
    ASSERT_EQ(known.str(), opened.str());
  }
}

TEST_P(RandomNetworksTest, OtherWordsGetTheSameAnswers) {
  NetworkOptions options;
  Expected(options);
  NetworkOptions reworded = options;
  reworded.in_other_words = true;
  for (uint32_t seed = 0; seed < 50; ++seed) {
    std::ostringstream usual, other;
    RunRandomNetwork(GetParam(), seed, usual, options);
    RunRandomNetwork(GetParam(), seed, other, reworded);
    ASSERT_EQ(usual.str(), other.str());
  }
}

INSTANTIATE_TEST_SUITE_P(All, RandomNetworksTest, testing::ValuesIn(RandomOperators()),
                         [](const auto& info) { return info.param.name; });

// A program's name without the words that say where operands lie.
std::string WithoutPlaces(const std::string& program) {
  static const std::regex places(
      "_(none|l1|L1|l2|L2|dram|in|out|temp|all|constant|elsewhere|mixed|[012]+)(?=_)|_bin$");
  return std::regex_replace(program, places, "");
}

// Few placements have a program, but a name that differs in more is misspelt.
TEST_P(RandomNetworksTest, AskForProgramsThatExistSomewhere) {
  std::set<std::string> known;
  std::ifstream list(ZELK_PROGRAM_LIST);
  for (std::string name, rest; list >> name && std::getline(list, rest);) {
    known.insert(WithoutPlaces(name.substr(name.rfind(':') + 1)));
  }
  NetworkOptions options{.logs_everything = true};
  Expected(options);
  for (uint32_t seed = 0; seed < 20; ++seed) {
    std::ostringstream transcript;
    for (const std::string& program :
         RunRandomNetwork(GetParam(), seed, transcript, options).missing_programs) {
      EXPECT_EQ(known.count(WithoutPlaces(program)), 1u) << program;
    }
  }
}

TEST(RandomOperatorsTest, NoRegistrationIsLeftOut) {
  std::set<std::string> missing;
  for (const auto& [opcode, name] : RegisteredOperators()) missing.insert(name);
  for (const RandomOperator& op : RandomOperators()) missing.erase(op.name);
  EXPECT_THAT(missing, testing::IsEmpty()) << "each wants a row in random_descriptions.cpp";
}

}  // namespace
}  // namespace brivon::zelk::ops::test
