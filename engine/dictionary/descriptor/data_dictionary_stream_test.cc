/*
 * Pins down the stored form of table descriptions byte by byte and checks what reading it back
 * gives. NewForm and OldForm spell out the expected bytes by hand, Written and Read turn a
 * dictionary into bytes and back, and Fill makes a dictionary with many kinds of parts. The tests
 * compare bytes with the expected streams, send a dictionary through a stream and compare the
 * copy, or alter a piece of a stream and expect a certain error. The fixture registers the
 * descriptor classes first, since reading creates items by class name.
 */
#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/base/locale/collator.h"
#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"
#include "engine/dictionary/stream_testing.h"

namespace nx {
namespace {

using namespace tokens;

// A table with one auto-increment field "ID", as peers from 20000 on get it.
Stream NewForm(int version) {
  // Each item part carries the number of its item, which is why the number is a parameter here.
  // Items of the old form have none.
  const auto item = [](int id) { return Int(3) + kNoStrings + Int(id) + Str(""); };
  const Stream engine = Str("nx1xDefault");
  const Stream no_locale = Int(1) + kFalse;
  const Stream sequential = Str("Sequential Access Index");
  // Version 4 alone stores the flag for byte order, so in version 3 nothing stands in its place.
  // The numbers follow the order in which items are created, not their order in the stream: the
  // table itself is 0, the stream descriptor 5, the record 6, the main file 7, the indices 8, the
  // field 11 and the counter 12. CurrentID repeats the highest of them, 12.
  return Ident("VuzovIZ") + Int(version) + "NX!2" + Str("") + (version == 4 ? kTrue : "") +
         // Streams and files
         Ident("StreamDescriptor") + kTrue + Str("TnxBaseStreamDescriptor") + item(5) + Int(1) +
         engine + Ident("FilesDescriptor") + kTrue + Str("TnxFilesDescriptor") + item(4) + Int(1) +
         Int(1) + Str("TnxFileDescriptor") + Str("") + item(7) + Int(1) +
         Str("Data/DataDict File") + Int(4096) + Int(4) + Int(1) +
         // The table
         item(0) + Int(1) + Ident("LocaleDescriptor") + no_locale + Ident("RecordDescriptor") +
         kTrue + Str("TnxBaseRecordDescriptor") + item(6) + Int(2) + engine + Int(0) +
         Ident("BlobDescriptor") + kFalse +
         // Its field
         Ident("FieldsDescriptor") + kTrue + Str("TnxFieldsDescriptor") + item(1) + Int(2) +
         Int(1) + Str("TnxFieldDescriptor") + Str("ID") + Str("") + Str("nxtAutoInc") + Int(10) +
         Int(0) + kFalse + item(11) + Int(3) + Int(0) + Int(4) + kFalse + kFalse + no_locale +
         kFalse + Int(4) + Int(4) + kFalse +
         // Its index
         Ident("IndicesDescriptor") + kTrue + Str("TnxMainIndicesDescriptor") + item(8) + Int(1) +
         engine + Int(1) + Str("TnxIndexDescriptor") + Str("TnxRefKeyDescriptor") + sequential +
         Int(0) + item(9) + Int(1) + engine + sequential + kFalse + item(10) + Ident("BKD") +
         Int(1) + kFalse + Int(1) + Int(1) + Int(0) +
         // The rest
         Ident("AutoIncDescriptor") + kTrue + Str("TnxBaseAutoIncDescriptor") + item(12) + Int(1) +
         engine + Int(0) + Ident("CustomDescsDescriptor") + kTrue +
         Str("TnxCustomDescsDescriptor") + item(2) + Int(1) + Int(0) + Ident("TablesDescriptor") +
         kTrue + Str("TnxTablesDescriptor") + item(3) + Int(1) + Int(0) + Ident("CurrentID") +
         Int(12) + Ident("VuzovIZ");
}

// The same table for older peers.
Stream OldForm(int version) {
  // This item part is of version 1 and ends after the strings. Without numbers in the items there
  // is also no CurrentID at the end of the stream.
  const Stream item = Int(1) + kNoStrings;
  const Stream engine = Str("nx1xDefault");
  const Stream sequential = Str("Sequential Access Index");
  // The three engines at the front belong to the stream descriptor, the counter and the indices,
  // which the new form stores within their own parts. Behind the index come the default index 0
  // and the length 4 of all fields. Version 2 adds the place of the null flags, again 4, because
  // the four bytes of "ID" need no padding.
  return Ident("VuzovIZ") + Int(version) + "NX!2" + Str("") + engine + engine + engine +
         Ident("RecordDescriptor") + kTrue + Str("TnxBaseRecordDescriptor") + item + Int(1) +
         engine + Ident("BlobDescriptor") + kFalse + Ident("FileDescriptor") + Int(1) +
         Str("TnxFileDescriptor") + Str("") + Int(0) + item + Int(1) + Str("Data/DataDict File") +
         Int(4096) + Int(4) + Int(1) + Ident("FieldDescriptor") + Int(1) +
         Str("TnxFieldDescriptor") + Str("ID") + Str("") + Str("nxtAutoInc") + Int(10) + Int(0) +
         kFalse + item + Int(1) + Int(0) + Int(4) + kFalse + kFalse + Ident("IndexDescriptor") +
         Int(1) + Str("TnxIndexDescriptor") + Str("TnxRefKeyDescriptor") + sequential + Int(0) +
         item + Int(1) + engine + sequential + kFalse + item + Int(1) + Int(0) + Int(4) +
         (version == 2 ? Int(4) : "") + Ident("CustomDescriptor") + Int(0) + Ident("VuzovIZ");
}

// Gives the bytes that a peer of this version would receive. They are copied out of the memory
// stream, which ends with this function.
Stream Written(const TnxDataDictionary& dictionary, int32_t peer) {
  TnxMemoryStream stream;
  dictionary.WriteToStream(stream, peer);
  const Bytes bytes = stream.Memory();
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Writing leaves the position behind the last byte, so the stream is rewound before it is handed
// to a reader.
TnxMemoryStream StreamOf(const Stream& bytes) {
  TnxMemoryStream stream;
  stream.Write(std::as_bytes(std::span(bytes)));
  stream.Seek(0, TnxStream::Origin::kStart);
  return stream;
}

// Goes through ReadFromStream, so the dictionary is checked as well as read, and a failure leaves
// it as new instead of half read.
void Read(TnxDataDictionary& dictionary, const Stream& bytes) {
  TnxMemoryStream stream = StreamOf(bytes);
  dictionary.ReadFromStream(stream, "Table");
}

class DictionaryStreamTest : public testing::Test {
 protected:
  // The test framework builds a fixture for every test, so the registration runs many times in one
  // process and has to bear being repeated.
  DictionaryStreamTest() { RegisterDictionaryClasses(); }
};

TEST_F(DictionaryStreamTest, EveryPeerGetsTheBytesItKnows) {
  TnxDataDictionary dictionary;
  // No counter is added here, yet NewForm expects one with the number 12, right behind the field's
  // 11. It has to come along with the auto-increment field or its check.
  dictionary.FieldsDescriptor().AddField("ID", "", {TnxFieldType::nxtAutoInc});
  // The check for a build raises the new dictionary from version 3 to 4. Writing then lowers the
  // version to suit the peer: 19999 gets min(min(4, 3), 2) = 2, 20000 and 30899 get 3, and 30900
  // gets the full 4. The peers are chosen on both sides of each limit, so a limit that moves by
  // one is noticed.
  dictionary.CheckValid(true);
  EXPECT_EQ(Written(dictionary, 19999), OldForm(2));
  EXPECT_EQ(Written(dictionary, 20000), NewForm(3));
  EXPECT_EQ(Written(dictionary, 30899), NewForm(3));
  EXPECT_EQ(Written(dictionary, 30900), NewForm(4));
}

TEST_F(DictionaryStreamTest, EveryVersionIsRead) {
  for (const int version : {1, 2, 3, 4}) {
    SCOPED_TRACE(version);
    const Stream bytes = version < 3 ? OldForm(version) : NewForm(version);
    TnxDataDictionary dictionary;
    Read(dictionary, bytes);
    // Reading checks with for_build false, which doesn't bring the dictionary up to date, so the
    // version of the stream is kept.
    EXPECT_EQ(dictionary.Version(), version);
    // The field is stored as "ID", so this also shows that names are found without regard to case.
    EXPECT_EQ(dictionary.FieldsDescriptor().GetFieldFromName("id"), 0);
    EXPECT_EQ(dictionary.StreamDescriptor()->StreamEngine(), "nx1xDefault");
    EXPECT_NE(dictionary.AutoIncDescriptor(), nullptr);
    EXPECT_EQ(dictionary.IndicesDescriptor()->DefaultIndex(), 0);
    // Version 1 asks for a pack because its null flags have no padding. Version 3 lacks a stored
    // sort version too, but the table has no text in its indices, so nothing has to be rebuilt for
    // that.
    EXPECT_EQ(dictionary.RequiresPack(), version == 1);
    // An old dictionary always gets a place for BLOBs.
    EXPECT_EQ(dictionary.BlobDescriptor() != nullptr, version < 3);

    // As a part of a message, into a new dictionary.
    TnxMemoryStream stream = StreamOf(bytes);
    TnxReader reader(stream);
    TnxDataDictionary received;
    // ReadFromReader neither checks nor sets a base name, so the check is made separately. The
    // comparison must hold although one dictionary is called "Table" and the other has no name.
    received.ReadFromReader(reader);
    received.CheckValid(false);
    EXPECT_TRUE(received.IsEqual(dictionary));
  }
}

TEST_F(DictionaryStreamTest, TextKeysOfOldTablesWereSortedElsewhereUnlessTheySayOtherwise) {
  const struct {
    TnxFieldType type;
    LocaleId locale;
    // Whether the order of the keys depends on a collation. That takes text together with a
    // locale, or a wide string without one, since version 3 doesn't order those by code values. A
    // plain string without a locale and a number don't depend on it, even where the table has a
    // locale.
    bool collated;
  } cases[] = {{TnxFieldType::nxtNullString, 0x0405, true},
               {TnxFieldType::nxtWideString, 0, true},
               {TnxFieldType::nxtNullString, 0, false},
               {TnxFieldType::nxtInt32, 0x0405, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    TnxDataDictionary old;
    // Version 3 is the newest form without the sort version of text, so a key added to it says
    // nothing of how it was sorted.
    Read(old, NewForm(3));
    old.AddLocaleDescriptor().SetLocale(c.locale);
    old.FieldsDescriptor().AddField("F", "", {c.type, 10});
    TnxIndexDescriptor& index =
        old.IndicesDescriptor()->AddIndex("Key", 0, TnxIndexDups::idAll, "");
    const auto& key_field = static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add("F");
    EXPECT_EQ(old.RequiresPack(), c.collated);

    // Only the index is checked for a build here, so the dictionary itself stays at version 3.
    // After this, what is written must no longer ask for a pack, although the version 3 form has
    // no place of its own for the sort version.
    index.CheckValid(true);
    TnxDataDictionary built_here;
    Read(built_here, Written(old, 20000));
    EXPECT_FALSE(built_here.RequiresPack());
    // The check of the whole dictionary raises it to version 4, which stores the sort version
    // properly. Nothing may then be left in the custom strings of the key field.
    old.CheckValid(true);
    EXPECT_TRUE(key_field.CustomStrings().empty());
  }
}

// Something of every class that a dictionary can hold.
void Fill(TnxDataDictionary& dictionary) {
  using enum TnxFieldType;
  // The main file is number 0, so these two become 1 and 2. The indices and the BLOBs below refer
  // to them by these numbers.
  dictionary.FilesDescriptor().AddFile("idx", TnxBlockSize::nxbs16k, "Indices");
  dictionary.FilesDescriptor().AddFile("blb", TnxBlockSize::nxbs64k, "BLOBs");
  // The second string has letters outside ASCII, so a loss in the encoding of text would show.
  dictionary.SetCustomStrings({"first", "příliš žluťoučký"});
  dictionary.AddLocaleDescriptor().SetLocale(0x0405);
  dictionary.EncryptionEngine = "nx1xDefault";

  TnxFieldsDescriptor& fields = dictionary.FieldsDescriptor();
  TnxFieldDescriptor& id = fields.AddField("ID", "number", {nxtAutoInc});
  id.fdNoClientAccess = true;
  TnxFieldDescriptor& name = fields.AddField("Name", "", {nxtNullString, 20, 0, true});
  name.AddLocaleDescriptor().SetFlags(kIgnoreWidth | kUseStringSort);
  name.AddDefaultValue<TnxConstDefaultValueDescriptor>().SetAsVariant(Variant(u"Žofie"));
  name.AddValidations().AddValidation<TnxNoChangeValidationDescriptor>("fixed");
  TnxFieldDescriptor& level = fields.AddField("Level", "", {nxtInt16});
  auto& range = level.AddValidations().AddValidation<TnxMinMaxValidationDescriptor>("range");
  range.SetMaxAsVariant(Variant(100));
  range.SetApplyAt(aaServer | aaClient);
  TnxBaseDefaultValueDescriptor& empty =
      level.AddDefaultValue(TnxBaseDefaultValueDescriptor::kEmpty);
  empty.SetRules({aaClient, false, true, true});
  fields.AddField("Born", "", {nxtDateTime})
      .AddDefaultValue(TnxBaseDefaultValueDescriptor::kCurrentDateTime);
  fields.AddField("By", "", {nxtWideString, 30})
      .AddDefaultValue(TnxBaseDefaultValueDescriptor::kCurrentUser);
  fields.AddField("Key", "", {nxtGuid}).AddDefaultValue(TnxBaseDefaultValueDescriptor::kAutoGuid);
  fields.AddField("Picture", "", {nxtBlobGraphic});
  auto& check = fields.AddValidations().AddValidation<TnxSqlCheckValidationDescriptor>("check");
  check.SetConstraint("Level < 10");
  check.SetErrorMessage("Too high");
  check.SetConstraintName("CHK");

  auto& record = static_cast<TnxHeapRecordDescriptor&>(
      dictionary.AddRecordDescriptor(TnxHeapRecordDescriptor::kClass));
  record.AddRecordCompressionDescriptor();
  dictionary.AddBlobDescriptor().SetFileNumber(2);
  auto& counter = static_cast<TnxAdvAutoIncDescriptor&>(
      dictionary.AddAutoIncDescriptor(TnxAdvAutoIncDescriptor::kClass));
  // This is above 2,147,483,647, the highest signed 32-bit value, so a counter cut down to that
  // type wouldn't survive the stream.
  counter.SetInitialValue(4'000'000'000);
  counter.SetStep(5);

  // The pointer isn't null, because a new dictionary already has the sequential index as number 0.
  // "ByName" becomes 1 and "Unique" 2.
  TnxMainIndicesDescriptor& indices = *dictionary.IndicesDescriptor();
  auto& key = static_cast<TnxCompKeyDescriptor&>(
      indices.AddIndex("ByName", 1, TnxIndexDups::idAll, "").KeyDescriptor());
  auto& text = static_cast<TnxTextKeyFieldDescriptor&>(
      key.Add("Name", TnxExtTextKeyFieldDescriptor::kClass));
  text.tkfIgnoreCase = true;
  // Differs from the locale 0x0405 of the table, so a key field that wrongly took over the table's
  // locale would be told apart.
  text.AddLocaleDescriptor().SetLocale(0x0407);
  TnxKeyFieldDescriptor& by_level = key.Add("Level");
  by_level.kfdAscend = false;
  by_level.kfdNullBehaviour = TnxNullBehaviour::nbFilterNull;
  key.Filter = std::make_unique<TnxSqlFilterDescriptor>("Level > 1");
  static_cast<TnxCompKeyDescriptor&>(
      indices.AddIndex("Unique", 1, TnxIndexDups::idNone, "", TnxNoNullCompKeyDescriptor::kClass)
          .KeyDescriptor())
      .Add("Name", TnxTextKeyFieldDescriptor::kClass)
      .SetOverrideLengthChars(5);
  // Number 2 is "Unique". The default differs from the usual 0, so a reader that drops it is
  // noticed.
  indices.SetDefaultIndex(2);

  // With no class given, this is an item of the base class, which therefore has to be registered
  // like the derived ones.
  dictionary.CustomDescsDescriptor().AddCustom("$extra").SetCustomStrings({"x"});
  TnxNestedTableDescriptor& lines = dictionary.TablesDescriptor().AddTable("Lines");
  lines.FieldsDescriptor().AddField("Text", "", {nxtBlobWideMemo});
  lines.AddRecordDescriptor();
  // Comes last, since it needs all parts in place. It also brings the version up to date, so the
  // dictionary is in its final state before it is written or compared.
  dictionary.CheckValid(true);
}

TEST_F(DictionaryStreamTest, EverythingSurvivesTheWayToAPeerAndBack) {
  TnxDataDictionary dictionary;
  Fill(dictionary);
  // Peers below 20000 are left out: they get the old form, which refuses the table's locale and
  // the GUID field.
  for (const int32_t peer : {20000, 20400, 30900, nxEngineVersion}) {
    SCOPED_TRACE(peer);
    TnxDataDictionary copy;
    Read(copy, Written(dictionary, peer));
    EXPECT_TRUE(copy.IsEqual(dictionary));
    // Equality of the items isn't enough, because it passes over the version: the peer 20000 gets
    // version 3 while the original has 4. Comparing the bytes also covers such values, the last
    // number given out among them.
    EXPECT_EQ(Written(copy, peer), Written(dictionary, peer));
  }
  TnxDataDictionary copy;
  // Assign uses the stream form of the current engine version. The expectations below look at
  // single values and at classes, so they don't rest on IsEqual, which could overlook the same
  // thing on both sides.
  copy.Assign(dictionary);
  EXPECT_EQ(copy.CustomStrings(), dictionary.CustomStrings());
  // The constraint was named "CHK", so the lookup has to ignore case.
  EXPECT_EQ(copy.GetConstraintByName("chk")->ClassName(), "TnxSqlCheckValidationDescriptor");
  EXPECT_EQ(copy.FieldsDescriptor().FieldDescriptor(1).DefaultValue()->ClassName(),
            "TnxConstDefaultValueDescriptor");
  EXPECT_EQ(copy.IndicesDescriptor()->IndexDescriptor(1).KeyDescriptor().Filter->ClassName(),
            "TnxSqlFilterDescriptor");
}

// The null flags move when the first version is brought up to date, in nested tables too.
TEST_F(DictionaryStreamTest, FirstVersionIsBroughtUpToDate) {
  TnxDataDictionary dictionary;
  Read(dictionary, OldForm(1));
  dictionary.FieldsDescriptor().AddField("B", "", {TnxFieldType::nxtBoolean});
  TnxNestedTableDescriptor& table = dictionary.TablesDescriptor().AddTable("T");
  table.FieldsDescriptor().AddField("B", "", {TnxFieldType::nxtBoolean});
  table.AddRecordDescriptor();
  // The four bytes of "ID" and the one of "B" make 5, and version 1 doesn't pad them. The check
  // for a build raises the logical length to 8, the next multiple of 4, while the whole record
  // stays at 12 bytes.
  EXPECT_EQ(dictionary.FieldsDescriptor().LogicalRecordLength(), 5u);
  EXPECT_EQ(dictionary.FieldsDescriptor().RecordLength(), 12u);
  dictionary.CheckValid(true);
  EXPECT_EQ(dictionary.Version(), 4);
  EXPECT_EQ(dictionary.FieldsDescriptor().LogicalRecordLength(), 8u);
  EXPECT_EQ(dictionary.FieldsDescriptor().RecordLength(), 12u);
  TnxDataDictionary copy;
  // The layout of the nested table isn't looked at directly. It is covered here, since the copy is
  // checked when it is read and must equal the original.
  copy.Assign(dictionary);
  EXPECT_TRUE(copy.IsEqual(dictionary));
}

TEST_F(DictionaryStreamTest, AnOldDictionaryKeepsItsFormUntilItGainsWhatThatCannotSay) {
  using Change = void (*)(TnxDataDictionary&);
  // The first change is the only one that versions 1 and 2 can express. The others add a new field
  // type, a validation of the fields, a counter of a derived class, a locale and a nested table.
  const Change changes[] = {
      [](TnxDataDictionary& d) {
        d.FieldsDescriptor().AddField("B", "", {TnxFieldType::nxtBoolean});
      },
      [](TnxDataDictionary& d) {
        d.FieldsDescriptor().AddField("D", "", {TnxFieldType::nxtBCD, 9, 2});
      },
      [](TnxDataDictionary& d) {
        d.FieldsDescriptor()
            .AddValidations()
            .AddValidation<TnxSqlCheckValidationDescriptor>("check")
            .SetConstraint("ID > 0");
      },
      [](TnxDataDictionary& d) { d.AddAutoIncDescriptor(TnxAdvAutoIncDescriptor::kClass); },
      [](TnxDataDictionary& d) { d.AddLocaleDescriptor(); },
      [](TnxDataDictionary& d) {
        TnxNestedTableDescriptor& table = d.TablesDescriptor().AddTable("T");
        table.FieldsDescriptor().AddField("B", "", {TnxFieldType::nxtBoolean});
        table.AddRecordDescriptor();
      },
  };
  for (const Change& change : changes) {
    SCOPED_TRACE(&change - changes);
    TnxDataDictionary old;
    Read(old, OldForm(2));
    change(old);
    // Not for a build, so the dictionary keeps version 2 whatever was added to it. A check for a
    // build would raise the version and hide what is tested here.
    old.CheckValid(false);
    TnxDataDictionary copy;
    copy.Assign(old);
    EXPECT_TRUE(copy.IsEqual(old));
    // The version is chosen while writing: FitsOldForm holds after the first change, so 2 stays 2,
    // and fails after the others, so 3 is written. The original still says 2, and the comparison
    // before this line has to accept that.
    EXPECT_EQ(copy.Version(), &change == changes ? 2 : 3);
  }
}

TEST_F(DictionaryStreamTest, WhatOldFormsSayInTheirOwnWayIsUnderstood) {
  const Stream item = Int(1) + kNoStrings;
  const Stream engine = Str("nx1xDefault");
  const Stream file = item + Int(1) + Str("") + Int(4096) + Int(4) + Int(1);
  // The length is given because the text contains zeros, at which a string made from a plain
  // literal would end. Four bytes are the length of this field: three characters and a closing
  // zero.
  const Stream default_value =
      kTrue + Str("TnxConstDefaultValueDescriptor") + item + Int(1) + Stream("ab\0\0", 4);
  const auto text_key = [&](int32_t locale) {  // with flags even where there is no locale
    return Str("TnxExtTextKeyFieldDescriptor") + Int(0) + item + Int(1) + Str("") + Str("") +
           kTrue + Int(1) + kTrue + Int(1) + Int(locale) + kFalse + kTrue + kFalse + kFalse + kTrue;
  };
  TnxDataDictionary old;
  // The old signature is accepted on reading. The missing record descriptor is replaced by a new
  // one, and kind 2 marks the second file, number 1, as the one for BLOBs.
  Read(old, Ident("VuzovIZ") + Int(2) + "NX!1" + Str("") + engine + engine + engine +
                Ident("RecordDescriptor") + kFalse +
                // BLOBs in a heap that isn't stored, and in the second file
                Ident("BlobDescriptor") + kTrue + Str("TnxHeapBlobDescriptor") + item + Int(1) +
                engine + Int(1) + kFalse + Ident("FileDescriptor") + Int(2) +
                Str("TnxFileDescriptor") + Str("") + Int(0) + file + Str("TnxFileDescriptor") +
                Str("blb") + Int(2) + file +
                // A text with a default value
                Ident("FieldDescriptor") + Int(1) + Str("TnxFieldDescriptor") + Str("F") + Str("") +
                Str("nxtNullString") + Int(3) + Int(0) + kFalse + item + Int(1) + Int(0) + Int(4) +
                default_value + kFalse +
                // Its index
                Ident("IndexDescriptor") + Int(1) + Str("TnxIndexDescriptor") +
                Str("TnxCompKeyDescriptor") + Str("Key") + Int(0) + item + Int(1) + engine +
                Str("") + kTrue + item + Int(1) + Int(2) + text_key(0x0407) + text_key(0) + Int(0) +
                Int(4) + Int(4) + Ident("CustomDescriptor") + Int(0) + Ident("VuzovIZ"));

  // The casts to references throw when an item is of another class, so they test the class as
  // well.
  const auto& blobs = dynamic_cast<const TnxHeapBlobDescriptor&>(*old.BlobDescriptor());
  EXPECT_EQ(blobs.FileNumber(), 1);
  EXPECT_EQ(blobs.HeapDescriptor()->ID(), blobs.ID() + 1);  // it owns blocks under this number
  const auto& value = dynamic_cast<const TnxConstDefaultValueDescriptor&>(
      *old.FieldsDescriptor().FieldDescriptor(0).DefaultValue());
  // The stored bytes are "ab" and two zeros. The text has to end at the first zero and not take
  // the whole length of the field.
  EXPECT_EQ(value.GetAsVariant(), Variant(u"ab"));
  // The stored default value consists of its bytes alone, without rules, so the rule for inserts
  // has to come from the defaults.
  EXPECT_TRUE(value.GetRules().ApplyOnInsert);
  const TnxLocaleDescriptor& locale =
      *dynamic_cast<const TnxCompKeyDescriptor&>(
           old.IndicesDescriptor()->IndexDescriptor(0).KeyDescriptor())
           .KeyFields(0)
           .LocaleDescriptor();
  EXPECT_EQ(locale.Locale(), 0x0407u);
  // Of the five booleans behind the locale, the second and the fifth are true. They have to turn
  // into these two flags.
  EXPECT_EQ(locale.Flags(), uint32_t{kIgnoreNonSpace | kUseStringSort});
}

// The numbers of items name the owners of blocks, so none may be given out twice.
TEST_F(DictionaryStreamTest, NumberingGoesOnBehindTheHighestItemOfAnOldDictionary) {
  TnxDataDictionary old;
  Read(old, OldForm(2));
  // Each call replaces the descriptor and uses up a number, so the last one lies far above the
  // numbers of the other items.
  for (int i = 0; i < 50; ++i) old.AddBlobDescriptor();
  TnxDataDictionary copy;
  // The dictionary still fits version 2, whose form has no CurrentID. For a peer of the current
  // version the items carry their numbers all the same, so the reader has to go on from the
  // highest one it met. Otherwise the counter added below could get a number that is already in
  // use.
  copy.Assign(old);
  EXPECT_EQ(copy.BlobDescriptor()->ID(), old.BlobDescriptor()->ID());
  EXPECT_GT(copy.AddAutoIncDescriptor().ID(), copy.BlobDescriptor()->ID());
}

TEST_F(DictionaryStreamTest, StoredTablesKeepNullFlagsWithoutPadding) {
  // Turns the field of four bytes into a boolean of one. The length of the field, the length of
  // all fields and the place of the null flags then all become 1, where padding would have put the
  // flags at 4.
  Stream stream = Replaced(NewForm(4), Str("nxtAutoInc") + Int(10), Str("nxtBoolean") + Int(0));
  stream = Replaced(stream, Int(0) + Int(4) + kFalse, Int(0) + Int(1) + kFalse);
  stream = Replaced(stream, Int(4) + Int(4) + kFalse, Int(1) + Int(1) + kFalse);
  TnxDataDictionary dictionary;
  Read(dictionary, stream);
  EXPECT_EQ(dictionary.FieldsDescriptor().Layout().null_flags, 1u);
  // One byte for the field and four for the null flags, which start right behind it.
  EXPECT_EQ(dictionary.FieldsDescriptor().RecordLength(), 5u);
  // The same bytes must come out again. If the flags were moved to a padded place, the description
  // would no longer match the records already stored.
  EXPECT_EQ(Written(dictionary, nxEngineVersion), stream);
}

// What an old form can't say is refused, not left out.
TEST_F(DictionaryStreamTest, OldPeersAreRefusedWhatTheyCannotRead) {
  using Change = void (*)(TnxDataDictionary&);
  const auto key = [](TnxDataDictionary& d) -> TnxCompKeyDescriptor& {
    return static_cast<TnxCompKeyDescriptor&>(
        d.IndicesDescriptor()->AddIndex("Key", 0, TnxIndexDups::idNone, "").KeyDescriptor());
  };
  // Each change is a plain function pointer, so its lambda can't capture anything. A static
  // variable can be used without a capture.
  static const auto add_key = key;
  const struct {
    int32_t first_peer;  // that can read it
    // The code tells who refuses. WriteOldForm itself raises kIncompatibleStream for a locale or a
    // new field type, while kIncompatibleVersion comes from saving a single part.
    ErrorCode error;
    Change change;
  } cases[] = {
      {20400, ErrorCode::kIncompatibleVersion,
       [](TnxDataDictionary& d) {
         d.IndicesDescriptor()->IndexDescriptor(0).idDups = TnxIndexDups::idNull;
       }},
      {20000, ErrorCode::kIncompatibleStream,
       [](TnxDataDictionary& d) { d.AddLocaleDescriptor(); }},
      {20000, ErrorCode::kIncompatibleStream,
       [](TnxDataDictionary& d) {
         d.FieldsDescriptor().AddField("G", "", {TnxFieldType::nxtGuid});
       }},
      {20000, ErrorCode::kIncompatibleVersion,
       [](TnxDataDictionary& d) { d.FieldsDescriptor().FieldDescriptor(0).AddValidations(); }},
      {20000, ErrorCode::kIncompatibleVersion,
       [](TnxDataDictionary& d) {
         d.FieldsDescriptor()
             .FieldDescriptor(0)
             .AddDefaultValue(TnxBaseDefaultValueDescriptor::kEmpty)
             .SetRules({.ApplyOnModify = true});
       }},
      {20000, ErrorCode::kIncompatibleVersion,
       [](TnxDataDictionary& d) {
         add_key(d).Filter = std::make_unique<TnxSqlFilterDescriptor>("1 = 1");
       }},
      {20000, ErrorCode::kIncompatibleVersion,
       [](TnxDataDictionary& d) { add_key(d).Add(0).SetOverrideLengthBytes(2); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    TnxDataDictionary dictionary;
    // Needed by the changes that touch field 0 or build a key on it.
    dictionary.FieldsDescriptor().AddField("F", "", {TnxFieldType::nxtInt32});
    c.change(dictionary);
    // The two calls stand directly at the limit: for 20400, the peer 20399 is refused and 20400 is
    // served. The refused attempt must also leave the dictionary fit to be written again.
    EXPECT_EQ(CodeOf([&] { Written(dictionary, c.first_peer - 1); }), c.error);
    EXPECT_EQ(CodeOf([&] { Written(dictionary, c.first_peer); }), ErrorCode::kSuccess);
  }
}

TEST_F(DictionaryStreamTest, DamageIsRefusedAndLeavesAnEmptyTable) {
  // Each case starts from the same valid stream of version 4 and changes one place in it, so the
  // expected error can come from that change alone.
  const auto replaced = [](const Stream& from, const Stream& to) {
    return Replaced(NewForm(4), from, to);
  };
  const struct {
    Stream stream;
    ErrorCode error;
    std::string message;
  } cases[] = {
      {replaced("VuzovIZ", "Vuzoviz"), ErrorCode::kIncompatibleStream, ""},
      {replaced(Int(4) + "NX", Int(5) + "NX"), ErrorCode::kIncompatibleStream, ""},
      {replaced("nxtAutoInc", "nxtAutoInk"), ErrorCode::kIncompatibleStream, ""},
      {replaced("TnxFieldDescriptor", "TnxFjeldDescriptor"), ErrorCode::kUnsupportedDescriptor,
       "FieldDescriptor class is not supported: TnxFjeldDescriptor"},
      // The length of the field, of all fields, and the size of blocks
      {replaced(Int(0) + Int(4) + kFalse, Int(0) + Int(5) + kFalse),
       ErrorCode::kInvalidRecordStructure,
       "fdLength is wrong for field 0 (ID). Expected 4 found 5."},
      {replaced(Int(4) + Int(4) + kFalse, Int(4) + Int(0) + kFalse),
       ErrorCode::kInvalidRecordStructure, "fsdLogRecLenAlign is wrong. Expected 4 found 0."},
      {replaced(Int(4096), Int(5000)), ErrorCode::kInvalidDescriptor,
       "5000 is not a valid BlockSize"},
      // An item's number
      {replaced(Int(12) + Str(""), Int(-12) + Str("")), ErrorCode::kIncompatibleStream, ""},
      // The last number given out: below that of an item, and too high to go on from
      {replaced(Ident("CurrentID") + Int(12), Ident("CurrentID") + Int(11)),
       ErrorCode::kIncompatibleStream, ""},
      {replaced(Ident("CurrentID") + Int(12), Ident("CurrentID") + "\x04\xF0\xFF\xFF\x7F"),
       ErrorCode::kIncompatibleStream, ""},
      // More fields than the stream can hold
      {replaced(Int(2) + Int(1) + Str("TnxFieldDescriptor"),
                Int(2) + Int(30000) + Str("TnxFieldDescriptor")),
       ErrorCode::kIncompatibleStream, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    TnxDataDictionary dictionary;
    try {
      Read(dictionary, c.stream);
      // Reached only if the damaged stream was accepted. The failure doesn't end the test, so the
      // remaining cases still run.
      ADD_FAILURE();
    } catch (const EnxBaseException& e) {
      EXPECT_EQ(e.Code(), c.error);
      EXPECT_EQ(e.ErrorString(), c.message);
    }
    // After a failure ReadFromStream clears the dictionary and adds the parts of a new one. So
    // there are no fields, even if some had been read before the error, and the sequential index
    // is back.
    EXPECT_EQ(dictionary.FieldsDescriptor().FieldCount(), 0);
    EXPECT_EQ(dictionary.IndicesDescriptor()->IndexDescriptor(0).Name(), "Sequential Access Index");
  }
}

// Whatever a file or a client sends, the reader stays inside it.
TEST_F(DictionaryStreamTest, CutAndFlippedStreamsEndInAnErrorOrAValidTable) {
  TnxDataDictionary dictionary;
  Fill(dictionary);
  const Stream whole = Written(dictionary, nxEngineVersion);
  // Every length tried is below the full one, so at least the closing mark is incomplete and
  // reading has to fail. Steps of seven bytes let the cuts fall at varying places within the
  // items.
  for (size_t size = 0; size < whole.size(); size += 7) {
    EXPECT_THROW(Read(dictionary, whole.substr(0, size)), EnxBaseException);
    // The first attempt meets the filled dictionary, whose strings have to go. ReadFromStream
    // resets them on failure by a step of its own, next to the clearing.
    EXPECT_TRUE(dictionary.CustomStrings().empty());
  }
  for (size_t i = 0; i < whole.size(); ++i) {
    // A fresh copy for each position, so just one byte is wrong at a time. Its bits are all
    // inverted.
    Stream damaged = whole;
    damaged[i] = static_cast<char>(~damaged[i]);
    try {
      Read(dictionary, damaged);
      // Some changes still give a valid table, for example another letter in a description.
      // Locking it fills the cache, so the accepted values are put to use too. The next round can
      // read into the same dictionary, because ReadFromStream lifts the lock.
      dictionary.MakeReadOnly();
    } catch (const EnxBaseException&) {
      // as it should be
    }
  }
}

}  // namespace
}  // namespace nx
