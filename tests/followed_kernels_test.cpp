// Kernels that compute element by element are told where each operand begins and how far apart its
// elements lie. Here their arguments are followed to every element, as the kernels do it.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <numeric>
#include <sstream>

#include "framework/broadcast.h"
#include "framework/data_type.h"
#include "framework/record_extents.h"
#include "tests/random_networks.h"
#include "tests/replay.h"

namespace brivon::zelk::ops::test {
namespace {

using Four = std::array<int64_t, 4>;  // outermost dimension first

// A kernel's way through one operand, in bytes.
struct Path {
  int64_t element;  // the size of one
  int64_t first;    // where the first lies
  Four strides = {};
};

struct Walk {
  std::vector<Path> paths;  // the output last
  Four extents = {1, 1, 1, 1};

  // Of the elements that the kernel takes together, one group after the other.
  std::vector<int64_t> Places() const {
    std::vector<int64_t> places;
    const auto [n, h, w, c] = extents;
    for (int64_t i = 0; i < n * h * w * c; ++i) {
      const Four at = {i / (c * w * h), i / (c * w) % h, i / c % w, i % c};
      for (const auto& [element, first, strides] : paths) {
        places.push_back(std::inner_product(at.begin(), at.end(), strides.begin(), first));
      }
    }
    return places;
  }
};

// Elements belong together that have the same position in their tensors, but for dimensions in
// which a tensor has a single element for all positions.
Walk ByPosition(const GeneratedTile& tile) {
  const RecordExtents from = FourEntries(tile.outputs[0].second);
  Walk walk;
  const auto add = [&](const Tensor_V2_0& tensor, const ShapeOffset& cut,
                       const TileTensorInfo_V2_0& stored) {
    const RecordExtents whole = FourEntries(tensor.shape);
    const RecordExtents start = FourEntries(cut.second);
    const TileExtents memory(stored);
    Path path{ElementSize(tensor.type), 0};
    int64_t stride = path.element;
    for (size_t d = 4; d-- > 0; stride *= memory.pitch[d]) {
      path.first += stride * memory.offset[d];
      if (whole[d] == 1) continue;
      path.first += stride * (int64_t{from[d]} - start[d]);
      path.strides[d] = stride;
    }
    walk.paths.push_back(path);
  };
  for (size_t i = 0; i < tile.inputs.size(); ++i) {
    add(tile.info.inputs[i], tile.inputs[i], tile.job.inputs[i]);
  }
  add(tile.info.outputs[0], tile.outputs[0], tile.job.outputs[0]);
  const RecordExtents extents = FourEntries(tile.outputs[0].first);
  std::copy(extents.begin(), extents.end(), walk.extents.begin());
  return walk;
}

using Arguments = std::function<int64_t()>;  // one after the other

// Kernels of the elementwise template.
void ReadTemplate(Walk& walk, const Arguments& next, bool broadcasts, bool is_padded) {
  const auto read = [&next](Four& values, size_t begin = 0, size_t end = 4) {
    std::generate(values.begin() + begin, values.begin() + end, next);
  };
  if (!broadcasts) {
    for (Path& path : walk.paths) {
      read(path.strides, is_padded ? 0 : 2, 3);
      path.strides[3] = path.element;
    }
    read(walk.extents, is_padded ? 0 : 3);
    if (!is_padded) read(walk.extents, 2, 3);  // the rows come last
    return;
  }
  read(walk.extents);
  next();  // that it broadcasts
  for (Path& path : walk.paths) {
    read(path.strides);
    if (&path != &walk.paths.back()) path.first += next() * path.element;
  }
  for (size_t begin = 1; begin < 4; ++begin) {
    if (next() == 0) continue;  // otherwise all run on without gaps from this dimension inwards
    for (Path& path : walk.paths) {
      int64_t stride = path.element;
      for (size_t d = 4; d-- > begin; stride *= walk.extents[d]) path.strides[d] = stride;
    }
  }
}

// Generated kernels, which count in elements.
void ReadGenerated(Walk& walk, const Arguments& next, bool broadcasts,
                   const ZelkOpInfo_V2_0& info) {
  const auto read = [&next](Four& values, size_t count = 4) {  // innermost dimension first
    while (count > 0) values[--count] = static_cast<int32_t>(next());
  };
  const auto skip_rescaling = [&] {
    const TensorDataType type = info.inputs[0].type;
    if (type != TensorDataType::Int8 && type != TensorDataType::UInt8) return;
    for (int i = 0; i < 3; ++i) next();
  };
  Path& output = walk.paths.back();
  for (Path& path : walk.paths) {
    if (&path != &output || info.outputs[0].type != TensorDataType::Bool) skip_rescaling();
    path.strides[3] = 1;
    if (&path != &output && broadcasts) read(path.strides);
  }
  for (Path& path : walk.paths) {
    if (&path == &output) read(walk.extents);
    Four origin;
    read(origin);
    if (&path == &output || !broadcasts) read(path.strides, 3);
    for (int64_t& stride : path.strides) stride *= path.element;
    path.first -=
        std::inner_product(origin.begin(), origin.end(), path.strides.begin(), int64_t{0});
  }
}

Walk ByArguments(const GeneratedTile& tile) {
  const Replay::Launch launch = Replay::ReadLaunch(tile.appended);
  size_t read = 0;
  const Arguments next = [&] { return launch.arguments.at(read++).number; };
  Walk walk;
  for (const auto& input : tile.info.inputs) {
    walk.paths.push_back({ElementSize(input.type), next()});
  }
  walk.paths.push_back({ElementSize(tile.info.outputs[0].type), next()});
  const bool broadcasts = IsBroadcastOrNot(tile.info);
  if (launch.kernel.starts_with("vlxapi_tile_")) {
    ReadTemplate(walk, next, broadcasts, launch.kernel.ends_with("_4d"));
  } else {
    ReadGenerated(walk, next, broadcasts, tile.info);
  }
  return walk;
}

class FollowedKernelsTest : public testing::TestWithParam<const char*> {};

TEST_P(FollowedKernelsTest, TakeTheElementsThatBelongTogether) {
  const std::vector<RandomOperator>& all = RandomOperators();
  const auto op = std::find_if(all.begin(), all.end(),
                               [](const RandomOperator& one) { return one.name == GetParam(); });
  ASSERT_NE(op, all.end());
  size_t followed = 0;
  std::ostringstream wrong;  // the first
  const auto follow = [&](const GeneratedTile& tile) {
    if (tile.appended.find("  buffer ") == std::string::npos) return;  // refused or no program
    ++followed;
    if (wrong.tellp() > 0 || ByArguments(tile).Places() == ByPosition(tile).Places()) return;
    wrong << tile.info << tile.job << tile.appended;
  };
  for (uint32_t seed = 0; seed < 150; ++seed) {
    std::ostringstream transcript;
    RunRandomNetwork(*op, seed, transcript, {.sees_tile = follow, .hands_over_more = true});
  }
  EXPECT_EQ(wrong.str(), "");
  EXPECT_GT(followed, 0u);
}

INSTANTIATE_TEST_SUITE_P(All, FollowedKernelsTest,
                         testing::Values("EXP", "CAST", "QUANTIZE", "DEQUANTIZE", "MUL", "GREATER",
                                         "LESS", "SELECT", "ADD", "SUB", "MAXIMUM", "MINIMUM",
                                         "DIV", "EQUAL", "NOT_EQUAL", "GREATER_EQUAL", "LESS_EQUAL",
                                         "LOGICAL_AND", "LOGICAL_OR", "LOGICAL_NOT"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
}  // namespace brivon::zelk::ops::test
