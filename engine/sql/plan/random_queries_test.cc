// However a query finds its rows, they are the same. NX_QUERY_ROUNDS makes it run longer, and
// NX_QUERY_SEED begins with another round.

#include <fmt/ranges.h>
#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <memory>
#include <random>

#include "engine/sql/host/sql_testing.h"
#include "engine/sql/value/arithmetic.h"

namespace nx {
namespace {

using Texts = std::vector<std::string>;

// One column that the test tables get. MakeTables copies name and type into CREATE TABLE as they
// stand, and the generator draws SQL literals from the two lists, so every entry must be valid
// SQL.
struct Column {
  std::string name;
  std::string type;
  // 'n' is for numbers, 't' for texts, 'd' for dates and 'b' for BOOLEAN.
  char family;    // columns of one can be compared
  Texts values;   // that rows have
  Texts strange;  // further ones that conditions have
};

// The first three are those on whose rules the peer agrees.
constexpr size_t kPlainColumns = 3;
// The order matters. Plain queries take the first kPlainColumns, Correlated prefers entries 0 and
// 1, and Index can leave out the last five, which are just those that are not numbers. A new
// column must keep these groups together.
const std::vector<Column>& Columns() {
  static const Texts kIntegers = {"0", "1", "2", "3", "4", "7"};
  // Many of these differ only in case, an accent, a trailing space or a soft hyphen, so that
  // comparing, sorting and grouping meet near-equal texts. None is longer than the four characters
  // of the columns.
  static const Texts kWords = {"'a'",  "'A'", "'a '", "'ab'", "'aB'", "'á'",   "'c'",
                               "'ch'", "'č'", "'d'",  "'h'",  "''",   "'a-b'", "'a\u00ADb'"};
  static const Texts kOtherWords = {"'abcdefg'", "'ж'", "'c  '", "'b'"};
  // The strange values lie beside what a column can hold: 256 and -1 for a BYTE, 1.55 for a
  // DECIMAL with one decimal place, 2.5 for an INT. A condition with them must still be decided
  // alike with and without an index.
  static const std::vector<Column> kColumns = {
      {"a", "INT", 'n', kIntegers, {"-1", "2.5", "5000000000"}},
      {"b", "INT", 'n', kIntegers, {"5", "1.5"}},
      {"c", "BYTE", 'n', {"0", "1", "2", "255"}, {"-1", "300", "256", "0.5"}},
      {"m",
       "DECIMAL(6, 1)",
       'n',
       {"0", "1", "1.5", "2.5", "-0.1"},
       {"1.55", "1.45", "1E20", "2E0"}},
      {"f",
       "DOUBLE PRECISION",
       'n',
       {"0", "1", "2.5", "1.00000000001E0"},
       {"0.99999999999E0", "1E0"}},
      {"s", "VARCHAR(4) LOCALE 1029", 't', kWords, kOtherWords},
      {"p", "CHAR(4) LOCALE 1029", 't', kWords, kOtherWords},
      {"w", "NVARCHAR(4) LOCALE 1029", 't', kWords, kOtherWords},
      {"d",
       "DATE",
       'd',
       {"DATE'2001-02-03'", "DATE'2001-02-04'", "DATE'1850-01-01'"},
       {"DATE'1999-01-01'"}},
      {"o", "BOOLEAN", 'b', {"TRUE", "FALSE"}, {"TRUE"}},
  };
  return kColumns;
}

// Texts of statements in which "@" stands for the first letter of the tables' names, and literals
// stand between two marks.
constexpr char kLiteral = '\x01';
constexpr char kLiteralEnd = '\x02';
// All choices come from random_, so the same seed and the same calls in the same order repeat a
// round. One more draw in some method changes all that is drawn after it. Rows and Index make the
// tables, Query makes the statements that read them.
class Generator {
 public:
  // In large tables many values are found only once. Queries read at most two of these tables in
  // one FROM, since the plain loop tests each combination of their rows.
  Generator(uint32_t seed, bool large) : random_(seed), large_(large) {}

  // Gives one INSERT for the whole table. Ids count up from 0 without gaps or duplicates, and
  // Chain and the views rely on an id finding one row at most.
  std::string Rows(int table) {
    Texts rows;
    const size_t count = large_ ? Any({200, 500, 1200}) : Any({0, 3, 6, 9, 12, 14, 40});
    for (size_t id = 0; id < count; ++id) {
      // These two are for the columns id and unused, which MakeTables declares ahead of the
      // others. The values after them follow the order of Columns().
      Texts values = {std::to_string(id), "''"};
      for (const Column& column : Columns()) values.push_back(OneIn(5) ? "NULL" : Value(column));
      rows.push_back(fmt::format("({})", fmt::join(values, ", ")));
    }
    // A table without rows gets no statement at all, because VALUES needs at least one row.
    return rows.empty() ? ""
                        : fmt::format("INSERT INTO @{} VALUES {};", table, fmt::join(rows, ", "));
  }

