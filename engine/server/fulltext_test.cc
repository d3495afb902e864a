/*
 * Runs full-text indexed tables on a simulated disk and compares what their indices hold with what
 * the records call for. The fixture builds a table "T" from a layout, changes it through
 * TestTables, then walks the index trees and turns their entries into short texts that a test can
 * list. Some tests reach past the table into its engines, to bring records and words out of step.
 * The random test applies each change both to the table and to a plain Model, whose own lists must
 * equal those read from the indices. A rollback restores a copy of the model taken when its
 * transaction began.
 */
#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

#include "engine/base/error_testing.h"
#include "engine/base/hex_testing.h"
#include "engine/base/locale/text_mapping.h"
#include "engine/base/setting_testing.h"
#include "engine/dictionary/fulltext/token_key_engine.h"
#include "engine/server/cursor/table_change.h"
#include "engine/server/fulltext_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/fulltext/fulltext_table_engine.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxFieldType;
using testing::ElementsAre;
using Entries = std::multiset<std::string>;
using Spelling = SpellingTokenFilterDescriptor;

constexpr LocaleId kCzech = 0x0405, kGerman = 0x0407, kEnglish = 0x0409;

// Reading a blob takes a handler for links. This one refuses, so an array has to come from the
// blob itself.
struct NoLinks final : TnxBaseBlobLinkHandler {
  ErrorCode BlobLinkGetLength(std::string_view, RefNr, uint32_t&) override { return kNotSupported; }
  ErrorCode BlobLinkRead(std::string_view, RefNr, uint32_t, uint32_t, TnxStream&) override {
    return kNotSupported;
  }
};

// Packs run on threads of their own.
class FulltextThreadsTest : public testing::Test {
 protected:
  static TnxServerTableCursor& Inside(const Owned<TnxAbstractCursor>& cursor) {
    return dynamic_cast<TnxServerTableCursor&>(*cursor);
  }

  // The ids of the records with the word.
  std::string Find(std::u16string_view word) {
    // The index's own key engine builds the key, so the word is compared by the locale and flags
    // of the layout. Both ends of the range are that one key, which leaves only the entries equal
    // to it.
    const auto cursor = tables_->Open("T", "Words");
    const auto& keys = dynamic_cast<const TnxMainIndexTokenKeyEngine&>(
        Inside(cursor).IndexPath().IndexEngine()->KeyEngine());
    std::vector<std::byte> key(keys.KeyLength());
    keys.InternalBuildKey(word, 0, key.data());
    nxCheckErrorCode(cursor->RangeSet({{key, true}}, {{key, true}}));
    std::string ids;
    // Any error ends the loop, the end of the range included. The ids are joined without a
    // separator: "12" means the records 1 and 2.
    for (auto record = cursor->RecordBufferAlloc(); !IsError(cursor->RecordGetNext({}, record));)
      ids += ToUtf8(cursor->acGetFieldValue(record.data(), 0).ToText());
    return ids;
  }

  // Each entry of an index as `show` makes it of the key's fields and its reference number.
  template <typename Show>
  Entries EntriesOf(TnxServerTableCursor& cursor, const TnxStaticKeyBstarTreeIndexEngine& index,
                    Show show) {
    // Must outlive the walk, since both the tree and `show` read through its transaction.
    const TnxServerTableCursor::Reading reading(cursor);
    // A multiset, so that an entry stored twice shows up as two and fails the comparison.
    Entries entries;
    for (TnxBaseIndexPath path(index); index.NextKey(reading.Transaction(), nullptr, path);) {
      std::string key;
      // Each field of the key is followed by a space. A key of token and location with the
      // reference shown as an id gives "w3 107 107".
      for (int32_t i = 0; i < index.KeyEngine().MaxFieldCount(); ++i)
        key += ToUtf8(index.KeyEngine().KeyAsVariant(path.Key(), i).ToText()) + ' ';
      const BlockScope scope;
      entries.insert(key + show(reading.Transaction(), path.RefNr()));
    }
    return entries;
  }

