/*
 * Checks the option classes of the operators as text, as defaults and as FlatBuffers tables. The
 * tests walk over each class and its members by template, so a class that is added gets checked
 * without a test of its own. For the round trip, Filler sets the members, the fixture writes them
 * through the serializer, RawTable looks at the raw fields, and the decoded object is compared
 * with the first one. kWireForms describes the expected fields and has to be kept in step with the
 * members. Further tests cover absent tables, codes without a class, unlisted values and the
 * freeing of lists.
 */
#include "zelk/builtin_options.h"

#include <gtest/gtest.h>

#include <map>

#include "ZelkSchema_generated.h"
#include "framework/log.h"
#include "serialization/option_members.h"
#include "tests/raw_table.h"
#include "zelk/serializer.h"

namespace brivon::zelk::ops::test {
namespace {

// Checks that a hundred classes repeat, compiled once.
void Expect(bool holds, const char* what) { EXPECT_TRUE(holds) << what; }
void ExpectCode(int32_t code, int32_t expected) { EXPECT_EQ(code, expected); }

// The visitor is a generic lambda that gets a type_identity, so it can name the class without
// needing an object of it.
template <class Visitor>
void ForEachClass(Visitor visit) {
  // The range spans both groups of codes, the low ones and those from 20000 on, with room on each
  // side. Codes without a class cause no visit, which the count of 114 further down relies on.
  for (int32_t code = -1; code < 20100; ++code) VisitOptionsClass(code, visit);
}

// The text starts with the code of the class, followed by its members; a class without members,
// such as PadOptions, prints the code alone.
TEST(BuiltinOptionsTest, PrintsEachMemberInItsOwnForm) {
  EXPECT_EQ(TextOf(Conv2DOptions()),
            "1      .mPadding = []      .mStrideW = 0      .mStrideH = 0"
            "      .mFusedActivationFunction = NONE      .mDilationWFactor = 1"
            "      .mDilationHFactor = 1");
  // mAxis is unsigned, so a default of -1 shows as 2^32 - 1 = 4294967295.
  EXPECT_EQ(TextOf(SoftmaxOptions()), "9      .mBeta = 1      .mAxis = 4294967295");
  EXPECT_EQ(TextOf(BatchedNmsOptions()),
            "20017      .mMaxOutputBoxesPerClass = 2147483647      .mIouThreshold = 0.5"
            "      .mScoreThreshold = -1");
  EXPECT_EQ(TextOf(PadOptions()), "22");

  GridSampler2DOptions sampler;
  EXPECT_EQ(TextOf(sampler), "20011      .mResamplingType = BILINEAR      .mBorderType = ZERO");
  // Value 2 is a gap within the named values, 4 lies behind the last and -1 before the first. All
  // three must print a word instead of reading outside the names.
  for (const auto& [border, name] : std::map<int, std::string>{
           {2, "Unknown"}, {3, "REFLECTION"}, {4, "Unknown"}, {-1, "Unknown"}}) {
    sampler.mBorderType = border;
    EXPECT_EQ(TextOf(sampler),
              "20011      .mResamplingType = BILINEAR      .mBorderType = " + name);
  }

  // This class prints its members without the leading dot, and a flag as 0 or 1.
  QLSTMV2Options lstm;
  lstm.mSelfUpdate = true;
  EXPECT_EQ(TextOf(lstm),
            "20004      mCellClip = 0      mProjectionClip = 0      mScaleInputGate = 0"
            "      mScaleForgetGate = 0      mScaleCellGate = 0      mScaleOutputGate = 0"
            "      mZeroPointHiddenState = 0      mScaleHiddenState = 0      mSelfUpdate = 1");

  ReshapeOptions reshape;
  reshape.mNewShape = {1, -1};
  EXPECT_EQ(TextOf(reshape), "17      .mNewShape = [[1][-1]]");

  TransposeConvOptions transpose;
  transpose.mPadding.push_back({0, 1});
  transpose.mPadding.push_back({2, 3});
  EXPECT_EQ(TextOf(transpose.mPadding), "[[(0, 1)][(2, 3)]]");
  EXPECT_EQ(TextOf(transpose),
            "49      .mPadding = [[(0, 1)][(2, 3)]]      .mStrideW = 0      .mStrideH = 0");

  // A bare base object has a code but no members to show, so the text falls back to the code.
  EXPECT_EQ(TextOf(BuiltinOptionsBase{95}), "Unknown BuiltinOptionsBase obj: 95");
  EXPECT_EQ(TextOf(BuiltinOptionsBase{-1}), "Unknown BuiltinOptionsBase obj: -1");
}

TEST(BuiltinOptionsTest, EnumerationsPrintTheirNamesAndNothingBeyond) {
  EXPECT_EQ(TextOf(BuiltinOperator::CUSTOM), "CUSTOM");
  EXPECT_EQ(TextOf(BuiltinOperator{32}), "CUSTOM");
  EXPECT_EQ(TextOf(BuiltinOperator{151}), "DYNAMIC_UPDATE_SLICE");
  EXPECT_EQ(TextOf(BuiltinOptions{117}), "DynamicUpdateSliceOptions");
  EXPECT_EQ(TextOf(TensorType{16}), "UINT16");
  // The joined text is empty only if each of the five values, all just outside their lists, prints
  // nothing.
  EXPECT_EQ(TextOf(BuiltinOperator{152}) + TextOf(BuiltinOptions{20000}) + TextOf(TensorType{17}) +
                TextOf(ActivationFunctionType{6}) + TextOf(ActivationFunctionType{-1}),
            "");
  EXPECT_STREQ(EnumNamesLSTMKernelType()[1], "BASIC");
  // The list of names ends with a null pointer, which is what a loop over it can stop at.
  EXPECT_EQ(EnumNamesLSTMKernelType()[2], nullptr);
}

// Collects each default that differs from a value-initialized member, in the order of codes and
// then of members. A change to a default in a class shows up here as a changed line.
TEST(BuiltinOptionsTest, OnlyTheseDefaultsAreNotZero) {
  std::string defaults;
  ForEachClass([&]<class Options>(std::type_identity<Options>) {
    const Options options;
    ForEachMember<Options>([&]<class Type>(const OptionMember<Options, Type>& member) {
      const Type& value = options.*member.pointer;
      if (value == Type{}) return;
      if constexpr (!std::is_class_v<Type>) {
        defaults += TextOf(Options::kOptionsType) + " " + member.name + " " + TextOf(value) + "\n";
      }
    });
  });
  // Members print as bare values here, without their names for values: the 1 of mResamplingType is
  // the BILINEAR of the print test, and mBorderType is absent because ZERO is 0.
  EXPECT_EQ(defaults,
            "1 mDilationWFactor 1\n1 mDilationHFactor 1\n"
            "2 mDilationWFactor 1\n2 mDilationHFactor 1\n"
            "9 mBeta 1\n9 mAxis 4294967295\n"
            "36 mBeta 1\n36 mAxis 4294967295\n"
            "69 mTimeMajor 1\n"
            "80 mIdxOutType INT32\n"
            "20008 mUseRegularNms 1\n"
            "20009 mEpsilon 1e-05\n"
            "20010 mEpsilon 1e-05\n"
            "20011 mResamplingType 1\n"
            "20017 mMaxOutputBoxesPerClass 2147483647\n"
            "20017 mIouThreshold 0.5\n20017 mScoreThreshold -1\n");
}

// "mStrideW" and "stride_w" are the same name.
std::string PlainName(std::string_view name) {
  std::string plain;
  for (const char c : name) {
    if (c != '_') plain += static_cast<char>(std::tolower(c));
  }
  return plain;
}

// The members of a class whose fields have other names in the schema.
template <class Options, class Table>
std::string MembersNamedApart() {
  std::string apart;
  // Pairs the n-th member with the n-th field of the schema table. Members therefore have to be
  // declared in the order of the fields, or names that exist on both sides still count as
  // different.
  size_t field = 0;
  ForEachMember<Options>([&](const auto& member) {
    const char* name = Table::Traits::field_names[field++];
    // For mStrideW and stride_w both sides become "mstridew".
    if (PlainName(member.name) != "m" + PlainName(name)) {
      apart += std::string(member.name) + " " + name + "\n";
    }
  });
  return apart;
}

TEST(BuiltinOptionsTest, MembersTravelInTheFieldsOfTheirNames) {
  std::string apart;
// The included list expands to one statement per class. Classes of the second kind have tables
// whose names start with Ext.
#define ZELK_OPTIONS(code, Class, ...) apart += MembersNamedApart<Class, ZelkSchema::Class>();
#define ZELK_OWN_OPTIONS(code, Class, ...) \
  apart += MembersNamedApart<Class, ZelkSchema::Ext##Class>();
#include "zelk/builtin_options.def"
  // The one pair of names that is allowed to differ.
  EXPECT_EQ(apart, "mOptionFlag extra_flag\n");
}

// Gives members values that differ from each other and from every default.
class Filler {
 public:
  // Flags all get the same value, so a caller that wants to see both states needs two fillers.
  explicit Filler(bool flag) : flag_(flag) {}

