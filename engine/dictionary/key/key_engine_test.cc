/*
 * Tests key engines through the table, index and key descriptors they are made from. The fixture
 * holds a dictionary with one index; a test adds fields, usually to the table and the key
 * together, and then has an engine made. An engine takes the settings of its key fields when it is
 * constructed, so a test that changes them must ask for a new one. Many tests go through Order,
 * which compares two records in several ways and fails when these disagree.
 */
#include "engine/dictionary/key/key_engine.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "engine/base/error_testing.h"
#include "engine/base/locale/collator.h"
#include "engine/base/value/decimal.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/filter/filter_engine.h"
#include "engine/dictionary/key/comp_key_engine.h"
#include "engine/dictionary/register_classes.h"

namespace nx {
namespace {

using enum TnxFieldType;
using std::string_literals::operator""s;

constexpr LocaleId kCzech = 0x0405;
constexpr LocaleId kJapanese = 0x0411;

using Record = std::vector<std::byte>;
using Key = std::vector<std::byte>;

// The length is passed along, so zeros don't end the string, and a key can be compared with
// literals that have the s suffix.
std::string AsString(const Key& key) {
  return {reinterpret_cast<const char*>(key.data()), key.size()};
}

// A table with one index, whose key takes all fields in their order.
class KeyEngineTest : public testing::Test {
 protected:
  // Engines are looked up in a registry, which must be filled before the first one is made.
  KeyEngineTest() { RegisterDictionaryClasses(); }

  TnxKeyFieldDescriptor& Add(const FieldSetup& setup, bool text = false) {
    // Names follow the number of fields in the table: F0, F1 and so on. After fields_.Clear() they
    // start at F0 again.
    const std::string name = "F" + std::to_string(fields_.FieldCount());
    fields_.AddField(name, "", setup);
    return key_->Add(name,
                     text ? TnxTextKeyFieldDescriptor::kClass : TnxKeyFieldDescriptor::kClass);
  }

  void UseKey(const TnxBaseKeyDescriptor::Class& type) {
    index_ = &dictionary_.IndicesDescriptor()->AddIndex("Other", 0, TnxIndexDups::idAll, "", type);
    // Null if the type is not derived from TnxCompKeyDescriptor; Add must not be called then.
    key_ = dynamic_cast<TnxCompKeyDescriptor*>(&index_->KeyDescriptor());
  }

  void SetLocale(TnxLocalizedDictionaryItem& item, LocaleId locale) {
    item.AddLocaleDescriptor().SetLocale(locale);
  }

  std::unique_ptr<TnxBaseKeyEngine> Engine() const {
    return TnxBaseKeyEngine::CreateFor(index_->KeyDescriptor());
  }

  Record MakeRecord(const std::vector<Variant>& values) const {
    Record record(fields_.RecordLength());
    fields_.InitRecord(record.data());
    // Fields behind the last given value keep what InitRecord has put there.
    for (size_t i = 0; i < values.size(); ++i)
      fields_.fsdSetFieldByIndexAsVariant(record.data(), static_cast<int32_t>(i), values[i]);
    return record;
  }

  static Key Build(const TnxBaseKeyEngine& engine, const Record& record) {
    // A byte that BuildKey fails to write keeps this filler and shows up when keys are compared
    // with their expected bytes.
    Key key(engine.KeyLength(), std::byte{0xCC});
    nxCheckErrorCode(engine.BuildKey(record.data(), 7, key.data(), true));
    return key;
  }

  static bool KeySameAsRecordFormat(const TnxBaseKeyEngine& engine) {
    return dynamic_cast<const TnxCompKeyEngine&>(engine)
        .GetKeyFieldEngine(0)
        .KeySameAsRecordFormat();
  }

  // Every way to compare two records or their keys must agree; returns the order.
  static int Order(const TnxBaseKeyEngine& engine, const Record& a, const Record& b) {
    const Key key_a = Build(engine, a);
    const Key key_b = Build(engine, b);
    const int order = engine.CompareKey(key_a.data(), key_b.data());
    // The reverse is checked here, so callers need to give each pair in one direction only.
    EXPECT_EQ(engine.CompareKey(key_b.data(), key_a.data()), -order);
    EXPECT_EQ(engine.CompareKey(key_a.data(), key_b.data(), 0, 0), order);
    EXPECT_EQ(engine.CompareRecord(a.data(), 0, b.data(), 0), order);
    // The generic lambda is compiled for each comparison that VisitOrder can choose, so a key that
    // begins with a nullable integer of 4 or 8 bytes is compared by IntegerFirst and not by a
    // KeyPart.
    EXPECT_EQ(
        engine.VisitOrder([&](const auto& compare) { return compare(key_a.data(), key_b.data()); }),
        order);
    return order;
  }