  // "token [location] id"
  Entries Words() {
    const auto cursor = tables_->Open("T", "Words");
    const TnxBaseRecordEngine& records = Inside(cursor).Table().RecordEngine();
    std::vector<std::byte> buffer = cursor->RecordBufferAlloc();
    return EntriesOf(Inside(cursor), *Inside(cursor).IndexPath().IndexEngine(),
                     [&](auto* transaction, RefNr ref) {
                       // The Id is the first field, so its four bytes are at the start of the
                       // record.
                       return std::to_string(
                           Load<uint32_t>(records.ReadRecord(transaction, ref, buffer.data())));
                     });
  }

  // "segment token [field] bytes", without the zeros that a bit array may end with.
  Entries BitArrays(uint32_t index) {
    // Opened without naming an index: the bit arrays are in indices of the full-text engine, not
    // among those of the table.
    const auto cursor = tables_->Open("T");
    const TnxFulltextTableEngine& engine = *Inside(cursor).Table().FulltextEngine();
    return EntriesOf(
        Inside(cursor), engine.IndicesEngine()->Index(index), [&](auto* transaction, RefNr blob) {
          NoLinks links;
          TnxMemoryStream content;
          nxCheckErrorCode(
              engine.BlobEngine()->Read(transaction, blob, 0, 1 << 20, links, content));
          // Bytes are dropped as pairs of digits from the end, so "0100000000020000" becomes
          // "010000000002". The four bytes in front count the bits that are set, and trimming
          // stops at the last byte with a bit in it.
          std::string digits = hex::Of(content.Memory());
          while (digits.ends_with("00")) digits.resize(digits.size() - 2);
          return digits;
        });
  }

  // The place of an index may change when others are added or moved, so it is looked up by name.
  // The layout must have an index "Words".
  static TnxStaticKeyBstarTreeIndexEngine& WordsOf(TnxServerBaseTable& table) {
    const int32_t words = table.TableDescriptor().GetIndexFromName("Words");
    return table.IndicesEngine()->Index(static_cast<uint32_t>(words));
  }

  // Hands out the engines below the table together with a transaction, so that a test can change
  // an index without its records. In a transaction that the test has started, the change belongs
  // to it.
  void Damage(FunctionRef<void(TnxServerBaseTable&, TnxBaseTransaction&)> damage) {
    const auto cursor = tables_->Open("T");
    nxCheckErrorCode(TableChange::Run(Inside(cursor), [&](TnxServerTransaction& transaction) {
      damage(Inside(cursor).Table(), transaction);
      return kSuccess;
    }));
  }

  // The new tables know only what the old ones have left on disk_, so a comparison after this also
  // covers what was written there.
  void Reopen() {
    tables_.reset();
    tables_.emplace("/db/");
  }

  // Declared before tables_, so that it is there before the tables open the folder and is
  // destroyed after them.
  RecordingFileSystem disk_{{{"/db/", {}}, {"/tmp/", {}}}};
  std::optional<TestTables> tables_{"/db/"};
};

