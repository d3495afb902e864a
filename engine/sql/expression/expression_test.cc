#include <gtest/gtest.h>

#include <array>
#include <string>
#include <string_view>
#include <tuple>

#include "engine/base/value/date_time.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/host/sql_testing.h"
#include "engine/sql/register_classes.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

using enum TnxFieldType;
using namespace std::string_literals;

class ExpressionTest : public testing::Test {
 protected:
  ExpressionTest() { RegisterSqlClasses(); }

  // Lives until the next one is parsed.
  TnxSqlSimpleExpression& Parse(std::string_view text) {
    tree_ = ParseSqlCondition(text);
    return *static_cast<TnxSqlExprNode&>(*tree_).As<TnxSqlSimpleExpression>();
  }
  // What the only factor holds.
  TnxSqlExprNode& ParseOperand(std::string_view text) {
    return *Parse(text).As<TnxSqlFac>()->OnlyOperand();
  }

  TnxSqlContext context_{nullptr, nullptr};
  std::unique_ptr<TnxSqlNode> tree_;
};

const std::string kOne = StoredNode("TnxSqlSimpleExpression") + StoredInt(1) +
                         StoredNode("TnxSqlTerm") + StoredInt(0) + StoredInt(1) +
                         StoredNode("TnxSqlFacLit") + StoredInt(0) + '\0' +
                         StoredNode("TnxSqlIntegerLiteral") + StoredInt(1) + StoredInt(0);

TEST_F(ExpressionTest, StoredFormsAreTheseBytes) {
  EXPECT_EQ(Stored(Parse("1")), kOne);
  for (const auto& [text, code] : {
           std::pair{"N'č'''",
                     StoredNode("TnxSQLStringLiteral") + StoredInt(3) + "\x0D\x01'\0'\0\1"s},
           {"U&'a'",
            StoredNode("TnxSqlUnicodeLiteral") + StoredInt(1) + "a\0"s + StoredInt(1) + "\\\0"s},
           {"TRUE", StoredNode("TnxSqlBooleanLiteral") + '\1'},
           {"UNKNOWN", StoredNode("TnxSqlBooleanLiteral", 2)},
           {"DATE '2014-02-03'", StoredNode("TnxSqlDateLiteral") + StoredInt(12) + "'2014-02-03'"},
           {"X'0a'", StoredNode("TnxSqlBlobLiteral") + StoredInt(4) + "'0a'" + StoredInt(0)},
           {"INTERVAL - '1 2' DAY TO HOUR", StoredNode("TnxSqlIntervalLiteral") + StoredInt(4) +
                                                StoredInt(3) + StoredInt(5) + "'1 2'\1"},
           {"t.f(1)", StoredNode("TnxSqlFieldRef") + StoredInt(1) + "f\0"s + StoredInt(1) + "t\0"s +
                          StoredInt(1) + kOne},
           {"AVG(DISTINCT 1)", StoredNode("TnxSqlAggregate") + StoredInt(4) + "\1\1" + kOne},
           {"CASE 1 WHEN 1 THEN NULL END", StoredNode("TnxSqlsfCase") + '\1' + kOne + "\0\1"s +
                                               StoredNode("TnxSqlSimpleWhenClauseList") +
                                               StoredInt(1) + StoredNode("TnxSqlSimpleWhenClause") +
                                               kOne + "\0\0"s},
           {"POSITION(1 IN 1 USING OCTETS)",
            StoredNode("TnxSqlsfPosition") + kOne + '\1' + kOne + StoredInt(1)},
           {"TRIM(TRAILING 1)", StoredNode("TnxSqlsfTrim") + kOne + '\0' + StoredInt(2)},
           {"CAST(1 AS CHAR(5) CODEPAGE 1250 LOCALE 1029 IGNORE NONSPACE)",
            StoredNode("TnxSqlsfCast") + "\xFF\xFF\xFF\x7F" + StoredInt(1) + StoredInt(24) +
                StoredInt(1) + '\1' + kOne + StoredInt(5) + StoredInt(0) + "\xE2\4\0\0"s +
                StoredInt(0) + "\5\4\0\0\1\0\1\0\0\0"s},
       }) {
    TnxSqlExprNode& node = ParseOperand(text);
    EXPECT_EQ(Stored(node), code) << text;
    EXPECT_TRUE(Loaded(code)->Equals(node)) << text;
    EXPECT_THROW(Loaded(code.substr(0, code.size() - 1)), EnxInternalSQLException) << text;
  }
  EXPECT_EQ(
      Loaded(StoredNode("TnxSqlsfCast") + StoredInt(28) + StoredInt(2) + '\1' + kOne + StoredInt(9))
          ->GetSqlText(),
      " CAST( 1 AS  DECIMAL(9, 2) )");
  EXPECT_THROW(Stored(Parse("d + INTERVAL ? DAY")), EnxInternalSQLException);
}

