#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/sql/expression/parameter.h"
#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using testing::Contains;
using testing::HasSubstr;
using enum TnxFieldType;
using enum TnxParamType;

TnxSqlParamDesc DecimalParameter(int64_t scaled) {
  TnxSqlParamDesc parameter{"", nxptInput, nxtBCD, std::vector<std::byte>(sizeof scaled)};
  Store<int64_t>(parameter.piData.data(), scaled);
  return parameter;
}

// Parameters as clients send them.
class ParametersTest : public SqlTest {
 protected:
  void RunWith(std::string_view text, TnxSqlParamList& parameters,
               TnxStatementType type = TnxStatementType::stQuery) {
    std::shared_ptr<TnxAbstractStatement> made;
    nxCheckErrorCode(database->StatementAlloc(made, database->Timeout()));
    const Owned<TnxAbstractStatement> statement = made;
    std::shared_ptr<TnxAbstractCursor> none;
    nxCheckErrorCode(statement->Prepare(type, text, nullptr));
    nxCheckErrorCode(statement->SetParams(parameters, nullptr));
    nxCheckErrorCode(statement->Exec(none, TnxOpenMode::omReadOnly, nullptr));
    nxCheckErrorCode(statement->GetParams(parameters, nullptr));
  }
};

TEST_F(ParametersTest, ADecimalKeepsItsFractionBothWays) {
  Sql("CREATE TABLE fees (amount DECIMAL(9,2));"
      "CREATE PROCEDURE fee(OUT amount DECIMAL(9,2)) BEGIN SET amount = 1.25; END");
  TnxSqlParamList given = {DecimalParameter(12'500)};
  RunWith("INSERT INTO fees SELECT ? FROM #DUMMY", given);
  RunWith("INSERT INTO fees SELECT 2 * ? FROM #DUMMY", given);
  EXPECT_EQ(Sql("SELECT CAST(amount * 100 AS INT) FROM fees"), "125; 250");

  TnxSqlParamList taken = {{"amount", nxptOutput, nxtBCD}};
  RunWith("fee", taken, TnxStatementType::stStoredProcedure);
  EXPECT_EQ(taken[0].piData, given[0].piData);
}

// They come in UTF-8. A prepared query may get other letters each time.
TEST_F(ParametersTest, AnEightBitTextKeepsLettersThatTheCodePageLacks) {
  Sql("CREATE TABLE names (name NVARCHAR(9)); CREATE TABLE one (id INT); INSERT INTO one VALUES "
      "(1)");
  std::shared_ptr<TnxAbstractStatement> made;
  nxCheckErrorCode(database->StatementAlloc(made, database->Timeout()));
  const Owned<TnxAbstractStatement> statement = made;
  const std::string_view insert = "INSERT INTO names SELECT ? FROM one";
  nxCheckErrorCode(statement->Prepare(TnxStatementType::stQuery, insert, nullptr));
  for (const std::string_view name : {"Nguyễn", "Řehoř", "Eva", "Олена"}) {
    const auto bytes = std::as_bytes(std::span(name));
    const TnxSqlParamList given = {{"", nxptInput, nxtNullString, {bytes.begin(), bytes.end()}}};
    nxCheckErrorCode(statement->SetParams(given, nullptr));
    std::shared_ptr<TnxAbstractCursor> none;
    nxCheckErrorCode(statement->Exec(none, TnxOpenMode::omReadOnly, nullptr));
  }
  EXPECT_EQ(Sql("SELECT name FROM names"), "Nguyễn; Řehoř; Eva; Олена");
}

// Clients in this process needn't make the bytes of common values.
TEST_F(ParametersTest, AValueMeansTheSameAsItsBytes) {
  const auto taken = [](auto take) {
    std::string text;
    const std::string error = MessageOf([&] {
      const TypedValue typed = take();
      text = fmt::format("{} {} {}", static_cast<int>(typed.type),
                         static_cast<int>(typed.value.GetKind()), ToUtf8(typed.value.ToText()));
    });
    return text + error;
  };
  const std::vector<Variant> values = {Variant(),
                                       Variant::Null(),
                                       Variant(true),
                                       Variant(int8_t{7}),
                                       Variant(UINT32_MAX),
                                       Variant(uint64_t{7}),
                                       Variant(UINT64_MAX),
                                       Variant(1.5F),
                                       Variant(-0.25),
                                       Variant(Currency{15'000}),
                                       Variant(VariantDate{40000.9}),
                                       Variant(u""),
                                       Variant(u"Jana  "),
                                       Variant(std::u16string_view(u"a\0b", 3)),
                                       Variant(u"1"),
                                       Variant(AnsiText(std::as_bytes(std::span("1", 1))))};
  for (const Variant& value : values) {
    for (const std::optional<TnxFieldType> type :
         {std::optional<TnxFieldType>(), {nxtInt32}, {nxtInt64}, {nxtDouble}, {nxtWideString}}) {
      const ParameterValue given(value, type);
      EXPECT_EQ(taken([&] { return ValueOfParameter(given); }),
                taken([&] { return ValueOfParameter(given.Describe()); }));
    }
  }
}

// Clients send NULL as a text, or as whatever they like.
TEST_F(ParametersTest, NullIsComparedWithEveryType) {
  Sql("CREATE TABLE t (a INT PRIMARY KEY, b DATE); INSERT INTO t VALUES (1, DATE '2014-03-15')");
  const Query::Parameter null = Variant::Null();
  for (const std::string_view condition :
       {"a = ?", "? < a", "b = ?", "a <> ?", "a BETWEEN ? AND 3", "a IN (?, 2)"}) {
    Query select(*database, fmt::format("SELECT a FROM t WHERE {}", condition));
    select.Execute({null});
    EXPECT_FALSE(select.Next()) << condition;
  }
  EXPECT_EQ(Sql("SELECT a FROM t WHERE ? IS NULL OR a = ?", {null, null}), "1");

  Query select(*database, "SELECT a FROM t WHERE a = ?");
  select.Execute({null});
  EXPECT_THROW(select.Execute({Variant(u"1")}), EnxBaseException);
  select.Execute({Variant(1)});
  EXPECT_TRUE(select.Next());
}

// Whatever its type was in the run before.
TEST_F(ParametersTest, NullLeavesTheTypeToTheOtherChoices) {
  Sql("CREATE TABLE t (a INT, b DATE); INSERT INTO t VALUES (1, DATE '2014-03-15')");
  const Variant day(VariantDate{41713});
  for (const auto& [text, value, with_value, with_null] :
       {std::tuple{"SELECT a FROM t WHERE a = COALESCE(?, a)", Variant(7), "", "1"},
        {"SELECT a FROM t WHERE b = COALESCE(?, b)", day, "1", "1"},
        {"SELECT CASE WHEN a = 2 THEN ? ELSE a END FROM t", Variant(7), "1", "1"},
        {"SELECT COALESCE(?, 'none') FROM t", day, "2014-03-15", "none"},
        {"SELECT COALESCE(?, b) FROM t", Variant(7), "7", "2014-03-15"}}) {
    Query query(*database, text);
    for (const bool is_null : {true, false, true}) {
      query.Execute({is_null ? Variant::Null() : value});
      EXPECT_EQ(RowsText(query), is_null ? with_null : with_value) << text;
    }
  }
}

TEST_F(ParametersTest, TheLogShowsThemInEachRun) {
  Sql("CREATE TABLE t (a NVARCHAR(9))");
  Query insert(*database, "#L+ INSERT INTO t VALUES (?)");
  for (const std::u16string_view text : {u"Jana", u"Petr"}) {
    insert.Execute({Variant(text)});
    EXPECT_THAT(insert.Log(), Contains(HasSubstr("VALUES ('" + ToUtf8(text) + "')")));
  }
}

TEST_F(ParametersTest, WhatIsStoredHasNone) {
  Sql("CREATE TABLE t (a INT)");
  for (const std::string_view text :
       {"CREATE VIEW v AS SELECT a FROM t WHERE a = ?", "CREATE TABLE u (a INT CHECK (a > ?))",
        "ALTER TABLE t ADD CONSTRAINT c CHECK (a > ?)"}) {
    const std::string message = MessageOf([&] { Sql(text, {Variant(1)}); });
    EXPECT_NE(message.find("cannot have parameters"), std::string::npos) << text << message;
  }
}

TEST_F(ParametersTest, ANegativeNumberInAnIntervalMovesBack) {
  const std::string_view day = "SELECT EXTRACT(DAY FROM DATE '2024-09-10' + INTERVAL ? DAY)";
  EXPECT_EQ(Sql(day, {Variant(-7)}), "3");
  EXPECT_NE(ErrorOf("SELECT DATE '2024-09-10' + INTERVAL '0.5' DAY"), "");
}

}  // namespace
}  // namespace nx
