/*
 * Times statements that change tables, the loading of a script of literals, and a loop in a stored
 * procedure, on both engines. In CompareChanges the lines depend on each other within a round: the
 * insert fills t, the copy reads t into u, the update changes t and the delete empties it. Each
 * keeps its best time over the rounds and reports it per row. Loading and calls use databases of
 * their own.
 */
#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <string>

#include "bench/both_sides.h"
#include "engine/host/query.h"

// Statements that change a table with three indices, beside SQLite's. Each side does all its work
// in one transaction; the commit isn't timed.

namespace {

using namespace nx;
using namespace nx::peer;

// Scattered hits each number once only while this has no factor in common with its multiplier.
// 100,000 has just the prime factors 2 and 5, and the multiplier ends in 1.
constexpr int32_t kRows = 100'000;
constexpr int kRounds = 5;

using Side = int64_t (Prepared::*)(Values);

// Each number below kRows once, in no order.
int32_t Scattered(int64_t i) { return static_cast<int32_t>(i * 2654435761 % kRows); }

// Dropping the table first lets every round start empty, so the same ids can be inserted again.
// The primary key counts as the third index.
void CreateTable(BothSides& sides, std::string_view name) {
  sides.Run(fmt::format(
      "DROP TABLE IF EXISTS {0};"
      "CREATE TABLE {0} (id INTEGER PRIMARY KEY, pupil INTEGER, code INTEGER, points INTEGER,"
      "  task TEXT(80));"
      "CREATE INDEX {0}_pupil ON {0} (pupil); CREATE INDEX {0}_code ON {0} (code)",
      name));
}

// The best time of a line over all rounds.
class Line {
 public:
  Line(const char* name, const char* sql) : name_(name), sql_(sql) {}

  void Run(BothSides& sides, FunctionRef<void(Prepared&, Side)> work) {
    // Made anew in each round, after CreateTable has replaced the tables, and outside the timed
    // part.
    Prepared statement(sides, sql_);
    sides.Run("START TRANSACTION");
    // The member pointer chooses the side, so the same work runs twice, first on ours and then on
    // theirs, inside the one open transaction.
    ours_ = std::min(ours_, Bench::Time([&] { work(statement, &Prepared::Ours); }));
    theirs_ = std::min(theirs_, Bench::Time([&] { work(statement, &Prepared::Theirs); }));
    sides.Run("COMMIT");
  }
  [[nodiscard]] bool WantedBy(const Bench& bench) const { return bench.Wants(name_); }
  void Report(Bench& bench) const {
    if (WantedBy(bench)) bench.Report(name_, ours_ / kRows, theirs_ / kRows);
  }

