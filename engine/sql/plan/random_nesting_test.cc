// Queries nested at random give the same rows as SQLite. NX_NESTING_ROUNDS makes it run longer, and
// NX_NESTING_SEED begins with another round.

#include <fmt/ranges.h>
#include <sqlite3.h>

#include <algorithm>
#include <memory>
#include <random>

#include "engine/sql/host/sql_testing.h"

namespace nx {
namespace {

using Texts = std::vector<std::string>;
// The tables that a condition may name.
using Scope = Texts;

// A column that all three tables have. The type goes only to the engine; SQLite gets columns
// without one.
struct Column {
  std::string name;
  std::string type;
  char family;  // columns of one can be compared
};

// Their values are such that both sides compare them alike.
const std::vector<Column>& Columns() {
  // The id must stay first, since Row writes it itself and draws values for the columns behind it.
  static const std::vector<Column> kColumns = {
      {"id", "INT", 'n'}, {"k", "INT", 'n'},        {"a", "INT", 'n'},
      {"b", "BYTE", 'n'}, {"v", "VARCHAR(4)", 't'}, {"l", "VARCHAR(4) LOCALE 1029", 't'},
      {"d", "DATE", 'd'},
  };
  return kColumns;
}

// Where the languages differ, a text has both forms: "SELECT {TOP 3|} id FROM t{| LIMIT 3}".
std::string FormFor(bool peer, std::string_view text) {
  // Copies the characters whose braces all stand in the form that is asked for. "SELECT {TOP 3|}
  // id{| LIMIT 3}" gives "SELECT TOP 3 id" for the engine and "SELECT  id LIMIT 3" for SQLite.
  // Braces must be balanced, and neither they nor the bar may occur in a literal.
  std::string form;
  std::vector<bool> taken = {true};  // one for each open brace, and whether its present form counts
  for (const char c : text) {
    if (c == '{') {
      // The first half is the engine's. Within a half that is dropped, nothing counts, so forms
      // can be nested, as when a subquery with ALL contains a TOP.
      taken.push_back(taken.back() && !peer);
    } else if (c == '|') {
      // Looks at the enclosing brace again, as the entry on top has been decided for the first
      // half.
      taken.back() = taken[taken.size() - 2] && peer;
    } else if (c == '}') {
      taken.pop_back();
    } else if (taken.back()) {
      form += c;
    }
  }
  return form;
}

class Generator {
 public:
  // All choices come from this one generator, so in the same build a seed repeats its tables and
  // queries.
  explicit Generator(uint32_t seed) : random_(seed) {}

  std::string Row(size_t id) {
    Texts values = {std::to_string(id)};
    for (const Column& column : std::span(Columns()).subspan(1))
      values.push_back(OneIn(9) ? "NULL" : Literal(column));
    return fmt::format("({})", fmt::join(values, ", "));
  }

  std::string Index(size_t table) {
    // Shuffling a copy gives two different columns for the index.
    std::vector<Column> columns = Columns();
    std::ranges::shuffle(columns, random_);
    return fmt::format("CREATE INDEX x{} ON t{} ({}{}, {})", names_++, table, columns[0].name,
                       Any({"", " DESC", " NO NULLS"}), columns[1].name);
  }

  // A query with all columns, for a view or a derived table.
  std::string Source(size_t depth) {
    // The kinds 3 to 5 all fall through to the plain join at the end, which is thus drawn half of
    // the time.
    const size_t kind = Below(6);
    const Scope scope = {NewName()};
    const std::string from = " FROM " + Table(depth + 1, scope[0]) + Where({}, scope, depth + 1);
    if (kind == 0) {
      // Grouped by a, each other column is reduced to its maximum. So the result doesn't depend on
      // which row of a group an engine would take.
      Texts columns;
      for (const Column& column : Columns())
        columns.push_back(
            fmt::format(fmt::runtime(column.name == "a" ? "{0}" : "MAX({0}) AS {0}"), column.name));
      return fmt::format("SELECT {}{} GROUP BY a", fmt::join(columns, ", "), from);
    }
    if (kind == 1) {
      // Only rows that are equal may change places.
      Texts order;
      for (const Column& column : Columns()) order.push_back(column.name + " NULLS FIRST");
      std::ranges::shuffle(order, random_);
      // The doubled braces are for fmt, which leaves single ones for FormFor. Both forms use the
      // same number of rows.
      return fmt::format("SELECT {{TOP {0}|}} {1}{2} ORDER BY {3}{{| LIMIT {0}}}", 1 + Below(40),
                         Selection(scope), from, fmt::join(order, ", "));
    }
    if (kind == 2) {
      // Both sides select the same seven columns in the same order, as a set operation needs.
      return fmt::format("SELECT DISTINCT {}{} {} SELECT {} FROM t1 x", Selection(scope), from,
                         Any({"UNION", "UNION ALL", "EXCEPT", "INTERSECT"}), Selection({"x"}));
    }
    Scope joined;
    Texts links;
    const std::string tables = From(joined, links, 1 + Below(2), depth + 1);
    return fmt::format("SELECT {} FROM {}{}", Selection(joined), tables,
                       Where(links, joined, depth + 1));
  }

