#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"

namespace nx {
namespace {

// Records, BLOBs, indices and keys know files and fields by number: numbers follow every change,
// and what is named can't be removed.
class ItemReferenceTest : public testing::Test {
 protected:
  ItemReferenceTest() {
    RegisterDictionaryClasses();
    for (const char* extension : {"a", "b", "c"})
      files_.AddFile(extension, TnxBlockSize::nxbs4k, "");
    for (const char* name : {"F0", "F1", "F2", "F3"})
      fields_.AddField(name, "", {TnxFieldType::nxtInt32});
    dictionary_.RecordDescriptor()->SetFileNumber(1);
    dictionary_.AddBlobDescriptor().SetFileNumber(2);
    key_ = static_cast<TnxCompKeyDescriptor*>(
        &indices_.AddIndex("I", 3, TnxIndexDups::idAll, "").KeyDescriptor());
    key_->Add("F1");
    key_->Add("F2");
  }

  std::string Numbers() {
    return fmt::format("{}{}{} {}{}", dictionary_.RecordDescriptor()->FileNumber(),
                       dictionary_.BlobDescriptor()->FileNumber(),
                       indices_.IndexDescriptor(1).FileNumber(), key_->KeyFields(0).FieldNumber(),
                       key_->KeyFields(1).FieldNumber());
  }

