// Turns records into buffers of the library's own schema and buffers back into records.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

#include "zelk/records.h"

namespace brivon::zelk::ops::flatbuf {

// Opcode, custom-op name and version of one registration.
using OpListEntry = std::tuple<int32_t, std::string, std::string>;

// Every buffer and every option object that a serializer hands out lives as long as the serializer.
//
// Buffers are read as they come, without a check of their offsets. A part that a buffer should hold
// and doesn't is reported in one line on standard output, and the record stays as filled so far:
// ZelkSchema.fbs says which parts may be missing.
class ZelkOpSerializer {
 public:
  ZelkOpSerializer() = default;
  ZelkOpSerializer(const ZelkOpSerializer&) = delete;
  ZelkOpSerializer& operator=(const ZelkOpSerializer&) = delete;

  unsigned char* SerializeTileInfo(const TileInfo_V2_0& info);
  TileInfo_V2_0 DeserializeTileInfo(unsigned char* buffer);

  unsigned char* SerializeFusionInfo(const FusionInfo_V2_0& info);
  FusionInfo_V2_0 DeserializeFusionInfo(unsigned char* buffer);

  unsigned char* SerializeZelkOpInfo(const ZelkOpInfo_V2_0& info);
  ZelkOpInfo_V2_0 DeserializeZelkOpInfo(unsigned char* buffer);

  // The buffer holds the addresses of the record's members: the record has to outlive its use.
  unsigned char* SerializeOpenCLInfo(const OpenCLInfo_V2_0& info);
  OpenCLInfo_V2_0 DeserializeOpenCLInfo(unsigned char* buffer);
  // False when the runtime refused a reference on one of the handles, which stays out of `info`.
  bool DeserializeOpenCLInfo(unsigned char* buffer, OpenCLInfo_V2_0& info);

  unsigned char* SerializeShapes(const std::vector<Shape_V2_0>& shapes);
  std::vector<Shape_V2_0> DeserializeShapes(unsigned char* buffer);

  unsigned char* SerializeShapeOffsets(const std::vector<ShapeOffset>& pairs);
  std::vector<ShapeOffset> DeserializeShapeOffsets(unsigned char* buffer);

  unsigned char* SerializeTileJob(const TileJob_V2_0& job);
  TileJob_V2_0 DeserializeTileJob(unsigned char* buffer);
  // Replaces `job` and reuses its storage: a host sends one job for every tile, most of them alike.
  void DeserializeTileJob(unsigned char* buffer, TileJob_V2_0& job);

  // The objects stay alive at the addresses in the buffer; whoever decodes them owns them.
  unsigned char* SerializeTiledLayerInfos(std::vector<std::unique_ptr<TiledLayerInfoBase>> infos);
  std::vector<std::unique_ptr<TiledLayerInfoBase>> DeserializeTiledLayerInfos(
      unsigned char* buffer);

  unsigned char* SerializeOpList(std::vector<OpListEntry> entries);
  std::vector<OpListEntry> DeserializeOpList(unsigned char* buffer);

 private:
  template <class CreateRoot>
  unsigned char* Finish(CreateRoot create_root);

  std::vector<std::shared_ptr<void>> kept_;  // finished buffers and decoded option objects
};

}  // namespace brivon::zelk::ops::flatbuf
