#include "engine/dictionary/descriptor/fields_descriptor.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"

namespace nx {
namespace {

using enum TnxFieldType;

TEST(FieldSetupTest, UnitsDecimalsAndLengthFollowTheType) {
  const struct {
    FieldSetup given;
    int32_t units;
    int32_t dec_pl;
    int64_t length;
  } cases[] = {
      {{nxtBoolean, 5, 5}, 0, 0, 1},
      {{nxtByte, 4}, 3, 0, 1},
      {{nxtInt16, 2, 1}, 2, 0, 2},
      {{nxtExtended, 7, 3}, 7, 3, 10},
      {{nxtCurrency, 0, 6}, 20, 4, 8},
      {{nxtBCD, 2, 3}, 4, 3, 8},
      {{nxtFmtBCD, 10, 12}, 13, 12, 9},
      {{nxtFmtBCD, 70, 70}, 64, 63, 34},
      {{nxtDateTime, 9}, 0, 0, 8},
      {{nxtByteArray, 7, 2}, 7, 0, 7},
      {{nxtByteArray, -7}, -7, 0, 0},
      {{nxtShortString, 300}, 255, 0, 256},
      {{nxtNullString, 300, 1}, 300, 300, 301},
      {{nxtWideString, 20, 3}, 20, 20, 42},
      {{nxtWideString, 0x7FFFFFFF}, 0x7FFFFFFF, 0, int64_t{1} << 32},
      {{nxtGuid, 38}, 0, 0, 16},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const FieldSetup setup = SetupField(c.given);
    EXPECT_EQ(setup.units, c.units);
    EXPECT_EQ(setup.dec_pl, c.dec_pl);
    EXPECT_EQ(FieldLength(setup), c.length);
  }
  EXPECT_FALSE(SetupField({nxtAutoInc, 0, 0, true}).required);
}

class FieldsDescriptorTest : public testing::Test {
 protected:
  // "Name@offset" for each field.
  std::string Places() const {
    std::string places;
    for (int32_t i = 0; i < fields_.FieldCount(); ++i) {
      const TnxFieldDescriptor& field = fields_.FieldDescriptor(i);
      places += std::string(field.Name()) + "@" + std::to_string(field.Offset()) + " ";
    }
    return places;
  }

  TnxDataDictionary dictionary_;
  TnxFieldsDescriptor& fields_ = dictionary_.FieldsDescriptor();
};

TEST_F(FieldsDescriptorTest, FieldsStandOneBehindTheOtherAfterEveryChange) {
  fields_.AddField("B", "", {nxtBoolean});
  fields_.AddField("I", "", {nxtInt32});
  fields_.AddField("S", "", {nxtShortString, 10});
  EXPECT_EQ(Places(), "B@0 I@1 S@5 ");
  EXPECT_EQ(fields_.LogicalRecordLength(), 16u);
  EXPECT_EQ(fields_.RecordLength(), 20u);
  fields_.InsertFieldAt(1, "D", "", {nxtDouble});
  EXPECT_EQ(Places(), "B@0 D@1 I@9 S@13 ");
  fields_.MoveField(3, 0);
  EXPECT_EQ(Places(), "S@0 B@11 D@12 I@20 ");
  fields_.FieldDescriptor(0).ChangeSetup({nxtShortString, 3});
  fields_.RemoveField(1);
  EXPECT_EQ(Places(), "S@0 D@4 I@12 ");
  EXPECT_EQ(fields_.RecordLength(), 20u);

  EXPECT_EQ(CodeOf([&] { fields_.MoveField(0, 3); }), ErrorCode::kInvalidDescriptorNumber);
  EXPECT_EQ(CodeOf([&] { fields_.AddField("s", "", {nxtByte}); }), ErrorCode::kNameNotUnique);
  EXPECT_EQ(CodeOf([&] { fields_.AddField("Å", "", {nxtByte}); }), ErrorCode::kInvalidFieldName);
  EXPECT_EQ(CodeOf([&] {
              fields_.AddField("W", "", {nxtWideString, 0x7FFFFFFF});
            }),
            ErrorCode::kRecordTooLong);
  fields_.AddField("L", "", {nxtByteArray, 0x7FFFFF00});
  EXPECT_EQ(CodeOf([&] {
              fields_.AddField("M", "", {nxtByteArray, 0x7FFFFF00});
            }),
            ErrorCode::kRecordTooLong);
  EXPECT_EQ(Places(), "S@0 D@4 I@12 L@16 ");
}

TEST_F(FieldsDescriptorTest, RecordsHoldValuesAndNulls) {
  for (int i = 0; i < 33; ++i) fields_.AddField("F" + std::to_string(i), "", {nxtInt16});
  const RecordLayout layout = fields_.Layout();
  ASSERT_EQ(layout.null_flags, 68u);
  ASSERT_EQ(layout.record_length, 76u);
  std::vector<std::byte> record(layout.record_length, std::byte{7});
  fields_.InitRecord(record.data());
  EXPECT_EQ(std::to_integer<int>(record[72]), 0xFF);
  EXPECT_EQ(std::to_integer<int>(record[73]), 0);

  fields_.fsdSetFieldByIndexAsVariant(record.data(), 32, Variant(-2));
  EXPECT_EQ(std::to_integer<int>(record[72]), 0xFE);
  EXPECT_EQ(Load<int16_t>(fields_.GetRecordField(32, record.data())), -2);
  EXPECT_EQ(fields_.FieldByIndexAsVariant(record.data(), 32).ToInt64(), -2);
  EXPECT_TRUE(fields_.FieldByIndexAsVariant(record.data(), 31).IsNull());

  // A refused value leaves a field that was null as it was.
  EXPECT_THROW(fields_.fsdSetFieldByIndexAsVariant(record.data(), 0, Variant(40000)),
               EnxBaseException);
  EXPECT_TRUE(fields_.IsRecordFieldNull(0, record.data()));

  const int16_t value = 5;
  fields_.SetRecordField(1, record.data(), reinterpret_cast<const std::byte*>(&value));
  fields_.SetRecordField(32, record.data(), nullptr);
  EXPECT_EQ(Load<int16_t>(record.data() + 64), 0);
  EXPECT_EQ(layout[1].Value(record.data()).data(), record.data() + 2);
  EXPECT_FALSE(layout[1].IsNull(record.data()));
  for (const int32_t field : {-1, 33})
    EXPECT_EQ(CodeOf([&] { (void)fields_.GetRecordField(field, record.data()); }),
              ErrorCode::kInvalidDescriptorNumber);
}

TEST_F(FieldsDescriptorTest, CheckRefusesWhatNoTableCanHave) {
  const struct {
    FieldSetup first;
    FieldSetup second;
    ErrorCode error;
  } cases[] = {
      {{nxtAutoInc}, {nxtAutoInc}, ErrorCode::kDuplicateAutoInc},
      {{nxtRecRev}, {nxtRecRev}, ErrorCode::kDuplicateRecRev},
      {{nxtInt32}, {nxtNullString, 0}, ErrorCode::kInvalidFieldDescriptor},
      {{nxtAutoInc}, {nxtBlob}, ErrorCode::kSuccess},
  };
  for (const auto& c : cases) {
    fields_.Clear();
    fields_.AddField("A", "", c.first);
    fields_.AddField("B", "", c.second);
    EXPECT_EQ(CodeOf([&] { dictionary_.CheckValid(true); }), c.error);
  }
  // The last table got what its fields need.
  EXPECT_NE(dictionary_.AutoIncDescriptor(), nullptr);
  EXPECT_NE(dictionary_.BlobDescriptor(), nullptr);
}

}  // namespace
}  // namespace nx