  // Gives an index on one to three different columns, each with its own direction and treatment of
  // NULL.
  std::string Index(int table, int number) {
    Texts segments;
    std::vector<Column> columns = Columns();
    // The front offset keeps a, or a and b, in their places: with 2 the index begins with a, b and
    // a third may follow. Holding back the last five in half of the cases leaves a number index,
    // since the cut to at most three columns never reaches them.
    std::shuffle(columns.begin() + Any<int>({0, 0, 0, 1, 2}), columns.end() - (OneIn(2) ? 5 : 0),
                 random_);
    columns.resize(1 + Below(3));
    for (const Column& column : columns) {
      segments.push_back(column.name);
      // A text column may be indexed by other rules than it is declared with, so a condition by
      // the column's own rules can meet an index that doesn't suit it.
      if (column.family == 't')
        segments.back() += Any<std::string>({"", "", " IGNORE CASE", " LOCALE 1033"});
      segments.back() += Any<std::string>({"", "", " DESC"});
      segments.back() +=
          Any<std::string>({"", "", "", "", "", " NULLS LAST", " NO NULLS", " NULLS ONLY"});
    }
    return fmt::format("CREATE INDEX x{} ON @{}({});", number, table, fmt::join(segments, ", "));
  }

  struct Select {
    // Still has "@" and the marks around literals, so it must go through On before it runs, and
    // through TakeLiterals before that if parameters are wanted.
    std::string text;
    bool ordered;  // so that no two ways can differ
    bool plain;    // the peer gives the same rows
    // The same with tables and conditions in an order that only a good plan can take; or empty.
    std::string shuffled = {};
  };
  // Draws one statement of a random shape. plain_ must be drawn first, since the methods called
  // from here read it to stay within what the peer understands.
  Select Query() {
    plain_ = OneIn(3);
    if (OneIn(8)) return {OneIn(2) ? SetOperation() : JoinByNames(), false, plain_};
    if (OneIn(10)) return Counts();
    if (!large_ && OneIn(6)) return Chain();
    const size_t count = large_ ? Any({1, 2, 2}) : Any({1, 1, 1, 2, 2, 3, 3});
    const std::string from = From(count);
    const std::string where = OneIn(6) ? "" : " WHERE " + Condition(count);
    // In a plain query AnyColumn ignores the family, so the key is then a, b or c, whatever is
    // asked for here.
    const std::string key = Name(Below(count), AnyColumn(Any({'n', 'n', 'd', 't'})));
    // Texts are kept out because two that compare as equal may look different, and then the order
    // among them would show. The other keys are selected alone, so rows with equal keys can't be
    // told apart.
    if (OneIn(5) && !key.ends_with('s') && !key.ends_with('p') && !key.ends_with('w')) {
      // For the peer the place of NULL is written out, so that both engines agree on it without
      // relying on their defaults.
      const std::string options =
          plain_ ? Any<std::string>({" NULLS FIRST", " DESC NULLS LAST"})
                 : Any<std::string>({"", " DESC", " NULLS LAST", " DESC NULLS FIRST"});
      // TOP 3 has one right answer even with ties: of the keys 1, 2, 2, 2 it gives 1, 2, 2,
      // whichever rows they come from. SQLite has no TOP, so plain queries go without it.
      return {fmt::format("SELECT {0}{1} FROM {2}{3} ORDER BY {1}{4}",
                          plain_ || OneIn(2) ? "" : "TOP 3 ", key, from, where, options),
              true, plain_};
    }
    if (OneIn(5)) {
      // The key itself is not selected, so a text key is fine here: which of its equal forms
      // stands for the group can't show.
      return {fmt::format("SELECT COUNT(*), MAX(t0.a), SUM(t0.id) FROM {}{} GROUP BY {}", from,
                          where, key),
              false, plain_};
    }
    // The ids tell exactly which rows were combined, so a wrong, missing or doubled combination
    // shows in the result.
    Texts ids;
    for (size_t table = 0; table < count; ++table) ids.push_back(fmt::format("t{}.id", table));
    return {fmt::format("SELECT {} FROM {}{}", fmt::join(ids, ", "), from, where), false, plain_};
  }

