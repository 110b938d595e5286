// A host that passes on in other words what its caller says: with outer dimensions of 1 in front,
// as hosts have them that keep every tile in four dimensions or more, and without what goes without
// saying. The answers come back in as many dimensions as their tensors have.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tests/random_descriptions.h"

namespace brivon::zelk::ops::test {

class RewordingHost : public Host {
 public:
  // The words follow from the seed. Without one they are the caller's.
  RewordingHost(const ZelkOpInfo_V2_0& info, std::optional<uint32_t> seed);

  std::vector<ShapeOffset> GetOutputShapeOffset(const std::vector<ShapeOffset>& inputs);
  std::vector<ShapeOffset> GetInputShapeOffset(const std::vector<ShapeOffset>& outputs);
  std::vector<Shape_V2_0> GetInputShapePreferPitch(const std::vector<Shape_V2_0>& shapes);
  std::vector<Shape_V2_0> GetOutputShapePreferPitch(const std::vector<Shape_V2_0>& shapes);
  bool RequestInternalMemory(const std::vector<Shape_V2_0>& inputs);
  std::string Generate(const TileJob_V2_0& job);

 private:
  void Lengthen(Dims& values, uint32_t outer);
  void Reword(Shape_V2_0& shape);
  void Reword(Offset_V2_0& offset);
  void Reword(ShapeOffset& tile);
  void Reword(TileTensorInfo_V2_0& operand);
  template <class Value>
  std::vector<Value> Reworded(std::vector<Value> values);

  const ZelkOpInfo_V2_0& info_;
  Random random_;
  size_t entries_ = 0;  // of a longer list; 0 for a host that keeps to the caller's words
  uint32_t odds_ = 1;   // one in so many lists is longer
};

}  // namespace brivon::zelk::ops::test