  std::string Query() {
    Scope scope;
    Texts links;
    const std::string from = From(scope, links, 1 + Below(3), 0);
    const std::string rest = from + Where(links, scope, 0);
    // For a scope of n1 and n2, this gives "n1.id, n2.id".
    const std::string ids = fmt::format("{}.id", fmt::join(scope, ".id, "));
    const std::string name = Name(scope);
    switch (Below(4)) {
      case 0: {
        Texts columns;
        Texts order;
        // The bound is drawn anew in each round, and is at most 2. So there are one to three
        // columns.
        for (size_t number = 0; number <= Below(3); ++number) {
          columns.push_back(fmt::format("{} AS c{}", Name(scope), number));
          // Every selected column is a sort key, so rows that tie at the limit of 9 are equal.
          // Where NULLs stand is written out, so that it doesn't depend on the defaults of the two
          // engines.
          order.push_back(
              fmt::format("c{} {}", number, Any({"NULLS FIRST", "DESC NULLS LAST", "NULLS LAST"})));
        }
        return fmt::format("SELECT {}{{TOP 9|}} {} FROM {} ORDER BY {}{{| LIMIT 9}}",
                           Any({"", "", "DISTINCT "}), fmt::join(columns, ", "), rest,
                           fmt::join(order, ", "));
      }
      case 1:
        return fmt::format("SELECT {0}, COUNT(*), MAX({1}) FROM {2} GROUP BY {0}", name,
                           Name(scope), rest);
      case 2:
        // Without an order, each engine may take other rows for the limit of 7. Only their number
        // is compared.
        return fmt::format("SELECT COUNT(*) FROM (SELECT {{TOP 7|}} {}.id FROM {}{{| LIMIT 7}}) q",
                           scope[0], rest);
      default:
        return fmt::format("SELECT {} FROM {}", ids, rest);
    }
  }

 private:
  // The count must not be zero.
  size_t Below(size_t count) { return random_() % count; }
  bool OneIn(size_t count) { return Below(count) == 0; }
  std::string Any(const Texts& choices) { return choices[Below(choices.size())]; }
  std::string NewName() { return fmt::format("n{}", names_++); }

  const Column& AnyColumn(char family = 0) {
    // Draws until the family fits. This ends because each family has at least one column.
    for (;;) {
      const Column& column = Columns()[Below(Columns().size())];
      if (family == 0 || column.family == family) return column;
    }
  }
  std::string Name(const Scope& scope, char family = 0) {
    return Any(scope) + "." + AnyColumn(family).name;
  }
  std::string Literal(const Column& column) {
    // Just six texts, from 'a' to 'bd', so that equal values are frequent.
    if (column.family == 't') return fmt::format("'{}{}'", Any({"a", "b"}), Any({"", "c", "d"}));
    // The days run from 10 to 29. They always have two digits, so SQLite, which compares them as
    // texts, gets the order of the dates.
    if (column.family == 'd') return fmt::format("{{DATE|}}'2001-01-{}'", 10 + Below(20));
    // Drawing the bound first makes small numbers more frequent. For a they go from 0 to 8, for
    // the others from 0 to 249, which a BYTE can hold.
    return std::to_string(Below(Below(column.name == "a" ? 9 : 250) + 1));
  }
  // Equality is listed twice, and comes up in a third of the cases.
  std::string Operator() { return Any({"=", "=", "<", "<=", ">", "<>"}); }

  std::string Selection(const Scope& scope) {
    Texts columns;
    // Each column may come from another table, but keeps its plain name. So the result can be used
    // wherever a table is.
    for (const Column& column : Columns())
      columns.push_back(fmt::format("{}.{} AS {}", Any(scope), column.name, column.name));
    return fmt::format("{}", fmt::join(columns, ", "));
  }

  // w0 and w1 are views.
  std::string Table(size_t depth, const std::string& name) {
    // Only the two outermost levels contain derived tables, which ends the recursion.
    if (depth < 2 && OneIn(6)) return fmt::format("({}) {}", Source(depth + 1), name);
    // The view w0 is made by Source(9), which asks for its tables with a depth of 10. There w0
    // gives way to t0, or the view would name itself.
    return fmt::format("{} {}", Any({"t0", "t1", "t2", depth < 9 ? "w0" : "t0", "w1"}), name);
  }

