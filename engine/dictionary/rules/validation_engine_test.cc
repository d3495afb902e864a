/*
 * Checks which changes of records the validation handler refuses, and with which message and code.
 * Each test adds validations to the fields A and B, builds records from variants and passes an old
 * and a new one to Validate of the fixture. That makes a new handler for the server and returns
 * the text of the exception, or an empty text if the change is accepted. For CHECK conditions a
 * small statement class takes the place of an SQL engine.
 */
#include "engine/dictionary/rules/validation_engine.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"
#include "engine/dictionary/rules/sql_check_statement.h"

namespace nx {
namespace {

using enum TnxFieldType;

// A table with the fields A and B.
class ValidationEngineTest : public testing::Test {
 protected:
  using Record = std::vector<std::byte>;

  ValidationEngineTest() {
    RegisterDictionaryClasses();
    // The `true` makes A required, so the records of the other tests always give it a value.
    fields_.AddField("A", "", {nxtInt32, 0, 0, true});
    fields_.AddField("B", "", {nxtNullString, 5});
  }
  // The factory is global and would otherwise stay set for the tests that follow.
  ~ValidationEngineTest() override { SqlCheckStatementClass = nullptr; }

  Record MakeRecord(const Variant& a, const Variant& b = Variant::Null()) const {
    Record record(fields_.RecordLength());
    fields_.InitRecord(record.data());
    fields_.fsdSetFieldByIndexAsVariant(record.data(), 0, a);
    fields_.fsdSetFieldByIndexAsVariant(record.data(), 1, b);
    return record;
  }

  // An empty record stands for none.
  std::string Validate(const Record& old_record, const Record& new_record) {
    dictionary_.FieldsDescriptor().CheckValid(false);
    // Made anew for each call, so that validations and a factory changed since the last call take
    // effect.
    const auto handler = TnxValidationsHandler::CreateFor(fields_, aaServer, nullptr);
    // data() of an empty vector need not be null, but the handler tells a missing record by a null
    // pointer.
    const auto pointer = [](const Record& r) { return r.empty() ? nullptr : r.data(); };
    try {
      // There is no handler when there is nothing to check, and that counts as accepted.
      if (handler) handler->ValidateRecord(pointer(old_record), pointer(new_record));
    } catch (const EnxBaseException& e) {
      return e.what();
    }
    return "";
  }

  // Must stay ahead of fields_, which refers into it and is initialized in the order of
  // declaration.
  TnxDataDictionary dictionary_;
  TnxFieldsDescriptor& fields_ = dictionary_.FieldsDescriptor();
};

TEST_F(ValidationEngineTest, RequiredFieldsNeedAValueAtTheServer) {
  EXPECT_EQ(Validate({}, MakeRecord(Variant::Null())),
            "VuzovIZ: Field validation \"$required\" for field \"A\" failed: Field value required. "
            "[$2604/9732]");
  // Zero is a value and not a null.
  EXPECT_EQ(Validate({}, MakeRecord(Variant(0))), "");
  EXPECT_EQ(Validate(MakeRecord(Variant::Null()), {}), "");  // a deleted record needs nothing
  EXPECT_EQ(TnxValidationsHandler::CreateFor(fields_, aaClient, nullptr), nullptr);
}

TEST_F(ValidationEngineTest, BoundsHoldInTheOrderOfTheKeyField) {
  auto& bounds =
      fields_.FieldDescriptor(0).EnsureValidations().AddValidation<TnxMinMaxValidationDescriptor>(
          "Range");
  bounds.SetMaxAsVariant(Variant(100));
  // Only the maximum is set so far, so nothing limits the value from below.
  EXPECT_EQ(Validate({}, MakeRecord(Variant(-1000))), "");
  bounds.SetMinAsVariant(Variant(-5));
  // The bounds themselves and their nearest neighbours outside, each of these with the code of its
  // own bound.
  const struct {
    int value;
    std::string_view error;
  } cases[] = {{-6, "[$2602/9730]"}, {-5, ""}, {100, ""}, {101, "[$2603/9731]"}};
  for (const auto& c : cases)
    EXPECT_TRUE(Validate({}, MakeRecord(Variant(c.value))).ends_with(c.error)) << c.value;
}

TEST_F(ValidationEngineTest, AGivenValueStays) {
  fields_.FieldDescriptor(1).EnsureValidations().AddValidation<TnxNoChangeValidationDescriptor>(
      "Fixed");
  const Record none = MakeRecord(Variant(1));
  const Record x = MakeRecord(Variant(1), Variant(u"x"));
  const Record y = MakeRecord(Variant(2), Variant(u"y"));
  EXPECT_EQ(Validate({}, x), "");
  EXPECT_EQ(Validate(none, x), "");
  // A changes here, but only B is fixed.
  EXPECT_EQ(Validate(x, MakeRecord(Variant(2), Variant(u"x"))), "");
  EXPECT_EQ(Validate(x, {}), "");
  // Taking the value away is refused like replacing it.
  for (const Record& other : {none, y})
    EXPECT_TRUE(Validate(x, other).ends_with("Trying to modify read-only field. [$2906/10502]"));
}

// "COLUMN=TEXT" with the columns that a condition can name.
class TestStatement final : public TnxBaseSqlCheckStatement {
 public:
  TestStatement(const TnxFieldsDescriptor& fields, const TnxFieldDescriptor* field,
                std::string_view condition)
      : TnxBaseSqlCheckStatement(fields, field),
        column_(FindColumn(condition.substr(0, condition.find('=')))),
        text_(condition.substr(condition.find('=') + 1)) {}

