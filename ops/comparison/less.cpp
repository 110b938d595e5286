// Whether input 0 is smaller than input 1, element by element.
#include "framework/registration.h"
#include "ops/comparison/elementwise_comparison.h"

namespace brivon::zelk::ops {

class Less : public Comparison {
 public:
  using Comparison::Comparison;
  static constexpr char kName[] = "vlxapi_tile_less";
  static constexpr char kLogName[] = "[Halide] Less";
};

static const ZelkOpRegistry<Less> registry(BuiltinOperator::LESS);

}  // namespace brivon::zelk::ops
