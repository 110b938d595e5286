// BatchMatMul on real numbers: its copies are carried out in orders that their events permit, a
// plain loop stands in for the kernel, and the output is compared with the product itself.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <random>
#include <sstream>
#include <tuple>

#include "tests/host.h"
#include "tests/replay.h"

namespace brivon::zelk::ops::test {
namespace {

using Bytes = std::vector<int8_t>;

constexpr float kScaleX = 0.5f, kScaleY = 0.25f;
constexpr int kZeroX = 3, kZeroY = -5, kZeroOutput = 7;
constexpr int8_t kLeftover = 0x5A;  // what other layers leave in memory

// Rounds to the nearest integer, halves away from zero, adds the zero point and then saturates:
// 5000 * 2^-3 is 625, plus 7, and ends as 127. RunKernel() and Multiply() share it, so their
// results differ only if their sums or multipliers do.
int8_t Requantise(int64_t sum, double multiplier) {
  const int64_t value = std::llround(static_cast<double>(sum) * multiplier) + kZeroOutput;
  return static_cast<int8_t>(std::clamp<int64_t>(value, -128, 127));
}

// What the device program does with its arguments. It works on whole buffers, padding included, and
// leaves anything in its scratch memory.
void RunKernel(std::map<std::string, Bytes>& memory, const std::vector<Replay::Argument>& args) {
  // at() throws for a name that the memory lacks, so an argument without a buffer may be looked up
  // only where the flags say it is used.
  const auto buffer = [&](size_t i) -> Bytes& { return memory.at(args.at(i).buffer); };
  const auto number = [&](size_t i) { return args.at(i).number; };
  const bool adj_x = number(23) != 0, adj_y = number(24) != 0;
  const bool is_first = number(25) != 0, is_last = number(26) != 0;
  const int64_t slices = number(10), rows = number(15), columns = number(16);
  // Arguments 11 to 14 describe the inputs as stored: a transposed X has the length of its sums in
  // 11 and its rows in 12.
  const int64_t x_rows = number(adj_x ? 12 : 11), length = number(adj_x ? 11 : 12);
  const int64_t y_columns = number(adj_y ? 13 : 14);
  ASSERT_EQ(length, number(adj_y ? 14 : 13));
  ASSERT_LE(rows, x_rows);
  ASSERT_LE(columns, y_columns);
  ASSERT_LE(slices * x_rows * length, buffer(0).size());
  ASSERT_LE(slices * y_columns * length, buffer(1).size());
  ASSERT_LE(slices * rows * columns, buffer(8).size());
  // Rearranged inputs are as large as the inputs, and each row and column has a sum of 32 bits.
  if (adj_x) {
    ASSERT_LE(slices * x_rows * length, buffer(2).size());
  }
  ASSERT_LE(slices * y_columns * length, buffer(3).size());
  ASSERT_LE(4 * slices * x_rows, buffer(6).size());
  ASSERT_LE(4 * slices * y_columns, buffer(7).size());
  // Equal tables show that their copies came before this launch; otherwise these buffers would
  // still hold kLeftover.
  ASSERT_EQ(buffer(4), memory["in2"]);
  ASSERT_EQ(buffer(5), memory["in3"]);
  const auto zero_x = static_cast<int8_t>(number(17)), zero_y = static_cast<int8_t>(number(18));
  for (size_t i : {17, 18}) {  // for four values at once
    // For -5 the byte is 0xFB, and the argument has to be 0xFBFBFBFB.
    ASSERT_EQ(number(i), int64_t{0x01010101} * static_cast<uint8_t>(number(i)));
  }
  // A fixed-point number with 31 binary places and a further shift to the right: 2^30 with shift 1
  // is 2^30 * 2^-32 = 0.25. The cast to int8_t lets the shift be negative.
  const double multiplier =
      std::ldexp(static_cast<int32_t>(number(21)), -31 - static_cast<int8_t>(number(22)));

  for (int64_t i = 0; i < slices * rows * columns; ++i) {
    // With 8 rows and 16 columns, i = 150 is slice 1, m = 1 and n = 6.
    const int64_t slice = i / columns / rows, m = i / columns % rows, n = i % columns;
    const int8_t* x = &buffer(0)[slice * x_rows * length + m * (adj_x ? 1 : length)];
    const int8_t* y = &buffer(1)[slice * y_columns * length + n * (adj_y ? length : 1)];
    // The terms of a sum are neighbours in a plain X and in a transposed Y. Otherwise they lie one
    // stored row apart.
    const int64_t x_step = adj_x ? x_rows : 1, y_step = adj_y ? 1 : y_columns;
    // The loop adds (x - zero_x) * (y - zero_y) multiplied out, without its constant part.
    // Argument 20 brings that part for the real terms; padded terms add nothing as long as the
    // padding is zero.
    auto sum = static_cast<int32_t>(number(20));
    for (int64_t k = 0; k < length; ++k, x += x_step, y += y_step) {
      sum += *x * *y - zero_y * *x - zero_x * *y;
    }
    // Argument 9 carries sums from part to part. The first part must not read it, since it may
    // hold leftovers. The sums stay unrounded, as requantising each part would round several
    // times.
    if (!is_first) {
      int32_t before = 0;
      std::memcpy(&before, &buffer(9).at(4 * i), sizeof before);
      sum += before;
    }
    if (is_last) {
      buffer(8)[i] = Requantise(sum, multiplier);
    } else {
      std::memcpy(&buffer(9).at(4 * i), &sum, sizeof sum);
    }
  }
  for (size_t scratch : {2, 3, 6, 7}) {
    if (args[scratch].buffer.empty()) continue;
    std::fill(buffer(scratch).begin(), buffer(scratch).end(), kLeftover);
  }
}

struct Product {
  const char* plan;
  uint32_t d0, d1, m, k, n;
  // Expected kernel launches. "sums in parts" needs 2 slices * 2 blocks of columns * 3 parts of
  // its 15332 terms = 12.
  int launches;
};
// gtest finds this by the type's namespace; without it, failures would show the raw bytes of the
// struct.
void PrintTo(const Product& product, std::ostream* out) { *out << product.plan; }

// A batch of matrices with gaps between them.
struct Matrices {
  // The order of these members matters: pitch is computed from shape, and the size of bytes from
  // pitch.
  Dims shape, pitch;
  bool transposed;
  Bytes bytes;

