#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"

namespace nx {
namespace {

using enum TnxFieldType;

class FieldRuleTest : public testing::Test {
 protected:
  TnxDataDictionary dictionary_;
  TnxFieldsDescriptor& fields_ = dictionary_.FieldsDescriptor();
  TnxFieldDescriptor& field_ = fields_.AddField("F", "", {nxtInt32});
};

TEST_F(FieldRuleTest, ValuesFollowTheirFieldToAnotherType) {
  auto& constant = field_.AddDefaultValue<TnxConstDefaultValueDescriptor>();
  auto& range = field_.AddValidations().AddValidation<TnxMinMaxValidationDescriptor>("range");
  EXPECT_EQ(constant.Value(), std::vector<std::byte>(4));
  constant.SetAsVariant(Variant(300));
  range.SetMinAsVariant(Variant(7));
  field_.ChangeSetup({nxtInt64});
  EXPECT_EQ(constant.GetAsVariant().ToInt64(), 300);
  EXPECT_EQ(range.GetMinAsVariant().ToInt64(), 7);
  EXPECT_EQ(range.Min().size(), 8u);
  EXPECT_TRUE(range.GetMaxAsVariant().IsNull());

  field_.ChangeSetup({nxtByte});
  // Each time, until a new value is given.
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(CodeOf([&] { (void)constant.GetAsVariant(); }),
              ErrorCode::kInvalidFieldTransformation);
  constant.SetAsVariant(Variant(3));
  EXPECT_EQ(constant.Value(), std::vector{std::byte{3}});
}

TEST_F(FieldRuleTest, ClassesRefuseFieldsTheyCannotServe) {
  using Default = TnxBaseDefaultValueDescriptor;
  field_.AddDefaultValue(Default::kCurrentDateTime);
  try {
    dictionary_.CheckValid(false);
    ADD_FAILURE();
  } catch (const EnxBaseException& e) {
    EXPECT_EQ(e.Code(), ErrorCode::kInvalidFieldDescriptor);
    EXPECT_EQ(e.ErrorString(),
              "\"TnxCurrentDateTimeDefaultValueDescriptor\" is not supported for field type "
              "\"nxtInt32\"");
  }
  field_.ChangeSetup({nxtDate});
  dictionary_.CheckValid(false);

  TnxFieldDescriptor& memo = fields_.AddField("M", "", {nxtBlobMemo});
  EXPECT_EQ(CodeOf([&] { memo.AddDefaultValue(Default::kEmpty); }),
            ErrorCode::kInvalidFieldDescriptor);
  EXPECT_EQ(memo.DefaultValue(), nullptr);
  memo.AddValidations().AddValidation<TnxMinMaxValidationDescriptor>("range");
  EXPECT_EQ(CodeOf([&] { dictionary_.CheckValid(false); }), ErrorCode::kInvalidFieldDescriptor);
}

TEST_F(FieldRuleTest, ListsHoldValidationsOfTheirKindUnderUniqueNames) {
  TnxFieldValidationsDescriptor& records = fields_.AddValidations();
  EXPECT_EQ(CodeOf([&] { records.AddValidation<TnxMinMaxValidationDescriptor>("range"); }),
            ErrorCode::kInvalidParameter);
  auto& check = records.AddValidation<TnxSqlCheckValidationDescriptor>("check");
  EXPECT_EQ(CodeOf([&] { records.AddValidation<TnxSqlCheckValidationDescriptor>("CHECK"); }),
            ErrorCode::kNameNotUnique);
  check.SetApplyAt(aaServer | aaClient);
  EXPECT_EQ(check.GetApplyAt(), aaServer);
  records.RemoveValidation("Check");
  EXPECT_EQ(records.ValidationCount(), 0);
}

}  // namespace
}  // namespace nx