 private:
  size_t Below(size_t count) { return random_() % count; }
  bool OneIn(size_t count) { return Below(count) == 0; }
  template <typename T = size_t>
  T Any(const std::vector<T>& choices) {
    return choices[Below(choices.size())];
  }
  // Braced numbers and characters come here, since an initializer_list fits them better than a
  // vector. The <int> in the call is needed: it picks the template, where a bare Any would call
  // this method again without end.
  size_t Any(std::initializer_list<int> choices) { return static_cast<size_t>(Any<int>(choices)); }

  // 0 for any family.
  const Column& AnyColumn(size_t family = 0) {
    // These are all of family 'n', so a caller that asks for the family of a column drawn in the
    // same plain query still gets a match.
    if (plain_) return Columns()[Below(kPlainColumns)];
    // Ends only because Columns() has an entry for each family that is asked for.
    for (;;) {
      // One draw in four is limited to a and b. Together they come up with a chance of 1/4 + 3/4 *
      // 2/10, or 40 percent, when no family is asked for.
      const Column& column = Columns()[Below(OneIn(4) ? 2 : Columns().size())];
      if (family == 0 || static_cast<size_t>(column.family) == family) return column;
    }
  }
  static std::string Name(size_t table, const Column& column) {
    return fmt::format("t{}.{}", table, column.name);
  }
  // 3 and 4 are views.
  std::string Table(size_t number) {
    // The same table may be drawn twice in one query. The alias with the number keeps the two
    // apart.
    return fmt::format("@{} t{}", OneIn(4) ? 3 + Below(2) : Below(3), number);
  }
  std::string Value(const Column& column) {
    // BOOLEAN must leave here even in large tables, because the lines below make only dates,
    // numbers and texts.
    if (!large_ || OneIn(4) || column.name == "o") return Any(column.values);
    // Days stop at 28, so that each date exists in every month.
    if (column.family == 'd')
      return fmt::format("DATE'2001-{:02}-{:02}'", 1 + Below(12), 1 + Below(28));
    // c is a BYTE and can't take more than 255.
    if (column.family == 'n') return std::to_string(Below(column.name == "c" ? 256 : 1000));
    const Texts letters = {"a", "á", "B", "c", "č", "h", " "};
    return "'" + Any(letters) + Any(letters) + "'";
  }
  // One in three comes from the strange values. The marks let On write the literal out, or
  // TakeLiterals turn it into a parameter, without parsing SQL.
  std::string Literal(const Column& column) {
    return kLiteral + (OneIn(3) ? Any(column.strange) : Value(column)) + kLiteralEnd;
  }

  // Of columns whose equal values look the same.
  std::string SetOperation() {
    const std::string columns = fmt::format("{}, {}", Name(0, Columns()[Below(kPlainColumns)]),
                                            Name(0, Columns()[Below(kPlainColumns)]));
    // Called twice, for two tables and conditions of its own. Both sides name their table t0, so
    // the one column list fits both, and Factor(1) refers to nothing but t0.
    const auto side = [&] {
      return fmt::format("{} FROM {}{}", columns, Table(0), OneIn(3) ? "" : " WHERE " + Factor(1));
    };
    const auto word = Any<std::string>({"EXCEPT", "EXCEPT", "INTERSECT", "UNION"});
    // SQLite has ALL only behind UNION, so plain queries do without it.
    return fmt::format("SELECT DISTINCT {} {}{} SELECT {}", side(), word,
                       plain_ || OneIn(2) ? "" : " ALL", side());
  }

  std::string JoinByNames() {
    const Column& first = AnyColumn();
    // b is not named twice: the list is "b" alone, or for instance "m" or "m, b".
    const std::string shared = first.name + (first.name == "b" || OneIn(2) ? "" : ", b");
    const auto kind = Any<std::string>({"INNER", "LEFT", "RIGHT", "FULL"});
    // A joined text is left out, because its two sides can be equal and yet look different, and
    // either could be shown.
    const std::string merged = first.family == 't' ? "" : ", " + first.name;
    if (OneIn(2)) {
      return fmt::format("SELECT t0.id, t1.id{} FROM {} {} JOIN {} USING ({})", merged, Table(0),
                         kind, Table(1), shared);
    }
    // The ids are renamed to x and y because NATURAL joins by every name that both sides have. So
    // only the shared columns remain for it.
    return fmt::format(
        "SELECT x, y{0} FROM (SELECT id AS x, {1} FROM {2}) l NATURAL {3} JOIN "
        "(SELECT {1}, id AS y FROM {4}) r",
        merged, shared, Table(0), kind, Table(1));
  }