  Matrices(const Product& p, uint32_t rows, uint32_t columns, bool transposed)
      : shape{p.d0, p.d1, transposed ? columns : rows, transposed ? rows : columns},
        pitch{p.d0, p.d1 + 1, shape[2] + 2, shape[3] + 3},
        transposed(transposed),
        bytes(pitch[0] * pitch[1] * pitch[2] * pitch[3], kLeftover) {}

  // Gaps become random too, so a copy that reads with a wrong pitch changes the product.
  void Randomise(std::mt19937& random) {
    for (int8_t& byte : bytes) byte = static_cast<int8_t>(random());
  }
  int8_t& At(uint32_t slice, uint32_t row, uint32_t column) {
    if (transposed) std::swap(row, column);
    // Skips the spare matrix after each d1: with d1 = 3 and a pitch of 4, slice 4 is matrix 1 * 4
    // + 1 = 5.
    const uint32_t matrix = slice / shape[1] * pitch[1] + slice % shape[1];
    return bytes[(matrix * pitch[2] + row) * pitch[3] + column];
  }
};

using Case = std::tuple<Product, bool, bool>;

class BatchMatMulProductTest : public testing::TestWithParam<Case> {
 protected:
  // Appends the product between two other layers, each of them one launch.
  BatchMatMulProductTest() {
    std::mt19937 random(1);
    x_.Randomise(random);
    y_.Randomise(random);
    BatchMatMulOptions options;
    std::tie(std::ignore, options.mAdj_x, options.mAdj_y) = GetParam();
    using enum TensorDataType;
    host_.Create(Describe(
        126,
        {MakeTensor(Int8, x_.shape, kScaleX, kZeroX), MakeTensor(Int8, y_.shape, kScaleY, kZeroY)},
        {MakeTensor(Int8, output_.shape, output_scale_, kZeroOutput)}, &options));
    EXPECT_TRUE(host_.RequestInternalMemory({{{x_.shape}}, {{y_.shape}}}));
    const Tensor_V2_0 any = MakeTensor(Float32, {8});
    const uint32_t neighbour = host_.Create(Describe(EXP, {any}, {any}));

    // Each layer waits for the event of the one before. Without this chain a replay could run the
    // neighbours in the midst of the product.
    const auto append = [&](const Tile& tile, uint32_t op) {
      host_.Generate(tile, op);
      EXPECT_EQ(host_.events.size(), 1u);
      host_.wait_events = host_.events;
    };
    append({.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}, .id = {0}}, neighbour);
    append({.inputs = {{kDram, x_.shape, x_.pitch},
                       {kDram, y_.shape, y_.pitch},
                       {kDram, {64}},
                       {kDram, {64}}},
            .outputs = {{kDram, output_.shape, output_.pitch}}},
           0);
    append({.inputs = {{kL1, {8}}}, .outputs = {{kL1, {8}}}, .id = {1}}, neighbour);
  }