  template <class Options>
  void operator()(Options& options) {
    // Starting over for each object makes the values depend only on the member's position.
    count_ = 0;
    ForEachMember<Options>([&](const auto& member) {
      // A member with names for its values gets a small number; the others get a pattern chosen by
      // type.
      if (member.texts[0]) {
        Set(options.*member.pointer, 1 + count_);
      } else {
        Fill(options.*member.pointer);
      }
      ++count_;
    });
  }

 private:
  template <class Number>
  void Set(Number& number, int value) {
    number = static_cast<Number>(value);
  }
  // This overload and the next do nothing. They exist because the test of member.texts happens at
  // run time, so Set has to compile for lists and paddings too.
  template <class Plain>
  void Set(std::vector<Plain>&, int) {}
  void Set(Padding&, int) {}

  // Takes the enumerations without an overload of their own; 1 differs from the zero that an
  // absent field gives.
  template <class Enum>
  void Fill(Enum& value) {
    value = static_cast<Enum>(1);
  }
  // Starts at 3 to stay clear of 2, the value that an absent tensor type field can stand for.
  void Fill(TensorType& value) { value = static_cast<TensorType>(3 + count_); }
  // Four different bytes reveal a field that is cut short or has its bytes swapped.
  void Fill(int32_t& value) { value = 0x01020304 + count_; }
  // The top bit is set, so a value that loses its sign bit on the way is noticed.
  void Fill(uint32_t& value) { value = 0xF1020304 + count_; }
  void Fill(float& value) { value = 0.25f + count_; }
  void Fill(bool& value) { value = flag_; }
  void Fill(std::vector<int32_t>& value) { value = {count_, -1, 7}; }
  // The pair of zeros covers fields that are left out of the buffer, and -3 covers a negative
  // amount.
  void Fill(Padding& value) { value.pad_size = {{1, 2}, {0, 0}, {-3, 4}}; }