// The rows hold what tends to go wrong when text is split and compared: quotation marks, a
// no-break space before "Hamlet", a "č" made of c and a combining caron, "ß", and a hyphen that
// must not split "well-known".
TEST_F(FulltextThreadsTest, WordsAreFoundAsTheirReadersExpect) {
  const TestTables::Rows rows = {
      "1|Příliš žluťoučký kůň úpěl ďábelské ódy.|„Být, či nebýt?“ ptal se\u00A0Hamlet.",
      "2|Byt v Čechách má 3 pokoje (a kuchyň).|KŮŇ stojí před domem; c\u030Caj je horký.",
      "3|Zwölf Boxkämpfer jagen Viktor über den Deich.|Die Straße ist schön, aber schon zu.",
      "4|The quick brown fox jumps over the lazy dog!|A well-known café:\r\nCAFE\t\"Fox\"."};
  // For each word the ids of the records that must be found, joined as Find does it; an empty text
  // means that none may be. With locale 0 case counts: "kůň" finds record 1 and "KŮŇ" record 2,
  // where Czech finds both for either.
  const struct {
    LocaleId locale;
    uint32_t flags;
    std::map<std::u16string, std::string> ids;
  } kCases[] = {
      {kCzech,
       0,
       {{u"kůň", "12"},
        {u"kun", ""},
        {u"být", "1"},
        {u"BYT", "2"},
        {u"hamlet", "1"},
        {u"kuchyň", "2"},
        {u"Čaj", "2"},
        {u"3", "2"}}},
      // To a Czech, "č" is a letter of its own and no "c" with an accent.
      {kCzech,
       kIgnoreNonSpace,
       {{u"kun", "12"}, {u"byt", "12"}, {u"čechach", "2"}, {u"cechach", ""}}},
      {kGerman,
       0,
       {{u"ZWÖLF", "3"}, {u"zwolf", ""}, {u"schön", "3"}, {u"schon", "3"}, {u"die", "3"}}},
      {kGerman, kIgnoreNonSpace, {{u"STRASSE", "3"}, {u"uber", "3"}, {u"schon", "3"}}},
      {kEnglish,
       0,
       {{u"the", "4"}, {u"FOX", "4"}, {u"well-known", "4"}, {u"known", ""}, {u"cafe", "4"}}},
      {0, 0, {{u"kůň", "1"}, {u"KŮŇ", "2"}, {u"čaj", "2"}, {u"dog", "4"}, {u"Dog", ""}}},
  };
  // Locale and flags are part of the layout, so the table is built anew for each case.
  for (const auto& [locale, flags, ids] : kCases) {
    tables_->Build("T", SearchableLayout(locale, flags), rows);
    for (const auto& [word, expected] : ids)
      EXPECT_EQ(Find(word), expected) << ToUtf8(word) << locale;
  }
}

// "čajxŘeřicha" is put in capitals, split at the X into "ČAJ" and "ŘEŘICHA", then made lowercase
// without marks and cut to five characters: "caj" and "reric". The second row, with NULL in both
// fields, brings no words.
TEST_F(FulltextThreadsTest, FiltersApplyFromTheExtractorToTheTokenIndex) {
  SearchableLayout layout(kCzech, 0, {nxtShortString, 30});
  layout.WordKey().MaxTokenSize = 5;
  // `type` must be a class of Spelling, or the cast is wrong. The reference returned lets the
  // caller set flags on the new filter.
  const auto add = [](TnxTokenFilterHubDescriptor & hub, const Spelling::Class& type) -> auto& {
    return static_cast<Spelling&>(hub.AddTokenFilter(type.name, type));
  };
  TnxTokenExtractorHubDescriptor& extractors = layout.fulltext.TokenExtractorHub();
  extractors.Remove("Title");
  TnxTokenExtractorHubDescriptor& inner = extractors.AddTokenExtractorHub("Inner");
  add(inner.AddFieldTokenExtractor(1).TokenFilterHub(), Spelling::kUppercase);
  // Splits at the capital X only, so the small x of the row works as a separator only if the
  // uppercase filter of the inner extractor has run before. "Extra" comes from the other field,
  // passes neither filter and stays whole.
  static_cast<TnxWideCharSeparatorTokenFilterDescriptor&>(inner.TokenFilterHub().AddTokenFilter(""))
      .SeparatorChar = u'X';
  // Belongs to the token index, and so applies to the tokens of both extractors.
  add(layout.fulltext.TokenIndexHub().TokenFilterHub(), Spelling::kCustomMapping)
      .SetFlags(kMapLowercase | kMapWithoutMarks);

  tables_->Build("T", layout, {"1|čajxŘeřicha, řeřiš|Extra", "2|NULL|NULL"});
  EXPECT_THAT(Words(), ElementsAre("caj 1", "extra 1", "reric 1", "reris 1"));
}

TEST_F(FulltextThreadsTest, ALyingLengthEndsWithItsField) {
  SearchableLayout layout(0, 0, {nxtShortString, 3});
  tables_->Build("T", layout);
  const auto cursor = tables_->Open("T");
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  cursor->acSetFieldValue(record.data(), 0, Variant(1));
  cursor->acSetFieldValue(record.data(), 1, Variant(u"abc"));
  // The field starts with a byte for its length and has room for three characters. With 255 in it,
  // an extractor that believed the length would read on into what follows the field.
  record[cursor->Description()->FieldsDescriptor().SlotAt(1).offset] = std::byte{255};
  ASSERT_EQ(cursor->RecordInsert({}, record), kSuccess);
  EXPECT_THAT(Words(), ElementsAre("abc 1"));
}