  // Up to eight tables, each of which finds one row at most in the table before it. So the plain
  // loop, which begins with the last table, ends in time.
  Select Chain() {
    const size_t count = 4 + Below(5);
    const bool commas = OneIn(2);
    Texts ids = {"t0.id"};
    Texts tables = {Table(0)};
    Texts conditions;
    std::string from = tables.front();
    for (size_t table = 1; table < count; ++table) {
      ids.push_back(fmt::format("t{}.id", table));
      tables.push_back(Table(table));
      // The id is on the side of the table before, which is what limits the matches to one. With
      // "id" for the last word the link is one to one.
      const std::string link =
          fmt::format("t{}.id = t{}.{}", table - 1, table, Any<std::string>({"a", "b", "c", "id"}));
      if (commas) {
        conditions.push_back(link);
      } else {
        const auto kind = Any<std::string>({"", "", " LEFT", " LEFT", " RIGHT", " FULL"});
        from += fmt::format("{} JOIN {} ON {}", kind, tables.back(), link);
      }
    }
    while (conditions.empty() || OneIn(2)) conditions.push_back(Factor(count));
    // Reads tables and conditions anew at each call, so the call after the shuffle gives the other
    // order. The ids are not shuffled, and the result keeps its columns in place.
    const auto text = [&] {
      return fmt::format("SELECT {} FROM {} WHERE {}", fmt::join(ids, ", "),
                         commas ? fmt::format("{}", fmt::join(tables, ", ")) : from,
                         fmt::join(conditions, " AND "));
    };
    const std::string written = text();
    // With LEFT, RIGHT and FULL the order of the tables has a meaning, so there is no shuffled
    // form.
    if (!commas) return {written, false, plain_};
    // An alias moves along with its table, as in "@1 t3", so the conditions stay true to their
    // tables in every order.
    std::ranges::shuffle(tables, random_);
    std::ranges::shuffle(conditions, random_);
    return {written, false, plain_, text()};
  }

  // Which an index may give from its keys alone.
  Select Counts() {
    const Column& column = AnyColumn();
    const std::string from = OneIn(4) ? "(SELECT * FROM " + Table(0) + ") d" : Table(0);
    // The groups of a text column are counted but not shown, again because equal texts can look
    // different.
    if (column.family == 't') {
      return {fmt::format(fmt::runtime(OneIn(2) ? "SELECT COUNT(*) FROM {1} GROUP BY {0}"
                                                : "SELECT 1 FROM (SELECT DISTINCT {} FROM {}) e"),
                          column.name, from),
              false, false};
    }
    // The grouping column is also the sort key, and no two groups share it, so the order is fully
    // determined. The peer is left out because of TOP.
    return {fmt::format("SELECT TOP {0} {1}, COUNT({2}) FROM {3} GROUP BY {1} ORDER BY {1}{4}",
                        Any<std::string>({"1", "2, 2", "50 PERCENT"}), column.name,
                        OneIn(2) ? "*" : column.name, from,
                        Any<std::string>({"", " DESC", " DESC NULLS LAST", " NULLS LAST"})),
            true, false};
  }

  // In the forms that are rewritten, and beside them.
  std::string Subquery(const std::string& name, const Column& column, std::string_view operation) {
    // The inner column may be another one of the same family, so the two sides can differ in type,
    // such as INT against DECIMAL.
    const Column& inner = OneIn(3) ? AnyColumn(static_cast<size_t>(column.family)) : column;
    if (OneIn(3)) return fmt::format("{} IN (SELECT t9.{} FROM {})", name, inner.name, Table(9));
    // The alias t9 can't clash with an outer table, as Chain goes up to t7 at most.
    const std::string rows =
        fmt::format("FROM {} WHERE t9.{} {} {}", Table(9), inner.name, operation, name);
    // Without matching rows MAX is NULL and the condition is not true, while NOT EXISTS is true
    // for just those rows.
    return OneIn(4) ? fmt::format("(SELECT MAX(t9.id) {}) > 3", rows)
                    : fmt::format("{}EXISTS (SELECT * {})", OneIn(3) ? "NOT " : "", rows);
  }

  std::string From(size_t count) {
    std::string from = Table(0);
    // Commas may leave the tables without a link. Three small tables give at most 40 * 40 * 40 =
    // 64000 combinations, but large ones would give far more.
    const bool commas = !large_ && OneIn(2);
    for (size_t table = 1; table < count; ++table) {
      if (commas) {
        from += ", " + Table(table);
        continue;
      }
      from += Any<std::string>({" JOIN ", " JOIN ", " LEFT JOIN ", " RIGHT JOIN ", " FULL JOIN "});
      // The second table is one of those before, since ON can't refer to a table that is joined
      // later. For the same reason the Factor below gets table + 1, which covers tables 0 to
      // table.
      from += Table(table) + " ON " + Relation(table, Below(table), "=");
      if (OneIn(4)) from += " AND " + Relation(table, Below(table), "=");
      if (OneIn(3)) from += (OneIn(4) ? " OR " : " AND ") + Factor(table + 1);
    }
    return from;
  }