  // Each link has an equality between the two tables, which keeps the joins from giving every
  // combination.
  std::string Link(const std::string& table, const Scope& others) {
    const std::string link =
        Any({"{0}.id = {1}.k", "{0}.k = {1}.id", "{0}.id = {1}.k + 1",
             "{0}.v = {1}.l AND {0}.a = {1}.a", "{0}.d = {1}.d AND {0}.a = 1"});
    return fmt::format(fmt::runtime(link), table, Any(others));
  }

  // With commas, the links belong into the WHERE.
  std::string From(Scope& scope, Texts& links, size_t count, size_t depth) {
    const bool commas = OneIn(2);
    std::string from;
    for (; count > 0; --count) {
      const std::string name = NewName();
      std::string table = Table(depth, name);
      Scope added = {name};
      // Two joins that have no name can't be joined.
      if (!commas && scope.size() < 2 && OneIn(3)) {
        added.push_back(NewName());
        table = fmt::format("({} {} JOIN {} ON {})", table, Any({"", "", "LEFT"}),
                            Table(depth, added[1]), Link(added[1], {name}));
      }
      // The first table has nothing before it to be linked with.
      if (scope.empty()) {
        from = table;
      } else if (commas) {
        from += ", " + table;
        links.push_back(Link(name, scope));
      } else {
        from += fmt::format(" {} JOIN {} ON {}", Any({"", "LEFT", "LEFT", "FULL"}), table,
                            Link(name, scope));
      }
      // The new names are added only now, so that the link above can name just the tables before
      // them.
      scope.insert(scope.end(), added.begin(), added.end());
    }
    return from;
  }

  // The factors begin with the links of a join with commas, and up to two more are drawn. One in
  // four of these is a pair with OR, whose brackets keep it together among the ANDs.
  std::string Where(Texts factors, const Scope& scope, size_t depth) {
    for (size_t more = Below(3); more > 0; --more) {
      factors.push_back(OneIn(4)
                            ? fmt::format("({} OR {})", Factor(scope, depth), Factor(scope, depth))
                            : Factor(scope, depth));
    }
    std::ranges::shuffle(factors, random_);
    return factors.empty() ? "" : fmt::format(" WHERE {}", fmt::join(factors, " AND "));
  }

  std::string Factor(const Scope& scope, size_t depth) {
    const Column& column = AnyColumn();
    const std::string name = Any(scope) + "." + column.name;
    // Below the third level there are no more subqueries, or the recursion might not end.
    if (depth < 3 && OneIn(2)) return Subquery(name, column, scope, depth);
    switch (Below(4)) {
      case 0:
        return name + Any({" IS NULL", " IS NOT NULL"});
      case 1:
        return fmt::format("{} IN ({}, {})", name, Literal(column), Literal(column));
      case 2:
        // The other column is of the same family, so that the two can be compared.
        return fmt::format("{} {} {}", name, Operator(), Name(scope, column.family));
      default:
        return fmt::format("{} {} {}", name, Operator(), Literal(column));
    }
  }

  // IN ignores NULLs here. And a NULL before IN and ALL gives no row, even if the query has none.
  std::string Subquery(const std::string& name, const Column& column, const Scope& outer,
                       size_t depth) {
    Scope scope;
    Texts links;
    const std::string from = From(scope, links, 1 + Below(2), depth + 1);
    // The link names a table of the outer query, so every subquery is correlated.
    links.push_back(Link(scope.back(), outer));
    const std::string rest = fmt::format("FROM {}{}", from, Where(links, scope, depth + 1));
    const std::string inner = Name(scope, column.family);
    switch (Below(5)) {
      case 0:
        // The aggregate without GROUP BY gives exactly one row, with NULL if nothing was found.
        return fmt::format("{} {} (SELECT MAX({}) {})", name, Operator(), inner, rest);
      case 1:
        return fmt::format("{0} IS NOT NULL AND {0} {1}IN (SELECT {2} {3} AND {2} IS NOT NULL)",
                           name, Any({"", "NOT "}), inner, rest);
      case 2:
        // SQLite has no ALL, so its form looks for a row that does not fulfil the comparison. IS
        // NOT TRUE also catches NULL: 5 < ALL over 7 and NULL isn't true, and the second form
        // finds the row with NULL and rejects 5 as well.
        return fmt::format(
            "{{{0} {1} ALL (SELECT {2} {3})|{0} IS NOT NULL AND NOT EXISTS (SELECT 1 {3} AND ({0} "
            "{1} "
            "{2}) IS NOT TRUE)}}",
            name, Operator(), inner, rest);
      default:
        return fmt::format("{}EXISTS (SELECT * {})", Any({"", "NOT "}), rest);
    }
  }

