#include "framework/registration.h"
#include "ops/broadcast_arithmetic/add_kernels.h"

namespace brivon::zelk::ops {
namespace {

constexpr BinaryOperatorTable kSub{
    .name = "Sub",
    .input_types = kQuantised8Bit,
    .is_supported =
        [](BinarySupportCheck& check) {
          return check.OperandCounts() && check.Ranks() &&
                 check.Types(kQuantised8Bit, kQuantised8Bit) && check.OneType() &&
                 check.Dimensions() && check.Shapes() &&
                 check.StrictMultipliers(
                     "[Halide][Sub] _real_output_multiplier must be > 0.0 and < 1.0");
        },
    .variants = kAddVariants,
    .tile = {.data_format = kChannelsFirst,
             .largest = {1, 16, 16, 1},
             .plain_when_broadcast = true},
    .subtracts = true,
    .options = " -g ",
};

const ZelkOpRegistry<BinaryOperator<kSub>> registry(BuiltinOperator::SUB);

}  // namespace
}  // namespace brivon::zelk::ops