// A word may be in the index only once here, and "m" belongs to record 1. Both changes bring it
// along with new words, so "a", "z" or "c" would be left in the index if a refusal didn't take
// them back.
TEST_F(FulltextThreadsTest, ARefusedTokenLeavesRecordKeysAndTokensAsTheyWere) {
  SearchableLayout layout;
  layout.words.idDups = TnxIndexDups::idNone;
  tables_->Build("T", layout, {"1|m|NULL", "2|b|NULL"});
  // The refusals happen inside a transaction that is then committed, so each must undo its own
  // change and leave the transaction usable.
  ASSERT_EQ(tables_->Database().TransactionStart(false, false), kSuccess);
  EXPECT_EQ(tables_->Insert("T", "3|a m z|NULL"), kKeyViolation);
  EXPECT_EQ(tables_->Modify("T", "2", "4|c m|NULL"), kKeyViolation);
  ASSERT_EQ(tables_->Database().TransactionCommit(), kSuccess);
  EXPECT_THAT(tables_->Read("T"), ElementsAre("1|m|NULL", "2|b|NULL"));
  EXPECT_THAT(Words(), ElementsAre("b 2", "m 1"));
}

// A word that comes twice within one full-text index is entered once, but two such indices feeding
// the same tree don't know of each other. For "1|a b|b" both bring the entry "b 1", and the second
// is refused.
TEST_F(FulltextThreadsTest, AnIndexWithTwoSourcesRefusesAWordThatBothBring) {
  SearchableLayout layout;
  layout.fulltext.TokenExtractorHub().Remove("Text");
  TnxFulltextIndexDescriptor& second = FindFulltextDescriptor(layout)->AddFulltextIndex("Second");
  second.TokenExtractorHub().AddFieldTokenExtractor(2);
  // Sends the words of the second index into "Words", where those of the first go as well.
  second.TokenIndexHub().AddTokenIndex<TnxMainIndexTokenIndexDescriptor>("").SetMainIndexNumber(
      layout.words.Number());
  tables_->Build("T", layout);
  ASSERT_EQ(tables_->Database().TransactionStart(false, false), kSuccess);
  EXPECT_EQ(tables_->Insert("T", "1|a b|b"), kKeyViolation);
  EXPECT_EQ(tables_->Insert("T", "2|a|b"), kSuccess);
  ASSERT_EQ(tables_->Database().TransactionCommit(), kSuccess);
  EXPECT_THAT(Words(), ElementsAre("a 2", "b 2"));
}

TEST_F(FulltextThreadsTest, ARecoveryPutsARecordAsideWhoseTokensAreRefused) {
  SearchableLayout layout;
  layout.words.idDups = TnxIndexDups::idNone;
  tables_->Build("T", layout, {"1|m|NULL"});
  Damage([](TnxServerBaseTable& table, TnxBaseTransaction& transaction) {
    WordsOf(table).DeleteAllKeys(transaction);
  });
  // Accepted although words are unique, since the "m" of record 1 is no longer in the index.
  // Record 3 is refused because "a" is now taken by record 2.
  ASSERT_EQ(tables_->Insert("T", "2|a m|NULL"), kSuccess);
  ASSERT_EQ(tables_->Insert("T", "3|a|NULL"), kKeyViolation);
  TestTables::Task task;
  ASSERT_EQ(TestTables::Await(tables_->Database().TableRecover("T", "", task), task).tsErrorCode,
            kSuccess);
  // The new table takes record 1 with its "m" first, so record 2 is refused and goes to T_Failed.
  // Reading by "Words" would show another line if its "a" had stayed behind.
  EXPECT_THAT(tables_->Read("T_Recovered", "Id"), ElementsAre("1|m|NULL"));
  EXPECT_THAT(tables_->Read("T_Recovered", "Words"), ElementsAre("1|m|NULL"));
  EXPECT_THAT(tables_->Read("T_Failed"), ElementsAre("2|a m|NULL"));
}