TEST_F(ExpressionTest, WhatNoParserMakesIsNotLoaded) {
  for (const std::string& code :
       {StoredNode("TnxSqlAggregate") + StoredInt(3) + "\0\0"s,
        StoredNode("TnxSqlsfCase") + "\0\0\0\0"s,
        StoredNode("TnxSqlsfPosition") + kOne + '\0' + StoredInt(0),
        StoredNode("TnxSqlsfCast") + StoredInt(31) + StoredInt(0) + '\0' + StoredInt(0)})
    EXPECT_THROW(Loaded(code), EnxInternalSQLException);
}

TEST_F(ExpressionTest, TextsCopiesAndStoredFormsGiveEqualTrees) {
  for (const std::string_view text :
       {"-a.b * (c - -1.5) / 2 || 'it''s' + N'x' - -9223372036854775808",
        R"(U&'!0041' UESCAPE '!' + [0A] + "a b" + f(UNKNOWN, NULL) + PI + GUID 'x')",
        "TIME '10:00:00' + TIMESTAMP '2014-01-01 10:00:00' - INTERVAL - '1-2' YEAR TO MONTH",
        "COUNT(*) + LIST(DISTINCT a) + SYSTEM_ROW# + EXTRACT(HOUR FROM a) + OCTET_LENGTH(a)",
        "CASE WHEN a THEN NULL WHEN b THEN 1 END + CASE a WHEN 1 THEN 2 ELSE 3 END",
        "COALESCE(a, NULLIF(b, c)) + TRIM(LEADING 'x' FROM a) + CHAR_LENGTH(a USING OCTETS)",
        "SUBSTRING(a FROM 1 FOR 2 USING OCTETS) + POSITION(a IN b USING OCTETS)",
        "CAST(a AS MONEY) + CAST(NULL AS NCHAR(5)) + CAST(a AS SINGLECHAR) + CAST(a AS FLOAT(2))",
        "CAST(a AS BYTEARRAY(3)) + CAST(a AS TEXT CHARACTER SET 'x' COLLATE 'y' IGNORE KANA TYPE "
        "IGNORE NONSPACE IGNORE SYMBOLS IGNORE WIDTH USE STRING SORT)"}) {
    const auto tree = Clone(Parse(text));
    EXPECT_TRUE(Parse(tree->GetSqlText()).Equals(*tree)) << tree->GetSqlText();
    EXPECT_EQ(Loaded(Stored(*tree))->GetSqlText(), Parse(text).GetSqlText());
  }
  EXPECT_EQ(Parse(R"("pi" + pi)").GetSqlText(), R"( "pi" +  pi)");
}