  std::string Relation(size_t first, size_t second, std::string_view operation) {
    const Column& column = AnyColumn();
    const Column& other = OneIn(3) ? AnyColumn(static_cast<size_t>(column.family)) : column;
    // Every form takes a name, an operator and a name, in this order. With the first one a
    // relation reads "t1.a + 1 = t0.b * 2". Such terms keep a bare column off one side or both.
    const auto form = column.family == 'n' && OneIn(4)
                          ? Any<std::string>({"{} + 1 {} {} * 2", "{} {} {} + 1", "{} - 1 {} {}"})
                      : column.family == 't' && !large_ && OneIn(4)
                          ? Any<std::string>({"UPPER({}) {} UPPER({})", "TRIM({}) {} TRIM({})",
                                              "{} {} LOWER({})", "{} || 'a' {} {}"})
                          : "{} {} {}";
    return fmt::format(fmt::runtime(form), Name(first, column), operation, Name(second, other));
  }

  std::string Condition(size_t tables) {
    std::string condition = Factor(tables);
    // Adds none to tables + 1 further factors, so one table gets one to three in all.
    for (size_t more = Below(2 + tables); more > 0; --more) {
      // The parentheses keep an AND that is added later from binding to the last part of the OR
      // alone.
      condition = OneIn(4) ? fmt::format("({} OR {})", condition, Factor(tables))
                           : fmt::format("{} AND {}", condition, Factor(tables));
    }
    return condition;
  }

  std::string Factor(size_t tables) {
    const Column& column = AnyColumn();
    const size_t table = Below(tables);
    const std::string name = Name(table, column);
    const auto operation =
        column.family == 'b' ? "=" : Any<std::string>({"=", "=", "=", "<", "<=", ">", ">=", "<>"});
    // The remainder always gives another table: with three tables and table 2 it is (3 + 0) % 3 =
    // 0 or (3 + 1) % 3 = 1.
    if (tables > 1 && OneIn(2))
      return Relation(table, (table + 1 + Below(tables - 1)) % tables, OneIn(4) ? "<>" : "=");
    // The plain loop would run a subquery for each pair of rows.
    switch (Below(large_ && tables > 1 ? 8 : 14)) {
      // Numbers without a case, and texts' cases drawn for other families, end in the simple
      // comparison below. Numbers from 8 on make subqueries, and the limit of 8 above shuts these
      // out.
      case 0:
        return name + (OneIn(2) ? " IS NULL" : " IS NOT NULL");
      case 1:
      case 2:
        return fmt::format("{} IN ({}, {}, {})", name, Literal(column), Literal(column),
                           Literal(column));
      // The two literals are drawn separately, so the range may be empty, as in a >= 4 AND a < 1.
      case 3:
        return fmt::format("{} >= {} AND {} {} {}", name, Literal(column), name, operation,
                           Literal(column));
      case 4:
      case 5:
        if (column.family != 't') break;
        return OneIn(3) ? fmt::format("UPPER({}) {} {}", name, operation, Literal(column))
                        : name + " LIKE " +
                              Any<std::string>({"'a%'", "'c%'", "'ab'", "'A%' IGNORE CASE"});
      case 6:
        return fmt::format("{} {} {}", Literal(column), operation, name);
      case 8:
      case 9:
      case 10:
        return Subquery(name, column, OneIn(2) ? "=" : operation);
      case 11:
      case 12:
        return Correlated(table);
      default:
        break;
    }
    return fmt::format("{} {} {}", name, operation, Literal(column));
  }

  // Often by the first two columns, which many indices begin with.
  std::string Correlated(size_t table) {
    const Column& key = OneIn(2) ? Columns()[0] : AnyColumn();
    const Column& value = OneIn(2) ? Columns()[1] : AnyColumn('n');
    std::string where = fmt::format("t9.{} = {}", key.name, Name(table, key));
    // Must come before the next condition is added, since it extends the end of the text: "t9.a =
    // t0.a" becomes "t9.a = t0.a + 1".
    if (key.family == 'n' && OneIn(3)) where += " + 1";
    if (OneIn(3))
      where += fmt::format(" AND t9.{} {} {}", value.name, OneIn(2) ? "<" : ">=", Literal(value));
    // Where no row matches, COUNT gives 0 and the comparison can still hold, while MIN and MAX
    // give NULL and it can't. A rewrite as a join has to keep this difference.
    return fmt::format("{} <= (SELECT {}(t9.{}) FROM {} WHERE {})", Name(table, value),
                       Any<std::string>({"MIN", "MAX", "COUNT"}), value.name, Table(9), where);
  }