 private:
  const char* name_;
  const char* sql_;
  double ours_ = std::numeric_limits<double>::infinity();
  // Takes its start value from ours_, which therefore has to be declared first.
  double theirs_ = ours_;
};

void CompareChanges(Bench& bench) {
  Line insert("sql.insert", "INSERT INTO t VALUES (?, ?, ?, ?, ?)");
  Line copy("sql.insert.select", "INSERT INTO u SELECT id, pupil, code, points + 1, task FROM t");
  Line update("sql.update", "UPDATE t SET points = points + 1, pupil = ? WHERE id = ?");
  Line remove("sql.delete", "DELETE FROM t WHERE id = ?");
  const auto lines = {&insert, &copy, &update, &remove};
  // One wanted line is enough to run all four, since each needs the rows left by those before it.
  // Report leaves out the others.
  if (std::ranges::none_of(lines, [&](Line* line) { return line->WantedBy(bench); })) return;

  BothSides sides;
  sides.theirs.Run("PRAGMA cache_size = -1000000");  // so that no change is written early
  for (int round = 0; round < kRounds; ++round) {
    CreateTable(sides, "t");
    CreateTable(sides, "u");
    // Each pupil gets 100,000 / 2000 = 50 rows, while every code occurs once and arrives out of
    // order.
    insert.Run(sides, [](Prepared& statement, Side side) {
      for (int32_t i = 0; i < kRows; ++i)
        (statement.*
         side)({i, Scattered(i) % 2000, Scattered(i), i % 101, "Fractions, the second part"});
    });
    // A single execution writes all kRows rows, so dividing by kRows in Report holds for this line
    // too.
    copy.Run(sides, [](Prepared& statement, Side side) { (statement.*side)({}); });
    update.Run(sides, [](Prepared& statement, Side side) {
      // Changes the indexed pupil as well as the points, so an index has to follow, and visits the
      // rows out of order.
      for (int32_t i = 0; i < kRows; ++i) (statement.*side)({i % 2000, Scattered(i)});
    });
    remove.Run(sides, [](Prepared& statement, Side side) {
      for (int32_t i = 0; i < kRows; ++i) (statement.*side)({Scattered(i)});
    });
  }
  for (const Line* line : lines) line->Report(bench);
}

// Rows of 16 literals, 500 in each statement.
std::string LoadScript(int32_t rows) {
  constexpr int32_t kRowsOfStatement = 500;
  std::string script;
  for (int32_t i = 0; i < rows; ++i) {
    // Row 0 opens a statement and row 499 closes it, so 20,000 rows make 40 statements. The number
    // of rows should be a multiple of 500, or the last statement gets no semicolon.
    script += i % kRowsOfStatement == 0 ? "INSERT INTO t VALUES\n  " : ",\n  ";
    script += fmt::format(
        "({}, 'Jana', 'Novotná {}', '{}.A', {}, {}, NULL, {:.2f}, 'Brno', {}, -{}, {:.1f}, "
        "'dlouhá poznámka číslo {}', 0, {}, 'x')",
        i, i % 1000, i % 9 + 1, Scattered(i), i % 7, i * 0.25, i * 3, i % 50, i * 0.5, i, i + 1);
    if ((i + 1) % kRowsOfStatement == 0) script += ";\n";
  }
  return script;
}

void CompareLoading(Bench& bench) {
  constexpr int32_t kLoadedRows = 20'000;
  if (!bench.Wants("sql.load")) return;
  const std::string script = LoadScript(kLoadedRows);
  BothSides sides;
  double ours = std::numeric_limits<double>::infinity();
  double theirs = ours;
  for (int round = 0; round < kRounds; ++round) {
    // The script inserts the same ids in each round, which the primary key would refuse if the
    // table were kept.
    sides.Run(
        "DROP TABLE IF EXISTS t;"
        "CREATE TABLE t (id INTEGER PRIMARY KEY, first TEXT(20), last TEXT(30), class TEXT(4),"
        "  code INTEGER, a INTEGER, b INTEGER, fee REAL, town TEXT(30), c INTEGER, d INTEGER,"
        "  e REAL, note TEXT(60), f INTEGER, g INTEGER, h TEXT(1))");
    sides.Run("START TRANSACTION");
    ours = std::min(ours, Bench::Time([&] { Query::RunOnce(sides.ours.Database(), script); }));
    theirs = std::min(theirs, Bench::Time([&] { sides.theirs.Run(script); }));
    sides.Run("COMMIT");
  }
  bench.Report("sql.load", ours / kLoadedRows, theirs / kLoadedRows);
}

void CompareCalls(Bench& bench) {
  if (!bench.Wants("sql.call")) return;
  constexpr int kSteps = 1'000'000;
  BothSides sides;
  // Only the first text is executed, through Ours; the SELECT stands in the place for SQLite's
  // text, as it has no stored procedures.
  Prepared(sides, R"(
CREATE PROCEDURE adding(IN steps INTEGER) READS SQL DATA
BEGIN
  DECLARE i INTEGER DEFAULT 0;
  DECLARE total BIGINT DEFAULT 0;
  WHILE i < steps DO SET i = i + 1; SET total = total + i; END WHILE;
  SELECT total;
END)",
           "SELECT 0")
      .Ours();
  // The recursive query takes the same steps as the loop. For 3 its totals are 0, 1, 3 and 6, and
  // the maximum 6 is what the procedure returns. A million steps give 500,000,500,000, hence the
  // BIGINT there.
  Prepared call(sides, "CALL adding(?)", R"(
WITH RECURSIVE adding(i, total) AS (SELECT 0, 0 UNION ALL
                                    SELECT i + 1, total + i + 1 FROM adding WHERE i < ?)
SELECT MAX(total) FROM adding)");
  bench.Compare(
      "sql.call", kSteps, [&] { call.Ours({kSteps}); }, [&] { call.Theirs({kSteps}); });
}

}  // namespace

void statements_bench(Bench& bench) {
  CompareChanges(bench);
  CompareLoading(bench);
  CompareCalls(bench);
}