  Matrices Multiply() {
    // The copy brings the gaps along, still full of kLeftover, so the comparison also notices
    // bytes written between the matrices.
    Matrices result = output_;
    // The output scale is a power of two, for 7 terms 2^(5 + 2 / 2) = 64. That makes this exactly
    // 2^-9, which the fixed-point form can match without error.
    const double multiplier = double{kScaleX} * kScaleY / output_scale_;
    for (uint32_t slice = 0; slice < p_.d0 * p_.d1; ++slice) {
      for (uint32_t m = 0; m < p_.m; ++m) {
        for (uint32_t n = 0; n < p_.n; ++n) {
          int64_t sum = 0;
          for (uint32_t k = 0; k < p_.k; ++k) {
            sum += (x_.At(slice, m, k) - kZeroX) * (y_.At(slice, k, n) - kZeroY);
          }
          result.At(slice, m, n) = Requantise(sum, multiplier);
        }
      }
    }
    return result;
  }

  // Has to stay the first member, because the initialisers below read it.
  const Product& p_ = std::get<0>(GetParam());
  // Sums grow with the root of their length.
  const float output_scale_ = std::exp2f(5 + std::ilogb(p_.k) / 2);
  Matrices x_{p_, p_.m, p_.k, std::get<1>(GetParam())};
  Matrices y_{p_, p_.k, p_.n, std::get<2>(GetParam())};
  Matrices output_{p_, p_.m, p_.n, false};
  Host host_;
};

TEST_P(BatchMatMulProductTest, IsRightInEveryOrder) {
  Replay replay(host_.batch());
  std::map<std::string, Bytes>& memory = replay.memory;
  std::istringstream requests(host_.requests);
  std::string name;
  // A request is a line of name, type and size, such as "SrcX_0 4 4096"; the type is read only to
  // get past it.
  for (size_t type = 0, size = 0; requests >> name >> type >> size;) memory[name].resize(size);
  // The other layers use the same memory. Only events keep them apart.
  const auto overwrite = [&] {
    for (auto& [buffer, bytes] : memory) std::fill(bytes.begin(), bytes.end(), kLeftover);
  };
  Bytes result;
  int launches = 0;
  const auto run = [&](const Replay::Launch& launch) {
    if (launch.kernel == "batch_matmul") {
      ++launches;
      RunKernel(memory, launch.arguments);
    } else if (launch.name.ends_with("_Q0")) {
      overwrite();
      memory["in0"] = x_.bytes;
      memory["in1"] = y_.bytes;
      const auto &table_x = host_.constants["SelectTableX"],
                 &table_y = host_.constants["SelectTableY"];
      memory["in2"] = {table_x.begin(), table_x.end()};
      memory["in3"] = {table_y.begin(), table_y.end()};
      memory["out0"] = output_.bytes;
    } else {
      // The layer after the product takes the output before it spoils the memory. An output copy
      // that comes later is missing from the result.
      result = memory["out0"];
      overwrite();
    }
  };
  const Matrices expected = Multiply();
  for (uint32_t seed = 0; seed < 6; ++seed) {
    launches = 0;
    replay.Run(seed, run);
    EXPECT_EQ(launches, p_.launches);
    // Compares whole buffers, gaps included.
    ASSERT_EQ(result, expected.bytes) << "in order " << seed;
  }
}

// One for each way to fit the on-chip memory.
const Product kProducts[] = {{"whole", 2, 3, 5, 7, 9, 1},
                             {"slices", 2, 5, 9, 100, 130, 4},
                             {"rows and columns", 1, 2, 20, 1800, 40, 8},
                             {"sums in parts", 2, 1, 5, 15332, 13, 12}};
INSTANTIATE_TEST_SUITE_P(Layouts, BatchMatMulProductTest,
                         testing::Combine(testing::ValuesIn(kProducts), testing::Bool(),
                                          testing::Bool()));

}  // namespace
}  // namespace brivon::zelk::ops::test
