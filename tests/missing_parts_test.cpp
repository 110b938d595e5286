// Buffers that lack what they should hold.
#include <gtest/gtest.h>

#include <functional>
#include <sstream>

#include "ZelkSchema_generated.h"
#include "tests/full_records.h"
#include "tests/raw_table.h"
#include "zelk/builtin_options.h"
#include "zelk/serializer.h"

namespace brivon::zelk::ops::test {
namespace {

// What a call prints about missing parts, without the words that every line shares.
std::string Missing(const std::function<void()>& call) {
  // The messages go to standard output, so that is captured around the call. Each line loses its
  // fixed start and end, and what remains is joined with semicolons: a reader that reports twice
  // yields two parts. A line of another form fails the test.
  testing::internal::CaptureStdout();
  call();
  std::istringstream lines(testing::internal::GetCapturedStdout());
  const std::string start = "ERROR: ZELKOpSerializer::";
  const std::string end = " is nullptr. Return object from default constructor.";
  std::string parts;
  for (std::string line; std::getline(lines, line);) {
    EXPECT_TRUE(line.starts_with(start) && line.ends_with(end)) << line;
    parts += line.substr(start.size(), line.size() - start.size() - end.size()) + ";";
  }
  return parts;
}

// Writes a whole record, takes one field out of the raw bytes and reads the rest back. Slots are
// FlatBuffers vtable offsets, 4 for the first field and 2 more for each one after it. The buffer
// is changed in place, so every case has to serialize again.
class MissingPartsTest : public testing::Test {
 protected:
  using Path = std::vector<int>;  // slots from the root on, negative for the first of a list

  // What is printed for a buffer from which the field at the end of the path was taken.
  template <class Decode>
  static std::string Without(const Path& path, unsigned char* buffer, Decode decode) {
    // Walks to the table that holds the last slot and removes the field there. With {-10, 12, 8}
    // that is the first entry of the list in slot 10, then the table in its slot 12, and finally
    // slot 8 of that table.
    RawTable table = RawTable::Root(buffer);
    for (size_t i = 0; i + 1 < path.size(); ++i)
      table = path[i] < 0 ? table.Table(-path[i], 0) : table.Table(path[i]);
    table.Remove(path.back());
    return Missing([&] { decode(buffer); });
  }

