/*
 * Checks how default values reach the fields of a record. A test adds fields with default values
 * to a table description, has a handler made for one end, lets it fill a fresh record and reads
 * the fields back as variants. The handler is built from the fields that exist at that moment, so
 * they must be added before Handler() is called.
 */
#include "engine/dictionary/rules/default_value_engine.h"

#include <gtest/gtest.h>

#include "engine/base/value/date_time.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Default = TnxBaseDefaultValueDescriptor;

class DefaultValueEngineTest : public testing::Test {
 protected:
  DefaultValueEngineTest() { RegisterDictionaryClasses(); }

  Default& Add(const FieldSetup& setup, const Default::Class& type,
               const Default::Rules& rules = {}) {
    const std::string name = "F" + std::to_string(fields_.FieldCount());
    Default& value = fields_.AddField(name, "", setup).AddDefaultValue(type);
    value.SetRules(rules);
    return value;
  }

  std::unique_ptr<TnxDefaultValueHandler> Handler(TnxApplyAt apply_at = aaServer) const {
    // The name has 13 letters but 14 bytes in UTF-8, as its á takes two.
    return TnxDefaultValueHandler::CreateFor(fields_, apply_at, "administrátor");
  }

  std::vector<std::byte> NewRecord() const {
    std::vector<std::byte> record(fields_.RecordLength());
    fields_.InitRecord(record.data());
    return record;
  }

  Variant Value(const std::vector<std::byte>& record, int32_t field) const {
    return fields_.FieldByIndexAsVariant(record.data(), field);
  }

  TnxDataDictionary dictionary_;
  TnxFieldsDescriptor& fields_ = dictionary_.FieldsDescriptor();
};

TEST_F(DefaultValueEngineTest, EveryKindHasItsValue) {
  auto& constant = dynamic_cast<TnxConstDefaultValueDescriptor&>(
      Add({nxtNullString, 5}, TnxConstDefaultValueDescriptor::kClass));
  constant.SetAsVariant(Variant(u"abc"));
  Add({nxtShortString, 5}, Default::kCurrentUser);
  Add({nxtWideString, 20}, Default::kCurrentUser);
  Add({nxtNullString, 5}, Default::kEmpty);
  Add({nxtGuid}, Default::kAutoGuid);
  Add({nxtDate}, Default::kCurrentDateTime);
  Add({nxtDateTime}, Default::kCurrentDateTime);

  std::vector<std::byte> record = NewRecord();
  const double before = Now().days;
  Handler()->SetDefaultValuesInsert(record.data());
  EXPECT_EQ(Value(record, 0), Variant(u"abc"));
  EXPECT_EQ(Value(record, 1), Variant(u"admin"));
  EXPECT_EQ(Value(record, 2), Variant(u"administrátor"));
  EXPECT_EQ(Value(record, 3), Variant(u""));
  // A date has no time of day, so it can lie almost a whole day before the moment taken above. The
  // 0.01 of the next check is about 14 minutes.
  EXPECT_NEAR(Value(record, 5).ToDouble(), before, 1.01);
  EXPECT_NEAR(Value(record, 6).ToDouble(), before, 0.01);

  std::vector<std::byte> other = NewRecord();
  Handler()->SetDefaultValuesInsert(other.data());
  // A GUID is made for each record, so two records that are filled alike still differ here.
  EXPECT_NE(Value(record, 4), Value(other, 4));
}

TEST_F(DefaultValueEngineTest, AUsersNameIsCutToTheBytesOfItsField) {
  dictionary_.AddLocaleDescriptor().ldOverrideStorageCodepage = 65001;
  Add({nxtNullString, 10}, Default::kCurrentUser);
  std::vector<std::byte> record = NewRecord();
  Handler()->SetDefaultValuesInsert(record.data());
  // Code page 65001 is UTF-8, where the first nine letters take nine bytes and á would need bytes
  // 10 and 11. The field ends at 10, so the letter is dropped whole rather than split.
  EXPECT_EQ(Value(record, 0), Variant(u"administr"));
}

TEST_F(DefaultValueEngineTest, RulesSayWhenAndWhere) {
  const auto add = [&](const Default::Rules& rules) {
    dynamic_cast<TnxConstDefaultValueDescriptor&>(
        Add({nxtByte}, TnxConstDefaultValueDescriptor::kClass, rules))
        .SetAsVariant(Variant(9));
  };
  // The three flags after the end mean: fill on insert, fill on modify, and replace a given value
  // too.
  add({aaServer, true, false, false});
  add({aaServer, false, true, false});
  add({aaServer, true, false, true});
  add({aaClient, true, false, true});
  const auto handler = Handler();
  const auto values = [&](bool insert, bool given) {
    std::vector<std::byte> record = NewRecord();
    if (given)
      for (int32_t i = 0; i < 4; ++i)
        fields_.fsdSetFieldByIndexAsVariant(record.data(), i, Variant(1));
    insert ? handler->SetDefaultValuesInsert(record.data())
           : handler->SetDefaultValuesModify(record.data());
    std::string text;
    // A null gives an empty text, so "9,,9,," says that fields 0 and 2 were filled.
    for (int32_t i = 0; i < 4; ++i) text += ToUtf8(Value(record, i).ToText()) + ",";
    return text;
  };
  EXPECT_EQ(values(true, false), "9,,9,,");
  EXPECT_EQ(values(false, false), ",9,,,");
  EXPECT_EQ(values(true, true), "1,1,9,1,");
  // Field 2 may replace given values, but it applies to inserts alone, so a modify leaves its 1.
  EXPECT_EQ(values(false, true), "1,1,1,1,");

  std::vector<std::byte> record = NewRecord();
  // Asking for one field passes over the insert and modify flags. Field 3 belongs to the client,
  // so this handler doesn't have it.
  EXPECT_TRUE(handler->SetDefaultValue(record.data(), 1));
  EXPECT_EQ(Value(record, 1), Variant(uint8_t{9}));
  EXPECT_FALSE(handler->SetDefaultValue(record.data(), 3));
}

TEST_F(DefaultValueEngineTest, NothingToDoMeansNoHandler) {
  Add({nxtByte}, Default::kEmpty, {aaClient});
  EXPECT_EQ(Handler(aaServer), nullptr);
  EXPECT_NE(Handler(aaClient), nullptr);
}

}  // namespace
}  // namespace nx