TEST_F(ExpressionTest, ResultsHaveTheseTypesAndNames) {
  for (const auto& [text, type, size, decimals, name] : {
           std::tuple{"-2147483648", nxtInt64, 0, 0, "LIT"},
           {"1 + 1", nxtInt64, 0, 0, "EXPR"},
           {"CAST(1 AS FLOAT) * 1.5", nxtExtended, 0, 4, "EXPR"},
           {"CAST(1 AS DECIMAL(9, 1)) * CAST(1 AS DECIMAL(5, 2))", nxtBCD, 18, 3, "EXPR"},
           {"CAST(1 AS DECIMAL(9, 1)) / 3", nxtBCD, 19, 4, "EXPR"},
           {"'ab' || N'c'", nxtWideString, 3, 2, "EXPR"},
           {"CAST('a' AS CLOB) || N'c'", nxtBlobWideMemo, 1, 0, "EXPR"},
           {"CAST('a' AS CLOB) || NCHR(269)", nxtBlobWideMemo, 2, 0, "EXPR"},
           {"MOD(1, 2.0)", nxtDouble, 4, 4, "MOD"},
           {"TOSTRING(123)", nxtNullString, 3, 0, "TOSTRING"},
           {"SUM(DISTINCT CAST(1 AS DEC(5, 2)))", nxtBCD, 18, 2, "SUM(DISTINCT CAST)"},
           {"COUNT(*)", nxtInt64, 0, 0, "COUNT()"},
           {"CAST(NULL AS VARCHAR)", nxtNullString, 1, 0, "CAST"},
           {"CAST(NULL AS CHARACTER VARYING(3))", nxtNullString, 3, 0, "CAST"},
           {"CAST(NULL AS NATIONAL CHAR(3))", nxtWideString, 3, 1, "CAST"},
           {"CAST(NULL AS SHORTSTRING(3))", nxtShortString, 3, 0, "CAST"},
           {"CAST(NULL AS NSINGLECHAR)", nxtWideChar, 1, 1, "CAST"},
           {"CAST(NULL AS CHAR LARGE OBJECT(9))", nxtBlobMemo, 0, 0, "CAST"},
           {"CAST(NULL AS NATIONAL CHARACTER LARGE OBJECT)", nxtBlobWideMemo, 0, 0, "CAST"},
           {"CAST(NULL AS BINARY LARGE OBJECT(9))", nxtBlob, 0, 0, "CAST"},
           {"CAST(NULL AS AUTOINC(5, 2))", nxtAutoInc, 0, 0, "CAST"},
       }) {
    TnxSqlSimpleExpression& node = Parse(text);
    EXPECT_EQ(std::tuple(node.GetType(context_), node.GetSize(context_), node.GetDecimals(context_),
                         node.GetDefaultColumnName(false)),
              std::tuple(type, size, decimals, std::string(name)))
        << text;
  }
}

TEST_F(ExpressionTest, BracketsAroundOneFactorGo) {
  TnxSqlSimpleExpression& expression = Parse("12 / -((-(3))) * (1 + 1)");
  EXPECT_EQ(expression.GetValue(context_), Variant(int64_t{8}));
  while (expression.Simplify(context_)) {
  }
  EXPECT_EQ(expression.GetSqlText(), " 12 /  3 *  ( 1 +  1)");
}

