/*
 * Checks the stream form, copying, field tracking and name lookup of a table's references. The
 * fixture describes a table Pupils whose field Class leads through the index ByID to a table
 * Classes, with the default action, which blocks deletes. The tests change this reference or write
 * it to bytes, and compare the result or the error code.
 */
#include "engine/dictionary/rules/ref_integrity_descriptor.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"
#include "engine/dictionary/stream_testing.h"

namespace nx {
namespace {

using namespace tokens;
using enum ErrorCode;
using Target = TnxBaseTargetCursorDescriptor;

class RefIntegrityDescriptorTest : public testing::Test {
 protected:
  RefIntegrityDescriptorTest() {
    RegisterDictionaryClasses();
    dictionary_.SetBaseName("Pupils");
    for (const char* name : {"ID", "Class"})
      dictionary_.FieldsDescriptor().AddField(name, "", {TnxFieldType::nxtInt32});
    reference_.TargetCursor().SetTableName("Classes");
    reference_.TargetIndex = "ByID";
    reference_.AddSource(1);
    reference_.AddAction();
  }

  Stream WrittenFor(int32_t version) {
    return Written([&](TnxWriter& out) { integrity_.SaveToWriter(out, version); });
  }
  ErrorCode Load(const Stream& bytes) {
    return CodeOf([&] { ReadFrom(bytes, [&](TnxReader& in) { integrity_.LoadFromReader(in); }); });
  }

  TnxDataDictionary dictionary_;
  // This member and the next are each made from the one above, so their order has to stay.
  TnxRefIntegrityDescriptor& integrity_ = nxEnsureRefIntegrityDescriptor(dictionary_);
  TnxReferenceDescriptor& reference_ = integrity_.AddReference();
};

TEST_F(RefIntegrityDescriptorTest, WritesTheFormOfItsPeer) {
  // The argument of item is the distance of an ID from that of the whole descriptor: 1 for the
  // reference, 2 for the target, 5 for the source and 6 for the action. It depends on the order in
  // which items are made.
  const auto form = [](auto item, const Stream& target, const Stream& skip) {
    return item(0) + Int(1) +
           List(Str("TnxReferenceDescriptor") + Str("TnxTableTargetCursorDescriptor") + item(1) +
                Int(1) + item(2) + Int(1) + target + Str("ByID") +
                List(Str("TnxFieldSourceDescriptor") + item(5) + skip + Int(1) + Int(1)) +
                List(Str("TnxBlockDeleteActionDescriptor") + item(6) + skip + Int(1)));
  };
  const Stream oldest =
      form([](int) { return Int(1) + kNoStrings; }, Int(1) + Str("Classes"), Int(1));
  EXPECT_EQ(WrittenFor(19999), oldest);

  reference_.TargetCursor().SetPassword("pw");
  EXPECT_EQ(CodeOf([&] { WrittenFor(19999); }), kIncompatibleVersion);
  // The password's bytes come with their length because they include zeros, at which a plain
  // literal would end.
  const Stream newest =
      form([&](int i) { return Int(3) + kNoStrings + Int(integrity_.ID() + i) + Str(""); },
           Int(2) + Str("Classes") + Stream("\x12\x02\0\0\0p\0w\0", 9), Int(2) + kFalse);
  EXPECT_EQ(WrittenFor(20000), newest);

  EXPECT_EQ(Load(oldest), kSuccess);
  // Works only because loading the form without a password has cleared "pw"; otherwise it would be
  // refused as above.
  EXPECT_EQ(WrittenFor(19999), oldest);
  // Two integers follow the flag in a source but just one in an action, so this pattern meets the
  // source alone.
  EXPECT_EQ(Load(Replaced(newest, kFalse + Int(1) + Int(1), kTrue + Int(1) + Int(1))), kSuccess);
  // Taken from integrity_, as the load has replaced the object that reference_ stood for.
  EXPECT_TRUE(integrity_.Reference(0).Sources()[0].SkipOnNull());
  EXPECT_EQ(integrity_.Reference(0).TargetCursor().Password(), "pw");
  EXPECT_EQ(Load(Replaced(newest, "BlockDelete", "BlockRemove")), kUnsupportedDescriptor);
  EXPECT_EQ(Load(Replaced(newest, Int(2) + Str("Classes"), Int(3))), kIncompatibleStream);
}

TEST_F(RefIntegrityDescriptorTest, TravelsWithItsDictionary) {
  integrity_.AddReference(Target::kClone).AddAction(TnxBaseActionDescriptor::kCascadeModify);
  TnxDataDictionary copy;
  copy.Assign(dictionary_);
  EXPECT_TRUE(copy.IsEqual(dictionary_));
  nxFindRefIntegrityDescriptor(copy)->Reference(0).TargetIndex = "Other";
  EXPECT_FALSE(copy.IsEqual(dictionary_));
}

TEST_F(RefIntegrityDescriptorTest, SourcesFollowAndKeepTheirFields) {
  TnxFieldsDescriptor& fields = dictionary_.FieldsDescriptor();
  // Class moves from number 1 to 0 and the source goes with it, so the next removal hits a field
  // in use.
  fields.RemoveField(0);
  EXPECT_EQ(reference_.Sources()[0].Field().Name(), "Class");
  EXPECT_EQ(CodeOf([&] { fields.RemoveField(0); }), kObjectInUse);
  // This source has no field, which is allowed until the description is checked.
  reference_.AddSource();
  EXPECT_EQ(CodeOf([&] { dictionary_.CheckValid(true); }), kInvalidDescriptor);
}

TEST_F(RefIntegrityDescriptorTest, TargetsAreFoundByTheirNames) {
  EXPECT_EQ(CodeOf([&] { reference_.TargetCursor().SetTableName(""); }), kTableDoesNotExist);
  EXPECT_EQ(CodeOf([&] { reference_.TargetCursor().SetTableName("../T"); }), kInvalidTableName);

  TnxNestedTableDescriptor& marks = dictionary_.TablesDescriptor().AddTable("Marks");
  const TnxNestedTableDescriptor& notes = marks.TablesDescriptor().AddTable("Notes");
  Target& target =
      nxEnsureRefIntegrityDescriptor(marks).AddReference(Target::kRelative).TargetCursor();
  for (const char* path : {"Marks:Notes", ".:Notes", "..:Marks:Notes"}) {
    target.SetTableName(path);
    EXPECT_EQ(target.ReferencedTableName(), "Pupils:Marks:Notes") << path;
    EXPECT_TRUE(target.References(notes));
  }
  // Starts at Pupils, which has Marks but no Notes of its own. Setting the path still succeeds,
  // since only its form is looked at then.
  target.SetTableName("Notes");
  EXPECT_EQ(CodeOf([&] { target.CheckValid(true); }), kTableDoesNotExist);
}

}  // namespace
}  // namespace nx
