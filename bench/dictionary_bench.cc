/*
 * Measures what an index does for a record, building its key and finding its place among sorted
 * keys, against the same steps written by hand for one known layout. KeyedTable makes the records
 * and lets the engine build and sort their keys; CompareKeys then runs the same searches with the
 * engine's functions and with the peer's. Both search the keys that the engine built, so each
 * handwritten pair of lambdas must write and read exactly that layout: a byte of null flags, then
 * the fields.
 */
#include <unicode/ucol.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <random>
#include <vector>

#include "bench/bench.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/key/key_engine.h"
#include "engine/dictionary/register_classes.h"

namespace nx {
namespace {

using enum TnxFieldType;

constexpr size_t kRecords = 1'000;
constexpr size_t kSearches = 100'000;

// A table with an index on its first fields. The records differ in what their first fields hold.
class KeyedTable {
 public:
  // Calls make_values once for each record. It must return one value for each key field, in the
  // order of key_fields. Locale 0 leaves the fields without a locale.
  template <typename MakeValues>
  KeyedTable(const std::vector<FieldSetup>& key_fields, LocaleId locale, MakeValues make_values) {
    RegisterDictionaryClasses();
    TnxFieldsDescriptor& fields = dictionary_.FieldsDescriptor();
    TnxIndexDescriptor& index =
        dictionary_.IndicesDescriptor()->AddIndex("Key", 0, TnxIndexDups::idAll, "");
    auto& key = dynamic_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor());
    for (const FieldSetup& setup : key_fields) {
      const std::string name = "Key" + std::to_string(fields.FieldCount());
      TnxFieldDescriptor& field = fields.AddField(name, "", setup);
      if (locale != 0) field.AddLocaleDescriptor().SetLocale(locale);
      key.Add(name);
    }
    // Added after the key fields, which therefore stay at the start of the record, where the peers
    // read them. It is not part of the key and keeps what InitRecord gave it.
    fields.AddField("Rest", "", {nxtNullString, 50});
    // The engine and both lengths are taken only when all fields are there, since each added field
    // changes the layout of the record.
    engine_ = TnxBaseKeyEngine::CreateFor(key);
    // The peers use this as the offset of the record's null flags, with one bit for each field,
    // the first field in the lowest.
    null_flags_ = fields.LogicalRecordLength();
    record_length_ = fields.RecordLength();
    records_.resize(kRecords * record_length_);
    for (size_t i = 0; i < kRecords; ++i) {
      std::byte* record = records_.data() + i * record_length_;
      fields.InitRecord(record);
      int32_t field = 0;
      for (const Variant& value : make_values())
        fields.fsdSetFieldByIndexAsVariant(record, field++, value);
    }
    SortKeys();
  }

  [[nodiscard]] const TnxBaseKeyEngine& Engine() const { return *engine_; }
  [[nodiscard]] size_t NullFlags() const { return null_flags_; }

  // What an index does with every record: makes its key and looks for the place among the others.
  template <typename Build, typename Compare>
  void FindPlaces(Build build, Compare compare) const {
    const size_t length = engine_->KeyLength();
    // Keys of the table must fit in here; the longest of this benchmark, flags and 21 characters
    // of two bytes, takes 43 bytes.
    std::array<std::byte, 256> key;
    // The fixed seed gives both sides the same records in the same order.
    std::mt19937 random(4);
    for (size_t i = 0; i < kSearches; ++i) {
      build(records_.data() + random() % kRecords * record_length_, key.data());
      size_t low = 0;
      // Finds the first key that is not less than the sought one, in about ten steps for 1000
      // keys. `compare` gets the stored key first and the sought one second, and only the sign of
      // its result counts.
      for (size_t high = kRecords; low < high;) {
        const size_t middle = (low + high) / 2;
        if (compare(sorted_keys_.data() + middle * length, key.data()) < 0) {
          low = middle + 1;
        } else {
          high = middle;
        }
      }
      Keep(low);
    }
  }

 private:
  // Sorts the keys alone and joins them into one block, each KeyLength() bytes after the one
  // before. The records keep their order, so a place among the keys says nothing about the place
  // of the record.
  void SortKeys() {
    std::vector<std::vector<std::byte>> keys(kRecords,
                                             std::vector<std::byte>(engine_->KeyLength()));
    for (size_t i = 0; i < kRecords; ++i)
      nxCheckErrorCode(engine_->BuildKey(records_.data() + i * record_length_, 0, keys[i].data()));
    std::ranges::sort(keys, [&](const auto& a, const auto& b) {
      return engine_->CompareKey(a.data(), b.data()) < 0;
    });
    for (const auto& key : keys) sorted_keys_.insert(sorted_keys_.end(), key.begin(), key.end());
  }

