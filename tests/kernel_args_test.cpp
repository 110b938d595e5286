#include "framework/kernel_args.h"

#include <gtest/gtest.h>

namespace brivon::zelk::ops {
namespace {

TEST(KernelArgsTest, MemoryOfKindZeroHasNoBufferToBind) {
  KernelArgs args{cl::Kernel()};
  EXPECT_EQ(args.AddBuffer(MappedMemory(), nullptr), -38);
  EXPECT_EQ(args.next_index(), 1);
  EXPECT_DEATH(args.RequireTaken("buffer"), "FATAL: buffer, err: -38");
  EXPECT_EQ(args.TakeStatus(), -38);
  EXPECT_EQ(args.TakeStatus(), 0);
}

}  // namespace
}  // namespace brivon::zelk::ops