TEST_F(FulltextThreadsTest, AWalkMeetsTheWordsThatComeMeanwhile) {
  tables_->Build("T", SearchableLayout(), {"1|a c|NULL"});
  const auto cursor = tables_->Open("T", "Words");
  ASSERT_EQ(tables_->Database().TransactionStart(false, false), kSuccess);
  std::vector<RefNr> met;
  // The first batch must bring just the entry for "a"; then record 2 is inserted, once, as `met`
  // is longer afterwards. The walk goes on with b, c and d, so the records alternate: 1, 2, 1, 2.
  Inside(cursor).stcWalk(true, [&](RecordBatch& batch) {
    met.insert(met.end(), batch.Refs().begin(), batch.Refs().end());
    return met.size() > 1 || tables_->Insert("T", "2|b d|NULL") == kSuccess;
  });
  EXPECT_THAT(met, ElementsAre(met[0], met[1], met[0], met[1]));
  EXPECT_NE(met[0], met[1]);
}

TEST_F(FulltextThreadsTest, AnEntryThatIsThereAlreadyFailsTheCommit) {
  tables_->Build("T", SearchableLayout(), {"1|red|NULL"});
  const auto cursor = tables_->Open("T");
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  // Puts the cursor on the record, whose reference number is needed below.
  ASSERT_EQ(cursor->RecordGetNext({}, record), kSuccess);
  ASSERT_EQ(tables_->Database().TransactionStart(false, false), kSuccess);
  Damage([&](TnxServerBaseTable&, TnxBaseTransaction& transaction) {
    // With no old record, all words of the new one count as added, so "red" is entered a second
    // time for the same record. The call itself reports nothing; the commit does.
    Inside(cursor).stcUpdateFulltext(transaction, nullptr, record.data(),
                                     Inside(cursor).IndexPath().RefNr());
  });
  EXPECT_EQ(tables_->Database().TransactionCommit(), kKeyViolation);
  // The failed commit hasn't ended the transaction. It can't be committed any more, and has to be
  // rolled back.
  EXPECT_EQ(tables_->Database().TransactionCommit(), kTransactionCorrupted);
  ASSERT_EQ(tables_->Database().TransactionRollback(), kSuccess);
  EXPECT_THAT(Words(), ElementsAre("red 1"));
}

// A stage that a dictionary can hold, and that the full-text engine doesn't know.
template <typename Family>
struct StrangeStage final : Family {
  StrangeStage(TnxDictionaryItem& parent, std::string_view name) : Family(parent, name) {}
  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  // The name ends in "Descriptor" because the engine's message is expected to turn it into
  // "TnxStrangeTableEngine".
  static constexpr auto kClass = Family::Class::template Of<StrangeStage>("TnxStrangeDescriptor");
};

TEST(FulltextEngineTest, AnUnknownStageIsNamedWithItsFamily) {
  using Add = void (*)(TnxFulltextIndexDescriptor&);
  const std::pair<std::string, Add> kCases[] = {
      {"TokenExtractor",
       [](TnxFulltextIndexDescriptor& index) {
         index.TokenExtractorHub().AddTokenExtractor(
             "S", StrangeStage<TnxBaseTokenExtractorDescriptor>::kClass);
       }},
      {"TokenFilter",
       [](TnxFulltextIndexDescriptor& index) {
         index.TokenFilterHub().AddTokenFilter("S",
                                               StrangeStage<TnxBaseTokenFilterDescriptor>::kClass);
       }},
      {"TokenIndex", [](TnxFulltextIndexDescriptor& index) {
         index.TokenIndexHub().AddTokenIndex<StrangeStage<TnxBaseTokenIndexDescriptor>>("S");
       }}};
  for (const auto& [family, add] : kCases) {
    SearchableLayout layout;
    add(layout.fulltext);
    // The dictionary accepts the strange stage, so the error below comes from creating the engine.
    layout.CheckValid(true);
    const auto open = [&] { TnxFulltextTableEngine::CreateFor(layout, {}, nullptr); };
    EXPECT_EQ(CodeOf(open), kSubEngineNotSupported);
    EXPECT_THAT(open, testing::ThrowsMessage<EnxBaseException>(testing::HasSubstr(
                          "Unknown " + family + " engine: \"TnxStrangeTableEngine\"")));
  }
}

