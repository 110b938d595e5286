#include <gtest/gtest.h>

#include "tests/host.h"

namespace brivon::zelk::ops::test {
namespace {

constexpr int kExp = 47;
constexpr auto kF16 = TensorDataType::Float16;
constexpr auto kF32 = TensorDataType::Float32;

TEST(ExpTest, Tile) {
  Host host;
  const Tensor_V2_0 tensor = MakeTensor(kF32, {1, 8, 8, 16});
  host.Create(Describe(kExp, {tensor}, {tensor}));
  EXPECT_EQ(host.Generate({.inputs = {{kL1, {2, 3, 4, 5}}}, .outputs = {{kL1, {2, 3, 4, 5}}}}), "");
}

}  // namespace
}  // namespace brivon::zelk::ops::test
