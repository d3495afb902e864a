#include "engine/dictionary/descriptor/key_descriptor.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"

namespace nx {
namespace {

using enum TnxFieldType;

class KeyDescriptorTest : public testing::Test {
 protected:
  TnxCompKeyDescriptor& AddKey(const TnxBaseKeyDescriptor::Class& type) {
    return static_cast<TnxCompKeyDescriptor&>(
        dictionary_.IndicesDescriptor()
            ->AddIndex(type.name, 0, TnxIndexDups::idAll, "", type)
            .KeyDescriptor());
  }

  TnxDataDictionary dictionary_;
  TnxFieldsDescriptor& fields_ = dictionary_.FieldsDescriptor();
};

TEST_F(KeyDescriptorTest, FieldsTakeTheLengthThatTheKeyGivesThem) {
  const struct {
    FieldSetup field;
    int32_t override_bytes;
    int32_t override_chars;
    uint32_t length;
    uint32_t chars;
  } cases[] = {
      {{nxtInt32}, 2, 2, 4, 0},
      {{nxtByteArray, 20}, 5, 0, 5, 0},
      {{nxtByteArray, 20}, 25, 0, 20, 0},
      {{nxtShortString, 20}, 0, 0, 21, 20},
      {{nxtShortString, 20}, 0, 10, 11, 10},
      {{nxtShortString, 20}, 40, 10, 40, 10},
      {{nxtNullString, 20}, 0, 30, 21, 20},
      {{nxtWideString, 20}, 80, 10, 22, 10},
  };
  TnxCompKeyDescriptor& key = AddKey(TnxCompKeyDescriptor::kClass);
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto number = static_cast<int32_t>(&c - cases);
    fields_.AddField("F" + std::to_string(number), "", c.field);
    TnxKeyFieldDescriptor& key_field = key.Add(number);
    key_field.SetOverrideLengthBytes(c.override_bytes);
    key_field.SetOverrideLengthChars(c.override_chars);
    EXPECT_EQ(key_field.GetKeyLength(), c.length);
    EXPECT_EQ(key_field.GetKeyChars(), c.chars);
  }
}

TEST_F(KeyDescriptorTest, KeyLengthIsRememberedOnlyWhileNothingCanChange) {
  fields_.AddField("I", "", {nxtInt32, 0, 0, true});
  fields_.AddField("S", "", {nxtShortString, 20});
  TnxCompKeyDescriptor& key = AddKey(TnxCompKeyDescriptor::kClass);
  key.Add("I");
  key.Add("S");
  EXPECT_EQ(key.GetKeyLen(), 4u + 21u + 1u);
  fields_.FieldDescriptor(1).ChangeSetup({nxtShortString, 10});
  EXPECT_EQ(key.GetKeyLen(), 4u + 11u + 1u);
  dictionary_.MakeReadOnly();
  EXPECT_EQ(dictionary_.BookmarkSize(1), 24u + 16u);
}

TEST_F(KeyDescriptorTest, KeyWithoutNullFlagsNeedsRequiredFields) {
  fields_.AddField("A", "", {nxtInt32, 0, 0, true});
  fields_.AddField("B", "", {nxtInt32});
  TnxCompKeyDescriptor& key = AddKey(TnxNoNullCompKeyDescriptor::kClass);
  EXPECT_EQ(CodeOf([&] { dictionary_.CheckValid(true); }), ErrorCode::kInvalidDescriptor);
  key.Add("A");
  dictionary_.CheckValid(true);
  EXPECT_EQ(key.GetKeyLen(), 4u);
  EXPECT_FALSE(key.CanContainNulls());
  key.Add("B");
  EXPECT_EQ(CodeOf([&] { dictionary_.CheckValid(true); }), ErrorCode::kInvalidDescriptor);
  key.Delete(1);
  key.Add("no such field");
  EXPECT_EQ(CodeOf([&] { dictionary_.CheckValid(true); }), ErrorCode::kInvalidDescriptorNumber);
}

}  // namespace
}  // namespace nx