TEST_F(FulltextThreadsTest, DamageIsNoticedAndAPackMendsIt) {
  SearchableLayout layout;
  // A bit array index beside "Words", so that either of the two can be damaged while the other
  // stays intact.
  layout.fulltext.TokenIndexHub().AddTokenIndex("Bits").AddIndex();
  const auto lose_words = [](TnxServerBaseTable& table, TnxBaseTransaction& transaction) {
    WordsOf(table).DeleteAllKeys(transaction);
  };
  const auto move_bit = [](TnxServerBaseTable& table, TnxBaseTransaction& transaction) {
    const auto& index = table.FulltextEngine()->IndicesEngine()->Index(0);
    TnxBaseIndexPath path(index);
    index.NextKey(&transaction, nullptr, path);
    const BlockScope scope;
    // The first entry is "fox" in segment 0, with the bytes 01 00 00 00 00 02: one bit set, number
    // 9. Writing 04 at offset 5 sets bit 10 instead, so the array names a record 10 and no longer
    // record 9, while the count still fits.
    table.FulltextEngine()->BlobEngine()->Write(transaction, path.RefNr(), 5, hex::Read("04"));
  };
  // The plus signs turn the lambdas into plain function pointers, which gives both the same type
  // for the list.
  for (const auto damage : {+lose_words, +move_bit}) {
    tables_->Build("T", layout, {"0|red|NULL", "9|red|fox"});
    Damage(damage);
    // To delete the record, its words must be taken out of the indices. One that isn't where it
    // should be is reported instead of passed over.
    EXPECT_EQ(tables_->Delete("T", "9"), kKeyViolation);
    TestTables::Task task;
    // This index can't be rebuilt by itself; the pack below makes all of them anew from the
    // records.
    EXPECT_EQ(tables_->Database().TableRebuildIndex("T", "", "Words", 0, task), kNotSupported);
    ASSERT_EQ(tables_->Pack("T").tsErrorCode, kSuccess);
    EXPECT_THAT(Words(), ElementsAre("fox 9", "red 0", "red 9"));
    EXPECT_THAT(BitArrays(0), ElementsAre("0 fox 010000000002", "0 red 020000000102"));
    EXPECT_EQ(tables_->Delete("T", "9"), kSuccess);
  }
}

// What the indices of the model test must hold.
class Model {
 public:
  using Texts = std::array<std::vector<std::string>, 2>;
  // The ids that one bit array covers: 524288, which makes 65536 bytes of bits at most.
  static constexpr uint32_t kSegment = 1 << 19;

  // The location in the key equals the id, which therefore appears twice. The set joins a word
  // that a row has more than once, in one field or in both.
  [[nodiscard]] Entries Words() const {
    std::set<std::string> entries;
    ForEachWord([&](uint32_t id, int, const std::string& word) {
      entries.insert(fmt::format("{0} {1} {1}", word, id));
    });
    return {entries.begin(), entries.end()};
  }

  // Each word has an array for its field and one for any field, marked -1. The segment 65535 holds
  // arrays of segments instead of ids. Id 524295 with "w3" in field 1 sets bit 7 under "1 w3 1"
  // and "1 w3 -1", and bit 1 under "65535 w3 1" and "65535 w3 -1".
  [[nodiscard]] Entries BitArrays(bool reverse) const {
    std::map<std::string, std::set<uint32_t>> sets;
    ForEachWord([&](uint32_t id, int field, std::string word) {
      if (reverse) std::ranges::reverse(word);
      for (const int where : {field, -1}) {
        sets[fmt::format("{} {} {} ", id / kSegment, word, where)].insert(id % kSegment);
        sets[fmt::format("65535 {} {} ", word, where)].insert(id / kSegment);
      }
    });
    Entries entries;
    for (const auto& [key, bits] : sets) {
      // Four bytes for the count and then just enough for the highest bit, which is last in the
      // sorted set. Bit 9 alone takes 5 + 9 / 8 = 6 bytes: 010000000002.
      std::vector<std::byte> array(5 + *bits.rbegin() / 8);
      Store<uint32_t>(array, 0, static_cast<uint32_t>(bits.size()));
      for (const uint32_t bit : bits) array[4 + bit / 8] |= std::byte(1 << bit % 8);
      entries.insert(key + hex::Of(array));
    }
    return entries;
  }