  TnxDataDictionary dictionary_;
  TnxFilesDescriptor& files_ = dictionary_.FilesDescriptor();
  TnxFieldsDescriptor& fields_ = dictionary_.FieldsDescriptor();
  TnxMainIndicesDescriptor& indices_ = *dictionary_.IndicesDescriptor();
  TnxCompKeyDescriptor* key_;
};

TEST_F(ItemReferenceTest, NumbersFollowTheirElement) {
  EXPECT_EQ(Numbers(), "123 12");
  files_.MoveFile(2, 1);
  EXPECT_EQ(Numbers(), "213 12");
  files_.MoveFile(1, 3);
  EXPECT_EQ(Numbers(), "132 12");
  files_.InsertFileAt(2, "d", TnxBlockSize::nxbs4k, "");
  EXPECT_EQ(Numbers(), "143 12");
  files_.RemoveFile(2);
  EXPECT_EQ(Numbers(), "132 12");
  fields_.RemoveField(0);
  EXPECT_EQ(Numbers(), "132 01");
  fields_.MoveField(0, 2);
  EXPECT_EQ(Numbers(), "132 20");
  fields_.InsertFieldAt(0, "F", "", {TnxFieldType::nxtByte});
  EXPECT_EQ(Numbers(), "132 31");
  dictionary_.CheckValid(true);
}

TEST_F(ItemReferenceTest, RefusedRemovalChangesNothing) {
  const struct {
    std::function<void()> change;
    std::string message;
  } cases[] = {
      {[&] { files_.RemoveFile(0); }, "Cannot remove the base file descriptor"},
      {[&] { files_.RemoveFile(1); },
       "Cannot remove file 1 because it is still referenced by a record engine"},
      {[&] { files_.RemoveFile(2); },
       "Cannot remove file 2 because it is still referenced by a blob engine"},
      {[&] { files_.RemoveFile(3); },
       "Cannot remove file 3 because it is still referenced by an index"},
      {[&] { fields_.RemoveField(1); },
       "Cannot remove field F1 because it is still referenced by an index"},
      {[&] { fields_.Clear(); },
       "Cannot remove field F2 because it is still referenced by an index"},
  };
  for (const auto& c : cases) {
    try {
      c.change();
      ADD_FAILURE() << c.message;
    } catch (const EnxBaseException& e) {
      EXPECT_EQ(e.Code(), ErrorCode::kObjectInUse);
      EXPECT_EQ(e.ErrorString(), c.message);
    }
    EXPECT_EQ(files_.FileCount(), 4);
    EXPECT_EQ(fields_.FieldCount(), 4);
    EXPECT_EQ(Numbers(), "123 12");
  }
  // A number that names nothing hides no other one.
  indices_.IndexDescriptor(1).SetFileNumber(9);
  EXPECT_EQ(CodeOf([&] { files_.Clear(); }), ErrorCode::kObjectInUse);
  // Without the index nothing names the fields any more.
  indices_.RemoveIndex("i");
  fields_.Clear();
}

TEST_F(ItemReferenceTest, DefaultIndexFollowsAndFallsBackToTheFirst) {
  indices_.SetDefaultIndex(1);
  indices_.InsertIndexAt(0, "J", 0, TnxIndexDups::idAll, "", TnxRefKeyDescriptor::kClass);
  EXPECT_EQ(indices_.DefaultIndex(), 2);
  indices_.MoveIndex(2, 1);
  EXPECT_EQ(indices_.DefaultIndex(), 1);
  indices_.RemoveIndex(1);
  EXPECT_EQ(indices_.DefaultIndex(), 0);
  indices_.Clear();
  EXPECT_EQ(indices_.DefaultIndex(), -1);
  indices_.AddIndex("K", 0, TnxIndexDups::idAll, "", TnxRefKeyDescriptor::kClass);
  EXPECT_EQ(indices_.DefaultIndex(), 0);
  EXPECT_EQ(CodeOf([&] { indices_.SetDefaultIndex(1); }), ErrorCode::kInvalidDescriptorNumber);
}

TEST_F(ItemReferenceTest, NamesAndPlacesAreChecked) {
  const struct {
    std::function<void()> change;
    ErrorCode error;
  } cases[] = {
      {[&] { files_.AddFile("", TnxBlockSize::nxbs4k, ""); }, ErrorCode::kInvalidFileExtension},
      {[&] { files_.AddFile("A", TnxBlockSize::nxbs4k, ""); }, ErrorCode::kNameNotUnique},
      {[&] { files_.InsertFileAt(0, "x", TnxBlockSize::nxbs4k, ""); },
       ErrorCode::kInvalidDescriptorNumber},
      {[&] { files_.MoveFile(0, 1); }, ErrorCode::kInvalidDescriptorNumber},
      {[&] { files_.RenameFile("a", "B"); }, ErrorCode::kNameNotUnique},
      {[&] { files_.RenameFile("a", "A"); }, ErrorCode::kSuccess},
      {[&] { files_.RenameFile("x", "y"); }, ErrorCode::kInvalidDescriptorNumber},
      {[&] { files_.FileDescriptor(0).SetBlockSizeBytes(5000); }, ErrorCode::kInvalidDescriptor},
      {[&] { indices_.AddIndex("i", 0, TnxIndexDups::idAll, ""); }, ErrorCode::kIndexExists},
      {[&] { indices_.AddIndex("J", 4, TnxIndexDups::idAll, ""); },
       ErrorCode::kInvalidDescriptorNumber},
      {[&] { dictionary_.RecordDescriptor()->SetFileNumber(4); },
       ErrorCode::kInvalidDescriptorNumber},
      {[&] { (void)dictionary_.BookmarkSize(2); }, ErrorCode::kInvalidDescriptorNumber},
  };
  for (const auto& c : cases) EXPECT_EQ(CodeOf(c.change), c.error) << &c - cases;
}

TEST_F(ItemReferenceTest, IndexIsCopiedWithItsKey) {
  key_->KeyFields(0).kfdAscend = false;
  TnxMemoryStream stream;
  TnxWriter writer(stream);
  indices_.IndexDescriptor(1).SaveStandalone(writer, 31100);
  writer.FlushBuffer();
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  const auto alone = TnxIndexDescriptor::CreateStandaloneFromReader(reader);
  EXPECT_TRUE(alone->IsEqual(indices_.IndexDescriptor(1)));
  EXPECT_TRUE(dictionary_.IsIndexDescValid(*alone));

  indices_.RemoveIndex(1);
  const TnxIndexDescriptor& copy = indices_.AddIndex(*alone);
  EXPECT_TRUE(copy.IsEqual(*alone));
  EXPECT_EQ(copy.ID(), alone->ID());
  EXPECT_NE(copy.ID(), 0);
  EXPECT_EQ(CodeOf([&] { fields_.RemoveField(1); }), ErrorCode::kObjectInUse);
}

}  // namespace
}  // namespace nx