  std::mt19937 random_;
  const bool large_;
  // Drawn anew for each Query. While it is set, columns come from the first three and syntax that
  // SQLite lacks is avoided.
  bool plain_ = false;
};

// The 8-bit columns have LOCALE 1029 behind the size.
std::string InCodePage(int page, std::string create) {
  // The space in front keeps CHAR(4) from being found inside VARCHAR(4), and VARCHAR(4) inside
  // NVARCHAR(4). Both types must be in the text, as a failed find is not handled.
  for (const std::string_view type : {" VARCHAR(4)", " CHAR(4)"})
    create.insert(create.find(type) + type.size(), fmt::format(" CODEPAGE {}", page));
  return create;
}

// Makes a text ready to run against one set of tables. Each "@" is replaced, even within a
// literal, so no value may have one.
std::string On(char tables, std::string sql) {
  std::ranges::replace(sql, '@', tables);
  std::erase_if(sql, [](char c) { return c == kLiteral || c == kLiteralEnd; });
  return sql;
}

// Puts markers in place of the first two literals, and returns these.
Texts TakeLiterals(std::string& sql) {
  Texts taken;
  // Literals after the second keep their marks, which On takes out later. The taken ones are in
  // the order of their "?", as Execute needs them.
  for (size_t at = 0; taken.size() < 2 && (at = sql.find(kLiteral)) != std::string::npos;) {
    const size_t end = sql.find(kLiteralEnd, at);
    taken.push_back(sql.substr(at + 1, end - at - 1));
    sql.replace(at, end + 1 - at, "?");
  }
  return taken;
}

// A separate engine, SQLite, with a database in memory that ends with the object. It can't be
// copied, since two owners would close the same connection.
class Peer {
 public:
  Peer() { sqlite3_open(":memory:", &database_); }
  ~Peer() { sqlite3_close(database_); }
  Peer(const Peer&) = delete;
  Peer& operator=(const Peer&) = delete;

  TextRows Rows(const std::string& text) {
    // Captures nothing, so that it can be passed as a C callback; the result comes in through the
    // void pointer. Rows are written as the engine's own are, with commas between values and "-"
    // for NULL, so that they compare as texts.
    const auto add = [](void* rows, int count, char** values, char** /*names*/) {
      Texts row;
      for (const char* value : std::span(values, static_cast<size_t>(count)))
        row.push_back(value ? value : "-");
      static_cast<TextRows*>(rows)->push_back(fmt::format("{}", fmt::join(row, ",")));
      return 0;
    };
    TextRows rows;
    EXPECT_EQ(sqlite3_exec(database_, text.c_str(), add, &rows, nullptr), SQLITE_OK)
        << sqlite3_errmsg(database_);
    return rows;
  }

