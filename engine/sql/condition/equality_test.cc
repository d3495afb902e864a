// SQL has many ways to ask whether two values are equal. Each has to say what "=" says of the pair
// alone, with and without indices, for values that are nearly the same.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

struct Family {
  std::vector<std::string_view> types;  // any two can be compared
  std::vector<std::string_view> values;
  bool tolerant = false;  // "=" takes close values for equal, which nothing that orders them can
};

const std::vector<Family> kFamilies = {
    {{"VARCHAR(4)", "CHAR(4)", "NVARCHAR(4) LOCALE 1029 IGNORE NONSPACE",
      "CHAR(4) LOCALE 1029 IGNORE NONSPACE"},
     {"''", "' '", "'byt'", "'byt '", "'být'", "'Byt'", "' byt'", "'ch'", "'d'"}},
    {{"NVARCHAR(4) LOCALE 1029", "NCHAR(4)"}, {"'é'", R"(U&'e\0301')", "'e'", "'é '"}},
    {{"BIGINT", "DWORD", "MONEY", "DECIMAL(16, 2)"},
     {"0", "1", "CAST(1.01 AS MONEY)", "CAST(1.0001 AS MONEY)", "4294967295"}},
    {{"DOUBLE PRECISION", "FLOAT", "INT"}, {"0", "-0.0", "0.3", "0.1 + 0.2", "16777217"}, true},
    {{"TIMESTAMP"},
     {"TIMESTAMP '1899-12-29 06:00:00'", "TIMESTAMP '1899-12-30 06:00:00'",
      "TIMESTAMP '2024-03-05 10:20:30.001'", "TIMESTAMP '2024-03-05 10:20:30.002'"}},
};

class EqualityTest : public SqlTest {
 protected:
  // Has each value twice, and a NULL.
  void Fill(std::string_view table, std::string_view type, const Family& family) {
    Sql(fmt::format("DROP TABLE IF EXISTS {0}; CREATE TABLE {0} (k AUTOINC, x {1})", table, type));
    Sql(fmt::format("INSERT INTO {} (x) VALUES ({}), ({}), (NULL)", table,
                    fmt::join(family.values, "), ("), fmt::join(family.values, "), (")));
  }

  // No plan looks into a CASE.
  std::string Pairs(std::string_view condition, bool planned = true, std::string_view before = {}) {
    return Sql(fmt::format("{}SELECT a.k AS i, b.k AS j FROM a, b WHERE {}{}{} ORDER BY i, j",
                           before, planned ? "" : "CASE WHEN ", condition,
                           planned ? "" : " THEN TRUE END"));
  }

  void CheckPairs() {
    const std::string equal = Pairs("a.x = b.x", false);
    for (const char* way :
         {"a.x = b.x", "b.x = a.x", "NOT a.x <> b.x", "a.x IN (b.x)",
          "b.x IN (NULLIF(a.x, a.x), a.x)", "a.x IN (SELECT x FROM b c WHERE c.k = b.k)",
          "b.x = ANY (SELECT x FROM a c WHERE c.k = a.k)"})
      EXPECT_EQ(Pairs(way), equal) << way;
    EXPECT_EQ(Pairs("a.x = b.x", true, R"(SET "$SQL$NO_HASH_JOIN" = 1; )"), equal);

    const std::string found = Sql("SELECT DISTINCT a.k FROM a, b WHERE (a.x = b.x) IS TRUE");
    for (const char* way : {"x IN (SELECT x FROM b)", "x IN (SELECT DISTINCT x FROM b)",
                            "x IS NOT NULL AND x MATCH (SELECT x FROM b)",
                            "EXISTS (SELECT * FROM b WHERE b.x = a.x)"})
      EXPECT_EQ(Sql(fmt::format("SELECT k FROM a WHERE {} ORDER BY k", way)), found) << way;
  }

  // What is said of one column mustn't be taken for true of an equal one that compares otherwise.
  void CheckThirdValues(const Family& family) {
    for (const std::string_view value : family.values) {
      for (const char* operation : {"=", "<"}) {
        const std::string test = fmt::format("b.x {} {}", operation, value);
        EXPECT_EQ(Pairs("a.x = b.x AND " + test), Pairs("(a.x = b.x) IS TRUE AND " + test)) << test;
      }
    }
  }

  void CheckGivenValues(const Family& family) {
    const auto rows = [&](std::string_view condition, std::string_view value) {
      return Sql(fmt::format("SELECT k FROM a WHERE {} ORDER BY k",
                             fmt::format(fmt::runtime(condition), value)));
    };
    for (const std::string_view value : family.values) {
      const std::string equal = rows("(x = {}) IS TRUE", value);
      for (const char* way : {"x = {}", "x IN ({0}, NULL, {0})", "{} IN (x)"})
        EXPECT_EQ(rows(way, value), equal) << way << " with " << value;
      if (family.tolerant) continue;
      EXPECT_EQ(rows("x BETWEEN {0} AND {0}", value), equal) << value;
      if (!value.starts_with('\'')) continue;
      const Variant text(ToUtf16(value.substr(1, value.size() - 2)));
      for (const char* way : {"x = ?", "x IN (?)"})
        EXPECT_EQ(Sql(fmt::format("SELECT k FROM a WHERE {} ORDER BY k", way), {text}), equal)
            << way << " with " << value;
    }
  }

  void CheckClasses() {
    const auto count = [&](std::string_view query) {
      return Sql(fmt::format("SELECT COUNT(*) FROM ({}) q WHERE x IS NOT NULL", query));
    };
    const std::string firsts =
        "SELECT x FROM a WHERE k = (SELECT MIN(c.k) FROM a c WHERE (c.x = a.x) IS TRUE)";
    const std::string classes = count(firsts);
    for (const char* way : {"SELECT DISTINCT x FROM a", "SELECT x FROM a GROUP BY x",
                            "SELECT x FROM a UNION SELECT x FROM a"})
      EXPECT_EQ(count(way), classes) << way;
    EXPECT_EQ(Sql("SELECT COUNT(DISTINCT x) FROM a"), classes);
    EXPECT_EQ(count("SELECT x FROM a EXCEPT " + firsts), "0");
  }
};

TEST_F(EqualityTest, AllWaysAgreeOnTwoColumns) {
  for (const Family& family : kFamilies) {
    for (size_t i = 0; i < family.types.size(); ++i) {
      for (size_t j = i; j < family.types.size(); ++j) {
        SCOPED_TRACE(fmt::format("{} and {}", family.types[i], family.types[j]));
        Fill("a", family.types[i], family);
        Fill("b", family.types[j], family);
        CheckPairs();
        CheckThirdValues(family);
        Sql("CREATE INDEX of_a ON a (x); CREATE INDEX of_b ON b (x)");
        CheckPairs();
      }
    }
  }
}

TEST_F(EqualityTest, AllWaysAgreeOnOneColumn) {
  for (const Family& family : kFamilies) {
    for (const std::string_view type : family.types) {
      Fill("a", type, family);
      for (const bool indexed : {false, true}) {
        SCOPED_TRACE(fmt::format("{}{}", type, indexed ? " with an index" : ""));
        if (indexed) Sql("CREATE INDEX of_a ON a (x)");
        CheckGivenValues(family);
        if (!family.tolerant) CheckClasses();
      }
    }
  }
}

}  // namespace
}  // namespace nx
