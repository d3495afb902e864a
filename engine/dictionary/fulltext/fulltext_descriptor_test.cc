/*
 * Checks the full-text descriptors against exact stream bytes, damaged streams, removals in the
 * table and the settings a validity check hands out. The fixture makes a small table, and
 * AddWholeIndex fills it with one index using several kinds of filter and token index. WholeStream
 * spells out the bytes for that same content from small builders, so the two must be changed
 * together. The damage cases swap single pieces of those bytes and expect a particular error code.
 */
#include "engine/dictionary/fulltext/fulltext_descriptor.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"
#include "engine/dictionary/register_classes.h"
#include "engine/dictionary/stream_testing.h"

namespace nx {
namespace {

using namespace tokens;
using enum ErrorCode;
using enum TnxFieldType;
using Spelling = SpellingTokenFilterDescriptor;

// The form without identities.
constexpr int32_t kOldPeer = 10000;

// The indices are 0 "ByOther" (not unique), 1 "ById" and 2 "Words".
class FulltextDescriptorTest : public testing::Test {
 protected:
  FulltextDescriptorTest() {
    // Loading finds classes by their names in the stream, so they have to be registered before a
    // test reads one.
    RegisterDictionaryClasses();
    table_.AddRecordDescriptor();
    // Starts the numbering at 0, on which the numbers in the tests and streams rest. The fields
    // become 0 "Other", 1 "Id" and 2 "Text".
    indices_.Clear();
    for (const char* name : {"Other", "Id"}) {
      table_.FieldsDescriptor().AddField(name, "", {nxtWord32});
      // The count is 0 in the first pass and 1 in the second, so "ByOther" allows duplicates and
      // "ById" doesn't. That leaves "ById" as the only index fit to give locations.
      const auto dups = indices_.IndexCount() == 0 ? TnxIndexDups::idAll : TnxIndexDups::idNone;
      static_cast<TnxCompKeyDescriptor&>(
          indices_.AddIndex(std::string("By") + name, 0, dups, "").KeyDescriptor())
          .Add(name);
    }
    table_.FieldsDescriptor().AddField("Text", "", {nxtWideString, 50});
    indices_.AddIndex("Words", 0, TnxIndexDups::idAll, "", TnxMainIndexTokenKeyDescriptor::kClass);
  }

  TnxFulltextIndexDescriptor& AddWholeIndex() {
    // No location index is named, so the choice falls on 1, "ById".
    TnxFulltextIndexDescriptor& index = fulltext_.AddFulltextIndex();
    index.TokenExtractorHub().AddFieldTokenExtractor(2);
    TnxTokenFilterHubDescriptor& filters = index.TokenFilterHub();
    filters.AddTokenFilter("Space");
    filters.AddTokenFilter("Class", TnxCategorySeparatorTokenFilterDescriptor::kClass);
    filters.AddTokenFilter("Low", Spelling::kLowercase);
    static_cast<Spelling&>(filters.AddTokenFilter("Own", Spelling::kCustomFold)).SetFlags(0x2000);
    index.TokenIndexHub().AddTokenIndex("Bits");
    index.TokenIndexHub()
        .AddTokenIndex<TnxMainIndexTokenIndexDescriptor>("Keys")
        .SetMainIndexNumber(2);
    return index;
  }