  bool flag_;
  int count_ = 0;
};

// The fields of each class's table from slot 4 on: (i)nteger or (f)loat of four bytes, (b)yte,
// (L)ist of integers, (P)adding, "." for one that is never written. I and B aren't 0 when absent.
const std::map<int32_t, std::string> kWireForms = {
    {1, "PiiiII"},     {2, "PiiiiII"},    {3, "iLL"},
    {4, "i"},          {5, "Piiiii"},     {6, "ii"},
    {7, "i"},          {8, "ibb"},        {9, "fi"},
    {10, "ii"},        {11, "i"},         {12, "i"},
    {13, "ifff"},      {14, "iffi"},      {15, "..bb"},
    {16, "i"},         {17, "L"},         {18, "iib"},
    {19, "i"},         {20, "i"},         {21, "i"},
    {23, "i"},         {27, "b"},         {28, "i"},
    {29, "i"},         {30, "L"},         {31, "bi"},
    {32, "iiiii"},     {35, "i"},         {36, "fi"},
    {37, "bb"},        {40, "b"},         {49, "Pii"},
    {50, "b"},         {55, "b"},         {57, "b"},
    {58, "ffib"},      {59, "ii"},        {61, "i"},
    {64, "ii"},        {69, "iffbB"},     {70, "bib"},
    {71, "iffb"},      {74, "bb"},        {75, "f"},
    {77, "i"},         {79, "i"},         {80, "B"},
    {87, "ii"},        {92, "ii"},        {93, "ii"},
    {94, "i"},         {101, "bb."},      {20000, "ii"},
    {20002, "ffii"},   {20003, "fiifff"}, {20004, "ffffffifb"},
    {20005, "ffiiff"}, {20006, "fb"},     {20008, "ffffbiiiffb"},
    {20009, "f"},      {20010, "f"},      {20011, "bbb"},
    {20012, "bif"},    {20013, "b"},      {20016, "i"},
    {20017, "iff"},
};

// A class that isn't listed is expected to have no members to write.
std::string WireForm(int32_t code) {
  const auto found = kWireForms.find(code);
  return found != kWireForms.end() ? found->second : "";
}

// Checks one field in its raw form. Values of four bytes are compared as int32_t, so 0xF1020304
// matches its negative twin.
template <class Number>
void ExpectField(const RawTable& table, int slot, char form, const Number& number) {
  if constexpr (std::is_same_v<Number, float>) {
    EXPECT_EQ(form, 'f');
    EXPECT_EQ(table.Get<float>(slot), number);
  } else if (form == 'i' || form == 'I') {
    // A flag equal to the field's default is left out of the buffer: false under 'b', true under
    // 'B'. The opposite flag must be present as a byte.
    EXPECT_EQ(table.Get<int32_t>(slot), static_cast<int32_t>(number));
  } else if (std::is_same_v<Number, bool> && static_cast<bool>(number) == (form == 'B')) {
    EXPECT_FALSE(table.Has(slot));
  } else {
    EXPECT_EQ(table.Get<int8_t>(slot), static_cast<int8_t>(number));
  }
}

void ExpectField(const RawTable& table, int slot, char form, const std::vector<int32_t>& list) {
  EXPECT_EQ(form, 'L');
  EXPECT_EQ(table.List<int32_t>(slot), list);
}

void ExpectField(const RawTable& table, int slot, char form, const Padding& padding) {
  EXPECT_EQ(form, 'P');
  for (size_t i = 0; i < padding.pad_size.size(); ++i) {
    // The padding table holds its pairs as a vector in slot 6, and each pair is a table with its
    // numbers in slots 6 and 8. FlatBuffers omits a zero, so a missing slot reads as 0.
    const RawTable pair = table.Table(slot).Table(6, i);
    const auto [first, second] = padding.pad_size[i];
    EXPECT_EQ(pair.Has(6) ? pair.Get<int32_t>(6) : 0, first);
    EXPECT_EQ(pair.Has(8) ? pair.Get<int32_t>(8) : 0, second);
  }
}

class OptionBufferTest : public testing::Test {
 protected:
  unsigned char* Write(BuiltinOptionsBase& options) {
    ZelkOpInfo_V2_0 info;
    info.option = &options;
    return serializer_.SerializeZelkOpInfo(info);
  }

