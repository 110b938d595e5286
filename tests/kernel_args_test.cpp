/*
 * Checks how KernelArgs counts arguments and keeps their status: a refused argument still uses up
 * its index, and TakeStatus hands out the error once, then 0.
 */
#include "framework/kernel_args.h"

#include <gtest/gtest.h>

namespace brivon::zelk::ops {
namespace {

TEST(KernelArgsTest, MemoryOfKindZeroHasNoBufferToBind) {
  KernelArgs args{OperatorKernel{}};
  EXPECT_EQ(args.AddBuffer(MappedMemory(), nullptr), -38);
  EXPECT_EQ(args.next_index(), 1);
  EXPECT_DEATH(args.RequireTaken("buffer"), "FATAL: buffer, err: -38");
  EXPECT_EQ(args.TakeStatus(), -38);
  EXPECT_EQ(args.TakeStatus(), 0);
}

TEST(KernelArgsTest, ValuesThatDoNotFitAreRefused) {
  KernelArgs args{OperatorKernel{.kernel = {}, .empty = true}};
  args.AddAs<uint16_t>(65536);
  EXPECT_EQ(args.TakeStatus(), 0) << "the empty kernel takes nothing";
  KernelArgs refused{OperatorKernel{}};
  EXPECT_NE(refused.AddAs<uint16_t>(65536), 0);
  // A negative value has to be refused, not wrapped to 65535.
  EXPECT_NE(refused.AddAs<uint16_t>(-1), 0);
}

}  // namespace
}  // namespace brivon::zelk::ops