  // Declared before the engine, which is made from a key descriptor in it, and so destroyed after
  // it.
  TnxDataDictionary dictionary_;
  std::unique_ptr<TnxBaseKeyEngine> engine_;
  size_t null_flags_;
  size_t record_length_;
  std::vector<std::byte> records_;
  std::vector<std::byte> sorted_keys_;
};

template <typename Build, typename Compare>
void CompareKeys(Bench& bench, std::string_view name, const KeyedTable& table, Build build,
                 Compare compare) {
  const TnxBaseKeyEngine& engine = table.Engine();
  bench.Compare(
      name, kSearches,
      [&] {
        // VisitOrder hands over the engine's comparison once for a whole round, so finding it is
        // not paid for at each step of the search.
        engine.VisitOrder([&](const auto& order) {
          table.FindPlaces(
              [&](const std::byte* record, std::byte* key) {
                if (engine.BuildKey(record, 0, key) != ErrorCode::kSuccess) std::abort();
              },
              order);
        });
      },
      [&] { table.FindPlaces(build, compare); });
}

bool IsSet(std::byte flags, int bit) { return (std::to_integer<int>(flags) >> bit & 1) != 0; }

void CompareInt64(Bench& bench) {
  std::mt19937_64 random(1);
  const KeyedTable table({{nxtInt64}}, 0,
                         [&] { return std::vector{Variant(static_cast<int64_t>(random()))}; });
  const size_t null_flags = table.NullFlags();
  CompareKeys(
      bench, "dictionary.key.int64", table,
      [=](const std::byte* record, std::byte* key) {
        const bool is_null = IsSet(record[null_flags], 0);
        // Bit 0 says null, and the bits without a field are set. A null key has 0 as its number,
        // so all null keys are alike.
        key[0] = std::byte(is_null ? 0xFF : 0xFE);
        Store<int64_t>(key + 1, is_null ? 0 : Load<int64_t>(record));
      },
      [](const std::byte* a, const std::byte* b) {
        // Null comes before every number. The numbers are compared and not subtracted, as a
        // difference of two int64_t can overflow.
        if (IsSet(a[0], 0) != IsSet(b[0], 0)) return IsSet(a[0], 0) ? -1 : 1;
        const auto x = Load<int64_t>(a + 1);
        const auto y = Load<int64_t>(b + 1);
        return x < y ? -1 : x > y ? 1 : 0;
      });
}

void CompareComposite(Bench& bench) {
  std::mt19937_64 random(2);
  const KeyedTable table({{nxtInt32}, {nxtNullString, 20}}, 0, [&] {
    // The number always has 13 digits, so with "Street " the text fills its 20 characters. There
    // are only 50 different integers for 1000 records, so the text often has to decide.
    const std::string text = "Street " + std::to_string(1000000000000 + random() % 1000000000000);
    return std::vector{Variant(static_cast<int32_t>(random() % 50)), Variant(ToUtf16(text))};
  });
  const size_t null_flags = table.NullFlags();
  CompareKeys(
      bench, "dictionary.key.composite", table,
      [=](const std::byte* record, std::byte* key) {
        const std::byte flags = record[null_flags];
        // Keeps the null bits of the two key fields and sets all others, so that the flag of a
        // field outside the key cannot make keys differ.
        key[0] = std::byte{0xFC} | flags;
        // Four bytes of the integer, 20 of the text and its final zero. The text thus starts at
        // key + 5 and its zero lies at key[25], which the next line writes in any case.
        std::memcpy(key + 1, record, 25);
        key[25] = std::byte{0};
      },
      [](const std::byte* a, const std::byte* b) {
        if (IsSet(a[0], 0) != IsSet(b[0], 0)) return IsSet(a[0], 0) ? -1 : 1;
        const auto x = Load<int32_t>(a + 1);
        const auto y = Load<int32_t>(b + 1);
        if (x != y) return x < y ? -1 : 1;
        if (IsSet(a[0], 1) != IsSet(b[0], 1)) return IsSet(a[0], 1) ? -1 : 1;
        return std::strncmp(reinterpret_cast<const char*>(a + 5),
                            reinterpret_cast<const char*>(b + 5), 20);
      });
}

// Names of 20 characters in Czech order. The peer takes them out of the key for ICU, which wants
// its text aligned.
void CompareLocale(Bench& bench) {
  constexpr LocaleId kCzech = 0x0405;
  constexpr int32_t kCharacters = 20;
  constexpr std::u16string_view kSurnames[] = {u"Novák", u"Svoboda", u"Dvořák", u"Černý",
                                               u"Chalupa"};
  constexpr std::u16string_view kNames[] = {u"Jan", u"Jiří", u"Petr", u"Šárka", u"Žofie"};
  std::mt19937_64 random(3);
  const KeyedTable table({{nxtWideString, kCharacters}}, kCzech, [&] {
    // Surname, name and spaces take 10 to 14 characters, and digits fill the rest. There are only
    // 25 pairs of names, so many comparisons are decided by the digits.
    std::u16string text(kSurnames[random() % std::size(kSurnames)]);
    text.append(u" ").append(kNames[random() % std::size(kNames)]).append(u" ");
    while (text.size() < kCharacters) text += static_cast<char16_t>(u'0' + random() % 10);
    return std::vector{Variant(text)};
  });
  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUCollatorPointer collator(ucol_open("cs", &error));
  const size_t null_flags = table.NullFlags();
  using Text = std::array<char16_t, kCharacters + 1>;
  const auto text_of = [](const std::byte* key) {
    Text text;
    // Copies 42 bytes, 20 characters and the final zero. The key has them at the odd offset 1,
    // after the flags.
    std::memcpy(text.data(), key + 1, sizeof text);
    return text;
  };
  CompareKeys(
      bench, "dictionary.key.locale", table,
      [=](const std::byte* record, std::byte* key) {
        key[0] = std::byte(IsSet(record[null_flags], 0) ? 0xFF : 0xFE);
        std::memcpy(key + 1, record, sizeof(Text));
      },
      [&](const std::byte* a, const std::byte* b) {
        if (IsSet(a[0], 0) != IsSet(b[0], 0)) return IsSet(a[0], 0) ? -1 : 1;
        const Text x = text_of(a);
        const Text y = text_of(b);
        // A length of -1 makes ICU look for the final zero, which came along from the record. The
        // result is -1, 0 or 1.
        return int{ucol_strcoll(collator.getAlias(), x.data(), -1, y.data(), -1)};
      });
}

}  // namespace
}  // namespace nx

void dictionary_bench(nx::Bench& bench) {
  nx::CompareInt64(bench);
  nx::CompareComposite(bench);
  nx::CompareLocale(bench);
}