 private:
  sqlite3* database_ = nullptr;
};

// Runs the generated statements on several sets of tables with the same contents and compares the
// rows.
class RandomQueries : public SqlTest {
 protected:
  // The tables p0 to p2 have no indices; i0 to i2 have the same rows, and many. So have c0 to c2,
  // each with its texts in another code page. Behind them come two views.
  void MakeTables(Generator& generator, Peer& peer) {
    // Tables from an earlier round may still be there. The views go first, as they read the tables
    // that are dropped next.
    const std::string drop = "DROP VIEW IF EXISTS @3; DROP VIEW IF EXISTS @4;";
    Sql(On('p', drop) + On('i', drop) + On('c', drop));
    // A join that keeps rows leaves out the text, but not the columns on both sides of it.
    std::string columns = "id INT, unused VARCHAR(200)";
    for (const Column& column : Columns())
      columns += fmt::format(", {} {}", column.name, column.type);
    for (int table = 0; table < 3; ++table) {
      const std::string create =
          fmt::format("DROP TABLE IF EXISTS @{0}; CREATE TABLE @{0}({1});{2}", table, columns,
                      generator.Rows(table));
      std::string indices;
      for (int number = 0; number < 7; ++number) indices += generator.Index(table, number);
      made_ += On('i', create + indices) + "\n";
      // The code page changes from table to table, so a join within the c tables compares texts
      // from different ones.
      Sql(On('c', InCodePage(std::array{852, 28592, 65001}[static_cast<size_t>(table)], create) +
                      indices));
      Sql(On('p', create) + On('i', create + indices));
      peer.Rows(fmt::format("CREATE TABLE p{}(id, a, b, c)", table));
      // The peer gets what the engine has stored, read back from p. A NULL comes as "-", so
      // "3,-,1,2" becomes "3,NULL,1,2". This needs id, a, b and c to have no negative values.
      for (std::string row : Rows(fmt::format("SELECT id, a, b, c FROM p{}", table))) {
        for (size_t at = 0; (at = row.find('-', at)) != std::string::npos;)
          row.replace(at, 1, "NULL");
        peer.Rows(fmt::format("INSERT INTO p{} VALUES ({})", table, row));
      }
    }
    // The count limits the second view to columns that the tables behind it have: ten for the
    // engine, three for the peer. b comes from y and the rest from x, so the view can be queried
    // like a table, and its ids stay unique because y.id is.
    const auto views = [](size_t count) {
      Texts names = {"x.id"};
      for (const Column& column : std::span(Columns()).first(count))
        names.push_back((column.name == "b" ? "y." : "x.") + column.name);
      return fmt::format(
          "CREATE VIEW @3 AS SELECT * FROM @1 WHERE b IS NOT NULL;"
          "CREATE VIEW @4 AS SELECT {} FROM @0 x JOIN @2 y ON y.id = x.a",
          fmt::join(names, ", "));
    };
    const std::string all = views(Columns().size());
    made_ += On('i', all) + "\n";
    Sql(On('p', all) + ";" + On('i', all) + ";" + On('c', all));
    peer.Rows(On('p', views(kPlainColumns)));
  }

  // Takes the rows of the p tables under "#I- #S-" as the measure and holds every other way of
  // running the statement against them.
  void Compare(const Generator::Select& select, Peer& peer) {
    // Rows of an ordered statement are left as they come, so that a wrong order fails too.
    const auto in_order = [&](TextRows rows) {
      if (!select.ordered) std::ranges::sort(rows);
      return rows;
    };
    const std::string plain = On('p', select.text);
    const std::string indexed = On('i', select.text);
    const TextRows expected = in_order(Rows("#I- #S- " + plain));
    if (select.plain) {
      EXPECT_EQ(in_order(peer.Rows(plain)), expected) << plain;
    }
    const std::string no_hash = "SET \"$SQL$NO_HASH_JOIN\" = 1; ";
    const std::string no_join = no_hash + "SET \"$SQL$NO_MERGE_JOIN\" = 1; ";
    for (const std::string& text :
         {"#I- " + plain, plain, no_hash + plain, no_hash + indexed, no_join + indexed,
          On('c', select.text), no_join + On('c', select.text)})
      EXPECT_EQ(in_order(Rows(text)), expected) << text;

    for (const char tables : {'p', 'i'}) {
      if (select.shuffled.empty()) break;
      EXPECT_EQ(in_order(Rows(On(tables, select.shuffled))), expected)
          << On(tables, select.shuffled);
    }

    // A log may have more work done, but not even the order may show that.
    EXPECT_EQ(Rows("#L+ " + indexed), Rows(indexed)) << indexed;

    // One prepared query runs three times, so what an earlier run leaves behind must not change a
    // later one. The live result is asked for just before the last run.
    Query prepared(*database, indexed);
    for (const char* run : {"first", "second", "live"}) {
      // The string_view makes this compare characters; two plain pointers would be compared by
      // address.
      if (run == std::string_view("live")) prepared.AskForLiveResult();
      prepared.Execute();
      EXPECT_EQ(in_order(RowsOf(prepared)), expected) << run << ": " << indexed;
    }
    EXPECT_EQ(in_order(LiveRows(select.text)), expected) << "with parameters: " << indexed;
  }

  Variant ValueOf(const std::string& literal) {
    // Only the outer quotes are cut off, so 'ab' gives ab. This suffices because no generated text
    // has a quote inside. Other literals are evaluated by the engine, which also gives the value
    // its type.
    if (literal.starts_with('\'')) return Variant(ToUtf16(literal.substr(1, literal.size() - 2)));
    Query query(*database, "SELECT " + literal);
    query.Execute();
    EXPECT_TRUE(query.Next());
    return query.Value(0);
  }

  // With parameters in place of literals.
  TextRows LiveRows(std::string text) {
    std::vector<Variant> values;
    // Must come before On, which erases the marks that TakeLiterals looks for.
    for (const std::string& literal : TakeLiterals(text)) values.push_back(ValueOf(literal));
    Query live(*database, On('i', text));
    live.AskForLiveResult();
    live.Execute(values);
    return RowsOf(live);
  }