  std::map<uint32_t, Texts> rows;

 private:
  // Passes on a word as often as the row has it, so the callers collect in sets.
  template <typename Take>
  void ForEachWord(Take take) const {
    for (const auto& [id, texts] : rows) {
      for (const int field : {0, 1})
        for (const std::string& word : texts[static_cast<size_t>(field)]) take(id, field, word);
    }
  }
};

class FulltextModelThreadsTest : public FulltextThreadsTest {
 protected:
  uint32_t Pick(uint32_t count) { return static_cast<uint32_t>(random_() % count); }
  // One of 18 ids: 0 to 35 in steps of 7, in each of three segments. So few make it likely that a
  // change meets an existing row.
  uint32_t AnyId() { return Pick(3) * Model::kSegment + 7 * Pick(6); }

  // Some of the words are in capitals, and some come twice.
  std::string RowFor(uint32_t id, Model::Texts& texts) {
    // Fills `texts` with the words in small letters, as the model keeps them, and returns the row
    // for the table. No words become NULL; "w3" and "w7" may become "|w3, W7, ".
    std::string row = std::to_string(id);
    for (std::vector<std::string>& words : texts) {
      words.resize(Pick(4));
      row += words.empty() ? "|NULL" : "|";
      for (std::string& word : words) {
        word = fmt::format("w{}", Pick(12));
        row += (Pick(4) == 0 && capitals_ ? 'W' + word.substr(1) : word) + ", ";
      }
    }
    return row;
  }

  void AddRows(uint32_t count) {
    // The ids start at 100 and aren't used again after a rollback, so they stay clear of the small
    // ones from AnyId and the insert must succeed.
    for (; count > 0; --count, ++next_id_)
      ASSERT_EQ(tables_->Insert("T", RowFor(next_id_, model_.rows[next_id_])), kSuccess);
  }

  void ChangeARow() {
    const uint32_t id = AnyId();
    const uint32_t new_id = Pick(3) == 0 ? AnyId() : id;
    Model::Texts texts;
    const std::string row = RowFor(new_id, texts);
    const bool exists = model_.rows.contains(id);
    if (exists && Pick(3) == 0) {
      ASSERT_EQ(tables_->Delete("T", std::to_string(id)), kSuccess);
      model_.rows.erase(id);
      return;
    }
    // A row that keeps its id doesn't collide with itself. Only moving or inserting onto the id of
    // another row is refused, and then the model stays as it is.
    const bool taken = new_id != id && model_.rows.contains(new_id);
    ASSERT_EQ(exists ? tables_->Modify("T", std::to_string(id), row) : tables_->Insert("T", row),
              taken ? kKeyViolation : kSuccess);
    if (taken) return;
    model_.rows.erase(id);
    model_.rows[new_id] = texts;
  }

  // Gives the table's indices other engines and numbers.
  void AddOrDropAnIndex() {
    // Whether the index is there depends on earlier rollbacks too, so the table is asked by trying
    // to drop it. Only if that fails is it added.
    if (!IsError(tables_->Database().TableDropIndex("T", "", "Title", 0))) return;
    SearchableLayout layout;
    const TnxIndexDescriptor& index = layout.Index({"Title"}, TnxIndexDups::idAll);
    ASSERT_EQ(tables_->Database().TableAddIndex("T", "", index, false), kSuccess);
  }

  void CompareWords() {
    Entries words;
    // The index may hold a word as "W3" or "w3", depending on the row that brought it, so the
    // first letter is made small. If both spellings were entered for one record, the multiset
    // would have one entry too many.
    for (const std::string& entry : Words()) words.insert('w' + entry.substr(1));
    ASSERT_EQ(words, model_.Words());
  }