  // The options of a buffer that names a table and doesn't hold it.
  BuiltinOptionsBase* ReadWithoutTable(int tag) {
    flatbuffers::FlatBufferBuilder builder;
    // The tag is written but the offset of the options is 0, so the buffer has a type and no
    // table. The cast lets tests pass tags that the schema doesn't list.
    builder.Finish(ZelkSchema::CreateZelkOpInfoDirect(builder, 0, "", &no_tensors_, &no_tensors_,
                                                      static_cast<ZelkSchema::BuiltinOptions>(tag),
                                                      0, 0, 0, 0, &no_layers_));
    return serializer_.DeserializeZelkOpInfo(builder.GetBufferPointer()).option;
  }

  // A member, because the tests go on using buffers and decoded options after the helpers have
  // returned.
  flatbuf::ZelkOpSerializer serializer_;

 private:
  // Pointers to empty vectors make the builder write vectors of length 0; null pointers would
  // leave the fields out.
  const std::vector<flatbuffers::Offset<ZelkSchema::Tensor>> no_tensors_{};
  const std::vector<flatbuffers::Offset<ZelkSchema::TiledLayerInfoBase>> no_layers_{};
};

TEST_F(OptionBufferTest, EveryClassHasItsWireFormAndComesBack) {
  int classes = 0;
  ForEachClass([&]<class Options>(std::type_identity<Options>) {
    constexpr int32_t kCode = Options::kOptionsType;
    SCOPED_TRACE(kCode);
    ++classes;
    // Leaves the visit of this class only, after it has been counted.
    if (kCode == ZerosLikeOptions::kOptionsType) return;  // doesn't travel
    // Each kind of flag field is thereby seen both written and left out.
    for (const bool flag : {true, false}) {
      Options options;
      Filler{flag}(options);
      unsigned char* buffer = Write(options);

      const RawTable root = RawTable::Root(buffer);
      // Tags are one byte, so the codes from 20000 on are moved down to 116 and up: 20011 travels
      // as 127 and 20017 as 133.
      ExpectCode(root.Get<uint8_t>(14), kCode < 20000 ? kCode : kCode - 20000 + 116);
      const std::string form = WireForm(kCode);
      // Leading dots are fields without a member. For "..bb" the first member is field 2 and sits
      // in slot 4 + 2 * 2 = 8.
      size_t field = form.find_first_not_of('.');
      ForEachMember<Options>([&](const auto& member) {
        Expect(field < form.size(), member.name);
        // A member beyond the listed form has just been reported; going on would read past the end
        // of the text.
        if (field >= form.size()) return;
        ExpectField(root.Table(16), 4 + 2 * field, form[field], options.*member.pointer);
        ++field;
      });

      const ZelkOpInfo_V2_0 decoded = serializer_.DeserializeZelkOpInfo(buffer);
      Expect(decoded.option != nullptr, "decoded options");
      if (decoded.option == nullptr) return;
      ExpectCode(decoded.option->mOptionsType, kCode);
      ForEachMember<Options>([&](const auto& member) {
        // The cast relies on the code having been checked above; a wrong class would make the
        // member pointers meaningless.
        Expect(static_cast<Options*>(decoded.option)->*member.pointer == options.*member.pointer,
               member.name);
      });
    }
  });
  // Guards against the loop passing by visiting too few classes.
  EXPECT_EQ(classes, 114);
}

TEST_F(OptionBufferTest, MissingFieldsReadAsTheTablesDefaultsNotTheClasss) {
  ForEachClass([&]<class Options>(std::type_identity<Options>) {
    constexpr int32_t kCode = Options::kOptionsType;
    SCOPED_TRACE(kCode);
    const auto* options =
        static_cast<Options*>(ReadWithoutTable(kCode < 20000 ? kCode : kCode - 20000 + 116));
    Expect(options != nullptr, "options without a table");
    if (options == nullptr) return;
    const std::string form = WireForm(kCode);
    size_t field = form.find_first_not_of('.');
    ForEachMember<Options>([&]<class Type>(const OptionMember<Options, Type>& member) {
      Type expected{};
      if constexpr (!std::is_class_v<Type>) {
        const bool set = form[field] == 'I' || form[field] == 'B';
        // In class 1, "PiiiII" makes both dilation factors 1 and the strides 0.
        expected = static_cast<Type>(!set ? 0 : std::is_same_v<Type, TensorType> ? 2 : 1);
      }
      Expect(options->*member.pointer == expected, member.name);
      ++field;
    });
  });
}

TEST_F(OptionBufferTest, SomeCodesTravelOneWayOrNotAtAll) {
  // Maps a code to the tag it is written with, 0 meaning that no options are written. Codes 95 and
  // 96 do get a tag and a table, yet nothing is decoded from them.
  const std::map<int32_t, int> tags = {{0, 0},   {67, 0},  {95, 95}, {96, 96},   {97, 0}, {99, 0},
                                       {100, 0}, {102, 0}, {116, 0}, {20018, 0}, {-1, 0}};
  for (const auto& [code, tag] : tags) {
    BuiltinOptionsBase options{code};
    unsigned char* buffer = Write(options);
    const RawTable root = RawTable::Root(buffer);
    EXPECT_EQ(root.Slots(), tag ? "8 10 12 14 16 24" : "8 10 12 24") << code;
    EXPECT_EQ(root.Has(14) ? root.Get<uint8_t>(14) : 0, tag);
    EXPECT_EQ(serializer_.DeserializeZelkOpInfo(buffer).option, nullptr) << code;
  }
  // 134 is the first tag after that of code 20017, and 255 the largest that fits into the byte.
  for (const int tag : {0, 95, 97, 102, 115, 134, 255})
    EXPECT_EQ(ReadWithoutTable(tag), nullptr) << tag;
}

TEST_F(OptionBufferTest, ValuesThatTheSchemaDoesntListAreWrittenAsTheDefault) {
  // One past the last activation function, a negative value and the largest int32_t. Each becomes
  // the default, which FlatBuffers omits, so the table has no slots at all.
  for (const int value : {6, -1, 0x7FFFFFFF}) {
    FullyConnectedOptions options;
    options.mFusedActivationFunction = static_cast<ActivationFunctionType>(value);
    options.mWeightsFormat = static_cast<FullyConnectedOptionsWeightsFormat>(value);
    EXPECT_EQ(RawTable::Root(Write(options)).Table(16).Slots(), "") << value;
    CropAndResizeOptions crop;
    crop.mMode = value;
    EXPECT_EQ(RawTable::Root(Write(crop)).Table(16).Slots(), "") << value;
  }
  CastOptions cast;  // tensor types travel as their low byte, listed or not
  cast.mInDataType = static_cast<TensorType>(0xFF);
  const ZelkOpInfo_V2_0 decoded = serializer_.DeserializeZelkOpInfo(Write(cast));
  // The byte 0xFF is read back with a sign, so 255 returns as -1.
  EXPECT_EQ(static_cast<CastOptions*>(decoded.option)->mInDataType, static_cast<TensorType>(-1));
}

TEST(BuiltinOptionsTest, ClearFreesTheListsForAllCopiesAndDoesNoHarmTwice) {
  ZelkOpInfo_V2_0 info;
  info.Clear();  // without an option object
  ForEachClass([&]<class Options>(std::type_identity<Options>) {
    Options options;
    Filler{true}(options);
    info.option = &options;
    // The copy points to the same options object, so the second Clear meets lists that are already
    // freed.
    const ZelkOpInfo_V2_0 copy = info;
    copy.Clear();
    info.Clear();
    // The options are a local variable here, so Clear may release what the lists hold but not the
    // object itself.
    Expect(info.option == &options, "the options stay");
    ForEachMember<Options>([&]<class Type>(const OptionMember<Options, Type>& member) {
      if constexpr (std::is_same_v<Type, Padding>) {
        // A capacity of 0 shows that the memory was given back; merely emptying a vector would
        // keep it.
        Expect((options.*member.pointer).pad_size.capacity() == 0, member.name);
      } else if constexpr (std::is_class_v<Type>) {
        Expect((options.*member.pointer).capacity() == 0, member.name);
      } else {
        // Plain members must keep their values. This needs the filler with true, since a false
        // flag would equal Type{}.
        Expect(options.*member.pointer != Type{}, member.name);
      }
    });
  });
}

}  // namespace
}  // namespace brivon::zelk::ops::test