  // Now another value of the same kind, now NULL.
  Variant ReplacementFor(const Variant& value, std::mt19937& random) {
    constexpr std::array kTexts{u"a", u"A", u"c", u"ch", u"", u"ab", u"zz"};
    // Of 16 choices, 0 to 2 give NULL, 3 to 8 keep the value, and 9 to 15 replace it: an integer
    // by -1 to 5, a text by one of the seven above. Other kinds stay as they are.
    const size_t choice = random() % 16;
    if (choice < 3) return Variant::Null();
    if (choice < 9) return value;
    if (IsInteger(value)) return Variant(static_cast<int64_t>(choice) - 10);
    return IsText(value) ? Variant(kTexts[choice - 9]) : value;
  }

  // A prepared query with other values each time. In between, rows change and a deadline passes.
  void RunAgain(const Generator::Select& select, std::mt19937& random) {
    std::string text = select.text;
    const Texts literals = TakeLiterals(text);
    text = On('i', text);
    // Turns an engine exception into a row of its own, so a statement that fails for some values
    // passes if the prepared and the fresh query both fail.
    const auto rows = [&](Query& query, const std::vector<Variant>& values) {
      try {
        query.Execute(values);
        TextRows found = RowsOf(query);
        if (!select.ordered) std::ranges::sort(found);
        return found;
      } catch (const EnxBaseException&) {
        return TextRows{"failed"};
      }
    };
    Query prepared(*database, text);
    for (int run = 0; run < 6; ++run) {
      std::vector<Variant> values;
      for (const std::string& literal : literals)
        values.push_back(ReplacementFor(ValueOf(literal), random));
      // The rows of this run don't matter, as the deadline may cut it short. What counts is that
      // the same prepared query then gives the right rows. The block ends the deadline before
      // that.
      if (random() % 2 == 0) {
        const DeadlineAtLook deadline(1 + static_cast<int>(random() % 12));
        (void)rows(prepared, values);
      }
      Query fresh(*database, "#I- #S- " + text);
      ASSERT_EQ(rows(prepared, values), rows(fresh, values)) << "run " << run << ": " << text;
      // The right sides are the old values, so a and b are swapped in about a third of the rows,
      // and indexed columns change under the prepared query. The next run has to see this.
      Sql(fmt::format("UPDATE i{} SET a = b, b = a, s = w WHERE MOD(id, 3) = {}", random() % 3,
                      random() % 3));
    }
  }

  // The statements behind the i tables and their views, printed on failure so that the tables can
  // be made again by hand.
  std::string made_;
};

TEST_F(RandomQueries, GiveTheSameRowsInEveryWay) {
  const uint32_t first = TestSetting("NX_QUERY_SEED", 1);
  for (uint32_t seed = first; seed < first + TestSetting("NX_QUERY_ROUNDS", 3); ++seed) {
    // Of three seeds in a row one is large, so the default of three rounds has both sizes.
    const bool large = seed % 3 == 0;
    Generator generator(seed, large);
    Peer peer;
    made_.clear();
    MakeTables(generator, peer);
    for (int i = 0; i < (large ? 30 : 100) && !HasFailure(); ++i) {
      const Generator::Select select = generator.Query();
      EXPECT_EQ(MessageOf([&] { Compare(select, peer); }), "") << select.text;
    }
    ASSERT_FALSE(HasFailure()) << "round " << seed << "\n" << made_;
  }
}

TEST_F(RandomQueries, GiveTheRightRowsWhenTheyRunAgain) {
  const uint32_t first = TestSetting("NX_QUERY_SEED", 1);
  for (uint32_t seed = first; seed < first + TestSetting("NX_QUERY_ROUNDS", 3); ++seed) {
    const bool large = seed % 3 == 0;
    Generator generator(seed, large);
    // Apart from the generator's own numbers, so that drawing values and deadlines doesn't change
    // which statements are made.
    std::mt19937 random(seed);
    for (int i = 0; i < (large ? 2 : 10) && !HasFatalFailure(); ++i) {
      Peer peer;
      made_.clear();
      MakeTables(generator, peer);
      // The five statements share the tables, and so each also meets the updates of those before
      // it. An ASSERT in RunAgain leaves only that method, hence the checks in both loops.
      for (int j = 0; j < 5 && !HasFatalFailure(); ++j) RunAgain(generator.Query(), random);
    }
    ASSERT_FALSE(HasFatalFailure()) << "round " << seed << "\n" << made_;
  }
}

}  // namespace
}  // namespace nx