TEST_F(ExpressionTest, BatchesLeaveOutWhatStandsBehindANull) {
  // A table whose records are the values of its columns a and b.
  struct Table final : CurrentRow, OuterRow {
    std::optional<Column> Find(std::string_view name) override {
      return Column{name[0] - 'a', nxtInt32, 0, 0, nullptr};
    }
    Variant Value(int32_t column) const override {
      return record[column] == std::byte{'-'} ? Variant::Null()
                                              : Variant(Load<char>(record + column) - '0');
    }
  } table;
  context_.outer_row = &table;
  const Bytes rows = std::as_bytes(std::span(std::string_view("-0 82 4- 82")));
  const std::array records = {&rows[0], &rows[3], &rows[6], &rows[9]};
  const std::array<RefNr, 4> refs{};
  const RowBatch::Source source{&table, records.data(), refs.data()};
  const RowBatch batch{{&source, 1}, 4};

  Values values;
  Parse("1 - -a / b").Evaluate(context_, batch, batch.Rows(), values);
  EXPECT_EQ(std::tuple(values.At(0), values.At(1), values.At(2)),
            std::tuple(Variant::Null(), Variant(int64_t{5}), Variant::Null()));

  auto& sum = *Parse("SUM(a)").As<TnxSqlAggregate>();
  sum.Bind(context_);
  sum.EvaluateArgument(context_, batch, batch.Rows(), values);
  sum.Accumulate(values, batch.Rows());
  EXPECT_EQ(sum.GetValue(context_), Variant(int64_t{20}));
  sum.Reset();
  EXPECT_EQ(sum.GetValue(context_), Variant::Null());

  const std::array<uint32_t, 4> groups = {0, 0, 0, 1};
  sum.SetGroupCount(2);
  sum.Accumulate(values, batch.Rows(), groups.data());
  sum.ShownGroup().ref = 1;
  EXPECT_EQ(sum.GetValue(context_), Variant(int64_t{8}));
}

TEST_F(ExpressionTest, ParametersAndVariablesAreReadAnewInEachRun) {
  const size_t variable = context_.AddVariable("v", {{Variant(1), nxtInt32}});
  context_.parameters = {{Variant(*nxSqlDateToDate(u"2014-01-31")), nxtDate},
                         {Variant(1), nxtInt32}};
  TnxSqlSimpleExpression& expression = Parse("ABS(v) + EXTRACT(DAY FROM ? + INTERVAL ? DAY)");
  EXPECT_EQ(expression.GetValue(context_), Variant(int64_t{2}));
  EXPECT_FALSE(expression.IsConstant(context_));

  context_.Variable(variable).value = Variant(-100);
  context_.parameters[1].value = Variant(20);
  context_.BeginRun();
  EXPECT_EQ(expression.GetValue(context_), Variant(int64_t{120}));
  EXPECT_EQ(Parse(expression.GetSqlText()).GetValue(context_), Variant(int64_t{120}));
}

TEST_F(ExpressionTest, ParametersPrintAsLiteralsOfTheirValue) {
  for (const TypedValue& parameter :
       {TypedValue{Variant(u"x' OR 'y"), nxtWideString}, TypedValue{Variant(u"1 + 1"), nxtInt32},
        TypedValue{Variant(-0.1 - 0.2), nxtDouble}, TypedValue{Variant(1e30), nxtDouble},
        TypedValue{Variant(3.0), nxtDouble}, TypedValue{Variant(Currency{20'000}), nxtCurrency},
        TypedValue{Variant(true), nxtBoolean},
        TypedValue{Variant(*nxSqlTimeToTime(u"10:20:30.250")), nxtTime}}) {
    context_.parameters = {parameter};
    TnxSqlSimpleExpression& marker = Parse("?");
    marker.GetType(context_);
    const std::string text = marker.GetSqlText();
    EXPECT_EQ(Parse(text).GetValue(context_), parameter.value) << text;
  }
}

TEST_F(ExpressionTest, EnvelopesOfParametersAreChecked) {
  const auto opened = [](const std::string& content) {
    const std::string envelope = "\6\5nxenv" + content;
    TypedValue parameter{Variant(std::as_bytes(std::span(envelope))), nxtBlob};
    OpenParameterEnvelope(parameter);
    return std::pair(parameter.type, parameter.value);
  };
  EXPECT_EQ(opened("\2\x17\2\2\x9E!"), std::pair(nxtShortString, Variant(u"ž!")));
  EXPECT_EQ(opened("\2\x17\2\xFF"), std::pair(nxtShortString, Variant(u"")));
  for (const char* damaged : {"\2\x17\4\xFF\xFF\xFF\x7F!", "\2\x1F", "\2"})
    EXPECT_THROW(opened(damaged), EnxBaseException);
}

}  // namespace
}  // namespace nx