  void Step(int depth) {
    const uint32_t step = Pick(20);
    if (step < 5 && depth < 3) return RunTransaction(depth + 1);
    if (step == 5) return CompareWords();
    if (step == 6) return AddOrDropAnIndex();
    // Adds 1 to 64 rows, small numbers being more likely. At depth 3 the steps 0 to 4 arrive here
    // as well and add rows, as no deeper transaction is started.
    step < 7 + adding_ ? AddRows(1 + Pick(1 << Pick(7))) : ChangeARow();
  }

  // Each level keeps its own copy of the model, so rolling back an inner transaction undoes its
  // steps and leaves those of the outer ones. Two of three are committed.
  void RunTransaction(int depth) {
    const Model before = model_;
    ASSERT_EQ(tables_->Database().TransactionStart(false, false), kSuccess);
    for (uint32_t steps = 1 + Pick(8); steps > 0; --steps) Step(depth);
    const bool commits = Pick(3) != 0;
    if (!commits) model_ = before;
    ASSERT_EQ(commits ? tables_->Database().TransactionCommit()
                      : tables_->Database().TransactionRollback(),
              kSuccess);
  }

  // A fixed seed, so that a failing run can be repeated.
  std::mt19937 random_{12};
  Model model_;
  uint32_t adding_ = 0;  // of 20 steps
  uint32_t next_id_ = 100;
  bool capitals_ = false;
};

TEST_F(FulltextModelThreadsTest, AllIndicesFollowChangesRefusalsAndRollbacks) {
  SearchableLayout layout(kCzech);
  // Placed among the other indices and not at the end, so that dropping it during the test moves
  // those behind it.
  layout.IndicesDescriptor()->MoveIndex(layout.Index({"Title"}, TnxIndexDups::idAll).Number(), 1);
  layout.WordKey().IncludeLocation = true;
  TnxBitArrayTokenIndexDescriptor& bits = layout.fulltext.TokenIndexHub().AddTokenIndex("Bits");
  // These give the keys a field and add the arrays of segments, as Model::BitArrays expects them.
  bits.PerFieldIndex = bits.SegmentIndex = true;
  bits.AddIndex();
  bits.AddReverseIndex();
  tables_->Build("T", layout);

  // Stops at the first failure, because table and model have parted by then and later differences
  // would say nothing new.
  for (int round = 1; round <= 40 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    RunTransaction(0);
    if (round == 25) nxCheckErrorCode(tables_->Pack("T").tsErrorCode);
    if (round % 10 == 0) Reopen();
    EXPECT_EQ(Words(), model_.Words());
    EXPECT_EQ(BitArrays(0), model_.BitArrays(false));
    EXPECT_EQ(BitArrays(1), model_.BitArrays(true));
  }
  // Makes sure that the comparisons weren't made on a nearly empty table.
  EXPECT_GT(model_.rows.size(), 5u);
}

TEST_F(FulltextModelThreadsTest, TokensThatWaitGoWithTheirLevels) {
  SearchableLayout layout(kCzech);
  layout.WordKey().IncludeLocation = true;
  // Steps 7 to 15 of 20 now add rows, which leaves 16 to 19 for single changes, so that many words
  // gather within a transaction.
  adding_ = 9;
  capitals_ = true;
  for (uint32_t table = TestSetting("NX_FULLTEXT_TABLES", 8); table > 0 && !HasFailure(); --table) {
    SCOPED_TRACE(table);
    tables_->Build("T", layout);
    model_ = {};
    // A level holds some dozens of tokens, or thousands.
    Inside(tables_->Open("T"))
        .Table()
        .Root()
        .BufferManager()
        .Cache()
        .SetBudget(table % 2 == 0 ? 32 << 10 : 8 << 20);
    for (int round = 0; round < 3; ++round) RunTransaction(0);
    // Compared before and after the pack: first what the transactions have left in the index, then
    // what is built from the records.
    CompareWords();
    nxCheckErrorCode(tables_->Pack("T").tsErrorCode);
    CompareWords();
  }
}

}  // namespace
}  // namespace nx
