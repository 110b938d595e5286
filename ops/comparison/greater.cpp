// Whether input 0 is larger than input 1, element by element.
#include "framework/registration.h"
#include "ops/comparison/elementwise_comparison.h"

namespace brivon::zelk::ops {

class Greater : public Comparison {
 public:
  using Comparison::Comparison;
  static constexpr char kName[] = "vlxapi_tile_greater";
  static constexpr char kLogName[] = "[Halide] Greater";
};

static const ZelkOpRegistry<Greater> registry(BuiltinOperator::GREATER);

}  // namespace brivon::zelk::ops