  // Throws for a column that wasn't found. With the text "slow" the error is a timeout, which
  // stops the operation; with other texts it is one that the engine turns into a failed check.
  [[nodiscard]] bool Evaluate(const RecordChange& change) const override {
    if (column_.field == nullptr)
      throw EnxBaseException(text_ == "slow" ? ErrorCode::kTimeout : ErrorCode::kNotSupported);
    const Variant value = ColumnValue(change, column_);
    // A null makes the condition unknown, which has to pass.
    return value.IsNull() || ToUtf8(value.ToText()) == text_;
  }

 private:
  Column column_;
  std::string text_;
};

TEST_F(ValidationEngineTest, ConditionsSeeBothRecords) {
  auto& of_field =
      fields_.FieldDescriptor(1).EnsureValidations().AddValidation<TnxSqlCheckValidationDescriptor>(
          "C");
  const Record before = MakeRecord(Variant(1), Variant(u"x"));
  const Record after = MakeRecord(Variant(2), Variant(u"y"));
  // No factory is set yet, so the engine has no statement and refuses to judge the record.
  EXPECT_TRUE(Validate(before, after).ends_with("requires an SQL engine [$3001/12289]"));

  SqlCheckStatementClass =
      [](const TnxFieldsDescriptor& fields, const TnxFieldDescriptor* field, TnxAbstractCursor*,
         std::string_view condition) -> std::unique_ptr<TnxBaseSqlCheckStatement> {
    return std::make_unique<TestStatement>(fields, field, condition);
  };
  // The condition belongs to B, so "new" and "OLD" are y and x, while "a" is the new 2 and "Old$A"
  // the old 1. The mixed case shows that it doesn't matter.
  for (const char* condition : {"new=y", "OLD=x", "a=2", "Old$A=1"}) {
    of_field.SetConstraint(condition);
    EXPECT_EQ(Validate(before, after), "") << condition;
    EXPECT_EQ(Validate(before, MakeRecord(Variant(2), Variant(u"y"))), "") << condition;
  }
  of_field.SetConstraint("OLD=z");
  // An insertion has no old record, so OLD is null although the condition asks for z.
  EXPECT_EQ(Validate({}, after), "");  // unknown passes
  of_field.SetErrorMessage("No {} or %s");
  // Braces and percent signs in the message must survive the formatting.
  EXPECT_EQ(Validate(before, after),
            "VuzovIZ: Field validation \"C\" for field \"B\" failed: No {} or %s [$2617/9751]");
  // The statement throws kNotSupported for this column, and the result is the code of a failed
  // check. The timeout further down keeps its own code instead.
  of_field.SetConstraint("missing=");
  EXPECT_TRUE(Validate(before, after).ends_with("[$2617/9751]"));
  of_field.SetConstraint("missing=slow");
  EXPECT_TRUE(Validate(before, after).ends_with("[$3C65/15461]"));

  // Leaves T as the only condition that can fail. The new A is 2, so "A=3" is false, and without a
  // message of its own the standard text follows.
  fields_.FieldDescriptor(1).RemoveValidations();
  fields_.EnsureValidations().AddValidation<TnxSqlCheckValidationDescriptor>("T").SetConstraint(
      "A=3");
  EXPECT_TRUE(Validate(before, after).starts_with("VuzovIZ: Fields validation \"T\" failed: Expr"));
}

}  // namespace
}  // namespace nx