  // Must stay the first member, because those below are initialised from it in the order of their
  // declaration.
  TnxDataDictionary dictionary_;
  TnxFieldsDescriptor& fields_ = dictionary_.FieldsDescriptor();
  TnxIndexDescriptor* index_ =
      &dictionary_.IndicesDescriptor()->AddIndex("Key", 0, TnxIndexDups::idAll, "");
  TnxCompKeyDescriptor* key_ = dynamic_cast<TnxCompKeyDescriptor*>(&index_->KeyDescriptor());
};

TEST_F(KeyEngineTest, KeysHaveTheirBytes) {
  Add({nxtInt32});
  Add({nxtNullString, 3});
  Add({nxtShortString, 3});
  const auto engine = Engine();
  // Three fields without a null clear bits 0 to 2 of 0xFF, which leaves 0xF8. Then come 4 bytes
  // for the number, lowest first, 3 for characters with a zero behind them, and a length byte with
  // room for 3 characters: 13 bytes in all.
  EXPECT_EQ(AsString(Build(*engine, MakeRecord({Variant(5), Variant(u"ab"), Variant(u"c")}))),
            "\xF8\5\0\0\0ab\0\0\1c\0\0"s);
  // The null keeps its flag, mask 2, so 0xF8 becomes 0xFA, and its 4 bytes are zero.
  const Key nulls = Build(*engine, MakeRecord({Variant(5), Variant::Null(), Variant(u"c")}));
  EXPECT_EQ(AsString(nulls), "\xFA\5\0\0\0\0\0\0\0\1c\0\0"s);
  EXPECT_TRUE(engine->KeyContainsNulls(nulls.data()));
  EXPECT_EQ(engine->KeyAsString(nulls.data()), "5, NULL, 'c'");

  Key cleared(engine->KeyLength());
  engine->ClearKey(cleared.data());
  EXPECT_EQ(AsString(cleared), "\xFF" + std::string(12, '\0'));
}

TEST_F(KeyEngineTest, IncompleteKeysAreRefused) {
  // This key has a table but no fields. The one below has no table, which the constructor notices
  // before it counts the fields.
  EXPECT_EQ(CodeOf([&] { Engine(); }), ErrorCode::kInvalidDescriptor);
  const auto alone =
      TnxIndexDescriptor::CreateStandalone(0, "Alone", 0, TnxCompKeyDescriptor::kClass);
  EXPECT_EQ(CodeOf([&] { TnxBaseKeyEngine::CreateFor(alone->KeyDescriptor()); }),
            ErrorCode::kObjectNotFound);
}

TEST_F(KeyEngineTest, KeysWithoutNullsAreTheirSegments) {
  UseKey(TnxNoNullCompKeyDescriptor::kClass);
  Add({nxtWord16, 0, 0, true});
  Add({nxtByte, 0, 0, true}).kfdNullBehaviour = TnxNullBehaviour::nbFilterNonNull;  // has no effect
  const auto engine = Engine();
  Key key(engine->KeyLength());
  // 0x102 is stored as 2, 1, with no flags before it. Filters are in force in this call, but the
  // constructor has dropped that of the second field.
  ASSERT_EQ(engine->BuildKey(MakeRecord({Variant(0x102), Variant(3)}).data(), 7, key.data()),
            ErrorCode::kSuccess);
  EXPECT_TRUE(KeySameAsRecordFormat(*engine));
  EXPECT_EQ(AsString(key), "\2\1\3");
  EXPECT_FALSE(engine->KeyContainsNulls(key.data()));
  EXPECT_EQ(engine->KeyAsString(key.data()), "258, 3");
}

TEST_F(KeyEngineTest, ReferenceKeysAreSignedNumbers) {
  UseKey(TnxRefKeyDescriptor::kClass);
  const auto engine = Engine();
  int64_t keys[3];
  // These keys are made from the reference alone, so no record is needed; the three are -1, 0 and
  // 1.
  for (const int i : {0, 1, 2})
    nxCheckErrorCode(engine->BuildKey(nullptr, i - 1, reinterpret_cast<std::byte*>(&keys[i])));
  engine->VisitOrder([&](const auto& compare) {
    const auto* first = reinterpret_cast<const std::byte*>(keys);
    // Compared without a sign, -1 would have all bits set and come last.
    EXPECT_EQ(compare(first, first + 8), -1);
    EXPECT_EQ(compare(first + 16, first + 8), 1);
    EXPECT_EQ(compare(first, first), 0);
  });
  EXPECT_EQ(engine->GetFieldFromName("refnr"), 0);
  EXPECT_EQ(engine->KeyAsString(reinterpret_cast<std::byte*>(keys)), "-1");
}

// Values of each type in ascending order; equal ones stand side by side in one list.
TEST_F(KeyEngineTest, FieldsOfEveryTypeHaveTheirOrder) {
  const double nan = std::nan("");
  const double infinity = std::numeric_limits<double>::infinity();
  const auto date = [](double days) { return Variant(VariantDate{days}); };
  // Some values would fail under a simpler comparison. 40000 and 3e9 turn negative when read as
  // signed numbers of their size, NaN is neither less than nor equal to anything in C++ but must
  // come first here, and the two zeros are equal though their bits differ. The GUIDs follow their
  // stored bytes, 01 00 00 02 before 02 00 00 01, and not their text.
  const struct {
    FieldSetup setup;
    std::vector<std::vector<Variant>> values;
  } cases[] = {
      {{nxtBoolean}, {{Variant(false)}, {Variant(true)}}},
      {{nxtByte}, {{Variant(1)}, {Variant(200)}}},
      {{nxtWord16}, {{Variant(1)}, {Variant(40000)}}},
      {{nxtWord32}, {{Variant(1)}, {Variant(3e9)}}},
      {{nxtInt8}, {{Variant(-1)}, {Variant(1)}}},
      {{nxtInt16}, {{Variant(-300)}, {Variant(1)}}},
      {{nxtInt32}, {{Variant(-300)}, {Variant(1)}}},
      {{nxtInt64}, {{Variant(INT64_MIN)}, {Variant(-1)}, {Variant(INT64_MAX)}}},
      {{nxtSingle}, {{Variant(nan)}, {Variant(-infinity)}, {Variant(0.0), Variant(-0.0)}}},
      {{nxtDouble}, {{Variant(nan)}, {Variant(-infinity)}, {Variant(0.0), Variant(-0.0)}}},
      {{nxtExtended},
       {{Variant(nan)},
        {Variant(-infinity)},
        {Variant(-2.0)},
        {Variant(-1.0)},
        {Variant(0.0), Variant(-0.0)},
        {Variant(1.0)},
        {Variant(1.5)}}},
      {{nxtCurrency}, {{Variant(-1.5)}, {Variant(0.0001)}}},
      {{nxtBCD, 5, 2}, {{Variant(-1.5)}, {Variant(0.01)}}},
      {{nxtFmtBCD, 5, 2},
       {{Variant(-20)}, {Variant(-3)}, {Variant(0), Variant(nxStrToBcd("-0.00"))}, {Variant(100)}}},
      {{nxtDate}, {{date(-5)}, {date(36526)}}},
      {{nxtTime}, {{date(0.25)}, {date(0.5)}}},
      {{nxtDateTime}, {{date(36526.25)}, {date(36526.5)}}},
      {{nxtByteArray, 2},
       {{Variant(std::as_bytes(std::span("\1\2", 2)))},
        {Variant(std::as_bytes(std::span("\xFF", 1)))}}},
      {{nxtGuid},
       {{Variant(u"{02000001-0000-0000-0000-000000000000}")},
        {Variant(u"{01000002-0000-0000-0000-000000000000}")}}},
      {{nxtChar}, {{Variant(u"Z")}, {Variant(u"a")}}},
      {{nxtWideChar}, {{Variant(u"Z")}, {Variant(u"ž")}}},
      {{nxtShortString, 3}, {{Variant(u"")}, {Variant(u"Z")}, {Variant(u"a")}, {Variant(u"aa")}}},
      {{nxtNullString, 3}, {{Variant(u"")}, {Variant(u"Z")}, {Variant(u"a")}, {Variant(u"aa")}}},
      {{nxtWideString, 3}, {{Variant(u"")}, {Variant(u"Z")}, {Variant(u"a")}, {Variant(u"ch")}}},
  };
  for (const auto& c : cases) {
    fields_.RemoveField(-1);
    key_->Clear();
    fields_.Clear();
    TnxKeyFieldDescriptor& field = Add(c.setup);
    for (const bool ascend : {true, false}) {
      // This changes the descriptor within the key, so it takes effect with the engine made next.
      field.kfdAscend = ascend;
      const auto engine = Engine();
      // j starts at i because Order checks the reverse itself. When both are the same, all values
      // of a list are paired with each other and with themselves.
      for (size_t i = 0; i < c.values.size(); ++i)
        for (size_t j = i; j < c.values.size(); ++j)
          for (const Variant& a : c.values[i])
            for (const Variant& b : c.values[j])
              EXPECT_EQ(Order(*engine, MakeRecord({a}), MakeRecord({b})), i == j   ? 0
                                                                          : ascend ? -1
                                                                                   : 1)
                  << nxFieldTypeName(c.setup.type) << " " << i << " " << j;
    }
  }
  fields_.AddField("Memo", "", {nxtBlobMemo});
  key_->Add("Memo");
  EXPECT_EQ(CodeOf([&] { Engine(); }), ErrorCode::kNotSupported);
}

TEST_F(KeyEngineTest, TextFollowsItsLocaleAndFlags) {
  for (const TnxFieldType type : {nxtShortString, nxtNullString, nxtWideString}) {
    key_->Clear();
    fields_.Clear();
    TnxKeyFieldDescriptor& field = Add({type, 10}, true);
    const auto order = [&](const char16_t* a, const char16_t* b) {
      // A new engine for each comparison picks up the flags and locales set in between.
      return Order(*Engine(), MakeRecord({Variant(a)}), MakeRecord({Variant(b)}));
    };
    // Without a locale the character codes decide: a is 97, A is 65.
    EXPECT_EQ(order(u"abc", u"ABC"), 1);
    dynamic_cast<TnxTextKeyFieldDescriptor&>(field).tkfIgnoreCase = true;
    EXPECT_EQ(order(u"abc", u"ABC"), 0);
    EXPECT_EQ(order(u"ab", u"ABC"), -1);
    EXPECT_EQ(order(u"{", u"a"), 1);  // only letters are folded

    SetLocale(fields_.FieldDescriptor(0), kCzech);
    // Czech has ch as a letter of its own behind h, so cihla with its plain c comes first.
    EXPECT_EQ(order(u"cihla", u"Chata"), -1);
    EXPECT_EQ(order(u"chata", u"CHATA"), 0);
    EXPECT_EQ(order(u"PÁTA", u"pata"), 1);
    // The flag goes to the key field, while the locale was set on the table's field. Accents now
    // count as little as case does.
    field.AddLocaleDescriptor().SetFlags(kIgnoreNonSpace);
    EXPECT_EQ(order(u"PÁTA", u"pata"), 0);
  }
}

// Short strings say themselves where they end; a zero is a character like any other.
TEST_F(KeyEngineTest, ShortStringsMayHoldZeros) {
  Add({nxtShortString, 5});
  const auto order = [&] {
    // The s suffix keeps the zero and what follows it. A comparison that stopped at the zero would
    // find the two equal.
    return Order(*Engine(), MakeRecord({Variant(u"a\0b"s)}), MakeRecord({Variant(u"a\0c"s)}));
  };
  EXPECT_EQ(order(), -1);
  SetLocale(fields_.FieldDescriptor(0), kCzech);
  EXPECT_EQ(order(), -1);
}

TEST_F(KeyEngineTest, SegmentsKeepTheFirstCharacters) {
  // With 5 characters a terminated segment has 6 bytes, a short string 1 for its length and 5
  // more, a wide one 12. In the Japanese code page 表 takes 2 bytes, so a表b fills 4 and the next 表
  // would be cut in half by the limit of 5. It is left out, and zeros fill the rest.
  const struct {
    FieldSetup setup;
    LocaleId locale;
    std::u16string text;
    std::string segment;
  } cases[] = {
      {{nxtNullString, 20}, 0, u"ABCDEFGH", "ABCDE\0"s},
      {{nxtShortString, 20}, 0, u"ABCDEFGH", "\5ABCDE"},
      {{nxtWideString, 20}, 0, u"ABCDEFGH", "A\0B\0C\0D\0E\0\0\0"s},
      {{nxtNullString, 20}, kJapanese, u"a表b表", "a\x95\\b\0\0"s},  // no half characters
      {{nxtShortString, 20}, kJapanese, u"a表b表", "\4a\x95\\b\0"s},
  };
  for (const auto& c : cases) {
    key_->Clear();
    fields_.Clear();
    Add(c.setup).SetOverrideLengthChars(5);
    if (c.locale != 0) SetLocale(fields_.FieldDescriptor(0), c.locale);
    const auto engine = Engine();
    const Record record = MakeRecord({Variant(c.text)});
    EXPECT_EQ(AsString(Build(*engine, record)).substr(1), c.segment);
    EXPECT_FALSE(KeySameAsRecordFormat(*engine));
    // The texts differ only behind the fifth character, which the key doesn't hold. The direct
    // comparison of the records must ignore the difference as well.
    EXPECT_EQ(Order(*engine, record, MakeRecord({Variant(c.text + u"x")})), 0);
  }
}

// The key orders text in the code page of its own locale.
TEST_F(KeyEngineTest, SegmentsAreConvertedToTheirCodePage) {
  TnxKeyFieldDescriptor& field = Add({nxtNullString, 4});
  SetLocale(fields_.FieldDescriptor(0), kCzech);
  // The record now holds č as 0x9F, its code in 852, while the key holds 0xE8, its code in the
  // Czech code page 1250.
  fields_.FieldDescriptor(0).LocaleDescriptor()->ldOverrideStorageCodepage = 852;
  const Record record = MakeRecord({Variant(u"čaj")});
  EXPECT_EQ(AsString(record).substr(0, 5),
            "\x9F"
            "aj\0\0"s);
  const auto engine = Engine();
  EXPECT_EQ(AsString(Build(*engine, record)),
            "\xFE\xE8"
            "aj\0\0"s);
  // By bytes 0xE8 would come behind d, which is 0x64; the Czech order puts č before it.
  EXPECT_EQ(Order(*engine, record, MakeRecord({Variant(u"daj")})), -1);
  EXPECT_EQ(field.GetKeyLength(), 5u);
}

TEST_F(KeyEngineTest, NumbersOnlyIgnoresEverythingElse) {
  for (const TnxFieldType type : {nxtShortString, nxtNullString, nxtWideString}) {
    key_->Clear();
    fields_.Clear();
    Add({type, 10}).kfdKeyFieldEngine = "NumbersOnly";
    const auto engine = Engine();
    // Only the digits reach the key, so this text and 1234x both become 1234.
    const Record record = MakeRecord({Variant(u"12-34 ab")});
    EXPECT_EQ(engine->KeyAsString(Build(*engine, record).data()), "'1234'");
    EXPECT_EQ(Order(*engine, record, MakeRecord({Variant(u"1234x")})), 0);
    EXPECT_EQ(engine->GetFieldFromName("f0_numbersonly"), 0);
  }
  // An unknown engine must be refused both when a key engine is made and when the descriptor is
  // only checked.
  key_->KeyFields(0).kfdKeyFieldEngine = "Soundex";
  EXPECT_EQ(CodeOf([&] { Engine(); }), ErrorCode::kSubEngineNotSupported);
  EXPECT_EQ(CodeOf([&] { TnxBaseKeyEngine::CheckValidBaseFromDescriptor(*key_); }),
            ErrorCode::kSubEngineNotSupported);
}

TEST_F(KeyEngineTest, NullsSortWhereTheKeyFieldSays) {
  TnxKeyFieldDescriptor& field = Add({nxtInt32});
  const Record null = MakeRecord({Variant::Null()});
  // Negative, so that a null compared by the zeros in its segment would wrongly come behind it in
  // ascending order.
  const Record value = MakeRecord({Variant(-5)});
  const struct {
    TnxNullBehaviour behaviour;
    bool ascend;
    int order;
  } cases[] = {
      {TnxNullBehaviour::nbTop, true, -1},      {TnxNullBehaviour::nbTop, false, -1},
      {TnxNullBehaviour::nbBottom, true, 1},    {TnxNullBehaviour::nbBottom, false, 1},
      {TnxNullBehaviour::nbAsAscend, true, -1}, {TnxNullBehaviour::nbAsAscend, false, 1},
  };
  for (const auto& c : cases) {
    field.kfdNullBehaviour = c.behaviour;
    field.kfdAscend = c.ascend;
    const auto engine = Engine();
    EXPECT_EQ(Order(*engine, null, value), c.order);
    EXPECT_EQ(Order(*engine, null, null), 0);
  }
}

TEST_F(KeyEngineTest, FiltersKeepRecordsOut) {
  TnxKeyFieldDescriptor& field = Add({nxtInt32});
  const Record null = MakeRecord({Variant::Null()});
  const Record value = MakeRecord({Variant(5)});
  const auto build = [&](const Record& record, bool ignore_filters) {
    const auto engine = Engine();
    Key key(engine->KeyLength());
    // Unlike Build, this hands back the code, since a refusal is what the test looks for.
    return engine->BuildKey(record.data(), 0, key.data(), ignore_filters);
  };
  field.kfdNullBehaviour = TnxNullBehaviour::nbFilterNull;
  EXPECT_EQ(build(null, false), kNotIndexed);
  EXPECT_EQ(build(null, true), ErrorCode::kSuccess);
  EXPECT_EQ(build(value, false), ErrorCode::kSuccess);
  field.kfdNullBehaviour = TnxNullBehaviour::nbFilterNonNull;
  EXPECT_EQ(build(value, false), kNotIndexed);

  // The filter knows the record by its address, which works because build takes it by reference.
  // The field still has nbFilterNonNull, which lets nulls through, so the refusal comes from this
  // filter.
  key_->Filter = std::make_unique<TnxCallbackFilterDescriptor>(
      [&](const std::byte* record) { return record != null.data(); });
  EXPECT_EQ(build(null, false), kNotIndexed);
  EXPECT_EQ(build(null, true), ErrorCode::kSuccess);
  // A missing record is noticed before the key is touched, so the key may be null here too.
  EXPECT_EQ(Engine()->BuildKey(nullptr, 0, nullptr), ErrorCode::kInvalidParameter);
}

TEST_F(KeyEngineTest, ComparesAPartOfTheKey) {
  Add({nxtInt32});
  Add({nxtNullString, 10});
  Add({nxtShortString, 10});
  const auto engine = Engine();
  const auto record = [&](int number, const char16_t* a, const char16_t* b) {
    return MakeRecord({Variant(number), Variant(a), Variant(b)});
  };
  const Record first = record(1, u"ab", u"xyz");
  // Not taken as a plain count: with it ab equals abcd, since only as many characters count as the
  // first text has. With 4 characters ab comes first.
  constexpr uint32_t kLengthOfFirst = 0x7FFFFFFE;
  // After one whole field, 1 character of ab and ac is equal, and 2 give -1. A field_count of 9
  // leaves the last field to a partial length of 2, where xy equals xy. Without a partial length
  // it means the whole key, and z against A gives 1.
  const struct {
    Record other;
    uint32_t field_count;
    uint32_t partial_length;
    int order;
  } cases[] = {
      {record(1, u"zz", u""), 1, 0, 0},    {record(1, u"ac", u""), 1, 1, 0},
      {record(1, u"ac", u""), 1, 2, -1},   {record(1, u"ab", u"xyA"), 2, 2, 0},
      {record(1, u"ab", u"xyA"), 2, 3, 1}, {record(1, u"ab", u"xyA"), 9, 2, 0},
      {record(1, u"ab", u"xyA"), 9, 0, 1}, {record(2, u"", u""), 0, 1, -1},
      {record(1, u"abcd", u""), 1, 2, 0},  {record(1, u"abcd", u""), 1, kLengthOfFirst, 0},
      {record(1, u"abcd", u""), 1, 4, -1},
  };
  for (const auto& c : cases) {
    // The temporary keys live until the whole expression ends, so their pointers stay valid during
    // the call.
    EXPECT_EQ(engine->CompareKey(Build(*engine, first).data(), Build(*engine, c.other).data(),
                                 c.field_count, c.partial_length),
              c.order);
    EXPECT_EQ(
        engine->CompareRecord(first.data(), 0, c.other.data(), 0, c.field_count, c.partial_length),
        c.order);
  }
}

// Filters on keys find fields by name, since the key has them in an order of its own.
TEST_F(KeyEngineTest, APartialLengthCountsCharactersInUtf8Too) {
  // ž takes 2 bytes in UTF-8, so two bytes of žžab would be its first letter only. In the last
  // case the second unit is half of a surrogate pair, and that half is the same in both texts; -1
  // shows that a character reached in part counts in full.
  const struct {
    const char16_t *a, *b;
    int order;  // of the first two units
  } cases[] = {{u"žžab", u"žaab", 1},
               {u"žža", u"žžb", 0},
               {u"abž", u"abc", 0},
               {u"ž", u"ža", -1},
               {u"a𝄞", u"a𝄟", -1}};
  for (const TnxFieldType type : {nxtNullString, nxtShortString}) {
    key_->Clear();
    fields_.Clear();
    Add({type, 20});
    SetLocale(fields_.FieldDescriptor(0), 0);
    fields_.FieldDescriptor(0).LocaleDescriptor()->ldOverrideStorageCodepage = 65001;
    const auto engine = Engine();
    const auto key = [&](const char16_t* text) {
      return Build(*engine, MakeRecord({Variant(text)}));
    };
    for (const auto& c : cases)
      EXPECT_EQ(engine->CompareKey(key(c.a).data(), key(c.b).data(), 0, 2), c.order) << &c - cases;
  }
}

TEST_F(KeyEngineTest, ServesFiltersOnKeys) {
  // Comes first in the table but second in the key, so its number is 0 there and 1 here.
  fields_.AddField("First", "", {nxtInt32});
  Add({nxtShortString, 5});
  key_->Add("First");
  const auto engine = Engine();
  // The name wins over the number 0. Without a name the number is a place in the key, where only 0
  // and 1 exist.
  EXPECT_EQ(engine->GetFieldForFilter(0, "FIRST"), 1);
  EXPECT_EQ(engine->GetFieldForFilter(0, ""), 0);
  EXPECT_EQ(engine->GetFieldForFilter(2, ""), -1);
  const Key key = Build(*engine, MakeRecord({Variant(7), Variant(u"a")}));
  EXPECT_EQ(engine->FieldByIndexAsVariant(key.data(), 1), Variant(7));
  EXPECT_EQ(Load<int32_t>(engine->SlotAt(1).Value(key.data())), 7);
}

// Keys come from files, records from clients.
TEST_F(KeyEngineTest, DamagedContentStaysInItsSegment) {
  for (const TnxFieldType type : {nxtShortString, nxtNullString, nxtWideString, nxtFmtBCD}) {
    for (const LocaleId locale : {0u, kCzech, kJapanese}) {
      key_->Clear();
      fields_.Clear();
      Add({type, 4, 1});
      if (locale != 0) SetLocale(fields_.FieldDescriptor(0), locale);
      const auto engine = Engine();
      // Allocated to the byte, so that a sanitizer sees every step too far.
      const Record record(fields_.RecordLength(), std::byte{0xFF});
      Record filled = record;
      // Clears the null flags that the filling has set; as a null, the field would not have its
      // content compared.
      filled[fields_.LogicalRecordLength()] = std::byte{0};
      // The lowest bit of 0xFE is clear, so the field is not null. A short string then claims 254
      // characters, and a terminated one finds no zero at its end.
      const Key damaged(engine->KeyLength(), std::byte{0xFE});
      // A copy is compared, so that the buffers have different addresses and each has its own
      // bounds.
      EXPECT_EQ(engine->CompareKey(damaged.data(), Key(damaged).data()), 0);
      EXPECT_EQ(Order(*engine, filled, Record(filled)), 0);
      (void)engine->KeyAsString(damaged.data());
    }
  }
}

}  // namespace
}  // namespace nx