  // One object both writes and reads.
  flatbuf::ZelkOpSerializer serializer_;
};

TEST_F(MissingPartsTest, NoBufferGivesTheDefaultRecord) {
  // Several defaults checked here are not zero: io_shift is 256, io_to_l1 is true, opcode and
  // tile_direction are -1. A record that was merely zeroed would fail.
  auto& s = serializer_;
  const std::string what = ": pointer to orc;";
  EXPECT_EQ(Missing([&] { EXPECT_EQ(s.DeserializeTileInfo(nullptr).io_shift, 256); }),
            "DeserializeTileInfo" + what);
  EXPECT_EQ(Missing([&] { EXPECT_TRUE(s.DeserializeFusionInfo(nullptr).io_to_l1); }),
            "DeserializeFusionInfo" + what);
  EXPECT_EQ(Missing([&] { EXPECT_EQ(s.DeserializeZelkOpInfo(nullptr).opcode, -1); }),
            "DeserializeZelkOpInfo" + what);
  EXPECT_EQ(Missing([&] { EXPECT_EQ(s.DeserializeOpenCLInfo(nullptr).batch(), nullptr); }),
            "DeserializeOpenCLInfo" + what);
  EXPECT_EQ(Missing([&] { EXPECT_TRUE(s.DeserializeShapes(nullptr).empty()); }),
            "DeserializeShapes" + what);
  EXPECT_EQ(Missing([&] { EXPECT_TRUE(s.DeserializeShapeOffsets(nullptr).empty()); }),
            "DeserializeShapeOffsets" + what);
  EXPECT_EQ(Missing([&] { EXPECT_EQ(s.DeserializeTileJob(nullptr).tile_direction, -1); }),
            "DeserializeTileJob" + what);
  EXPECT_EQ(Missing([&] { EXPECT_TRUE(s.DeserializeTiledLayerInfos(nullptr).empty()); }),
            "DeserializeTiledLayerInfos" + what);
  EXPECT_EQ(Missing([&] { EXPECT_TRUE(s.DeserializeOpList(nullptr).empty()); }),
            "DeserializeOpList" + what);
}

TEST_F(MissingPartsTest, TileInformationKeepsWhatCameFirst) {
  const std::pair<Path, std::string> cases[] = {
      {{24}, "decoded_pad_info"},
      {{24, 6}, "decoded_pad_info->pad_size()"},
      {{10}, "orc->filter_config()"},
      {{20}, "orc->basic_tile_shape()"},
      {{22}, "orc->basic_tile_shape_backward()"},
  };
  // The record is declared anew in each round, so nothing read for an earlier case can pass for a
  // result of this one. io_shift is expected from the buffer even when a later part is missing.
  for (const auto& [path, part] : cases) {
    TileInfo_V2_0 info;
    EXPECT_EQ(Without(path, serializer_.SerializeTileInfo(FullTileInfo()),
                      [&](auto* buffer) { info = serializer_.DeserializeTileInfo(buffer); }),
              "DeserializeTileInfo: pointer to " + part + ";");
    EXPECT_EQ(info.io_shift, 300) << part;
    // The constant is lost when the pad information is gone and also when just the list inside it
    // is; the other cases have read it before they stop.
    EXPECT_EQ(info.padinfo.constant, path[0] == 24 ? 0 : 7) << part;
    EXPECT_EQ(info.filter_cfg.filter_h, 1) << part;
    // This holds even where just slot 22 is missing, so a lost backward list leaves the forward
    // one empty too.
    EXPECT_TRUE(info.basic_tile_shape.empty()) << part;
  }
}

TEST_F(MissingPartsTest, DescriptionsKeepWhatCameFirst) {
  PadOptions option;
  // The description needs both an option and a custom option, since their absence after reading
  // shows that the reader stopped early. The option is held by pointer and has to outlive the
  // calls that serialize it.
  ZelkOpInfo_V2_0 full;
  full.opcode = 34;
  full.inputs = {FullTensor()};
  full.option = &option;
  full.custom_option = "{}";
  const std::string root = "DeserializeZelkOpInfo: pointer to orc->";
  const std::string tensor = "operator(): pointer to tensor->";
  const std::pair<Path, std::string> cases[] = {
      {{8}, root + "custom_opname();"},
      {{10}, root + "inputs();"},
      {{12}, root + "outputs();"},
      {{24}, root + "tiled_layer_info();"},
      {{-10, 12}, tensor + "quant_params();"},
      {{-10, 12, 8}, tensor + "quant_params()->scale();"},
      {{-10, 12, 10}, tensor + "quant_params()->zero_point();"},
      {{-10, 6}, tensor + "shape();"},
      {{-10, 18, 6}, tensor + "original_shape()->dims();"},
  };
  for (const auto& [path, parts] : cases) {
    ZelkOpInfo_V2_0 info;
    EXPECT_EQ(Without(path, serializer_.SerializeZelkOpInfo(full),
                      [&](auto* buffer) { info = serializer_.DeserializeZelkOpInfo(buffer); }),
              parts);
    EXPECT_EQ(info.opcode, 34) << parts;
    // A longer path breaks a tensor and leaves the root whole. The reader then gives up on that
    // tensor alone and goes on to the options; a part missing from the root ends the reading
    // before them.
    const bool whole_root = path.size() > 1;
    EXPECT_EQ(info.option != nullptr, whole_root) << parts;
    EXPECT_EQ(info.custom_option != nullptr, whole_root) << parts;
    // Slot 24 is read after the inputs, so they are still there when it is missing. A broken
    // tensor keeps its place in the list.
    EXPECT_EQ(info.inputs.size(), whole_root || path[0] == 24 ? 1u : 0u) << parts;
    // A whole tensor has its last field set, as in the case of slot 24. A broken one stops before
    // it, so the field stays false.
    for (const Tensor_V2_0& input : info.inputs)  // its last field
      EXPECT_EQ(input.dynamic_pitch, !whole_root) << parts;
  }
}

TEST_F(MissingPartsTest, ListsKeepTheirLengthOnceItIsKnown) {
  auto& s = serializer_;
  // The four readers share this variable, which holds the length that the latest call returned.
  size_t size = 0;
  const auto shapes = [&](auto* buffer) { size = s.DeserializeShapes(buffer).size(); };
  const auto pairs = [&](auto* buffer) { size = s.DeserializeShapeOffsets(buffer).size(); };
  const auto layers = [&](auto* buffer) { size = s.DeserializeTiledLayerInfos(buffer).size(); };
  const auto ops = [&](auto* buffer) { size = s.DeserializeOpList(buffer).size(); };
  // One entry is written, so a lost list (length 0) can be told from a broken entry (length 1).
  const auto write_pairs = [&] { return s.SerializeShapeOffsets({{Shape({1}), Offset({2})}}); };
  const auto write_ops = [&] { return s.SerializeOpList({{1, "name", "2_0"}}); };

  EXPECT_EQ(Without({6}, s.SerializeShapes({Shape({1})}), shapes),
            "DeserializeShapes: pointer to orc->shapes();");
  EXPECT_EQ(Without({6}, write_pairs(), pairs),
            "DeserializeShapeOffsets: pointer to orc->shapeoffsets();");
  EXPECT_EQ(Without({6}, s.SerializeTiledLayerInfos({}), layers),
            "DeserializeTiledLayerInfos: pointer to orc->tiled_layer_infos();");
  EXPECT_EQ(Without({6}, write_ops(), ops), "DeserializeOpList: pointer to orc->list();");
  EXPECT_EQ(size, 0u);

  const std::string pair = "DeserializeShapeOffsets: pointer to orc->shapeoffsets()->Get(i)->";
  const std::string op = "DeserializeOpList: pointer to orc->list()->Get(i)->";
  // The first step enters the entry at index 0 of the list in slot 6, the second names the field
  // that it loses.
  EXPECT_EQ(Without({-6, 6}, write_pairs(), pairs), pair + "shape();");
  EXPECT_EQ(Without({-6, 8}, write_pairs(), pairs), pair + "offset();");
  EXPECT_EQ(Without({-6, 8}, write_ops(), ops), op + "custom_op_name();");
  EXPECT_EQ(Without({-6, 10}, write_ops(), ops), op + "op_version();");
  EXPECT_EQ(size, 1u);

  flatbuffers::FlatBufferBuilder builder;
  // Two tables without dimensions give a single message but a length of 2: the list gets its size
  // first, and reading stops at the first broken shape.
  const std::vector no_dims = {ZelkSchema::CreateShape(builder), ZelkSchema::CreateShape(builder)};
  builder.Finish(ZelkSchema::CreateShapesDirect(builder, &no_dims));
  EXPECT_EQ(Missing([&] { shapes(builder.GetBufferPointer()); }),
            "DeserializeShapes: pointer to orc->shapes()->Get(shapeIdx)->dims();");
  EXPECT_EQ(size, 2u);
}

// Leaves out one of the twelve parts of an operand: a table (even) or the list inside it (odd).
flatbuffers::Offset<ZelkSchema::TileTensorInfo> CreateOperandWithout(
    int part, flatbuffers::FlatBufferBuilder& builder) {
  // FlatBuffers doesn't allow one table to be started inside another, so the six tables are
  // finished before the operand that refers to them.
  const std::vector<int32_t> values = {1, 2};
  const std::vector pads = {ZelkSchema::CreatePaddingPair(builder, 1, 2)};
  // For table i, part i leaves out the table itself (offset 0 means no field) and part i + 1
  // writes it with a null list. With part 5, the table numbered 4 exists but has no list. Part -1
  // matches neither test and gives a whole operand.
  const auto unless = [&](int i, auto create,
                          const auto& list) -> decltype(create(builder, &list)) {
    if (part == i) return 0;
    return create(builder, part == i + 1 ? nullptr : &list);
  };
  // A function passed as a value loses its default arguments, so this wrapper supplies the call
  // with two.
  const auto create_padding = [](auto& b, const auto* list) {
    return ZelkSchema::CreatePadInfoDirect(b, list);
  };
  const auto shape = unless(0, ZelkSchema::CreateShapeDirect, values);
  const auto pitch = unless(2, ZelkSchema::CreateShapeDirect, values);
  const auto offset = unless(4, ZelkSchema::CreateOffsetDirect, values);
  const auto padding = unless(6, create_padding, pads);
  const auto src_shape = unless(8, ZelkSchema::CreateShapeDirect, values);
  const auto src_offset = unless(10, ZelkSchema::CreateOffsetDirect, values);
  // The handles 1, 2 and 3 and the true flag differ from the defaults, which lets the test see how
  // far the reader came.
  return ZelkSchema::CreateTileTensorInfo(builder, 1, shape, pitch, offset, padding, true,
                                          src_shape, 2, src_offset, 3);
}

TEST_F(MissingPartsTest, OperandsKeepWhatCameFirstAndLeaveTheOthersWhole) {
  const char* parts[] = {
      "flatInfo->shape()",
      "flatInfo->shape()->dims()",
      "flatInfo->pitch()",
      "flatInfo->pitch()->dims()",
      "flatInfo->offset()",
      "flatInfo->offset()->offsets()",
      "flatPadding",
      "flatPadding->pad_size()",
      "flatInfo->src_shape()",
      "flatInfo->src_shape()->dims()",
      "flatInfo->src_offset()",
      "flatInfo->src_offset()->offsets()",
  };
  // Parts follow the order of reading, so a higher number means that more of the operand survives.
  for (int part = 0; part < 12; ++part) {
    SCOPED_TRACE(parts[part]);
    flatbuffers::FlatBufferBuilder builder;
    // The broken operand comes first and a whole one second, to show that the reader goes on after
    // the failure.
    const std::vector operands = {CreateOperandWithout(part, builder),
                                  CreateOperandWithout(-1, builder)};
    const std::vector<uint32_t> tile = {0};
    // Inputs and outputs refer to the same two operands, which is why the message is expected
    // twice.
    builder.Finish(ZelkSchema::CreateTileJobDirect(builder, &operands, &operands, &tile, &tile));
    TileJob_V2_0 job = FullJob();  // of which nothing may stay
    const std::string line = std::string("operator(): pointer to ") + parts[part] + ";";
    EXPECT_EQ(Missing([&] { serializer_.DeserializeTileJob(builder.GetBufferPointer(), job); }),
              line + line);
    for (const auto* list : {&job.inputs, &job.outputs}) {
      ASSERT_EQ(list->size(), 2u);
      const TileTensorInfo_V2_0& broken = list->at(0);
      const size_t sizes[] = {broken.shape.dims.size(),     broken.pitch.dims.size(),
                              broken.offset.offsets.size(), broken.padding.pad_size.size(),
                              broken.src_shape.dims.size(), broken.src_offset.offsets.size()};
      // Part 5 gives 5 / 2 = 2: shape and pitch have been read, while the offset and the three
      // lists after it are empty.
      for (int i = 0; i < 6; ++i) EXPECT_EQ(sizes[i] != 0, i < part / 2) << i;
      EXPECT_EQ(broken.memhdl, 1u);
      EXPECT_EQ(broken.padding.mode, 0);
      EXPECT_EQ(broken.padding.constant, 0);
      // The flag is read after the padding, and the source handle after the source shape. Each is
      // therefore kept only from the part that follows it.
      EXPECT_EQ(broken.backendpad, part >= 8);
      EXPECT_EQ(broken.src_memhdl, part >= 10 ? 2u : 0u);
      EXPECT_EQ(broken.shapeinfo_memhdl, 0u);
      EXPECT_EQ(list->at(1).shapeinfo_memhdl, 3u);
    }
  }
}

TEST_F(MissingPartsTest, AnEmptyPlaceInAListIsNoTable) {
  unsigned char* buffer = serializer_.SerializeTileJob(FullJob());
  // A list starts with its length in 4 bytes, followed by the offsets of its entries. Clearing the
  // bytes behind the length empties the first input's place while the list keeps its length.
  std::memset(const_cast<unsigned char*>(RawTable::Root(buffer).Target(6)) + 4, 0, 4);
  TileJob_V2_0 job;
  EXPECT_EQ(Missing([&] { job = serializer_.DeserializeTileJob(buffer); }),
            "operator(): pointer to flatInfo;");
  TileJob_V2_0 expected = FullJob();
  // The first input comes back as a default record; the rest of the job has to be unchanged.
  expected.inputs[0] = {};
  EXPECT_EQ(TextOf(job), TextOf(expected));
}

}  // namespace
}  // namespace brivon::zelk::ops::test
