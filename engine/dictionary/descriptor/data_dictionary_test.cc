/*
 * Exercises a data dictionary through its public methods: checking, numbering, the read-only
 * state, constraint names, paths to nested tables, partial copies, walks and locales. Every test
 * starts from a new dictionary held by the fixture and mostly changes it through the fixture's
 * reference to its field list. Errors are compared by code where the code matters and by exception
 * type elsewhere. Within a test the steps build on each other, since names, numbers and the
 * version carry over from one expectation to the next.
 */
#include "engine/dictionary/descriptor/data_dictionary.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/base/locale/collator.h"
#include "engine/dictionary/register_classes.h"

namespace nx {
namespace {

using enum TnxFieldType;

class DataDictionaryTest : public testing::Test {
 protected:
  // Members are built before this body runs, so dictionary_ exists before the classes are
  // registered; the test bodies run after both.
  DataDictionaryTest() { RegisterDictionaryClasses(); }

  TnxFieldDescriptor& AddField(std::string_view name, TnxFieldType type = nxtInt32) {
    return fields_.AddField(name, "", {type, 10});
  }

  TnxDataDictionary dictionary_;
  // Bound to a part of dictionary_, so it must stay declared after it.
  TnxFieldsDescriptor& fields_ = dictionary_.FieldsDescriptor();
};

TEST_F(DataDictionaryTest, NewOneLacksOnlyFields) {
  EXPECT_EQ(dictionary_.Version(), 3);
  EXPECT_EQ(dictionary_.FilesDescriptor().FileDescriptor(0).GetUsableBlockSize(), 4096u);
  EXPECT_EQ(dictionary_.BookmarkSize(0), 24u + 8u);
  // A dictionary without a field is refused even when the check isn't for a build. With "F" added
  // the stricter call passes, and the version has gone from 3 to 4.
  EXPECT_EQ(CodeOf([&] { dictionary_.CheckValid(false); }), ErrorCode::kInvalidRecordStructure);
  AddField("F");
  dictionary_.CheckValid(true);
  EXPECT_EQ(dictionary_.Version(), 4);
}

// Block owners are named by these numbers, so they never depend on anything but the order.
TEST_F(DataDictionaryTest, ItemsAreNumberedInTheOrderOfTheirMaking) {
  // The dictionary's own parts use up the numbers to 10, so the first field added gets 11 and the
  // next 12. Making another part in a new dictionary, or making them in another order, shifts the
  // numbers expected here.
  EXPECT_EQ(fields_.ID(), 1);
  EXPECT_EQ(dictionary_.RecordDescriptor()->ID(), 6);
  EXPECT_EQ(dictionary_.IndicesDescriptor()->ID(), 8);
  const TnxFieldDescriptor& field = AddField("F");
  EXPECT_EQ(field.ID(), 11);
  TnxFieldDescriptor& other = AddField("G");
  other.SetCustomStrings({"gone"});
  // The copy replaces the content, so "gone" disappears because the source has no custom strings.
  // Identity and place stay: the number is still 12, not 11, and the offset is still 4, behind the
  // four bytes of "F".
  other.Assign(field);
  EXPECT_EQ(other.ID(), 12);
  EXPECT_EQ(other.CustomStrings().size(), 0u);
  EXPECT_EQ(other.Offset(), 4u);
  // The class names differ, which Assign finds out before it writes or reads anything.
  EXPECT_THROW(other.Assign(dictionary_), EnxBaseException);
  EXPECT_EQ(TnxIndexDescriptor::CreateStandalone(0, "I", 0, TnxRefKeyDescriptor::kClass)->ID(), 0);
}

TEST_F(DataDictionaryTest, ReadOnlyOneRefusesEveryChange) {
  TnxFieldDescriptor& field = AddField("F");
  TnxFileDescriptor& file = dictionary_.FilesDescriptor().FileDescriptor(0);
  TnxMemoryStream stream;
  // Written while changes are still allowed, to be read back into the locked dictionary at the
  // end.
  dictionary_.WriteToStream(stream, 31100);
  dictionary_.MakeReadOnly();
  const std::function<void()> changes[] = {
      [&] { AddField("G"); },
      [&] { field.ChangeName("G"); },
      [&] { field.ChangeSetup({nxtInt64}); },
      [&] { field.AddLocaleDescriptor(); },
      [&] { field.SetConstraintName("C"); },
      [&] { file.SetBlockSizeBytes(8192); },
      [&] { dictionary_.IndicesDescriptor()->RemoveIndex(0); },
      [&] { dictionary_.RecordDescriptor()->SetRecordEngine("Variable"); },
      [&] { dictionary_.Clear(); },
      [&] { dictionary_.Assign(TnxDataDictionary()); },
  };
  // The number printed on failure is the position in the list, from 0: a 4 points at
  // SetConstraintName, a 9 at Assign.
  for (const auto& change : changes)
    EXPECT_EQ(CodeOf(change), ErrorCode::kDictionaryReadOnly) << &change - changes;
  file.SetBlockSizeBytes(4096);  // changes nothing
  EXPECT_EQ(fields_.GetFieldFromName("f"), 0);

  stream.Seek(0, TnxStream::Origin::kStart);
  // Reading replaces the locked content and ends the read-only state, or adding "G" would throw.
  dictionary_.ReadFromStream(stream, "T");
  AddField("G");
}

TEST_F(DataDictionaryTest, ConstraintNamesAreUniqueInTheirTable) {
  TnxFieldDescriptor& a = AddField("A");
  TnxFieldDescriptor& b = AddField("B");
  a.SetConstraintName("One");
  b.SetConstraintName("Two");
  // Names are compared without regard to case, so "ONE" clashes with "One". The refused call
  // leaves "Two" in place, because the new name is entered before the old one is given up.
  EXPECT_EQ(CodeOf([&] { b.SetConstraintName("ONE"); }), ErrorCode::kNameNotUnique);
  EXPECT_EQ(b.ConstraintName(), "Two");
  EXPECT_EQ(CodeOf([&] { b.SetConstraintName("a;b"); }), ErrorCode::kInvalidName);
  // Removing the field frees its constraint name, which lets b take "one" afterwards. The
  // reference a must not be used from here on.
  fields_.RemoveField(0);
  b.SetConstraintName("one");
  EXPECT_EQ(dictionary_.GetConstraintByName("ONE"), &b);
  // Only "one" is left: "One" went with its field and "Two" was given up in the renaming.
  EXPECT_EQ(dictionary_.GetConstraints().size(), 1u);
  // A nested table has names of its own.
  dictionary_.TablesDescriptor().AddTable("T").SetConstraintName("one");
}

TEST_F(DataDictionaryTest, FailedReadLeavesAnEmptyTable) {
  AddField("F");
  TnxMemoryStream empty;
  // The stream ends before the first value. Field "F" doesn't survive the failure: the dictionary
  // ends up equal to a new one, not to its state before the call.
  EXPECT_THROW(dictionary_.ReadFromStream(empty, "T"), EnxReadError);
  EXPECT_TRUE(dictionary_.IsEqual(TnxDataDictionary()));
}

TEST_F(DataDictionaryTest, TablesAreFoundAlongPaths) {
  dictionary_.SetBaseName("Orders");
  TnxNestedTableDescriptor& lines = dictionary_.TablesDescriptor().AddTable("Lines");
  TnxNestedTableDescriptor& notes = lines.TablesDescriptor().AddTable("Notes");
  EXPECT_EQ(notes.btdFullName(), "Orders:Lines:Notes");
  // Case is ignored, "." stays at the table, ".." goes up one level and a colon at the end adds
  // nothing. So "Lines:..:Lines:Notes" goes down, back to the root and down again.
  for (const char* path : {"lines:Notes", "Lines:..:Lines:Notes", ".:Lines:Notes", "Lines:Notes:"})
    EXPECT_EQ(&dictionary_.GetChild(path), &notes) << path;
  EXPECT_EQ(&notes.GetChild("..:.."), &dictionary_);
  // Refused are a step above the root, a name that is only found deeper down, and an empty step in
  // the middle of a path.
  for (const char* path : {"..", "Notes", "Lines::Notes"})
    EXPECT_EQ(CodeOf([&] { (void)dictionary_.GetChild(path); }), ErrorCode::kTableDoesNotExist)
        << path;

  TnxTablesDescriptor& tables = dictionary_.TablesDescriptor();
  EXPECT_EQ(CodeOf([&] { tables.AddTable("LINES"); }), ErrorCode::kNameNotUnique);
  // A new name that differs from the present one only in case counts as taken, even by the table
  // itself. The very same spelling is accepted.
  EXPECT_EQ(CodeOf([&] { tables.RenameTable("Lines", "LINES"); }), ErrorCode::kNameNotUnique);
  tables.RenameTable("Lines", "Lines");
  tables.RenameTable("lines", "Rows");
  // The full name follows the renaming of a table above, though notes itself wasn't touched.
  EXPECT_EQ(notes.btdFullName(), "Orders:Rows:Notes");
}

TEST_F(DataDictionaryTest, OnlyFieldsAreTakenFromAnotherTable) {
  TnxFieldDescriptor& field = fields_.AddField("F", "text", {nxtNullString, 10, 0, true});
  field.AddLocaleDescriptor().SetLocale(0x0407);
  field.AddDefaultValue(TnxBaseDefaultValueDescriptor::kEmpty);
  dictionary_.TablesDescriptor().AddTable("T").FieldsDescriptor().AddField("G", "", {nxtGuid});

  TnxDataDictionary copy;
  // Locale and nested tables come along with the fields. The required mark, the default value and
  // the indices don't, and without indices the bookmark size is 24 instead of the 32 of a new
  // dictionary.
  copy.AssignOnlyFields(dictionary_);
  copy.CheckValid(true);
  const TnxFieldDescriptor& copied = copy.FieldsDescriptor().FieldDescriptor(0);
  EXPECT_TRUE(copied.LocaleDescriptor()->IsEqual(*field.LocaleDescriptor()));
  EXPECT_FALSE(copied.Required());
  EXPECT_EQ(copied.DefaultValue(), nullptr);
  EXPECT_EQ(copy.GetChild("T").GetFieldFromName("G"), 0);
  EXPECT_EQ(copy.IndicesDescriptor(), nullptr);
  EXPECT_EQ(copy.BookmarkSize(7), 24u);
  EXPECT_EQ(copy.RecordDescriptor()->RecordEngine(), "Variable");
}

// Claims to refer to any field, whichever it is, since it looks at the class name alone. Asked
// about a field list it says no.
class Referrer : public TnxBaseCustomDescriptor {
 public:
  using TnxBaseCustomDescriptor::TnxBaseCustomDescriptor;
  bool References(const TnxDictionaryItem& item) const override {
    return item.ClassName() == "TnxFieldDescriptor";
  }
};
constexpr TnxBaseCustomDescriptor::Class kReferrer = {
    "Referrer", [](TnxDictionaryItem& parent, std::string_view name) {
      return std::unique_ptr<TnxBaseCustomDescriptor>(std::make_unique<Referrer>(parent, name));
    }};

TEST_F(DataDictionaryTest, ReferrersAreFoundUntilTheWalkIsStopped) {
  const TnxFieldDescriptor& field = AddField("F");
  dictionary_.CustomDescsDescriptor().AddCustom("none");
  for (const char* name : {"one", "two"})
    dictionary_.CustomDescsDescriptor().AddCustom(name, kReferrer);
  std::string found;
  const auto stop_at = [&](std::string_view last) {
    return [&found, last](TnxDictionaryItem& item) {
      // The cast holds only while nothing but Referrer objects answers yes for the item asked
      // about; "none" is made without kReferrer for that reason.
      const std::string& name = static_cast<Referrer&>(item).Name();
      found += name;
      return name == last ? TnxIteratorResult::irStop : TnxIteratorResult::irContinue;
    };
  };
  EXPECT_EQ(dictionary_.IterateReferencing(stop_at("one"), field, true), TnxIteratorResult::irStop);
  EXPECT_EQ(found, "one");
  // Neither call adds to found: the first looks only at direct children, and the custom items lie
  // one level deeper; the second asks about an item that no Referrer refers to.
  dictionary_.IterateReferencing(stop_at(""), field, false);
  dictionary_.IterateReferencing(stop_at(""), fields_, true);
  EXPECT_EQ(found, "one");
  dictionary_.IterateReferencing(stop_at(""), field, true);
  // The "one" of the stopped walk, followed by "one" and "two" of the full walk in the order they
  // were added.
  EXPECT_EQ(found, "oneonetwo");
}

// Text in an index is sorted by rules that may change; then the index is of no use any more.
TEST_F(DataDictionaryTest, LocaleKeepsTheSortVersionOfTheBuild) {
  TnxLocaleDescriptor& locale = dictionary_.AddLocaleDescriptor();
  EXPECT_EQ(locale.Locale(), 0x0405u);
  EXPECT_EQ(locale.StorageCodepage(), 1250);
  locale.SetFlags(0x11000 | kIgnoreCase);
  // Both bits of 0x11000 are kept, while kIgnoreCase is dropped by SetFlags without an error.
  EXPECT_EQ(locale.Flags(), uint32_t{kIgnoreKanaType | kUseStringSort});
  fields_.AddField("F", "", {nxtNullString, 10});
  dictionary_.CheckValid(true);
  EXPECT_FALSE(dictionary_.RequiresPack());

  locale.ldOverrideStorageCodepage = 1252;
  // The field has no locale of its own, so it takes the code page from the dictionary's, including
  // an override set after the field was added.
  EXPECT_EQ(fields_.FieldDescriptor(0).UsedStorageCodePage(), 1252);
  // Setting an unknown locale isn't refused at once; the error comes with the next check.
  locale.SetLocale(0xF0F0);
  EXPECT_EQ(CodeOf([&] { dictionary_.CheckValid(false); }), ErrorCode::kInvalidLocale);
}

}  // namespace
}  // namespace nx
