#include "serialization/option_tables.h"

#include <tuple>
#include <type_traits>
#include <utility>

#include "serialization/option_members.h"
#include "serialization/wire.h"

namespace brivon::zelk::ops::flatbuf {
namespace {

template <class Options>
struct TableOf;

#define ZELK_OPTIONS(code, Class, ...) \
  template <>                          \
  struct TableOf<Class> : std::type_identity<ZelkSchema::Class> {};
#define ZELK_OWN_OPTIONS(code, Class, ...) \
  template <>                              \
  struct TableOf<Class> : std::type_identity<ZelkSchema::Ext##Class> {};
#include "zelk/builtin_options.def"

constexpr int32_t kFirstOwnCode = ChannelShuffleOptions::kOptionsType;
constexpr int32_t kFirstOwnTag =
    static_cast<int32_t>(ZelkSchema::BuiltinOptions::ExtChannelShuffleOptions);

// Enumerations that travel as they are, listed or not.
template <class Wire>
inline constexpr bool kUnchecked = std::is_same_v<Wire, ZelkSchema::TensorType> ||
                                   std::is_same_v<Wire, ZelkSchema::LSTMKernelType>;

template <class Wire, class Value>
Wire Encode(flatbuffers::FlatBufferBuilder&, const Value& value) {
  if constexpr (std::is_enum_v<Wire> && !kUnchecked<Wire>) {
    return ToListed<Wire>(static_cast<int32_t>(value));
  } else {
    return static_cast<Wire>(value);
  }
}

template <class Wire>
auto Encode(flatbuffers::FlatBufferBuilder& builder, const std::vector<int32_t>& list) {
  return builder.CreateVector(list);
}

template <class Wire>
auto Encode(flatbuffers::FlatBufferBuilder& builder, const Padding& padding) {
  return ZelkSchema::CreatePadding(builder, CreatePads(builder, padding.pad_size));
}

template <class Wire, class Value>
void Decode(const Wire& wire, Value& value) {
  value = static_cast<Value>(wire);
}

void Decode(const flatbuffers::Vector<int32_t>* wire, std::vector<int32_t>& list) {
  ReadVector(wire, list);
}

void Decode(const ZelkSchema::Padding* wire, Padding& padding) {
  ReadPads(OrEmpty(wire).pad_size(), padding.pad_size);
}

// The k-th member travels as the k-th field. A field beyond the members keeps its zero.
template <size_t K, class Options>
auto EncodeField(flatbuffers::FlatBufferBuilder& builder, const Options& options) {
  using Wire = typename TableOf<Options>::type::Traits::template FieldType<K>;
  if constexpr (K < kMemberCount<Options>) {
    return Encode<Wire>(builder, options.*std::get<K>(kOptionMembers<Options>).pointer);
  } else {
    return Wire{};
  }
}

template <class Table>
struct NewTable {
  flatbuffers::Offset<Table> offset;

  template <class... Fields>
  explicit NewTable(flatbuffers::FlatBufferBuilder& builder, Fields... fields)
      : offset(Table::Traits::Create(builder, fields...)) {}
};

template <class Options, size_t... K>
flatbuffers::Offset<void> EncodeTable(flatbuffers::FlatBufferBuilder& builder,
                                      const Options& options, std::index_sequence<K...>) {
  // The braces keep the order in which lists and sub-tables are written.
  return NewTable<typename TableOf<Options>::type>{builder, EncodeField<K>(builder, options)...}
      .offset.Union();
}

template <class Options, size_t... K>
void DecodeTable(const typename TableOf<Options>::type& table, Options& options,
                 std::index_sequence<K...>) {
  (Decode(table.template get_field<K>(), options.*std::get<K>(kOptionMembers<Options>).pointer),
   ...);
}

// Nothing in the base class is virtual. A plain function, since a type of owner for each class
// would take the compiler seconds.
template <class Options>
void Delete(BuiltinOptionsBase* options) {
  delete static_cast<Options*>(options);
}

}  // namespace

EncodedOptions EncodeOptions(flatbuffers::FlatBufferBuilder& builder,
                             const BuiltinOptionsBase* options) {
  using Tag = ZelkSchema::BuiltinOptions;
  if (!options) return {};
  switch (options->mOptionsType) {
    case static_cast<int32_t>(Tag::ZerosLikeOptions):  // is read but never written
      return {};
    case static_cast<int32_t>(Tag::NonMaxSuppressionV4Options):  // is written but has no class
      return {Tag::NonMaxSuppressionV4Options,
              ZelkSchema::CreateNonMaxSuppressionV4Options(builder).Union()};
    case static_cast<int32_t>(Tag::NonMaxSuppressionV5Options):
      return {Tag::NonMaxSuppressionV5Options,
              ZelkSchema::CreateNonMaxSuppressionV5Options(builder).Union()};
  }
  EncodedOptions encoded;
  VisitOptionsClass(options->mOptionsType, [&]<class Options>(std::type_identity<Options>) {
    using Table = typename TableOf<Options>::type;
    encoded.tag = ZelkSchema::BuiltinOptionsTraits<Table>::enum_value;
    encoded.table = EncodeTable(builder, static_cast<const Options&>(*options),
                                std::make_index_sequence<Table::Traits::fields_number>{});
  });
  return encoded;
}

std::shared_ptr<BuiltinOptionsBase> DecodeOptions(const ZelkSchema::ZelkOpInfo& op_info) {
  const auto tag = static_cast<int32_t>(op_info.option_type());
  const int32_t code = tag < kFirstOwnTag ? tag : tag - kFirstOwnTag + kFirstOwnCode;
  std::shared_ptr<BuiltinOptionsBase> decoded;
  VisitOptionsClass(code, [&]<class Options>(std::type_identity<Options>) {
    using Table = typename TableOf<Options>::type;
    auto* options = new Options;
    decoded.reset<BuiltinOptionsBase>(options, &Delete<Options>);
    DecodeTable(OrEmpty(static_cast<const Table*>(op_info.option())), *options,
                std::make_index_sequence<kMemberCount<Options>>{});
  });
  return decoded;
}

}  // namespace brivon::zelk::ops::flatbuf