  // The declaration order matters: the two references below are initialized from this table.
  TnxDataDictionary table_;
  TnxMainIndicesDescriptor& indices_ = table_.EnsureIndicesDescriptor();
  TnxFulltextDescriptor& fulltext_ = TnxFulltextDescriptor::AddTo(table_);
};

const Stream kOne = Int(1);
const Stream kItem = kOne + kNoStrings;
// The number is the stage's position in its hub, such as 3 for "Own", the fourth filter. A stream
// with another number there is refused.
Stream Stage(int number) { return kItem + kOne + kOne + kOne + Int(number); }
Stream Filter(int number) { return Stage(number) + kOne + kOne; }
// A filter hub is itself a filter, so its bytes begin with a filter part, numbered 0 when the hub
// isn't a member of another hub.
Stream Filters(const Stream& list) { return Filter(0) + kOne + List(list); }
Stream Extractor(int number) { return Stage(number) + kOne + kOne + Filters(""); }
Stream Index(int number) { return Stage(number) + kOne + Filters(""); }

Stream WholeStream() {
  const Stream extractors =
      Str("Text") + Str("TnxFieldTokenExtractorDescriptor") + Extractor(0) + kOne + Int(2);
  // Shared by both separator filters, whose own data follows it.
  const Stream separator = kOne + Int(1) + kOne;
  const Stream filters =
      Str("Space") + Str("TnxWideCharSeparatorTokenFilterDescriptor") + Filter(0) + separator +
      Int(32) + Str("Class") + Str("TnxCategorySeparatorTokenFilterDescriptor") + Filter(1) +
      separator + Stream("\x00\x0E\xE0\x03\x00\x30\x20", 7) + Str("Low") +
      Str("TnxLowercaseLocaleMappingTokenFilterDescriptor") + Filter(2) + kOne + Str("Own") +
      Str("TnxCustomFoldStringTokenFilterDescriptor") + Filter(3) + kOne + kOne + Int(0x2000);
  const Stream indices = Str("Bits") + Str("TnxBitArrayTokenIndexDescriptor") + Index(0) + kOne +
                         Int(20) + kFalse + kTrue + kFalse + Str("Keys") +
                         Str("TnxMainIndexTokenIndexDescriptor") + Index(1) + kOne + Int(2) + kTrue;
  // The Int 1 after "Default" is the location index. The two kFalse at the end say that there is
  // neither a BLOB nor an indices descriptor: adding a bit-array token index doesn't create them
  // by itself.
  return kItem + kOne +
         List(Str("TnxFulltextIndexDescriptor") + Str("Default") + Int(1) + kItem + kOne + kOne +
              Extractor(0) + kOne + List(extractors) + Filters(filters) + Index(0) + kOne +
              List(indices)) +
         kFalse + kFalse;
}

TEST_F(FulltextDescriptorTest, TheStreamHasItsForm) {
  const auto written = [&] {
    return Written([&](TnxWriter& writer) { fulltext_.SaveToWriter(writer, kOldPeer); });
  };
  AddWholeIndex();
  EXPECT_EQ(written(), WholeStream());
  // Two values are changed, so the second comparison can only succeed if loading takes them from
  // the stream instead of keeping the earlier content or defaults.
  const Stream other = Replaced(Replaced(WholeStream(), "\x0E\xE0", "\x01\x02"), Int(32), Int(44));
  ReadFrom(other, [&](TnxReader& reader) { fulltext_.LoadFromReader(reader); });
  EXPECT_EQ(written(), other);
}

TEST_F(FulltextDescriptorTest, DamagedStreamsAreRefused) {
  const auto read = [&](const Stream& bytes) {
    return CodeOf(
        [&] { ReadFrom(bytes, [&](TnxReader& reader) { fulltext_.LoadFromReader(reader); }); });
  };
  // Wraps filter hubs in one another 100 deep, each the only member of the next, to reach the
  // refusal of too deep nesting.
  Stream nested;
  for (int i = 0; i < 100; ++i)
    nested = Str("Hub") + Str("TnxTokenFilterHubDescriptor") + Filters(nested);
  // Each row gives a piece, its replacement and the expected error. "own" clashes with "Own"
  // because names are compared without regard to case. Location index 0 allows duplicates; field 3
  // and main index 3 are one past the last; main index 1 exists but has no token key.
  const std::tuple<Stream, Stream, ErrorCode> kCases[] = {
      {Filter(2), Filter(3), kIncompatibleStream},
      {"Lowercase", "Lowerbase", kUnsupportedDescriptor},
      {Str("Low"), Str("own"), kNameNotUnique},
      {Str("Default") + Int(1), Str("Default") + Int(0), kInvalidDescriptor},
      {Extractor(0) + kOne + Int(2), Extractor(0) + kOne + Int(3), kInvalidDescriptorNumber},
      {Int(2) + kTrue, Int(3) + kTrue, kIndexDoesNotExist},
      {Int(2) + kTrue, Int(1) + kTrue, kInvalidDescriptor},
      {Str("Space"), nested + Str("Space"), kInvalidDescriptor},
  };
  // The cases load into the same descriptor one after another, which works because loading clears
  // what the case before left.
  for (const auto& [part, by, error] : kCases)
    EXPECT_EQ(read(Replaced(WholeStream(), part, by)), error) << by;
}

TEST_F(FulltextDescriptorTest, NumbersFollowTheirFieldsAndIndicesWhichCannotBeRemoved) {
  TnxFulltextIndexDescriptor& index = AddWholeIndex();
  // Refused because "ById" gives the locations; "Words" is held by the token index "Keys" and
  // field 2 by the extractor.
  EXPECT_EQ(CodeOf([&] { indices_.RemoveIndex("ById"); }), kObjectInUse);
  EXPECT_EQ(CodeOf([&] { indices_.RemoveIndex("Words"); }), kObjectInUse);
  EXPECT_EQ(CodeOf([&] { table_.FieldsDescriptor().RemoveField(2); }), kObjectInUse);
  // "ByOther" goes before field 0, which its key uses. "ById" then moves from 1 to 0, "Words" from
  // 2 to 1 and the field "Text" from 2 to 1; the check below passes only if the references have
  // followed.
  indices_.RemoveIndex("ByOther");
  table_.FieldsDescriptor().RemoveField(0);
  EXPECT_EQ(index.LocationIndexNumber(), 0);
  EXPECT_EQ(CodeOf([&] { table_.CheckValid(true); }), kSuccess);

  // Finds "Default" despite the case. With the full-text index gone nothing holds "ById", and once
  // that is removed only "Words" remains, which cannot give locations.
  fulltext_.RemoveFulltextIndex("default");
  indices_.RemoveIndex("ById");
  EXPECT_EQ(CodeOf([&] { fulltext_.AddFulltextIndex(); }), kInvalidDescriptor);
}

TEST_F(FulltextDescriptorTest, TheCheckGivesKeysTheirSettingsAndBitArraysTheirPlace) {
  TnxTokenIndexHubDescriptor& hub = AddWholeIndex().TokenIndexHub();
  TnxBitArrayTokenIndexDescriptor& bits = hub.AddTokenIndex("More");
  const TnxIndexDescriptor& reverse = bits.AddReverseIndex();
  bits.SetMaxTokenSize(5000);
  TnxLocaleDescriptor& locale = table_.AddLocaleDescriptor();
  locale.SetLocale(0x0407);
  locale.SetFlags(kIgnoreNonSpace);
  table_.CheckValid(true);

  const auto settings = [](const TnxIndexDescriptor& index) {
    const auto& key = dynamic_cast<const TokenKeyDescriptor&>(index.KeyDescriptor());
    return fmt::format("{} {} {:x} {}", index.Name(), key.GetKeyLen(), key.Locale, key.Flags);
  };
  // The locale is printed in hexadecimal, so 407 is the 0x0407 set above. The final 2 comes from
  // kIgnoreNonSpace; "Words" shows 3 because kIgnoreCase, 1, is set there as well.
  EXPECT_EQ(settings(reverse), "Default$More$Reverse 2052 407 2");
  EXPECT_EQ(settings(indices_.IndexDescriptor(2)), "Words 42 407 3");
  EXPECT_NE(fulltext_.BlobDescriptor(), nullptr);

  TnxDataDictionary copy;
  copy.Assign(table_);
  EXPECT_TRUE(copy.IsEqual(table_));
  // Takes the reverse index along, while the emptied indices descriptor itself stays. The copy
  // still has both and so is no longer equal.
  hub.Remove("more");
  EXPECT_EQ(fulltext_.IndicesDescriptor()->IndexCount(), 0);
  EXPECT_FALSE(copy.IsEqual(table_));
}

TEST_F(FulltextDescriptorTest, KeysHaveTheirFormAndOldPeersGetNoLocation) {
  const auto own_part = [](const TnxBaseKeyDescriptor& key, int32_t peer) {
    const Stream all = Written([&](TnxWriter& writer) { key.SaveToWriter(writer, peer); });
    // Cuts off everything up to the end of the base key's part, found by its identifier, so that
    // only the bytes of the derived key are compared.
    return all.substr(all.find(Ident("BKD")) + (Ident("BKD") + kOne + kFalse).size());
  };
  TnxBitArrayTokenKeyDescriptor bits(table_);
  bits.Reverse = true;
  bits.Locale = 0x0405;
  EXPECT_EQ(own_part(bits, 20000), kOne + Int(20) + kFalse + kTrue + Int(0x0405) + Int(0));
  TnxMainIndexTokenKeyDescriptor key(table_);
  key.Flags = kIgnoreCase;
  EXPECT_EQ(own_part(key, 20000), kOne + Int(20) + Int(0) + Int(1));
  key.IncludeLocation = true;
  // With a location the leading version rises from 1 to 2 and a flag follows. Peer 20700 gets that
  // form, while 20699 gets an exception rather than a key without its location.
  EXPECT_EQ(own_part(key, 20700), Int(2) + Int(20) + Int(0) + Int(1) + kTrue);
  EXPECT_EQ(CodeOf([&] { own_part(key, 20699); }), kIncompatibleVersion);
}

}  // namespace
}  // namespace nx