  std::mt19937 random_;
  // Shared by tables and indices and never set back, so no inner name hides an outer one.
  size_t names_ = 0;
};

class RandomNesting : public SqlTest {
 protected:
  // Opens a new, empty database in memory. The test calls this again for each round, and the reset
  // closes the one before.
  void SetUp() override {
    sqlite3* peer = nullptr;
    ASSERT_EQ(sqlite3_open(":memory:", &peer), SQLITE_OK);
    peer_.reset(peer);
  }

  // Nothing if the peer takes too long.
  std::optional<TextRows> PeerRows(const std::string& text) {
    int steps = 0;
    // Called about every 10,000 instructions of SQLite's virtual machine. The 301st call stops the
    // query, after some three million.
    const auto count = [](void* done) { return ++*static_cast<int*>(done) > 300 ? 1 : 0; };
    sqlite3_progress_handler(peer_.get(), 10'000, count, &steps);
    const auto add = [](void* rows, int columns, char** values, char** /*names*/) {
      Texts row;
      for (const char* value : std::span(values, static_cast<size_t>(columns)))
        row.push_back(value ? value : "-");
      static_cast<TextRows*>(rows)->push_back(fmt::format("{}", fmt::join(row, ",")));
      // Any other value would make SQLite abort the query.
      return 0;
    };
    TextRows rows;
    const int result = sqlite3_exec(peer_.get(), text.c_str(), add, &rows, nullptr);
    if (result == SQLITE_INTERRUPT) return std::nullopt;
    EXPECT_EQ(result, SQLITE_OK) << sqlite3_errmsg(peer_.get()) << "\n" << text;
    // Without an ORDER BY the rows may come in any order, so both sides are sorted before they are
    // compared. This also means that the test doesn't check the order itself.
    std::ranges::sort(rows);
    return rows;
  }

  void RunOnBoth(const std::string& text) {
    Sql(FormFor(/*peer=*/false, text));
    PeerRows(FormFor(/*peer=*/true, text));
  }

  void MakeTables(Generator& generator) {
    for (size_t table = 0; table < 3; ++table) {
      Texts columns;
      for (const Column& column : Columns())
        columns.push_back(fmt::format("{} {{{}|}}", column.name, column.type));
      RunOnBoth(fmt::format("CREATE TABLE t{} ({})", table, fmt::join(columns, ", ")));
      Texts rows;
      // The tables get 60, 240 and 540 rows.
      for (size_t id = 0; id < 60 * (table + 1) * (table + 1); ++id)
        rows.push_back(generator.Row(id));
      RunOnBoth(fmt::format("INSERT INTO t{} VALUES {}", table, fmt::join(rows, ", ")));
      // The random indices are for the engine alone, whose choice among them is tested. SQLite
      // gets fixed ones on the columns that most links use.
      for (int index = 0; index < 3; ++index) Sql(generator.Index(table));
      PeerRows(
          fmt::format("CREATE INDEX id{0} ON t{0} (id); CREATE INDEX k{0} ON t{0} (k)", table));
    }
    // Must be made before w0, whose text may name it.
    RunOnBoth("CREATE VIEW w1 AS SELECT * FROM t2 WHERE a > 0");
    RunOnBoth("CREATE VIEW w0 AS " + generator.Source(9));
  }

 private:
  struct Close {
    void operator()(sqlite3* peer) const { sqlite3_close(peer); }
  };
  std::unique_ptr<sqlite3, Close> peer_;
};

TEST_F(RandomNesting, GivesTheRowsOfThePeer) {
  const uint32_t first = TestSetting("NX_NESTING_SEED", 1);
  for (uint32_t seed = first; seed < first + TestSetting("NX_NESTING_ROUNDS", 1); ++seed) {
    // SQLite starts with an empty database, while the engine's tables of the last round have to be
    // dropped.
    SetUp();
    Sql("DROP VIEW IF EXISTS w0; DROP VIEW IF EXISTS w1; DROP TABLE IF EXISTS t0; "
        "DROP TABLE IF EXISTS t1; DROP TABLE IF EXISTS t2");
    Generator generator(seed);
    MakeTables(generator);
    for (int i = 0; i < 100; ++i) {
      const std::string text = generator.Query();
      const std::optional<TextRows> expected = PeerRows(FormFor(/*peer=*/true, text));
      // Skips only the comparison. The generator has already moved on, so the queries that follow
      // stay the same.
      if (!expected) continue;
      TextRows rows;
      // No query may fail in the engine. If one does, its rows stay empty, and the message is
      // reported.
      EXPECT_EQ(MessageOf([&] { rows = Rows(FormFor(/*peer=*/false, text)); }), "");
      std::ranges::sort(rows);
      // Stops at the first difference. With the round as NX_NESTING_SEED, the test begins right
      // there.
      ASSERT_EQ(rows, *expected) << "round " << seed << "\n" << FormFor(/*peer=*/false, text);
    }
  }
}

}  // namespace
}  // namespace nx
