/*
 * Checks that operator records survive a trip through the serializer, and pins down the buffer in
 * between. A typical test serialises a record, reads the buffer directly through RawTable, which
 * addresses fields by slot number, and then decodes the same buffer and compares. Without the
 * direct reading, a slot changed alike in encoder and decoder would go unnoticed. Several fields
 * travel as plain addresses, so the objects behind them must stay alive until decoding is done.
 */
#include "zelk/serializer.h"

#include <gtest/gtest.h>

#include "platform/device_runtime.h"
#include "tests/full_records.h"
#include "tests/raw_table.h"

namespace brivon::zelk::ops::test {
namespace {

using Ints = std::vector<int32_t>;

struct Layer : TiledLayerInfoBase {
  Layer(int32_t first, int32_t second) {
    value0 = first;
    value1 = second;
  }
};

class SerializerTest : public testing::Test {
 protected:
  flatbuf::ZelkOpSerializer serializer_;
};

TEST_F(SerializerTest, DescriptionsComeBackWhole) {
  Layer layer(1, 2);
  ZelkOpInfo_V2_0 info;
  info.opcode = 20005;
  info.custom_opname = "name";
  info.inputs = {FullTensor(), Tensor_V2_0()};
  info.outputs = {Tensor_V2_0()};
  info.custom_option = "{}";
  info.custom_option_size = 2;
  info.reserved_u64 = 0x1122334455667788;
  info.tiled_layer_info = {&layer, nullptr};
  unsigned char* buffer = serializer_.SerializeZelkOpInfo(info);

  const RawTable root = RawTable::Root(buffer);
  // A slot shows up only if its field was stored. Here 14 and 16 weren't, so a reader gets their
  // defaults.
  EXPECT_EQ(root.Slots(), "6 8 10 12 18 20 22 24");
  EXPECT_EQ(root.Get<int32_t>(6), 20005);
  EXPECT_EQ(root.Text(8), "name");
  // The option crosses as the address of its text, not as a copy, so the buffer is of use only in
  // this process and while that text exists.
  EXPECT_EQ(root.Get<uint64_t>(18), reinterpret_cast<uintptr_t>(info.custom_option));
  EXPECT_EQ(root.Get<uint32_t>(20), 2u);
  EXPECT_EQ(root.Get<uint64_t>(22), info.reserved_u64);
  const RawTable tensor = root.Table(10, 0);
  EXPECT_EQ(tensor.Slots(), "6 8 10 12 14 16 18 20");
  EXPECT_EQ(tensor.Table(6).List<int32_t>(6), Ints({1, 3}));
  EXPECT_EQ(tensor.Get<uint8_t>(8), 4);
  EXPECT_EQ(tensor.Get<uint8_t>(10), 3);
  EXPECT_EQ(tensor.Table(12).Get<uint8_t>(6), 1);
  EXPECT_EQ(tensor.Table(12).List<float>(8), info.inputs[0].quant_params.scale);
  EXPECT_EQ(tensor.Table(12).List<int32_t>(10), Ints({-7, 9}));
  EXPECT_EQ(tensor.Get<uint64_t>(14), reinterpret_cast<uintptr_t>(info.inputs[0].data));
  EXPECT_EQ(tensor.Get<uint32_t>(16), 12u);
  EXPECT_EQ(tensor.Table(18).List<int32_t>(6), Ints({-1, 3}));
  EXPECT_EQ(tensor.Get<uint8_t>(20), 1);
  // A tensor with nothing set still gets its three nested tables; its other fields equal the
  // defaults and are left out.
  EXPECT_EQ(root.Table(12, 0).Slots(), "6 12 18");
  const RawTable wire_layer = root.Table(24, 0);
  EXPECT_EQ(wire_layer.Get<uint32_t>(6), 1u);
  EXPECT_EQ(wire_layer.Get<int32_t>(8), 2);
  EXPECT_EQ(wire_layer.Get<uint64_t>(10), reinterpret_cast<uintptr_t>(&layer));
  // The null layer becomes an empty table instead of being dropped, so later entries would keep
  // their index.
  EXPECT_EQ(root.Table(24, 1).Slots(), "");

  // Cleared so that the last check on the layer proves something: decoding follows the stored
  // address and puts 1 and 2 back into the very object that was described.
  layer.value0 = layer.value1 = 0;
  const ZelkOpInfo_V2_0 decoded = serializer_.DeserializeZelkOpInfo(buffer);
  EXPECT_EQ(TextOf(decoded), TextOf(info));
  EXPECT_EQ(decoded.custom_option, info.custom_option);
  EXPECT_EQ(decoded.custom_option_size, 2u);
  EXPECT_EQ(decoded.reserved_u64, info.reserved_u64);
  EXPECT_EQ(decoded.tiled_layer_info, info.tiled_layer_info);
  EXPECT_EQ(std::pair(layer.value0, layer.value1), std::pair(1, 2));  // written back

  // Without an opcode the table holds nothing but its lists.
  EXPECT_EQ(RawTable::Root(serializer_.SerializeZelkOpInfo({})).Slots(), "8 10 12 24");
}

TEST_F(SerializerTest, TileInformationComesBackWhole) {
  const TileInfo_V2_0 info = FullTileInfo();
  unsigned char* buffer = serializer_.SerializeTileInfo(info);

  const RawTable root = RawTable::Root(buffer);
  EXPECT_EQ(root.Slots(), "6 8 10 12 14 16 18 20 22 24 26");
  EXPECT_EQ(root.Get<uint8_t>(6), 2);
  EXPECT_EQ(root.Get<uint8_t>(8), 1);
  const RawTable filter = root.Table(10);  // the reverse of the record's order
  EXPECT_EQ(filter.Get<int32_t>(6), info.filter_cfg.filter_h);
  EXPECT_EQ(filter.Get<int32_t>(8), info.filter_cfg.filter_w);
  EXPECT_EQ(filter.Get<int32_t>(10), info.filter_cfg.stride_h);
  EXPECT_EQ(filter.Get<int32_t>(12), info.filter_cfg.stride_w);
  EXPECT_EQ(root.Get<int8_t>(12), 3);
  EXPECT_EQ(root.Get<uint8_t>(14), 1);
  EXPECT_EQ(root.Get<uint16_t>(16), 300);
  EXPECT_EQ(root.Get<uint8_t>(18), 1);
  EXPECT_EQ(root.Table(20, 0).List<int32_t>(6), Ints({1, 2}));
  EXPECT_EQ(root.Table(22, 0).List<int32_t>(6), Ints({3}));
  EXPECT_EQ(root.Table(24).Table(6, 0).Get<int32_t>(8), 2);
  EXPECT_EQ(root.Table(24).Get<uint8_t>(8), 6);
  EXPECT_EQ(root.Table(24).Get<int32_t>(10), 7);
  EXPECT_EQ(root.Get<uint8_t>(26), 3);

  const TileInfo_V2_0 decoded = serializer_.DeserializeTileInfo(buffer);
  EXPECT_EQ(TextOf(decoded), TextOf(info));
  EXPECT_EQ(decoded.tile_axis, 3);
  EXPECT_EQ(decoded.uni_tiling_status, 3);

  const RawTable defaults = RawTable::Root(serializer_.SerializeTileInfo({}));
  // Lists and nested tables are written even when empty, while scalars at their defaults vanish.
  EXPECT_EQ(defaults.Slots(), "10 20 22 24");
  EXPECT_EQ(defaults.Table(10).Slots(), "");

  TileInfo_V2_0 odd;  // the axis keeps its low byte, an unlisted value becomes the default
  odd.tile_axis = 200;
  odd.type = 3;
  odd.data_format = -1;
  odd.uni_tiling_status = 4;
  odd.padinfo.mode = 7;
  buffer = serializer_.SerializeTileInfo(odd);
  // Compared with the default record only slot 12 is new, the one for the axis. The type 3, the
  // data format -1 and the status 4 became defaults, which aren't stored.
  EXPECT_EQ(RawTable::Root(buffer).Slots(), "10 12 20 22 24");
  // 200 doesn't fit a signed byte: its low byte reads as 200 - 256 = -56.
  EXPECT_EQ(serializer_.DeserializeTileInfo(buffer).tile_axis, -56);
}

TEST_F(SerializerTest, FusionTypesAreCountedThrough) {
  // Pairs of the type in the record and the type after the trip. 4 and 5 turn into 100 and 101,
  // which also pass unchanged, and unlisted values such as 6 and -1 become 0. 356 is 256 + 100, so
  // its low byte alone would look like 100; expecting 0 makes sure that the whole number is
  // examined.
  const std::pair<int32_t, int32_t> cases[] = {{0, 0},     {3, 3}, {4, 100}, {5, 101}, {100, 100},
                                               {101, 101}, {6, 0}, {-1, 0},  {356, 0}};
  for (const auto& [type, wire] : cases) {
    FusionInfo_V2_0 info;
    info.type = type;
    // Differs from the default, so slot 8 is stored in each case. const_to_l1 isn't touched and
    // must read as true although it has no slot.
    info.io_to_l1 = false;
    unsigned char* buffer = serializer_.SerializeFusionInfo(info);
    const RawTable root = RawTable::Root(buffer);
    EXPECT_EQ(root.Slots(), wire ? "6 8" : "8") << type;
    const FusionInfo_V2_0 decoded = serializer_.DeserializeFusionInfo(buffer);
    EXPECT_EQ(decoded.type, wire);
    EXPECT_FALSE(decoded.io_to_l1);
    EXPECT_TRUE(decoded.const_to_l1);
  }
}

TEST_F(SerializerTest, TileJobsComeBackWhole) {
  const TileJob_V2_0 job = FullJob();
  unsigned char* buffer = serializer_.SerializeTileJob(job);

  const RawTable root = RawTable::Root(buffer);
  EXPECT_EQ(root.Slots(), "6 8 10 12 14");
  EXPECT_EQ(root.List<uint32_t>(10), job.vec_tile_id);
  EXPECT_EQ(root.List<uint32_t>(12), job.vec_tile_cnt);
  EXPECT_EQ(root.Get<int8_t>(14), 5);
  EXPECT_EQ(root.Table(6, 1).Get<uint64_t>(6), 2u);
  const RawTable operand = root.Table(8, 0);
  EXPECT_EQ(operand.Slots(), "6 8 10 12 14 16 18 20 22 24");
  EXPECT_EQ(operand.Get<uint64_t>(6), 3u);
  EXPECT_EQ(operand.Table(8).List<int32_t>(6), Ints({1, 2, 3, 4}));
  EXPECT_EQ(operand.Table(10).List<int32_t>(6), Ints({5, 6}));
  EXPECT_EQ(operand.Table(12).List<int32_t>(6), Ints({7}));
  EXPECT_EQ(operand.Table(14).Get<uint8_t>(8), 3);
  EXPECT_EQ(operand.Get<uint8_t>(16), 1);
  EXPECT_EQ(operand.Table(18).List<int32_t>(6), Ints({8, 9}));
  EXPECT_EQ(operand.Get<uint64_t>(20), job.outputs[0].src_memhdl);
  EXPECT_EQ(operand.Table(22).List<int32_t>(6), Ints({10, 11}));
  EXPECT_EQ(operand.Get<uint64_t>(24), 12u);

  EXPECT_EQ(TextOf(serializer_.DeserializeTileJob(buffer)), TextOf(job));
}

// The overload with a target fills a job that the caller already has, so it must also remove what
// it doesn't overwrite, such as the second input of the full job.
TEST_F(SerializerTest, AReusedJobKeepsNothingOfTheLastOne) {
  TileJob_V2_0 shorter;
  shorter.inputs.resize(1);
  shorter.outputs.resize(2);
  TileJob_V2_0 job = FullJob();
  serializer_.DeserializeTileJob(serializer_.SerializeTileJob(shorter), job);
  EXPECT_EQ(TextOf(job), TextOf(shorter));

  job = FullJob();
  testing::internal::CaptureStdout();
  // A null buffer must reset the job and not just leave it as it was. What the decoder prints is
  // captured and dropped, since it isn't checked.
  serializer_.DeserializeTileJob(nullptr, job);
  testing::internal::GetCapturedStdout();
  EXPECT_EQ(TextOf(job), TextOf(TileJob_V2_0()));
}

TEST_F(SerializerTest, ListsOfShapesComeBackWhole) {
  const std::vector<Shape_V2_0> shapes = {Shape({1, kDynamicDimension}), Shape({})};
  unsigned char* buffer = serializer_.SerializeShapes(shapes);
  // The wire holds signed numbers, so kDynamicDimension, an unsigned 0xFFFFFFFF in the record, is
  // read here as -1.
  EXPECT_EQ(RawTable::Root(buffer).Table(6, 0).List<int32_t>(6), Ints({1, -1}));
  const std::vector<Shape_V2_0> decoded_shapes = serializer_.DeserializeShapes(buffer);
  ASSERT_EQ(decoded_shapes.size(), 2u);
  EXPECT_EQ(decoded_shapes[0].dims, shapes[0].dims);

  const std::vector<ShapeOffset> pairs = {{Shape({1}), Offset({2, 3})}, {Shape({}), Offset({})}};
  buffer = serializer_.SerializeShapeOffsets(pairs);
  const RawTable pair = RawTable::Root(buffer).Table(6, 0);
  EXPECT_EQ(pair.Table(6).List<int32_t>(6), Ints({1}));
  EXPECT_EQ(pair.Table(8).List<int32_t>(6), Ints({2, 3}));
  const std::vector<ShapeOffset> decoded_pairs = serializer_.DeserializeShapeOffsets(buffer);
  ASSERT_EQ(decoded_pairs.size(), 2u);
  EXPECT_EQ(decoded_pairs[0].first.dims, pairs[0].first.dims);
  EXPECT_EQ(decoded_pairs[0].second.offsets, pairs[0].second.offsets);

  const std::vector<flatbuf::OpListEntry> ops = {{32, "name", "2_0"}, {0, "", "2_0"}};
  buffer = serializer_.SerializeOpList(ops);
  const RawTable entry = RawTable::Root(buffer).Table(6, 0);
  EXPECT_EQ(entry.Get<int32_t>(6), 32);
  EXPECT_EQ(entry.Text(8) + entry.Text(10), "name2_0");
  // The number 0 is a default and isn't stored, but the empty name keeps its slot.
  EXPECT_EQ(RawTable::Root(buffer).Table(6, 1).Slots(), "8 10");
  EXPECT_EQ(serializer_.DeserializeOpList(buffer), ops);
}

TEST_F(SerializerTest, TiledLayerObjectsPassFromOwnerToOwner) {
  std::vector<std::unique_ptr<TiledLayerInfoBase>> infos;
  infos.push_back(std::make_unique<Layer>(10000, 0));
  infos.push_back(nullptr);
  infos.push_back(std::make_unique<Layer>(5, 6));
  const TiledLayerInfoBase* third = infos[2].get();
  unsigned char* buffer = serializer_.SerializeTiledLayerInfos(std::move(infos));

  const RawTable root = RawTable::Root(buffer);
  // 10000 and 0 are the defaults that the wire assumes for the two values, so only the address in
  // slot 10 is stored.
  EXPECT_EQ(root.Table(6, 0).Slots(), "10");
  EXPECT_EQ(root.Table(6, 1).Slots(), "");
  const auto decoded = serializer_.DeserializeTiledLayerInfos(buffer);
  ASSERT_EQ(decoded.size(), 3u);
  EXPECT_EQ(decoded[0]->value0, 10000);
  EXPECT_EQ(decoded[1], nullptr);
  // The same object comes back and not a copy; the serializer was given ownership by the move
  // above.
  EXPECT_EQ(decoded[2].get(), third);
  EXPECT_EQ(decoded[2]->value1, 6);
}

TEST_F(SerializerTest, DecodedDeviceHandlesAreReferencesOfTheirOwn) {
  cl_platform_id platform = nullptr;
  cl_device_id device = nullptr;
  clGetPlatformIDs(1, &platform, nullptr);
  ASSERT_EQ(clGetDeviceIDs(platform, CL_DEVICE_TYPE_ACCELERATOR, 1, &device, nullptr), CL_SUCCESS);
  OpenCLInfo_V2_0 info;
  info.device = cl::Device(device);
  info.context = cl::Context(info.device);
  info.command_queue = cl::CommandQueue(info.context, info.device);
  info.batch = static_cast<cl_batch_vlx>(clCreateBatchVLXJEXT_SYS(
      info.context(), info.device(), info.command_queue(), nullptr, nullptr));
  const std::string live = zelk_platform::LiveObjects();

  unsigned char* buffer = serializer_.SerializeOpenCLInfo(info);
  const RawTable root = RawTable::Root(buffer);
  // The buffer holds the addresses of info's members, not the handles in them, so info has to stay
  // in place until decoding is over.
  EXPECT_EQ(root.Get<uint64_t>(6), reinterpret_cast<uintptr_t>(&info.context));
  EXPECT_EQ(root.Get<uint64_t>(8), reinterpret_cast<uintptr_t>(&info.device));
  EXPECT_EQ(root.Get<uint64_t>(10), reinterpret_cast<uintptr_t>(&info.command_queue));
  EXPECT_EQ(root.Get<uint64_t>(12), reinterpret_cast<uintptr_t>(&info.batch));

  OpenCLInfo_V2_0 decoded = serializer_.DeserializeOpenCLInfo(buffer);
  EXPECT_EQ(decoded.device(), device);
  EXPECT_EQ(decoded.batch(), info.batch());
  // Order matters: decoded must have taken its own references by now. Dropping info's then leaves
  // the runtime with the same objects as before, and clearing decoded releases the last of them.
  info = {};
  EXPECT_EQ(zelk_platform::LiveObjects(), live);
  decoded = {};
  EXPECT_EQ(zelk_platform::LiveObjects(), "");
}

TEST_F(SerializerTest, TheSameRecordGivesTheSameBytesWhateverCameBefore) {
  // Copies the buffer up to the end of the list of dimensions, which is a 4-byte length and 4
  // bytes for each dimension: 12 bytes for {1, 2} and 16 for {1, 2, 3}. FlatBuffers builds from
  // back to front, so what is written first ends up last.
  const auto bytes = [&](const Shape_V2_0& shape) {
    const unsigned char* buffer = serializer_.SerializeShapes({shape});
    const unsigned char* list = RawTable::Root(buffer).Table(6, 0).Target(6);
    return std::string(buffer, list + 4 * (1 + shape.dims.size()));  // written first, so it is last
  };
  const Shape_V2_0 shapes[] = {Shape({1, 2}), Shape({1, 2, 3})};  // only one fills whole 8 bytes
  const std::string first[] = {bytes(shapes[0]), bytes(shapes[1])};
  // A larger record in between can leave other bytes in reused storage; padding that isn't cleared
  // would let them show up in the second round.
  serializer_.SerializeTileJob(FullJob());
  EXPECT_EQ(bytes(shapes[0]), first[0]);
  EXPECT_EQ(bytes(shapes[1]), first[1]);
}

}  // namespace
}  // namespace brivon::zelk::ops::test
